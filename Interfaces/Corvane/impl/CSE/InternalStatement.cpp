#include "Interfaces/Corvane/impl/CSE/InternalStatement.hpp"

#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Corvane::ClientEncryption {

bool OperationState::checkSession() {
    if (sessionWitness == nullptr) {
        return true;
    }
    sessionWitness->error().clear();
    if (sessionWitness->assertNotReconnected() != CORVANE_OK) {
        causes.add(sessionWitness->error());
        return false;
    }
    if (connection.isClosed()) {
        causes.setRuntimeError(connection.getTracer(), ErrorCode::SessionNotConnected);
        return false;
    }
    return true;
}

void throwReason(std::initializer_list<std::string_view> pieces) {
    zemtc::string reason(clientlib_allocator());
    for (const std::string_view piece : pieces) {
        reason.append(piece.data(), piece.size());
    }
    zemtc::raise(CORVANE__ERR_CORVANE_CSE_CEK_DECRYPT_FAILED(), zemtc::msgarg_text("reason", reason.c_str()));
}

InternalStatement::InternalStatement(OperationState& state)
    : m_state(state), m_statement(state.connection.createPreparedStatement()) {
    if (exists()) {
        m_statement->setInternal();
    } else {
        state.causes.addMemoryAllocationFailed();
    }
}

// ---- Running

template <class Send>
bool InternalStatement::send(const Send& send) {
    return exists() && m_state.checkSession() && check(send(), *m_statement) && m_state.checkSession();
}

bool InternalStatement::execute(const SqlBuilder& sql) {
    return send([&] {
        return m_statement->execute(sql.view().data(), std::ssize(sql.view()), Corvane_StringEncodingType::CESU8);
    });
}

bool InternalStatement::prepare(const SqlBuilder& sql) {
    return send([&] {
        return m_statement->prepare(sql.view().data(), std::ssize(sql.view()), Corvane_StringEncodingType::CESU8);
    });
}

bool InternalStatement::executeBatch() {
    return send([&] { return m_statement->executeBatchSelector(/*timeout=*/0); });
}

bool InternalStatement::check(Corvane_Retcode result, ConnectionItem& source) {
    if (!succeeded(result)) {
        m_state.causes.add(source.error());
    }
    return succeeded(result);
}

// The codes of the server are positive.
bool InternalStatement::wasRefused() const noexcept {
    return !exists() || (m_statement->error() && m_statement->error().getErrorCode() > 0);
}

// ---- Reading

Corvane_Retcode InternalStatement::nextRow() {
    ResultSet* const rows = m_statement->getResultSet();
    const Corvane_Retcode result = rows != nullptr ? rows->next() : CORVANE_NO_DATA_FOUND;
    if (result == CORVANE_NO_DATA_FOUND) {
        return result;
    }
    return check(result, *rows) ? CORVANE_OK : CORVANE_NOT_OK;
}

zemtc::string InternalStatement::getBytes(std::int32_t column, Corvane_HostType type, const char* label) {
    constexpr std::size_t USUAL_SIZE = 1024;
    RowSet* const row = m_statement->getResultSet()->getRowSet();
    zemtc::vector<char> buffer(m_statement->getAllocator());
    long long length = 0;
    const auto read = [&](std::size_t size) {
        long long start = 1;
        buffer.resize(size);
        return row->getObject(column, buffer.data(), std::ssize(buffer), type, &length, /*terminate=*/false, &start);
    };
    Corvane_Retcode result = row != nullptr ? read(USUAL_SIZE) : CORVANE_NOT_OK;
    if (result == CORVANE_DATA_TRUNC && length > 0) {
        result = read(static_cast<std::size_t>(length) + 1);
    }
    if (row == nullptr || !check(result, *row) || length > std::ssize(buffer)) {
        throwReason({"Failed to read ", label});
    }
    return {buffer.data(), static_cast<std::size_t>(std::max(length, 0LL)), m_statement->getAllocator()};
}

zemtc::string InternalStatement::getString(std::int32_t column, const char* label) {
    return getBytes(column, CORVANE_HOSTTYPE_CESU8, label);
}

zemtc::string InternalStatement::getBinary(std::int32_t column, const char* label) {
    zemtc::string bytes = getBytes(column, CORVANE_HOSTTYPE_BINARY, label);
    if (bytes.empty()) {
        throwReason({"Failed to read ", label});
    }
    return bytes;
}

UUID InternalStatement::getUUID(std::int32_t column, const char* label) {
    const zemtc::string bytes = getBinary(column, label);
    if (bytes.size() != UUID::SIZE) {
        throwReason({"Failed to read ", label});
    }
    return UUID(bytes.data());
}

}  // namespace Corvane::ClientEncryption
