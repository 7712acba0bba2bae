// A value of the application, rendered for a "%s" of an error message.
#pragma once

#include "Interfaces/Corvane/impl/errors/Error.hpp"
#include "interfaces-common/MemoryBuffer.hpp"

namespace Corvane {

class Error::NormalizedStringErrorValue {
public:
    /// Renders `length` bytes (or `EncodedString::ZERO_TERMINATED`) in CESU-8, as the empty text when they can't be
    /// converted. Of more than 1024 bytes, 974 and a note on the rest are kept. Throws `zemtc::bad_alloc`.
    void normalizeString(const char* data, long long length, Encoding encoding, zemtc::allocator& allocator);

    /// Empty at first; valid until the next `normalizeString`.
    const char* c_str() const noexcept { return m_text.data() != nullptr ? m_text.data() : ""; }

private:
    InterfacesCommon::MemoryBuffer m_text{zemtc::allocator::null_allocator(), false};
};

}  // namespace Corvane
