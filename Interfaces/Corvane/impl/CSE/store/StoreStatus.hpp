#pragma once

#include <cstdint>

namespace Corvane {

/// How an operation of the object store (from 1000) or of the key store (from 2000) has ended.
enum class StoreStatus : std::int32_t {
    Ok = 0,

    InvalidArgument = 1000,
    BufferTooSmall = 1001,
    NotOpen = 1002,
    ObjectNotFound = 1003,
    ObjectExists = 1004,
    ReadFailed = 1005,
    WriteFailed = 1006,
    OpenFailed = 1007,  ///< Or the file could not be locked.
    InvalidStore = 1008,
    WrongPassword = 1009,
    PasswordRequired = 1010,
    NotEncrypted = 1011,
    NoCryptoProvider = 1012,
    NotAnObject = 1013,
    IntegrityFailure = 1014,
    UnsupportedVersion = 1015,
    OutOfMemory = 1016,  ///< Or no index entry could be had.
    AlreadyOpen = 1017,
    WeakPassword = 1018,
    NotOwned = 1019,

    InvalidKeyArgument = 2000,
    FieldTooLong = 2001,
    KeyStoreNotOpen = 2002,
    KeyNotFound = 2003,
    KeyExists = 2004,
    MalformedRecord = 2005,
    IncompleteRecord = 2006,
    KeyStoreOpenFailed = 2007,
    KeyStoreAlreadyOpen = 2008,
    PasswordRequiredToCreate = 2009,
};

constexpr bool failed(StoreStatus status) noexcept {
    return status != StoreStatus::Ok;
}

}  // namespace Corvane
