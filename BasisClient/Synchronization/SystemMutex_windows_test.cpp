#include "BasisClient/Synchronization/SystemMutex.hpp"

#include <windows.h>

#include <thread>

#include "testing/process_end.hpp"
#include "testing/threads.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace SynchronizationClient {
namespace {

constexpr int REFUSED = 42;

/// Like the static destructors of a library, this runs when the process's other threads have been ended.
void NTAPI lockAtProcessEnd(void* mutex) {
    ::TerminateProcess(::GetCurrentProcess(), static_cast<SystemMutex*>(mutex)->lock() != 0 ? REFUSED : 1);
}

TEST(SystemMutex, IsNotWaitedForWhenItsHolderWasEndedWithTheProcess) {
    const testing::ProcessEnd end = testing::runInChildProcess([] {
        static constinit zemtc::impl::never_destroyed<SystemMutex> mutex;
        testing::Latch held(1);
        std::thread([&] {
            mutex.value.lock();
            held.count_down();
            ::Sleep(INFINITE);
        }).detach();
        held.wait();
        ::FlsSetValue(::FlsAlloc(lockAtProcessEnd), &mutex.value);
        ::ExitProcess(0);
    });
    EXPECT_EQ(end.exitCode, REFUSED);
}

}  // namespace
}  // namespace SynchronizationClient
