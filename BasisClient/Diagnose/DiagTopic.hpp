#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "BasisClient/Diagnose/TraceLevel.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"

namespace DiagnoseClient {

class DiagTopicSingleton;
class TraceTopic;

/// A named switch with a level, and the process-wide registry of all such topics.
///
/// A topic is a `constinit` object: its level can be read at any time, also before `init` has registered it and while
/// the process exits. All operations are safe from any thread; look-ups take no lock. Only `destroy` must not meet a
/// change of the same topic's level.
class DiagTopic {
public:
    enum class Kind : std::int32_t {
        Trace = 0,  ///< The object is a `TraceTopic`.
    };

    /// Walks the registry from the newest topic to the oldest. As long as an iterator from `begin` lives, no topic can
    /// be unregistered: a thread that tries while it holds one waits forever.
    class iterator {
    public:
        iterator() noexcept = default;
        iterator(iterator&& other) noexcept;
        iterator& operator=(iterator&&) = delete;
        ~iterator();

        DiagTopic& operator*() const noexcept { return *m_topic; }
        DiagTopic* operator->() const noexcept { return m_topic; }
        iterator& operator++();
        bool operator==(const iterator& other) const noexcept { return m_topic == other.m_topic; }

    private:
        friend class DiagTopicSingleton;
        explicit iterator(DiagTopicSingleton& topics);

        DiagTopicSingleton* m_registry = nullptr;  ///< Counts this iterator as a reader.
        DiagTopic* m_topic = nullptr;
    };

    /// The texts must live as long as the topic. A topic without a key is never registered and writes nothing.
    constexpr DiagTopic(Kind kind, const char* key, const char* description) noexcept
        : m_key(key), m_description(description), m_kind(kind) {}

    DiagTopic(const DiagTopic&) = delete;
    DiagTopic& operator=(const DiagTopic&) = delete;

    /// Completes and registers the topic; does nothing the second time.
    void init();
    /// Starts a topic that is not registered afresh, at level 0 and with `name` as its key and description.
    void init(Kind kind, const char* name);
    /// Unregisters the topic, waits for the look-ups that may still see it and takes its key away.
    void destroy();

    const char* getKey() const noexcept { return m_key.load(std::memory_order_relaxed); }
    const char* getDescription() const noexcept { return m_description; }
    Kind getKind() const noexcept { return m_kind; }

    signed char getActiveLevel() const noexcept { return m_level.load(std::memory_order_relaxed); }
    /// Returns the previous level. Runs `init` if nobody has yet.
    signed char setGlobalLevel(signed char level);

    /// This topic if it is a trace topic, else null.
    TraceTopic* getTraceTopic() noexcept;

    /// The level that `ZQB_BOOT_TRACE_LEVEL` names at the first call; Error without one.
    static TraceLevel& getDefaultTraceLevel();

    /// For `init` and `destroy`. Unregistering a topic that is not registered ends the process.
    static void registerDiagTopic(DiagTopic& topic);
    static void unregisterDiagTopic(DiagTopic& topic);

    /// The newest topic with this key, or null.
    static DiagTopic* findByKey(const char* key);
    static DiagTopic* findByKeyNoCase(const char* key);

    static iterator begin();
    static iterator end() noexcept { return {}; }

private:
    friend class DiagTopicSingleton;
    using Mutex = SynchronizationClient::SystemMutex;

    std::atomic<signed char> m_level = 0;
    std::atomic<const char*> m_key;
    const char* m_description;
    Kind m_kind;
    std::atomic<std::atomic<DiagTopic*>*> m_link = nullptr;  ///< `&m_next` between `init` and `destroy`, else null.
    std::atomic<Mutex*> m_mutex = nullptr;                   ///< Serialises level changes; lives in `m_mutexStorage`.
    std::atomic<DiagTopic*> m_next = nullptr;
    alignas(Mutex) std::byte m_mutexStorage[sizeof(Mutex)]{};
};

}  // namespace DiagnoseClient
