#include "Interfaces/Corvane/impl/resultset/TraceParameter.hpp"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "Interfaces/Corvane/Conversion/ConversionRecords.hpp"
#include "Interfaces/Corvane/Conversion/HostDateTime.hpp"
#include "Interfaces/Corvane/Text/TraceEncodedString.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/runtime/DataTypes.hpp"
#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

using Conversion::BoundValue;
using Conversion::DateTimeText;
using Conversion::HostKind;
using Encoding = Corvane_StringEncodingType::Encoding;

/// Longer values are cut.
constexpr long long MAX_TRACED_BYTES = 1000;

template <class... Arguments>
void print(zemtc::ostream& stream, const char* format, Arguments... arguments) {
    char text[96];
    if (std::snprintf(text, sizeof text, format, arguments...) > 0) {
        stream << text;
    }
}

void printHead(zemtc::ostream& stream, std::uint32_t index, const Parameter& parameter) {
    print(stream, "%-5u %-10s %c%c ", index, hosttype_tostr(parameter.hostType), parameter.addressBound ? 'A' : ' ',
          parameter.terminate ? 'T' : ' ');
}

void printAddress(zemtc::ostream& stream, const void* address) {
    print(stream, " 0x%016" PRIxPTR, reinterpret_cast<std::uintptr_t>(address));
}

long long unitOf(Encoding encoding) noexcept {
    if (encoding == Encoding::UCS4 || encoding == Encoding::UCS4Swapped) {
        return 4;
    }
    return encoding == Encoding::UCS2 || encoding == Encoding::UCS2Swapped ? 2 : 1;
}

/// Returns how many bytes of a text or a binary value may be read, unless a terminator comes first.
long long readableLength(const BoundValue& value) noexcept {
    const long long stated = value.indicator.value_or(CORVANE_NTS);
    return stated >= 0 ? std::min(stated, value.byteLength) : value.byteLength;
}

void printText(zemtc::ostream& stream, const BoundValue& value) {
    const long long unit = unitOf(value.info().encoding);
    const long long readable = readableLength(value);
    const auto isZero = [](unsigned char byte) { return byte == 0; };
    long long length = 0;
    while (length + unit <= std::min(readable, MAX_TRACED_BYTES) &&
           !std::all_of(value.data + length, value.data + length + unit, isZero)) {
        length += unit;
    }
    stream << '\'' << traceencodedstring{value.info().encoding, value.data, length}
           << (length == MAX_TRACED_BYTES && readable > length ? "'..." : "'");
}

void printBytes(zemtc::ostream& stream, const unsigned char* data, long long length) {
    const auto shown = static_cast<std::size_t>(std::clamp(length, 0LL, MAX_TRACED_BYTES));
    stream << "x'" << InterfacesCommon::tracehex(data, shown) << (length > MAX_TRACED_BYTES ? "'..." : "'");
}

void printValue(zemtc::ostream& stream, const BoundValue& value) {
    switch (value.info().kind) {
    case HostKind::Signed: stream << value.loadSigned(); break;
    case HostKind::Unsigned: stream << value.loadUnsigned(); break;
    case HostKind::Floating: stream << value.loadFloating(); break;
    case HostKind::Text: printText(stream, value); break;
    case HostKind::Binary: printBytes(stream, value.data, readableLength(value)); break;
    case HostKind::DateTime: stream << DateTimeText(value, DateTimeText::Fields::Signed).c_str(); break;
    case HostKind::Decimal:
    case HostKind::Guid: printBytes(stream, value.data, readableLength(value)); break;
    case HostKind::LOB: stream << TraceLOBData{value.data}; break;
    default: stream << InterfacesCommon::tracepointer(value.data); break;
    }
}

void printData(zemtc::ostream& stream, const TraceParameterData& data) {
    const long long indicator = data.value.indicator.value_or(0);
    if (!data.parameter.isBound()) {
        stream << "*** NOT BOUND ***";
    } else if (data.result == CORVANE_OVERFLOW) {
        stream << " *** OVERFLOW ***";
    } else if (data.result == CORVANE_NO_DATA_FOUND) {
        stream << " *** NO DATA ***";
    } else if (data.result == CORVANE_NOT_OK) {
        stream << " *** NOT OK ***";
    } else if (data.isEncrypted) {
        stream << Conversion::ENCRYPTED_VALUE_TEXT;
    } else if (indicator == CORVANE_NULL_DATA) {
        stream << "NULL";
    } else if (Conversion::isDataAtExecute(indicator)) {
        stream << "DATA AT EXECUTE";
    } else if (data.value.data == nullptr) {
        stream << "NULL POINTER";
    } else {
        printValue(stream, data.value);
    }
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceParameterBinding& binding) {
    const Parameter& parameter = binding.parameter;
    printHead(stream, binding.index, parameter);
    print(stream, "%-10lld", parameter.getBytesLength());
    printAddress(stream, parameter.indicators);
    printAddress(stream, parameter.address);
    printAddress(stream, parameter.positions);
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceParameterData& data) {
    printHead(stream, data.index, data.parameter);
    print(stream, "%-13lld ", data.value.byteLength);
    if (data.value.indicator && !data.isEncrypted) {
        print(stream, "%-13lld ", *data.value.indicator);
    } else {
        print(stream, "%-13s ", "-");
    }
    printData(stream, data);
    return stream << (data.result == CORVANE_DATA_TRUNC ? " *** TRUNCATED ***" : "");
}

}  // namespace Corvane
