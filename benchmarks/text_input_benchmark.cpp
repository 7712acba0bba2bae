// Texts and bytes through a translator into a request, against the least that the work takes.
// Links: talvo_client OpenSSL::Crypto
#include <openssl/crypto.h>

#include <cstdio>
#include <cstdlib>

#include "Interfaces/Corvane/Conversion/TranslatorBench.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "benchmarks/comparison.hpp"

namespace {

using Type = Corvane::Conversion::Translator::TypeCode;
using bench::keep;

constexpr std::size_t LARGE = 65536;

/// One value that is bound to a parameter, and written again and again.
class Sender : public testing::TranslatorBench {
public:
    Sender(Type column, Corvane_HostType hostType, std::string value)
        : m_value(std::move(value)),
          m_length(static_cast<long long>(m_value.size())),
          m_parameter{hostType, m_value.data(), &m_length, m_length},
          m_translator(translatorFor({column})) {
        setRoom(2 * LARGE);
    }

    void operator()() {
        part.discardRow();
        if (m_translator->translateInput(part, m_parameter, item, 0, 0, m_parameter.scale) != CORVANE_OK) {
            std::abort();
        }
        keep(part);
    }

private:
    std::string m_value;
    long long m_length;
    Corvane::Parameter m_parameter;
    Translator::Pointer m_translator;
};

template <class Theirs>
void compareSending(const bench::Goal& goal, Type column, Corvane_HostType hostType, const std::string& value,
                    Theirs theirs) {
    Sender sender(column, hostType, value);
    bench::compare(goal, std::ref(sender), theirs);
}

/// `LARGE` bytes of letters, in which with `accented` every tenth is an e with an acute accent.
std::string letters(bool wide, bool accented) {
    std::string text;
    for (std::size_t i = 0; text.size() + 2 <= LARGE; ++i) {
        const bool isAccented = accented && i % 10 == 9;
        const char letter = isAccented ? '\xE9' : static_cast<char>('a' + i % 26);
        text += wide ? std::string{letter, '\0'} : isAccented ? "\xC3\xA9" : std::string{letter};
    }
    return text;
}

}  // namespace

void bench::run() {
    std::vector<char> target(2 * LARGE);

    const std::string word = "twenty plain letters";
    testing::TranslatorBench bare;
    compareSending({"20 bytes of UTF-8", "the part alone", 0.2}, Type::NVARCHAR, CORVANE_HOSTTYPE_UTF8, word, [&] {
        bare.part.discardRow();
        bare.part.addParameter(Type::STRING, word.size());
        std::memcpy(bare.part.valuePosition(), word.data(), word.size());
        bare.part.closeValue();
        keep(bare.part);
    });

    for (const bool wide : {false, true}) {
        for (const bool accented : {false, true}) {
            const std::string text = letters(wide, accented);
            const std::string work =
                std::string("64 KB of ") + (wide ? "UCS-2" : "UTF-8") + (accented ? ", accented" : "");
            compareSending(
                {work, "convertString", 0.4}, Type::NVARCHAR, wide ? CORVANE_HOSTTYPE_UCS2_LE : CORVANE_HOSTTYPE_UTF8,
                text, [&] {
                    keep(support::UC::convertString(support::UC::CESU8, target.data(), target.size(), nullptr, false,
                                                    wide ? support::UC::UCS2Swapped : support::UC::UTF8, text.data(),
                                                    text.size(), nullptr));
                });
        }
    }

    const std::string plain = letters(false, false);
    const auto copy = [&] { keep(std::memcpy(target.data(), plain.data(), plain.size())); };
    compareSending({"64 KB as CESU8", "memcpy", 0.9}, Type::NVARCHAR, CORVANE_HOSTTYPE_CESU8, plain, copy);
    compareSending({"64 KB as BINARY", "memcpy", 0.9}, Type::VARBINARY, CORVANE_HOSTTYPE_BINARY, plain, copy);
    compareSending({"64 KB as ASCII", "memcpy", 0.25}, Type::NVARCHAR, CORVANE_HOSTTYPE_ASCII, plain, copy);
    compareSending({"64 KB as UTF8", "memcpy", 0.15}, Type::NVARCHAR, CORVANE_HOSTTYPE_UTF8, plain, copy);

    std::string digits;
    for (std::size_t i = 0; i < LARGE; ++i) {
        digits += "0123456789abcdefABCDEF"[i * i / 7 % 22];
    }
    compareSending({"64 KB of hexadecimal text", "OPENSSL_hexstr2buf_ex", 2}, Type::VARBINARY, CORVANE_HOSTTYPE_ASCII,
                   digits, [&] {
                       keep(OPENSSL_hexstr2buf_ex(reinterpret_cast<unsigned char*>(target.data()), target.size(),
                                                  nullptr, digits.c_str(), '\0'));
                   });

    long long number = 123456789012345678;
    compareSending({"an INT8 of 18 digits as text", "snprintf", 1.5}, Type::NVARCHAR, CORVANE_HOSTTYPE_INT8,
                   {reinterpret_cast<const char*>(&number), sizeof(number)}, [&] {
                       keep(number);
                       keep(std::snprintf(target.data(), target.size(), "%lld", number));
                   });
}
