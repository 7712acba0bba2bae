// What a server is told when it starts. Name only what differs: `Server server({.acceptsConnections = false});`
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "testserver/scram.hpp"

namespace testserver {

struct User {
    std::string name;
    std::string password;
    std::vector<std::string> methods = {kScramPbkdf2Sha256, kScramSha256};
};

/// Values that are random for each logon unless they are given here.
struct FixedValues {
    std::optional<Bytes> salt;
    std::optional<Bytes> serverChallenge;
    std::optional<Bytes> cookie;
    std::optional<std::int64_t> sessionId;
    std::optional<std::int32_t> connectionId;
};

/// The server listens on a loopback address and on no other.
enum class Loopback { IPv4, IPv6 };

struct Settings {
    std::vector<User> users = {};
    std::uint32_t iterations = 15000;
    bool givesCookies = false;
    FixedValues fixed = {};

    Loopback loopback = Loopback::IPv4;
    std::uint16_t port = 0;  ///< 0: any free one.

    /// Off: the backlog is full from the start and stays so, and a client's connect gets no answer.
    bool acceptsConnections = true;

    /// The longest that a read, a write or a test's wait may take.
    std::chrono::milliseconds timeLimit = std::chrono::seconds(10);

    /// The client was given nothing that changes its connect options. Off: only what holds for all of them is checked.
    bool expectsPlainConnectOptions = true;
    bool expectsWorkloadReplay = false;

    /// Both are switched off for benchmarks.
    bool checksRequests = true;
    bool recordsRequests = true;

    /// Gets a line, without secrets, for each request, reply and complaint. Called on the connections' threads.
    std::function<void(std::string const&)> log = {};
};

}  // namespace testserver
