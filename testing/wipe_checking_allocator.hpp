#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "testing/failing_allocator.hpp"

namespace testing {

/// Remembers what every block held when it was freed. For one thread.
class WipeCheckingAllocator : public FailingAllocator {
public:
    /// Whether a block, freed or still in use, holds these bytes.
    bool holds(std::string_view secret) const {
        const auto inBlock = [secret](std::string_view block) { return block.find(secret) != block.npos; };
        return std::ranges::any_of(m_freed, inBlock) ||
               std::ranges::any_of(m_live, [&](const auto& live) { return inBlock(live.second); });
    }

protected:
    void* allocateNoThrowImpl(std::size_t size, const void* caller) noexcept override {
        auto* const block = static_cast<char*>(FailingAllocator::allocateNoThrowImpl(size, caller));
        if (block != nullptr) {
            std::fill_n(block, size, '?');  // the heap may hand back what the test itself has freed
            m_live[block] = {block, size};
        }
        return block;
    }

    void deallocateImpl(void* block, const void* caller) noexcept override {
        if (const auto live = m_live.extract(block)) {
            m_freed.emplace_back(live.mapped());
        }
        FailingAllocator::deallocateImpl(block, caller);
    }

private:
    std::map<void*, std::string_view> m_live;
    std::vector<std::string> m_freed;
};

}  // namespace testing
