// What a test can know about a session.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "testserver/options.hpp"

namespace testserver {

struct SessionRecord {
    // What the client got by logging on.
    std::string user;
    std::string method;
    std::int64_t sessionId = 0;
    std::int32_t connectionId = 0;
    Bytes cookie;                 ///< Empty when none was given.
    Options connectOptions = {};  ///< As they were answered.
    Bytes clientId = {};
    Bytes reattachToken = {};

    // What it has set since; each is empty until then.
    std::string isolationLevel = {};  ///< Such as "READ COMMITTED".
    std::optional<bool> autocommitDdl = {};
    std::optional<bool> transactionalDdl = {};
    std::string schema = {};
    Options sessionContext = {};                                        ///< Of the latest SESSION CONTEXT part.
    std::map<std::string, std::optional<std::string>> clientInfo = {};  ///< The latest value of each name.

    bool isOpen = true;
    bool isWriting = false;  ///< A write transaction is open.

    /// Of a session that has ended: what the client has left open.
    std::size_t openStatements = 0;
    std::size_t openCursors = 0;

    /// Whether this bit of connect option 53 was answered.
    bool has(std::int32_t feature) const {
        const Option* const option = findOption(connectOptions, 53);
        return option != nullptr && (option->number & feature) != 0;
    }
};

}  // namespace testserver
