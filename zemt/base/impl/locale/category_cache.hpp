// Process-wide caches that share one C-level locale object among all facets of the same name. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "zemt/base/impl/locale/c_locale.hpp"
#include "zemt/hashtable.hpp"
#include "zemt/memory.hpp"
#include "zemt/string.hpp"

namespace zemtc::impl {

/// The objects of one category that are in use, by name.
struct category_cache {
    struct entry {
        void* object;
        std::uint64_t uses;
    };

    struct name_hash {
        std::size_t operator()(const basic_string<char>& name) const noexcept {
            std::size_t hash = 0;
            for (const unsigned char c : name) {
                hash = 5 * hash + c;
            }
            return hash;
        }
    };

    using map_type = hash_map<basic_string<char>, entry, name_hash>;

    auto_ptr<map_type> map;             ///< null while there is no entry
    std::atomic<std::int64_t> lock{0};  ///< spin lock over the map and the creation of objects: 0 free, -1 held
};

category_cache& ctypeHash() noexcept;
category_cache& codecvtHash() noexcept;
category_cache& numericHash() noexcept;

// Take one use of the object for `name`, which is created if it is not in use yet. `name` is replaced by the name
// used: its part for the category (kept in `buffer`, of `ZemtLocale_name_size` characters), or the environment's
// default when it is empty. On failure the result is null and `*error` a `ZemtLocale_error`, or 0 for a composite name
// that lacks the category.
ZemtLocale_ctype* acquireCtype(const char*& name, char* buffer, ZemtLocale_name_hint* hint, int* error);
ZemtLocale_codecvt* acquireCodecvt(const char*& name, char* buffer, ZemtLocale_name_hint* hint, int* error);
ZemtLocale_numeric* acquireNumeric(const char*& name, char* buffer, ZemtLocale_name_hint* hint, int* error);

// Give one use back; the last one destroys the object. Null does nothing.
void releaseCtype(ZemtLocale_ctype* object) noexcept;
void releaseCodecvt(ZemtLocale_codecvt* object) noexcept;
void releaseNumeric(ZemtLocale_numeric* object) noexcept;

/// A place in the library's sources, as error reports name it.
struct source_position {
    const char* file;
    int line;
};

/// Raises the error of `locale::throwOnCreationFailure`.
[[noreturn]] void throwCreationFailure(source_position where, int error, const char* name, const char* facetName);

/// Owns one use of a cached object.
template <class Object, Object* (*Acquire)(const char*&, char*, ZemtLocale_name_hint*, int*),
          void (*Release)(Object*) noexcept>
class category_use {
public:
    /// Takes over a use that has been acquired, or null.
    explicit category_use(Object* object) noexcept : object_(object) {}

    /// Acquires a use, or raises the creation error for `facetName`.
    category_use(const char*& name, char* buffer, ZemtLocale_name_hint* hint, const char* facetName,
                 source_position where) {
        int error = 0;
        object_ = Acquire(name, buffer, hint, &error);
        if (object_ == nullptr) {
            throwCreationFailure(where, error, name, facetName);
        }
    }

    category_use(category_use&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~category_use() { Release(object_); }

    Object* get() const noexcept { return object_; }

private:
    Object* object_;
};

using ctype_use = category_use<ZemtLocale_ctype, acquireCtype, releaseCtype>;
using codecvt_use = category_use<ZemtLocale_codecvt, acquireCodecvt, releaseCodecvt>;
using numeric_use = category_use<ZemtLocale_numeric, acquireNumeric, releaseNumeric>;

}  // namespace zemtc::impl
