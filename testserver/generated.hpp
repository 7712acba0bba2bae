// LOBs that are too large to be kept: their bytes are generated, and only a checksum is taken.
#pragma once

#include "testserver/reply.hpp"

namespace testserver {

/// A piece of an endless row of ASCII letters, whose period is a prime number.
Bytes generatedBytes(std::uint64_t offset, std::size_t size);

/// The same, out of memory that all threads share.
Excerpt generatedExcerpt(std::uint64_t offset, std::size_t size);

/// Comes out the same however the bytes are cut into pieces.
class Checksum {
public:
    Checksum& add(ByteView bytes);
    std::uint64_t value() const { return m_value; }

private:
    std::uint64_t m_value = 0xCBF29CE484222325;
};

}  // namespace testserver
