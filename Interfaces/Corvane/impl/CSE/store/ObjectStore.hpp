// Named binary objects in one file, which may be encrypted and which several processes may share.
#pragma once

#include <cstdint>
#include <span>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "Interfaces/Corvane/impl/CSE/store/StoreStatus.hpp"
#include "zemt/memory.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// Each operation holds the file's lock and first looks for what other processes have changed. What it reports as done
/// is on the disk; when it fails or is interrupted, all other objects are as they were. Names have 1 to 80 characters,
/// and their case doesn't count.
///
/// Within a process, one thread at a time may use a file, through whichever store. Operations throw only
/// `zemtc::bad_alloc` and the exceptions of the crypto provider.
class ObjectStore {
public:
    /// Is before the first object at the beginning, and after the last at the end.
    static constexpr std::int32_t NO_INDEX = -1;

    virtual ~ObjectStore() = default;

    /// A null password is that of a plain store. With `create` a missing or empty file becomes a store; so does one
    /// whose creation was interrupted. No other file is ever overwritten.
    virtual StoreStatus Open(const char* path, const char* password, bool create) = 0;
    virtual void Close() noexcept = 0;

    /// `type` and `flags` are the caller's own.
    virtual StoreStatus AddObject(const char* name, std::span<const std::uint8_t> data, std::uint16_t type,
                                  std::uint16_t flags) = 0;
    /// The object's image stays in the file.
    virtual StoreStatus RemoveObject(const char* name) = 0;
    /// Goes by what the last operation has seen.
    virtual bool ObjectExists(const char* name) const noexcept = 0;

    // With a null `buffer` these set `length` to the object's. Else they read at most `length` bytes and set it to that
    // count; less than all of an encrypted object is an `IntegrityFailure`.
    virtual StoreStatus getObject(const char* name, void* buffer, std::uint32_t& length) = 0;
    virtual StoreStatus getObject(std::int32_t index, void* buffer, std::uint32_t& length) = 0;
    // These replace the content of `data` by the whole object.
    virtual StoreStatus getObject(const char* name, Crypto::Buffer& data) = 0;
    virtual StoreStatus getObject(std::int32_t index, Crypto::Buffer& data) = 0;

    virtual StoreStatus getObjectType(const char* name, std::uint16_t& type) = 0;
    virtual StoreStatus getObjectFlags(const char* name, std::uint16_t& flags) = 0;

    /// Moves `index` to the next object that has the type and one of the flags, where 0 stands for any. At the end, and
    /// after a failure, it becomes `NO_INDEX`.
    virtual StoreStatus FindNextObject(std::int32_t& index, std::uint16_t type, std::uint16_t flags) = 0;
    /// Copies the name and a terminator into a `buffer` of `length` bytes unless it is null, and sets `length` to the
    /// name's.
    virtual StoreStatus getObjectName(std::int32_t index, char* buffer, std::uint32_t& length) = 0;

    /// As those of `ObjectStoreFile`.
    virtual bool BuildPathToDataDir(zemtc::string& path, bool create) noexcept = 0;
    virtual const char* GetSystemErrorMessage() const noexcept = 0;
};

/// Returns a store that is not open.
zemtc::auto_ptr<ObjectStore> CreateObjectStore();

}  // namespace Corvane
