// Links: talvo_text
#include <iconv.h>

#include <random>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "benchmarks/comparison.hpp"
#include "zemt/unicode.hpp"

namespace {

using namespace support::UC;
using Bytes = std::vector<unsigned char>;

constexpr std::size_t megabyte = 1 << 20;

class Iconv {
public:
    Iconv(const char* to, const char* from) : m_handle(iconv_open(to, from)) {}
    Iconv(const Iconv&) = delete;
    Iconv& operator=(const Iconv&) = delete;
    ~Iconv() { iconv_close(m_handle); }

    /// Answers the bytes written.
    std::size_t convert(Bytes& source, Bytes& target) const {
        auto* in = reinterpret_cast<char*>(source.data());
        auto* out = reinterpret_cast<char*>(target.data());
        std::size_t left = source.size();
        std::size_t room = target.size();
        if (iconv(m_handle, &in, &left, &out, &room) != 0) {
            throw std::runtime_error("iconv failed");
        }
        return target.size() - room;
    }

private:
    iconv_t m_handle;
};

/// About a megabyte of the phrases, in random order.
Bytes textOf(const std::vector<std::string_view>& phrases) {
    std::minstd_rand random;
    Bytes text;
    while (text.size() < megabyte) {
        const std::string_view phrase = phrases[random() % phrases.size()];
        text.insert(text.end(), phrase.begin(), phrase.end());
    }
    return text;
}

/// `ours(source, target)` returns the bytes written, which have to be those of iconv.
template <class Convert>
void compareWithIconv(const std::string& work, const Iconv& theirs, Bytes& source, Convert ours) {
    Bytes expected(2 * source.size());
    Bytes target(expected.size());
    if (ours(source, target) != theirs.convert(source, expected) || target != expected) {
        throw std::runtime_error(work + ": the results differ");
    }
    bench::compare(
        {work, "iconv", 3}, [&] { bench::keep(ours(source, target)); },
        [&] { bench::keep(theirs.convert(source, target)); });
}

/// A routine of the template library as a converter of bytes.
template <class In, class Out>
auto onBytes(conversion_result (*convert)(const In*, const In*, const In*&, Out*, Out*, Out*&) noexcept) {
    return [convert](const Bytes& source, Bytes& target) {
        const auto* const in = reinterpret_cast<const In*>(source.data());
        auto* const out = reinterpret_cast<Out*>(target.data());
        const In* inAt = nullptr;
        Out* outAt = nullptr;
        convert(in, in + source.size() / sizeof(In), inAt, out, out + target.size() / sizeof(Out), outAt);
        return static_cast<std::size_t>(outAt - out) * sizeof(Out);
    };
}

auto between(char_encoding from, char_encoding to) {
    return [=](const Bytes& source, Bytes& target) {
        std::size_t written = 0;
        convertString(to, target.data(), target.size(), &written, false, from, source.data(), source.size(), nullptr);
        return written;
    };
}

void compareBothWays(const std::string& kind, Bytes utf8) {
    const Iconv widen("UTF-16LE", "UTF-8");
    const Iconv narrow("UTF-8", "UTF-16LE");
    Bytes utf16(2 * utf8.size());
    utf16.resize(widen.convert(utf8, utf16));

    compareWithIconv("UTF-8 to UTF-16, 1 MB " + kind, widen, utf8, onBytes(zemtc::UC::convertToUTF16));
    compareWithIconv("UTF-16 to UTF-8, 1 MB " + kind, narrow, utf16, onBytes(zemtc::UC::convertFromUTF16));
    compareWithIconv("UTF-8 to UCS-2, 1 MB " + kind, widen, utf8, between(UTF8, UCS2Swapped));
    compareWithIconv("UCS-2 to UTF-8, 1 MB " + kind, narrow, utf16, between(UCS2Swapped, UTF8));
}

}  // namespace

void bench::run() {
    compareBothWays("ASCII", textOf({"SELECT name, city FROM customers ", "WHERE id = 4711 ", "ORDER BY 1;\n"}));
    compareBothWays("accented",
                    textOf({"The order was shipped on Monday. ", "Größere Änderungen kosten 12 € im Monat. ",
                            "La commande a été livrée à l'hôtel. ", "El pedido se envió el lunes. "}));
    // More than half of these bytes are not ASCII, and the script changes every few words.
    compareBothWays("mixed", textOf({"The order was shipped on Monday. ", "Größere Änderungen für 12 € ",
                                     "livré à l'hôtel, ", "Заказ отправлен в понедельник. ", "Η παραγγελία εστάλη ",
                                     "注文は月曜日に発送されました。", "thanks 😀 "}));
}
