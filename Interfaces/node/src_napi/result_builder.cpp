#include "Interfaces/node/src_napi/result_builder.hpp"

#include <algorithm>
#include <new>
#include <utility>

namespace orvik_talvo_client_2_28_20 {
namespace {

struct Header {
    std::uint64_t size;
    std::int32_t rowCount;
    std::int32_t columnCount;
};
static_assert(sizeof(Header) == 16);

constexpr std::size_t kGrowthStep = 262144;

}  // namespace

void InternalResultSetBuilder::setMemoryLimit(std::int32_t limit) {
    if (limit != 0) {
        m_memoryLimit = limit > 0 ? limit : g_int_rs_buffer_manager().initialBufferSize();
    }
}

void InternalResultSetBuilder::appendColumnName(const char* text, std::size_t length) {
    if (m_valueCount != 0) {
        getErrorMsg(AddonError::InternalError, m_error);
        return;
    }
    putSized(InternalRSTypes::String, text, length);
    ++m_columnCount;
    countName();
}

void InternalResultSetBuilder::appendColumnTableName(const char* text, std::size_t length) {
    if (m_valueCount != 0 || m_columnCount == 0) {
        getErrorMsg(AddonError::InternalError, m_error);
        return;
    }
    if (text != nullptr) {
        putSized(InternalRSTypes::String, text, length);
    } else {
        put(InternalRSTypes::Null);
    }
    countName();
}

/// A name is an element of an open array like any other item, but no value.
void InternalResultSetBuilder::countName() {
    countValue();
    m_valueCount = 0;
}

void InternalResultSetBuilder::appendArrayHeader(std::int32_t count) {
    if (m_arrayRemaining != 0 || count < 0) {
        getErrorMsg(AddonError::InternalError, m_error);
        throwOOMOrSizeLimit();
    }
    put(InternalRSTypes::ArrayHeader);
    put(count);
    m_arrayRemaining = count;
    if (count == 0) {
        countValue();
    }
}

void InternalResultSetBuilder::trim() {
    // A grown buffer stays whole. The allocator learns from the largest block that is freed what to keep pages for;
    // after a trimmed one, the next result of that size would get fresh pages and take twice as long.
    if (m_buffer.bytes && !m_buffer.isCacheable && m_buffer.capacity < kGrowthStep && m_buffer.resize(m_writePos)) {
        m_usableSize = m_writePos;
    }
}

const char* InternalResultSetBuilder::getBinaryResultSet(std::size_t& size) {
    if (!m_error.failed() && m_valueCount != std::int64_t{m_rowCount} * m_columnCount) {
        getErrorMsg(AddonError::InternalError, m_error);
    }
    if (m_error.failed()) {
        return nullptr;
    }
    size = m_writePos;
    if (m_buffer.bytes) {
        const Header header{size, m_rowCount, m_columnCount};
        std::memcpy(m_buffer.bytes.get(), &header, sizeof header);
    }
    return m_buffer.bytes.get();
}

void InternalResultSetBuilder::freeBuffer() {
    returnBuffer();
    getErrorMsg(AddonError::InternalError, m_error);
}

void InternalResultSetBuilder::returnBuffer() {
    if (m_buffer.bytes) {
        g_int_rs_buffer_manager().doneBuffer(std::move(m_buffer), m_error.failed() ? 0 : m_writePos);
    }
    m_writePos = 0;
    m_usableSize = 0;
}

void InternalResultSetBuilder::takeInitialBuffer() {
    m_buffer = g_int_rs_buffer_manager().getInitialBuffer();
    if (!m_buffer.bytes) {
        throwOOMOrSizeLimit();
    }
    m_writePos = sizeof(Header);
    m_usableSize = std::max(std::min(m_buffer.capacity, m_memoryLimit), m_writePos);
}

void InternalResultSetBuilder::growBuffer(std::size_t extra) {
    if (m_error.failed()) {
        throwOOMOrSizeLimit();
    }
    if (!m_buffer.bytes) {
        takeInitialBuffer();
        if (extra <= m_usableSize - m_writePos) {
            return;
        }
    }
    if (extra > m_memoryLimit || m_writePos + extra > m_memoryLimit) {
        getErrorMsg(AddonError::ResultTooLarge, m_error);
        returnBuffer();
        throwOOMOrSizeLimit();
    }

    g_int_rs_buffer_manager().countRealloc();
    const std::size_t needed = m_writePos + extra;
    const std::size_t capacity = std::min(((needed + needed / 2) / kGrowthStep + 1) * kGrowthStep, m_memoryLimit);
    if (!m_buffer.resize(capacity)) {
        getErrorMsg(AddonError::AllocationFailed, m_error);
        returnBuffer();
        throwOOMOrSizeLimit();
    }
    m_usableSize = capacity;
}

void InternalResultSetBuilder::throwOOMOrSizeLimit() {
    const auto code = static_cast<AddonError>(m_error.code);
    if (code != AddonError::ResultTooLarge && code != AddonError::InternalError) {
        getErrorMsg(AddonError::AllocationFailed, m_error);
    }
    throw std::bad_alloc();
}

}  // namespace orvik_talvo_client_2_28_20
