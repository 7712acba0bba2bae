// Random values in encrypted columns, beside what an application would expect of them: a number reads as it was
// written, whatever the host types are, and a text as it would in a plain column. TALVO_SEED=4711 takes other values.
#include <cstdlib>
#include <random>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"
#include "Interfaces/Corvane/impl/CSE/EncryptionFixture.hpp"
#include "testing/known_numbers.hpp"

namespace Corvane::ClientEncryption {
namespace {

using namespace std::string_literals;
using testing::digitsOf;

/// The parameter is the connect property `dataFormatSupport`.
class EncryptedValues : public testing::EncryptionFixture, public testing::WithParamInterface<const char*> {
protected:
    void SetUp() override {
        EncryptionFixture::SetUp();
        use("alice", {{"dataFormatSupport", GetParam()}});
        const char* const seed = std::getenv("TALVO_SEED");
        m_random.seed(seed != nullptr ? static_cast<unsigned>(std::atoi(seed)) : 1);
    }

    std::uint64_t below(std::uint64_t limit) { return m_random() % limit; }
    void must(const std::string& sql) { ASSERT_EQ(attempt(sql), "") << sql; }

    std::mt19937_64 m_random;
};

// ---- Numbers

/// Has up to 15 digits with all places of its column, so that a DOUBLE can hold it.
struct Number {
    static constexpr std::size_t PRECISION = 23;  ///< Of the column.

    /// With this many places, at least its own.
    std::string text(int places) const {
        std::string text = digitsOf(magnitude) + std::string(static_cast<std::size_t>(places - scale), '0');
        const auto point = static_cast<std::size_t>(places);
        text.insert(0, text.size() > point ? 0 : point + 1 - text.size(), '0');
        text.insert(text.size() - point, places > 0 ? "." : "");
        return (isNegative ? "-" : "") + text;
    }

    bool isNegative;
    std::uint64_t magnitude;
    int scale;
};

/// The variable of a host type.
struct Variable {
    Corvane_HostType type;
    std::string bytes;
    long long indicator;
};

template <class Value>
Variable variableOf(Corvane_HostType type, const Value& value) {
    return {type, std::string(reinterpret_cast<const char*>(&value), sizeof value), sizeof value};
}

enum Form : std::size_t { Binary64, Text, Integer, Numeric, Packed, DecimalFloat, FORMS };

/// The number, with exactly these places but for `Binary64` and `Integer`.
Variable hold(const Number& number, int places, std::size_t form) {
    const std::string text = number.text(places);
    std::string digits = text;
    std::erase(digits, '.');
    switch (form) {
    case Binary64: return variableOf(CORVANE_HOSTTYPE_DOUBLE, std::strtod(text.c_str(), nullptr));
    case Text: return {CORVANE_HOSTTYPE_UTF8, text, std::ssize(text)};
    case Integer: return variableOf(CORVANE_HOSTTYPE_INT8, std::strtoll(text.c_str(), nullptr, 10));
    case Numeric: return variableOf(CORVANE_HOSTTYPE_NUMERIC, testing::numericOf(digits, places));
    case DecimalFloat:
        return variableOf(CORVANE_HOSTTYPE_DECFLOAT_INTEL, testing::decimalOf(digits + "e-" + std::to_string(places)));
    default: break;
    }
    std::string packed(Number::PRECISION / 2 + 1, number.isNegative ? '\x0D' : '\x0C');
    std::erase(digits, '-');
    digits.insert(0, Number::PRECISION - digits.size(), '0');
    for (std::size_t index = 0; index < digits.size(); index += 2) {
        const char low = index + 1 < digits.size() ? digits[index + 1] : packed.back();
        packed[index / 2] = static_cast<char>((digits[index] & 0xF) << 4 | (low & 0xF));
    }
    const Conversion::PackedDescriptor shape{Number::PRECISION, static_cast<std::uint8_t>(places)};
    return {CORVANE_HOSTTYPE_DECIMAL, packed, shape.code()};
}

class EncryptedNumbers : public EncryptedValues {
protected:
    Corvane_Retcode execute(Variable value) {
        prepared->bindParameter(1, value.type, value.bytes.data(), &value.indicator, std::ssize(value.bytes), false);
        return prepared->execute();
    }

    /// Fills T.V, whose scale this is, with numbers in all forms. An ID is the number's index.
    void insertNumbers(int places) {
        m_numbers.clear();
        m_written.clear();
        while (m_numbers.size() < 60) {
            const auto digits = below(static_cast<std::uint64_t>(16 - places));
            const std::uint64_t magnitude = below(static_cast<std::uint64_t>(Conversion::POWERS_OF_TEN[digits]));
            // Only without places a zero is the same in all forms.
            const std::uint64_t scale = magnitude != 0 ? below(static_cast<std::uint64_t>(places) + 1) : 0;
            const Number number = {magnitude != 0 && below(2) == 0, magnitude, static_cast<int>(scale)};
            const std::size_t form = below(FORMS);
            const std::string id = std::to_string(m_numbers.size());
            m_numbers.push_back(number);
            m_written.push_back(hold(number, number.scale, form == Integer && scale != 0 ? Text : form));
            ASSERT_EQ(prepared->prepare(("INSERT INTO T VALUES (" + id + ", ?)").c_str()), CORVANE_OK);
            ASSERT_EQ(outcome(execute(m_written.back()), prepared), "");
        }
    }

    void expectNumbers(int places) {
        ASSERT_EQ(run("SELECT V, V, V, V, V FROM T ORDER BY ID"), CORVANE_OK);
        Corvane_ResultSet* const rows = statement->getResultSet();
        for (const Number& number : m_numbers) {
            ASSERT_EQ(rows->next(), CORVANE_OK);
            for (const Form form : {Binary64, Text, Integer, Numeric, Packed}) {
                Variable expected = hold(number, places, form);
                std::string bytes(expected.bytes.size(), '\0');
                const Corvane_Retcode result = rows->getObject(form + 1, expected.type, bytes.data(),
                                                               &expected.indicator, std::ssize(bytes), false);
                EXPECT_TRUE(result == CORVANE_OK || (form == Integer && result == CORVANE_DATA_TRUNC));
                const std::size_t first = form == Numeric ? 1 : 0;  // its precision is the column's
                EXPECT_EQ(bytes.substr(first), expected.bytes.substr(first)) << number.text(places) << " form " << form;
            }
        }
    }

    std::vector<Number> m_numbers;
    std::vector<Variable> m_written;
};

TEST_P(EncryptedNumbers, ReadAsTheyWereWrittenAndAreFoundAfterAChangeOfTheEncryption) {
    for (const char* const encryption : {"RANDOM", "DETERMINISTIC"}) {
        const int places = static_cast<int>(below(9));
        SCOPED_TRACE(encryption + (" with the scale " + std::to_string(places)));
        const std::string toDeterministic = "ALTER TABLE T ALTER V CLIENTSIDE ENCRYPTION ON WITH S.K DETERMINISTIC";
        const char* const search = "SELECT count(*) FROM T WHERE V = ?";
        must("CREATE TABLE T (ID INTEGER PRIMARY KEY, V DECIMAL(23," + std::to_string(places) +
             ") CLIENTSIDE ENCRYPTION ON WITH S.K " + encryption + ")");
        insertNumbers(places);
        expectNumbers(places);
        must(toDeterministic);
        expectNumbers(places);
        ASSERT_EQ(prepared->prepare(search), CORVANE_OK);
        for (const Variable& value : m_written) {
            ASSERT_EQ(execute(value), CORVANE_OK);
            EXPECT_NE(testing::rowsOf(prepared->getResultSet()), "0") << "written as " << value.type;
        }

        must("ALTER TABLE T ALTER V CLIENTSIDE ENCRYPTION OFF");
        expectNumbers(places);
        must(toDeterministic);
        expectNumbers(places);
        ASSERT_EQ(prepared->prepare(search), CORVANE_OK);
        for (const Number& number : m_numbers) {
            const auto equal = std::ranges::count(m_numbers, number.text(places),
                                                  [&](const Number& other) { return other.text(places); });
            for (const Form form : {Text, Numeric, Packed, DecimalFloat, number.scale == 0 ? Integer : Text}) {
                ASSERT_EQ(execute(hold(number, number.scale, form)), CORVANE_OK);
                EXPECT_EQ(testing::rowsOf(prepared->getResultSet()), std::to_string(equal))
                    << number.text(places) << " form " << form;
            }
        }
        must("DROP TABLE T");
    }
}

INSTANTIATE_TEST_SUITE_P(DataFormats, EncryptedNumbers, testing::Values("7", "10"));

// ---- Texts

constexpr Corvane_HostType TEXT_TYPES[] = {CORVANE_HOSTTYPE_UTF8, CORVANE_HOSTTYPE_CESU8, CORVANE_HOSTTYPE_UCS2_LE,
                                           CORVANE_HOSTTYPE_UCS4_LE, CORVANE_HOSTTYPE_BINARY};

/// A character in each encoding, cut where a piece may end: in those with surrogates, a pair is two parts.
struct Character {
    using Parts = std::vector<std::string>;

    Parts partsIn(Corvane_HostType type, bool isStoredAsUtf8) const {
        switch (type) {
        case CORVANE_HOSTTYPE_UTF8: return {utf8};
        case CORVANE_HOSTTYPE_UCS2_LE: return ucs2;
        case CORVANE_HOSTTYPE_UCS4_LE: return {std::string(reinterpret_cast<const char*>(&codePoint), 4)};
        default: return isStoredAsUtf8 ? Parts{utf8} : cesu8;
        }
    }

    char32_t codePoint;
    std::string utf8;
    Parts cesu8;
    Parts ucs2;
};

const Character ALPHABET[] = {
    {U'a', "a", {"a"}, {"a\0"s}},
    {U'\u00E9', "\u00E9", {"\u00E9"}, {"\xE9\0"s}},
    {U'\u20AC', "\u20AC", {"\u20AC"}, {"\xAC\x20"}},
    {U'\U0001F600', "\U0001F600", {"\xED\xA0\xBD", "\xED\xB8\x80"}, {"\x3D\xD8", "\0\xDE"s}},
    {U'\U0010FFFF', "\U0010FFFF", {"\xED\xAF\xBF", "\xED\xBF\xBF"}, {"\xFF\xDB", "\xFF\xDF"}},
};

class EncryptedTexts : public EncryptedValues {
protected:
    Corvane_HostType anyType() { return TEXT_TYPES[below(std::size(TEXT_TYPES))]; }

    /// Writes a random text into the only row of T.
    void write(Corvane_HostType type) {
        m_text.clear();
        m_isStoredAsUtf8 = type == CORVANE_HOSTTYPE_UTF8;
        std::string bytes;
        for (std::size_t left = 1 + below(40); left != 0; --left) {
            m_text.push_back(&ALPHABET[below(2) == 0 ? 0 : below(std::size(ALPHABET))]);
            for (const std::string& part : m_text.back()->partsIn(type, m_isStoredAsUtf8)) {
                bytes += part;
            }
        }
        ASSERT_EQ(prepared->prepare("UPDATE T SET V = ?"), CORVANE_OK);
        prepared->bindParameter(1, type, bytes.data(), nullptr, std::ssize(bytes), false);
        ASSERT_EQ(outcome(prepared->execute(), prepared), "");
    }

    /// Reads it from a random position to its end, in pieces of random types.
    void readInPieces() {
        ASSERT_EQ(run("SELECT V FROM T"), CORVANE_OK);
        Corvane_ResultSet* const rows = statement->getResultSet();
        ASSERT_EQ(rows->next(), CORVANE_OK);

        std::size_t next = below(m_text.size());  // the character, and its part, that must come next
        std::size_t part = below(m_text[next]->ucs2.size());
        long long start = 1 + static_cast<long long>(part);
        for (std::size_t index = 0; index < next; ++index) {
            start += std::ssize(m_text[index]->ucs2);
        }
        for (Corvane_Retcode result = CORVANE_DATA_TRUNC; result == CORVANE_DATA_TRUNC; start = 0) {
            const Corvane_HostType type = part != 0 ? CORVANE_HOSTTYPE_UCS2_LE : anyType();
            std::string piece(8 + below(20), '\0');
            long long length = 0;
            result = start != 0 ? rows->getObject(1, type, piece.data(), &length, std::ssize(piece), start, true)
                                : rows->getObject(1, type, piece.data(), &length, std::ssize(piece), true);
            std::size_t at = 0;
            while (next < m_text.size()) {
                const Character::Parts parts = m_text[next]->partsIn(type, m_isStoredAsUtf8);
                if (piece.compare(at, parts[part].size(), parts[part]) != 0) {
                    break;
                }
                at += parts[part].size();
                part = (part + 1) % parts.size();
                next += part == 0 ? 1 : 0;
            }
            // A full buffer of bytes may end in a character, which the next piece repeats.
            EXPECT_TRUE(type == CORVANE_HOSTTYPE_BINARY || piece.find_first_not_of('\0', at) == std::string::npos);
            ASSERT_GT(at, 0U) << "with the type " << type << ": " << testing::errorOf(rows);
        }
        EXPECT_EQ(next, m_text.size());
    }

    std::vector<const Character*> m_text;
    bool m_isStoredAsUtf8 = false;
};

TEST_P(EncryptedTexts, ReadAlikeFromEveryPositionInAnyMixOfTypes) {
    must("CREATE TABLE T (ID INTEGER PRIMARY KEY, V NVARCHAR(80) CLIENTSIDE ENCRYPTION ON WITH S.K RANDOM)");
    must("INSERT INTO T (ID) VALUES (1)");
    for (int count = 0; count < 50 && !HasFailure(); ++count) {
        const Corvane_HostType type = anyType();
        SCOPED_TRACE("written as " + std::to_string(type));
        write(type);
        for (int reading = 0; reading < 5; ++reading) {
            readInPieces();
        }
    }
}

INSTANTIATE_TEST_SUITE_P(DataFormats, EncryptedTexts, testing::Values("7", "10"));

}  // namespace
}  // namespace Corvane::ClientEncryption
