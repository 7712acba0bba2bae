#include "Interfaces/Corvane/impl/connection/Transaction.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <set>
#include <vector>

#include "Interfaces/Corvane/impl/connection/QuotedName.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/connection/packets/SessionVariableCache.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "testing/printed.hpp"
#include "zemt/exception.hpp"

namespace Corvane {
namespace {

using testing::printed;

constexpr unsigned char TOKEN[] = {0xAB, 0x01};

/// A record whose primary session is 1, as after every transaction.
struct Record final : TransactionOwner {
    Record() { choosePrimaryForNextTransaction(); }
    void choosePrimaryForNextTransaction() override { transaction.setPrimaryConnectionId(1); }
    const char* getImplicitJoinStatusForTrace() const override { return "POSSIBLE"; }
    Tracer* getTransactionTracer() const override { return nullptr; }

    Transaction transaction{*this, clientlib_allocator()};
};

void write(Transaction& t) {
    t.onWriteTransactionStarted(1);
}

void writeOnTwo(Transaction& t) {
    write(t);
    t.setToken(1, TOKEN, sizeof TOKEN);
    t.onJoinToWriteTransaction(2);
}

TEST(Transaction, ABrokenRuleThrowsItsCodeAndChangesNothing) {
    using Step = std::function<void(Transaction&)>;
    const Step nothing = [](Transaction&) {};
    const struct {
        Step before;
        Step event;
        int code;
        int line;
    } cases[] = {
        {nothing, [](Transaction& t) { t.onReadTransactionStarted(2); }, 200501, 230},
        {nothing, [](Transaction& t) { t.onWriteTransactionStarted(2); }, 200501, 230},
        {nothing, [](Transaction& t) { t.onJoinToReadTransaction(2); }, 200502, 131},
        {nothing, [](Transaction& t) { t.onJoinToWriteTransaction(2); }, 200502, 141},
        {nothing, [](Transaction& t) { t.onImplicitJoinToWriteTransaction(2); }, 200502, 157},
        {nothing, [](Transaction& t) { t.removeWriteCandidate(2); }, 200502, 171},
        {[](Transaction& t) { t.end(true); }, [](Transaction& t) { t.setToken(0, TOKEN, 2); }, 200503, 239},
        {write, [](Transaction& t) { t.onJoinToWriteTransaction(2); }, 200504, 145},
        {write, [](Transaction& t) { t.onImplicitJoinToWriteTransaction(2); }, 200504, 161},
        {write, [](Transaction& t) { t.onWriteTransactionStarted(2); }, 200501, 230},
        {write, [](Transaction& t) { t.onReadTransactionStarted(2); }, 200505, 248},
        {writeOnTwo, [](Transaction& t) { t.onWriteTransactionStarted(3); }, 200505, 258},
    };
    for (const auto& c : cases) {
        Record record;
        c.before(record.transaction);
        const std::string before = printed(record.transaction);
        try {
            c.event(record.transaction);
            ADD_FAILURE() << "rule " << c.line;
        } catch (const zemtc::exception& exception) {
            EXPECT_EQ(exception.error_no(), c.code);
            EXPECT_EQ(exception.line(), c.line);
            EXPECT_TRUE(Transaction::isBrokenRule(exception));
        }
        EXPECT_EQ(printed(record.transaction), before);
    }
}

TEST(Transaction, KeepsItsMembersUntilItEnds) {
    Record record;
    Transaction& t = record.transaction;
    t.addHintRoutedConnection(9);
    t.onReadTransactionStarted(1);
    t.onJoinToReadTransaction(4);
    t.onJoinToReadTransaction(2);
    writeOnTwo(t);
    t.onImplicitJoinToWriteTransaction(3);
    t.onReadTransactionStarted(3);
    t.addToLastExecutedWriteTransaction(2);
    EXPECT_EQ(printed(t),
              "TRANSACTION:\n  STATE: WRITE TRANSACTION (HAVE XASTART TOKEN)\n  PRIMARY: 1\n"
              "  IMPLICIT JOIN STATUS: POSSIBLE\n  TRANSACTION MEMBERS (READ): [4]\n"
              "  TRANSACTION MEMBERS (WRITE): [1, 2]\n  TRANSACTION MEMBERS (WRITE CANDIDATE): [3]\n"
              "  TRANSACTION MEMBERS (WRITE TXN AS OF LAST REPLY) : [2]\n  HINT ROUTED CONNECTIONS: [9]\n");
    EXPECT_EQ(printed(t.token()), "T[AB01]");

    t.end(false);
    EXPECT_EQ(printed(t), "TRANSACTION:\n  STATE: NO TRANSACTION\n  PRIMARY: 1\n");
    EXPECT_FALSE(t.isTransactionParticipant(2) || t.isTransactionParticipant(4) || t.isWriteTransactionCandidate(3));
    EXPECT_TRUE(t.isHintRouted(9));
    EXPECT_EQ(t.transactionCount(), 1U);
}

TEST(TransactionToken, HoldsShortAndLongTokens) {
    TransactionToken token(clientlib_allocator());
    for (const std::size_t length : {16, 17, 300, 3, 0}) {
        std::vector<unsigned char> bytes(length);
        std::iota(bytes.begin(), bytes.end(), static_cast<unsigned char>(length));
        token.setData(bytes);
        EXPECT_EQ(std::vector(token.data(), token.data() + token.size()), bytes);
    }
    EXPECT_EQ(printed(token), "T[NIL]");
}

TEST(ConnectionIDSet, AgreesWithAStandardSet) {
    ConnectionIDSet ids(clientlib_allocator());
    std::set<std::int32_t> expected;
    for (std::int32_t step = 0; step < 200; ++step) {
        const std::int32_t id = step * 7 % 23;
        if (step % 3 == 2) {
            ids.erase(id);
            expected.erase(id);
        } else {
            ids.insert(id);
            expected.insert(id);
        }
        ASSERT_TRUE(std::equal(ids.begin(), ids.end(), expected.begin(), expected.end())) << step;
    }
}

TEST(SessionVariableCache, TellsEveryLivingSessionButTheOneThatKnows) {
    zemtc::allocator& allocator = clientlib_allocator();
    const zemtc::string name("A\0B", 3, allocator);
    SessionVariableCache cache(allocator);
    const auto first = cache.createDelta();
    cache.createDelta();
    const auto second = cache.createDelta();

    cache.cacheVariableSet(name, zemtc::string("1", allocator), first.get());
    EXPECT_FALSE(first->hasChanges());
    const auto late = cache.createDeltaCopy(*second);
    EXPECT_EQ(late->getVariablesChanged().find(name)->second.value.view(), "1");

    cache.cacheVariableUnset(name, second.get());
    EXPECT_TRUE(second->getVariablesChanged().find(name)->second.isSet);
    EXPECT_FALSE(late->getVariablesChanged().find(name)->second.isSet);
    EXPECT_EQ(late->getVariablesChanged().size(), 1U);
}

TEST(QuotedName, IsExactlyOneName) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"sales_2#$", "sales_2#$"},
        {"B\xC3\xBC"
         "cher",
         "B\xC3\xBC"
         "cher"},
        {R"("my ""own"" schema")", R"("my ""own"" schema")"},
        {"A; DROP TABLE T", R"("A; DROP TABLE T")"},
        {"A --", R"("A --")"},
        {"2A", R"("2A")"},
        {R"("")", R"("""""")"},
        {R"(""")", R"("""""""")"},
        {R"("A" "B")", R"("""A"" ""B""")"},
        {std::string_view("\"A\0B\"", 5), R"("""A")"},
        // A lead byte must not take the quote after it along, nor leave one of a pair alone.
        {"\"A\xC3\"\" --\"", "\"\"\"A\""},
        {"A\xE2\" --", "A"},
    };
    for (const auto& [name, expected] : cases) {
        EncodedString sql(EncodedString::Encoding::CESU8, clientlib_allocator());
        appendName(sql, name);
        EXPECT_EQ(sql.buffer(), expected);
    }
}

TEST(ServerObjectID, IsOrderedByUnsignedBytesAndThenBySession) {
    const ResultSetID low{{0x01, 0xFF}, 2};
    const ResultSetID high{{0x80}, 1};
    EXPECT_LT(low, high);
    EXPECT_LT((ResultSetID{{0x01, 0xFF}, 1}), low);
    EXPECT_TRUE((StatementID{{}, 3}.isNull()));
    EXPECT_EQ(printed(low), "RESULT[01FF000000000000:2]");
}

}  // namespace
}  // namespace Corvane
