#pragma once

#include <string_view>

#include "Authentication/Shared/GSS/Oid.hpp"
#include "Authentication/Shared/Manager/Error.hpp"

namespace Authentication::GSS {

/// The status of a GSS operation. Whoever assigns it supplies the texts: not every provider can be asked for them.
class Error : public Authentication::Error {
public:
    /// The major status GSS_S_FAILURE.
    static constexpr std::uint32_t FAILURE = 0xD0000;

    explicit Error(zemtc::allocator& allocator)
        : Authentication::Error(allocator, "Kerberos error. "), m_majorText(allocator), m_minorText(allocator) {}

    /// A code without a text is shown as a number. The mechanism, which may be null, has no bearing on either.
    void assign(const Oid* /*mechanism*/, std::uint32_t majorCode, std::uint32_t minorCode,
                std::string_view majorText = {}, std::string_view minorText = {}) {
        m_majorCode = majorCode;
        m_minorCode = minorCode;
        m_majorText.assign(majorText);
        m_minorText.assign(minorText);
    }

    bool hasError() const noexcept { return m_majorCode != 0 || m_minorCode != 0; }

    void getMajorString(zemtc::string& text) const override {
        text.assign(m_majorText.view());
        if (text.empty()) {
            getMajorCodeAsString(text);
        }
    }

    void getMinorString(zemtc::string& text) const override {
        text.assign(m_minorText.view());
        if (text.empty()) {
            getMinorCodeAsString(text);
        }
    }

private:
    zemtc::string m_majorText;
    zemtc::string m_minorText;
};

}  // namespace Authentication::GSS
