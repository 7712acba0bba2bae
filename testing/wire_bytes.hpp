// Parts of the wire protocol for tests, with their data written out by hand.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/Part.hpp"
#include "testing/hex.hpp"

namespace testing {

using WireBytes = std::vector<unsigned char>;

/// One part in a block of exactly its size.
class PartBuffer {
    using Part = Communication::Protocol::Part;
    static constexpr std::uint32_t HEADER = Communication::Protocol::PART_HEADER_SIZE;

public:
    /// An empty part, whose room is filled with old bytes.
    explicit PartBuffer(std::uint32_t room) : bytes_(HEADER + room, 0xEE) {
        part().Init(Communication::Protocol::PartKindEnum::NIL, 0, HEADER + room);
    }

    /// A part as received.
    PartBuffer(std::int32_t arguments, std::string_view hex) : PartBuffer(fromHex(hex).size()) {
        const WireBytes data = fromHex(hex);
        part().AddData(data.data(), data.size());
        part().setArgumentCount(arguments);
    }

    Part part() { return Part(reinterpret_cast<Communication::Protocol::RawPart*>(bytes_.data())); }
    std::int32_t arguments() { return part().getArgumentCount(); }
    /// The used data.
    WireBytes data() { return {&bytes_[0] + HEADER, &bytes_[0] + HEADER + part().getBufferLength()}; }
    /// The 16-bit and the 32-bit argument count.
    WireBytes countFields() const { return {&bytes_[2], &bytes_[8]}; }

private:
    WireBytes bytes_;
};

}  // namespace testing
