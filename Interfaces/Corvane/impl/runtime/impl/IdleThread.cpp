#include "Interfaces/Corvane/impl/runtime/impl/IdleThread.hpp"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemEvent.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "zemt/list.hpp"
#include "zemt/stdexcept.hpp"

using SynchronizationClient::LockedScope;

/// The thread and its items. It belongs to the process that has made it.
class IdleThread::Loop final : public ExecutionClient::Thread {
public:
    explicit Loop(zemtc::allocator& allocator) : Thread("IdleThread"), m_active(allocator), m_incoming(allocator) {}

    ~Loop() override {
        if (m_isStarted) {
            m_stop = true;
            m_wakeUp.set();
            void* exitValue = nullptr;
            join(exitValue);
        }
    }

    bool isOfThisProcess() const noexcept { return m_processID == SystemClient::ProcessInformation::getProcessID(); }
    bool isStarted() const noexcept { return m_isStarted; }

    void add(const zemtc::shared_ptr<Work>& work) {
        {
            const LockedScope scope(m_incomingMutex);
            m_incoming.push_back(work);
        }
        if (m_isStarted) {
            m_wakeUp.set();
        } else {
            m_isStarted = start();
            if (!m_isStarted) {
                setState(ExecutionClient::ContextState::Initialized);  // else the next start would end the process
            }
        }
    }

private:
    using Items = zemtc::list<zemtc::shared_ptr<Work>>;

    static constexpr std::uint64_t NO_LIMIT = 0;

    bool run(void*& /*exitValue*/) override {
        while (!m_stop) {
            for (const zemtc::shared_ptr<Work>& work : m_active) {
                runIfDue(*work);
            }
            for (auto item = m_active.begin(); item != m_active.end();) {
                item = (*item)->done() ? m_active.erase(item) : std::next(item);
            }
            acceptNewWork();
            m_wakeUp.timedWait(determineWaitTime());
        }
        return true;
    }

    static void runIfDue(Work& work) noexcept {
        try {
            if (!work.done() && work.delay() == 0) {
                work.run();
            }
        } catch (...) {  // NOLINT(bugprone-empty-catch): there is nobody to tell, and it would end the process
        }
    }

    void acceptNewWork() noexcept {
        const LockedScope scope(m_incomingMutex);
        try {
            while (!m_incoming.empty()) {
                m_active.push_back(m_incoming.front());
                m_incoming.erase(m_incoming.begin());
            }
        } catch (const zemtc::bad_alloc& exception) {
            exception.ignore_on_purpose();  // the rest waits for the next round
        }
    }

    /// Microseconds.
    std::uint64_t determineWaitTime() const {
        std::uint32_t shortest = UINT32_MAX;
        for (const zemtc::shared_ptr<Work>& work : m_active) {
            shortest = std::min(shortest, work->delay());
        }
        return m_active.empty() ? NO_LIMIT : std::max<std::uint32_t>(shortest, 1);
    }

    const std::int32_t m_processID = SystemClient::ProcessInformation::getProcessID();
    bool m_isStarted = false;  ///< Under the owner's mutex.
    Items m_active;            ///< Only the thread touches it.
    SynchronizationClient::SystemMutex m_incomingMutex;
    Items m_incoming;
    SynchronizationClient::SystemEvent m_wakeUp{true, false};
    std::atomic<bool> m_stop = false;
};

IdleThread::IdleThread(zemtc::allocator& allocator) noexcept : m_allocator(allocator) {}

IdleThread::~IdleThread() {
    abandonLoopOfParent();
}

void IdleThread::addWork(const zemtc::shared_ptr<Work>& work) {
    const LockedScope scope(m_mutex);
    abandonLoopOfParent();
    if (!m_loop) {
        m_loop = zemtc::make_auto<Loop>(m_allocator, m_allocator);
    }
    m_loop->add(work);
}

bool IdleThread::isStarted() const noexcept {
    const LockedScope scope(m_mutex);
    return m_loop && m_loop->isOfThisProcess() && m_loop->isStarted();
}

/// In a forked child the thread doesn't exist, and may have left its lists and locks in any state.
void IdleThread::abandonLoopOfParent() noexcept {
    if (m_loop && !m_loop->isOfThisProcess()) {
        static_cast<void>(m_loop.release());
    }
}
