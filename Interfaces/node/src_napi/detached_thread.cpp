#include "Interfaces/node/src_napi/detached_thread.hpp"

#include <exception>
#include <thread>

namespace orvik_talvo_client_2_28_20 {

void runDetached(const std::function<void()>& job) {
    try {
        std::thread(job).detach();
    } catch (const std::exception&) {
        job();
    }
}

}  // namespace orvik_talvo_client_2_28_20
