// The answers and misbehaviours that a test can ask for, alone or several at once:
//
//     server.once(MessageType::Connect, falsifiesServerProof());
//     server.always(When::anyRequest(), enlarges(100'000), compresses(), sendsInPieces(57));
#pragma once

#include "testserver/script.hpp"

namespace testserver {

// ---- In place of the work: the request is not executed. After all other actions it has been.

/// Sends these bytes, or this reply. In a session, a reply without a session id gets the request's id and packet count.
Action answers(Bytes bytes);
Action answers(const Reply& reply);

/// An HTTP header for status 400, "Bad Request".
Action answersWithHttp();

/// Begins like HTTP and ends like a header, but is none.
Action answersWithBrokenHttp();

Action failsWith(ErrorEntry entry);

/// Loses the request, as `closesAfter(0)` loses the reply.
Action closesBefore();

// ---- Changes to the work

/// Rolls the transaction back at the request's end and says so; nothing is committed. Also beside `failsWith`.
Action rollsBack();

/// The parameter row with this index in the request, counted from 0, isn't run and has this error.
Action failsRow(std::size_t index, ErrorEntry entry);

/// The rows after the first one that fails are neither run nor counted.
Action stopsAtFirstFailure();

/// The reply's RESULTSET has so many rows, and the attributes and bytes if they are given.
Action sendsChunk(Chunk chunk);

/// Each piece of a LOB in the reply ends after so many bytes at most, also inside a character.
Action cutsLobChunksAt(std::size_t size);

/// The transaction becomes one that others may join, and the reply has its token, as after XA START.
Action startsDistribution();

/// For an AUTHENTICATE that asks for a reattach: the session stays where it is, and the status says so.
Action refusesReattach();

// ---- Other answers

/// An ERROR part with nothing but a warning is in place of the AUTHENTICATION part, or of a refusal.
Action onlyWarns();

/// Sends a client that asked for it elsewhere; one that asked for a replica hears whether that is one.
Action redirectsTo(std::string host, std::int32_t port, bool isReplica = true);
Action redirectsUnasked(std::string host, std::uint16_t port);

/// Answers DB CONNECT INFO with another address in place of "here".
Action namesDatabaseAt(const std::string& host, std::uint16_t port);

/// Needs `feature::reattach` and cookies. After `Reattach::DuringRequest` the rule's other actions act on the true
/// answer.
Action asksForReattach(Reattach type);

// ---- Changes to the reply

/// TRANSACTION FLAGS replace the server's own, and the options of a STATEMENT CONTEXT join the server's.
Action addsPart(ReplyPart part);

/// In place of the first part of its kind, which the reply must have.
Action replacesPart(ReplyPart part);

/// The reply keeps its parts, and becomes an error segment with this entry as a warning.
Action warnsWith(ErrorEntry entry);

Action withFunctionCode(FunctionCode code);
Action omitsPart(PartKind kind);

/// Replaces the server's own option of that id, if there is one.
Action addsConnectOption(Option option);

/// Adds a part of `size` zero bytes, which a client that logs on passes over.
Action enlarges(std::size_t size);

Action withSessionId(std::int64_t sessionId);
Action withPacketCount(std::int32_t packetCount);

// ---- Changes to the logon message, { method, { data } }

Action namesMethod(std::string method);
Action withLogonData(Bytes data);  ///< For the methods whose data is no collection.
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

/// Sends the whole answer and ends the connection as a server does that shuts down: with the closing alert of TLS and
/// the close frame of a WebSocket. `Journal::awaitEnd` returns once the client has all of that.
Action takesLeave();

}  // namespace testserver
