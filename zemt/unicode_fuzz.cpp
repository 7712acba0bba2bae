// Hands any bytes to each of the Unicode conversions. All buffers have their exact size, so that the address sanitizer
// sees a step beyond them.
#include <algorithm>
#include <vector>

#include "testing/require.hpp"
#include "zemt/unicode.hpp"

namespace {

using namespace zemtc::UC;
using testing::require;

struct Outcome {
    conversion_result result = target_exhausted;
    std::ptrdiff_t consumed = 0;
    std::vector<unsigned char> written;

    bool operator==(const Outcome&) const = default;
};

/// Converts with `room` units at a time, and resumes as long as only the room was lacking.
template <class In, class Out, class Convert>
Outcome convertInPieces(const std::vector<In>& source, std::size_t room, Convert convert) {
    Outcome outcome;
    std::vector<Out> dest(room);
    while (outcome.result == target_exhausted) {
        const In* sourceAt = nullptr;
        Out* destAt = nullptr;
        outcome.result = convert(source.data() + outcome.consumed, source.data() + source.size(), sourceAt, dest.data(),
                                 dest.data() + room, destAt);
        outcome.consumed = sourceAt - source.data();
        outcome.written.insert(outcome.written.end(), reinterpret_cast<unsigned char*>(dest.data()),
                               reinterpret_cast<unsigned char*>(destAt));
    }
    return outcome;
}

/// The outcome doesn't depend on how the room is handed out.
template <class In, class Out, class Convert>
void check(const std::uint8_t* data, std::size_t size, Convert convert) {
    std::vector<In> source(size / sizeof(In));
    std::copy_n(data, source.size() * sizeof(In), reinterpret_cast<std::uint8_t*>(source.data()));
    const Outcome atOnce = convertInPieces<In, Out>(source, 2 * size + 6, convert);
    require((atOnce.result == success) == (atOnce.consumed == std::ssize(source)));
    require(convertInPieces<In, Out>(source, 6, convert) == atOnce);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    check<unsigned char, unsigned short>(data, size, convertToUTF16);
    check<unsigned short, unsigned char>(data, size, convertFromUTF16);
    check<unsigned char, unsigned int>(data, size, convertToUCS4);
    check<unsigned int, unsigned char>(data, size, convertFromUCS4);
    check<signed char, unsigned char>(data, size, convertFromASCII);
    std::size_t count = 0;
    check<unsigned char, signed char>(data, size,
                                      [&](auto&&... ranges) { return convertToASCII(ranges..., '?', count); });
    check<unsigned char, usc2_bytes>(data, size,
                                     [](auto&&... ranges) { return kernelConvertToUTF16(ranges..., false); });
    check<usc2_bytes, unsigned char>(data, size, [](auto first, auto last, auto& at, auto&&... dest) {
        return kernelConvertFromUTF16(first, last, at, false, dest...);
    });

    const unsigned char* next = nullptr;
    std::size_t bytes = 0;
    bytelen(data, data + size, next, count, bytes);
    require(count <= bytes && bytes <= size);
    return 0;
}
