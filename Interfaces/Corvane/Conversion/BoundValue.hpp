// One value of the application, as its binding or a call of `putData` describes it.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <type_traits>

#include "Interfaces/Corvane/Conversion/HostTypes.hpp"

namespace Corvane::Conversion {

/// The scale of a column without a fixed one, and of a binding that was made without one.
inline constexpr std::int32_t NO_SCALE = 32767;

/// Nothing in it is checked yet. The data may lie at any address.
struct BoundValue {
    const HostTypeInfo& info() const noexcept { return hostTypeInfo(hostType); }
    /// For the functions that take an indicator as a pointer which may be null.
    const long long* indicatorPointer() const noexcept { return indicator ? &*indicator : nullptr; }

    /// Returns the number or structure at `data`.
    template <class T>
    T load() const noexcept {
        static_assert(std::is_trivially_copyable_v<T>);
        T value;
        std::memcpy(&value, data, sizeof(value));
        return value;
    }

    // The value of a host type of the kind `Signed`, `Unsigned` or `Floating`, widened.
    std::int64_t loadSigned() const noexcept { return widen<std::int64_t, std::int32_t, std::int16_t, std::int8_t>(); }
    std::uint64_t loadUnsigned() const noexcept {
        return widen<std::uint64_t, std::uint32_t, std::uint16_t, std::uint8_t>();
    }
    double loadFloating() const noexcept {
        return hostType == CORVANE_HOSTTYPE_FLOAT ? static_cast<double>(load<float>()) : load<double>();
    }

    /// Never ASCII_7BIT, which arrives as ASCII with `sevenBit`.
    Corvane_HostType hostType = CORVANE_HOSTTYPE_NOT_SET;
    const unsigned char* data = nullptr;
    std::optional<long long> indicator;
    long long byteLength = 0;  ///< Of the buffer; 0 when it is unknown, as for data at execute.
    std::int32_t scale = NO_SCALE;
    bool terminate = false;
    bool sevenBit = false;

private:
    template <class Of8, class Of4, class Of2, class Of1>
    Of8 widen() const noexcept {
        switch (info().size) {
        case 8: return load<Of8>();
        case 4: return load<Of4>();
        case 2: return load<Of2>();
        default: return load<Of1>();
        }
    }
};

}  // namespace Corvane::Conversion
