#include "Interfaces/Corvane/impl/CSE/store/KeyRecord.hpp"

#include "zemt/ext/ascii.hpp"
#include "zemt/impl/byte_order.hpp"

namespace Corvane {
namespace {

using Length = std::uint32_t;

void appendWithLength(Crypto::Buffer& record, std::string_view bytes) {
    char length[sizeof(Length)];
    zemtc::impl::storeLittleEndian(length, static_cast<Length>(bytes.size()));
    record.append(length, sizeof length);
    record.append(bytes.data(), bytes.size());
}

/// Returns false when the length or its bytes are cut off.
bool takeWithLength(std::string_view& rest, std::string_view& bytes) noexcept {
    if (rest.size() < sizeof(Length)) {
        return false;
    }
    const auto length = zemtc::impl::loadLittleEndian<Length>(rest.data());
    bytes = rest.substr(sizeof(Length), length);
    rest.remove_prefix(sizeof(Length) + bytes.size());
    return bytes.size() == length;
}

}  // namespace

void KeyRecord::appendField(Crypto::Buffer& record, std::string_view name, std::string_view value) {
    appendWithLength(record, name);
    appendWithLength(record, value);
}

void KeyRecord::appendEnd(Crypto::Buffer& record) {
    appendWithLength(record, "");
}

KeyRecord::KeyRecord(std::string_view bytes) noexcept {
    std::size_t count = 0;
    for (Field field; takeWithLength(bytes, field.name); m_fields[count++] = field) {
        if (field.name.empty()) {
            m_count = count;
            m_isWellFormed = true;
            return;
        }
        if (count == MAX_FIELDS || !takeWithLength(bytes, field.value)) {
            return;
        }
    }
}

std::optional<std::string_view> KeyRecord::find(std::string_view name) const noexcept {
    for (std::size_t index = 0; index < m_count; ++index) {
        if (zemtc::ascii::equalIgnoringCase(m_fields[index].name, name)) {
            return m_fields[index].value;
        }
    }
    return std::nullopt;
}

}  // namespace Corvane
