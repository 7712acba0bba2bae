// Takes any bytes as a stream of either codec, as their input, and as a packed chunk. Sources and targets are heap
// blocks of their exact size.
//
//     the size of the target (2), the row size (1; its lowest bit is also the other byte order), the bytes
#include <algorithm>
#include <cstring>
#include <vector>

#include "Interfaces/Corvane/impl/itab/FillCompress.hpp"
#include "Interfaces/Corvane/impl/itab/ItabChunk.hpp"
#include "Interfaces/Corvane/impl/itab/UCS2Compress.hpp"
#include "testing/require.hpp"

namespace {

using Bytes = std::vector<unsigned char>;
using Corvane::ItabChunk;
using testing::require;

template <class Codec>
void tryCodec(const Bytes& bytes, std::size_t capacity, bool otherByteOrder, std::size_t unitSize) {
    const char* error = nullptr;
    Bytes target(capacity);
    require(Codec::decompress(bytes.data(), bytes.size(), target.data(), capacity, otherByteOrder, error) <= capacity);

    Bytes room(bytes.size() + Codec::maxGrowth(bytes.size()));
    const std::uint64_t length = Codec::compress(bytes.data(), bytes.size(), room.data());
    require(length <= room.size());
    const Bytes stream(room.data(), room.data() + length);
    Bytes back(bytes.size() / unitSize * unitSize);
    if (!back.empty()) {
        require(Codec::decompress(stream.data(), stream.size(), back.data(), back.size(), false, error) == back.size());
        require(error == nullptr && std::equal(back.begin(), back.end(), bytes.begin()));
    }
}

void tryChunk(const Bytes& packed, std::size_t areaSize, std::uint32_t rowSize) {
    Bytes area(areaSize);
    ItabChunk chunk;
    if (chunk.checkLayout(packed, rowSize, areaSize)) {
        return;
    }
    const bool isWhole = !chunk.expand(packed, area.data(), nullptr);
    require(std::memcmp(area.data(), &chunk.header(), ItabChunk::HEADER_SIZE) == 0);
    require(chunk.extent() <= areaSize);
    if (isWhole) {
        Bytes again(chunk.packedSizeBound());
        require(chunk.pack(area.data(), again.data()) <= again.size());
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 3) {
        return 0;
    }
    const std::size_t capacity = data[0] | std::size_t{data[1]} << 8;
    const Bytes bytes(data + 3, data + size);
    tryCodec<Corvane::FillCompress>(bytes, capacity, (data[2] & 1) != 0, 1);
    tryCodec<Corvane::UCS2Compress>(bytes, capacity, (data[2] & 1) != 0, 2);
    tryChunk(bytes, capacity, data[2]);
    return 0;
}
