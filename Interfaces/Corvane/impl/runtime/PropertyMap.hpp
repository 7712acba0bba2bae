#pragma once

namespace Corvane {

/// Texts by key, as the runtime sees them: `Runtime::PropertyMap`. It is here so that a map needs no runtime.
class PropertyMap {
public:
    virtual ~PropertyMap() = default;

    /// The value, valid until its entry changes, or `defaultValue` when there is no entry.
    virtual const char* get(const char* key, const char* defaultValue) const = 0;
    /// An empty or null value removes the entry.
    virtual void put(const char* key, const char* value) = 0;
    virtual void erase(const char* key) = 0;
    virtual void clear() = 0;
};

}  // namespace Corvane
