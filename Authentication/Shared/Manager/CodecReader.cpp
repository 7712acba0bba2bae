#include "Authentication/Shared/Manager/CodecParameter.hpp"

#include <algorithm>

#include "Authentication/Shared/Manager/MethodType.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "zemt/ostream.hpp"

namespace Authentication {
namespace {

constexpr std::size_t SHORTEST_MESSAGE = CodecParameter::COUNT_SIZE + 1;

// The first bytes of the long length headers.
constexpr std::uint8_t LITTLE_ENDIAN16 = 0xF6;
constexpr std::uint8_t LITTLE_ENDIAN32 = 0xF7;
constexpr std::uint8_t BIG_ENDIAN16 = 0xFF;

/// Prints its value with the base switched to hexadecimal.
template <class Value>
struct InHex {
    Value value;

    friend zemtc::ostream& operator<<(zemtc::ostream& stream, const InHex& hex) {
        const auto flags = stream.setf(zemtc::ios_base::hex, zemtc::ios_base::basefield);
        stream << hex.value;
        stream.flags(flags);
        return stream;
    }
};

InHex<CodecParameterReference> countBytes(const std::uint8_t* data) {
    return {{data, CodecParameter::COUNT_SIZE}};
}

/// One line in hexadecimal and one as text. Any value but a method's name may be a cookie, a token or a proof, or hold
/// one.
void traceValue(std::size_t index, const CodecParameterReference& value) {
    if (!TRACE_AUTHENTICATION_CODEC.isActive(DiagnoseClient::TraceLevel::Debug)) {
        return;
    }
    if (Client::isMethodName(value.view())) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION_CODEC, Debug)
            << "param[" << index << "]=" << InHex<CodecParameterReference>{value};
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION_CODEC, Debug) << "param[" << index << "]=" << value;
    } else {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION_CODEC, Debug) << "param[" << index << "]=***";
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION_CODEC, Debug) << "param[" << index << "]=***";
    }
}

bool isReadable(const void* data, std::size_t length) {
    if (data == nullptr) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "invalid buffer for reading: empty pointer";
        return false;
    }
    if (length < SHORTEST_MESSAGE) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug)
            << "invalid buffer for reading: too small (actual=" << length << " min=" << SHORTEST_MESSAGE << ")";
        return false;
    }
    if (length > CodecParameter::MAX_CODEC_SIZE) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "invalid buffer for reading: too big (actual=" << length
                                                    << " max=" << CodecParameter::MAX_CODEC_SIZE << ")";
        return false;
    }
    return true;
}

/// Appends the parameter at `position` and moves past it.
bool readParameter(const std::uint8_t* begin, const std::uint8_t*& position, const std::uint8_t* end,
                   CodecParameters& parameters) {
    const std::size_t index = parameters.size();
    std::uint64_t length = 0;
    std::uint64_t headerSize = 0;
    if (!decodeParameterLength(position, end, length, headerSize)) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "can't extract param[" << index << "] length, rest of token to short (remaining=" << end - position
            << ")";
        return false;
    }

    const std::uint8_t* const value = position + headerSize;
    const auto remaining = static_cast<std::uint64_t>(end - value);
    if (const auto address = reinterpret_cast<std::uintptr_t>(value); length > UINTPTR_MAX - address) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "param[" << index << "] tokenLength overflow (length=" << length << " remaining=" << remaining
            << " pos=0x" << InHex<std::uintptr_t>{address} << ")";
        return false;
    }
    if (length > remaining) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "param[" << index << "] exceeds tokenLength (length=" << length << " remaining=" << remaining << ")";
        return false;
    }

    parameters.push_back({value, length});
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION_CODEC, Debug)
        << "param[" << index << "] offset=" << position - begin << " headerSize=" << headerSize << " length=" << length;
    traceValue(index, parameters.back());
    position = value + length;
    return true;
}

}  // namespace

bool decodeParameterCount(const std::uint8_t* data, std::uint8_t& count) {
    if (data[0] != 0 && data[1] != 0) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "decodeParameterCount: paramCount > 255 (data=" << countBytes(data) << ")";
        return false;
    }
    count = data[0] | data[1];
    return true;
}

bool decodeParameterLength(const std::uint8_t* position, const std::uint8_t* end, std::uint64_t& length,
                           std::uint64_t& headerSize) noexcept {
    headerSize = 1;
    if (position >= end) {
        return false;
    }
    const std::uint8_t first = *position;
    if (first == LITTLE_ENDIAN32) {
        headerSize = 5;
    } else if (first == LITTLE_ENDIAN16 || first == BIG_ENDIAN16) {
        headerSize = 3;
    }
    if (headerSize > static_cast<std::uint64_t>(end - position)) {
        return false;
    }

    length = headerSize == 1 ? first : 0;
    for (std::uint64_t i = 1; i < headerSize; ++i) {
        length = length << 8 | position[first == BIG_ENDIAN16 ? i : headerSize - i];
    }
    return true;
}

bool CodecParameter::readParameters(const void* data, std::size_t length, CodecParameters& parameters) {
    parameters.clear();
    if (!isReadable(data, length)) {
        return false;
    }
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION_CODEC, Debug) << "token length=" << length;

    const auto* const begin = static_cast<const std::uint8_t*>(data);
    std::uint8_t countByte = 0;
    if (!decodeParameterCount(begin, countByte)) {
        return false;
    }
    const std::size_t count = countByte;
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION_CODEC, Debug)
        << "paramCount=" << count << " (data=" << countBytes(begin) << ")";

    parameters.reserve(count);
    const std::uint8_t* const end = begin + length;
    for (const std::uint8_t* position = begin + CodecParameter::COUNT_SIZE; position != end;) {
        if (parameters.size() == count) {
            DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
                << "params counted >= param count in token header (counted=" << count + 1 << " header=" << count << ")";
            return false;
        }
        if (!readParameter(begin, position, end, parameters)) {
            return false;
        }
    }
    if (parameters.size() != count) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "params counted != param count in token header (counted=" << parameters.size() << " expected=" << count
            << ")";
        return false;
    }
    return true;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const CodecParameterReference& parameter) {
    constexpr std::size_t LONGEST_SHOWN = 16;
    const Crypto::ReferenceBuffer shown(parameter.get(), std::min(parameter.size_used(), LONGEST_SHOWN));
    if ((stream.flags() & zemtc::ios_base::basefield) == zemtc::ios_base::hex) {
        stream.write("0x", 2);
        Crypto::writeHex(stream, shown);
    } else if (!shown.empty()) {
        stream.write(shown.view().data(), static_cast<zemtc::streamsize>(shown.size_used()));
    }
    return stream;
}

}  // namespace Authentication
