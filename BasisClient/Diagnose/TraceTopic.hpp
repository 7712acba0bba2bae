#pragma once

#include <cstddef>

#include "BasisClient/Diagnose/DiagTopic.hpp"

namespace DiagnoseClient {

/// A topic that diagnose statements are written on (see TraceStream.hpp). A component defines its topics like this:
///
///     constinit TraceTopic TRACE_EXAMPLE("Example", "What the example does");
///     static TraceTopic::Registration const registration(TRACE_EXAMPLE);
class TraceTopic : public DiagTopic {
public:
    /// Keeps a topic registered for its own life time.
    class Registration {
    public:
        explicit Registration(TraceTopic& topic) : m_topic(topic) { m_topic.init(); }
        Registration(const Registration&) = delete;
        Registration& operator=(const Registration&) = delete;
        ~Registration() { m_topic.destroy(); }

    private:
        TraceTopic& m_topic;
    };

    /// The level is Fatal until somebody sets it.
    constexpr TraceTopic(const char* key, const char* description) noexcept
        : DiagTopic(Kind::Trace, key, description) {}

    /// Whether the topic's level admits a statement of `level`.
    bool isActive(TraceLevel level) const noexcept { return getActiveLevel() >= static_cast<int>(level); }

    /// Returns the previous level.
    TraceLevel setGlobalTraceLevel(TraceLevel level);

    /// Whether a topic of any kind has this key, in any case.
    static bool hasTraceTopic(const char* key);
    /// The trace topic with this key, in any case. Throws `ERR_DIAGNOSE_UNKNOWN_TRACE_TOPIC_ERROR` without one.
    static TraceTopic& getTraceTopicByName(const char* key);

    /// The level's name; "Invalid Level" for a value that is no level.
    static const char* levelToString(TraceLevel level) noexcept;
    /// The level's letter. Throws `ERR_DIAGNOSE_UNKNOWN_TRACE_LEVEL_ERROR` for a value that is no level.
    static char levelToChar(TraceLevel level);
    /// The level of a letter. Throws `ERR_DIAGNOSE_UNKNOWN_TRACE_LEVEL_STR_ERROR` for any other character.
    static TraceLevel charToLevel(char letter);

    /// The first level whose name begins with the `length` characters of `text`, in any case; else Undefined.
    static TraceLevel stringToLevel(const char* text, std::size_t length);
    /// As `stringToLevel`, but DebugFull in place of Debug.
    static TraceLevel stringToLevelAdjustDebug(const char* text, std::size_t length);
    /// Whether `stringToLevel` finds a level other than Undefined.
    static bool isValidTraceLevelString(const char* text, std::size_t length) noexcept;
};

/// The topic of the basis services themselves. Stays registered until the process ends.
extern constinit TraceTopic TRACE_BASIS;

}  // namespace DiagnoseClient
