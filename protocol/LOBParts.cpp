#include "protocol/LOBParts.hpp"

namespace Communication::Protocol {
namespace {

constexpr std::size_t READ_OFFSET_AT = 8;
constexpr std::size_t READ_LENGTH_AT = 16;

}  // namespace

PI_Retcode ReadLOBRequestPart::addLOBRequest(const Identifier& locator, std::int64_t offset,
                                             std::uint32_t length) noexcept {
    Entry entry = {};
    std::memcpy(entry, locator, sizeof locator);
    storeLittleEndian(entry + READ_OFFSET_AT, offset);
    storeLittleEndian(entry + READ_LENGTH_AT, length);
    return isValid() ? AddArgument(entry, sizeof entry) : PI_NOT_OK;
}

PI_Retcode ReadLOBRequestPart::getLocatorID(Identifier& locator) const noexcept {
    Entry entry = {};
    const PI_Retcode result = getEntry(entry);
    std::memcpy(locator, entry, sizeof locator);
    return result;
}

PI_Retcode ReadLOBRequestPart::getReadOffset(std::int64_t& offset) const noexcept {
    Entry entry = {};
    const PI_Retcode result = getEntry(entry);
    offset = loadLittleEndian<std::int64_t>(entry + READ_OFFSET_AT);
    return result;
}

PI_Retcode ReadLOBRequestPart::getChunkReadLength(std::uint32_t& length) const noexcept {
    Entry entry = {};
    const PI_Retcode result = getEntry(entry);
    length = loadLittleEndian<std::uint32_t>(entry + READ_LENGTH_AT);
    return result;
}

PI_Retcode WriteLOBRequestPart::addLOBChunk(const Identifier& locator, LOBOptions options,
                                            std::uint32_t length) noexcept {
    unsigned char* const header = addHeader(locator, options, length);
    if (header == nullptr) {
        return PI_BUFFER_FULL;
    }
    storeLittleEndian(header + OFFSET_AT, APPEND);
    return PI_OK;
}

PI_Retcode FindLOBRequestPart::addRequest(const Identifier& locator, std::int64_t offset,
                                          std::span<const unsigned char> pattern) noexcept {
    if (pattern.size() > MAX_PATTERN_LENGTH) {
        return PI_NOT_OK;
    }
    unsigned char request[REQUEST_SIZE] = {};
    std::memcpy(request, locator, sizeof locator);
    storeLittleEndian(request + OFFSET_AT, offset);
    storeLittleEndian(request + LENGTH_AT, static_cast<std::uint32_t>(pattern.size()));
    copyBytes(request + PATTERN_AT, pattern.data(), pattern.size());
    return AddData(request, sizeof request);
}

PI_Retcode FindLOBReplyPart::addOffset(std::int64_t offset) noexcept {
    Entry entry;
    storeLittleEndian(entry, offset);
    return addEntry(entry);
}

}  // namespace Communication::Protocol
