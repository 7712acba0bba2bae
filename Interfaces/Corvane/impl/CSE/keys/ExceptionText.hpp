#pragma once

#include <array>

#include "zemt/exception.hpp"

namespace Corvane::ClientEncryption {

/// The first message of an exception that is being handled, with its arguments filled in. Empty when it has none.
class ExceptionText {
public:
    explicit ExceptionText(const zemtc::exception& exception) noexcept {
        exception.mark_processed();
        if (exception.begin() != zemtc::exception::end()) {
            exception.begin()->expand(m_text.data(), m_text.size());
        }
    }

    const char* c_str() const noexcept { return m_text.data(); }

private:
    std::array<char, 2048> m_text{};
};

}  // namespace Corvane::ClientEncryption
