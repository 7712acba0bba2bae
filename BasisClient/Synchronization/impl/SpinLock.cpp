#include "BasisClient/Synchronization/SpinLock.hpp"

#include "BasisClient/Execution/Sleep.hpp"

namespace SynchronizationClient::impl {

void SpinLock::spin() noexcept {
    constexpr std::uint32_t ATTEMPTS_PER_YIELD = 1024;
    for (std::uint32_t attempt = 2; !tryLock(); ++attempt) {  // `lock` made the first
        if (std::uint32_t holder = m_word;
            holder != 0 && holder != mark() && m_word.compare_exchange_strong(holder, mark())) {
            return;  // it was left behind by the parent
        }
        if (attempt % ATTEMPTS_PER_YIELD == 0) {
            ExecutionClient::yield();
        }
    }
}

}  // namespace SynchronizationClient::impl
