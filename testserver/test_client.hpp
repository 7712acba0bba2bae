// What the server's own tests speak to it with.
#pragma once

#include <numeric>
#include <sstream>

#include "testserver/fixture.hpp"

namespace testserver {

inline const Bytes kAuthenticate = fromHex(
    "00000000000000000000000010010000e0ff0f0001000000000000000000000010010000000000000300010001410000"
    "00000000000000001d000300000000001e000000b8ff0f00011d0700312e322e332e34021d0700434f5256414e45031d"
    "040064656d6f000043000000000000000000000088ff0f002100010000000000a700000078ff0f0005000444454d4f11"
    "534352414d50424b44463253484132353640000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d"
    "1e1f202122232425262728292a2b2c2d2e2f303132333435363738393a3b3c3d3e3f0b534352414d534841323536403f"
    "3e3d3c3b3a393837363534333231302f2e2d2c2b2a292827262524232221201f1e1d1c1b1a191817161514131211100f"
    "0e0d0c0b0a0908070605040302010000");
inline const Bytes kPbkdf2Proof = fromHex("f773e85b91e793de17f7f47dd221be3f7283922ec99c024c503fa0c3ecdb2f6f");

inline Bytes counting(char first, std::size_t size) {
    Bytes bytes(size, '\0');
    std::iota(bytes.begin(), bytes.end(), first);
    return bytes;
}

inline Bytes requestOf(MessageType type, std::vector<ReplyPart> parts) {
    Bytes packet = Reply{std::move(parts), SegmentKind::Request}.encode();
    store<std::uint8_t>(packet, at::messageType, static_cast<std::uint8_t>(type));
    return packet;
}

inline Options plainOptions() {
    const auto yes = [](int id) { return Option::boolean(id, true); };
    const auto no = [](int id) { return Option::boolean(id, false); };
    const auto number = Option::integer;
    const auto text = Option::string;
    return {no(2),
            number(12, 1),
            number(23, 10),
            no(10),
            number(41, 2),
            number(42, 0),
            yes(14),
            yes(40),
            yes(47),
            no(30),
            number(17, 6),
            text(32, "me"),
            yes(35),
            yes(43),
            yes(39),
            text(44, "1.2.3.4"),
            number(46, 15),
            number(34, 1),
            number(49, 0x500),
            number(48, 3),
            yes(50),
            number(56, 0),
            number(53, 0x03EDAE9F),
            number(64, 1),
            text(55, "127.0.0.1"),
            number(63, 4711),
            number(66, INT32_MAX),
            number(57, 0),
            text(62, ""),
            text(60, ""),
            number(61, 0)};
}

inline Bytes connectRequest(const Bytes& method = kScramPbkdf2Sha256, const Bytes& proof = kPbkdf2Proof,
                            const Options& options = plainOptions(), const Bytes& clientId = "42@host") {
    return requestOf(MessageType::Connect, {{PartKind::ClientContext, 0, {}},
                                            ReplyPart::authentication({"DEMO", method, encodeParameters({proof})}),
                                            ReplyPart::options(PartKind::ConnectOptions, options),
                                            {PartKind::ClientId, 1, clientId}});
}

class Client {
public:
    explicit Client(std::uint16_t port, Loopback loopback = Loopback::IPv4)
        : socket(Socket::connectTo(loopback, port, std::chrono::seconds(10))) {
        EXPECT_EQ(socket.send(kInfoRequest), Transfer::Done);
        EXPECT_EQ(read(8), kInfoReply);
    }

    Bytes read(std::size_t size) {
        Bytes bytes(size, '\0');
        last = socket.receive(bytes, size);
        return bytes.substr(0, size);
    }

    Bytes readPacket() {
        const Bytes header = read(kPacketHeaderSize);
        return last == Transfer::Done ? header + read(load<std::uint32_t>(header, at::varpartLength)) : header;
    }

    Bytes exchange(ByteView request) {
        EXPECT_EQ(socket.send(request), Transfer::Done);
        return readPacket();
    }

    Socket socket;
    Transfer last = Transfer::Done;
};

inline std::string takeComplaints(Server& server) {
    std::ostringstream text;
    for (const Complaint& complaint : server.journal().takeComplaints()) {
        text << complaint << '\n';
    }
    return text.str();
}

inline Bytes hex(std::string digits) {
    std::erase(digits, ' ');
    return fromHex(digits);
}

/// The known proof holds for these settings.
inline Settings sessionSettings(int dataFormat = 10) {
    Settings settings = withDemoUser();
    settings.fixed = {
        .salt = counting(0x10, 16), .serverChallenge = counting(0x40, 32), .cookie = Bytes(32, 'c'), .firstId = 1};
    settings.connectOptions = {Option::integer(23, dataFormat)};
    return settings;
}

struct Received : Reply {
    explicit Received(Bytes bytes) : packet(std::move(bytes)) {
        kind = load<SegmentKind>(packet, at::segmentKind);
        functionCode = load<FunctionCode>(packet, at::functionCode);
        for (std::size_t offset = at::firstPart; offset < packet.size();
             offset += inPart::data + padded(parts.back().data.size())) {
            const ByteView part = ByteView(packet).substr(offset);
            parts.push_back({load<PartKind>(part, 0), load<std::int16_t>(part, inPart::argumentCount),
                             Bytes(part.substr(inPart::data, load<std::uint32_t>(part, inPart::bufferLength))),
                             load<std::uint8_t>(part, inPart::attributes)});
        }
    }

    std::string hexOf(PartKind wanted) { return find(wanted) != nullptr ? toHex(part(wanted).data) : "none"; }
    std::string rows() { return hexOf(PartKind::ResultSet); }
    std::string counts() { return hexOf(PartKind::RowsAffected); }
    std::string flags() { return hexOf(PartKind::TransactionFlags); }
    int error() { return kind == SegmentKind::Error ? load<std::int32_t>(part(PartKind::Error).data, 0) : 0; }

    /// The type codes in a metadata part.
    std::vector<int> types(PartKind wanted) {
        std::vector<int> codes;
        codes.reserve(part(wanted).arguments);
        for (int index = 0; index < part(wanted).arguments; ++index) {
            codes.push_back(part(wanted).data.at(index * (wanted == PartKind::ParameterMetadata ? 16 : 24) + 1));
        }
        return codes;
    }

    Bytes packet;
};

/// A client that is logged on.
class RawClient {
public:
    explicit RawClient(Server& server) : client(std::make_unique<Client>(server.port())) {
        client->exchange(kAuthenticate);
        logon.emplace(client->exchange(connectRequest()));
    }

    /// For a server whose challenge isn't the known one. `prove(fields)` returns the proof for that of the first reply.
    template <class Prove>
    RawClient(std::uint16_t port, Prove prove) : client(std::make_unique<Client>(port)) {
        const Bytes message = Received(client->exchange(kAuthenticate)).part(PartKind::Authentication).data;
        const Parameters answer = decodeParameters(message).value();
        logon.emplace(client->exchange(connectRequest(answer.at(0), prove(decodeParameters(answer.at(1)).value()))));
    }

    Bytes packet(MessageType type, std::vector<ReplyPart> parts = {}) {
        Bytes bytes = requestOf(type, std::move(parts));
        store<std::int64_t>(bytes, at::sessionId, load<std::int64_t>(logon->packet, at::sessionId));
        store<std::int32_t>(bytes, at::packetCount, ++packetCount);
        store<std::int32_t>(bytes, at::varpartSize, 1 << 20);
        store<bool>(bytes, at::autocommit, commits);
        store<std::uint8_t>(bytes, at::commandOptions, type == MessageType::ExecuteDirect ? commandOptions : 0);
        return bytes;
    }

    Received ask(MessageType type, std::vector<ReplyPart> parts = {}) {
        return Received(client->exchange(packet(type, std::move(parts))));
    }
    Received direct(const std::string& sql) { return ask(MessageType::ExecuteDirect, {{PartKind::Command, 1, sql}}); }

    Received prepare(const std::string& sql) {
        Received reply = ask(MessageType::Prepare, {{PartKind::Command, 1, sql}});
        statement = reply.error() == 0 ? reply.part(PartKind::StatementId) : ReplyPart();
        return reply;
    }

    Received execute(const std::string& fields, int rows = 1) {
        return ask(MessageType::Execute, {statement, {PartKind::Parameters, rows, hex(fields)}});
    }

    Received fetch(std::uint64_t cursor, std::int32_t rows) {
        return ask(MessageType::FetchNext,
                   {ReplyPart::ids(PartKind::ResultSetId, {cursor}), ReplyPart::numbers(PartKind::FetchSize, {rows})});
    }

    std::unique_ptr<Client> client;
    std::optional<Received> logon;
    ReplyPart statement;
    std::int32_t packetCount = 0;
    bool commits = false;
    std::uint8_t commandOptions = 0;
};

}  // namespace testserver
