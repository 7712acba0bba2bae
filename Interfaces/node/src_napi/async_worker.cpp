#include "Interfaces/node/src_napi/async_worker.hpp"

#include <limits>

#include "Interfaces/node/src_napi/callback_drain.hpp"
#include "Interfaces/node/src_napi/thread.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::uint64_t kEveryJob = std::numeric_limits<std::uint64_t>::max();

constinit std::uint64_t g_newestJob = 0;
constinit thread_local std::uint64_t t_newestDueJob = kEveryJob;

}  // namespace

std::uint64_t CallOrder::nextJobNumber() {
    return ++g_newestJob;
}

bool CallOrder::isJobDue(std::uint64_t jobNumber) {
    return jobNumber <= t_newestDueJob;
}

AsyncCall::AsyncCall(Napi::Function const& callback, ErrorInfo error)
    : Napi::AsyncWorker(callback.Env(), "generic"), m_error(std::move(error)), m_newestJob(g_newestJob) {
    Callback() = Napi::Persistent(callback);  // the constructor that takes it also makes a receiver, which is of no use
}

void AsyncCall::QueueClient(std::unique_ptr<AsyncCall> call, Lane const& lane) {
    if (should_use_old_threadpool() && !stopped_all_work) {
        call.release()->Queue();
        return;
    }
    quenda_work_t item;
    if (call->hasWorkStep()) {
        item.work = [](void* data) { static_cast<AsyncCall*>(data)->Execute(); };
    }
    item.complete = [](void* data) { static_cast<AsyncCall*>(data)->completeOnOwnPool(); };
    item.data = call.release();
    if (quenda_queue_work(item, lane.connection, lane.threadPoolKey)) {
        keepProcessAlive();
    }
}

void AsyncCall::Execute() {
    if (hasWorkStep() && !m_error.failed()) {
        t_newestDueJob = m_newestJob;
        runWorkStep(m_error);
        t_newestDueJob = kEveryJob;
    }
}

void AsyncCall::OnOK() {
    Napi::Env const env = Env();
    ErrorInfo const workError = m_error;
    Napi::Value const result = runAfterStep(m_error);
    ErrorInfo const& error = workError.failed() ? workError : m_error;

    napi_value arguments[] = {env.Undefined(), result};
    std::size_t count = 1;
    if (env.IsExceptionPending()) {
        // The result couldn't be built. No function can be called until somebody takes the exception.
        napi_get_and_clear_last_exception(env, &arguments[0]);
    } else if (error.failed()) {
        arguments[0] = createError(env, error);
    } else if (!result.IsUndefined()) {
        count = 2;
    }
    napi_call_function(env, env.Undefined(), Callback().Value(), count, arguments, nullptr);
}

/// What the host does around `OnOK` in the old mode.
void AsyncCall::completeOnOwnPool() {
    Napi::Env const env = Env();
    Napi::HandleScope const scope(env);
    OnOK();

    // What the callback threw is an uncaught exception. Left pending, it would keep all later callbacks from running.
    napi_value exception = nullptr;
    if (env.IsExceptionPending()) {
        napi_get_and_clear_last_exception(env, &exception);
    }
    Destroy();
    if (exception != nullptr) {
        napi_fatal_exception(env, exception);
    }
}

}  // namespace orvik_talvo_client_2_28_20
