#include "zemt/base/impl/locale/category_cache.hpp"

#include <algorithm>

#include "zemt/base/impl/locale/locale_impl.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace zemtc::impl {
namespace {

/// The functions of the C-level layer that serve one cache.
template <class Object>
struct Category {
    category_cache& (*cache)();
    const char* (*extractName)(const char* name, char* buffer, ZemtLocale_name_hint* hint, int* error);
    const char* (*defaultName)(char* buffer);
    Object* (*create)(const char* name, ZemtLocale_name_hint* hint, int* error);
    void (*destroy)(Object* object);
};

constexpr Category<ZemtLocale_ctype> ctype_category{ctypeHash, ZemtLocale_extract_ctype_name, ZemtLocale_ctype_default,
                                                    ZemtLocale_ctype_create, ZemtLocale_ctype_destroy};
constexpr Category<ZemtLocale_codecvt> codecvt_category{codecvtHash, ZemtLocale_extract_ctype_name,
                                                        ZemtLocale_ctype_default, ZemtLocale_codecvt_create,
                                                        ZemtLocale_codecvt_destroy};
constexpr Category<ZemtLocale_numeric> numeric_category{numericHash, ZemtLocale_extract_numeric_name,
                                                        ZemtLocale_numeric_default, ZemtLocale_numeric_create,
                                                        ZemtLocale_numeric_destroy};

/// Holds a cache's lock, and frees a map that is left without entries, however the scope ends.
class CacheScope : non_copyable {
public:
    explicit CacheScope(category_cache& cache) noexcept : cache_(cache) {
        constexpr unsigned attemptsBetweenYields = 1024;
        for (unsigned failures = 0; !tryLock(); ++failures) {
            if (failures % attemptsBetweenYields == 0) {
                SpinLockScope::yield_task();
            }
        }
    }

    ~CacheScope() {
        if (cache_.map && cache_.map->empty()) {
            cache_.map.reset();
        }
        cache_.lock.fetch_add(1, std::memory_order_release);
    }

private:
    bool tryLock() noexcept {
        std::int64_t unlocked = 0;
        return cache_.lock.compare_exchange_strong(unlocked, -1, std::memory_order_acquire);
    }

    category_cache& cache_;
};

template <class Object>
Object* acquireCategory(const Category<Object>& category, const char*& name, char* buffer, ZemtLocale_name_hint* hint,
                        int* error) {
    *error = 0;
    const char* used = *name != '\0' ? category.extractName(name, buffer, hint, error) : category.defaultName(buffer);
    if (used == nullptr) {
        return nullptr;
    }
    name = used;
    allocator& memory = Locale::locale_allocator();
    const basic_string<char> key(name, memory);

    category_cache& cache = category.cache();
    const CacheScope scope(cache);
    if (!cache.map) {
        cache.map = make_auto<category_cache::map_type>(memory, memory);
    }
    // The entry comes first, so that no object exists yet when its allocation fails.
    const auto [position, isNew] = cache.map->insert({key, category_cache::entry{nullptr, 0}});
    category_cache::entry& entry = position->second;
    if (isNew) {
        entry.object = category.create(name, hint, error);
        if (entry.object == nullptr) {
            cache.map->erase(position);
            return nullptr;
        }
    }
    ++entry.uses;
    return static_cast<Object*>(entry.object);
}

template <class Object>
void releaseCategory(const Category<Object>& category, Object* object) noexcept {
    if (object == nullptr) {
        return;
    }
    category_cache& cache = category.cache();
    const CacheScope scope(cache);
    if (!cache.map) {
        return;
    }
    // Not by the object's own name, which need not be its key.
    const auto position = std::find_if(cache.map->begin(), cache.map->end(),
                                       [object](const auto& item) { return item.second.object == object; });
    if (position != cache.map->end() && --position->second.uses == 0) {
        category.destroy(object);
        cache.map->erase(position);
    }
}

template <class Object>
category_cache& cacheOf() noexcept {
    static never_destroyed<category_cache> cache;
    return cache.value;
}

}  // namespace

category_cache& ctypeHash() noexcept {
    return cacheOf<ZemtLocale_ctype>();
}

category_cache& codecvtHash() noexcept {
    return cacheOf<ZemtLocale_codecvt>();
}

category_cache& numericHash() noexcept {
    return cacheOf<ZemtLocale_numeric>();
}

ZemtLocale_ctype* acquireCtype(const char*& name, char* buffer, ZemtLocale_name_hint* hint, int* error) {
    return acquireCategory(ctype_category, name, buffer, hint, error);
}

ZemtLocale_codecvt* acquireCodecvt(const char*& name, char* buffer, ZemtLocale_name_hint* hint, int* error) {
    return acquireCategory(codecvt_category, name, buffer, hint, error);
}

ZemtLocale_numeric* acquireNumeric(const char*& name, char* buffer, ZemtLocale_name_hint* hint, int* error) {
    return acquireCategory(numeric_category, name, buffer, hint, error);
}

void releaseCtype(ZemtLocale_ctype* object) noexcept {
    releaseCategory(ctype_category, object);
}

void releaseCodecvt(ZemtLocale_codecvt* object) noexcept {
    releaseCategory(codecvt_category, object);
}

void releaseNumeric(ZemtLocale_numeric* object) noexcept {
    releaseCategory(numeric_category, object);
}

}  // namespace zemtc::impl
