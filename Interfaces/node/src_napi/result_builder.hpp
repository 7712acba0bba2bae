// The form in which the whole result of a query travels to the JavaScript wrapper: one buffer, little-endian, unpadded.
//
//     offset  size
//          0     8   bytes in all
//          8     4   rows R
//         12     4   columns C
//         16         items: C column names, C table names (or NULL), R x C values row by row
//
// An item is one byte of `InternalRSTypes` and the payload that is listed there.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>

#include "Interfaces/node/src_napi/error_info.hpp"
#include "Interfaces/node/src_napi/result_buffer_manager.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Writes one packed result. One thread at a time may use it.
///
/// When the buffer can't grow, the append functions record why and throw `std::bad_alloc`. An error is final.
class InternalResultSetBuilder {
public:
    enum class InternalRSTypes : std::uint8_t {
        Null = 1,         ///< No payload.
        Boolean = 2,      ///< One byte, 0 or 1.
        Int32 = 3,        ///< Four bytes.
        Double = 4,       ///< Eight bytes.
        String = 5,       ///< A length of four bytes and as many bytes of UTF-8.
        Binary = 6,       ///< A length of four bytes and as many bytes.
        ArrayHeader = 7,  ///< A count of four bytes; as many following items are one value.
    };

    InternalResultSetBuilder() = default;
    InternalResultSetBuilder(const InternalResultSetBuilder&) = delete;
    InternalResultSetBuilder& operator=(const InternalResultSetBuilder&) = delete;
    ~InternalResultSetBuilder() { returnBuffer(); }

    /// In bytes, before the first item. 0 keeps the limit; a negative one stands for the size of a new buffer.
    void setMemoryLimit(std::int32_t limit);

    void appendColumnName(const char* text, std::size_t length);
    /// A null text says that the column belongs to no table's object.
    void appendColumnTableName(const char* text, std::size_t length);

    void appendNullValue() {
        put(InternalRSTypes::Null);
        countValue();
    }
    void appendBooleanValue(bool value) { appendNumber(InternalRSTypes::Boolean, static_cast<std::uint8_t>(value)); }
    void appendInt32Value(std::int32_t value) { appendNumber(InternalRSTypes::Int32, value); }
    void appendDoubleValue(double value) { appendNumber(InternalRSTypes::Double, value); }
    void appendStringOrBinaryValue(InternalRSTypes tag, const char* bytes, std::size_t length) {
        putSized(tag, bytes, length);
        countValue();
    }
    /// Arrays don't nest.
    void appendArrayHeader(std::int32_t count);

    void endRow() { ++m_rowCount; }
    std::int32_t columnCount() const { return m_columnCount; }

    /// After the last item, on the thread that wrote it: frees the unused end of a small buffer that no cache takes.
    /// Small results would else wait for the JavaScript thread in blocks so large that freeing each one shrinks the
    /// writer's heap, and the next makes it grow again.
    void trim();

    /// The finished buffer, which stays the builder's; null after an error, in the middle of a row or without items.
    const char* getBinaryResultSet(std::size_t& size);

    /// Also where the writer of the items records a failure of its own.
    ErrorInfo& error() { return m_error; }
    void fillError(ErrorInfo& error) const { error = m_error; }

    /// Gives the buffer back to the manager before the builder's end; the builder is then used up.
    void freeBuffer();

private:
    static_assert(std::endian::native == std::endian::little, "numbers are written as they are in memory");

    void put(const void* piece, std::size_t size) {
        if (size > m_usableSize - m_writePos) [[unlikely]] {
            growBuffer(size);
        }
        const std::size_t position = m_writePos;
        m_writePos = position + size;
        std::memcpy(m_buffer.bytes.get() + position, piece, size);
    }

    template <class Number>
    void put(Number number) {
        put(&number, sizeof number);
    }

    /// A length that doesn't fit its field is beyond every memory limit.
    void putSized(InternalRSTypes tag, const char* bytes, std::size_t length) {
        put(tag);
        put(static_cast<std::int32_t>(length));
        if (length > 0) {
            put(bytes, length);
        }
    }

    template <class Number>
    void appendNumber(InternalRSTypes tag, Number number) {
        put(tag);
        put(number);
        countValue();
    }

    void countValue() {
        if (m_arrayRemaining == 0 || --m_arrayRemaining == 0) {
            ++m_valueCount;
        }
    }

    void countName();
    void growBuffer(std::size_t extra);
    void takeInitialBuffer();
    void returnBuffer();
    [[noreturn]] void throwOOMOrSizeLimit();

    ResultBuffer m_buffer;
    std::size_t m_memoryLimit = std::numeric_limits<std::int32_t>::max();
    std::size_t m_writePos = 0;    ///< Offset of the next item; 0 without a buffer.
    std::size_t m_usableSize = 0;  ///< The buffer's capacity within the limit; never below `m_writePos`.
    std::int32_t m_columnCount = 0;
    std::int32_t m_rowCount = 0;
    std::int32_t m_valueCount = 0;
    std::int32_t m_arrayRemaining = 0;
    ErrorInfo m_error;
};

}  // namespace orvik_talvo_client_2_28_20
