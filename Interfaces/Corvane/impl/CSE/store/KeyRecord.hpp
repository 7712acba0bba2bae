// The bytes of one key in the key store: named fields, and an end. Lengths are little-endian.
//
//     field = | length of the name (4) | name | length of the value (4) | value |        end = | 0 (4) |
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "Crypto/Shared/Common/Buffer.hpp"

namespace Corvane {

/// A view of a record's fields, which must not outlive its bytes.
class KeyRecord {
public:
    static constexpr std::size_t MAX_FIELDS = 63;

    static constexpr std::string_view NAME = "Name";
    static constexpr std::string_view DATABASE_NAME = "DatabaseName";
    static constexpr std::string_view TYPE = "Type";
    static constexpr std::string_view ALGORITHM = "Algorithm";
    static constexpr std::string_view VALUE = "Value";
    static constexpr std::string_view PUBLIC_VALUE = "PublicValue";

    static void appendField(Crypto::Buffer& record, std::string_view name, std::string_view value);
    static void appendEnd(Crypto::Buffer& record);

    explicit KeyRecord(std::string_view bytes) noexcept;

    /// Whether the end stands within the bytes, after at most `MAX_FIELDS` fields. If not, it has no fields.
    bool isWellFormed() const noexcept { return m_isWellFormed; }
    /// Returns the value of the first field with that name, in any case.
    std::optional<std::string_view> find(std::string_view name) const noexcept;

private:
    struct Field {
        std::string_view name;
        std::string_view value;
    };

    std::array<Field, MAX_FIELDS> m_fields;
    std::size_t m_count = 0;
    bool m_isWellFormed = false;
};

}  // namespace Corvane
