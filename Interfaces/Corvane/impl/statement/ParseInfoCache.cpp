#include "Interfaces/Corvane/impl/statement/ParseInfoCache.hpp"

#include <algorithm>
#include <functional>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

std::size_t hashOf(std::string_view text) noexcept {
    return std::hash<std::string_view>()(text);
}

}  // namespace

ParseInfoCache::ParseInfoCache(Connection& connection) noexcept
    : m_connection(connection), m_entries(connection.getAllocator()) {}

ParseInfoCache::~ParseInfoCache() {
    forgetAll();
}

void ParseInfoCache::resize(std::uint64_t cacheSize, std::uint64_t trackSize) {
    m_cacheSize = std::min<std::uint64_t>(cacheSize, MAX_CACHE_SIZE);
    m_trackSize = std::min<std::uint64_t>(trackSize, MAX_TRACK_SIZE);
    while (m_entries.size() > m_cacheSize) {
        releaseOldest();
    }
}

void ParseInfoCache::printSize() const {
    TRACE_LINE(
        m_connection, SQL_INFO,
        "STATEMENT CACHE: " << m_entries.size() << " OF " << m_cacheSize << " ENTRIES, TRACK SIZE " << m_trackSize);
}

zemtc::shared_ptr<ParseInfo> ParseInfoCache::find(std::string_view text, std::uint8_t forcedSite) {
    while (m_invalidCount != 0) {
        releaseOldest();
    }
    const std::size_t hash = hashOf(text);
    for (Entry& entry : m_entries) {
        const bool isFree = entry.parseInfo.use_count() == 1 || !entry.parseInfo->isUpdateCommand();
        if (entry.hash == hash && isFree && entry.parseInfo->getForcedSite() == forcedSite &&
            entry.parseInfo->text().bytes() == text) {
            entry.lastUse = ++m_useCount;
            return entry.parseInfo;
        }
    }
    return nullptr;
}

void ParseInfoCache::add(const zemtc::shared_ptr<ParseInfo>& parseInfo) {
    const bool isWorthIt =
        parseInfo->isUpdateCommand() || parseInfo->getFunctionCode() == ParseInfo::FunctionCode::SELECT;
    // The server tells whose portion of a table it gets by the statement id alone, so no two statements may share one.
    if (m_cacheSize == 0 || !isWorthIt || parseInfo->text().isMasked() || parseInfo->parameters()->hasTable()) {
        return;
    }
    m_entries.push_back({hashOf(parseInfo->text().bytes()), ++m_useCount, parseInfo});
    if (m_entries.size() > m_cacheSize) {
        releaseOldest();
    }
}

void ParseInfoCache::invalidateAll() noexcept {
    for (Entry& entry : m_entries) {
        entry.lastUse = 0;
    }
    m_invalidCount = m_entries.size();
}

void ParseInfoCache::forgetAll() noexcept {
    while (!m_entries.empty()) {
        releaseOldest();
    }
}

// The entry leaves the list before its statement is dropped: that request's reply may come back to the cache.
void ParseInfoCache::releaseOldest() noexcept {
    const auto oldest = std::min_element(m_entries.begin(), m_entries.end(), [](const Entry& left, const Entry& right) {
        return left.lastUse < right.lastUse;
    });
    std::swap(*oldest, m_entries.back());
    const Entry released = std::move(m_entries.back());
    m_entries.pop_back();
    m_invalidCount -= released.lastUse == 0 ? 1 : 0;
}

}  // namespace Corvane
