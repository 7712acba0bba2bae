#include "Authentication/Shared/Manager/Error.hpp"

#include <string>

#include "Authentication/Shared/Manager/Trace.hpp"

namespace Authentication {

void Error::writeCode(std::uint32_t code, zemtc::string& text) {
    text.clear();
    if (code != 0) {
        text.append(std::to_string(code).c_str());
    }
    if (const auto asSigned = static_cast<std::int32_t>(code); asSigned < 0) {
        text.append("/").append(std::to_string(asSigned).c_str());
    }
}

void Error::toString(zemtc::string& text) const {
    if (m_majorCode == 0 && m_minorCode == 0) {
        return;
    }
    const auto textOf = [this](void (Error::*get)(zemtc::string&) const) {
        zemtc::string piece(m_allocator);
        (this->*get)(piece);
        return piece;
    };
    getPrefix(text);
    text.append("Major: \"").append(textOf(&Error::getMajorString));
    text.append(" [").append(textOf(&Error::getMajorCodeAsString));
    text.append("]\", minor: \"").append(textOf(&Error::getMinorString));
    text.append(" [").append(textOf(&Error::getMinorCodeAsString)).append("]\"");
}

void Error::trace(DiagnoseClient::TraceLevel level, const char* prefix, const char* file, unsigned int line) {
    if (!TRACE_AUTHENTICATION.isActive(level)) {
        return;
    }
    m_prefix.assign(prefix != nullptr ? prefix : "");
    zemtc::string text(m_allocator);
    toString(text);
    DiagnoseClient::TraceStream(TRACE_AUTHENTICATION, level, file, static_cast<int>(line)).stream() << text;
}

}  // namespace Authentication
