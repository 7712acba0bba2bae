#include "Interfaces/node/src_napi/dqapi_trace.hpp"

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "Interfaces/node/src_napi/dqapi_types.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/impl/write_integer.hpp"
#include "zemt/ostream.hpp"

namespace orvik_talvo_client_2_28_20 {

DQAPITracer* createGlobalDQAPITracer(zemtc::allocator& allocator) {
    static zemtc::impl::never_destroyed<DQAPITracer> g_DQAPITracer(allocator);
    return &g_DQAPITracer.value;
}

namespace {

constexpr std::size_t kShownBytes = 50;
constexpr std::size_t kShownCharacters = 100;

void printDirectionAndName(zemtc::ostream& stream, dqapi_data_direction direction, const char* name) {
    if (direction >= DIRECTION_INPUT && direction <= DIRECTION_INPUT_OUTPUT) {
        stream << "[" << direction << "] ";
    }
    if (name != nullptr && *name != '\0') {
        stream << "Name: " << name << ", ";
    }
}

void printLengthIfCut(zemtc::ostream& stream, std::size_t length, std::size_t shown) {
    if (length > shown) {
        stream << "... [" << length << "]";
    }
}

void printBinary(zemtc::ostream& stream, std::string_view bytes) {
    constexpr const char* kDigits = zemtc::impl::hexCharTableHI();
    stream << "0x";
    for (const unsigned char byte : bytes.substr(0, kShownBytes)) {
        stream << kDigits[byte >> 4] << kDigits[byte & 15];
    }
    printLengthIfCut(stream, bytes.size(), kShownBytes);
}

void printText(zemtc::ostream& stream, std::string_view text) {
    const std::string_view start = text.substr(0, kShownCharacters);
    stream.write(start.data(), static_cast<std::int64_t>(std::min(start.size(), start.find('\0'))));
    printLengthIfCut(stream, text.size(), kShownCharacters);
}

/// Reads a number from bytes that may be fewer than its width; the missing ones count as 0.
template <class Number>
Number loadPadded(std::string_view bytes) {
    char padded[sizeof(Number)] = {};
    bytes.copy(padded, sizeof padded);
    return loadNumber<Number>(padded);
}

/// The width of the number is the value's length, whatever its type says.
template <class Int8, class Int16, class Int32, class Int64>
Int64 loadInteger(std::string_view bytes) {
    switch (bytes.size()) {
    case 1: return loadPadded<Int8>(bytes);
    case 2: return loadPadded<Int16>(bytes);
    case 4: return loadPadded<Int32>(bytes);
    default: return loadPadded<Int64>(bytes);
    }
}

void printContent(zemtc::ostream& stream, dqapi_data_type type, std::string_view bytes) {
    switch (type) {
    case A_BINARY: printBinary(stream, bytes); break;
    case A_STRING: printText(stream, bytes); break;
    case A_UVAL64:
    case A_UVAL32:
    case A_UVAL16:
    case A_UVAL8: stream << loadInteger<std::uint8_t, std::uint16_t, std::uint32_t, std::uint64_t>(bytes); break;
    case A_VAL64:
    case A_VAL32:
    case A_VAL16:
    case A_VAL8: stream << loadInteger<std::int8_t, std::int16_t, std::int32_t, std::int64_t>(bytes); break;
    case A_DOUBLE:
    case A_FLOAT: stream << (bytes.size() == 4 ? loadPadded<float>(bytes) : loadPadded<double>(bytes)); break;
    default: stream << "<unknown>"; break;
    }
}

}  // namespace
}  // namespace orvik_talvo_client_2_28_20

zemtc::ostream& operator<<(zemtc::ostream& stream, dqapi_native_type) {
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, dqapi_data_type type) {
    if (type >= A_INVALID_TYPE && type <= A_FLOAT) {
        stream << "A_" << orvik_talvo_client_2_28_20::getTypeName(type);
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, dqapi_data_direction direction) {
    switch (direction) {
    case DIRECTION_INVALID: return stream << "<invalid>";
    case DIRECTION_INPUT: return stream << "In";
    case DIRECTION_OUTPUT: return stream << "Out";
    case DIRECTION_INPUT_OUTPUT: return stream << "In/Out";
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const dqapi_bind_param_info& info) {
    orvik_talvo_client_2_28_20::printDirectionAndName(stream, info.direction, info.name);
    return stream << "Type: " << info.native_type << ", Scale: " << info.scale << ", Precision: " << info.precision
                  << ", MaxSize: " << info.max_size;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const dqapi_data_value& value) {
    stream << "[" << value.type << "] ";
    if (value.is_address != 0) {
        stream << "[is address] ";
    }
    if (value.is_null != nullptr && *value.is_null != 0) {
        stream << "NULL";
    } else if (value.length != nullptr && *value.length > 0) {
        if (value.buffer == nullptr) {
            stream << "<LOB>";
        } else {
            orvik_talvo_client_2_28_20::printContent(stream, value.type, {value.buffer, *value.length});
        }
    } else if (value.buffer_size > 0) {
        stream << "BufferSize: " << value.buffer_size;
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const dqapi_bind_data& binding) {
    orvik_talvo_client_2_28_20::printDirectionAndName(stream, binding.direction, binding.name);
    return stream << binding.value;
}
