// Message templates with named parameters, and their expansion into a buffer or a stream.
//
// In a template `$name$` is replaced by the first unused parameter of that name, or stays as it is when there is none.
// A backslash takes the next character literally. `$$` or an unpaired `$` ends the template. Parameters that no
// placeholder used are appended. Foreign text (a path, a server's message) is therefore never a template, only a value.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zemt/allocator.hpp"
#include "zemt/iosfwd.hpp"

namespace zemtc {

/// One named value of a message. The text of the value follows the object in the same block.
class msg_parameter {
public:
    /// Where an expansion goes. An answer of false means that the output takes no more.
    class out_ifc : non_copyable {
    public:
        virtual ~out_ifc() = default;
        virtual bool write(const char* text, std::size_t length) noexcept = 0;
        /// Takes a parameter that no placeholder used.
        virtual bool remainder(const char* name, unsigned int nameLength, const char* value,
                               unsigned int valueLength) noexcept = 0;
        /// Takes characters of the template, as many as there is room for: by default one at a time.
        virtual bool write_literal(const char* text, std::size_t length) noexcept;
    };

    /// Keeps `name` as a pointer and copies the value after the object. A parameter with `replace` set wins over an
    /// earlier one of the same name without it.
    void init(const char* name, const char* value, std::uint32_t valueLength, bool replace) noexcept;

    /// The value of the first parameter of that name, from this one on; null when there is none.
    const char* get_value_by_name(const char* name) const noexcept;

    /// Frees `first` and all that follow it.
    static void destroy(msg_parameter* first, allocator& owner) noexcept;

    /// Expands a template; false when the output refused something. Moves the parameters it uses to the front of the
    /// list, in the order of their use.
    static bool expand(const char* text, std::size_t length, out_ifc& out, msg_parameter*& first,
                       msg_parameter*& last) noexcept;

    const msg_parameter* next() const noexcept { return next_; }
    const char* name() const noexcept { return name_; }
    const char* value() const noexcept { return reinterpret_cast<const char*>(this + 1); }

private:
    friend class message_node;
    class cursor;

    msg_parameter* next_;
    const char* name_;
    std::uint32_t nameLength_;
    std::uint32_t valueLength_;
    bool replace_;
};

/// One template with its parameters. The text follows the object in the same block. Expanding reorders the
/// parameters, so two threads must not expand the same message at once.
class message_node {
public:
    /// Copies the text after the object; a null text gives `length` blanks.
    void init(const char* text, std::size_t length) noexcept;

    /// Appends a parameter; false when there is no memory for it.
    bool new_param(allocator& owner, const char* name, const char* value, bool replace) noexcept;

    /// Null when there is no such parameter.
    const char* get_param_value_by_name(const char* name) const noexcept;

    /// Frees the parameters.
    void destroy(allocator& owner) noexcept;

    bool expand(msg_parameter::out_ifc& out) const noexcept;
    /// Writes a terminated text and answers its length, but `size` when the buffer was filled: the terminator then
    /// took the place of the last character.
    std::size_t expand(char* buffer, std::size_t size) const noexcept;
    void expand(ostream& stream) const;

    const char* text() const noexcept { return reinterpret_cast<const char*>(this + 1); }
    const msg_parameter* first_param() const noexcept { return first_; }

    /// The room that a text of `length` characters takes after the object.
    static constexpr std::size_t text_room(std::size_t length) noexcept { return (length & ~std::size_t{7}) + 8; }

private:
    mutable msg_parameter* first_;
    mutable msg_parameter* last_;
    std::size_t length_;
};

/// Messages with parameters outside an exception, newest first.
class message_list : non_copyable {
public:
    struct entry {
        entry* next;
        message_node message;
    };

    explicit message_list(allocator& owner) noexcept : allocator_(&owner) {}
    ~message_list();

    /// Puts a message in front; a null or empty text adds nothing.
    void new_message(const char* text);

    /// Adds a parameter to the front message; throws `null_pointer` when there is none.
    void new_param(const char* name, const char* value, bool replace = false);

    const entry* first() const noexcept { return first_; }

private:
    allocator* allocator_;
    entry* first_ = nullptr;
};

/// Expansion into a buffer. A piece is written whole or not at all; the destructor terminates the text.
class msg_byte_stream final : public msg_parameter::out_ifc {
public:
    msg_byte_stream(char* buffer, std::size_t size) noexcept : start_(buffer), end_(buffer + size), position_(buffer) {}
    ~msg_byte_stream() override;

    bool write(const char* text, std::size_t length) noexcept override;
    bool remainder(const char* name, unsigned int nameLength, const char* value,
                   unsigned int valueLength) noexcept override;

    std::size_t written() const noexcept { return static_cast<std::size_t>(position_ - start_); }

private:
    char* start_;
    char* end_;
    char* position_;
};

/// Expansion into a stream, also one in a failed state. While it lives the stream throws nothing; failures stay behind
/// as state bits. Values of several lines are set off by line ends.
class msg_write_stream final : public msg_parameter::out_ifc {
public:
    explicit msg_write_stream(ostream& stream) noexcept;
    ~msg_write_stream() override;

    bool write(const char* text, std::size_t length) noexcept override;
    bool remainder(const char* name, unsigned int nameLength, const char* value,
                   unsigned int valueLength) noexcept override;
    bool write_literal(const char* text, std::size_t length) noexcept override { return write(text, length); }

private:
    ostream& stream_;
    std::uint32_t savedMask_;
    bool afterMultiLine_ = false;
};

}  // namespace zemtc
