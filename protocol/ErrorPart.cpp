#include "protocol/ErrorPart.hpp"

#include <algorithm>

namespace Communication::Protocol {
namespace {

enum EntryOffset : std::uint32_t { CODE = 0, POSITION = 4, TEXT_LENGTH = 8, LEVEL = 12, SQLSTATE = 13, TEXT = 18 };
static_assert(SQLSTATE + ErrorPart::SQLSTATE_SIZE == TEXT && TEXT == ErrorPart::ENTRY_HEADER_SIZE);

}  // namespace

ErrorPart::ConstIterator::ConstIterator(const ErrorPart* part, bool atStart) noexcept
    : m_part(part), m_entriesLeft(part != nullptr && atStart ? std::max(part->getArgumentCount(), 0) : 0) {
    endWithoutHeader();
}

ErrorPart::Entry ErrorPart::ConstIterator::operator*() const noexcept {
    const auto* const entry = reinterpret_cast<const char*>(m_part->getReadData(m_cursor));
    const auto textLength = static_cast<std::uint32_t>(m_part->getInt4(m_cursor + TEXT_LENGTH));
    const auto bytesLeft = static_cast<std::uint32_t>(m_part->getBufferLength() - m_cursor - TEXT);
    return {
        .code = m_part->getInt4(m_cursor + CODE),
        .position = m_part->getInt4(m_cursor + POSITION),
        .level = static_cast<ErrorLevelEnum>(m_part->getInt1(m_cursor + LEVEL)),
        .sqlState = {entry + SQLSTATE, SQLSTATE_SIZE},
        .text = {entry + TEXT, std::min(textLength, bytesLeft)},
    };
}

ErrorPart::ConstIterator& ErrorPart::ConstIterator::operator++() noexcept {
    if (m_entriesLeft > 0) {
        m_cursor += static_cast<std::int64_t>(getErrorSize(m_part->getInt4(m_cursor + TEXT_LENGTH)));
        --m_entriesLeft;
        endWithoutHeader();
    }
    return *this;
}

void ErrorPart::ConstIterator::endWithoutHeader() noexcept {
    if (m_entriesLeft > 0 && !m_part->holds(m_cursor, ENTRY_HEADER_SIZE)) {
        m_entriesLeft = 0;
    }
}

PI_Retcode ErrorPart::addError(std::int32_t code, std::uint32_t position, std::uint32_t textLength,
                               ErrorLevelEnum level, const char* sqlState, const void* text) noexcept {
    const std::uint64_t size = getErrorSize(textLength);
    if (!hasRoom(size)) {
        return PI_BUFFER_FULL;
    }
    unsigned char* const entry = addArgument(static_cast<std::uint32_t>(size));
    storeLittleEndian(entry + CODE, code);
    storeLittleEndian(entry + POSITION, position);
    storeLittleEndian(entry + TEXT_LENGTH, textLength);
    storeLittleEndian(entry + LEVEL, level);
    copyBytes(entry + SQLSTATE, sqlState, SQLSTATE_SIZE);
    copyBytes(entry + TEXT, text, textLength);
    std::memset(entry + TEXT + textLength, 0, size - TEXT - textLength);  // as the part's own padding: no old bytes
    return PI_OK;
}

}  // namespace Communication::Protocol
