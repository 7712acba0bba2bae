// The description of one physical connection: where the server is, and every connect property as a named argument.
//
//     znvq:remote://db1:30015/ENCRYPT=TRUE&DATABASENAME=H00
//     ^    ^        ^         ^ arguments
//     |    channel  host part
//     protocol
//
// The text has no escapes. An argument that it can't carry is given to `setArgument` instead.
#pragma once

#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "zemt/map.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// Argument names ignore the case of A to Z; a null name is the empty one. Values may be passwords, so their memory is
/// wiped. Reading allocates nothing and may be done by several threads at once.
class ConnectionURI {
public:
    static constexpr const char* ZNVQ_SCHEME = "znvq";

    explicit ConnectionURI(zemtc::allocator& allocator);
    /// As by `parse`.
    ConnectionURI(const char* text, zemtc::allocator& allocator);
    ConnectionURI(const ConnectionURI& other, zemtc::allocator& allocator);
    ConnectionURI(const ConnectionURI&) = delete;
    ConnectionURI& operator=(const ConnectionURI&) = delete;

    /// Fills an empty URI. Of two arguments with one name the later counts. A malformed text raises as `throwInvalid`.
    void parse(const char* text);

    /// Adds or replaces one argument. Name and value (UTF-8) may hold any character.
    void setArgument(const char* name, const char* value);

    /// Raises ERR_CORVANE_INVALID_COMMUNICATIONURI. The message shows `text` only up to its first "=".
    [[noreturn]] void throwInvalid(const char* text) const;

    /// What `parse` was given, passwords included: not for traces and messages.
    const char* getFullText() const noexcept { return m_fullText.buffer(); }
    const zemtc::string& getProtocol() const noexcept { return m_protocol; }
    const zemtc::string& getChannel() const noexcept { return m_channel; }
    /// Verbatim, with brackets and port.
    const zemtc::string& getHostPart() const noexcept { return m_hostPart; }

    /// Null when the argument is absent. Valid until the URI changes.
    const char* getArgument(const char* name) const noexcept;

    /// True for "1", "TRUE", "YES" and "ON" in any case, false for every other text.
    bool getBooleanArgument(const char* name, bool defaultValue) const noexcept;

    /// Whether the argument is there and is "0", "FALSE", "NO" or "OFF" in any case.
    bool getExplicitlyFalseBooleanArgument(const char* name) const noexcept;

    /// As `numberIn`.
    std::uint32_t getUIntArgument(const char* name, std::uint32_t defaultValue) const noexcept;

    /// The decimal number at the start of `text`, at most 2^32 - 1. Without one, for a negative one and for null, the
    /// default.
    static std::uint32_t numberIn(const char* text, std::uint32_t defaultValue) noexcept;

private:
    /// Orders names as their upper-case forms, so that a name needn't be copied to be found.
    struct NameOrder {
        bool operator()(const zemtc::string& left, const zemtc::string& right) const noexcept;
    };

    void parseArguments(std::string_view list);
    void storeArgument(std::string_view name, std::string_view value);

    EncodedString m_fullText;
    zemtc::string m_protocol;
    zemtc::string m_channel;
    zemtc::string m_hostPart;
    zemtc::map<zemtc::string, EncodedString, NameOrder> m_arguments;  ///< Upper-case names, the bytes of the values.
};

}  // namespace Corvane
