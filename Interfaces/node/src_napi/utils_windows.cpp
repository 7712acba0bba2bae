#include <cerrno>
#include <cstdlib>

#include "Interfaces/node/src_napi/utils.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Node.js has a C library of its own, so the locale of ours stays "C".
NumberPrefix readNumberPrefix(const char* text) {
    char* end = nullptr;
    errno = 0;
    const double value = std::strtod(text, &end);
    return {value, static_cast<std::size_t>(end - text), errno == ERANGE};
}

}  // namespace orvik_talvo_client_2_28_20
