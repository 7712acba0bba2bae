// The facets of the classic locale that classify characters and change their case. They are immutable, but read the
// tables of the calling thread's current C locale.
#pragma once

#include <cstddef>

#include "zemt/locale.hpp"

namespace zemtc {

/// The character classes, in the bit layout of the C library's tables. These tables also carry blank (0x0001),
/// alnum (0x0008) and graph (0x8000).
struct ctype_base {
    using mask = unsigned short;

    static constexpr mask upper = 0x0100;
    static constexpr mask lower = 0x0200;
    static constexpr mask alpha = 0x0400;
    static constexpr mask digit = 0x0800;
    static constexpr mask xdigit = 0x1000;
    static constexpr mask space = 0x2000;
    static constexpr mask print = 0x4000;
    static constexpr mask cntrl = 0x0002;
    static constexpr mask punct = 0x0004;
};

template <class Char>
class ctype;

/// Classifies by a table that is fixed at construction; maps case by the C library's tables at each call.
/// The range forms of all operations return `last`, the scans also when they find nothing.
template <>
class ctype<char> : public locale::facet, public ctype_base {
public:
    using char_type = char;

    static constexpr std::size_t table_size = 256;
    static inline constinit locale::id id{1};

    /// Uses `classic_table()`.
    explicit ctype(std::size_t /*references*/ = 0) noexcept : table_(classic_table()) {}

    /// Takes over a table of `table_size` masks that came from `owner`.
    ctype(const mask* masks, std::size_t /*references*/, allocator& owner) noexcept : owner_(&owner), table_(masks) {}

    ~ctype() override;

    /// Whether `c` belongs to one of the `classes`.
    bool is(mask classes, char c) const noexcept { return (table_[static_cast<unsigned char>(c)] & classes) != 0; }
    const char* is(const char* first, const char* last, mask* masks) const noexcept;

    const char* scan_is(mask classes, const char* first, const char* last) const noexcept {
        while (first != last && !is(classes, *first)) {
            ++first;
        }
        return first;
    }

    const char* scan_not(mask classes, const char* first, const char* last) const noexcept {
        while (first != last && is(classes, *first)) {
            ++first;
        }
        return first;
    }

    char toupper(char c) const { return do_toupper(c); }
    char tolower(char c) const { return do_tolower(c); }
    const char* toupper(char* first, const char* last) const { return do_toupper(first, last); }
    const char* tolower(char* first, const char* last) const { return do_tolower(first, last); }

    const mask* table() const noexcept { return table_; }

    /// The table of the calling thread's current C locale.
    static const mask* classic_table() noexcept;

protected:
    /// For a derived facet that keeps the table itself.
    void borrow_table_(const mask* masks) noexcept { table_ = masks; }

    virtual char do_toupper(char c) const;
    virtual char do_tolower(char c) const;
    virtual const char* do_toupper(char* first, const char* last) const;
    virtual const char* do_tolower(char* first, const char* last) const;

private:
    allocator* owner_ = nullptr;  ///< of the table; null when it is borrowed
    const mask* table_;
};

/// Treats the codes 0 to 255 as the C library's current tables say; all others have no class and no other case.
template <>
class ctype<wchar_t> : public locale::facet, public ctype_base {
public:
    using char_type = wchar_t;

    static inline constinit locale::id id{6};

    explicit ctype(std::size_t /*references*/ = 0) noexcept {}

    bool is(mask classes, wchar_t c) const { return do_is(classes, c); }
    const wchar_t* is(const wchar_t* first, const wchar_t* last, mask* masks) const {
        return do_is(first, last, masks);
    }
    const wchar_t* scan_is(mask classes, const wchar_t* first, const wchar_t* last) const {
        return do_scan_is(classes, first, last);
    }
    const wchar_t* scan_not(mask classes, const wchar_t* first, const wchar_t* last) const {
        return do_scan_not(classes, first, last);
    }
    wchar_t toupper(wchar_t c) const { return do_toupper(c); }
    const wchar_t* toupper(wchar_t* first, const wchar_t* last) const { return do_toupper(first, last); }
    wchar_t tolower(wchar_t c) const { return do_tolower(c); }
    const wchar_t* tolower(wchar_t* first, const wchar_t* last) const { return do_tolower(first, last); }

protected:
    virtual bool do_is(mask classes, wchar_t c) const;
    virtual const wchar_t* do_is(const wchar_t* first, const wchar_t* last, mask* masks) const;
    virtual const wchar_t* do_scan_is(mask classes, const wchar_t* first, const wchar_t* last) const;
    virtual const wchar_t* do_scan_not(mask classes, const wchar_t* first, const wchar_t* last) const;
    virtual wchar_t do_toupper(wchar_t c) const;
    virtual const wchar_t* do_toupper(wchar_t* first, const wchar_t* last) const;
    virtual wchar_t do_tolower(wchar_t c) const;
    virtual const wchar_t* do_tolower(wchar_t* first, const wchar_t* last) const;
};

}  // namespace zemtc
