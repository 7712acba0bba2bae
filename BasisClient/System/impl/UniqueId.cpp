#include "BasisClient/System/UniqueId.hpp"

#include <atomic>

#include "BasisClient/Execution/RunOnce.hpp"
#include "BasisClient/Execution/Sleep.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "BasisClient/System/SystemTime.hpp"
#include "BasisClient/System/impl/HardwareAddress.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/impl/checksum/crc32.hpp"

namespace SystemClient {
namespace {

constexpr impl::HardwareAddress FALLBACK_ADDRESS = {0x00, 0xA1, 0x05, 0xFF, 0x5F, 0x80};

/// The sequence starts this many bits above the start time, so a process can make 2^28 ids for each millisecond that
/// it lives before it meets those of a later process with the same id.
constexpr int SEQUENCE_SHIFT = 28;

struct MacFinder {
    std::optional<impl::HardwareAddress> address;

    void initialize() { address = impl::getFirstMACAddress(); }
};

template <class Singleton>
Singleton& instance() {
    static constinit Singleton object;
    static constinit bool done = false;
    ExecutionClient::runOnceUnchecked([](void*) { object.initialize(); }, nullptr, done);
    return object;
}

struct GuidCalculator {
    std::atomic<std::int32_t> processId = 0;
    std::atomic<std::uint64_t> sequence = 0;
    std::atomic<std::uint64_t> node = 0;

    /// While a thread starts the process's sequence, `processId` is negative. Unlike a lock, which a fork could leave
    /// locked for ever, that doesn't concern a child: it has another id.
    void startAnewAfterFork() {
        const std::int32_t current = ProcessInformation::getProcessID();
        std::int32_t known = processId.load(std::memory_order_acquire);
        if (known == current) [[likely]] {
            return;
        }
        const std::optional<impl::HardwareAddress>& address = instance<MacFinder>().address;
        while (known != current) {
            if (known != -current && processId.compare_exchange_weak(known, -current)) {
                const std::uint64_t startTime = getSystemMilliTimeUTC();
                sequence = startTime << SEQUENCE_SHIFT;
                node = impl::makeNodeWord(address, static_cast<std::uint32_t>(current), startTime);
                processId.store(current, std::memory_order_release);
                return;
            }
            ExecutionClient::yield();
            known = processId.load(std::memory_order_acquire);
        }
    }
};

constinit GuidCalculator s_calculator;

}  // namespace

std::uint64_t impl::makeNodeWord(const std::optional<HardwareAddress>& address, std::uint32_t processId,
                                 std::uint64_t startTime) noexcept {
    const HardwareAddress bytes = address.value_or(FALLBACK_ADDRESS);
    return std::uint64_t{zemtc::crc32(processId, zemtc::impl::loadLittleEndian<std::uint32_t>(&bytes[1]))} << 32 |
           std::uint64_t{bytes[0]} << 24 | std::uint64_t{bytes[5]} << 16 | startTime >> (64 - SEQUENCE_SHIFT);
}

bool getMACAddress(std::uint32_t& bytes2to5, std::uint16_t& bytes0to1) {
    const auto& address = instance<MacFinder>().address;
    const impl::HardwareAddress bytes = address.value_or(impl::HardwareAddress{});
    bytes2to5 = zemtc::impl::loadLittleEndian<std::uint32_t>(&bytes[2]);
    bytes0to1 = zemtc::impl::loadLittleEndian<std::uint16_t>(bytes.data());
    return address.has_value();
}

}  // namespace SystemClient

bool BasisClient::generateGuid(std::uint64_t& sequence, std::uint64_t& node) {
    SystemClient::GuidCalculator& calculator = SystemClient::s_calculator;
    calculator.startAnewAfterFork();
    node = calculator.node;
    sequence = calculator.sequence.fetch_add(1, std::memory_order_relaxed) + 1;
    return SystemClient::instance<SystemClient::MacFinder>().address.has_value();
}
