#include "BasisClient/impl/SystemClocks.hpp"

#include "BasisClient/System/SystemTime.hpp"

namespace BasisClient::TimerImpl {

SystemClocks startSystemClocks() noexcept {
    return {SystemClient::getSystemMicroTimeUTC, SystemClient::getSystemMicroTimeUTC,
            [](std::uint64_t ticks) { return ticks; }};
}

}  // namespace BasisClient::TimerImpl
