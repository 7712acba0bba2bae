// What is behind the two opaque handles of the C API.
#pragma once

#include <cstdint>
#include <list>
#include <memory>

#include "embedded/statement.hpp"
#include "embedded/statement_cache.hpp"

namespace embedded {

/// The first bytes of a handle. Freeing overwrites them, so that most uses after free show without a sanitizer.
template <std::uint64_t Pattern>
class Mark {
public:
    Mark() = default;
    ~Mark() { value_ = 0; }
    Mark(const Mark&) = delete;
    Mark& operator=(const Mark&) = delete;

    bool isIntact() const { return value_ == Pattern; }

private:
    volatile std::uint64_t value_ = Pattern;  ///< Volatile, or the compiler drops the destructor's store.
};

struct Listener {
    dqapi_callback callback = nullptr;
    void* user = nullptr;
};

}  // namespace embedded

struct dqapi_stmt {
    dqapi_stmt(dqapi_connection& owner, embedded::Session& session, std::unique_ptr<embedded::Statement> compiled)
        : connection(owner), session(session), compiled(std::move(compiled)), statement(*this->compiled) {}

    embedded::Mark<0x544D54535F495041> mark;
    dqapi_connection& connection;
    embedded::Session& session;
    std::unique_ptr<embedded::Statement> compiled;
    embedded::Statement& statement;
    std::list<dqapi_stmt>::iterator position;  ///< In the connection's list.
};

/// What can change in it is guarded by the session's mutex.
struct dqapi_connection {
    dqapi_connection(std::shared_ptr<embedded::Session> session, bool ownsSession)
        : session(std::move(session)), ownsSession(ownsSession) {}

    embedded::Mark<0x4E4E4F435F495041> mark;
    const std::shared_ptr<embedded::Session> session;
    const bool ownsSession;  ///< False for a second handle on a session: freeing that leaves the session open.
    embedded::Listener warnings;
    embedded::Listener messages;
    std::list<dqapi_stmt> statements;
    embedded::StatementCache freedStatements;
};
