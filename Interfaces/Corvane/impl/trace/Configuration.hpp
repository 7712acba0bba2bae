// The user's two settings of the trace, the file name template and the options. They are plain records of the secure
// store: "ZQB/CORVANE/TRACEFILENAME" and "ZQB/CORVANE/TRACEFLAGS".
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "zemt/exception.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// Any thread may call these. A failure fills `errorText`, and a request that the store has answered well empties it.
class Configuration {
public:
    static constexpr std::size_t MAX_TRACE_FILE_NAME_LENGTH = 1023;

    enum Result : std::int32_t {
        OK = 0,
        FAILED = 1,            ///< Also for a stored text that was cut to fit the buffer.
        BUFFER_TOO_SMALL = 2,  ///< For the environment's name. The buffer is empty.
        NOT_FOUND = 100,
    };

    /// Whose settings are meant. Each may be null or empty.
    struct Place {
        const char* userName = nullptr;  ///< The current user by default. Only Windows can open another's store.
        const char* section = nullptr;   ///< "CORVANE" by default.
        const char* hostName = nullptr;  ///< This machine by default.
    };

    static Result setTraceFileName(const Place& place, const char* fileName, zemtc::string& errorText);
    /// The options are in the compact form.
    static Result setTraceFlags(const Place& place, const char* flags, zemtc::string& errorText);

    /// Stores "corvanetrace-%p.prt" first if there is no template.
    static Result getTraceFileNameFromConfig(const Place& place, std::span<char> buffer, zemtc::string& errorText);

    /// While the trace environment is in force, these two report its values in place of the stored ones.
    static Result getTraceFileName(const Place& place, std::span<char> buffer, zemtc::string& errorText);
    static Result getTraceFlags(const Place& place, std::span<char> buffer, zemtc::string& errorText);

    /// Counts all records of the store.
    static Result countEntries(const Place& place, zemtc::string& errorText, std::uint64_t& live,
                               std::uint64_t& deleted);
    /// Rewrites the store without its deleted records.
    static Result compactStore(const Place& place, zemtc::string& errorText);
};

/// Describes a failure to find or open a user's profile directory. With `close` it then hands back the profile that
/// was opened under these names, which may raise in turn.
void handleException(const zemtc::exception& exception, const char* userName, const char* hostName,
                     zemtc::string& errorText, bool close);

}  // namespace Corvane
