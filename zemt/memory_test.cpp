#include "zemt/memory.hpp"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "testing/failing_allocator.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/smart_ptr.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using testing::FailingAllocator;

struct Refused {};

/// Counts the living objects; its constructor throws on request.
template <class Base>
struct Tracked : Base {
    Tracked(allocator& owner, bool refuse) : Base(owner) {
        if (refuse) {
            throw Refused();
        }
        ++alive;
    }
    ~Tracked() override { --alive; }

    static inline int alive = 0;
};

using Counted = Tracked<allocated_refcounted>;

/// Puts another polymorphic class in front, so that a pointer to `Base` is not the start of the object.
struct Front {
    virtual ~Front() = default;
    long padding = 0;
};

template <class Base>
struct Shifted : Front, Base {
    explicit Shifted(allocator& owner) : Base(owner, false) {}
};

template <class Owner>
class PlacementNew : public testing::Test {
protected:
    void create(bool refuse) { new (owner.mem_ref(), heap) Counted(heap, refuse); }

    FailingAllocator heap;
    Owner owner;
};

using Owners = testing::Types<smartptr_handle<Counted>, auto_ptr<Counted>, smart_ptr<Counted>, shared_ptr<Counted>>;
TYPED_TEST_SUITE(PlacementNew, Owners);

TYPED_TEST(PlacementNew, ReplacesThePreviousObject) {
    this->create(false);
    this->create(false);
    EXPECT_TRUE(this->owner);
    EXPECT_EQ(Counted::alive, 1);
}

TYPED_TEST(PlacementNew, LeavesNothingWhenTheConstructorThrows) {
    this->create(false);
    EXPECT_THROW(this->create(true), Refused);
    EXPECT_FALSE(this->owner);
    EXPECT_THROW(new (this->owner.mem_ref(), this->heap, std::nothrow) Counted(this->heap, true), Refused);
    EXPECT_FALSE(this->owner);
    EXPECT_EQ(this->heap.liveBlocks(), 0U);
}

TYPED_TEST(PlacementNew, LeavesTheOwnerEmptyWithoutMemory) {
    FailingAllocator other;
    const unsigned int allocations = std::is_same_v<TypeParam, shared_ptr<Counted>> ? 2 : 1;
    for (unsigned int failing = 1; failing <= allocations; ++failing) {
        this->create(false);
        other.failFrom(failing);
        EXPECT_THROW(new (this->owner.mem_ref(), other) Counted(other, false), bad_alloc);
        EXPECT_FALSE(this->owner);

        this->create(false);
        other.failFrom(failing);
        EXPECT_EQ(new (this->owner.mem_ref(), other, std::nothrow) Counted(other, false), nullptr);
        EXPECT_FALSE(this->owner);
        EXPECT_EQ(Counted::alive, 0);
    }
}

TEST(Memory, AnExplicitSizeReplacesThatOfTheTypeAndMustNotWrap) {
    FailingAllocator heap;
    smart_ptr<int> pointer;
    new (pointer.mem_ref(), heap, std::size_t{100}) int(1);
    EXPECT_EQ(heap.lastSize(), 116U);
    EXPECT_THROW(new (pointer.mem_ref(), heap, SIZE_MAX - 15) int(1), bad_alloc);
    EXPECT_EQ(new (pointer.mem_ref(), heap, SIZE_MAX, std::nothrow) int(1), nullptr);
}

TEST(Memory, ObjectsAreFreedFromTheirStartThroughABasePointer) {
    FailingAllocator heap;
    using Single = Tracked<allocated_releasable>;
    {
        const auto_ptr<Counted> owned = make_auto<Shifted<Counted>>(heap, heap);
        const smartptr_handle<Counted> shared = make_handle<Shifted<Counted>>(heap, heap);
        const releasable_handle<Single> single = make_handle<Shifted<Single>, releasable_handle>(heap, heap);
        Counted* plain = make_auto<Shifted<Counted>>(heap, heap).release();
        destroy(plain, heap);
        EXPECT_EQ(plain, nullptr);
        EXPECT_EQ(heap.liveBlocks(), 3U);
    }
    EXPECT_EQ(Counted::alive + Single::alive, 0);
}

TEST(Memory, AnAutoPtrMovesTogetherWithItsAllocator) {
    FailingAllocator first;
    FailingAllocator second;
    auto_ptr<char> buffer = make_buffer(first, 10);
    buffer = make_buffer(second, 10);
    EXPECT_EQ(first.liveBlocks(), 0U);
    EXPECT_EQ(buffer.allocator(), &second);
    buffer.reset(buffer.get(), second);
    EXPECT_EQ(second.liveBlocks(), 1U);
}

TEST(Memory, AnObjectHoldsItsAllocatorExactlyAsLongAsItLives) {
    FailingAllocator heap;
    auto child = heap.createBlockAllocator("child", 48);
    auto counted = make_handle<Counted>(*child, *child, false);
    auto single = make_handle<allocated_releasable, releasable_handle>(*child, *child);
    {
        const Counted countedInPlace(*child, false);
        const allocated_releasable singleInPlace(*child);
    }
    child.reset();
    counted.reset();
    EXPECT_EQ(heap.liveBlocks(), 1U);
    single.reset();
    EXPECT_EQ(heap.liveBlocks(), 0U);
}

TEST(Memory, ConcurrentHandlesDestroyTheirObjectOnce) {
    FailingAllocator heap;
    {
        std::vector<std::jthread> threads;
        const auto original = make_handle<Counted>(heap, heap, false);
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([own = original] {
                smartptr_handle<Counted> copy;
                for (int round = 0; round < 5000; ++round) {
                    copy = own;
                }
            });
        }
    }
    EXPECT_EQ(Counted::alive, 0);
}

}  // namespace
}  // namespace zemtc
