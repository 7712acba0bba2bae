#include "zemt/allocator.hpp"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <string>

#include "testing/failing_allocator.hpp"
#include "testing/recording_hooks.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using testing::FailingAllocator;

std::uintptr_t address(const void* block) {
    return reinterpret_cast<std::uintptr_t>(block);
}

/// "file:line message" of the `bad_alloc` that `action` throws.
std::string failureOf(const std::function<void()>& action) {
    try {
        action();
    } catch (const bad_alloc& error) {
        char text[256];
        error.begin()->expand(text, sizeof text);
        return std::string(error.file()) + ":" + std::to_string(error.line()) + " " + text;
    }
    return "no failure";
}

TEST(Allocator, EmptyRequestsGetDistinctBlocks) {
    FailingAllocator heap;
    const auto first = make_buffer(heap, 0);
    EXPECT_EQ(heap.lastSize(), 1U);
    const auto_ptr<char> second(static_cast<char*>(heap.allocateNoThrow(0)), heap);
    EXPECT_TRUE(first && second && first.get() != second.get());
}

TEST(Allocator, AlignedRequestsAreAtLeastAsLargeAsTheirAlignment) {
    FailingAllocator heap;
    for (const std::size_t alignment : {1, 2, 4, 64, 4096}) {
        void* block = heap.allocateAligned(8, alignment);
        EXPECT_EQ(address(block) % alignment, 0U);
        EXPECT_EQ(heap.lastSize(), std::max<std::size_t>(8, alignment));
        heap.deallocate(block);
    }
}

TEST(Allocator, FailuresNameTheEntryPointAndTheRequest) {
    FailingAllocator heap;
    heap.failFrom(1);
    const auto expected = [](int line, const std::string& size, const std::string& tail = "") {
        return "zemt/impl/memory:" + std::to_string(line) + " Allocation failed ; $size$=" + size +
               "; $name$=FailingAllocator; $type$=ZemtMallocAllocator" + tail;
    };
    EXPECT_EQ(failureOf([&] { (void)heap.allocate(0); }), expected(131, "0"));
    EXPECT_EQ(failureOf([&] { (void)heap.allocate(5, &heap); }), expected(155, "5"));
    EXPECT_EQ(failureOf([&] { (void)heap.allocateAligned(5, 64); }), expected(179, "5", "; $alignment$=64"));
    EXPECT_EQ(failureOf([&] { (void)heap.allocateAligned(5, 1, &heap); }), expected(208, "5"));
    EXPECT_EQ(failureOf([&] { (void)heap.allocateViaReservations(5); }), expected(240, "5"));
    EXPECT_EQ(failureOf([&] { (void)heap.allocateAlignedViaReservations(5, 1); }), expected(249, "5"));
    EXPECT_EQ(failureOf([&] { (void)heap.reallocThrow(nullptr, 5); }), expected(308, "5"));
    EXPECT_EQ(failureOf([] { impl::throwBadAllocation(7); }),
              "zemt/impl/memory:440 Allocation failed . trying to allocate ; $items: $=7");

    const testing::RecordingHooks hooks;
    EXPECT_EQ(failureOf([&] { heap.createExecAllocator("code"); }), "zemt/impl/memory:285 Allocation failed ");
    EXPECT_TRUE(hooks.outOfMemoryErrors.empty());
    EXPECT_EQ(failureOf(new_handler), "zemt/impl/memory:449 Allocation failed ");
    EXPECT_EQ(hooks.outOfMemoryErrors.size(), 1U);
}

TEST(Allocator, CannotResizeABlockOfUnknownSize) {
    FailingAllocator heap;
    void* block = heap.realloc(nullptr, 10);
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(heap.realloc(block, 20), nullptr);
    EXPECT_THROW((void)heap.reallocThrow(block, 20), bad_alloc);
    EXPECT_EQ(heap.liveBlocks(), 1U);
    EXPECT_EQ(heap.reallocThrow(block, 0), nullptr);
}

TEST(Allocator, KeepsABlockOfKnownSizeUnlessItIsTooSmallOrHalfEmpty) {
    struct SizedAllocator : FailingAllocator {
        std::size_t getBlockSize(void*) const override { return lastSize(); }
    } heap;
    const struct {
        std::size_t from, to;
        bool kept;
    } cases[] = {{100, 60, true}, {100, 100, true}, {100, 50, false}, {100, 101, false}, {16, 1, true}};
    for (const auto& [from, to, kept] : cases) {
        void* block = std::memset(heap.allocate(from), 'x', from);
        const std::uintptr_t before = address(block);
        auto* resized = static_cast<char*>(heap.realloc(block, to));
        EXPECT_EQ(address(resized) == before, kept) << from << " to " << to;
        EXPECT_EQ(resized[std::min(from, to) - 1], 'x');
        heap.deallocate(resized);
    }
}

TEST(Allocator, BlockAllocatorsAlignToTheirBlockSize) {
    FailingAllocator heap;
    const std::pair<std::size_t, std::size_t> cases[] = {{0, 4096}, {48, 0}, {64, 64}, {2, 2}};
    for (const auto& [blockSize, alignment] : cases) {
        const auto child = heap.createBlockAllocator("child", blockSize);
        EXPECT_EQ(child->getAlignmentSize(), alignment);
        EXPECT_EQ(child->getParentAllocator(), &heap);
        EXPECT_EQ(address(make_buffer(*child, 10).get()) % std::max<std::size_t>(alignment, 1), 0U);
    }
}

TEST(Allocator, AChildKeepsItsParentAlive) {
    FailingAllocator heap;
    auto grandchild = heap.createBlockAllocator("child", 0)->createBlockAllocator("grandchild", 0);
    auto sameAgain = grandchild->createTempAllocator("temporary", false, false);
    EXPECT_EQ(sameAgain.get(), grandchild.get());
    grandchild.reset();
    EXPECT_STREQ(sameAgain->getParentAllocator()->getName(), "child");
    sameAgain.reset();
    EXPECT_EQ(heap.liveBlocks(), 0U);
}

TEST(Allocator, TheProcessWideOneSurvivesAnyNumberOfReleases) {
    allocator& global = allocator::global_allocator();
    for (int i = 0; i < 3; ++i) {
        global.release();
    }
    EXPECT_TRUE(make_buffer(global, 1));
    EXPECT_STREQ(global.getName(), "ZemtMallocAllocator");
}

TEST(Allocator, MalfunctionsFromTheGivenAllocationOnOrJustOnce) {
    for (const bool once : {false, true}) {
        FailingAllocator heap;
        heap.setMalfunctionOnce(once);
        heap.setMalfunctionStartCounter(3);
        errno = 0;
        std::string failed;
        for (int i = 0; i < 5; ++i) {
            failed += heap.reportAllocationAndHandleFailingModeDueToMalfunctionStartCounter() ? 'x' : '.';
        }
        EXPECT_EQ(errno, ENOMEM);
        EXPECT_EQ(failed, once ? "..x.." : "..xxx");
        EXPECT_EQ(heap.getNumAllocationsBeforeMalfunction(), 2U);
        EXPECT_EQ(heap.getNumFailedAllocations(), once ? 1U : 3U);
        EXPECT_TRUE(heap.hasMalfunctioned());
        EXPECT_FALSE(heap.hasUnexpectedAllocationOccurred());
        heap.setMalfunctionOnce(false);
        heap.reportAllocationAndHandleFailingModeDueToMalfunctionStartCounter();
        EXPECT_EQ(heap.hasUnexpectedAllocationOccurred(), once);
    }
}

}  // namespace
}  // namespace zemtc
