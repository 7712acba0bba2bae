// A received request, and the checks that every request must pass.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "testserver/options.hpp"
#include "testserver/wire.hpp"

namespace testserver {

struct RequestPart {
    PartKind kind{};
    int arguments = 0;
    ByteView data;           ///< Good as long as a copy of its request lives.
    Options options;         ///< The data, when parts of this kind are option lists.
    std::size_t offset = 0;  ///< Of its header in the request.
    std::uint8_t attributes = 0;

    std::size_t dataOffset() const { return offset + inPart::data; }
};

/// What has truly become of a request or a parameter row, whatever a rule made the reply say. What has failed is
/// `NotExecuted`. Only writes go on from `Executed`.
enum class Fate { NotExecuted, Executed, Committed, RolledBack };

/// One value of a parameter row, as it was received.
struct Field {
    std::uint8_t typeCode = 0;    ///< From 128 on a NULL.
    std::uint8_t lengthSize = 0;  ///< The bytes that its length took: 1, 3 or 5, and 0 for a type of fixed size.
    Bytes bytes;                  ///< After type code and length; of a LOB, its descriptor.
    Bytes lob = {};               ///< All data of a LOB, once its row has run.
    std::uint64_t lobSize = 0;
    std::uint64_t lobChecksum = 0;  ///< Only when the statement's definition asks for it.

    bool isNull() const { return typeCode >= 128; }
};

struct ParameterRow {
    std::vector<Field> fields;
    Fate fate = Fate::NotExecuted;
};

/// The rows of table parameters, by the tables' numbers.
using Tables = std::map<std::int32_t, std::vector<std::vector<Field>>>;

/// An entry of a WRITELOB request.
struct LobPiece {
    std::uint64_t locator = 0;
    std::uint8_t options = 0;
    ByteView data;
};

/// What a READLOB request asks for, in the LOB's unit.
struct LobRange {
    std::uint64_t locator = 0;
    std::int64_t position = 0;  ///< Counted from 1.
    std::int32_t length = 0;
};

/// Names and values in the order of a CLIENT INFO part; a NULL has no value.
using ClientInfo = std::vector<std::pair<std::string, std::optional<std::string>>>;

struct Request {
    std::size_t connection = 0;     ///< Counted from 1 in its server.
    std::size_t number = 0;         ///< In its connection, counted from 1; 0 is the info exchange.
    std::uint64_t order = 0;        ///< Counts through all servers of the process.
    std::int32_t connectionId = 0;  ///< Of the session in which it arrived; 0 before the logon.

    MessageType type = MessageType::InfoExchange;
    std::int64_t sessionId = 0;
    std::int32_t packetCount = 0;
    bool commits = false;  ///< The commit flag.
    std::uint8_t commandOptions = 0;
    bool offersReattach = false;
    ByteView sent;   ///< As it travelled.
    ByteView plain;  ///< As it would have travelled without compression.
    std::vector<RequestPart> parts;

    /// Its COMMAND in UTF-8; for an EXECUTE and a FETCHNEXT, that of the statement which they belong to.
    std::string sql;

    // Known once the server has worked on it, and so only in the journal.
    std::vector<ParameterRow> rows;
    Tables tables;  ///< The rows that came with this request.
    Fate fate = Fate::NotExecuted;

    /// What the views point into.
    std::shared_ptr<char[]> sentMemory;
    std::shared_ptr<char[]> plainMemory;

    /// The first part of this kind, or null.
    const RequestPart* find(PartKind kind) const;

    /// The options of the first part of this kind; none without such a part.
    Options options(PartKind kind) const;

    std::vector<PartKind> kinds() const;

    /// The name with which the logon message of an AUTHENTICATE or CONNECT begins.
    std::string logonName() const;

    /// The names of the methods that an AUTHENTICATE offers.
    std::vector<std::string> offeredMethods() const;

    /// The pairs of its CLIENT INFO part. Throws `Malformed`.
    ClientInfo clientInfo() const;

    /// The number in its FETCHSIZE part. Throws `Malformed`.
    std::optional<std::int32_t> fetchSize() const;

    /// What a WRITELOB and a READLOB hold. Both throw `Malformed`.
    std::vector<LobPiece> lobPieces() const;
    LobRange lobRange() const;
};

/// Whether a packet's varpart may have this length, which stood at `offset`; complains if not.
bool isSoundVarpartLength(std::uint32_t length, std::size_t offset, Findings& findings);

/// Fills `request` from its bytes `sent`, which are a whole packet by their varpart length. False when they are
/// compressed and can't be unpacked; any other fault is only complained about.
bool readRequest(Request& request, Findings& findings);

/// Complains about a request that isn't bare as those of a logon are: no session id, count, flag, option or attribute.
void checkOutsideSession(const Request& request, Findings& findings);

/// Complains about flags, options and attributes that don't belong to the message type of a session's request.
void checkInsideSession(const Request& request, Findings& findings);

}  // namespace testserver
