// The statements that the client sends of its own accord while it works on keys.
#pragma once

#include "Interfaces/Corvane/impl/CSE/SqlBuilder.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/ExceptionText.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"

namespace Corvane::ClientEncryption {

/// What the steps of one operation share.
struct OperationState {
    explicit OperationState(Connection& owner) noexcept : connection(owner), causes(owner.getAllocator()) {}

    /// Returns false, with a cause, when the session that the operation is bound to has been lost.
    bool checkSession();

    Connection& connection;
    /// The errors of the steps that have failed. The application gets them after the operation's own.
    Error causes;
    /// While the operation relies on the locks and modes of its session: an idle statement, which hears of a reconnect.
    Statement* sessionWitness = nullptr;
};

/// Throws `ERR_CORVANE_CSE_CEK_DECRYPT_FAILED`, whose message is the pieces and nothing else.
[[noreturn]] void throwReason(std::initializer_list<std::string_view> pieces);

/// An internal statement of the connection, which it releases in the end. Warnings count as success. What returns false
/// has added its errors to the operation's causes.
class InternalStatement {
public:
    enum class Walk : bool { Stop, GoOn };

    /// When memory runs out for the statement it doesn't `exist`, and neither runs nor prepares anything.
    explicit InternalStatement(OperationState& state);
    InternalStatement(const InternalStatement&) = delete;
    InternalStatement& operator=(const InternalStatement&) = delete;
    ~InternalStatement() { m_state.connection.releaseStatement(m_statement); }

    bool exists() const noexcept { return m_statement != nullptr; }
    PreparedStatement& get() const noexcept { return *m_statement; }

    bool execute(const SqlBuilder& sql);
    bool prepare(const SqlBuilder& sql);
    bool executeBatch();
    /// Judges the result of another call on the statement or on its result.
    bool check(Corvane_Retcode result, ConnectionItem& source);

    /// After a failure: whether the server has answered with an error of its own, or was not asked. Otherwise nobody
    /// knows whether the statement has had its effect.
    bool wasRefused() const noexcept;

    /// Calls `visit()`, which returns a `Walk`, on each row of the result; there may be no result. Returns false when a
    /// row can't be fetched.
    template <class Visit>
    bool forEachRow(const Visit& visit) {
        Corvane_Retcode result = nextRow();
        while (result == CORVANE_OK && visit() == Walk::GoOn) {
            result = nextRow();
        }
        return result != CORVANE_NOT_OK;
    }

    // These read a column of the current row, or throw the reason "Failed to read " and the label.

    /// NULL is the empty text.
    zemtc::string getString(std::int32_t column, const char* label);
    /// The value is neither NULL nor empty.
    zemtc::string getBinary(std::int32_t column, const char* label);
    UUID getUUID(std::int32_t column, const char* label);

    /// Runs `read()`, and adds " from " and the name of a procedure to the reason of its failure.
    template <class Read>
    static void readFrom(const char* procedure, const Read& read) {
        try {
            read();
        } catch (const zemtc::bad_alloc&) {
            throw;
        } catch (const zemtc::exception& exception) {
            throwReason({ExceptionText(exception).c_str(), " from ", procedure});
        }
    }

private:
    template <class Send>
    bool send(const Send& send);
    /// Returns CORVANE_OK, CORVANE_NO_DATA_FOUND or CORVANE_NOT_OK.
    Corvane_Retcode nextRow();
    zemtc::string getBytes(std::int32_t column, Corvane_HostType type, const char* label);

    OperationState& m_state;
    PreparedStatement* const m_statement;
};

}  // namespace Corvane::ClientEncryption
