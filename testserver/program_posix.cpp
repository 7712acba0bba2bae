#include <csignal>

#include "testserver/program.hpp"

namespace testserver {
namespace {

sigset_t endSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    return signals;
}

}  // namespace

EndSignals::EndSignals() {
    const sigset_t signals = endSignals();
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void EndSignals::await() const {
    const sigset_t signals = endSignals();
    int received = 0;
    sigwait(&signals, &received);
}

}  // namespace testserver
