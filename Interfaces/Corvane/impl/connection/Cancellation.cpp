#include "Interfaces/Corvane/impl/connection/Cancellation.hpp"

#include <algorithm>
#include <cstdio>
#include <mutex>

#include "BasisClient/Execution/Sleep.hpp"
#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

constexpr std::int32_t NO_SERVER_CONNECTION_ID = -1;
constexpr std::uint64_t POLL_MILLISECONDS = 100;
constexpr std::uint32_t SHORTEST_ANSWER_LIMIT = 1000;

}  // namespace

Cancellation::Cancellation(Connection& connection)
    : m_connection(connection),
      m_request(connection.m_execution.current()),
      m_properties(connection.getAllocator()),
      m_userName(connection.getAllocator()),
      m_password(connection.getAllocator(), /*secure=*/true) {}

Corvane_Retcode Cancellation::run(bool force, std::uint32_t waitTime) {
    if (!m_request.session) {
        return CORVANE_NO_DATA_FOUND;
    }
    const std::int32_t serverID = m_request.session->getServerConnectionID();
    TRACE_LINE(m_connection, SQL_WARNING,
               zemtc::endl
                   << TraceEvent("::CANCEL", &m_connection) << zemtc::endl
                   << "SESSION ID   : " << m_request.session->getSessionID() << zemtc::endl
                   << "CONNECTION ID: " << serverID);
    if (serverID == NO_SERVER_CONNECTION_ID) {
        TRACE_LINE(m_connection, SQL_WARNING, "RETURN : CORVANE_NO_DATA_FOUND SINCE NO SERVER CONNECTION ID");
        return CORVANE_NO_DATA_FOUND;
    }
    m_connection.count(CORVANE_PROFILE_CANCELS);

    // Another cancel may hang with the server, and without a limit.
    SynchronizationClient::SystemMutex& mutex = m_connection.m_cancelMutex;
    const Clock::time_point latestStart = Clock::now() + std::chrono::milliseconds(waitTime);
    for (; !mutex.tryLock(); ExecutionClient::milliSleep(POLL_MILLISECONDS)) {
        if (waitTime != 0 && Clock::now() >= latestStart) {
            return m_connection.m_execution.abort(m_request) ? CORVANE_SUCCESS_WITH_INFO : CORVANE_NO_DATA_FOUND;
        }
    }
    const std::lock_guard scope(mutex, std::adopt_lock);
    if (!reachCancellationPoint(waitTime)) {
        TRACE_LINE(m_connection, SQL_WARNING, "RETURN : CORVANE_NO_DATA_FOUND SINCE NO CANCELLATION POINT");
        return CORVANE_NO_DATA_FOUND;
    }
    const support::StopWatch logonTime(m_answerLimit);
    if (const Corvane_Retcode result = connect(); result != CORVANE_OK) {
        const bool isUnanswered = logonTime.remaining() == 0;
        return isUnanswered && m_connection.m_execution.abort(m_request) ? CORVANE_SUCCESS_WITH_INFO : result;
    }

    if (force) {
        m_connection.m_execution.setCancelledWithDisconnect(true);
    }
    char sql[64];
    std::snprintf(sql, sizeof sql, "ALTER SYSTEM %s SESSION '%d'", force ? "DISCONNECT" : "CANCEL",
                  static_cast<int>(serverID));
    const Clock::time_point deadline = Clock::now() + std::chrono::milliseconds(waitTime);
    Corvane_Retcode result = m_cancelConnection->executeSqlInternal(sql, m_cancelConnection->getPrimaryConnection());
    if (force && !succeeded(result) && m_cancelConnection->error().getErrorCode() > 0) {
        m_connection.m_execution.setCancelledWithDisconnect(false);  // the server has refused: the session lives on
    }
    if (waitTime != 0 && abortAt(deadline)) {
        result = CORVANE_SUCCESS_WITH_INFO;
    }
    m_cancelConnection.reset();
    return result;
}

bool Cancellation::reachCancellationPoint(std::uint32_t waitTime) {
    // A commit holds the request mutex while it waits, and wants the cancel mutex when it fails: never wait for it.
    if (!m_connection.m_stateMutex.tryLock()) {
        return false;
    }
    m_connection.m_stateMutex.unlock();
    return m_connection.m_execution.whileReceiving(m_request, [&] {
        copyLogon();
        if (waitTime != 0) {
            limitAnswers(waitTime);
        }
    });
}

void Cancellation::copyLogon() {
    m_cancelConnection = zemtc::make_auto<Connection>(m_connection.getAllocator(), &m_connection);
    m_userName = m_connection.logonData().userName;
    m_password = m_connection.logonData().password;

    m_properties = m_connection.connectProperties();
    m_properties.erase("key");
    m_properties.put("distribution", "OFF");
    m_properties.put("disconnectSessionCookie", "FALSE");
    if (const EncodedString& proxyPassword = m_connection.settings().proxyPassword; !proxyPassword.isEmpty()) {
        m_properties.setProperty("proxy_password", proxyPassword, false);
    }
}

/// The server may have stopped answering, which is why the application calls. Shorter limits of its own connects don't
/// count here: what runs must not be aborted before the wait is over, nor be left alone because a logon has given up.
void Cancellation::limitAnswers(std::uint32_t waitTime) {
    m_answerLimit = std::max(waitTime, SHORTEST_ANSWER_LIMIT);
    m_properties.setUIntProperty("connectTimeout", m_answerLimit);
    m_properties.setUIntProperty("nodeConnectTimeout", m_answerLimit);
    m_properties.setUIntProperty("communicationTimeout", m_answerLimit);
    m_properties.put("heartbeatTime", "0");  // each sign of life would restart the limit
    m_properties.put("reconnect", "0");
}

Corvane_Retcode Cancellation::connect() {
    EncodedString address(m_connection.getAllocator());
    const zemtc::smart_ptr<Location> location = m_request.session->getLocation();
    if (!location->getHostPortUsedForConnect(address)) {
        TRACE_LINE(m_connection, SQL_ERROR, "UNABLE TO OBTAIN HOST/PORT");
        return CORVANE_NOT_OK;
    }
    if (address.isEmpty()) {
        TRACE_LINE(m_connection, SQL_ERROR, "CANCEL RETURN : CORVANE_NO_DATA_FOUND");
        return CORVANE_NO_DATA_FOUND;
    }
    if (const zemtc::string path = location->webSocketURLPath(); !path.empty()) {
        m_properties.put("webSocketUrl", path.c_str());  // a gateway may tell the servers apart by the path alone
    }

    // A connect takes both texts in one encoding. An empty one, as beside a token or a certificate, suits any.
    const Connection::Encoding encoding = m_userName.isEmpty() ? m_password.encoding() : m_userName.encoding();
    EncodedString password(m_password);
    if (!m_password.isEmpty() && m_password.encoding() != encoding &&
        !(m_cancelConnection->logonData().sessionCookie.isPresent && m_password.convert(password, encoding))) {
        TRACE_LINE(
            m_connection, SQL_ERROR,
            "CANCEL RETURN : CORVANE_NOT_OK SINCE ENCODING MISMATCH " << encoding << " != " << m_password.encoding());
        return CORVANE_NOT_OK;
    }

    const auto lengthOf = [](const EncodedString& text) { return static_cast<long long>(text.byteLength()); };
    if (!succeeded(m_cancelConnection->connect(address.buffer(), lengthOf(address), m_userName.buffer(),
                                               lengthOf(m_userName), password.buffer(), lengthOf(password), encoding,
                                               m_properties, /*isReconnect=*/false, nullptr))) {
        TRACE_LINE(m_connection, SQL_ERROR, "CANCEL RETURN : CORVANE_NOT_OK SINCE CONNECT FOR CANCEL FAILED");
        return CORVANE_NOT_OK;
    }
    return CORVANE_OK;
}

bool Cancellation::abortAt(Clock::time_point deadline) {
    ExecutionRecord& execution = m_connection.m_execution;
    while (execution.isRunning(m_request) && Clock::now() < deadline) {
        ExecutionClient::milliSleep(POLL_MILLISECONDS);
    }
    return execution.abort(m_request);
}

}  // namespace Corvane
