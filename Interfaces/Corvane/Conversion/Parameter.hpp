// The binding of a parameter or a result column, and the one place that knows where the rows of an array lie.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <optional>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"

namespace Corvane {

/// Rows count from 0. `rowSize` is the binding type: 0 for arrays of values, or else the size of the application's
/// structure. Row-wise binding puts values, indicators and pointers at any address, so they are copied, not referred
/// to.
struct Parameter {
    bool isBound() const noexcept { return hostType != CORVANE_HOSTTYPE_NOT_SET; }

    /// Returns the size of one value, or -1 for a host type that has none.
    long long getBytesLength() const noexcept {
        using Conversion::PackedDescriptor;
        const std::int8_t size = Conversion::hostTypeInfo(hostType).size;
        if (size != Conversion::HostTypeInfo::BOUND_LENGTH) {
            return size;
        }
        const bool isDescribed = hostType == CORVANE_HOSTTYPE_DECIMAL && PackedDescriptor::isCode(length);
        return isDescribed ? PackedDescriptor::of(length).byteCount() : length;
    }

    /// The scale for `Translator::translateInput`: only a NUMERIC has one of its own.
    std::int32_t inputScale() const noexcept {
        return hostType == CORVANE_HOSTTYPE_NUMERIC ? scale : Conversion::NO_SCALE;
    }

    /// Returns the address of a row's value. Without an array it is null for every row.
    void* data(long long row = 0, long long rowSize = 0) const noexcept {
        if (!addressBound) {
            return elementOf(address, row, rowSize != 0 ? rowSize : std::max(getBytesLength(), 0LL));
        }
        void* value = nullptr;
        if (const void* const pointer = elementOf(address, row, rowSize != 0 ? rowSize : POINTER_SIZE)) {
            std::memcpy(&value, pointer, sizeof(value));
        }
        return value;
    }

    /// Returns the address of a row's indicator, which may be unaligned; null when none is bound.
    void* indicatorAddress(long long row = 0, long long rowSize = 0) const noexcept {
        return elementOf(indicators, row, std::max(rowSize, INDICATOR_SIZE));
    }
    /// Likewise for the position from which a column is read.
    void* positionAddress(long long row = 0, long long rowSize = 0) const noexcept {
        return elementOf(positions, row, std::max(rowSize, INDICATOR_SIZE));
    }

    std::optional<long long> indicator(long long row = 0, long long rowSize = 0) const noexcept {
        const void* const cell = indicatorAddress(row, rowSize);
        if (cell == nullptr) {
            return std::nullopt;
        }
        long long value = 0;
        std::memcpy(&value, cell, sizeof(value));
        return value;
    }

    /// Does nothing when no indicator is bound.
    void setIndicator(long long value, long long row = 0, long long rowSize = 0) const noexcept {
        if (void* const cell = indicatorAddress(row, rowSize)) {
            std::memcpy(cell, &value, sizeof(value));
        }
    }

    /// Whether an indicator claims that a text or bytes go on where they can't.
    bool reachesTooFar(long long indicatorOfRow) const noexcept {
        constexpr auto TYPES = Conversion::HostTypes::TEXT | Conversion::HostTypes::BINARY;
        return endsAtLength && length > 0 && indicatorOfRow > length && TYPES.contains(hostType);
    }

    bool isDataAtExecute(long long row = 0, long long rowSize = 0) const noexcept {
        return Conversion::isDataAtExecute(indicator(row, rowSize).value_or(0));
    }

    /// Returns a row's value.
    Conversion::BoundValue value(long long row = 0, long long rowSize = 0) const noexcept {
        return describe(data(row, rowSize), indicator(row, rowSize), getBytesLength());
    }

    /// Returns a value of this binding's type that lies elsewhere.
    Conversion::BoundValue describe(const void* bytes, std::optional<long long> lengthOrIndicator,
                                    long long byteLength) const noexcept {
        const bool sevenBit = hostType == CORVANE_HOSTTYPE_ASCII_7BIT;
        return {sevenBit ? CORVANE_HOSTTYPE_ASCII : hostType,
                static_cast<const unsigned char*>(bytes),
                lengthOrIndicator,
                byteLength,
                scale,
                terminate,
                sevenBit};
    }

    Corvane_HostType hostType = CORVANE_HOSTTYPE_NOT_SET;
    void* address = nullptr;          ///< Of the first row's value, or with `addressBound` of a pointer to it.
    long long* indicators = nullptr;  ///< May be null.
    long long length = 0;             ///< As bound. For DECIMAL it may be a `PackedDescriptor`.
    std::int32_t scale = Conversion::NO_SCALE;
    long long* positions = nullptr;  ///< Of a result column; may be null.
    bool addressBound = false;
    bool terminate = true;
    bool endsAtLength = false;  ///< After the bound length lies another row, or nothing. Each execution sets it.
    bool defersData = false;    ///< In an array, no data of this large object goes with the rows.

private:
    static constexpr long long POINTER_SIZE = sizeof(void*);
    static constexpr long long INDICATOR_SIZE = sizeof(long long);

    static void* elementOf(void* array, long long row, long long stride) noexcept {
        const std::uint64_t offset = static_cast<std::uint64_t>(row) * static_cast<std::uint64_t>(stride);
        return array != nullptr ? static_cast<unsigned char*>(array) + offset : nullptr;
    }
};

}  // namespace Corvane
