#include "Interfaces/Corvane/impl/CSE/DMLOperationHandler.hpp"

#include "Interfaces/Corvane/impl/CSE/TransactionScope.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/ExceptionText.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::ClientEncryption {

DMLOperationHandler::DMLOperationHandler(ConnectionItem& item)
    : m_item(item),
      m_allocator(item.getAllocator()),
      m_state(*item.getConnection()),
      m_keyStoreFileName(m_state.connection.settings().keyStoreFileName),
      m_keyStorePassword(m_state.connection.settings().keyStorePassword) {}

// A server could answer any statement with any options. So what gives a key or plain values away, or destroys a key, is
// done only for a statement that looks as if it asked for that.
bool DMLOperationHandler::handle(const KeyStatement& statement, std::string_view sql) {
    using Type = KeyStatement::Type;
    const auto accept = [&](bool isAskedFor) {
        if (!isAskedFor || !statement.isWellFormed) {
            m_item.error().setRuntimeError(m_item, ErrorCode::InvalidReplyPacket);
        }
        return isAskedFor && statement.isWellFormed;
    };
    const auto mayShareKey = [&] { return accept(containsWord(sql, "CLIENTSIDE")); };
    // An open transaction may still be rolled back, and a spare key harms nobody.
    const auto keepsKeypair = [&] {
        return !containsWord(sql, "DROP") || m_state.connection.transaction().isWriteTransaction();
    };

    switch (statement.type) {
    case Type::CreateColumnKey: return accept(true) && createColumnEncryptionKey(statement, /*hasGivenID=*/false);
    case Type::CreateKeypair: return accept(true) && createClientKeypair(statement);
    case Type::PopulateColumnKey: return accept(true) && createColumnEncryptionKey(statement, /*hasGivenID=*/true);
    case Type::AddKeyCopy: return mayShareKey() && grantAccessColumnEncryptionKey(statement);
    case Type::AlterColumns1:
    case Type::AlterColumns2:
    case Type::AlterColumns3:
    case Type::AlterColumns4: return accept(containsWord(sql, "ALTER")) && transformColumns(statement);
    case Type::DropKeypair: return keepsKeypair() || (accept(true) && dropClientKeypair(statement));
    case Type::DropColumnKey1:
    case Type::DropColumnKey2: return accept(true) && dropColumnEncryptionKey(statement);
    case Type::AddKeypairVersion: return accept(true) && createNewClientKeypairVersion(statement);
    case Type::Done: return true;
    case Type::AddKeyCopies: return mayShareKey() && grantAccessColumnEncryptionKeyMultiple(statement);
    case Type::AddColumnKeyVersion: return mayShareKey() && createNewColumnEncryptionKeyVersion(statement);
    case Type::RotateColumnKey:
        m_item.error().setRuntimeError(m_item, ErrorCode::NotImplemented, "CEK ROTATION",
                                       "Interfaces/Corvane/impl/Statement", __LINE__);
        return false;
    case Type::DropKeypairVersions: return keepsKeypair() || (accept(true) && dropClientKeypairMultiple(statement));
    case Type::DropColumnKeyVersions: return accept(true) && dropColumnEncryptionKeyMultiple(statement);
    case Type::None: break;
    }
    TRACE_LINE(m_item, METHOD_WARNING, "Unknown SQLStatementType option: " << static_cast<int>(statement.type));
    return true;
}

// ---- The frame of every operation

bool DMLOperationHandler::attempt(const FailureCodes& codes, const Step& step) {
    Error& errors = m_item.error();
    bool hasSucceeded = false;
    try {
        hasSucceeded = step();
    } catch (const zemtc::bad_alloc& exception) {
        exception.mark_processed();
        errors.addMemoryAllocationFailed();
    } catch (const zemtc::exception& exception) {
        const ExceptionText reason(exception);
        if (exception.error_no() == CORVANE__ERR_CORVANE_INVALID_REPLYPACKET().value()) {
            errors.setRuntimeError(m_item, ErrorCode::InvalidReplyPacket);
        } else if (codes.keyID != nullptr) {
            errors.setRuntimeError(m_item, codes.withReason, codes.keyID->getCanonicalString().data(), reason.c_str());
        } else if (*reason.c_str() != '\0' || !codes.withoutReason) {
            errors.setRuntimeError(m_item, codes.withReason, reason.c_str());
        } else {
            errors.setRuntimeError(m_item, *codes.withoutReason);
        }
    } catch (const std::bad_alloc&) {
        errors.addMemoryAllocationFailed();
    }
    if (!hasSucceeded) {
        errors.add(m_state.causes);
    }
    m_state.causes.clear();
    return hasSucceeded;
}

bool DMLOperationHandler::operation(const char* method, const FailureCodes& codes, const Step& step) {
    const InterfacesCommon::TracedCall call(streamerOf(m_item), method);
    const bool hasSucceeded = attempt(codes, step);
    if (!hasSucceeded && !m_item.error()) {
        attempt(codes, []() -> bool { throwReason({}); });
    }
    return succeeded(call.returns(hasSucceeded ? CORVANE_OK : CORVANE_NOT_OK));
}

bool DMLOperationHandler::inTransaction(const FailureCodes& codes, const FailureCodes& ofRestoring,
                                        const std::function<bool(TransactionScope&)>& work) {
    TransactionScope scope(m_state);
    const bool hasWorked = attempt(codes, [&] {
        if (!scope.disableAutoCommit()) {
            throwReason({"Failed to disable auto-commit"});
        }
        return work(scope);
    });
    const bool isRestored = scope.restoreAutoCommit();
    if (hasWorked && !isRestored) {
        return attempt(ofRestoring, []() -> bool { throwReason({"Failed to restore auto-commit setting"}); });
    }
    m_state.causes.clear();
    return hasWorked;
}

// What comes with a transaction of its own must fail no work that would succeed without.
bool DMLOperationHandler::inHelpfulTransaction(const Step& work) {
    TransactionScope scope(m_state);
    // No statement goes to a forced site once the transaction has written.
    const bool mayOpen = m_state.connection.clientInfo().getForceRoutedSite() == ClientInfo::NO_FORCED_SITE;
    const bool hasWorked = attempt(OF_KEYS, [&] {
        if (mayOpen && !scope.disableAutoCommit()) {
            if (!m_state.checkSession()) {
                return false;
            }
            m_state.causes.clear();
        }
        return work();
    });
    const bool isRestored = scope.restoreAutoCommit();
    const bool isDone = hasWorked && (isRestored || scope.hasCommittedAndRecovered());
    if (isDone || !hasWorked) {
        m_state.causes.clear();
    }
    return isDone;
}

DMLOperationHandler::Answer DMLOperationHandler::ask(const Step& request) {
    const Transaction& transaction = m_state.connection.transaction();
    const bool hadWrites = transaction.isWriteTransaction();
    if (request()) {
        return Answer::Given;
    }
    const bool isRefusal = !m_state.causes || m_state.causes.getErrorCode(0) > 0;
    if (!isRefusal || (hadWrites && !transaction.isWriteTransaction())) {
        return Answer::None;
    }
    m_state.causes.clear();
    return Answer::Refusal;
}

// ---- Options

std::string_view DMLOperationHandler::requireString(const char* name, const zemtc::string& value) const {
    if (value.empty()) {
        TRACE_LINE(m_item, METHOD_ERROR, "Property Name: " << name << " is empty");
        zemtc::raise(CORVANE__ERR_CORVANE_INVALID_REPLYPACKET());
    }
    return value;
}

const UUID& DMLOperationHandler::requireID(const char* name, const zemtc::vector<UUID>& ids) const {
    if (ids.empty()) {
        TRACE_LINE(m_item, METHOD_ERROR, "Property Name: " << name << " is NULL");
        zemtc::raise(CORVANE__ERR_CORVANE_INVALID_REPLYPACKET());
    }
    return ids.front();
}

}  // namespace Corvane::ClientEncryption
