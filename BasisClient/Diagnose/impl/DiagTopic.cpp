#include "BasisClient/Diagnose/DiagTopic.hpp"

#include <limits>
#include <memory>
#include <new>
#include <utility>

#include "BasisClient/Container/FastRegistryLock.hpp"
#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Diagnose/TraceTopic.hpp"
#include "BasisClient/Execution/RunOnce.hpp"
#include "BasisClient/StringUtil.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/import.hpp"

namespace DiagnoseClient {

using ContainerClient::impl::FastRegistryLockScope;

/// The list of all topics, newest first. Writers take a lock. Readers only count themselves, and a writer that has
/// unlinked a topic waits until the count has been 0: from then on nobody can stand on that topic. This rests on all
/// accesses to the links and the count being sequentially consistent.
class DiagTopicSingleton {
public:
    /// Recursive, so that a topic can complete and register itself in one step.
    SynchronizationClient::SystemMutex& writerLock() noexcept { return m_event.mutex(); }

    void registerDiagTopic(DiagTopic& topic) {
        const FastRegistryLockScope scope(writerLock());
        nextCell(topic) = m_head.load();
        m_head = &topic;
    }

    void unregisterDiagTopic(DiagTopic& topic) {
        const FastRegistryLockScope scope(writerLock());
        for (std::atomic<DiagTopic*>* cell = &m_head; *cell != nullptr; cell = &nextCell(**cell)) {
            if (*cell == &topic) {
                *cell = nextCell(topic).load();
                waitForReaders();
                return;
            }
        }
        failAssertion("0", "Object $object$ not found in registry $reg$", zemtc::msgarg_ptr("object", &topic),
                      zemtc::msgarg_ptr("reg", this));
    }

    DiagTopic* find(const char* key, int (*compare)(const char*, const char*)) {
        for (DiagTopic::iterator topic = begin(); topic != DiagTopic::end(); ++topic) {
            if (compare(topic->getKey(), key) == 0) {
                return &*topic;
            }
        }
        return nullptr;
    }

    DiagTopic::iterator begin() { return DiagTopic::iterator(*this); }

    /// Counts a reader and returns the first topic.
    DiagTopic* enter() noexcept {
        ++m_readers;
        return m_head;
    }

    void leave() noexcept {
        std::int64_t readers = m_readers;
        while (!m_readers.compare_exchange_weak(readers, readers == DESTROY_BIT + 1 ? 0 : readers - 1)) {
        }
        if (readers == DESTROY_BIT + 1) {
            m_event.setBarrier();
        }
    }

    static std::atomic<DiagTopic*>& nextCell(DiagTopic& topic) {
        std::atomic<DiagTopic*>* const cell = topic.m_link;
        if (cell == nullptr) {
            zemtc_extern::import::abort(__FILE__, __LINE__,
                                        "FastRegistryTraits<Diagnose::DiagTopic>::next: zero registry pointer");
        }
        return *cell;
    }

private:
    /// In `m_readers`: a writer waits for the last reader.
    static constexpr std::int64_t DESTROY_BIT = std::numeric_limits<std::int64_t>::min();

    void waitForReaders() {
        // The test for 0 belongs to every round: with the bit set on a count of 0, nobody would wake this thread.
        for (std::int64_t refCnt = m_readers; refCnt != 0;) {
            if ((refCnt & DESTROY_BIT) != 0) {
                failAssertion("(refCnt & DESTROY_BIT) == 0", "Invalid registry $reg$ state, destroy bit already set",
                              zemtc::msgarg_ptr("reg", this));
            }
            if (m_readers.compare_exchange_weak(refCnt, refCnt | DESTROY_BIT)) {
                m_event.waitOnBarrier();
                return;
            }
        }
    }

    std::atomic<DiagTopic*> m_head = nullptr;
    std::atomic<std::int64_t> m_readers = 0;
    ContainerClient::impl::FastRegistryLockEvent m_event;
};

namespace {
constinit zemtc::impl::never_destroyed<DiagTopicSingleton> registry;
}

DiagTopic::iterator::iterator(DiagTopicSingleton& topics) : m_registry(&topics), m_topic(topics.enter()) {}

DiagTopic::iterator::iterator(iterator&& other) noexcept
    : m_registry(std::exchange(other.m_registry, nullptr)), m_topic(std::exchange(other.m_topic, nullptr)) {}

DiagTopic::iterator::~iterator() {
    if (m_registry != nullptr) {
        m_registry->leave();
    }
}

DiagTopic::iterator& DiagTopic::iterator::operator++() {
    m_topic = DiagTopicSingleton::nextCell(*m_topic);
    return *this;
}

void DiagTopic::init() {
    const FastRegistryLockScope scope(registry.value.writerLock());
    if (m_link != nullptr) {
        return;
    }
    m_next = nullptr;
    m_link = &m_next;
    m_mutex = new (m_mutexStorage) Mutex;
    if (getKey() != nullptr) {
        registerDiagTopic(*this);
    }
}

void DiagTopic::init(Kind kind, const char* name) {
    m_level = 0;
    m_key = name;
    m_description = name;
    m_kind = kind;
    m_link = nullptr;
    init();
}

void DiagTopic::destroy() {
    const FastRegistryLockScope scope(registry.value.writerLock());
    if (m_link == nullptr) {
        return;
    }
    if (getKey() != nullptr) {
        // In this order: a look-up that is still under way compares the key.
        unregisterDiagTopic(*this);
        m_key = nullptr;
    }
    std::destroy_at(m_mutex.exchange(nullptr));
    m_link = nullptr;
}

signed char DiagTopic::setGlobalLevel(signed char level) {
    if (m_mutex == nullptr) {
        init();
    }
    const SynchronizationClient::LockedScope scope(m_mutex.load());
    return m_level.exchange(level, std::memory_order_relaxed);
}

TraceTopic* DiagTopic::getTraceTopic() noexcept {
    return m_kind == Kind::Trace ? static_cast<TraceTopic*>(this) : nullptr;
}

TraceLevel& DiagTopic::getDefaultTraceLevel() {
    static constinit TraceLevel level = TraceLevel::Error;
    static constinit bool done = false;
    ExecutionClient::runOnceUnchecked([](void*) { level = impl::getStartUpTraceLevelFromEnv(TraceLevel::Error); },
                                      nullptr, done);
    return level;
}

void DiagTopic::registerDiagTopic(DiagTopic& topic) {
    registry.value.registerDiagTopic(topic);
}

void DiagTopic::unregisterDiagTopic(DiagTopic& topic) {
    registry.value.unregisterDiagTopic(topic);
}

DiagTopic* DiagTopic::findByKey(const char* key) {
    return registry.value.find(key, BasisClient::strcmp);
}

DiagTopic* DiagTopic::findByKeyNoCase(const char* key) {
    return registry.value.find(key, BasisClient::strcasecmp);
}

DiagTopic::iterator DiagTopic::begin() {
    return registry.value.begin();
}

}  // namespace DiagnoseClient
