#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "zemt/shared_ptr.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

class Connection;
class ParseInfo;

/// A connection's prepared statements by their text, so that preparing one again sends nothing. Used under the
/// connection's lock. Letting go of an entry may drop its statement on the server.
class ParseInfoCache {
public:
    static constexpr std::size_t MAX_CACHE_SIZE = 1000;
    static constexpr std::size_t MAX_TRACK_SIZE = 500;

    /// Of size 0: it keeps nothing.
    explicit ParseInfoCache(Connection& connection) noexcept;
    ParseInfoCache(const ParseInfoCache&) = delete;
    ParseInfoCache& operator=(const ParseInfoCache&) = delete;
    ~ParseInfoCache();

    /// Sizes are cut to their maximum. The track size is only shown by `printSize`.
    void resize(std::uint64_t cacheSize, std::uint64_t trackSize);
    /// Writes both sizes to the trace.
    void printSize() const;

    /// Returns an empty pointer when there is no valid entry, or only one for a write that another statement holds: the
    /// server tells whose internal table it gets by the statement's id alone. Lets go of the entries that are no longer
    /// valid.
    zemtc::shared_ptr<ParseInfo> find(std::string_view text, std::uint8_t forcedSite);
    /// Keeps a statement that was just prepared, if it is of a kind that is worth it, takes no table and its text is
    /// no secret, in place of the one used longest ago. Throws `zemtc::bad_alloc`.
    void add(const zemtc::shared_ptr<ParseInfo>& parseInfo);

    /// Makes sure that no entry is found again. It sends nothing, so that reply processing may call it.
    void invalidateAll() noexcept;
    /// Lets go of all entries.
    void forgetAll() noexcept;

private:
    struct Entry {
        std::size_t hash;
        std::uint64_t lastUse;  ///< 0 for an entry that is no longer valid.
        zemtc::shared_ptr<ParseInfo> parseInfo;
    };

    void releaseOldest() noexcept;

    Connection& m_connection;
    zemtc::vector<Entry> m_entries;  ///< In no order.
    std::size_t m_cacheSize = 0;
    std::size_t m_trackSize = 0;
    std::uint64_t m_useCount = 0;
    std::size_t m_invalidCount = 0;
};

}  // namespace Corvane
