#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace BasisClient {

/// The process's clocks, and time stamps as text. A time stamp counts microseconds since 1970-01-01 00:00:00 UTC.
/// Usable from any thread and from static initialisers.
class Timer {
public:
    /// A function pointer that one thread may assign while others call through it.
    template <class... Arguments>
    class Hook {
    public:
        using Function = std::uint64_t (*)(Arguments...);

        constexpr explicit Hook(Function function) noexcept : m_function(function) {}

        Hook& operator=(Function function) noexcept {
            m_function.store(function, std::memory_order_release);
            return *this;
        }

        operator Function() const noexcept { return m_function.load(std::memory_order_acquire); }

    private:
        std::atomic<Function> m_function;
    };

    /// The pieces of a `formatTimestamp` format: combine one of each group.
    enum Format : int {
        LocalTime = 0x000,
        UtcTime = 0x001,          ///< Always ends in "Z".
        UtcTimeWithoutZ = 0x002,  ///< Ends in "Z" only when a zone is asked for.

        WithZone = 0x010,
        Iso8601 = 0x020,  ///< With the zone, and "T" between date and time.

        Microseconds = 0x000,
        Milliseconds = 0x100,
        Seconds = 0x200,
    };

    /// Seconds since the epoch.
    static std::uint64_t getTimer() noexcept;

    /// Reads the current offset of the local time zone into `s_TimeZone` and returns it.
    static std::int64_t initializeTimezone();

    /// Writes the time stamp, or "<none>" for 0, cut to `length` - 1 characters and terminated. Returns `buffer`.
    static char* formatTimestamp(std::uint64_t micros, char* buffer, std::size_t length, int format);

    /// Reads a date ("2024-01-31" or "990131T"), optionally with a time, a fraction and a zone in the forms of ISO
    /// 8601. Throws `ERR_BASE_TIMESTAMP` for any other text, and the library's overflow errors for a date out of range.
    static std::uint64_t parseTimestamp(const char* text);

    /// The microseconds since `start`, an earlier value of `s_fMicroTimer`; 0 when the clock has been set back.
    static std::uint64_t microsecondsSince(std::uint64_t start) {
        const std::uint64_t now = s_fMicroTimer();
        return now > start ? now - start : 0;
    }

    /// Local time minus UTC in microseconds; -1 until it has been determined.
    static std::atomic<std::int64_t> s_TimeZone;

    /// The wall clock in microseconds. The first call of either clock installs all three functions; whoever wants
    /// other clocks assigns all three.
    static Hook<> s_fMicroTimer;
    /// The high-performance counter, and the conversion of its ticks to microseconds.
    static Hook<> s_fHiPerfTimer;
    static Hook<std::uint64_t> s_fHiPerfTimerConvert;
};

}  // namespace BasisClient
