#pragma once

#include <cstdint>
#include <string_view>

namespace Corvane {

/// What a tracer knows of its connection: all that file names and filters look at. The tracer copies the texts.
struct TraceIdentity {
    std::int64_t clientConnectionId = 0;  ///< The number that the connection drew when it was made.
    std::int32_t serverConnectionId = 0;  ///< Of the anchor session; 0 until it is connected.
    std::string_view applicationUser{};   ///< CESU-8. Empty stands for the operating-system user.
    std::string_view sqlUser{};           ///< UTF-8: the user of the last user switch, else that of the connect.
    std::string_view statementHash{};     ///< Of the statement in whose call the connection is.
};

}  // namespace Corvane
