// Large objects in pieces of the preferred size, against a bare socket that makes the same round trips with the same
// server. The bare side builds one request and sends it again and again, and leaves each reply where it has arrived.
// Links: talvo_client talvo_testserver GTest::gtest

#include <malloc.h>

#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "benchmarks/comparison.hpp"
#include "include/Corvane.h"
#include "testserver/generated.hpp"
#include "testserver/test_client.hpp"

namespace {

using namespace Corvane;
using namespace testserver;
namespace UC = support::UC;
using bench::require;

constexpr std::int64_t kPiece = 0xFFC00;
constexpr std::int64_t kBlobPieces = 1025;
constexpr std::int64_t kTextPieces = 256;
constexpr std::size_t kPartData = at::firstPart + inPart::data;

/// Returns the bytes written.
std::size_t convert(UC::char_encoding to, char* target, std::size_t room, UC::char_encoding from, ByteView source) {
    std::size_t written = 0;
    UC::convertString(to, target, room, &written, false, from, source.data(), source.size(), nullptr);
    return written;
}

class OurSide {
public:
    explicit OurSide(Server& server) {
        Corvane_ConnectProperties properties;
        properties.setProperty("compress", "false");
        require(m_connection->connect(server.address().c_str(), "", "DEMO", "Secret1", Corvane_StringEncodingType::UTF8,
                                      properties) == CORVANE_OK);
        m_connection->setAutoCommit(false);
        m_statement = m_connection->createPreparedStatement();
    }

    void write(const char* sql, Corvane_HostType type, Bytes& piece, std::int64_t count) {
        Corvane_LOB lob;
        require(m_statement->prepare(sql) == CORVANE_OK);
        m_statement->bindParameter(1, type, &lob, nullptr, sizeof lob);
        require(m_statement->execute() == CORVANE_OK);
        for (long long length = std::ssize(piece); count > 0; --count) {
            require(lob.putData(piece.data(), &length) == CORVANE_OK);
        }
        require(lob.close() == CORVANE_OK && m_connection->commit() == CORVANE_OK);
    }

    void read(Corvane_LOB lob) {
        Corvane_Retcode result = lob.getData(m_buffer.data(), nullptr, kPiece, 1, false);
        while (result == CORVANE_DATA_TRUNC) {
            result = lob.getData(m_buffer.data(), nullptr, kPiece, false);
        }
        require(result == CORVANE_OK);
    }

    /// The handle is good until the next statement.
    Corvane_LOB open(const char* sql, Corvane_HostType type) {
        Corvane_LOB lob;
        require(select(sql).getObject(1, type, &lob, nullptr, sizeof lob) == CORVANE_OK);
        return lob;
    }

    void writeArray(Bytes& values, int rows) {
        require(m_statement->prepare("INSERT BLOB") == CORVANE_OK);
        m_statement->bindParameter(1, CORVANE_HOSTTYPE_BINARY, values.data(), nullptr, kSmallValue);
        m_statement->setBatchSize(rows);
        require(m_statement->execute() == CORVANE_OK && m_connection->commit() == CORVANE_OK);
        m_statement->setBatchSize(1);
    }

    void readRowSet(const char* sql, Bytes& values, int rows) {
        Corvane_ResultSet& result = select(sql, rows);
        result.bindColumn(1, CORVANE_HOSTTYPE_BINARY, values.data(), nullptr, kSmallValue);
        require(result.getRowSet()->fetch() == CORVANE_OK && m_connection->commit() == CORVANE_OK);
        require(static_cast<int>(result.getRowSet()->getRowsAffected()) == rows);
    }

    static constexpr std::size_t kSmallValue = 100;

private:
    Corvane_ResultSet& select(const char* sql, int rowSetSize = 1) {
        require(m_statement->prepare(sql) == CORVANE_OK && m_statement->execute() == CORVANE_OK);
        Corvane_ResultSet& result = *m_statement->getResultSet();
        result.setRowSetSize(rowSetSize);
        require(result.next() == CORVANE_OK);
        return result;
    }

    Corvane_Environment m_environment{GetClientRuntime(nullptr, 0)};
    Corvane_Connection* m_connection = m_environment.createConnection();
    Corvane_PreparedStatement* m_statement = nullptr;
    Bytes m_buffer = Bytes(kPiece, 0);
};

class BareSide {
public:
    explicit BareSide(Server& server) : m_peer(server) {}

    /// A text is converted into the request each time.
    void write(const char* sql, bool isText, ByteView piece, std::int64_t count) {
        m_peer.prepare(sql);
        const Bytes locator =
            m_peer.execute(isText ? "1a020000000000000000" : "1b020000000000000000").part(PartKind::WriteLobReply).data;
        const auto requestWith = [&](std::uint8_t options, ByteView data) {
            Bytes entry = locator;
            append<std::uint8_t>(entry, options);
            append<std::int64_t>(entry, -1);
            append<std::uint32_t>(entry, data.size());
            return m_peer.packet(MessageType::WriteLob, {{PartKind::WriteLobRequest, 1, entry.append(data)}});
        };
        constexpr std::size_t kChunkAt = kPartData + 21;
        for (Bytes request = requestWith(lobOption::hasData, piece); count > 0; --count) {
            if (isText) {
                require(convert(UC::CESU8, &request[kChunkAt], piece.size(), UC::UTF8, piece) != 0);
            }
            exchange(request);
        }
        exchange(requestWith(lobOption::hasData | lobOption::isLast, {}));
        m_peer.ask(MessageType::Commit);
    }

    /// Returns the descriptor of the query's value.
    Bytes open(const char* sql) { return m_peer.direct(sql).part(PartKind::ResultSet).data; }

    /// Asks for `units` at a time. With an encoding it converts each chunk, as far as a piece has room.
    void read(const Bytes& descriptor, std::int64_t units, std::optional<UC::char_encoding> encoding) {
        Bytes entry = descriptor.substr(20, 8) + Bytes(16, 0);
        store<std::uint32_t>(entry, 16, units);
        Bytes request = m_peer.packet(MessageType::ReadLob, {{PartKind::ReadLobRequest, 1, entry}});
        for (std::int64_t position = 1; position <= load<std::int64_t>(descriptor, 4); position += units) {
            store<std::int64_t>(request, kPartData + 8, position);
            exchange(request);
            require(load<PartKind>(m_reply, at::firstPart) == PartKind::ReadLobReply);
            const ByteView chunk =
                ByteView(m_reply).substr(kPartData + 16, load<std::uint32_t>(m_reply, kPartData + 9));
            require(!encoding || convert(*encoding, m_buffer.data(), m_buffer.size(),
                                         encoding == UC::UTF8 ? UC::CESU8 : UC::UTF8, chunk) != 0);
        }
    }

private:
    void exchange(ByteView request) {
        require(m_peer.client->socket.send(request) == Transfer::Done);
        receive(0, kPacketHeaderSize);
        receive(kPacketHeaderSize, load<std::uint32_t>(m_reply, at::varpartLength));
        require(load<SegmentKind>(m_reply, at::segmentKind) != SegmentKind::Error);
    }
    void receive(std::size_t offset, std::size_t size) {
        std::size_t received = 0;
        require(size <= m_reply.size() - offset &&
                m_peer.client->socket.receive(std::span(m_reply).subspan(offset, size), received) == Transfer::Done);
    }

    RawClient m_peer;
    Bytes m_reply = Bytes(4 * kPiece, 0);
    Bytes m_buffer = Bytes(2 * kPiece, 0);
};

Definition queryOf(TypeCode type, const Cell& value, std::optional<std::size_t> rows = {}) {
    return {.functionCode = FunctionCode::Select,
            .results = {{.columns = {{"C", {type}}}, .rows = std::vector<Row>(rows.value_or(1), Row{value})}}};
}

/// The goals are those of the time on the clock.
bool g_countsCpuTime = false;

void compareOnce(const bench::Goal& goal, const bench::Step& ours, const bench::Step& theirs) {
    const bench::Step nothing = [] {};
    bench::comparePrepared(g_countsCpuTime ? bench::Goal{"CPU: " + goal.work, goal.against} : goal, nothing, ours,
                           theirs);
}

void compareBytes(Server& server, OurSide& ours, BareSide& bare) {
    Bytes piece = generatedBytes(0, kPiece);
    compareOnce(
        {"1 GiB of BLOB in", "a bare socket", 0.75},
        [&] { ours.write("INSERT BLOB", CORVANE_HOSTTYPE_BLOB, piece, kBlobPieces); },
        [&] { bare.write("INSERT BLOB", false, piece, kBlobPieces); });

    server.define("SELECT BLOB", queryOf(TypeCode::Blob, Cell::generated(kBlobPieces * kPiece)));
    const Corvane_LOB lob = ours.open("SELECT BLOB", CORVANE_HOSTTYPE_BLOB);
    const Bytes descriptor = bare.open("SELECT BLOB");
    compareOnce(
        {"1 GiB of BLOB out", "a bare socket", 0.55}, [&] { ours.read(lob); },
        [&] { bare.read(descriptor, kPiece, std::nullopt); });
}

void compareText(Server& server, OurSide& ours, BareSide& bare, const std::string& kind, Bytes piece) {
    constexpr const char* kAgainst = "a bare socket and convertString";
    compareOnce(
        {"256 MiB of " + kind + " NCLOB in as UTF-8", kAgainst, 0.7},
        [&] { ours.write("INSERT NCLOB", CORVANE_HOSTTYPE_UTF8_CLOB, piece, kTextPieces); },
        [&] { bare.write("INSERT NCLOB", true, piece, kTextPieces); });

    Bytes text;
    text.reserve(kTextPieces * piece.size());
    for (int count = 0; count < kTextPieces; ++count) {
        text += piece;
    }
    const std::string sql = "SELECT " + kind;
    server.define(sql, queryOf(TypeCode::NClob, std::exchange(text, {})));
    const Bytes descriptor = bare.open(sql.c_str());
    for (const bool isWide : {false, true}) {
        const Corvane_LOB lob =
            ours.open(sql.c_str(), isWide ? CORVANE_HOSTTYPE_UCS2_LE_CLOB : CORVANE_HOSTTYPE_UTF8_CLOB);
        compareOnce(
            {"256 MiB of " + kind + " NCLOB out as " + (isWide ? "UCS-2" : "UTF-8"), kAgainst, 0.7},
            [&] { ours.read(lob); },
            [&] { bare.read(descriptor, isWide ? kPiece / 2 : kPiece, isWide ? UC::UCS2Swapped : UC::UTF8); });
    }
}

/// Linear work has a ratio near 1, and quadratic work one of 0.1.
void compareManySmallValues(Server& server, OurSide& ours) {
    constexpr int kRows = 100'000;
    Bytes values = generatedBytes(0, kRows * OurSide::kSmallValue);
    const Cell value = Cell::blob(ByteView(values).substr(0, OurSide::kSmallValue));
    server.define("SELECT ALL", queryOf(TypeCode::Blob, value, kRows));
    server.define("SELECT A TENTH", queryOf(TypeCode::Blob, value, kRows / 10));
    const auto tenTimes = [](const bench::Step& step) { return [step] { bench::repeated(step)(10); }; };
    compareOnce(
        {"100,000 BLOBs of 100 bytes in, as one array", "ten arrays of 10,000"},
        [&] { ours.writeArray(values, kRows); }, tenTimes([&] { ours.writeArray(values, kRows / 10); }));
    compareOnce(
        {"100,000 BLOBs of 100 bytes out, as one row set", "ten row sets of 10,000"},
        [&] { ours.readRowSet("SELECT ALL", values, kRows); },
        tenTimes([&] { ours.readRowSet("SELECT A TENTH", values, kRows / 10); }));
}

}  // namespace

void bench::run() {
    // The server frees some megabytes after each reply. A thread of it that gave them back to the system would spend
    // all its time on page faults.
    require(::mallopt(M_TRIM_THRESHOLD, 1 << 30) == 1 && ::mallopt(M_MMAP_THRESHOLD, 16 << 20) == 1);

    Settings settings = sessionSettings();
    settings.checksRequests = false;
    settings.recordsRequests = false;
    Server server(settings);
    server.define("INSERT BLOB", {.parameters = {{{TypeCode::Blob}}}, .intake = Intake::LobsCounted});
    server.define("INSERT NCLOB", {.parameters = {{{TypeCode::NClob}}}, .intake = Intake::LobsCounted});
    OurSide ours(server);
    BareSide bare(server);

    const Bytes plain = generatedBytes(0, kPiece);
    Bytes accented = plain;
    for (std::size_t at = 9; at + 2 <= accented.size(); at += 11) {
        accented.replace(at, 2, "\xC3\xA4");
    }
    const auto compareAll = [&] {
        compareBytes(server, ours, bare);
        compareText(server, ours, bare, "7-bit", plain);
        compareText(server, ours, bare, "accented", accented);
        compareManySmallValues(server, ours);
    };
    compareAll();

    // The server copies each piece several times, which hides much of the difference.
    useThreadCpuTime();
    g_countsCpuTime = true;
    compareAll();
}
