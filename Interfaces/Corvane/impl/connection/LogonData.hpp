#pragma once

#include <cstdint>

#include "Authentication/Shared/Manager/MethodType.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/transport/SessionCookie.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// What a logon must know beside the name and the password. A cancel connection takes it over from its source.
struct LogonMarks {
    SessionCookie sessionCookie;
    /// The application gave no name. `LogonData::userName` is then the server's word, and good only with the cookie.
    bool userNameNotGiven = false;
    /// The user was switched, so the credentials are no longer those of the property "key".
    bool userSwitchedBySQL = false;
    /// The application switched the user by a statement of its own: all credentials but the cookie are the former
    /// user's.
    bool hasOnlyCookie = false;

    bool isWithoutCredential() const noexcept { return hasOnlyCookie && !sessionCookie.isPresent; }
};

/// Where a connection logs on and as whom. It serves every session of the connection, and outlasts a reconnect.
struct LogonData : LogonMarks {
    using Encoding = Corvane_StringEncodingType::Encoding;
    using RedirectionType = Communication::Protocol::RedirectionTypeEnum;

    explicit LogonData(zemtc::allocator& allocator) noexcept
        : serverNode(allocator),
          authenticationServerNode(allocator),
          databaseName(allocator),
          userName(Encoding::UTF8, allocator),
          password(Encoding::UTF8, allocator, true),
          firstHost(allocator),
          redirectHost(allocator) {}

    /// Forgets everything, and wipes password and cookie.
    void clear() noexcept {
        for (EncodedString* text : {&serverNode, &authenticationServerNode, &databaseName}) {
            text->clear(Encoding::Ascii);
        }
        userName.clear(Encoding::UTF8);
        password.clear(Encoding::UTF8);
        marks() = {};
        methodType = Authentication::MethodType::None;
        firstHost.clear();
        firstPort = 0;
        forgetRedirect();
    }

    /// The next server is asked for a redirect again.
    void forgetRedirect() noexcept {
        redirectionType = RedirectionType::NONE;
        redirectHost.clear();
        redirectPort = 0;
    }

    LogonMarks& marks() noexcept { return *this; }
    const LogonMarks& marks() const noexcept { return *this; }

    EncodedString serverNode;                ///< The list of "host:port" to try.
    EncodedString authenticationServerNode;  ///< The same as the application or its user key has named it.
    EncodedString databaseName;
    EncodedString userName;  ///< In the application's encoding, like the password.
    EncodedString password;  ///< Or a token, when no name was given.
    /// Of the first logon, or of the last switch.
    Authentication::MethodType methodType = Authentication::MethodType::None;

    zemtc::string firstHost;  ///< The first server that was reached.
    std::uint16_t firstPort = 0;

    RedirectionType redirectionType = RedirectionType::NONE;
    zemtc::string redirectHost;
    std::uint16_t redirectPort = 0;
};

}  // namespace Corvane
