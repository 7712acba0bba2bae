// The one way of a value from a reply into the application's buffer: locate, decrypt, convert, and record a failure.
// Bound columns, single reads and output parameters all take it. Large objects don't.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Conversion/DataConversion.hpp"
#include "Interfaces/Corvane/impl/resultset/HeapResultSetPart.hpp"

namespace Corvane {

class Statement;

namespace Conversion {
class Translator;
}

/// Reads the values of one column or output parameter into one host type. All that can be is looked up when it is made.
class ValueReader {
public:
    /// As a row number: the value is in no row of a result.
    static constexpr std::int64_t NO_ROW = -1;

    /// Returns what the values of a statement are converted with: the settings of its connection, or for an internal
    /// statement the default ones.
    static Conversion::ConversionOptions optionsOf(const Statement& statement) noexcept;

    /// The translator must outlive the reader.
    ValueReader(const Conversion::Translator& translator, Corvane_HostType hostType, bool terminate,
                const Conversion::ConversionOptions& options) noexcept;

    /// Converts the value in the current row of `rows`; `rowNumber` is for messages. `host` is made anew for each call,
    /// and its indicator holds what the application's does, or else 0. Errors are added to those of `item`; a few
    /// conversions fail without one. Throws nothing.
    Corvane_Retcode readAndConvertValue(HeapResultSetPart& rows, std::int64_t rowNumber, Conversion::HostValue& host,
                                        ConnectionItem& item) {
        m_options.rowNumber = rowNumber;
        try {
            const Conversion::DatabaseValue value = rows.getColumnData(m_position, item);
            if (value.data == nullptr) [[unlikely]] {
                return reportMissingValue(item);
            }
            if (m_isEncrypted) [[unlikely]] {
                return convertEncrypted(value, host, item);
            }
            return m_converter(value, host, m_options);
        } catch (...) {
            return recordException(item);
        }
    }

    /// The same for the piece that begins at `readOffset` (from 1), which moves past what was delivered.
    Corvane_Retcode readPiece(HeapResultSetPart& rows, std::int64_t rowNumber, std::int64_t& readOffset,
                              Conversion::HostValue& host, ConnectionItem& item);

private:
    Corvane_Retcode convertEncrypted(const Conversion::DatabaseValue& value, Conversion::HostValue& host,
                                     ConnectionItem& item);
    [[gnu::cold]] Corvane_Retcode reportMissingValue(ConnectionItem& item) const;
    /// For the exception that is being handled.
    [[gnu::cold]] static Corvane_Retcode recordException(ConnectionItem& item);

    const Conversion::Translator* m_translator;
    Conversion::OutputConverter m_converter;
    std::uint32_t m_position;
    bool m_isEncrypted;
    Conversion::ConversionOptions m_options;
};

}  // namespace Corvane
