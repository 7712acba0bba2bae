#pragma once

#include <functional>

#include "testserver/bytes.hpp"

namespace testserver {

/// A frame of RFC 6455, unmasked.
struct Frame {
    /// First bytes: the bit for a last fragment, and the opcode.
    enum : std::uint8_t {
        More = 0x00,
        Last = 0x80,
        Text = 0x81,
        Binary = 0x82,
        Close = 0x88,
        Ping = 0x89,
        Pong = 0x8A
    };

    std::uint8_t first = Binary;
    Bytes payload = {};

    /// As a server sends it.
    Bytes bytes() const;
};

struct WebSocketSettings {
    /// Each message is cut into fragments of this size.
    std::size_t largestFrame = 64 * 1024;
    /// A ping and an empty fragment follow every fragment, and each message ends with an empty one.
    bool interrupts = false;

    /// They get what the client sends, on the connection's thread.
    std::function<void(const Bytes& header)> noteHandshake = {};
    std::function<void(const Frame&)> noteFrame = {};
};

}  // namespace testserver
