#include "zemt/shared_ptr.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include "testing/failing_allocator.hpp"
#include "zemt/smart_ptr.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

struct Front {
    virtual ~Front() = default;
    long filler = 1;
};

struct Base {
    virtual ~Base() = default;
    int value = 42;
};

/// Its `Base` doesn't lie at the start of the object.
struct Derived : Front, Base {
    explicit Derived(std::atomic<int>& count, bool fail = false) : destroyed(count) {
        if (fail) {
            throw std::runtime_error("constructor");
        }
    }
    ~Derived() override { ++destroyed; }

    std::atomic<int>& destroyed;
};

class PointerTest : public testing::Test {
protected:
    testing::FailingAllocator memory;
    testing::FailingAllocator other_memory;
    std::atomic<int> destroyed = 0;
};

TEST_F(PointerTest, LastSmartPointerFreesTheWholeObjectThroughItsBase) {
    smart_ptr<Derived> derived = make_smart<Derived>(memory, destroyed);
    smart_ptr<const Base> base = derived;
    smart_ptr<const Base> copy = base;
    EXPECT_EQ(derived.use_count(), 3U);
    EXPECT_EQ(memory.allocations(), 1U);

    derived.reset();
    base = nullptr;
    EXPECT_EQ(copy->value, 42);
    EXPECT_EQ(destroyed, 0);
    copy.reset();
    EXPECT_EQ(destroyed, 1);
    EXPECT_EQ(*make_smart<int>(memory, 7), 7);
}

TEST_F(PointerTest, LastSharedPointerFreesTheObjectAndLastWeakOneTheBlock) {
    shared_ptr<Base> first = zemtc::make_shared<Base, Derived>(memory, destroyed);
    EXPECT_EQ(memory.lastSize(), 128U);
    weak_ptr<Base> weak = first;
    shared_ptr<Base> second = first.copy_if_alive();
    first.reset();
    EXPECT_EQ(weak.lock()->value, 42);

    second = first;
    EXPECT_EQ(destroyed, 1);
    EXPECT_EQ(memory.liveBlocks(), 1U);
    EXPECT_FALSE(weak.lock());
    EXPECT_THROW(shared_ptr<Base>{weak}, bad_weak_ptr);
}

TEST_F(PointerTest, ObjectIsDestroyedWhenItsControlBlockCannotBeMade) {
    auto_ptr<Derived> object = make_auto<Derived>(memory, destroyed);
    memory.failFrom(1);
    EXPECT_FALSE(shared_ptr<Base>(nullptr, memory));
    try {
        const shared_ptr<Base> pointer(object.release(), memory);
        FAIL();
    } catch (const bad_alloc& error) {
        EXPECT_STREQ(error.file(), "zemt/shared_ptr");
        EXPECT_EQ(error.line(), 577);
    }
    EXPECT_EQ(destroyed, 1);
}

TEST_F(PointerTest, CreationReusesOnlyAnUnobservedBlockOfTheSameAllocator) {
    shared_ptr<int> pointer = zemtc::make_shared<int>(memory, 1);
    new (pointer.mem_ref(), memory) int(2);
    EXPECT_EQ(memory.allocations(), 3U);

    {
        const weak_ptr<int> weak = pointer;
        new (pointer.mem_ref(), memory) int(3);
        EXPECT_TRUE(weak.expired());
        const shared_ptr<int> holder = pointer;
        new (pointer.mem_ref(), memory) int(4);
        EXPECT_EQ(*holder + *pointer, 7);
    }

    new (pointer.mem_ref(), other_memory) int(5);
    EXPECT_EQ(memory.liveBlocks(), 0U);
    EXPECT_EQ(other_memory.liveBlocks(), 2U);
}

TEST_F(PointerTest, FailedCreationLeavesAnEmptyPointer) {
    shared_ptr<Derived> pointer = zemtc::make_shared<Derived>(memory, destroyed);
    other_memory.failAt(2);
    EXPECT_THROW(new (pointer.mem_ref(), other_memory) Derived(destroyed), bad_alloc);
    EXPECT_FALSE(pointer);

    EXPECT_EQ(testing::failEachAllocation([](allocator& failing) { zemtc::make_shared<int>(failing, 1); }), 2U);
    EXPECT_EQ(testing::failEachAllocation([](allocator& failing) { make_smart<int>(failing, 1); }), 1U);
    EXPECT_THROW(zemtc::make_shared<Derived>(memory, destroyed, true), std::runtime_error);
    EXPECT_THROW(make_smart<Derived>(memory, destroyed, true), std::runtime_error);
    EXPECT_EQ(destroyed, 1);
}

TEST_F(PointerTest, ConcurrentReleasesAndLocksDestroyEachObjectOnce) {
    constexpr int rounds = 30;
    for (int round = 0; round < rounds; ++round) {
        std::vector<std::jthread> threads;
        const auto shared = zemtc::make_shared<Base, Derived>(memory, destroyed);
        const smart_ptr<Base> smart = make_smart<Derived>(memory, destroyed);
        for (int i = 0; i < 3; ++i) {
            threads.emplace_back([weak = weak_ptr<Base>(shared), smart] {
                for (int use = 0; use < 300; ++use) {
                    const shared_ptr<Base> locked = weak.lock();
                    EXPECT_EQ((locked ? locked->value : 42), smart_ptr<Base>(smart)->value);
                }
            });
        }
    }
    EXPECT_EQ(destroyed, 2 * rounds);
}

}  // namespace
}  // namespace zemtc
