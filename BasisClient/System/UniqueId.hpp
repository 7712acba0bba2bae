// The host's hardware address and the unique ids made from it. Usable from any thread.
#pragma once

#include <cstdint>

namespace SystemClient {

/// The hardware address of the first network interface other than the loopback, as two little-endian numbers. Returns
/// false, with both numbers 0, when there is none.
bool getMACAddress(std::uint32_t& bytes2to5, std::uint16_t& bytes0to1);

}  // namespace SystemClient

namespace BasisClient {

/// Stores a new 128-bit id: `node` is the same for the whole process, `sequence` goes up by one with every call. After
/// a fork the child has others. Returns whether the node word holds a real hardware address; the id is usable either
/// way.
bool generateGuid(std::uint64_t& sequence, std::uint64_t& node);

}  // namespace BasisClient
