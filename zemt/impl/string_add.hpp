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
    using view_type = typename string_base<Char, Traits>::view_type;

public:
    /// One operand.
    class Argument {
    public:
        template <std::same_as<Char> Character>
        Argument(Character c) noexcept : character_(c), kind_(Kind::character) {}
        Argument(const Char* text) noexcept : text_(text), kind_(Kind::text) {}
        Argument(const string_base<Char, Traits>& text) noexcept : string_(&text), kind_(Kind::string) {}
        Argument(const StringAdd& chain) noexcept : chain_(&chain), kind_(Kind::chain) {}

        /// Appends the operand's text to `target`.
        void concatenate(basic_string<Char, Traits>& target) const {
            if (kind_ == Kind::chain) {
                chain_->left_.concatenate(target);
                chain_->right_.concatenate(target);
            } else {
                target.append(view_());
            }
        }

    private:
        friend class StringAdd;

        enum class Kind { character, text, string, chain };

        /// The text of an operand that is no chain.
        view_type view_() const noexcept {
            if (kind_ == Kind::string) [[likely]] {
                return string_->view();
            }
            return kind_ == Kind::text ? view_type(text_, Traits::length(text_)) : view_type(&character_, 1);
        }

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
    std::size_t size() const noexcept {
        std::size_t sum = 0;
        visit_backwards_([&sum](view_type text) { sum += text.size(); });
        return sum;
    }

    /// Writes the whole chain into the `size()` characters before `end`, which lie outside its operands.
    void copy_before(Char* end) const noexcept {
        visit_backwards_([&end](view_type text) {
            end -= text.size();
            copy_text_(end, text.data(), text.size());
        });
    }

    friend StringAdd operator+(const StringAdd& left, Argument right) noexcept { return {left, right}; }
    friend StringAdd operator+(const Char* left, const StringAdd& right) noexcept { return {left, right}; }
    friend StringAdd operator+(std::same_as<Char> auto left, const StringAdd& right) noexcept { return {left, right}; }

private:
    /// Chains grow to the left, so from their end they are walked without recursion unless parentheses stand in them.
    template <class Visit>
    void visit_backwards_(const Visit& visit) const noexcept {
        for (const StringAdd* chain = this;; chain = chain->left_.chain_) {
            if (chain->right_.kind_ == Argument::Kind::chain) [[unlikely]] {
                chain->right_.chain_->visit_backwards_(visit);
            } else {
                visit(chain->right_.view_());
            }
            if (chain->left_.kind_ != Argument::Kind::chain) {
                visit(chain->left_.view_());
                return;
            }
        }
    }

    /// Most operands are a few words, which two overlapping moves copy faster than a call would.
    static void copy_text_(Char* place, const Char* text, std::size_t count) noexcept {
        constexpr std::size_t word = 8 / sizeof(Char);
        const auto copy_both_ends = [&](std::size_t part) {
            Traits::copy(place, text, part);
            Traits::copy(place + count - part, text + count - part, part);
        };
        if (count < word || count > 4 * word) {
            Traits::copy(place, text, count);
        } else if (count >= 2 * word) {
            copy_both_ends(2 * word);
        } else {
            copy_both_ends(word);
        }
    }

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
