// Whatever a server answers to PREPARE and EXECUTE, a statement ends with a result or with an error, and reads nothing
// that isn't there. An input is a way to execute, and then the replies in their order:
//
//     input = way (1), replies
//     reply = function code (1; with bit 7 an error segment), number of parts (1), parts
//     part  = kind (1), attributes (1), argument count (1, signed), length (1), data
#include <array>
#include <bit>
#include <deque>
#include <mutex>

#include "include/Corvane.h"
#include "testing/require.hpp"
#include "testserver/server.hpp"

namespace {

using namespace Corvane;
using testing::require;
using testserver::MessageType;

constexpr unsigned PARAMETERS = 6;
constexpr unsigned ROWS = 3;

/// The replies of the input at hand. The server's thread takes them.
class Replies {
public:
    void read(std::string_view input) {
        const auto next = [&input] {
            const auto byte = static_cast<std::uint8_t>(input.empty() ? 0 : input.front());
            input.remove_prefix(input.empty() ? 0 : 1);
            return byte;
        };
        const std::lock_guard lock(m_mutex);
        m_replies.clear();
        while (!input.empty()) {
            const std::uint8_t code = next();
            const auto function = static_cast<testserver::FunctionCode>(code & 0x7F);
            // After a heartbeat the client would rightly wait for the answer.
            testserver::Reply reply = testserver::Reply::of(
                function == testserver::FunctionCode::Ping ? testserver::FunctionCode{} : function);
            reply.kind = code >= 0x80 ? testserver::SegmentKind::Error : testserver::SegmentKind::Reply;
            for (unsigned parts = next() % 16U; parts > 0; --parts) {
                testserver::ReplyPart& part = reply.parts.emplace_back();
                part.kind = static_cast<testserver::PartKind>(next());
                part.attributes = next();
                part.arguments = std::bit_cast<std::int8_t>(next());
                const std::size_t length = next();
                part.data = input.substr(0, length);
                input.remove_prefix(part.data.size());
            }
            m_replies.push_back(std::move(reply));
        }
    }

    /// Requests of other types, and those after the last reply, get an empty one.
    testserver::Reply take(MessageType type) {
        const std::lock_guard lock(m_mutex);
        const bool isOfStatement = type == MessageType::Prepare || type == MessageType::Execute ||
                                   type == MessageType::ExecuteDirect || type == MessageType::InsertNextParameter;
        if (!isOfStatement || m_replies.empty()) {
            return {};
        }
        testserver::Reply reply = std::move(m_replies.front());
        m_replies.pop_front();
        return reply;
    }

private:
    std::mutex m_mutex;
    std::deque<testserver::Reply> m_replies;
};

/// Lives as long as the process: a logon for each input would leave little time for the rest.
struct Bench {
    Bench() {
        const auto skipWork = [](testserver::Plan& plan, const testserver::Request&) { plan.executes = false; };
        const auto answer = [this](testserver::Answer& given, const testserver::Request& request) {
            given.reply = replies.take(request.type);
            given.reply.sessionId = request.sessionId;
            given.reply.packetCount = request.packetCount;
        };
        const auto isInSession = [](const testserver::Request& request) {
            return request.connectionId != 0 && request.type != MessageType::Disconnect;
        };
        server.always(isInSession, testserver::Action(skipWork, answer));
    }

    Replies replies;
    testserver::Server server{{.users = {{"DEMO", "Secret1", {testserver::kScramSha256}}},
                               .checksRequests = false,
                               .recordsRequests = false}};
    Corvane_Environment environment{GetClientRuntime(nullptr, 0)};
    Corvane_Connection* connection = environment.createConnection();
};

void readWhatIsLeft(Corvane_PreparedStatement& statement) {
    std::array<char, 16> text{};
    long long length = 0;
    for (int index = 1; index <= static_cast<int>(PARAMETERS); ++index) {
        statement.getObject(index, CORVANE_HOSTTYPE_UTF8, text.data(), &length, text.size());
        statement.getPrintLine(CORVANE_HOSTTYPE_UTF8, text.data(), &length, text.size());
        if (const Corvane_ParameterMetaData* const parameters = statement.getParameterMetaData()) {
            parameters->getParameterName(index, text.data(), Corvane_StringEncodingType::UCS2, text.size(), &length);
        }
    }
    statement.getTableName(text.data(), Corvane_StringEncodingType::UTF8, text.size(), &length);
    do {
        Corvane_ResultSet* const rows = statement.getResultSet();
        for (unsigned row = 0; row < ROWS && rows != nullptr && rows->next() == CORVANE_OK; ++row) {
            rows->getObject(1, CORVANE_HOSTTYPE_UTF8, text.data(), &length, text.size());
        }
    } while (statement.getMoreResults() == CORVANE_OK);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static Bench bench;
    if (size == 0) {
        return 0;
    }
    Corvane_Connection& connection = *bench.connection;
    bench.replies.read({});
    if (!connection.isConnected() || connection.rollback() != CORVANE_OK) {
        require(connection.connect(bench.server.address().c_str(), "", "DEMO", "Secret1") == CORVANE_OK);
    }
    bench.replies.read({reinterpret_cast<const char*>(data) + 1, size - 1});
    const bool isDirect = (data[0] & 1U) != 0;
    const unsigned rows = (data[0] & 2U) != 0 && !isDirect ? ROWS : 1;
    connection.setAutoCommit((data[0] & 4U) != 0);

    Corvane_PreparedStatement& statement = *connection.createPreparedStatement();
    std::array<std::array<std::int32_t, ROWS>, PARAMETERS> values{};
    if (isDirect || statement.prepare("ANY") != CORVANE_NOT_OK) {
        for (unsigned index = 1; index <= PARAMETERS; ++index) {
            statement.bindParameter(index, CORVANE_HOSTTYPE_INT4, values[index - 1].data(), nullptr,
                                    sizeof(std::int32_t));
            statement.setTableParameter(index, ROWS, (data[0] & 8U) != 0, 0);
        }
        statement.setBatchSize(rows);
        Corvane_Retcode result = isDirect ? statement.execute("ANY") : statement.execute();
        if (result == CORVANE_NEED_DATA) {
            for (unsigned index = 1; index <= PARAMETERS; ++index) {
                statement.setTableParameter(index, 1, true, 0);
            }
            result = statement.putTableParameters();
        }
        require(result != CORVANE_NOT_OK || statement.error());
        require(statement.getRowStatus()[rows - 1] >= -8);
        readWhatIsLeft(statement);
    } else {
        require(statement.error());
    }
    connection.releaseStatement(&statement);
    return 0;
}
