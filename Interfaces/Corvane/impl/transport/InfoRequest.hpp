// The first bytes of every connection, which come before any packet.
#pragma once

#include <array>

#include "zemt/iosfwd.hpp"

namespace Corvane {

/// Tells the server the protocol version, 4.1, and that packets are little-endian.
struct InfoRequest {
    std::array<unsigned char, 14> bytes = {0xFF, 0xFF, 0xFF, 0xFF, 0x04, 0x00, 0x14,
                                           0x04, 0x00, 0x01, 0x00, 0x01, 0x01, 0x01};
};

/// Not interpreted, except that "HTTP" at its start gives a web server away.
struct InfoRequestReply {
    std::array<char, 8> bytes{};
};

/// The blocks of the packet trace.
zemtc::ostream& operator<<(zemtc::ostream& stream, const InfoRequest& request);
zemtc::ostream& operator<<(zemtc::ostream& stream, const InfoRequestReply& reply);

}  // namespace Corvane
