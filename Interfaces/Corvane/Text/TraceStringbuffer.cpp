#include "Interfaces/Corvane/Text/TraceStringbuffer.hpp"

#include "Interfaces/Corvane/Text/HostDataLength.hpp"
#include "Interfaces/Corvane/Text/TraceEncodedString.hpp"
#include "zemt/ostream.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using Encodings = Corvane_StringEncodingType;

}  // namespace

bool getActualStringLengthAndEncodingType(const void* buffer, Encodings::Encoding encoding, const long long* indicator,
                                          long long bufferLength, long long& length) noexcept {
    const auto measureWith = [&](auto dataLength) {
        // A zero unit reads the same in both byte orders.
        return dataLength(static_cast<const unsigned char*>(buffer), indicator, bufferLength, length,
                          /*zeroTerminated=*/false, /*chopBlanks=*/false, /*littleEndian=*/true);
    };
    switch (encoding) {
    case Encodings::Ascii:
    case Encodings::UTF8:
    case Encodings::CESU8:
        return Conversion::ascii_datalength(static_cast<const unsigned char*>(buffer), indicator, bufferLength, length,
                                            /*zeroTerminated=*/false, /*chopBlanks=*/false);
    case Encodings::UCS2:
    case Encodings::UCS2Swapped: return measureWith(Conversion::ucs2_datalength);
    case Encodings::UCS4:
    case Encodings::UCS4Swapped: return measureWith(Conversion::ucs4_datalength);
    }
    return false;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceStringbuffer& text) {
    long long length = 0;
    if (!getActualStringLengthAndEncodingType(text.buffer, text.encoding, text.indicator, text.bufferLength, length)) {
        return stream << "<string could not be printed>";
    }
    try {
        return stream << corvane_traceencodedstring{text.encoding, text.buffer, length};
    } catch (const zemtc::bad_alloc& error) {
        error.ignore_on_purpose();
        return stream << "<string value not printed - out of memory>";
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
        return stream << "<string value not printed>";
    } catch (...) {
        return stream << "<string value not printed>";
    }
}

}  // namespace Corvane
