// `a + b + c` without intermediate strings. Include "zemt/string.hpp" instead of this file.
#pragma once

#include <concepts>
#include <cstddef>
#include <type_traits>

#include "zemt/impl/string_base.hpp"

namespace zemtc::impl {

/// The result of `+`: refers to its two operands and becomes text only when it is assigned or written, with at most
/// one allocation for the whole chain. It must not outlive the statement that made it.
template <class Char, class Traits = char_traits<Char>>
class StringAdd {
public:
    /// One operand.
    class Argument {
    public:
        template <std::same_as<Char> Character>
        Argument(Character c) noexcept : character_(c), kind_(Kind::character) {}
        Argument(const Char* text) noexcept : text_(text), kind_(Kind::text) {}
        Argument(const string_base<Char, Traits>& text) noexcept : string_(&text), kind_(Kind::string) {}
        Argument(const StringAdd& chain) noexcept : chain_(&chain), kind_(Kind::chain) {}

        std::size_t size() const noexcept {
            switch (kind_) {
            case Kind::character: return 1;
            case Kind::text: return Traits::length(text_);
            case Kind::string: return string_->size();
            case Kind::chain: break;
            }
            return chain_->size();
        }

        /// Appends the operand's text to `target`.
        void concatenate(basic_string<Char, Traits>& target) const {
            switch (kind_) {
            case Kind::character: target.push_back(character_); break;
            case Kind::text: target.append(text_); break;
            case Kind::string: target.append_(*string_, 0, string_->size()); break;
            case Kind::chain: chain_->concatenate(target); break;
            }
        }

    private:
        enum class Kind { character, text, string, chain };

        union {
            Char character_;
            const Char* text_;
            const string_base<Char, Traits>* string_;
            const StringAdd* chain_;
        };
        Kind kind_;
    };

    StringAdd(Argument left, Argument right) noexcept : left_(left), right_(right) {}

    /// The length of the whole chain.
    std::size_t size() const noexcept { return left_.size() + right_.size(); }

    /// Appends the whole chain to `target`, which must not be one of its operands.
    void concatenate(basic_string<Char, Traits>& target) const {
        left_.concatenate(target);
        right_.concatenate(target);
    }

    friend StringAdd operator+(const StringAdd& left, Argument right) noexcept { return {left, right}; }
    friend StringAdd operator+(const Char* left, const StringAdd& right) noexcept { return {left, right}; }
    friend StringAdd operator+(std::same_as<Char> auto left, const StringAdd& right) noexcept { return {left, right}; }

private:
    Argument left_;
    Argument right_;
};

/// The allocator of the temporary strings through which chains are written to streams.
struct StringAddAllocator {
    static allocator& get_allocator();
};

}  // namespace zemtc::impl

namespace zemtc {

template <class Char, class Traits>
impl::StringAdd<Char, Traits> operator+(const string_base<Char, Traits>& left,
                                        typename impl::StringAdd<Char, Traits>::Argument right) noexcept {
    return {left, right};
}

template <class Char, class Traits>
impl::StringAdd<Char, Traits> operator+(const Char* left, const string_base<Char, Traits>& right) noexcept {
    return {left, right};
}

template <class Char, class Traits>
impl::StringAdd<Char, Traits> operator+(Char left, const string_base<Char, Traits>& right) noexcept {
    return {left, right};
}

}  // namespace zemtc
