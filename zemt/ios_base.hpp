// What all streams have in common whatever their character type: format, state, exception mask and user words.
#pragma once

#include <cstdint>

#include "zemt/iosfwd.hpp"

namespace zemtc {
namespace impl {

// The values of these four types are the constants of `ios_base`.
enum IosFmtflags : std::uint32_t {};
enum IosIostate : std::uint32_t {};
enum IosOpenmode : std::uint32_t {};
enum IosSeekdir : std::uint32_t {};

template <class T>
inline constexpr bool isIosBitmask = false;
template <>
inline constexpr bool isIosBitmask<IosFmtflags> = true;
template <>
inline constexpr bool isIosBitmask<IosIostate> = true;
template <>
inline constexpr bool isIosBitmask<IosOpenmode> = true;

template <class T>
concept IosBitmask = isIosBitmask<T>;

template <IosBitmask T>
constexpr T operator|(T a, T b) noexcept {
    return T{static_cast<std::uint32_t>(a) | static_cast<std::uint32_t>(b)};
}

template <IosBitmask T>
constexpr T operator&(T a, T b) noexcept {
    return T{static_cast<std::uint32_t>(a) & static_cast<std::uint32_t>(b)};
}

template <IosBitmask T>
constexpr T operator~(T a) noexcept {
    return T{~static_cast<std::uint32_t>(a)};
}

template <IosBitmask T>
constexpr T& operator|=(T& a, T b) noexcept {
    return a = a | b;
}

template <IosBitmask T>
constexpr T& operator&=(T& a, T b) noexcept {
    return a = a & b;
}

/// The source name that failures of the stream state carry. It and its line numbers are part of the error texts.
inline constexpr const char* iosSourceName = "zemt/ios";

}  // namespace impl

/// The base of every stream. It has no lock: one stream is used by one thread at a time.
class ios_base {
public:
    using fmtflags = impl::IosFmtflags;
    using iostate = impl::IosIostate;
    using openmode = impl::IosOpenmode;
    using seekdir = impl::IosSeekdir;

    static constexpr fmtflags boolalpha{0x0001};
    static constexpr fmtflags dec{0x0002};
    static constexpr fmtflags fixed{0x0004};
    static constexpr fmtflags hex{0x0008};
    static constexpr fmtflags internal{0x0010};
    static constexpr fmtflags left{0x0020};
    static constexpr fmtflags oct{0x0040};
    static constexpr fmtflags right{0x0080};
    static constexpr fmtflags scientific{0x0100};
    static constexpr fmtflags showbase{0x0200};
    static constexpr fmtflags showpoint{0x0400};
    static constexpr fmtflags showpos{0x0800};
    static constexpr fmtflags skipws{0x1000};
    static constexpr fmtflags unitbuf{0x2000};
    static constexpr fmtflags uppercase{0x4000};
    static constexpr fmtflags adjustfield = left | right | internal;
    static constexpr fmtflags basefield = dec | hex | oct;
    static constexpr fmtflags floatfield = fixed | scientific;

    static constexpr iostate goodbit{0};
    static constexpr iostate badbit{1};    ///< The buffer is missing or has failed; data may be lost.
    static constexpr iostate eofbit{2};    ///< The input is at its end.
    static constexpr iostate failbit{4};   ///< Nothing, or not the expected thing, was read or written.
    static constexpr iostate anyerror{0};  ///< Despite its name, not the union of the error bits.

    static constexpr openmode app{1};
    static constexpr openmode ate{2};
    static constexpr openmode binary{4};
    static constexpr openmode in{8};
    static constexpr openmode out{16};
    static constexpr openmode trunc{32};
    static constexpr openmode write_through{64};  ///< Files only, and only together with `out`.

    static constexpr seekdir beg{0};
    static constexpr seekdir cur{1};
    static constexpr seekdir end{2};

    /// What a stream throws when its state meets its exception mask; defined in "zemt/stdexcept.hpp".
    class failure;

    /// Marks the start-up of the stream layer. The console streams arise on first use, so it has nothing to do.
    class Init {
    public:
        static inline int s_refcount_ = 0;
        static inline bool s_synced_with_stdio_ = true;
    };

    /// One user word.
    struct PIWords {
        void* pointer_word;
        long long_word;
    };

    ios_base(const ios_base&) = delete;
    ios_base& operator=(const ios_base&) = delete;
    virtual ~ios_base();

    // Format. Each setter returns the value that it replaces.

    fmtflags flags() const noexcept { return flags_; }
    fmtflags flags(fmtflags all) noexcept { return replace_(flags_, all); }
    fmtflags setf(fmtflags bits) noexcept { return flags(flags_ | bits); }
    fmtflags setf(fmtflags bits, fmtflags field) noexcept { return flags((flags_ & ~field) | (bits & field)); }
    void unsetf(fmtflags bits) noexcept { flags_ &= ~bits; }

    streamsize precision() const noexcept { return precision_; }
    streamsize precision(streamsize digits) noexcept { return replace_(precision_, digits); }

    /// The least number of characters of the next padded insertion, which resets it to 0.
    streamsize width() const noexcept { return width_; }
    streamsize width(streamsize count) noexcept { return replace_(width_, count); }

    // User words. Indexes are never negative, and a reference holds until the words grow.

    /// A word index that no other caller gets; the first one is 5. Any thread may call it.
    static int xalloc() noexcept;
    long& iword(int index) { return grow_words_(index, true).long_word; }
    void*& pword(int index) { return grow_words_(index, false).pointer_word; }

    /// The word at `index`. The first 8 lie in the stream; beyond them the words grow to exactly `index + 1`. When
    /// that is impossible the stream goes bad and a spare word is handed out, with the wanted half zeroed.
    PIWords& grow_words_(int index, bool longWordWanted);

    [[noreturn]] static void throwIOSFailure(const char* file, int line, const char* text);
    [[noreturn]] static void throwNullFacetPointer(const char* file, int line);

protected:
    static constexpr int inline_word_count = 8;

    ios_base() noexcept = default;

    /// Gives precision, width and flags the values of a fresh stream.
    void init_() noexcept {
        precision_ = 6;
        width_ = 0;
        flags_ = skipws | dec;
    }

    /// A block of `count` words, not zeroed; null when memory runs out.
    static PIWords* allocate_words_(int count) noexcept;
    static void deallocate_words_(PIWords* block) noexcept;
    /// Gives the heap block back, if there is one, and leaves the stream without words.
    void deallocate_words_() noexcept;

    int word_count() const noexcept { return word_count_; }
    /// Copies the words of `source` into `block`, which the stream then owns; null stands for the inline array.
    void copy_words_(const ios_base& source, PIWords* block) noexcept;
    /// Exchanges everything but the state.
    void swap_format_(ios_base& other) noexcept;

    template <class T>
    static T replace_(T& field, T value) noexcept {
        const T previous = field;
        field = value;
        return previous;
    }

    streamsize precision_ = 0;
    streamsize width_ = 0;
    fmtflags flags_ = skipws | dec;
    iostate exception_mask_ = goodbit;
    iostate state_ = goodbit;

private:
    PIWords& refuse_word_(bool longWordWanted, int line, const char* text);

    PIWords fallback_word_{};
    /// Unset until the first word is asked for: hardly any stream uses one, and many live for a single line.
    PIWords inline_words_[inline_word_count];
    /// 0 until then, and above `inline_word_count` exactly while a heap block serves.
    int word_count_ = 0;
    PIWords* words_ = inline_words_;  ///< The inline array or a block from the stream allocator.
};

namespace impl {

/// The facet that a stream has cached; throws `null_pointer` when the locale had none.
template <class Facet>
const Facet& checkFacet(const Facet* facet) {
    if (facet == nullptr) [[unlikely]] {
        ios_base::throwNullFacetPointer(iosSourceName, 81);
    }
    return *facet;
}

}  // namespace impl

/// A position in a stream: an offset and the conversion state there. Failing seeks return the offset -1.
template <class State>
class fpos {
public:
    constexpr fpos(streamoff offset = 0) noexcept : offset_(offset) {}  // NOLINT(google-explicit-constructor)
    constexpr operator streamoff() const noexcept { return offset_; }   // NOLINT(google-explicit-constructor)

    State state() const noexcept { return state_; }
    void state(State conversionState) noexcept { state_ = conversionState; }

private:
    streamoff offset_;
    State state_{};
};

}  // namespace zemtc
