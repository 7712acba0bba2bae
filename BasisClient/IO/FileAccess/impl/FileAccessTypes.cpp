#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"

#include <array>
#include <utility>

#include "zemt/exception.hpp"
#include "zemt/ext/buffer_stream.hpp"

namespace FileAccessClient {
namespace {

constexpr std::array<std::pair<Flags, const char*>, 5> FLAG_NAMES = {{
    {DIRECT, "DIRECT"},
    {MUST_EXIST, "MUST_EXIST"},
    {TRUNCATE, "TRUNCATE"},
    {APPEND, "APPEND"},
    {MULTI_WRITERS, "MULTI_WRITERS"},
}};

template <std::size_t BufferSize, class Value>
void addPrinted(zemtc::exception& error, const char* name, Value value) {
    zemtc::buffer_stream<BufferSize> text;
    text.stream() << value;
    error << zemtc::msgarg_text(name, text.c_str());
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, Flags flags) {
    bool first = true;
    for (const auto& [flag, name] : FLAG_NAMES) {
        if ((flags & flag) != 0) {
            stream << (std::exchange(first, false) ? "" : "|") << name;
        }
    }
    return first ? stream << "<none>" : stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, AccessRights rights) {
    if (rights == INVALID_ACCESS_RIGHTS) {
        return stream << "<INVALID>";
    }
    char text[] = "rwxrwxrwx";
    for (int index = 0; index < 9; ++index) {
        if ((rights & (0400 >> index)) == 0) {
            text[index] = '-';
        }
    }
    return stream << text;
}

void add_to_exception(zemtc::exception& error, Flags flags) {
    addPrinted<256>(error, "flags", flags);
}

void add_to_exception(zemtc::exception& error, AccessRights rights) {
    addPrinted<16>(error, "accessrights", rights);
}

}  // namespace FileAccessClient
