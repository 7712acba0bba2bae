// The containers that are no trees: vector, list, deque and hash table.

#include <gtest/gtest.h>

#include <iterator>
#include <random>
#include <vector>

#include "testing/failing_allocator.hpp"
#include "zemt/deque.hpp"
#include "zemt/hashtable.hpp"
#include "zemt/list.hpp"
#include "zemt/memory.hpp"
#include "zemt/pair.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace zemtc {
namespace {

constexpr const char* long_text = "a text that is too long to be kept inside of the string";

/// Can only be copied, and every copy allocates.
struct Costly {
    Costly(int number, allocator& memory) : value(make_auto<int>(memory, number)) {}
    Costly(const Costly& other, allocator& memory) : Costly(*other.value, memory) {}
    Costly(const Costly& other) : Costly(other, *other.value.allocator()) {}

    auto_ptr<int> value;
};

class VectorTest : public testing::Test {
protected:
    testing::FailingAllocator memory;
    testing::FailingAllocator other_memory;
};

TEST_F(VectorTest, DoublesAndAppendsItsOwnElements) {
    vector<string> texts(memory);
    texts.emplace_back(long_text);
    std::vector<std::size_t> capacities{texts.capacity()};
    for (int i = 0; i < 4; ++i) {
        texts.push_back(texts.front());
        capacities.push_back(texts.capacity());
    }
    EXPECT_EQ(capacities, (std::vector<std::size_t>{1, 2, 4, 4, 8}));
    EXPECT_EQ(texts.back(), long_text);
    EXPECT_EQ(texts.back().use_count(), 5);
}

TEST_F(VectorTest, InsertsErasesAndFills) {
    vector<int> numbers({1, 2, 3}, memory);
    EXPECT_EQ(*numbers.insert(numbers.begin() + 1, numbers.back()), 3);
    numbers.insert(numbers.begin(), numbers.begin() + 2, numbers.end());
    numbers.insert(numbers.end(), 2, 7);
    EXPECT_EQ(numbers, vector<int>({2, 3, 1, 3, 2, 3, 7, 7}, memory));

    EXPECT_EQ(*numbers.erase(numbers.begin(), numbers.begin() + 6), 7);
    numbers.resize(4);
    numbers.resize(5, -2);
    EXPECT_EQ(numbers, vector<int>({7, 7, 0, 0, -2}, memory));
    EXPECT_THROW(numbers.at(5), out_of_range);
}

TEST_F(VectorTest, ElementsFollowTheAllocatorOfTheirVector) {
    vector<string> here(memory);
    here.push_back(string(long_text, other_memory));
    here.resize(2);
    EXPECT_EQ(other_memory.liveBlocks(), 0U);

    vector<string> there(other_memory);
    there.swap(here);
    EXPECT_EQ(memory.liveBlocks(), 0U);
    here = std::move(there);
    EXPECT_EQ(&here[1].get_allocator(), &memory);
    EXPECT_EQ(here[0], long_text);
}

TEST_F(VectorTest, ASwapBetweenAllocatorsThatFailsLosesNoElement) {
    using Nested = vector<vector<int>>;
    const Nested original(2, vector<int>({1, 2}, memory), memory);
    testing::failEachAllocation([&](allocator& failing) {
        Nested here = original;
        Nested there(failing);
        try {
            here.swap(there);
        } catch (const std::bad_alloc&) {
            EXPECT_EQ(here, original);
            throw;
        }
        EXPECT_EQ(there, original);
    });
}

TEST_F(VectorTest, HoldsElementsThatOnlyMove) {
    vector<auto_ptr<int>> owners(memory);
    for (int i = 0; i < 3; ++i) {
        owners.insert(owners.begin(), make_auto<int>(memory, i));
    }
    owners.erase(owners.begin());
    EXPECT_EQ(*owners.front(), 1);
}

TEST_F(VectorTest, FailedGrowthLeavesTheElements) {
    testing::failEachAllocation([](allocator& failing) {
        vector<Costly> values(failing);
        for (int i = 0; i < 5; ++i) {
            try {
                values.emplace_back(i);
            } catch (const bad_alloc&) {
                ASSERT_EQ(values.size(), static_cast<std::size_t>(i));
                EXPECT_TRUE(i == 0 || *values.back().value == i - 1);
                throw;
            }
        }
        const vector<Costly> copy(values);
    });
}

TEST_F(VectorTest, RefusesCountsBeyondTheAddressSpaceBeforeAllocating) {
    EXPECT_EQ(allocate_raw_chunk<string>(0, memory), nullptr);
    EXPECT_THROW(allocate_raw_chunk<string>(288230376151711744, memory), bad_alloc);
    EXPECT_THROW(allocate_raw_chunk<char>(~std::size_t{7}, memory), bad_alloc);
    EXPECT_EQ(memory.lastSize(), 0U);

    vector<char> bytes(3, memory);
    EXPECT_EQ(memory.lastSize(), 8U);
    volatile std::size_t wrapping = ~std::size_t{0};
    EXPECT_THROW(bytes.insert(bytes.end(), wrapping, 'x'), bad_alloc);
}

TEST(Remove, LeavesTheTailAsItWas) {
    char text[] = "a-b--c";
    EXPECT_EQ(zemtc::remove(text, text + 6, '-'), text + 3);
    EXPECT_STREQ(text, "abc--c");
}

TEST(List, KeepsItsOrderThroughChangesMovesAndSwaps) {
    testing::FailingAllocator memory;
    list<int> numbers(memory);
    numbers.push_back(2);
    numbers.push_front(1);
    numbers.push_back(4);
    const auto three = numbers.insert(--numbers.end(), 3);
    EXPECT_EQ(numbers.erase(std::prev(three)), three);

    list<int> moved = std::move(numbers);
    list<int> swapped(memory);
    swapped.swap(moved);
    EXPECT_EQ(moved.begin(), moved.end());
    EXPECT_EQ(std::vector<int>(swapped.begin(), swapped.end()), (std::vector{1, 3, 4}));
    swapped.pop_back();
    EXPECT_EQ(&swapped.back(), &*three);
}

TEST(List, CopiesOntoAnotherAllocatorOrLeaksNothing) {
    testing::FailingAllocator memory;
    list<pair<string, int>> source(memory);
    source.emplace_back(long_text, 1);
    source.push_back(source.front());
    const unsigned failures =
        testing::failEachAllocation([&](allocator& failing) { const decltype(source) copy(source, failing); });
    EXPECT_EQ(failures, 4U);
}

TEST(Deque, DeliversBytesInOrderAcrossChunksAndFailedPushes) {
    testing::FailingAllocator memory;
    deque<unsigned char> queue(memory);
    std::mt19937 random(1);
    const std::size_t counts[] = {0, 1, 1, 511, 512, 513, 1024, 1500};
    const auto byte_at = [](std::size_t index) { return static_cast<unsigned char>(index % 251); };
    std::size_t pushed = 0;
    std::size_t popped = 0;
    for (int step = 0; step < 2000; ++step) {
        std::vector<unsigned char> bytes(counts[random() % std::size(counts)]);
        if (random() % 2 == 0) {
            for (std::size_t i = 0; i < bytes.size(); ++i) {
                bytes[i] = byte_at(pushed + i);
            }
            memory.failFrom(random() % 4);
            try {
                queue.push_back(bytes.data(), bytes.size());
                pushed += bytes.size();
            } catch (const std::bad_alloc&) {
                ASSERT_TRUE(memory.hasMalfunctioned());
            }
        } else {
            const std::size_t count = queue.pop_front(bytes.data(), bytes.size());
            ASSERT_EQ(count, std::min(bytes.size(), pushed - popped));
            for (std::size_t i = 0; i < count; ++i) {
                ASSERT_EQ(bytes[i], byte_at(popped++));
            }
        }
        ASSERT_EQ(queue.size(), pushed - popped);
        ASSERT_TRUE(queue.empty() || queue.front() == byte_at(popped));
        ASSERT_LE(memory.liveBlocks(), queue.size() / 512 + 5);
    }
}

TEST(HashSize, IsThePrimeNextToTheCount) {
    struct Case {
        std::size_t count, next, lower;
    };
    for (const Case c : {Case{0, 53, 53},
                         {53, 53, 53},
                         {54, 97, 53},
                         {97, 97, 53},
                         {98, 193, 97},
                         {4294967291, 4294967291, 3221225473},
                         {5000000000, 4294967291, 4294967291}}) {
        EXPECT_EQ(next_hash_size(c.count), c.next);
        EXPECT_EQ(lower_hash_size(c.count), c.lower);
    }
}

TEST(Hashtable, GrowsAndErasesWithinChains) {
    testing::FailingAllocator buckets;
    testing::FailingAllocator nodes;
    hashtable<int> table(buckets, nodes);
    EXPECT_FALSE(table.contains(0));
    for (int i = 0; i < 54; ++i) {
        EXPECT_TRUE(table.insert(i * 97 + i % 3).second);  // three chains once there are 97 buckets
        EXPECT_EQ(table.bucket_count(), i < 53 ? 53U : 97U);
    }
    EXPECT_FALSE(table.insert(98).second);
    EXPECT_EQ(buckets.liveBlocks(), 1U);
    EXPECT_EQ(nodes.liveBlocks(), 54U);

    for (auto position = table.begin(); position != table.end();) {
        position = *position / 97 % 2 != 0 ? table.erase(position) : std::next(position);
    }
    EXPECT_EQ(std::distance(table.begin(), table.end()), 27);
    for (int i = 0; i < 54; ++i) {
        EXPECT_EQ(table.erase(i * 97 + i % 3), i % 2 == 0 ? 1U : 0U);
    }
    EXPECT_TRUE(table.empty());
}

TEST(Hashtable, MapsStringsAndLeaksNothingWhenMemoryRunsOut) {
    const string key(long_text, allocator::global_allocator());
    testing::failEachAllocation([&](allocator& failing) {
        hash_map<string, int> table(failing);
        table.insert({key, 1}).first->second += 1;
        EXPECT_EQ(table.find(key)->second, 2);
    });
}

}  // namespace
}  // namespace zemtc
