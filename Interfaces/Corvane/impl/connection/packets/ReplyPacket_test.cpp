#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"

#include <gmock/gmock.h>

#include "testing/failing_allocator.hpp"

namespace {

using Communication::Protocol::RawPacket;

struct MockCache : Corvane::PacketCache {
    MOCK_METHOD(void, releasePacket, (RawPacket*, std::uint32_t), (override));
};

TEST(ReplyPacket, GivesEachBufferBackOnceToWhereItCameFrom) {
    testing::FailingAllocator allocator;
    testing::StrictMock<MockCache> cache;
    RawPacket cached{};
    Corvane::ReplyPacket source;
    source.adopt(&cached, allocator, &cache, 4096);
    source.setConnectionID(3);
    Corvane::ReplyPacket target(static_cast<RawPacket*>(allocator.allocate(64)), allocator);

    source.movePacketMemoryTo(target);
    target.movePacketMemoryTo(target);

    EXPECT_EQ(allocator.liveBlocks(), 0U);
    EXPECT_FALSE(source.isValid());
    EXPECT_EQ(target.getRawPacket(), &cached);
    EXPECT_EQ(target.getConnectionID(), 3);
    EXPECT_CALL(cache, releasePacket(&cached, 4096));  // when `target` ends
}

TEST(ReplyPacket, NeverFreesABorrowedBuffer) {
    testing::FailingAllocator allocator;
    RawPacket request{};
    Corvane::ReplyPacket reply(static_cast<RawPacket*>(allocator.allocate(64)), allocator);

    reply.borrow(&request);
    reply.release();

    EXPECT_EQ(allocator.liveBlocks(), 0U);
    EXPECT_EQ(reply.getRawPacket(), &request);
}

}  // namespace
