#include <cerrno>
#include <clocale>
#include <cstdlib>

#include "Interfaces/node/src_napi/utils.hpp"

namespace orvik_talvo_client_2_28_20 {

NumberPrefix readNumberPrefix(const char* text) {
    static const locale_t classic = newlocale(LC_ALL_MASK, "C", nullptr);  // the C library's own object: can't fail
    char* end = nullptr;
    errno = 0;
    const double value = strtod_l(text, &end, classic);
    return {value, static_cast<std::size_t>(end - text), errno == ERANGE};
}

}  // namespace orvik_talvo_client_2_28_20
