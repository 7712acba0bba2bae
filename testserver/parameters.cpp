#include "testserver/parameters.hpp"

#include <stdexcept>

namespace testserver {
namespace {

constexpr std::size_t kLongestShortLength = 245;
constexpr std::size_t kLongLengthMark = 0xFF;

}  // namespace

Bytes encodeParameters(const Parameters& parameters) {
    Bytes bytes;
    append<std::uint16_t>(bytes, parameters.size());
    for (const Bytes& parameter : parameters) {
        if (parameter.size() > UINT16_MAX) {
            throw std::length_error("a logon parameter has at most 65535 bytes");
        }
        if (parameter.size() > kLongestShortLength) {
            append<std::uint8_t>(bytes, kLongLengthMark);
            append<std::uint8_t>(bytes, parameter.size() >> 8);
        }
        append<std::uint8_t>(bytes, parameter.size());
        bytes += parameter;
    }
    return bytes;
}

std::optional<Parameters> decodeParameters(ByteView bytes) {
    Parameters parameters;
    for (std::size_t position = 2; position < bytes.size() && parameters.size() < UINT8_MAX;) {
        std::size_t length = load<std::uint8_t>(bytes, position++);
        if (length == kLongLengthMark && position + 2 <= bytes.size()) {
            length = load<std::uint8_t>(bytes, position) * 256U + load<std::uint8_t>(bytes, position + 1);
            position += 2;
        }
        parameters.emplace_back(bytes.substr(position, length));
        position += length;
    }
    // A wrong count, a value that is cut off and a length in another form all show here.
    if (parameters.empty() || encodeParameters(parameters) != bytes) {
        return std::nullopt;
    }
    return parameters;
}

}  // namespace testserver
