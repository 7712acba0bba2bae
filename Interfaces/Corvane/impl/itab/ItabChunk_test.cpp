// All that needs no connection: the codecs, chunks, the parts and the printers.
#include "Interfaces/Corvane/impl/itab/ItabChunk.hpp"

#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "Interfaces/Corvane/impl/itab/FillCompress.hpp"
#include "Interfaces/Corvane/impl/itab/TraceItab.hpp"
#include "Interfaces/Corvane/impl/itab/UCS2Compress.hpp"
#include "protocol/ItabParts.hpp"
#include "testing/hex.hpp"
#include "testserver/itab_codec.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using testing::fromHex;
using Bytes = std::vector<std::uint8_t>;
using Header = ItabChunk::Header;

std::string hex(const Bytes& bytes) {
    return testing::toHex(bytes.data(), bytes.size());
}

std::string times(std::size_t count, const std::string& text) {
    std::string all;
    while (count-- > 0) {
        all += text + ' ';
    }
    return all;
}

// ---- The codecs

template <class Codec>
Bytes compressed(const Bytes& input) {
    constexpr std::uint8_t GUARD = 0xA5;
    const std::size_t bound = input.size() + Codec::maxGrowth(input.size());
    Bytes output(bound + 1, GUARD);
    const std::uint64_t length = Codec::compress(input.data(), input.size(), output.data());
    EXPECT_LE(length, bound);
    EXPECT_EQ(output.back(), GUARD);
    return {output.data(), output.data() + length};
}

/// Returns the bytes written, and after them the error.
template <class Codec>
std::string expanded(const Bytes& stream, std::size_t capacity, bool otherByteOrder = false) {
    Bytes output(capacity + 1, 0xA5);
    const char* error = "not set";
    const std::uint64_t length = Codec::decompress(stream.empty() ? output.data() : stream.data(), stream.size(),
                                                   output.data(), capacity, otherByteOrder, error);
    EXPECT_EQ(output.back(), 0xA5);
    return testing::toHex(output.data(), length) + (error != nullptr ? std::string("!") + error : "");
}

template <class Codec>
void expectStreams(std::initializer_list<std::pair<std::string, std::string>> cases) {
    for (const auto& [input, stream] : cases) {
        EXPECT_EQ(hex(compressed<Codec>(fromHex(input))), hex(fromHex(stream)));
        EXPECT_EQ(expanded<Codec>(fromHex(stream), fromHex(input).size()), hex(fromHex(input)));
    }
}

TEST(Codecs, GiveTheKnownStreams) {
    expectStreams<UCS2Compress>({
        {"6100 6200 6300", "00 02 61 62 6300"},
        {"6100 6200", "00 02 61 62"},
        {"6100 E900 6200 6300", "02 6100 E900 02 62 63"},
        {"6100", "6100"},
        {times(255, "8000"), "FE" + times(255, "8000")},
        {times(256, "8000"), "FF" + times(254, "8000") + "01 8000 8000"},
        {times(300, "6100"), "00 FD" + times(253, "61") + "00 2E" + times(46, "61") + "6100"},
    });
    EXPECT_EQ(hex(compressed<UCS2Compress>(fromHex("61"))), "");
    EXPECT_EQ(hex(compressed<UCS2Compress>(fromHex("610062"))), "61 00");

    expectStreams<FillCompress>({
        {"61626364 20002000 20002000", "00 01 61626364 02 03"},
        {"00000000 20000000 00002000 78", "01 00 0100 00 0101 00 0102 78"},
        {"78797A", "03 78797A"},
        {"", "00"},
        {times(256, "00000000"), "00 00 FF00 00 0100"},
        {times(255, "01000000"), "00 FF" + times(254, "01000000") + "01 01000000"},
    });
}

TEST(Codecs, ReadStreamsOfTheOtherByteOrder) {
    EXPECT_EQ(expanded<UCS2Compress>(fromHex("00 03 62 61 63 0064"), 8, true), "00 61 00 62 00 63 00 64");
    EXPECT_EQ(expanded<FillCompress>(fromHex("00 00 0101 00 0102 00 0103"), 12, true),
              "00 00 00 20 00 20 00 00 00 20 00 20");
}

TEST(Codecs, NameTheBoundThatIsViolatedAndKeepWhatCameBefore) {
    const auto ucs2 = expanded<UCS2Compress>;
    const auto fill = expanded<FillCompress>;
    const struct {
        decltype(fill) expand;
        std::string stream;
        std::size_t capacity;
        const char* outcome;
    } cases[] = {
        {ucs2, "61", 9, "!UD SrcLen"},
        {ucs2, "FF" + times(254, "8000"), 999, "!UD SrcExhaustMaxUcs2"},
        {ucs2, "FF" + times(254, "8000") + "00", 507, "!UD DstExhaustMaxUcs2"},
        {ucs2, "02 8000 80", 9, "!UD SrcExhaustUcs2"},
        {ucs2, "02 8000 8000", 3, "!UD DstExhaustUcs2"},
        {ucs2, "01 8000 01 61 62", 9, "80 00!UD SrcCompressedLen"},
        {ucs2, "00 03 61 62", 9, "!UD SrcExhaustAscii"},
        {ucs2, "00 02 61 62", 3, "!UD DstExhaustAscii"},
        {ucs2, "00 02 61 E9 63", 9, "61 00 E9 00!UD SrcExhaustUcs2Tail"},
        {ucs2, "00 02 61 62 6300", 5, "61 00 62 00!UD DstExhaustUcs2Tail"},
        {fill, "", 9, "!FD SrcLen"},
        {fill, "04 00000000", 9, "!FD SrcTailLen"},
        {fill, "03", 9, "!FD SrcExhaustTail"},
        {fill, "01 FF" + times(254, "01000000") + "78", 9999, "!FD SrcExhaustMaxInt"},
        {fill, "00 FF" + times(254, "01000000") + "00", 1015, "!FD DstExhaustMaxInt"},
        {fill, "01 01 616263 78", 9, "!FD SrcExhaustInt"},
        {fill, "00 01 61626364", 3, "!FD DstExhaustInt"},
        {fill, "01 00 01 78", 9, "!FD SrcExhaustBlankLen"},
        {fill, "00 00 0004", 9, "!FD SrcBlankLen"},
        {fill, "00 00 0104", 9, "!FD SrcBlankCode"},
        {fill, "00 01 61626364 0203", 11, "61 62 63 64!FD DstExhaustBlank"},
        {fill, "02 00 0100 7879", 5, "00 00 00 00!FD DstExhaustTail"},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(one.expand(fromHex(one.stream), one.capacity, false), one.outcome);
    }

    char byte[2] = "";
    const char* error = nullptr;
    for (const auto& [decompress, prefix] :
         {std::pair(&UCS2Compress::decompress, "UD "), {&FillCompress::decompress, "FD "}}) {
        decompress(nullptr, 2, byte, 2, false, error);
        EXPECT_EQ(error, std::string(prefix) + "SrcNull");
        decompress(byte, 2, nullptr, 2, false, error);
        EXPECT_EQ(error, std::string(prefix) + "DstNull");
    }
}

TEST(Codecs, AgreeWithThoseOfTheTestServer) {
    constexpr std::size_t LENGTHS[] = {1, 1, 2, 2, 3, 8, 15, 16, 17, 33, 126, 127, 253, 254, 255, 256, 509};
    const Bytes pieces[] = {fromHex("00000000"), fromHex("20002000"), fromHex("20000000"), fromHex("00002000"),
                            fromHex("6100"),     fromHex("7F00"),     fromHex("8000"),     fromHex("0001")};
    std::mt19937 random(34);
    for (int round = 0; round < 600; ++round) {
        Bytes input;
        for (unsigned run = random() % 7; run > 0; --run) {
            const Bytes& piece = pieces[random() % std::size(pieces)];
            for (std::size_t count = LENGTHS[random() % std::size(LENGTHS)]; count > 0; --count) {
                input.insert(input.end(), piece.begin(), piece.end());
                if (piece[0] == 0x61) {
                    input[input.size() - 2] = static_cast<std::uint8_t>(random() % 0x80);
                }
            }
        }
        input.resize(input.size() + random() % 4, 0x7A);
        const std::string text(input.begin(), input.end());
        const auto bytesOf = [](const std::string& bytes) { return Bytes(bytes.begin(), bytes.end()); };

        const Bytes fill = compressed<FillCompress>(input);
        ASSERT_EQ(fill, bytesOf(testserver::compressFill(text))) << round;
        ASSERT_EQ(expanded<FillCompress>(fill, input.size()), hex(input));
        const Bytes ucs2 = compressed<UCS2Compress>(input);
        ASSERT_EQ(ucs2, bytesOf(testserver::compressUcs2(text))) << round;
        input.resize(input.size() / 2 * 2);
        ASSERT_TRUE(input.empty() || expanded<UCS2Compress>(ucs2, input.size()) == hex(input)) << round;
    }
}

// ---- Chunks

/// Three rows of 4 bytes, 12 bytes of boxes and 6 of strings; in the memory they lie apart and in another order.
class Chunks : public testing::Test {
protected:
    Chunks() {
        const Header header{3, 1, 1, {}, 72, 12, 96, 6, 99, 110, 12};
        Bytes source(128, 0x77);
        std::memcpy(source.data(), &header, sizeof header);
        std::fill_n(&source[72], 12, 0x11);
        std::fill_n(&source[110], 12, 0x22);
        std::fill_n(&source[96], 6, 0x33);
        const ItabChunk chunk(source.data());
        packed.resize(chunk.packedSizeBound());
        packed.resize(chunk.pack(source.data(), packed.data()));
    }

    /// Returns the text of the fault. Nothing outside the memory may change, and before the checks nothing in it.
    std::string expand(Bytes bytes, const std::function<void(Header&)>& edit = {}, std::uint32_t rowSize = 4) {
        if (edit) {
            Header header = ItabChunk(bytes.data()).header();
            edit(header);
            std::memcpy(bytes.data(), &header, sizeof header);
        }
        memory.assign(3 * SIZE, 0xEE);
        ItabChunk chunk;
        std::optional<ChunkFault> fault = chunk.checkLayout(bytes, rowSize, SIZE);
        fault = fault ? fault : chunk.expand(bytes, &memory[SIZE], nullptr);
        EXPECT_EQ(std::count(memory.begin(), memory.begin() + SIZE, 0xEE), SIZE);
        EXPECT_EQ(std::count(memory.end() - SIZE, memory.end(), 0xEE), SIZE);
        const bool hasBytes = fault && fault->kind == ChunkFault::Kind::Segment;
        return !fault ? "" : fault->text + (hasBytes ? " at " + std::to_string(fault->bytes) : "");
    }

    std::string at(std::size_t offset, std::size_t size) const { return testing::toHex(&memory[SIZE + offset], size); }
    Header delivered() const { return ItabChunk(&memory[SIZE]).header(); }

    static constexpr std::ptrdiff_t SIZE = 160;
    Bytes packed;
    Bytes memory;
};

TEST_F(Chunks, TravelBackToBack) {
    EXPECT_EQ(hex(packed), hex(fromHex("03000000 01 01 0000  4800000000000000 0C00000000000000"
                                       "6000000000000000 0600000000000000 6300000000000000"
                                       "5400000000000000 0C00000000000000  7777777777777777"
                                       "0E00000000000000 00 03" +
                                       times(12, "11") + "0E00000000000000 00 03" + times(12, "22") +
                                       "0700000000000000 02 333333333333")));
}

TEST_F(Chunks, AlignBoxesAndStringsWithoutLosingAByte) {
    ASSERT_EQ(expand(packed), "");
    EXPECT_EQ(delivered().box_seg_offset, 88U);
    EXPECT_EQ(delivered().string_seg_offset, 104U);
    EXPECT_EQ(at(64, 47), hex(fromHex(times(8, "77") + times(12, "11") + times(4, "EE") + times(12, "22") +
                                      times(4, "EE") + times(6, "33") + "EE")));

    ASSERT_EQ(expand(packed, [](Header& h) { h.string_seg_offset = 89, h.string_seg_size = 7, h.box_seg_offset = 96; }),
              "");
    EXPECT_EQ(at(96, 9), "33 33 33 33 33 33 EE EE 22");
}

TEST_F(Chunks, WithFalseNumbersAreRefused) {
    const std::string rows = "ITAB result chunk header indicates a table segment size of 12, which is ";
    const std::string tooLarge = "Data size exceeds shared memory size";
    const std::pair<std::function<void(Header&)>, std::string> cases[] = {
        {[](Header& h) { h.table_seg_offset = 63; }, "Incomplete metadata"},
        {[](Header& h) { h.table_seg_offset = 148; }, "Incomplete metadata"},
        {[](Header& h) { h.row_cnt = 4; }, rows + "smaller than the expected row size of 4 times 4."},
        {[](Header& h) { h.row_cnt = 1U << 30; }, rows + "smaller than the expected row size of 4 times 1073741824."},
        {[](Header& h) { h.box_seg_offset = UINT64_MAX - 7; }, tooLarge},
        {[](Header& h) { h.string_seg_offset = UINT64_MAX, h.string_seg_size = 0; }, tooLarge},
        {[](Header& h) { h.table_seg_size = UINT64_MAX - 3; }, tooLarge},
        {[](Header& h) { h.string_seg_offset = 153; }, tooLarge},
        {[](Header& h) { h.box_seg_offset = 140, h.string_seg_offset = 152; }, tooLarge},
        {[](Header& h) { h.box_seg_offset = 0; }, "Overlapping segments"},
        {[](Header& h) { h.box_seg_offset = 83; }, "Overlapping segments"},
        {[](Header& h) { h.string_seg_offset = 95; }, "Overlapping segments"},
        {[](Header& h) { h.string_seg_size = 8; }, "Incomplete segment at 6"},
        {[](Header& h) { h.box_seg_size = 8; }, "FD DstExhaustInt at 0"},
    };
    for (const auto& [edit, text] : cases) {
        EXPECT_EQ(expand(packed, edit), text);
    }
    EXPECT_EQ(expand(packed, {}, 0), "ITAB row size should not be 0.");
    EXPECT_EQ(expand(
                  packed, [](Header& h) { h.row_cnt = 2; }, 5),
              rows + "not a multiple of the expected row size of 5.");
}

TEST_F(Chunks, ThatEndEarlyAreRefused) {
    const std::pair<std::size_t, const char*> cases[] = {
        {63, "Incomplete metadata"},
        {79, "Incomplete table segment size"},
        {93, "Incomplete compressed table segment"},
        {101, "Incomplete box segment size"},
        {115, "Incomplete compressed box segment"},
        {123, "Incomplete string segment size"},
        {130, "Incomplete compressed string segment"},
    };
    for (const auto& [size, text] : cases) {
        EXPECT_EQ(expand({packed.data(), packed.data() + size}), text);
    }
}

// ---- The parts

template <class View>
struct Room : View {
    explicit Room(std::uint32_t size) : words((PART_HEADER_SIZE + size) / 8 + 1) {
        this->setRawPart(reinterpret_cast<RawPart*>(words.data()));
        this->Init(PartKindEnum::NIL, 0, PART_HEADER_SIZE + size);
    }
    std::string at(std::uint32_t offset, std::size_t size) const {
        return testing::toHex(this->getReadData(offset), size);
    }

    std::vector<std::uint64_t> words;
};

TEST(ItabParts, ADescriptionIsWrittenWholeOrNotAtAllAndCanBeSwapped) {
    Corvane_FieldDescriptor fields[3] = {{1, 2, 3, 4, 5, 6}};
    const Corvane_ItabDescriptor itab{7, 0, 0, 0, 0, fields, 3, {}};
    const Corvane_ShmDescriptor memory{8, {}, nullptr, 0, 9, 0, {}};

    Room<JxrRequestMetadata> small(151);
    EXPECT_EQ(small.writeItabDescription(itab, memory), PI_BUFFER_FULL);
    EXPECT_EQ(small.getBufferLength(), 0U);

    Room<JxrRequestMetadata> part(152);
    ASSERT_EQ(part.writeItabDescription(itab, memory), PI_OK);
    EXPECT_EQ(part.at(0, 20), "01 00 00 00 00 00 00 00 88 00 00 00 00 00 00 00 08 00 00 00");
    EXPECT_EQ(part.at(104, 16), "01 02 03 00 04 00 00 00 05 00 00 00 06 00 00 00");
    EXPECT_NE(part.getSerializedMetadataPtr(100, 36), nullptr);
    EXPECT_EQ(part.getSerializedMetadataPtr(100, 37), nullptr);

    EXPECT_EQ(part.byteswap(), PI_NOT_OK) << "the count is now 0x0300";
    EXPECT_EQ(part.at(40, 8) + '|' + part.at(56, 4), "00 00 00 00 00 00 00 09|00 00 00 07");
    EXPECT_EQ(part.at(104, 16), "01 02 00 03 00 00 00 04 00 00 00 05 00 00 00 06");
    EXPECT_EQ(part.byteswap(), PI_OK);

    Room<JxrReplyMetadata> reply(8);
    EXPECT_EQ(reply.setPreamble({1, 2}, 0), PI_BUFFER_FULL);
    reply.AddInt8(0x0807060504030201);
    EXPECT_EQ(reply.byteswap(), PI_NOT_OK);
    EXPECT_EQ(reply.at(0, 8), "02 01 04 03 05 06 07 08");
}

TEST(ItabParts, AChunkIsReservedWithItsLengthWord) {
    for (const auto& [room, used] : {std::pair(7U, 0U), {17U, 8U}, {18U, 18U}}) {
        Room<ChunkPartItab> part(room);
        unsigned char* lengthWord = nullptr;
        unsigned char* chunk = nullptr;
        EXPECT_EQ(part.initializeChunkDataBuffer(10, lengthWord, chunk), used == 18 ? PI_OK : PI_BUFFER_FULL);
        EXPECT_EQ(part.getBufferLength(), used);
    }
}

// ---- The trace

template <class Record>
std::string printed(const Record& record) {
    zemtc::ostringstream stream(zemtc::allocator::global_allocator());
    stream << record;
    return stream.rdbuf()->str(zemtc::allocator::global_allocator()).c_str();
}

TEST(TraceItab, PrintsTheRecords) {
    EXPECT_EQ(printed(Corvane_FieldDescriptor{1, 38, 2, 16, -4, 7}), "  TRUE        TYPE_COUNT     2     16     -4 7");
    EXPECT_EQ(printed(Corvane_FieldDescriptor{0, -1, 0, 0, 0, 0}), " FALSE UNKNOWN Tavec TYPE     0      0      0 0");
    EXPECT_THAT(printed(Corvane_ItabDescriptor{16, 17, 0x1a, 2, 3, nullptr, 18, {}}),
                testing::AllOf(testing::StartsWith("itabDescriptor: (lsize: 16, bsize: 17, initial_bref: 0x1a, "),
                               testing::EndsWith("], fcnt=18)")));
    EXPECT_EQ(printed(Header{1, 2, 0, {}, 3, 4, 5, 6, 7, 8, 9}),
              "Corvane_ItabChunkMetadata: (row_cnt: 1, box_complete: true, string_complete: false, table_seg_offset: "
              "3, table_seg_size: 4, string_seg_offset: 5, string_seg_size: 6, string_total_size: 7, box_seg_offset: "
              "8, box_seg_size: 9)");
    EXPECT_THAT(printed(CORVANE_TAVEC_ITAB{}), testing::EndsWith("]\n  memoryDescriptor: NULL"));
}

}  // namespace
}  // namespace Corvane
