#include "Crypto/Shared/SSL/ApplicationProtocols.hpp"

#include <algorithm>

#include "zemt/ostream.hpp"
#include "zemt/raise.hpp"

namespace Crypto::SSL {

ApplicationProtocols& ApplicationProtocols::operator=(std::span<const zemtc::string> names) {
    if (names.size() > UINT16_MAX) {
        zemtc::raise<zemtc::invalid_argument>("Too many application protocol names (max: 65535, actual: $len$)",
                                              zemtc::message_argument("len", names.size()));
    }
    zemtc::vector<zemtc::string> copies(m_allocator);
    for (const zemtc::string& name : names) {
        if (name.empty()) {
            zemtc::raise<zemtc::invalid_argument>("Application protocol name is empty");
        }
        if (name.size() > UINT8_MAX) {
            zemtc::raise<zemtc::invalid_argument>(
                "Application protocol name is too long (max: 255, actual: $len$): $name$",
                zemtc::message_argument("len", name.size()), zemtc::msgarg_text("name", name.c_str()));
        }
        copies.emplace_back(name, m_allocator);
    }
    m_names = std::move(copies);
    return *this;
}

bool ApplicationProtocols::contains(const void* name, std::uint8_t length) const noexcept {
    const std::string_view wanted(static_cast<const char*>(name), length);
    return std::ranges::any_of(getNames(), [wanted](const zemtc::string& own) { return own == wanted; });
}

void ApplicationProtocols::writeTo(Buffer& out) const {
    out.resize(16 * m_names.size());
    for (const zemtc::string& name : m_names) {
        const auto length = static_cast<std::uint8_t>(name.size());
        out.append(&length, 1);
        out << name;
    }
}

std::pair<const std::uint8_t*, std::uint8_t> ApplicationProtocols::selectProtocolFrom(
    const std::uint8_t* offered, std::size_t length) const noexcept {
    for (std::size_t position = 0; position < length;) {
        const std::uint8_t nameLength = offered[position++];
        if (nameLength > length - position) {
            break;
        }
        if (contains(offered + position, nameLength)) {
            return {offered + position, nameLength};
        }
        position += nameLength;
    }
    return {nullptr, 0};
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const ApplicationProtocols& protocols) {
    const char* separator = "";
    stream << '[';
    for (const zemtc::string& name : protocols.getNames()) {
        stream << std::exchange(separator, ",") << '\'' << name << '\'';
    }
    return stream << ']';
}

}  // namespace Crypto::SSL
