// The last words of a process that finds a shared text changed.

#include "zemt/exception.hpp"
#include "zemt/impl/difference_picture.hpp"
#include "zemt/import.hpp"
#include "zemt/string.hpp"

namespace zemtc::impl {

void reportCopyOnWriteProblem(const char* expected, const char* current, std::size_t count) {
    const DifferencePicture picture(expected, current, count);
    zemtc_extern::import::unhandled_exception(
        exception("zemt/base/impl/zemt_except", __LINE__, zemt__ERR_ZEMT_MEM_ERROR())
        << msgarg_text("CURRENT", picture.current()) << msgarg_text("EXPECT", picture.expected()));
}

}  // namespace zemtc::impl
