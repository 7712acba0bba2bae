// Whatever a server says about partitions, the tree routes a row to a server that it has named or to none, and takes
// memory in proportion to the parts.
//
//     input = scale (2), host type (1), value (24), parts
//     part  = length (1), data
#include <array>
#include <cstring>

#include "Interfaces/Corvane/impl/routing/PartitionFixture.hpp"
#include "testing/require.hpp"
#include "zemt/malloc_allocator.hpp"
#include "zemt/sstream.hpp"

namespace {

using testing::require;

/// Adds up all that was ever asked for.
class SummingAllocator : public zemtc_extern::ZemtMallocAllocator {
public:
    SummingAllocator() : ZemtMallocAllocator("SummingAllocator") {}

    std::size_t bytes = 0;

protected:
    void* allocateNoThrowImpl(std::size_t size, const void* caller) noexcept override {
        bytes += size;
        return ZemtMallocAllocator::allocateNoThrowImpl(size, caller);
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::array<std::uint8_t, 24> value{};
    if (size < 3 + value.size()) {
        return 0;
    }
    SummingAllocator allocator;
    testing::PartitionFixture fixture(allocator);
    fixture.columns[0] = {38, static_cast<std::int16_t>(data[0] | data[1] << 8)};
    std::memcpy(value.data(), data + 3, value.size());

    std::string_view parts(reinterpret_cast<const char*>(data), size);
    for (parts.remove_prefix(3 + value.size()); !parts.empty();) {
        const std::string_view part = parts.substr(1, static_cast<std::uint8_t>(parts.front()));
        fixture.add(part);
        parts.remove_prefix(1 + part.size());
    }

    // A packed decimal has its shape in the indicator. Another value has its length there, or none.
    const auto hostType = static_cast<Corvane_HostType>(data[2] % 64);
    long long indicator =
        hostType == CORVANE_HOSTTYPE_DECIMAL ? 0x40000000 | value[22] << 8 | value[23] : value[23] % 32 - 7;
    const Corvane::Parameter bindings[] = {
        {.hostType = hostType, .address = value.data(), .indicators = &indicator, .length = value.size()},
        {.hostType = CORVANE_HOSTTYPE_INT4, .address = value.data(), .length = 4}};
    for (int row = 0; row < 12; ++row) {
        const std::uint32_t volume = fixture.route(bindings);
        require(volume == 0 || fixture.locations.contains(volume));
    }
    require(allocator.bytes <= 4096 + 256 * size);

    zemtc::ostringstream dump(zemtc::allocator::global_allocator());
    dump << fixture.tree;
    return 0;
}
