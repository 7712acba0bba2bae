// Option lists. An option is an id byte, a type byte and a value; texts have a 16-bit length in front.
#pragma once

#include <cstdint>
#include <vector>

#include "testserver/bytes.hpp"
#include "testserver/complaint.hpp"

namespace testserver {

enum class OptionType : std::uint8_t {
    TinyInt = 1,
    Int = 3,
    BigInt = 4,
    Double = 7,
    Boolean = 28,
    String = 29,
    NString = 30,
    BString = 33,
};

struct Option {
    std::uint8_t id = 0;
    OptionType type = OptionType::Int;
    std::int64_t number = 0;  ///< Of a DOUBLE, its bits.
    Bytes text;
    std::size_t offset = 0;  ///< Where a received option stood in its request.

    static Option boolean(std::uint8_t id, bool value) { return {id, OptionType::Boolean, value, {}}; }
    static Option integer(std::uint8_t id, std::int32_t value) { return {id, OptionType::Int, value, {}}; }
    static Option binary(std::uint8_t id, ByteView value) { return {id, OptionType::BString, 0, Bytes(value)}; }
    static Option string(std::uint8_t id, ByteView value) { return {id, OptionType::String, 0, Bytes(value)}; }
};

using Options = std::vector<Option>;

Bytes encodeOption(const Option& option);

/// The options in `data`, which stood at `offset` in a request, as far as they can be read.
Options decodeOptions(ByteView data, std::size_t offset, Findings& findings);

/// The first option with this id, or null.
const Option* findOption(const Options& options, std::uint8_t id);

/// Puts `option` in place of the first one with its id, or else after all.
void setOption(Options& options, const Option& option);

std::vector<int> idsOf(const Options& options);

}  // namespace testserver
