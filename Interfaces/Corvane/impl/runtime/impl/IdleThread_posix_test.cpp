// The idle thread in a forked child, where it doesn't exist.
#include <future>
#include <optional>

#include "Interfaces/Corvane/impl/runtime/impl/IdleThread.hpp"
#include "testing/process_end.hpp"

namespace {

/// Runs once, and then stays on the thread's list.
class Once final : public Work {
public:
    explicit Once(std::promise<void>& ran) : m_ran(&ran) {}

    void run() override { std::exchange(m_ran, nullptr)->set_value(); }
    bool done() override { return false; }
    std::uint32_t delay() override { return m_ran != nullptr ? 0 : UINT32_MAX; }

private:
    std::promise<void>* m_ran;
};

class ForkedIdleThread : public testing::Test {
protected:
    ForkedIdleThread() { runOnce(parentRan); }

    void runOnce(std::promise<void>& ran) {
        thread->addWork(zemtc::shared_ptr<Work>(zemtc::make_auto<Once>(allocator, ran).release(), allocator));
        ran.get_future().wait();
    }

    static void expectToReturnInChild(const std::function<void()>& action) {
        const testing::ProcessEnd end = testing::runInChildProcess(action);
        EXPECT_TRUE(end.signal == 0 && end.exitCode == 0) << end.output;
    }

    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    std::promise<void> parentRan;
    std::optional<IdleThread> thread{std::in_place, allocator};
};

TEST_F(ForkedIdleThread, IsNotWaitedFor) {
    expectToReturnInChild([this] { thread.reset(); });
}

#ifdef __x86_64__  // the emulator of other processors can't start a thread after a fork beside another
TEST_F(ForkedIdleThread, IsReplacedForTheChildsOwnWork) {
    expectToReturnInChild([this] {
        std::promise<void> ran;
        runOnce(ran);
        thread.reset();
    });
}
#endif

}  // namespace
