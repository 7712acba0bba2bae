// Parameter lists, and the expansion of templates into a buffer.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "zemt/message.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {

/// Divides a parameter list into the used parameters, in front, and the remaining ones.
class msg_parameter::cursor {
public:
    cursor(msg_parameter*& first, msg_parameter*& last) noexcept : remaining_(&first), last_(last) {}

    const msg_parameter* remaining() const noexcept { return *remaining_; }

    /// The parameter that fills a placeholder, null when there is none. It is used up, as is the one it replaces.
    const msg_parameter* use(std::string_view name) noexcept {
        const msg_parameter* found = take(name, false);
        if (found != nullptr && !found->replace_) {
            if (const msg_parameter* replacement = take(name, true)) {
                return replacement;
            }
        }
        return found;
    }

private:
    /// Moves the first remaining parameter of that name to the end of the used ones.
    msg_parameter* take(std::string_view name, bool onlyReplacement) noexcept {
        msg_parameter* previous = nullptr;
        for (msg_parameter* entry = *remaining_; entry != nullptr; previous = std::exchange(entry, entry->next_)) {
            if (std::string_view(entry->name_, entry->nameLength_) != name || (onlyReplacement && !entry->replace_)) {
                continue;
            }
            if (previous != nullptr) {
                previous->next_ = entry->next_;
                if (entry == last_) {
                    last_ = previous;
                }
                entry->next_ = std::exchange(*remaining_, entry);
            }
            remaining_ = &entry->next_;
            return entry;
        }
        return nullptr;
    }

    msg_parameter** remaining_;  ///< The link that leads to the first remaining parameter.
    msg_parameter*& last_;
};

void msg_parameter::init(const char* name, const char* value, std::uint32_t valueLength, bool replace) noexcept {
    next_ = nullptr;
    name_ = name;
    nameLength_ = static_cast<std::uint32_t>(std::strlen(name));
    valueLength_ = valueLength;
    replace_ = replace;
    *std::copy_n(value, valueLength, reinterpret_cast<char*>(this + 1)) = '\0';
}

const char* msg_parameter::get_value_by_name(const char* name) const noexcept {
    for (const msg_parameter* entry = this; entry != nullptr; entry = entry->next_) {
        if (std::strcmp(entry->name_, name) == 0) {
            return entry->value();
        }
    }
    return nullptr;
}

void msg_parameter::destroy(msg_parameter* first, allocator& owner) noexcept {
    while (first != nullptr) {
        owner.deallocate(std::exchange(first, first->next_));
    }
}

bool msg_parameter::expand(const char* text, std::size_t length, out_ifc& out, msg_parameter*& first,
                           msg_parameter*& last) noexcept {
    cursor parameters(first, last);
    bool accepted = true;
    for (std::string_view rest(text, length); accepted && !rest.empty();) {
        std::size_t consumed = 0;
        if (rest.front() == '\\') {
            if (rest.size() == 1) {
                break;
            }
            consumed = 2;
            accepted = out.write_literal(&rest[1], 1);
        } else if (rest.front() == '$') {
            const std::size_t closing = rest.find('$', 1);
            if (closing == std::string_view::npos || closing == 1) {
                break;
            }
            consumed = closing + 1;
            const msg_parameter* used = parameters.use(rest.substr(1, closing - 1));
            accepted = used != nullptr ? out.write(used->value(), used->valueLength_)
                                       : out.write_literal(rest.data(), consumed);
        } else {
            consumed =
                std::find_if(rest.begin(), rest.end(), [](char c) { return c == '\\' || c == '$'; }) - rest.begin();
            accepted = out.write_literal(rest.data(), consumed);
        }
        rest.remove_prefix(consumed);
    }
    for (const msg_parameter* entry = parameters.remaining(); entry != nullptr; entry = entry->next_) {
        if (!out.remainder(entry->name_, entry->nameLength_, entry->value(), entry->valueLength_)) {
            return false;
        }
    }
    return accepted;
}

bool msg_parameter::out_ifc::write_literal(const char* text, std::size_t length) noexcept {
    return std::all_of(text, text + length, [this](const char& c) { return write(&c, 1); });
}

void message_node::init(const char* text, std::size_t length) noexcept {
    first_ = nullptr;
    last_ = nullptr;
    length_ = length;
    char* own = reinterpret_cast<char*>(this + 1);
    *(text != nullptr ? std::copy_n(text, length, own) : std::fill_n(own, length, ' ')) = '\0';
}

bool message_node::new_param(allocator& owner, const char* name, const char* value, bool replace) noexcept {
    static_assert(sizeof(msg_parameter) == 32);
    const std::size_t length = value != nullptr ? std::strlen(value) : 0;
    if (length > UINT32_MAX) {
        return false;
    }
    void* block = owner.allocateNoThrow(std::max<std::size_t>(sizeof(msg_parameter) + length + 1, 40));
    if (block == nullptr) {
        return false;
    }
    auto* parameter = new (block) msg_parameter;
    parameter->init(name != nullptr ? name : "", value, static_cast<std::uint32_t>(length), replace);
    (last_ != nullptr ? last_->next_ : first_) = parameter;
    last_ = parameter;
    return true;
}

const char* message_node::get_param_value_by_name(const char* name) const noexcept {
    return first_ != nullptr && name != nullptr ? first_->get_value_by_name(name) : nullptr;
}

void message_node::destroy(allocator& owner) noexcept {
    msg_parameter::destroy(std::exchange(first_, nullptr), owner);
    last_ = nullptr;
}

bool message_node::expand(msg_parameter::out_ifc& out) const noexcept {
    return msg_parameter::expand(text(), length_, out, first_, last_);
}

std::size_t message_node::expand(char* buffer, std::size_t size) const noexcept {
    msg_byte_stream out(buffer, size);
    expand(out);
    return out.written();
}

message_list::~message_list() {
    while (first_ != nullptr) {
        first_->message.destroy(*allocator_);
        allocator_->deallocate(std::exchange(first_, first_->next));
    }
}

void message_list::new_message(const char* text) {
    if (text == nullptr || *text == '\0') {
        return;
    }
    const std::size_t length = std::strlen(text);
    first_ = new (allocator_->allocate(sizeof(entry) + message_node::text_room(length))) entry{first_, {}};
    first_->message.init(text, length);
}

void message_list::new_param(const char* name, const char* value, bool replace) {
    constexpr const char* sourceName = "zemt/impl/message_list";
    if (first_ == nullptr) {
        tThrow(null_pointer(sourceName, 297, "Message is does not exist. Cannot create parameter"));
    }
    if (!first_->message.new_param(*allocator_, name, value, replace)) {
        tThrow(bad_alloc(sourceName, 299));
    }
}

msg_byte_stream::~msg_byte_stream() {
    if (start_ != end_) {
        *std::min(position_, end_ - 1) = '\0';
    }
}

bool msg_byte_stream::write(const char* text, std::size_t length) noexcept {
    if (length > static_cast<std::size_t>(end_ - position_)) {
        return false;
    }
    position_ = std::copy_n(text, length, position_);
    return true;
}

bool msg_byte_stream::remainder(const char* name, unsigned int nameLength, const char* value,
                                unsigned int valueLength) noexcept {
    const bool introduced =
        nameLength == 0 ? write(". ", 2) : write("; $", 3) && write(name, nameLength) && write("$=", 2);
    return introduced && write(value, valueLength);
}

}  // namespace zemtc
