// The codecs of internal tables against general ones, and the processor time of moving 1 GiB of rows against that of
// the codec and a bare socket alone.
// Links: talvo_client talvo_testserver lz4::lz4
#include <lz4.h>

#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/itab/FillCompress.hpp"
#include "Interfaces/Corvane/impl/itab/UCS2Compress.hpp"
#include "benchmarks/comparison.hpp"
#include "include/Corvane.h"
#include "testserver/server.hpp"
#include "testserver/socket.hpp"

namespace {

using namespace Corvane;
using bench::keep;
using bench::require;

constexpr std::size_t kMegabyte = 1 << 20;
constexpr std::uint32_t kRowSize = 256;
constexpr std::size_t kChunkSize = 512 << 10;
constexpr std::uint32_t kChunkRows = kChunkSize / kRowSize;
constexpr std::size_t kChunks = 2048;

/// Each has 16 bytes of numbers, and four UCS-2 texts of 1 to 30 letters that are padded with blanks to 30.
std::string makeRows(std::size_t size) {
    std::mt19937 random(1);
    std::string rows;
    while (rows.size() < size) {
        const std::uint32_t numbers[] = {static_cast<std::uint32_t>(rows.size() / kRowSize),
                                         static_cast<std::uint32_t>(random()), static_cast<std::uint32_t>(random()), 0};
        rows.append(reinterpret_cast<const char*>(numbers), sizeof numbers);
        for (int text = 0; text < 4; ++text) {
            const std::size_t length = 1 + random() % 30;
            for (std::size_t index = 0; index < 30; ++index) {
                rows.append({index < length ? static_cast<char>('a' + random() % 26) : ' ', '\0'});
            }
        }
    }
    return rows;
}

template <class Codec>
std::size_t expand(const char* stream, std::size_t length, char* target, std::size_t size) {
    const char* error = nullptr;
    require(Codec::decompress(stream, length, target, size, false, error) == size, "the stream is broken");
    return size;
}

void compareFill() {
    const std::string rows = makeRows(kMegabyte);
    std::string ours(2 * kMegabyte, '\0');
    std::string theirs = ours;
    std::string back = rows;
    const auto compressOurs = [&] { return FillCompress::compress(rows.data(), kMegabyte, ours.data()); };
    const auto compressTheirs = [&] {
        return LZ4_compress_default(rows.data(), theirs.data(), kMegabyte, 2 * kMegabyte);
    };
    const std::size_t ourLength = compressOurs();
    const int theirLength = compressTheirs();

    bench::compare(
        {"compress 1 MB of rows", "LZ4_compress_default", 4}, [&] { keep(compressOurs()); },
        [&] { keep(compressTheirs()); });
    bench::compare(
        {"expand 1 MB of rows", "LZ4_decompress_safe", 1.3},
        [&] { keep(expand<FillCompress>(ours.data(), ourLength, back.data(), kMegabyte)); },
        [&] { keep(LZ4_decompress_safe(theirs.data(), back.data(), theirLength, kMegabyte)); });
}

void compareText() {
    using Encoding = support::UC::char_encoding;
    std::string text;
    for (std::mt19937 random(2); text.size() < kMegabyte;) {
        text.append({static_cast<char>(' ' + random() % 95), '\0'});
    }
    std::string ours(2 * kMegabyte, '\0');
    std::string theirs = ours;
    std::string back = text;
    const auto convert = [](Encoding to, std::string& target, Encoding from, const std::string& source,
                            std::size_t size) {
        std::size_t written = 0;
        std::size_t consumed = 0;
        support::UC::convertString(to, target.data(), target.size(), &written, false, from, source.data(), size,
                                   &consumed);
        require(consumed == size, "the text is not converted");
    };
    const auto compressOurs = [&] { return UCS2Compress::compress(text.data(), kMegabyte, ours.data()); };
    const auto narrow = [&] { convert(Encoding::UTF8, theirs, Encoding::UCS2Swapped, text, kMegabyte); };
    const std::size_t ourLength = compressOurs();
    narrow();

    bench::compare(
        {"compress 1 MB of 7-bit text", "convertString to UTF-8", 0.5}, [&] { keep(compressOurs()); }, narrow);
    bench::compare(
        {"expand 1 MB of 7-bit text", "convertString from UTF-8", 0.5},
        [&] { keep(expand<UCS2Compress>(ours.data(), ourLength, back.data(), kMegabyte)); },
        [&] { convert(Encoding::UCS2Swapped, back, Encoding::UTF8, theirs, kMegabyte / 2); });
}

/// A socket to a thread that answers every request of one size with the same reply.
class BareSocket {
public:
    BareSocket(std::size_t requestSize, std::string reply)
        : m_peer([this, requestSize, reply = std::move(reply)] {
              std::optional<testserver::Socket> socket = m_listener.accept();
              std::vector<char> request(requestSize);
              for (std::size_t received = 0; socket->receive(request, received) == testserver::Transfer::Done;) {
                  socket->send(reply);
              }
          }) {}
    ~BareSocket() { m_socket.close(); }

    void exchange(std::string_view request, std::span<char> reply) {
        std::size_t received = 0;
        require(m_socket.send(request) == testserver::Transfer::Done &&
                    m_socket.receive(reply, received) == testserver::Transfer::Done,
                "no reply");
    }

private:
    static constexpr std::chrono::minutes kTimeLimit{10};

    testserver::Listener m_listener{testserver::Loopback::IPv4, 0, true, kTimeLimit};
    testserver::Socket m_socket =
        testserver::Socket::connectTo(testserver::Loopback::IPv4, m_listener.port(), kTimeLimit);
    std::jthread m_peer;
};

void compareTransfer() {
    const std::string rows = makeRows(kChunkSize);
    testserver::Settings settings;
    settings.users.push_back({"DEMO", "Secret1", {testserver::kScramSha256}});
    settings.checksRequests = settings.recordsRequests = false;
    testserver::Server server(settings);
    const auto served = std::make_shared<testserver::Itab>();
    served->add({.rows = kChunkRows, .table = rows}, kChunks);
    server.define("INSERT", {});
    server.define("SELECT", {.functionCode = testserver::FunctionCode::Select, .itab = served});

    Corvane_Environment environment(GetClientRuntime(nullptr, 0));
    Corvane_Connection& connection = *environment.createConnection();
    Corvane_ConnectProperties properties;
    properties.setProperty("compress", "false");
    require(connection.connect(server.address().c_str(), "", "DEMO", "Secret1", Corvane_StringEncodingType::UTF8,
                               properties) == CORVANE_OK,
            "no connection");
    Corvane_PreparedStatement& statement = *connection.createPreparedStatement();

    constexpr std::size_t kHeaderSize = sizeof(Corvane_ItabChunkMetadata);
    std::string area = std::string(kHeaderSize, '\0') + rows;
    Corvane_FieldDescriptor field{};
    Corvane_ItabDescriptor descriptor{kRowSize, 0, 0, 0, 0, &field, 1, {}};
    Corvane_ShmDescriptor memory{0, {}, area.data(), 0, area.size(), 0, {}};
    CORVANE_TAVEC_ITAB itab{0, 0, &descriptor, &memory, false, {}};
    const auto begin = [&](const char* sql) {
        const Corvane_ItabChunkMetadata header{kChunkRows, 0, 0, {}, kHeaderSize, kChunkSize, 0, 0, 0, 0, 0};
        std::memcpy(area.data(), &header, kHeaderSize);
        require(statement.prepare(sql) == CORVANE_OK && statement.executeItab(&itab, false) == CORVANE_OK, sql);
    };

    std::string stream(2 * kChunkSize, '\0');
    const std::size_t length = FillCompress::compress(rows.data(), kChunkSize, stream.data());
    std::string small(128, '\0');
    BareSocket sink(length, small);
    BareSocket source(small.size(), stream.substr(0, length));

    bench::useThreadCpuTime();
    bench::comparePrepared(
        {"write 1 GiB of rows", "the codec and a bare socket", 0.85}, [&] { begin("INSERT"); },
        [&] {
            Corvane_ItabWriter& writer = *statement.getItabWriter();
            for (std::size_t chunk = 0; chunk < kChunks; ++chunk) {
                require(writer.write() == CORVANE_OK, "a chunk is not written");
            }
        },
        [&] {
            for (std::size_t chunk = 0; chunk < kChunks; ++chunk) {
                sink.exchange({stream.data(), FillCompress::compress(rows.data(), kChunkSize, stream.data())}, small);
            }
        });
    bench::comparePrepared(
        {"read 1 GiB of rows", "the codec and a bare socket", 0.85}, [&] { begin("SELECT"); },
        [&] {
            Corvane_ItabReader& reader = *statement.getItabReader();
            for (std::size_t chunk = 1; chunk <= kChunks; ++chunk) {
                require(reader.read(kChunkRows) == (chunk < kChunks ? CORVANE_DATA_TRUNC : CORVANE_OK),
                        "a chunk is not read");
            }
        },
        [&] {
            for (std::size_t chunk = 0; chunk < kChunks; ++chunk) {
                source.exchange(small, {stream.data(), length});
                expand<FillCompress>(stream.data(), length, &area[kHeaderSize], kChunkSize);
            }
        });
}

}  // namespace

void bench::run() {
    compareFill();
    compareText();
    compareTransfer();
}
