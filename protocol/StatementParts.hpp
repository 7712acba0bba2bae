// The small parts that go with a statement and its results.
#pragma once

#include <cstdint>

#include "protocol/EntryListPart.hpp"
#include "protocol/OptionsPart.hpp"

namespace Communication::Protocol {

class StatementIDPart : public EntryListPart<sizeof(Identifier)> {
public:
    using EntryListPart::EntryListPart;

    PI_Retcode addStatementID(const Identifier& id) noexcept { return addEntry(id); }
    PI_Retcode getStatementID(Identifier& id) const noexcept { return getEntry(id); }
};

class ResultSetIDPart : public EntryListPart<sizeof(Identifier)> {
public:
    using EntryListPart::EntryListPart;

    PI_Retcode addResultSetID(const Identifier& id) noexcept { return addEntry(id); }
    PI_Retcode getResultSetID(Identifier& id) const noexcept { return getEntry(id); }
};

/// The two BIGINT slots that `RequestPacket::storeProfile` fills when the request is sent.
enum class ProfileEnum : std::uint8_t { Value0 = 0, Value1 = 1 };
using ProfilePart = OptionsPart<ProfileEnum>;

enum class CommandInfoEnum : std::uint8_t { Number = 1, Text = 2 };

/// What the application attaches to a statement, such as its source file and line.
class CommandInfoPart : public OptionsPart<CommandInfoEnum> {
public:
    using OptionsPart::OptionsPart;

    /// Fails as `addCountedOptions` does.
    PI_Retcode addCommandInfo(const char* text, std::uint64_t length, std::int32_t number) noexcept;
    /// Reads on from the current option until it has seen both; fails as `nextOption` does.
    PI_Retcode getCommandInfo(const char*& text, std::uint32_t& length, std::int32_t& number) noexcept;
};

enum class PrintOptionsEnum : std::uint8_t { PrintLine = 1 };

/// The lines that a procedure printed on the server.
class PrintOptionsPart : public MultiLineOptionsPart<PrintOptionsEnum> {
public:
    using MultiLineOptionsPart::MultiLineOptionsPart;

    PI_Retcode addPrintLine(const char* text, std::uint64_t length) noexcept {
        return appendLine(PrintOptionsEnum::PrintLine, OptionValue::String(text, length));
    }
};

enum class ResultSetOptionEnum : std::uint8_t { MaxAge = 1, LastRefreshTimestamp = 2 };

/// The age of a result that comes from a cached view.
class ResultSetOptionPart : public OptionsPart<ResultSetOptionEnum> {
public:
    using OptionsPart::OptionsPart;

    /// Both options or none.
    PI_Retcode setResultSetOption(std::uint32_t maxAge, std::uint64_t lastRefreshTimestamp) noexcept;
    PI_Retcode setResultSetOption(std::uint64_t lastRefreshTimestamp) noexcept;

    // `PI_NO_DATA_FOUND` and 0 when the option is absent.
    PI_Retcode getMaxAge(std::uint32_t& maxAge) noexcept;
    PI_Retcode getLastRefreshTimestamp(std::uint64_t& timestamp) noexcept;

private:
    PI_Retcode readNumber(ResultSetOptionEnum id, std::uint64_t& number) noexcept;
};

enum class FetchOptionsEnum : std::uint8_t { FetchPosition = 1 };

class FetchOptionsPart : public OptionsPart<FetchOptionsEnum> {
public:
    using OptionsPart::OptionsPart;

    /// Searches from the current option; fails as `seekOption` does.
    PI_Retcode getFetchPosition(std::int64_t& position) noexcept;
};

class FetchSizePart : public TypedPart {
public:
    using TypedPart::TypedPart;

    /// `PI_NOT_OK` for a null view.
    PI_Retcode getFetchSize(std::int32_t& rows) const noexcept;
};

/// Rows of a result, one for each argument. Their encoding is the translators' affair.
class ResultSetPart : public TypedPart {
public:
    using TypedPart::TypedPart;

    void SetNumberOfRows(std::int32_t rows) noexcept { setArgumentCount(rows); }
    void SetAllRowsFetched() noexcept { setAttributes(PartAttributesEnum::LAST_PACKET); }
    void SetRowNotFound() noexcept { setAttributes(PartAttributesEnum::ROW_NOT_FOUND); }
    void SetResultSetClosed() noexcept { setAttributes(PartAttributesEnum::RESULTSET_CLOSED); }
};

/// Output values, encoded like a row of a result.
class OutputParametersPart : public TypedPart {
public:
    using TypedPart::TypedPart;

    /// Where the next bytes go, and how many fit.
    unsigned char* GetBufferPointer(std::uint32_t& room) noexcept {
        room = freeBytes();
        return getWriteData();
    }
    PI_Retcode SetBytesWritten(std::uint32_t written, std::uint32_t counted) noexcept {
        return ExtendLength(written, counted);
    }
};

}  // namespace Communication::Protocol
