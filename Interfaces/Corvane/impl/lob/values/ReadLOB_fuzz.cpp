// Reads a value whose descriptor and replies are any bytes, into buffers of their exact size.
//
//     type code, host type, buffer size, start position, size of the descriptor, the descriptor,
//     and for each reply: its size, its entry count, its data
#include <vector>

#include "Interfaces/Corvane/Conversion/HostTypes.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOB.hpp"
#include "testing/require.hpp"

namespace {

namespace Protocol = Communication::Protocol;
using namespace Corvane;
using Bytes = std::vector<std::uint8_t>;
using testing::require;

/// Takes a size and so many bytes off `input`, as far as it has them.
Bytes take(std::span<const std::uint8_t>& input) {
    if (input.empty()) {
        return {};
    }
    const auto block = input.subspan(1, std::min<std::size_t>(input[0], input.size() - 1));
    input = input.subspan(1 + block.size());
    return {block.begin(), block.end()};
}

Corvane_Retcode answer(Conversion::ReadLOB& lob, const Bytes& reply, ConnectionItem& item) {
    const std::uint32_t size = reply.empty() ? 0 : reply.size() - 1;
    Bytes raw(Protocol::PART_HEADER_SIZE + size);
    Protocol::Part part(reinterpret_cast<Protocol::RawPart*>(raw.data()));
    part.Init(Protocol::PartKindEnum::READLOB_REPLY, 0, raw.size());
    if (!reply.empty()) {
        part.AddData(reply.data() + 1, size);
        part.setArgumentCount(reply[0]);
    }
    return lob.update(Protocol::ReadLOBReplyPart(part), item);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using Conversion::ReadLOB;
    constexpr std::size_t HEAD_SIZE = 4;
    if (size < HEAD_SIZE) {
        return 0;
    }
    std::span input(data + HEAD_SIZE, size - HEAD_SIZE);
    const auto hostType = static_cast<Corvane_HostType>(data[1] % 64);
    const Bytes bytes = take(input);
    const Conversion::DatabaseValue descriptor{bytes.data(), static_cast<std::uint32_t>(bytes.size())};
    if (!(Conversion::HostTypes::BINARY | Conversion::HostTypes::TEXT).contains(hostType) ||
        !ReadLOB::isComplete(descriptor)) {
        return 0;
    }
    ConnectionItem item(zemtc::allocator::global_allocator(), nullptr, false, false);
    ReadLOB lob({1, 1, static_cast<ReadLOB::TypeCode>(data[0]), 1}, descriptor, item);
    lob.setPosition(data[3] < 250 ? data[3] : INT64_MAX - 255 + data[3]);

    Corvane_Retcode result = CORVANE_DATA_TRUNC;
    for (int read = 0; read < 20 && result == CORVANE_DATA_TRUNC; ++read) {
        Bytes buffer(data[2]);
        long long indicator = 0;
        long long written = 0;
        const LOBTarget target{hostType, buffer.data(), data[2], &indicator, data[1] >= 64};
        while ((result = lob.transfer(target, written, item)) == CORVANE_NEED_DATA) {
            if (answer(lob, take(input), item) != CORVANE_OK) {
                require(static_cast<bool>(item.error()));
                return 0;
            }
        }
        require(written <= target.size && (result != CORVANE_OK || indicator == written));
        require((result == CORVANE_NOT_OK) == static_cast<bool>(item.error()));
    }
    return 0;
}
