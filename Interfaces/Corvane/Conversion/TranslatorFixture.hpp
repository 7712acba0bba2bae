// Tests translators without a server: a description and a value go in, the bytes of the part or the error come out.
//
//     EXPECT_EQ(send({Type::INT}, HostInput::of(CORVANE_HOSTTYPE_INT2, std::int16_t{7})), "03 07 00 00 00");
//     EXPECT_EQ(send({Type::INT}, HostInput::text(CORVANE_HOSTTYPE_UCS2_LE, u"x")), "error
//     InvalidNumberStringWithValue");
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "Interfaces/Corvane/Conversion/TranslatorBench.hpp"
#include "testing/hex.hpp"

namespace testing {

/// A value and its binding. The bytes are exactly as long as given, so that the address sanitizer sees a read after
/// them.
struct HostInput {
    /// With its length as indicator.
    static HostInput bytes(Corvane_HostType type, std::string_view content) {
        const auto size = static_cast<long long>(content.size());
        return {type, {content.begin(), content.end()}, size, size};
    }
    static HostInput hex(Corvane_HostType type, std::string_view digits) {
        const std::vector<std::uint8_t> content = fromHex(digits);
        return bytes(type, std::string(content.begin(), content.end()));
    }
    /// A number or a structure, without an indicator.
    template <class T>
    static HostInput of(Corvane_HostType type, const T& value) {
        return bytes(type, {reinterpret_cast<const char*>(&value), sizeof(value)}).withIndicator(std::nullopt);
    }
    /// A DECIMAL with its shape in the indicator.
    static HostInput packed(std::string_view digits, int precision, int scale) {
        return hex(CORVANE_HOSTTYPE_DECIMAL, digits).withIndicator(0x40000000 | precision << 8 | scale);
    }
    /// A text in the encoding of any text type.
    static HostInput text(Corvane_HostType type, std::u16string_view units);
    static HostInput text(Corvane_HostType type, std::string_view ascii) {
        return text(type, std::u16string(ascii.begin(), ascii.end()));
    }

    HostInput withIndicator(std::optional<long long> value) const { return with(&HostInput::indicator, value); }
    HostInput withLength(long long value) const { return with(&HostInput::length, value); }
    HostInput withScale(std::int32_t value) const { return with(&HostInput::scale, value); }
    HostInput terminated() const { return with(&HostInput::terminate, true); }
    HostInput withoutAddress() const { return with(&HostInput::hasAddress, false); }

    template <class T>
    HostInput with(T HostInput::*member, const std::type_identity_t<T>& value) const {
        HostInput copy = *this;
        copy.*member = value;
        return copy;
    }

    /// Points into this object.
    Corvane::Parameter binding() {
        Corvane::Parameter parameter;
        parameter.hostType = type;
        parameter.address = !hasAddress ? nullptr : content.empty() ? static_cast<void*>(this) : content.data();
        parameter.indicators = indicator ? &*indicator : nullptr;
        parameter.length = length;
        parameter.scale = scale;
        parameter.terminate = terminate;
        return parameter;
    }

    Corvane_HostType type = CORVANE_HOSTTYPE_NOT_SET;
    std::vector<char> content = {};
    std::optional<long long> indicator = {};
    long long length = 0;
    std::int32_t scale = Corvane::Conversion::NO_SCALE;
    bool terminate = false;
    bool hasAddress = true;
};

inline constexpr Corvane_HostType TEXT_HOST_TYPES[] = {
    CORVANE_HOSTTYPE_ASCII,   CORVANE_HOSTTYPE_UTF8,    CORVANE_HOSTTYPE_CESU8,  CORVANE_HOSTTYPE_UCS2_BE,
    CORVANE_HOSTTYPE_UCS2_LE, CORVANE_HOSTTYPE_UCS4_BE, CORVANE_HOSTTYPE_UCS4_LE};

inline HostInput HostInput::text(Corvane_HostType type, std::u16string_view units) {
    const bool isUtf8 = type == CORVANE_HOSTTYPE_UTF8;
    const bool isBig = type == CORVANE_HOSTTYPE_UCS2_BE || type == CORVANE_HOSTTYPE_UCS4_BE;
    const std::size_t width = support::UC::terminatorSize(Corvane::Conversion::hostTypeInfo(type).encoding);
    std::string encoded;
    for (std::size_t i = 0; i < units.size(); ++i) {
        std::uint32_t code = units[i];
        if ((isUtf8 || width == 4) && code >> 10 == 0x36 && i + 1 < units.size() && units[i + 1] >> 10 == 0x37) {
            code = 0x10000 + ((code & 0x3FFU) << 10) + (units[++i] & 0x3FFU);
        }
        if ((isUtf8 || type == CORVANE_HOSTTYPE_CESU8) && code >= 0x80) {
            const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
            encoded += static_cast<char>(0xFF80U >> more | code >> 6 * more);
            for (int shift = 6 * (more - 1); shift >= 0; shift -= 6) {
                encoded += static_cast<char>(0x80 | (code >> shift & 0x3F));
            }
            continue;
        }
        for (std::size_t byte = 0; byte < width; ++byte) {
            encoded += static_cast<char>(code >> 8 * (isBig ? width - 1 - byte : byte));
        }
    }
    return bytes(type, encoded);
}

/// Translates a value into the bench's part, which is emptied before.
inline Corvane_Retcode translate(TranslatorBench& bench, const Corvane::Conversion::Translator& translator,
                                 HostInput input) {
    bench.reset();
    return translator.translateInput(bench.part, input.binding(), bench.item, 0, 0, input.scale);
}

class TranslatorFixture : public Test, public TranslatorBench {
protected:
    using Type = Communication::Protocol::DataTypeCodeEnum;

    /// Translates a value into an empty part, and returns its `outcome`.
    std::string send(const Column& column, const HostInput& input) { return send(*translatorFor(column), input); }
    std::string send(const Translator& translator, HostInput input) {
        reset();
        const std::vector<char> before = input.content;
        const Corvane_Retcode result = translator.translateInput(part, input.binding(), item, 0, 0, input.scale);
        EXPECT_EQ(input.content, before) << "the application's buffer has changed";
        EXPECT_TRUE(result == CORVANE_OK || part.getRowOffset() == 0) << "a failed value was closed";
        return outcome(result);
    }

    /// Puts the pieces of one value, up to the first that fails, and returns the `outcome`.
    std::string sendPieces(const Column& column, std::vector<HostInput> pieces) {
        const Translator::Pointer translator = translatorFor(column);
        reset();
        long long offset = 0;
        for (HostInput& piece : pieces) {
            const Corvane::Parameter binding = piece.binding();
            bool isNull = false;
            bool isWhole = false;
            const Corvane_Retcode result = translator->putData(part, binding.address, binding.indicators, binding,
                                                               offset, isNull, isWhole, item, piece.scale, nullptr);
            if (result != CORVANE_OK) {
                return outcome(result);
            }
            offset = Corvane::Conversion::LATER_PIECE;
        }
        part.closeValue();
        return outcome(CORVANE_OK);
    }

    /// - "1D 02 41 42": the closed values of the row;
    /// - "encrypted 01 41 42": the plain bytes of one encrypted value;
    /// - "error ConversionFailed", or "overflow NumericOverflowWithValue" for CORVANE_OVERFLOW: the row of the error
    /// table. `errorText` has the message;
    /// - "full" for CORVANE_BUFFER_FULL.
    std::string outcome(Corvane_Retcode result) {
        const std::size_t errors = item.error().recordCount();
        EXPECT_EQ(errors, result == CORVANE_NOT_OK || result == CORVANE_OVERFLOW ? 1U : 0U) << errorText();
        switch (result) {
        case CORVANE_OK: break;
        case CORVANE_NOT_OK: return "error " + errorName();
        case CORVANE_OVERFLOW: return "overflow " + errorName();
        case CORVANE_BUFFER_FULL: return "full";
        default: return "result " + std::to_string(result);
        }
        EXPECT_EQ(part.getHeaderLength(), 0U) << "a value was left open";
        const std::string_view row = written();
        if (row.empty() || row[0] != static_cast<char>(Type::CIPHERTEXT)) {
            return toHex(row.data(), row.size());
        }
        const unsigned char* const prefix = reinterpret_cast<const unsigned char*>(row.data()) + 1;
        const unsigned char* const cipherText = Translator::getEncryptedData(prefix);
        EXPECT_EQ(cipherText + Translator::getEncryptedDataLength(prefix), prefix - 1 + row.size());
        std::string plain(cipherText + ToyCipher::IV_LENGTH, prefix - 1 + row.size());
        ToyCipher::scramble(plain.data(), plain.size());
        return "encrypted " + toHex(plain.data(), plain.size());
    }

    std::string errorText() { return item.error().getErrorText(); }

    /// The name of the error whose format fits the first error best.
    std::string errorName() {
        const std::string text = errorText();
        const char* best = "unknown";
        std::size_t mostLetters = 0;
        for (const Row& row : ROWS) {
            const std::size_t letters = row.sqlCode == item.error().getErrorCode() ? match(row.format, text) : 0;
            if (letters > mostLetters) {
                mostLetters = letters;
                best = row.name;
            }
        }
        return best;
    }

private:
    struct Row {
        const char* name;
        std::int32_t sqlCode;
        const char* format;
    };
    static constexpr Row ROWS[] = {
#define CORVANE_ERROR(code, Name, sqlCode, sqlState, format) {#Name, sqlCode, format},
#include "Interfaces/Corvane/impl/errors/ErrorTable.inc"
#undef CORVANE_ERROR
    };

    /// Returns how many characters the format has outside its placeholders, or 0 unless all are in the text.
    static std::size_t match(std::string_view format, std::string_view text) {
        std::size_t letters = 0;
        while (!format.empty()) {
            const std::string_view literal = format.substr(0, format.find('%'));
            const std::size_t at = text.find(literal);
            if (at == std::string_view::npos) {
                return 0;
            }
            letters += literal.size();
            text.remove_prefix(at + literal.size());
            format.remove_prefix(std::min(format.find_first_of("sdu", literal.size()), format.size() - 1) + 1);
        }
        return letters;
    }
};

}  // namespace testing
