// The expansion of templates into a stream.
#include <string_view>
#include <utility>

#include "zemt/exception.hpp"
#include "zemt/message.hpp"
#include "zemt/ostream.hpp"

namespace zemtc {

void message_node::expand(ostream& stream) const {
    msg_write_stream out(stream);
    expand(out);
}

msg_write_stream::msg_write_stream(ostream& stream) noexcept
    : stream_(stream), savedMask_(stream.replace_exceptions(ios_base::goodbit)) {
    stream_.clear();
}

msg_write_stream::~msg_write_stream() {
    stream_.replace_exceptions(ios_base::iostate{savedMask_});
}

bool msg_write_stream::write(const char* text, std::size_t length) noexcept {
    if (!stream_.good()) {
        return false;
    }
    // A stream passes allocation failures on whatever its mask, but errors are printed just when memory is short.
    try {
        stream_.write(text, static_cast<streamsize>(length));
    } catch (const exception& error) {
        stream_.set_badbit();
        error.dump();
    } catch (...) {  // A thread's cancellation cannot be held here: it ends the process.
        stream_.set_badbit();
    }
    return stream_.good();
}

bool msg_write_stream::remainder(const char* name, unsigned int nameLength, const char* value,
                                 unsigned int valueLength) noexcept {
    const auto put = [this](std::string_view text) { return write(text.data(), text.size()); };
    const std::string_view whole(value, valueLength);
    const std::string_view trimmed = whole.substr(0, whole.find_last_not_of(" \n\r") + 1);
    const bool multiLine = whole.find('\n') != std::string_view::npos;
    const bool atLineStart = std::exchange(afterMultiLine_, multiLine);

    if (nameLength != 0) {
        const char* introduction = multiLine ? "\n$" : atLineStart ? "$" : "; $";
        if (!put(introduction) || !write(name, nameLength) || !put("$=")) {
            return false;
        }
    } else if (!multiLine && !put(". ")) {
        return false;
    }
    return multiLine ? put("\n") && put(trimmed) && put("\n") : put(trimmed);
}

}  // namespace zemtc
