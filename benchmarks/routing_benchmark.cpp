// The route of a row, and a batch that is split over four servers against the same rows sent to one.
// Links: talvo_client talvo_testserver

#include <cstdio>
#include <numeric>

#include "Interfaces/Corvane/impl/routing/PartitionFixture.hpp"
#include "benchmarks/comparison.hpp"
#include "include/Corvane.h"
#include "testserver/partitions.hpp"
#include "testserver/system.hpp"

namespace {

using namespace testserver;
using bench::require;

constexpr std::size_t kRows = 1'000'000;
constexpr const char* kInsert = "INSERT INTO orders VALUES (?, ?, ?)";

ReplyPart fourPartitions() {
    return hashPartitions({{1}}, {{{1}}, {{2}}, {{3}}, {{4}}});
}

struct Rows {
    Rows() {
        std::iota(keys.begin(), keys.end(), 1);
        std::iota(amounts.begin(), amounts.end(), 1'000'000'000'000);
    }

    std::vector<std::int32_t> keys = std::vector<std::int32_t>(kRows);
    std::vector<std::int64_t> amounts = std::vector<std::int64_t>(kRows);
    std::string names = std::string(20 * kRows, 'x');
    std::vector<long long> lengths = std::vector<long long>(kRows, 20);
};

void compareRoutes(Rows& rows) {
    testing::PartitionFixture fixture;
    fixture.add(fourPartitions().data);
    const Corvane::Parameter binding{.hostType = CORVANE_HOSTTYPE_INT4, .address = rows.keys.data()};
    bench::compare(
        {"route 1,000,000 INT4 rows over four partitions", "snprintf of the numbers", 1},
        [&] {
            for (std::size_t row = 0; row < kRows; ++row) {
                bench::keep(fixture.route({&binding, 1}, static_cast<long long>(row)));
            }
        },
        [&] {
            for (const std::int32_t key : rows.keys) {
                char text[32];
                bench::keep(std::snprintf(text, sizeof text, "%d", key));
            }
        });
}

/// Four servers that only count rows, and a statement whose sessions are open.
class Inserter {
public:
    Inserter(Rows& rows, bool isPartitioned, std::int32_t count = 1) : m_fails(count < 0) {
        m_system.define(kInsert, {.parameters = {{{TypeCode::Int}}, {{TypeCode::BigInt}}, {{TypeCode::NVarChar, 20}}},
                                  .count = count,
                                  .intake = Intake::RowsCounted});
        if (isPartitioned) {
            m_system.always(MessageType::Prepare, addsPart(fourPartitions()));
        }
        Corvane::Corvane_ConnectProperties properties;
        properties.setProperty("compress", "false");
        Corvane::Corvane_Connection& connection = *m_environment.createConnection();
        require(connection.connect(m_system[0].address().c_str(), "", "DEMO", "Secret1",
                                   Corvane_StringEncodingType::UTF8, properties) == CORVANE_OK,
                "no connect");
        connection.setAutoCommit(false);
        m_statement = connection.createPreparedStatement();
        require(m_statement->prepare(kInsert) == CORVANE_OK, "no statement");
        m_statement->bindParameter(1, CORVANE_HOSTTYPE_INT4, rows.keys.data(), nullptr, 4);
        m_statement->bindParameter(2, CORVANE_HOSTTYPE_INT8, rows.amounts.data(), nullptr, 8);
        m_statement->bindParameter(3, CORVANE_HOSTTYPE_ASCII, rows.names.data(), rows.lengths.data(), 20);
        insert(100);
        require(m_system[3].journal().logons() == (isPartitioned ? 1U : 0U), "the rows have gone astray");
    }

    void insert(std::size_t count) {
        m_statement->setBatchSize(static_cast<unsigned>(count));
        require(m_statement->execute() == (m_fails ? CORVANE_NOT_OK : CORVANE_OK), "the insert has gone wrong");
    }

private:
    System m_system{4,
                    {.users = {{"DEMO", "Secret1"}},
                     .givesCookies = true,
                     .connectOptions = {Option::boolean(47, true)},
                     .features = feature::joinOnPrepare,
                     .checksRequests = false,
                     .recordsRequests = false}};
    Corvane::Corvane_Environment m_environment{GetClientRuntime(nullptr, 0)};
    Corvane::Corvane_PreparedStatement* m_statement = nullptr;
    bool m_fails;
};

}  // namespace

void bench::run() {
    Rows rows;
    compareRoutes(rows);

    Inserter split(rows, true);
    Inserter whole(rows, false);
    compare(
        {"insert 1,000,000 rows over four servers", "an ordinary batch to one", 0.6}, [&] { split.insert(kRows); },
        [&] { whole.insert(kRows); });

    Inserter failing(rows, true, -3);
    compare(
        {"100,000 rows that fail", "ten batches of 10,000"}, [&] { failing.insert(100'000); },
        [&] {
            for (int batch = 0; batch < 10; ++batch) {
                failing.insert(10'000);
            }
        });
}
