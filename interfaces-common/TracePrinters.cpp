#include "interfaces-common/TracePrinters.hpp"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "interfaces-common/MemoryBuffer.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "zemt/impl/write_integer.hpp"
#include "zemt/ostream.hpp"
#include "zemt/stdexcept.hpp"

namespace InterfacesCommon {
namespace {

constexpr const char* NULL_DATA = "*** NULL ***";
constexpr const char* MASK = "***";
constexpr const char* HEX_DIGITS = zemtc::impl::hexCharTableHI();

std::span<const unsigned char> bytesAt(const void* data, std::size_t length) {
    return {static_cast<const unsigned char*>(data), length};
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

    DumpLine(std::size_t offset, std::span<const unsigned char> bytes) {
        m_text.fill(' ');
        // From 256 MB on an offset has eight digits; the column shows the first seven.
        const auto shownOffset = static_cast<std::uint32_t>(offset);
        storeDigits(&m_text[HEX_COLUMN - 1], shownOffset >> 28 != 0 ? shownOffset >> 4 : shownOffset, 16);
        for (std::size_t index = 0; index < bytes.size(); ++index) {
            const unsigned char byte = bytes[index];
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
bool endsInSecretName(const char* key) {
    const char* const separator = std::strrchr(key, ';');
    return isSecretProperty(separator != nullptr ? separator + std::strspn(separator, "; ") : key);
}

}  // namespace

void trace_ts::setToNow() noexcept {
    setTo(SystemClient::getSystemMicroTimeUTC());
}

void trace_ts::setTo(std::uint64_t microsecondsSinceEpoch) noexcept {
    valid = true;
    seconds = static_cast<std::int64_t>(microsecondsSinceEpoch / 1'000'000);
    microseconds = static_cast<std::uint32_t>(microsecondsSinceEpoch % 1'000'000);
    localTime = SystemClient::DateTime::local(seconds);
}

std::array<char, 27> trace_ts::text() const noexcept {
    auto text = std::to_array("0000-00-00 00:00:00.000000");
    storeDigits(&text[4], localTime.year % 10000U, 10);
    storeDigits(&text[7], localTime.month, 10);
    storeDigits(&text[10], localTime.day, 10);
    storeDigits(&text[13], localTime.hour, 10);
    storeDigits(&text[16], localTime.minute, 10);
    storeDigits(&text[19], localTime.second, 10);
    storeDigits(&text[26], microseconds, 10);
    return text;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const trace_ts& time) {
    return time.valid ? stream << time.text().data() : stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const currenttime_print& time) {
    trace_ts now;
    if (time.enabled) {
        now.setToNow();
    }
    return stream << now;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const tracebuffer& buffer) {
    if (buffer.data == nullptr && buffer.length != 0) {
        indent(stream, buffer.indentation);
        return stream << NULL_DATA << zemtc::endl;
    }
    const auto bytes = bytesAt(buffer.data, buffer.length);
    for (std::size_t offset = 0; offset < bytes.size(); offset += DumpLine::BYTES) {
        const DumpLine line(offset, bytes.subspan(offset, std::min(DumpLine::BYTES, bytes.size() - offset)));
        indent(stream, buffer.indentation);
        stream << line.text() << zemtc::endl;
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const tracehex& bytes) {
    if (bytes.data == nullptr) {
        return stream << NULL_DATA;
    }
    for (const unsigned char byte : bytesAt(bytes.data, bytes.length)) {
        char digits[2];
        storeHexByte(digits, byte);
        stream.write(digits, sizeof digits);
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const tracepointer& pointer) {
    return stream << '[' << pointer.pointer << ']';
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const traceProperty& property) {
    return stream << property.name << '=' << (isSecretProperty(property.name) ? MASK : property.value);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const tracePropertyString& properties) {
    if (properties.text == nullptr) {
        return stream;
    }
    const std::size_t size = std::strlen(properties.text) + 1;
    MemoryBuffer key(properties.allocator, false);
    MemoryBuffer value(properties.allocator, true);
    try {
        key.resize(size);
        value.resize(size);
    } catch (const zemtc::bad_alloc& error) {
        error.ignore_on_purpose();
        return stream;
    }

    const char* separator = "";
    std::size_t consumed = 0;
    for (const char* rest = properties.text;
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
