// The lists of errors and of warnings that every object of a connection carries.
//
//     m_diag.errors.setRuntimeError(*this, ErrorCode::InvalidColumnIndex, index);
//     return CORVANE_NOT_OK;
#pragma once

#include <cstddef>
#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/errors/ErrorDetails.hpp"
#include "include/Corvane.h"
#include "zemt/iosfwd.hpp"

namespace zemtc {
class exception;
}

namespace Communication::Protocol {
enum class ErrorLevelEnum : std::int8_t;
}

namespace Corvane {

class ConnectionItem;
class Tracer;

/// A list of records and a position in it, the current record. Failures stand before warnings, so that the first
/// record tells how the operation went; otherwise the order is that of recording.
///
/// Recording never throws. A record for which there is no memory is only counted: it is lost, and reads as the fatal
/// error `MEMORY_ALLOCATION_FAILED`. From then on every record is lost, until `clear` or `assign`. Warnings that stand
/// alone before a lost record are lost with it.
///
/// One thread at a time uses the object, the one that holds its connection. Only `getErrorDetails` may be called beside
/// it: a list never changes while anybody else has a reference to it.
class Error {
public:
    using List = zemtc::smart_ptr<ErrorCollection>;
    using Encoding = Corvane_StringEncodingType::Encoding;

    class NormalizedStringErrorValue;  // in its own header
    struct OutOfMemoryTag {};

    static constexpr std::int32_t MEMORY_ALLOCATION_FAILED = -10760;
    static constexpr const char* MEMORY_ALLOCATION_FAILED_MESSAGE = "Memory allocation failed.";
    /// As an index: the current position.
    static constexpr std::size_t CURRENT = ~std::size_t{0};

    explicit Error(zemtc::allocator& allocator) noexcept : m_allocator(&allocator) {}
    /// One lost record.
    constexpr explicit Error(const OutOfMemoryTag& /*tag*/) noexcept : m_recordCount(1) {}
    /// Shares the list. The copy of an error without a list is empty even if records were lost: where a failure must
    /// survive, use `assign` or `add`.
    Error(const Error& other, zemtc::allocator& allocator) noexcept;
    Error(const Error& other) noexcept : Error(other, other.getAllocator()) {}
    Error& operator=(const Error&) = delete;
    virtual ~Error() = default;

    /// The error of a failure that has no list to go to: one lost record, shared by all threads, there before `main`
    /// and after it. Only its position may be changed, of which each thread has its own.
    static Error& getOutOfMemoryError() noexcept;
    /// The same object for a new failure: the calling thread's position is back at the record.
    static Error& rewindOutOfMemoryError() noexcept;

    // ---- Reading. Past the last record the code is 0. Texts are valid until the error changes.

    /// Lost records included.
    std::size_t recordCount() const noexcept { return m_recordCount; }
    std::size_t currentPosition() const noexcept;
    void setCurrentPosition(std::size_t position) noexcept;

    /// Whether the current record is a failure: there is one, and it is no warning.
    explicit operator bool() const noexcept { return m_recordCount != 0 && read(CURRENT).isFailure(); }

    std::int32_t getErrorCode(std::size_t index = CURRENT) const noexcept { return read(index).errorCode; }
    /// One of `ErrorDetails::Severity`.
    std::int32_t getSeverity(std::size_t index = CURRENT) const noexcept { return read(index).severity; }
    std::int32_t getPosition(std::size_t index = CURRENT) const noexcept { return read(index).position; }
    std::int32_t getFieldIndex(std::size_t index = CURRENT) const noexcept { return read(index).fieldIndex; }
    std::int64_t getRowIndex(std::size_t index = CURRENT) const noexcept { return read(index).rowIndex; }
    /// Empty when the record has none.
    const char* getSQLState(std::size_t index = CURRENT) const noexcept { return read(index).sqlState; }
    const char* getErrorText(std::size_t index = CURRENT) const noexcept { return read(index).errorText; }

    // Of the current record.
    Corvane_Retcode getReturnCode() const noexcept;
    bool isTransactionEnd() const noexcept;
    /// Whether the server says that the statement was cancelled.
    bool isCancelled() const noexcept;

    /// The stored records, not to be changed; may be absent.
    List getErrorDetails() const noexcept;
    /// The records after the stored ones.
    std::size_t lostRecordCount() const noexcept;

    zemtc::allocator& getAllocator() const noexcept {
        return m_allocator != nullptr ? *m_allocator : zemtc::allocator::null_allocator();
    }

    // ---- Client errors. The arguments fill the placeholders of the code's row in ErrorTable.inc.

    /// Records without tracing. Returns the row's SQL code, or `MEMORY_ALLOCATION_FAILED` for a lost record.
    std::int32_t setRuntimeError(ErrorCode code, MessageArguments arguments, std::int32_t fieldIndex,
                                 std::int64_t rowIndex) noexcept;
    template <IsMessageArgument... Arguments>
    void setConversionError(std::int32_t fieldIndex, std::int64_t rowIndex, ErrorCode code,
                            const Arguments&... arguments) noexcept {
        setRuntimeError(code, {arguments...}, fieldIndex, rowIndex);
    }

    // These also trace, as `traceErrorAndEvaluateTraceStopping`. The tracer may be null.
    template <IsMessageArgument... Arguments>
    void setRuntimeError(Tracer* tracer, ErrorCode code, const Arguments&... arguments) {
        recordRuntimeError(tracer, code, {arguments...});
    }
    template <IsMessageArgument... Arguments>
    void setRuntimeError(ConnectionItem& item, ErrorCode code, const Arguments&... arguments) {
        recordRuntimeError(tracerOf(item), code, {arguments...});
    }
    template <IsMessageArgument... Arguments>
    void setFieldError(ConnectionItem& item, std::int32_t fieldIndex, std::int64_t rowIndex, ErrorCode code,
                       const Arguments&... arguments) {
        recordFieldError(item, fieldIndex, &rowIndex, code, {arguments...});
    }
    template <IsMessageArgument... Arguments>
    void setFieldError(ConnectionItem& item, std::int32_t fieldIndex, ErrorCode code, const Arguments&... arguments) {
        recordFieldError(item, fieldIndex, nullptr, code, {arguments...});
    }

    /// Records an exception as a fatal error. The row of `code` takes a file, a line, an error number and a text.
    void setUnexpectedException(ConnectionItem& item, const zemtc::exception& e, ErrorCode code);

    /// Adds `count` lost records.
    void addMemoryAllocationFailed(std::size_t count = 1) noexcept;

    // ---- Errors of the server and of other lists

    /// Records an entry of an ERROR part. `sqlState` needs no terminator. A text that is neither UTF-8 nor CESU-8 makes
    /// the record a lost one. The tracer may be null.
    void addSQLError(std::int32_t errorCode, Communication::Protocol::ErrorLevelEnum level, std::int32_t position,
                     const char* sqlState, const char* text, std::size_t textLength, Encoding encoding,
                     Tracer* tracer) noexcept;

    /// Adds the records of `other`, lost ones too. When memory runs out, all records of this error are lost.
    void add(const Error& other) noexcept;

    /// Adds `records`, with `keepLastAtEnd` before the record that is last so far. `onlyDowngradable` as for `concat`.
    void addErrorCollection(const ErrorCollection& records, bool keepLastAtEnd, bool onlyDowngradable) noexcept;

    /// Takes copies of the records of `other`, and its position.
    void assign(const Error& other) noexcept;

    /// When memory runs out for an empty list, one lost record is left.
    void clear() noexcept {
        if (m_recordCount != 0) [[unlikely]] {
            clearRecords();
        }
    }

    /// Stores `list` but leaves `recordCount` alone: what a shorter list lacks counts as lost. It must not be longer.
    void setErrorDetails(const List& list) noexcept;

    /// A new list with copies of the records; an absent `list` counts as empty. Throws `zemtc::bad_alloc`, and counts
    /// a lost record when not even the empty list can be had.
    List cloneErrorDetails(const List& list, zemtc::allocator& allocator, bool withoutLast);

    // ---- Tracing. Every tracer may be null.

    void sqltrace(zemtc::ostream& stream) const;
    void sqltrace(zemtc::ostream& stream, std::size_t index) const;

    /// Writes the list to the SQL trace, if that shows errors. Returns whether it did.
    bool traceSQLError(Tracer* tracer) const;

    /// Writes the list to the SQL trace or else to the debug trace, and applies the trace options that wait for `code`:
    /// to stop at an error, and to write only on an error.
    void traceErrorAndEvaluateTraceStopping(Tracer* tracer, std::int32_t code) const;
    /// With the code of the last record.
    void traceErrorAndEvaluateTraceStopping(Tracer* tracer) const;

    /// Traces an internal error when the list contradicts what `functionName` is about to return.
    void assertRcMatchesError(const Corvane_Retcode& rc, Tracer* tracer, const char* functionName,
                              ConnectionItem& item) const;

protected:
    /// For a list that keeps every record in the order of recording.
    struct RecordingOrderTag {};
    Error(RecordingOrderTag /*tag*/, zemtc::allocator& allocator) noexcept
        : m_allocator(&allocator), m_failuresFirst(false) {}

private:
    /// What an index reads as; by default, one past the last record.
    struct Reading {
        std::int32_t errorCode = 0;
        std::int32_t severity = ErrorDetails::NoRecord;
        std::int32_t position = 0;
        std::int32_t fieldIndex = -1;
        std::int64_t rowIndex = -1;
        const char* sqlState = "";
        const char* errorText = "";

        bool isFailure() const noexcept { return errorCode != 0 && severity != ErrorDetails::Warning; }
    };

    static constexpr std::size_t ALL_ORDERED = ~std::size_t{0};

    Reading read(std::size_t index) const noexcept;

    void noteDisorder(std::size_t firstChanged) noexcept;
    void moveFailuresToFront() const noexcept;

    template <class Append>
    bool tryAppend(bool keepLastAtEnd, const Append& append) noexcept;
    template <class Make>
    bool appendRecord(const Make& make) noexcept;
    void clearRecords() noexcept;

    static Tracer* tracerOf(ConnectionItem& item) noexcept;
    static void markForTraceOnlyOnError(Tracer* tracer, std::int32_t code) noexcept;
    void recordRuntimeError(Tracer* tracer, ErrorCode code, MessageArguments arguments);
    /// `rowIndex` is null when there is none.
    void recordFieldError(ConnectionItem& item, std::int32_t fieldIndex, const std::int64_t* rowIndex, ErrorCode code,
                          MessageArguments arguments);

    mutable SynchronizationClient::SystemMutex
        m_lock;  ///< Guards the next two, and the list while it changes in place.
    List m_details;
    mutable std::size_t m_orderedCount = ALL_ORDERED;  ///< The leading records that are in their places.
    zemtc::allocator* m_allocator = nullptr;  ///< Null stands for the null allocator, whose address is no constant.
    std::size_t m_recordCount = 0;            ///< At least the length of the list; the rest is lost.
    std::size_t m_currentPosition = 0;
    bool m_failuresFirst = true;
};

/// The list of warnings. It keeps the order of recording, and what it has stored when a record is lost.
class Warns : public Error {
public:
    explicit Warns(zemtc::allocator& allocator) noexcept : Error(RecordingOrderTag(), allocator) {}

    /// When the current record of `errors` is a failure: takes over what can be downgraded, and a warning for each lost
    /// record, and clears `errors`. `keepLastAtEnd` as for `addErrorCollection`.
    void downgradeFromErrors(Error& errors, bool keepLastAtEnd) noexcept;
};

}  // namespace Corvane
