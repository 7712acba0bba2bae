// The answers and misbehaviours that a test can ask for, alone or several at once:
//
//     server.once(MessageType::Connect, falsifiesServerProof());
//     server.always(When::anyRequest(), enlarges(100'000), compresses(), sendsInPieces(57));
#pragma once

#include "testserver/script.hpp"

namespace testserver {

// ---- Other answers

/// Sends these bytes, or this reply, which is encoded once for all uses.
Action answers(Bytes bytes);
Action answers(Reply const& reply);

/// An HTTP header for status 400, "Bad Request".
Action answersWithHttp();

/// Begins like HTTP and ends like a header, but is none.
Action answersWithBrokenHttp();

Action failsWith(ErrorEntry entry);

/// An ERROR part with nothing but a warning stands in place of the AUTHENTICATION part, or of a refusal.
Action onlyWarns();

/// Sends a client that asked for it elsewhere; one that asked for a replica hears whether that is one.
Action redirectsTo(std::string host, std::uint16_t port, bool isReplica = true);
Action redirectsUnasked(std::string host, std::uint16_t port);

// ---- Changes to the reply

Action addsPart(ReplyPart part);
Action omitsPart(PartKind kind);
Action addsConnectOption(Option option);

/// Adds a part of `size` zero bytes, which a client that logs on passes over.
Action enlarges(std::size_t size);

Action withSessionId(std::int64_t sessionId);
Action withPacketCount(std::int32_t packetCount);

// ---- Changes to the logon message, { method, { data } }

Action namesMethod(std::string method);
Action editsLogonData(std::function<void(Parameters&)> edit);

Action withSaltSize(std::size_t size);
Action withIterationCount(std::uint32_t count);
Action withIterationCountSize(std::size_t size);
Action falsifiesServerProof();

// ---- Changes to the bytes

Action editsBytes(std::function<void(Bytes&)> edit);

/// Overwrites a field: `withField<std::int32_t>(at::firstPart + inPart::bufferLength, 4096)`.
template <class Number>
Action withField(std::size_t offset, std::type_identity_t<Number> value) {
    return editsBytes([=](Bytes& packet) { store<Number>(packet, offset, value); });
}

/// Compresses a reply that gets shorter by it.
Action compresses();

/// The block lacks its last byte, and the lengths say so.
Action compressesAndCutsOff();

/// The header promises `surplus` bytes more than the block gives.
Action compressesWithFalseLength(std::int32_t surplus);

/// A sound block that is longer than the body for which it stands.
Action compressesWithoutGain();

// ---- How it is sent

/// Heartbeats first, with `pause` before each and before the answer.
Action sendsHeartbeats(int count, std::chrono::milliseconds pause = {});

Action sendsInPieces(std::size_t size);

/// Two pieces, the first of this size.
Action splitsAt(std::size_t offset);

inline constexpr std::size_t kWholeAnswer = SIZE_MAX;

/// Each sends the first `size` bytes of the answer before it does what its name says.
Action fallsSilentAfter(std::size_t size);
Action closesAfter(std::size_t size);
Action resetsAfter(std::size_t size);

}  // namespace testserver
