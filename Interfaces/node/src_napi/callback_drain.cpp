#include "Interfaces/node/src_napi/callback_drain.hpp"

#include "Interfaces/node/src_napi/js_hook.hpp"
#include "Interfaces/node/src_napi/thread.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constinit JSHook refPipe;
constinit JSHook unrefPipe;

}  // namespace

void set_ref_fns(const Napi::Value& ref, const Napi::Value& unref) {
    refPipe.setOnce(ref);
    unrefPipe.setOnce(unref);
}

void keepProcessAlive() {
    refPipe.call();
}

void run_callbacks() {
    // Only this thread queues work, so an idle pool is still idle when the function runs.
    if (quenda_drain_completed()) {
        unrefPipe.call();
    }
}

}  // namespace orvik_talvo_client_2_28_20
