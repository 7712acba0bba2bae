#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "interfaces-common/Trace.hpp"
#include "zemt/string.hpp"

namespace InterfacesCommon {

/// The settings of the client trace, read from an option text in one of two forms:
///
///     compact, as stored in the configuration      A:d:a3:p1K:s10M:e-10709/3
///     verbose, as people write it                  API=INFO, SQL, PACKET=64K, FilterAppUser='a,b'
///
/// Letters are case-sensitive, keywords are not. No text is an error: what is not understood is passed over. A value
/// type without a lock; only `zemtc::bad_alloc` is ever thrown.
class TraceFlags {
public:
    static constexpr std::size_t MAX_TRACE_ON_ERROR_CODES = 1000;
    static constexpr std::int64_t DEFAULT_TRACE_ON_ERROR_BUFFER_SIZE = 102400;

    /// Everything off.
    TraceFlags() = default;
    /// A null text gives the defaults.
    TraceFlags(const char* text, bool compact);

    /// Both start from the defaults. Of a compact text the first 4095 characters count; a verbose one counts up to a
    /// quote that is not closed.
    void InitFlagsFromCompactString(const char* text);
    void InitFlagsFromVerboseString(const char* text);

    void clear();

    /// The compact form. Without `withValues` it lacks the levels and the flush switch. The size of the output buffer
    /// has no compact form, and a filter that holds ":" does not read back.
    zemtc::string toString(bool withValues) const;

    /// The word for `TraceStreamer::setFlags`; 0 when nothing is switched on.
    std::uint64_t getFlagWord() const noexcept { return m_flagWord; }

    /// The levels as given; only their low four bits enter the flag word.
    std::uint32_t getApiLevel() const noexcept { return m_apiLevel; }
    std::uint32_t getDebugLevel() const noexcept { return m_debugLevel; }
    std::uint32_t getSqlLevel() const noexcept { return m_sqlLevel; }
    std::uint32_t getDistributionLevel() const noexcept { return m_distributionLevel; }

    bool isPacketTrace() const noexcept { return m_packetTrace; }
    bool isCse() const noexcept { return m_cse; }
    bool isTiming() const noexcept { return m_timing; }
    bool isTimestamps() const noexcept { return m_timestamps; }
    /// Whether the file is flushed after every write.
    bool isFlush() const noexcept { return m_flush; }

    /// The compact options "G" (0, 1 or 2) and "z", which are only kept and written back.
    std::int32_t getLetterG() const noexcept { return m_letterG; }
    bool isLetterZ() const noexcept { return m_letterZ; }

    /// The bytes shown of each packet; -1 for all.
    std::int64_t getPacketSizeLimit() const noexcept { return m_packetSizeLimit; }
    /// In bytes and at least 8192; 0 for no limit.
    std::int64_t getFileSizeLimit() const noexcept { return m_fileSizeLimit; }
    /// In bytes: -1 when it is not set, 0, or at least 4096.
    std::int64_t getOutBufferSize() const noexcept { return m_outBufferSize; }

    /// The trace stops when the error has occurred so many times.
    bool isStopOnError() const noexcept { return m_stopOnError; }
    std::int32_t getStopOnErrorCode() const noexcept { return m_stopOnErrorCode; }
    std::int32_t getStopOnErrorCount() const noexcept { return m_stopOnErrorCount; }

    /// The trace is kept in a buffer, whose size is always positive, and written only when one of the errors occurs: at
    /// most so many times, or -1 for always.
    bool isTraceOnError() const noexcept { return m_traceOnError; }
    std::span<const std::int32_t> getTraceOnErrorCodes() const noexcept {
        return {m_traceOnErrorCodes.data(), static_cast<std::size_t>(m_traceOnErrorCodeCount)};
    }
    std::int64_t getTraceOnErrorBufferSize() const noexcept { return m_traceOnErrorBufferSize; }
    std::int32_t getTraceOnErrorCount() const noexcept { return m_traceOnErrorCount; }

    /// What the trace is confined to; empty or 0 for no filter.
    const zemtc::string& getFilterAppUser() const noexcept { return m_filterAppUser; }
    const zemtc::string& getFilterSqlUser() const noexcept { return m_filterSqlUser; }
    std::int64_t getFilterConnId() const noexcept { return m_filterConnId; }
    const zemtc::string& getFilterStatementHash() const noexcept { return m_filterStatementHash; }

    // Flag words.

    static constexpr Corvane_TraceLevel extractTraceSeverityLevel(std::uint64_t word, Trace::Type type) noexcept {
        return Trace::levelOf(word, type);
    }

    static constexpr bool isTraceFlagEnabled(std::uint64_t word, Trace::Type type) noexcept {
        return Trace::levelOf(word, type) != CORVANE_TRACE_NONE;
    }

    static constexpr bool isTraceFlagLevelEnabled(std::uint64_t word, Trace::Type type,
                                                  Corvane_TraceLevel level) noexcept {
        return Trace::levelOf(word, type) >= level;
    }

    /// The low four bits of `level` at the place of its category.
    static constexpr std::uint32_t parseTraceLevelFlag(Trace::Type type, std::uint32_t level) noexcept {
        return static_cast<std::uint32_t>(level & Trace::LEVEL_MASK) << static_cast<std::uint32_t>(type);
    }

    static constexpr void setTraceFlagsSeverityLevel(std::uint64_t& word, Trace::Type type,
                                                     std::uint32_t level) noexcept {
        word = (word & ~(Trace::LEVEL_MASK << static_cast<std::uint32_t>(type))) | parseTraceLevelFlag(type, level);
    }

    static constexpr void setTraceFlagsBit(std::uint64_t& word, Trace::Flag flag, bool set) noexcept {
        const std::uint64_t bit = std::uint64_t{1} << static_cast<std::uint32_t>(flag);
        word = set ? word | bit : word & ~bit;
    }

    // Option values.

    /// Reads a size such as "100", "64K" or "2 mb" from a terminated text, whose unit must lie within its first
    /// `maxLength` characters. Returns -1 for a bad unit and for a size that does not fit.
    static std::int64_t strtosize(const char* text, std::size_t maxLength) noexcept;

    /// The level that "INFO", "WARNING", "ERROR", "FATAL", "NONE" or "OFF" names; the full level for null and any other
    /// text.
    static Corvane_TraceLevel parseSeverityLevel(const char* text) noexcept;

    /// The name of a statement in the filter: the MD5 digest of its CESU-8 form as 32 lower-case hexadecimal digits.
    /// The text ends after `length` bytes (-3: no limit), at a zero character or before a malformed one.
    static void calculateStatementHash(zemtc::string& out, const char* text, long long length,
                                       Corvane_StringEncodingType::Encoding encoding);

private:
    void applyCompactOption(char letter, char* argument);
    void applyVerboseOption(const char* key, const char* value);
    void setFileSizeLimit(const char* size);
    void setStopOnError(char* argument);
    void setTraceOnError(char* argument);
    void setFilter(char kind, const char* value);
    void _initTraceFlagsNumber() noexcept;

    std::uint32_t m_apiLevel = 0;
    std::uint32_t m_debugLevel = 0;
    std::int32_t m_letterG = 0;
    bool m_packetTrace = false;
    std::uint32_t m_sqlLevel = 0;
    std::uint32_t m_distributionLevel = 0;
    std::int64_t m_packetSizeLimit = -1;
    std::int64_t m_fileSizeLimit = 0;
    bool m_timestamps = false;
    bool m_stopOnError = false;
    bool m_traceOnError = false;
    std::int32_t m_stopOnErrorCode = 0;
    std::int32_t m_stopOnErrorCount = 0;
    std::array<std::int32_t, MAX_TRACE_ON_ERROR_CODES> m_traceOnErrorCodes{};
    std::int32_t m_traceOnErrorCodeCount = 0;
    std::int32_t m_traceOnErrorCount = -1;
    std::int64_t m_traceOnErrorBufferSize = DEFAULT_TRACE_ON_ERROR_BUFFER_SIZE;
    bool m_letterZ = false;
    bool m_cse = false;
    bool m_flush = false;
    std::uint64_t m_flagWord = 0;
    std::int64_t m_outBufferSize = -1;
    bool m_timing = false;
    zemtc::string m_filterAppUser{zemtc::allocator::internal_global_allocator()};
    zemtc::string m_filterSqlUser{zemtc::allocator::internal_global_allocator()};
    std::int64_t m_filterConnId = 0;
    zemtc::string m_filterStatementHash{zemtc::allocator::internal_global_allocator()};
};

}  // namespace InterfacesCommon
