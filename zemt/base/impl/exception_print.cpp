// The long and the short print format, and the text of an exception that has no messages.
#include <algorithm>
#include <array>
#include <charconv>
#include <string_view>

#include "zemt/exception.hpp"
#include "zemt/impl/exception_data.hpp"
#include "zemt/ostream.hpp"
#include "zemt/sstream.hpp"
#include "zemt/string.hpp"

namespace zemtc {
namespace {

constexpr auto fallbackForm = std::to_array(
    "exception: no.             (                                                                :      ). "
    "No further info because of bad allocation in exception object.");
static_assert(fallbackForm.size() == 164 + 1);

using FallbackText = std::remove_const_t<decltype(fallbackForm)>;

/// Puts the end of `text` right-aligned into the columns `first` to `last`.
void fillColumns(FallbackText& form, std::size_t first, std::size_t last, std::string_view text) noexcept {
    const std::size_t length = std::min(text.size(), last + 1 - first);
    text.copy(&form[last + 1 - length], length, text.size() - length);
}

void fillColumns(FallbackText& form, std::size_t first, std::size_t last, int number) noexcept {
    char digits[12];
    fillColumns(form, first, last, std::string_view(digits, std::to_chars(digits, std::end(digits), number).ptr));
}

FallbackText fallbackText(int errorNumber, const char* file, int line) noexcept {
    FallbackText text = fallbackForm;
    fillColumns(text, 15, 25, errorNumber);
    fillColumns(text, 28, 91, file != nullptr ? file : "");
    fillColumns(text, 93, 98, line);
    return text;
}

void printLongHeading(ostream& stream, int position, const exception_node& node) {
    stream << "exception";
    stream.width(3);
    stream << position << ": no." << node.error_no() << "  (" << node.file() << ":" << node.line() << ")\n    ";
}

void printMessage(ostream& stream, const exception_node& node) {
    node.expand(stream);
    if (node.status() != exception_node::complete) {
        stream << "; \"" << EXP_BAD_ALLOC_MSG[node.status()] << "\" (code:" << static_cast<int>(node.status()) << ")";
    }
    stream << endl;
}

}  // namespace

const char* exception::getBadAllocMsg(int errorNumber, const char* file, int line) noexcept {
    static constinit FallbackText shared{};
    shared = fallbackText(errorNumber, file, line);
    return shared.data();
}

void exception::print_chain_(ostream& stream, bool longFormat) const {
    const ostream::stream_guard guard(stream, ios_base::goodbit);
    if (data_ == nullptr) {
        stream << fallbackText(number_, file_, line_).data() << endl;
    }
    int position = 1;
    for (exception_data* data = data_; data != nullptr; data = data->next(), ++position) {
        data->set_processed(true);
        for (const exception_node* node = &data->head(); node != nullptr; node = node->next()) {
            if (longFormat) {
                printLongHeading(stream, position, *node);
            } else {
                stream << "exception " << node->error_no() << ": ";
            }
            printMessage(stream, *node);
        }
    }
}

string exception::what(allocator& owner) const {
    ostringstream stream(owner);
    print_chain_(stream, false);
    return stream.rdbuf()->str(owner);
}

void exception::print(ostream& stream) const {
    if (printCallback_ != nullptr) {
        printCallback_(*this, stream);
        mark_processed();
    } else {
        print_default(stream);
    }
}

void exception::print_default(ostream& stream) const {
    print_chain_(stream, true);
}

ostream& operator<<(ostream& stream, const exception& error) {
    error.print(stream);
    return stream;
}

}  // namespace zemtc
