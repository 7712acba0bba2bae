#include "Interfaces/node/src_napi/detached_thread.hpp"

#include <exception>
#include <thread>

namespace orvik_talvo_client_2_28_20 {

void runDetached(std::function<void()> const& job) {
    try {
        std::thread(job).detach();
    } catch (std::exception const&) {
        job();
    }
}

}  // namespace orvik_talvo_client_2_28_20
