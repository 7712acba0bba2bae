#include "interfaces-common/TracePrinters.hpp"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "interfaces-common/MemoryBuffer.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "zemt/ostream.hpp"
#include "zemt/stdexcept.hpp"

namespace InterfacesCommon {
namespace {

constexpr char const* NULL_DATA = "*** NULL ***";
constexpr char const* MASK = "***";
constexpr std::string_view HEX_DIGITS = "0123456789ABCDEF";

std::span<unsigned char const> bytesAt(void const* data, std::size_t length) {
    return {static_cast<unsigned char const*>(data), length};
}

void storeHexByte(char* place, unsigned char byte) {
    place[0] = HEX_DIGITS[byte >> 4];
    place[1] = HEX_DIGITS[byte & 0xF];
}

/// Writes the digits of `value` so that they end before `end`, over whatever pads the field.
void storeDigits(char* end, std::uint32_t value, std::uint32_t base) {
    do {
        *--end = HEX_DIGITS[value % base];
        value /= base;
    } while (value != 0);
}

/// One line of a dump:
///
///     columns 0-6   the offset
///     8-54          the bytes in hexadecimal
///     56-71         the bytes as characters
///     7, 55, 72     "|"
class DumpLine {
public:
    static constexpr std::size_t BYTES = 16;

    DumpLine(std::size_t offset, std::span<unsigned char const> bytes) {
        m_text.fill(' ');
        // From 256 MB on an offset has eight digits; the column shows the first seven.
        auto const shownOffset = static_cast<std::uint32_t>(offset);
        storeDigits(&m_text[HEX_COLUMN - 1], shownOffset >> 28 != 0 ? shownOffset >> 4 : shownOffset, 16);
        for (std::size_t index = 0; index < bytes.size(); ++index) {
            unsigned char const byte = bytes[index];
            storeHexByte(&m_text[HEX_COLUMN + 3 * index], byte);
            m_text[TEXT_COLUMN + index] = byte >= 0x20 && byte <= 0x7F ? static_cast<char>(byte) : '.';
        }
        m_text[HEX_COLUMN - 1] = m_text[TEXT_COLUMN - 1] = m_text.back() = '|';
    }

    std::string_view text() const { return {m_text.data(), m_text.size()}; }

private:
    static constexpr std::size_t HEX_COLUMN = 8;
    static constexpr std::size_t TEXT_COLUMN = HEX_COLUMN + 3 * BYTES;

    std::array<char, TEXT_COLUMN + BYTES + 1> m_text;
};

void indent(zemtc::ostream& stream, std::size_t blanks) {
    for (; blanks != 0; --blanks) {
        stream.put(' ');
    }
}

/// A word without "=" becomes the front of the next key, as in "verbose;pwd=...": the name is what follows it.
bool endsInSecretName(char const* key) {
    char const* const separator = std::strrchr(key, ';');
    return isSecretProperty(separator != nullptr ? separator + std::strspn(separator, "; ") : key);
}

}  // namespace

void trace_ts::setToNow() noexcept {
    std::uint64_t const now = SystemClient::getSystemMicroTimeUTC();
    valid = true;
    seconds = static_cast<std::int64_t>(now / 1'000'000);
    microseconds = static_cast<std::uint32_t>(now % 1'000'000);
    localTime = SystemClient::DateTime::local(seconds);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, trace_ts const& time) {
    if (!time.valid) {
        return stream;
    }
    char text[] = "0000-00-00 00:00:00.000000";
    storeDigits(text + 4, time.localTime.year % 10000U, 10);
    storeDigits(text + 7, time.localTime.month, 10);
    storeDigits(text + 10, time.localTime.day, 10);
    storeDigits(text + 13, time.localTime.hour, 10);
    storeDigits(text + 16, time.localTime.minute, 10);
    storeDigits(text + 19, time.localTime.second, 10);
    storeDigits(text + 26, time.microseconds, 10);
    return stream << std::string_view(text, sizeof text - 1);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, currenttime_print const& time) {
    trace_ts now;
    if (time.enabled) {
        now.setToNow();
    }
    return stream << now;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, tracebuffer const& buffer) {
    if (buffer.data == nullptr && buffer.length != 0) {
        indent(stream, buffer.indentation);
        return stream << NULL_DATA << zemtc::endl;
    }
    auto const bytes = bytesAt(buffer.data, buffer.length);
    for (std::size_t offset = 0; offset < bytes.size(); offset += DumpLine::BYTES) {
        DumpLine const line(offset, bytes.subspan(offset, std::min(DumpLine::BYTES, bytes.size() - offset)));
        indent(stream, buffer.indentation);
        stream << line.text() << zemtc::endl;
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, tracehex const& bytes) {
    if (bytes.data == nullptr) {
        return stream << NULL_DATA;
    }
    for (unsigned char const byte : bytesAt(bytes.data, bytes.length)) {
        char digits[2];
        storeHexByte(digits, byte);
        stream.write(digits, sizeof digits);
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, tracepointer const& pointer) {
    return stream << '[' << pointer.pointer << ']';
}

zemtc::ostream& operator<<(zemtc::ostream& stream, traceProperty const& property) {
    return stream << property.name << '=' << (isSecretProperty(property.name) ? MASK : property.value);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, tracePropertyString const& properties) {
    if (properties.text == nullptr) {
        return stream;
    }
    std::size_t const size = std::strlen(properties.text) + 1;
    MemoryBuffer key(properties.allocator, false);
    MemoryBuffer value(properties.allocator, true);
    try {
        key.resize(size);
        value.resize(size);
    } catch (zemtc::bad_alloc const& error) {
        error.ignore_on_purpose();
        return stream;
    }

    char const* separator = "";
    std::size_t consumed = 0;
    for (char const* rest = properties.text;
         getNextKeyValuePair(rest, consumed, key.data(), size, value.data(), size, nullptr); rest += consumed) {
        stream << separator << key.data() << '=' << (endsInSecretName(key.data()) ? MASK : value.data());
        separator = ";";
    }
    return stream;
}

}  // namespace InterfacesCommon

zemtc::ostream& operator<<(zemtc::ostream& stream, Corvane_Retcode code) {
    switch (code) {
    case CORVANE_OK: return stream << "CORVANE_OK";
    case CORVANE_NOT_OK: return stream << "CORVANE_NOT_OK";
    case CORVANE_DATA_TRUNC: return stream << "CORVANE_DATA_TRUNC";
    case CORVANE_OVERFLOW: return stream << "CORVANE_OVERFLOW";
    case CORVANE_SUCCESS_WITH_INFO: return stream << "CORVANE_SUCCESS_WITH_INFO";
    case CORVANE_BUFFER_FULL: return stream << "CORVANE_BUFFER_FULL";
    case CORVANE_NEED_DATA: return stream << "CORVANE_NEED_DATA";
    case CORVANE_NO_DATA_FOUND: return stream << "CORVANE_NO_DATA_FOUND";
    case CORVANE_INVALID_OBJECT: return stream << "CORVANE_INVALID_OBJECT";
    }
    return stream << "INVALID(" << static_cast<int>(code) << ')';
}
