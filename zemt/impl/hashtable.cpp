#include "zemt/hashtable.hpp"

#include <algorithm>
#include <array>

namespace zemtc {

namespace {

constexpr std::array<std::size_t, 28> hash_sizes = {
    53,       97,        193,       389,       769,       1543,       3079,       6151,       12289,    24593,
    49157,    98317,     196613,    393241,    786433,    1572869,    3145739,    6291469,    12582917, 25165843,
    50331653, 100663319, 201326611, 402653189, 805306457, 1610612741, 3221225473, 4294967291,
};

}  // namespace

std::size_t next_hash_size(std::size_t count) noexcept {
    return *std::lower_bound(hash_sizes.begin(), hash_sizes.end() - 1, count);
}

std::size_t lower_hash_size(std::size_t count) noexcept {
    return *(std::lower_bound(hash_sizes.begin() + 1, hash_sizes.end(), count) - 1);
}

}  // namespace zemtc
