// From the buffered chunk into the application's buffer: copied once, or converted in one pass.
#include <algorithm>
#include <climits>

#include "Interfaces/Corvane/Conversion/ConversionContext.hpp"
#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorCall.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/lob/values/Failure.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOB.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::Conversion {
namespace {

namespace UC = support::UC;
using Option = Communication::Protocol::LOBOptionsTypeEnum;

/// Asked for beyond the room when a chunk has ended early, so that the next one completes a pair.
constexpr long long PAIR_SIZE = 6;

bool beginsWithLowSurrogate(LOBChunk::Bytes text) noexcept {
    return text.size() >= 2 && text[0] == 0xED && (text[1] & 0xF0) == 0xB0;
}

}  // namespace

/// One call of `transfer`.
class ReadLOB::Transfer {
public:
    // Bytes can't be taken out of a value that counts characters at just any place: they come as whole characters.
    Transfer(ReadLOB& lob, const LOBTarget& target, long long& offset, ConnectionItem& item) noexcept
        : m_lob(lob),
          m_target(target),
          m_offset(offset),
          m_item(item),
          m_isBinary(target.hostType == CORVANE_HOSTTYPE_BINARY && lob.m_chunk.countsBytes()),
          m_encoding(target.hostType == CORVANE_HOSTTYPE_BINARY ? UC::CESU8 : hostTypeInfo(target.hostType).encoding),
          m_unit(static_cast<long long>(UC::terminatorSize(m_encoding))),
          m_terminatorSize(target.terminate && target.hostType != CORVANE_HOSTTYPE_BINARY ? m_unit : 0),
          m_call(item, m_isBinary ? "ReadLOB::transferBinaryStream" : "ReadLOB::transferStream") {}

    Corvane_Retcode run() {
        m_call.trace("datalength", m_target.size);
        m_call.trace("lengthindicator", static_cast<const void*>(m_target.indicator));
        m_call.trace("offset", m_offset);
        if (!m_isBinary) {
            m_call.trace("encoding", static_cast<int>(m_encoding));
            m_call.trace("terminate", m_terminatorSize != 0);
        }
        const Corvane_Retcode result = step();
        if (result == CORVANE_OK) {
            setIndicator(m_offset);
        }
        if (result == CORVANE_OK || result == CORVANE_DATA_TRUNC) {
            terminateAt(m_offset);
        }
        if (result != CORVANE_NEED_DATA) {
            m_lob.m_idleReplies = 0;
        }
        return m_call.returns(result);
    }

private:
    Corvane_Retcode step() {
        LOBChunk& chunk = m_lob.m_chunk;
        if (m_lob.m_options.contains(Option::NULL_VALUE)) {
            return failOn(m_item, ErrorCode::LongDescriptorError);
        }
        if (m_lob.m_requestedPosition != 0 && !chunk.isEmpty()) {
            return failOn(m_item, ErrorCode::GetvalRequired);
        }
        if (m_lob.m_characterSize == 0) {
            return CORVANE_OK;
        }
        const bool isBuffered = chunk.reaches(m_lob.m_position);
        if (!isBuffered && remaining() == 0) {
            setIndicator(0);
            return CORVANE_NO_DATA_FOUND;
        }
        if (room() < m_unit) {
            setIndicator(m_unit == 4 ? CORVANE_NO_TOTAL : estimate());
            return endOfBuffer();
        }
        if (!isBuffered) {
            if (chunk.isEmpty()) {
                TRACE_LINE(m_item, METHOD_DEBUG, "NO DATA");
            }
            return request(room());
        }
        m_call.trace("m_chunkpos", chunk.position());
        m_call.trace("m_chunksize_characters", chunk.positionCount());
        m_call.trace("datastart", chunk.position());
        m_call.trace("dataend", chunk.end());
        const LOBChunk::Bytes source = chunk.bytesFrom(m_lob.m_position);
        return m_isBinary ? copy(source) : convert(source);
    }

    Corvane_Retcode copy(LOBChunk::Bytes source) {
        m_call.trace("sourcebyteoffset", m_lob.m_position - m_lob.m_chunk.position());
        m_call.trace("available_bytes", source.size());
        const std::size_t count = std::min(source.size(), static_cast<std::size_t>(room()));
        std::copy_n(source.data(), count, place(m_offset));
        advance(count, count, estimate());
        if (room() == 0) {
            return endOfBuffer();
        }
        return m_lob.m_chunk.holdsEndOf(m_lob.m_characterSize) ? CORVANE_OK : request(room());
    }

    // Read as UTF-8, each half of a pair is a character of its own, which is what ASCII and UCS-2 want.
    Corvane_Retcode convert(LOBChunk::Bytes source) {
        if (m_encoding == UC::UTF8 && m_offset == 0 && beginsWithLowSurrogate(source) &&
            !UTF8ClobOutputWithFirstSurrogateLowAllowed.load(std::memory_order_relaxed)) {
            return failToConvert(UC::source_corrupted);
        }
        std::size_t written = 0;
        std::size_t consumed = 0;
        const UC::conversion_result result = UC::convertString(
            m_encoding, place(m_offset), static_cast<std::size_t>(room()), &written, /*terminate=*/false,
            m_encoding == UC::Ascii || m_unit == 2 ? UC::UTF8 : UC::CESU8, source.data(), source.size(), &consumed);
        m_call.trace("byteswritten", written);
        m_call.trace("bytesparsed", consumed);
        if (result == UC::source_corrupted) {
            return failToConvert(result);
        }
        if (m_target.hostType == CORVANE_HOSTTYPE_ASCII_7BIT && !isSevenBit(source.data(), consumed)) {
            terminateAt(m_offset + static_cast<long long>(written));
            return failOn(m_item, ErrorCode::NotAscii, m_lob.getColumn());
        }

        const LOBChunk& chunk = m_lob.m_chunk;
        const bool isWholeClob = m_encoding == UC::Ascii && m_lob.m_lobType == TypeCode::CLOB &&
                                 m_lob.m_position == 1 && chunk.positionCount() == m_lob.m_characterSize;
        const long long length = isWholeClob ? static_cast<long long>(written) : estimate();
        m_call.trace("required_datalength", length);
        m_call.trace("m_charactersize", m_lob.m_characterSize);
        m_call.trace("dataend", chunk.end());
        advance(consumed, written, length);

        const bool isFull = result == UC::target_exhausted || room() < m_unit;
        if (isFull && (remaining() != 0 || consumed != source.size())) {
            return endOfBuffer();
        }
        const bool holdsEnd = chunk.holdsEndOf(m_lob.m_characterSize);
        if ((holdsEnd || m_lob.m_options.contains(Option::LAST_DATA)) &&
            (consumed != source.size() || chunk.hasUncountedBytes())) {
            return failToConvert(UC::source_exhausted);
        }
        TRACE_LINE(m_item, METHOD_DEBUG, (holdsEnd ? "need *not* to get more data" : "need to get more data"));
        return holdsEnd ? CORVANE_OK : request(std::min(room(), LLONG_MAX - PAIR_SIZE) + PAIR_SIZE);
    }

    /// The first step of a read that delivers anything says how long the rest of the value is.
    void advance(std::size_t consumed, std::size_t written, long long length) noexcept {
        if (m_target.indicator != nullptr && *m_target.indicator == 0) {
            setIndicator(length);
        }
        const std::int64_t positions = m_lob.m_chunk.consume(consumed);
        m_lob.m_position += std::min(positions, INT64_MAX - m_lob.m_position);
        m_lob.m_bytesBefore += m_lob.m_bytesBefore != UNKNOWN ? static_cast<std::int64_t>(consumed) : 0;
        m_offset += static_cast<long long>(written);
        if (written != 0) {
            m_lob.m_idleReplies = 0;
        }
    }

    Corvane_Retcode endOfBuffer() const noexcept { return remaining() == 0 ? CORVANE_OK : CORVANE_DATA_TRUNC; }

    Corvane_Retcode request(long long bytes) {
        return m_lob.requestLOBChunk(static_cast<std::uint64_t>(m_unit == 2 ? bytes / 2 : bytes), m_item);
    }

    /// The positions from the current one to the declared end.
    std::int64_t remaining() const noexcept {
        return m_lob.m_position > m_lob.m_characterSize ? 0 : m_lob.m_characterSize - m_lob.m_position + 1;
    }
    /// What they take in the buffer, as far as that can be told.
    long long estimate() const noexcept {
        if (!m_isBinary && m_target.hostType == CORVANE_HOSTTYPE_BINARY) {
            // Pieces end with whole characters, so only the difference of two numbers tells how long one is.
            const bool isKnown = m_lob.m_bytesBefore != UNKNOWN && m_lob.m_bytesBefore < m_lob.m_byteSize;
            return isKnown ? m_lob.m_byteSize - m_lob.m_bytesBefore : static_cast<long long>(CORVANE_NO_TOTAL);
        }
        if (!m_isBinary && (m_encoding == UC::UTF8 || m_encoding == UC::CESU8)) {
            return CORVANE_NO_TOTAL;
        }
        return std::min<long long>(remaining(), LLONG_MAX / m_unit) * m_unit;
    }

    long long room() const noexcept { return m_target.size - m_terminatorSize - m_offset; }
    unsigned char* place(long long offset) const noexcept {
        return static_cast<unsigned char*>(m_target.buffer) + offset;
    }
    void terminateAt(long long offset) const noexcept {
        if (m_terminatorSize != 0 && m_target.size - offset >= m_terminatorSize) {
            UC::terminateString(m_encoding, place(offset));
        }
    }
    void setIndicator(long long value) const noexcept {
        if (m_target.indicator != nullptr) {
            *m_target.indicator = value;
        }
    }

    Corvane_Retcode failToConvert(UC::conversion_result result) const {
        return failOn(m_item, ErrorCode::CharacterParameterConversionFailed, m_lob.getColumn(),
                      static_cast<int>(result));
    }

    ReadLOB& m_lob;
    const LOBTarget& m_target;
    long long& m_offset;
    ConnectionItem& m_item;
    const bool m_isBinary;
    const UC::char_encoding m_encoding;
    const long long m_unit;            ///< The bytes of the encoding's smallest character.
    const long long m_terminatorSize;  ///< 0 when none is wanted.
    const TranslatorCall m_call;
};

Corvane_Retcode ReadLOB::transfer(const LOBTarget& target, long long& offset, ConnectionItem& item) {
    return Transfer(*this, target, offset, item).run();
}

}  // namespace Corvane::Conversion
