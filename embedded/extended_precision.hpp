#pragma once

namespace embedded {

/// SQLite converts between numbers and texts with `long double`, and relies on all its bits. Windows starts each thread
/// with only those of a `double` switched on: the calling thread has them all while one of these lives.
class ExtendedPrecision {
#ifdef _WIN32
public:
    ExtendedPrecision() noexcept {
        constexpr unsigned short allBits = 0x300;
        asm volatile("fnstcw %0" : "=m"(former_));
        const unsigned short extended = former_ | allBits;
        asm volatile("fldcw %0" : : "m"(extended));
    }
    ~ExtendedPrecision() {
        asm volatile("fldcw %0" : : "m"(former_));
    }
    ExtendedPrecision(const ExtendedPrecision&) = delete;
    ExtendedPrecision& operator=(const ExtendedPrecision&) = delete;

private:
    unsigned short former_;  ///< The control word, which belongs to the host.
#endif
};

}  // namespace embedded
