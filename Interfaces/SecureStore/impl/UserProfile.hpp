#pragma once

#include "zemt/string_fwd.hpp"

namespace SecureStore {

/// Finds the directory in which a user's secure store lives. Any thread may call these functions; they throw
/// `zemtc::exception` with the codes of ErrorCodes.hpp. A null name is an empty one.
class UserProfile {
public:
    /// `ZQB_USE_STORE_PATH`, which must exist. Without it "<home>/.zqb/<name>", where the name is the first there is of
    /// `ZQB_USE_IDENT`, `hostName` and the machine's node name; `create` makes these two directories when they are
    /// missing. A host name that would lead out of ".zqb" counts as a directory that does not exist.
    ///
    /// On Windows it is "<ALLUSERSPROFILE>\.zqb\<name>\<the user's SID>", without a host name. The last directory is
    /// closed to other users, and refused when another user owns it.
    ///
    /// `ZQB_USE_IDENT` counts only when it is honoured and made of letters, digits and "_-."; then it must not be set
    /// together with `ZQB_USE_STORE_PATH`, even when it is suppressed as a name.
    static void getUserProfilePath(zemtc::string& path, const char* hostName, bool honourUseIdent,
                                   bool suppressIdentComponent, bool create);

    /// The directory of client-side encryption's key store: the same without a host name and `ZQB_USE_IDENT`.
    static void getZqbKeystoreProfilePath(zemtc::string& path, bool create);

    /// Throws unless `path` is a directory, which `create` makes with mode 0700 when it is missing.
    static void checkDirectory(const zemtc::string& path, bool create);

    /// Open another user's store, hand it back, and change a file's owner. On Windows that takes an administrator. On
    /// Linux it takes sudo: they always throw ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION.
    static void openUserProfilePath(zemtc::string& path, const char* userName, const char* hostName,
                                    bool honourUseIdent);
    static void closeUserProfilePath(const char* userName, const char* hostName, bool honourUseIdent);
    static void setOwner(const char* path, const char* userName);
};

}  // namespace SecureStore
