// Character, binary and spatial parameters, whole and in pieces.
#include <cmath>

#include "Interfaces/Corvane/Conversion/TranslatorFixture.hpp"
#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "testing/api_fixture.hpp"
#include "testing/failing_allocator.hpp"

namespace Corvane::Conversion {
namespace {

using namespace testing;
using Type = Communication::Protocol::DataTypeCodeEnum;

constexpr Corvane_HostType ASCII = CORVANE_HOSTTYPE_ASCII;
constexpr Corvane_HostType SEVEN_BIT = CORVANE_HOSTTYPE_ASCII_7BIT;
constexpr Corvane_HostType BINARY = CORVANE_HOSTTYPE_BINARY;
constexpr Corvane_HostType UTF8 = CORVANE_HOSTTYPE_UTF8;
constexpr Corvane_HostType CESU8 = CORVANE_HOSTTYPE_CESU8;
constexpr Corvane_HostType UCS2_BE = CORVANE_HOSTTYPE_UCS2_BE;
constexpr Corvane_HostType UCS2_LE = CORVANE_HOSTTYPE_UCS2_LE;
constexpr Corvane_HostType UCS4_BE = CORVANE_HOSTTYPE_UCS4_BE;
constexpr Corvane_HostType UCS4_LE = CORVANE_HOSTTYPE_UCS4_LE;

const Column TEXT = {Type::NVARCHAR};
const Column BYTES = {Type::VARBINARY};
const Column SECRET_TEXT = {Type::NVARCHAR, 40, 0, Column::Deterministic};

HostInput hex(Corvane_HostType type, std::string_view digits) {
    return HostInput::hex(type, digits);
}

std::string hexOf(std::string_view bytes) {
    return toHex(bytes.data(), bytes.size());
}

/// A STRING field with the short header, and with the long one.
std::string field(std::string_view text) {
    return hexOf("\x1D" + (static_cast<char>(text.size()) + std::string(text)));
}
std::string longField(std::string_view text) {
    const std::string header = {'\x1D', '\xF7', static_cast<char>(text.size()), static_cast<char>(text.size() >> 8),
                                0,      0};
    return hexOf(header + std::string(text));
}

std::string cesu8Of(std::u16string_view text) {
    const std::vector<char> bytes = HostInput::text(CESU8, text).content;
    return {bytes.begin(), bytes.end()};
}

std::vector<HostInput> piecesOf(Corvane_HostType type, std::initializer_list<std::string_view> texts) {
    std::vector<HostInput> pieces;
    for (const std::string_view text : texts) {
        pieces.push_back(HostInput::text(type, text));
    }
    return pieces;
}

struct Case {
    HostInput input;
    std::string outcome;
};

class TextAndBytes : public TranslatorFixture {
protected:
    void expect(const Column& column, std::initializer_list<Case> cases) {
        for (const Case& each : cases) {
            EXPECT_EQ(send(column, each.input), each.outcome) << "row " << &each - cases.begin();
        }
    }
};

// ---- Whole texts

using WholeText = TextAndBytes;

TEST_F(WholeText, BecomesCesu8) {
    expect(TEXT, {
                     {hex(ASCII, "63 61 66 E9"), "1D 05 63 61 66 C3 A9"},
                     {hex(SEVEN_BIT, "63 61 66 E9"), "error NotAscii"},
                     {hex(UTF8, "F0 9F 98 80"), "1D 06 ED A0 BD ED B8 80"},
                     {hex(UTF8, "41 00 42"), "1D 03 41 00 42"},
                     {hex(UTF8, "C1 81 E0 83 A9"), "1D 03 41 C3 A9"},
                     {hex(UTF8, "ED A0 BD"), "1D 03 ED A0 BD"},
                     {hex(UTF8, "F8 88 80 80 80"), "1D 06 ED AF 80 ED B0 80"},
                     {hex(UCS2_BE, "D8 3D DE 00 D8 3D"), "1D 09 ED A0 BD ED B8 80 ED A0 BD"},
                     {hex(UCS2_LE, "41 00 42"), "1D 01 41"},
                     {hex(UCS4_BE, "00 01 F6 00"), "1D 06 ED A0 BD ED B8 80"},
                     {hex(UCS4_LE, "00 00 11 00 41"), "1D 06 ED A0 80 ED B0 80"},
                     {hex(CESU8, "FC 80"), "1D 02 FC 80"},
                     {hex(BINARY, "C0 80 20"), "1D 03 C0 80 20"},
                 });
}

TEST_F(WholeText, IsRefusedRatherThanCutWhenItIsMalformed) {
    for (const char* const bytes : {"4D FC 6C 6C 65 72", "E9 20 61", "41 80 42", "41 C3", "C3 41", "F0 9F 98"}) {
        EXPECT_EQ(send(TEXT, hex(UTF8, bytes)), "error ConversionFailed") << bytes;
    }
    EXPECT_EQ(errorText(), "Conversion of parameter/column (1) from data type UTF8 to NVARCHAR failed");
}

TEST_F(WholeText, IsTheSameInAllEncodingsWhereverItsLettersFallInABlock) {
    for (const std::u16string_view letter : {u"é", u"€", u"😀"}) {
        for (std::size_t at = 0; at < 200; at += 7) {
            const std::u16string text =
                std::u16string(at, u'a') + std::u16string(letter) + std::u16string(200 - at, u'z');
            for (const Corvane_HostType type : {UTF8, CESU8, UCS2_BE, UCS2_LE, UCS4_BE, UCS4_LE}) {
                ASSERT_EQ(send(TEXT, HostInput::text(type, text)), field(cesu8Of(text))) << type << " at " << at;
            }
        }
    }
}

TEST_F(WholeText, GetsItsHeaderByTheConvertedLength) {
    setRoom(70000);
    EXPECT_THAT(send(TEXT, HostInput::bytes(ASCII, std::string(122, '\xE9') + 'a')), StartsWith("1D F5 C3 A9"));
    EXPECT_THAT(send(TEXT, HostInput::bytes(ASCII, std::string(123, '\xE9'))), StartsWith("1D F6 F6 00 C3 A9"));
    EXPECT_THAT(send(TEXT, HostInput::bytes(ASCII, std::string(32768, '\xE9'))), StartsWith("1D F7 00 00 01 00 C3"));
}

TEST_F(WholeText, EndsWhereItsBindingSays) {
    for (const Corvane_HostType type : TEXT_HOST_TYPES) {
        SCOPED_TRACE(type);
        const HostInput zeroInside = HostInput::text(type, std::string_view("AB\0C", 4));
        const HostInput unterminated = HostInput::text(type, "AB");
        expect(TEXT, {
                         {zeroInside.withIndicator(CORVANE_NTS), field("AB")},
                         {zeroInside.withIndicator(CORVANE_NTS).withLength(0), field("AB")},
                         {zeroInside.withIndicator({}).terminated(), field("AB")},
                         {zeroInside.withIndicator({}), "1D 04 41 42 00 43"},
                         {zeroInside.withLength(1).terminated(), "1D 04 41 42 00 43"},
                         {unterminated.withIndicator(CORVANE_NTS), field("AB")},
                         {unterminated.withIndicator(-7), "error InvalidLengthIndicator"},
                         {unterminated.withIndicator({}).withLength(-1), "error InvalidLengthIndicator"},
                     });
    }
    EXPECT_EQ(send(TEXT, hex(BINARY, "41 00").withIndicator(CORVANE_NTS)), "error InvalidLengthIndicator");
    EXPECT_EQ(send(TEXT, hex(BINARY, "41 00").withIndicator({}).terminated()), "1D 02 41 00");
}

TEST_F(WholeText, FollowsTheSettingsForBlanks) {
    for (const Corvane_HostType type : TEXT_HOST_TYPES) {
        SCOPED_TRACE(type);
        const auto sent = [&](bool chop, bool space, const char* text) {
            connection.chopBlanksInput = chop;
            connection.spaceOption = space;
            return send(TEXT, HostInput::text(type, text));
        };
        EXPECT_EQ(sent(false, false, " A  "), field(" A  "));
        EXPECT_EQ(sent(true, false, " A  "), field(" A"));
        EXPECT_EQ(sent(true, false, "  "), field(""));
        EXPECT_EQ(sent(true, true, "  "), field(" "));
        EXPECT_EQ(sent(false, true, ""), field(" "));
    }
    EXPECT_EQ(send(TEXT, hex(UCS4_LE, "41 00")), field(" "));
    EXPECT_EQ(send(TEXT, hex(BINARY, "")), field(""));
}

TEST_F(WholeText, MustNotEndInABlankOnceTheConnectionChops) {
    const Translator::Pointer madeBefore = translatorFor(TEXT);
    connection.chopBlanksInput = true;
    properties.setProperty("chopBlanksInput", "1", support::UC::Ascii, false, false);
    EXPECT_EQ(send(*madeBefore, HostInput::text(ASCII, "A ")), field("A "));
    EXPECT_EQ(send(*madeBefore, HostInput::text(UTF8, "A ")), "error TrailingBlankNotChopped");
    EXPECT_THAT(errorText(), HasSubstr("\nconn.chop: 1\ntran.chop: 0\n"));
    EXPECT_THAT(errorText(), EndsWith("conn.prop.sqlMode: null\nconn.prop.chop: 1\n7bit: 1\nparam index: 1\n"
                                      "CESU8 bytes: 2\nstr: \"A \"\nhex:\n4120"));

    send(*madeBefore, HostInput::text(UCS2_LE, std::string(299, 'a') + ' '));
    EXPECT_THAT(errorText(), HasSubstr("str: \"" + std::string(199, 'a') + "\"...\nhex:\n6161"));
    EXPECT_THAT(errorText(), EndsWith("61\n6161616161616161..."));

    send(*madeBefore, HostInput::text(UCS2_LE, std::u16string(100, u'é') + u' '));
    EXPECT_THAT(errorText(), HasSubstr("éé\"...\nhex:\nc3a9"));
}

// ---- Pieces

using Pieces = TextAndBytes;

TEST_F(Pieces, MakeOneFieldWhereverTheTextIsCut) {
    const std::u16string text = u"a é€ 😀z";
    for (const Corvane_HostType type : {UTF8, CESU8, UCS2_BE, UCS2_LE}) {
        for (std::size_t cut = 0; cut <= text.size(); ++cut) {
            const HostInput empty = HostInput::text(type, "");
            EXPECT_EQ(sendPieces(TEXT, {empty, HostInput::text(type, text.substr(0, cut)), empty,
                                        HostInput::text(type, text.substr(cut)), empty}),
                      longField(cesu8Of(text)))
                << type << " at " << cut;
        }
    }
    EXPECT_EQ(sendPieces(TEXT, {hex(CORVANE_HOSTTYPE_ASCII_CLOB, "E9"), hex(CORVANE_HOSTTYPE_ASCII_CLOB, "41")}),
              longField("éA"));
}

TEST_F(Pieces, LoseOnlyTheBlanksAtTheEndOfTheValue) {
    connection.chopBlanksInput = connection.spaceOption = true;
    for (const Corvane_HostType type : {ASCII, UTF8, CESU8}) {
        EXPECT_EQ(sendPieces(TEXT, piecesOf(type, {"New ", "", " ", "York ", " "})), longField("New  York"));
        EXPECT_EQ(sendPieces(TEXT, piecesOf(type, {"", "", "A"})), longField("A"));
        EXPECT_EQ(sendPieces(TEXT, piecesOf(type, {"  ", "A", "B"})), longField("  AB"));
        EXPECT_EQ(sendPieces(TEXT, piecesOf(type, {"  ", " "})), longField(" "));
    }
    EXPECT_EQ(sendPieces(TEXT, piecesOf(UCS2_LE, {"", "A ", " "})), longField("A  "));
}

TEST_F(Pieces, MustHoldWholeCharactersWhereTheyAreConverted) {
    EXPECT_EQ(sendPieces(TEXT, {hex(UTF8, "41 C3"), hex(UTF8, "A9")}), "error ConversionFailed");
    EXPECT_EQ(sendPieces(TEXT, {hex(UCS2_LE, "41 00"), hex(UCS2_LE, "42")}), "error ConversionFailed");
    EXPECT_EQ(sendPieces(TEXT, {hex(CESU8, "41 C3"), hex(CESU8, "A9")}), longField("Aé"));
    EXPECT_EQ(sendPieces(TEXT, {hex(UCS4_LE, "41 00 00 00")}), "error ConversionNotSupported");
    EXPECT_EQ(sendPieces(TEXT, {hex(BINARY, "41")}), "error ConversionNotSupported");
}

TEST_F(Pieces, FillThePartToItsLastByte) {
    setRoom(16);
    for (const auto& [column, type] : {std::pair(TEXT, UTF8), std::pair(BYTES, BINARY)}) {
        EXPECT_THAT(sendPieces(column, piecesOf(type, {"12345678", "9", "0"})), HasSubstr(" F7 0A 00 00 00 31 32"));
        EXPECT_EQ(sendPieces(column, piecesOf(type, {"12345678901"})), "full");
        EXPECT_EQ(sendPieces(column, piecesOf(type, {"12345678", "901"})), "error ConversionToTypeFailed");
        EXPECT_THAT(errorText(), EndsWith(std::string("(1) to ") + hosttype_tostr(type) + " failed"));
    }
}

TEST_F(Pieces, OfBytesStayOpenAndKeepOtherValuesOut) {
    EXPECT_EQ(sendPieces(BYTES, {hex(BINARY, ""), hex(BINARY, "00 20"), hex(BINARY, "FF")}),
              "0D F7 03 00 00 00 00 20 FF");

    const auto whileOpen = [&](const Column& column, HostInput input) {
        reset();
        part.addParameter(Type::VARBINARY, 0, true);
        return outcome(translatorFor(column)->translateInput(part, input.binding(), item, 0, 0, NO_SCALE));
    };
    EXPECT_EQ(whileOpen(TEXT, hex(UTF8, "41")), "error ConversionFailed");
    EXPECT_EQ(whileOpen(TEXT, hex(BINARY, "41")), "error ConversionFailed");
    EXPECT_EQ(whileOpen(BYTES, HostInput::text(ASCII, "41")), "error ConversionToTypeFailed");
    EXPECT_THAT(errorText(), EndsWith("to BINARY failed"));
}

TEST_F(Pieces, OfTextForABinaryColumnAreNeverHexadecimal) {
    EXPECT_EQ(sendPieces(BYTES, piecesOf(ASCII, {"", "4", "", "1"})), longField("41"));
    EXPECT_EQ(sendPieces(BYTES, piecesOf(ASCII, {""})), longField(" "));
    EXPECT_EQ(sendPieces(BYTES, piecesOf(UTF8, {"41"})), "error ConversionFailed");
}

// ---- Encrypted columns

using Encrypted = TextAndBytes;

TEST_F(Encrypted, TextHasTheBytesOfAPlainColumnButForUtf8) {
    connection.spaceOption = true;
    expect(SECRET_TEXT, {
                            {hex(ASCII, "41 00 E9"), "encrypted 41 00 C3 A9"},
                            {hex(UCS2_LE, "41 00 00 00 E9 00"), "encrypted 41 00 C3 A9"},
                            {hex(UCS4_BE, "00 01 F6 00"), "encrypted ED A0 BD ED B8 80"},
                            {hex(UTF8, "F0 9F 98 80 00 80"), "encrypted F0 9F 98 80 00 80"},
                            {hex(UCS2_BE, "").withoutAddress(), "encrypted 20"},
                            {hex(SEVEN_BIT, "E9"), "error NotAscii"},
                            {hex(BINARY, "").withoutAddress(), "encrypted "},
                        });
    connection.spaceOption = false;
    EXPECT_EQ(send(SECRET_TEXT, hex(ASCII, "").withoutAddress()), "error ConversionBufferNull");
    EXPECT_EQ(send({Type::NVARCHAR, 1, 0, Column::Random}, hex(ASCII, "41")), "encrypted 01 41");
    EXPECT_EQ(send({Type::VARBINARY, 1, 0, Column::Random}, HostInput::text(UCS2_LE, "fe")), "encrypted 01 FE");
}

TEST_F(Encrypted, BytesForATextMustBeCesu8) {
    for (const char* const bytes : {"41", "00", "C3 A9", "C1 81", "ED A0 80 ED B0 80"}) {
        EXPECT_EQ(send(SECRET_TEXT, hex(BINARY, bytes)), std::string("encrypted ") + bytes);
    }
    for (const char* const bytes :
         {"80", "C0 80", "E0 80", "ED B0 80", "ED A0 80", "ED A0 80 41", "F0 8D A0 80 ED B0 80"}) {
        EXPECT_EQ(send(SECRET_TEXT, hex(BINARY, bytes)), "error ConversionToTypeFailed") << bytes;
    }
}

TEST_F(Encrypted, ValuesMustFitTheColumnAndAreNeverQuoted) {
    const Column text = {Type::NVARCHAR, 3, 0, Column::Random};
    const Column bytes = {Type::VARBINARY, 2, 0, Column::Random};
    EXPECT_THAT(send(text, HostInput::text(UCS2_LE, u"😀éA")), StartsWith("encrypted"));
    for (const auto& [column, input] :
         {std::pair(text, HostInput::text(UTF8, "7777")), std::pair(text, HostInput::of(CORVANE_HOSTTYPE_INT4, 7777)),
          std::pair(bytes, hex(BINARY, "77 77 77"))}) {
        EXPECT_EQ(send(column, input), "error ValueTooLargeWithValue");
        EXPECT_EQ(errorText(), "inserted value too large for column (1): *** (encrypted)");
    }
    EXPECT_EQ(send(bytes, HostInput::text(ASCII, "77G")), "error InvalidHexadecimal");
    EXPECT_THAT(errorText(), EndsWith("format: '*** (encrypted)')"));
}

TEST_F(Encrypted, ColumnsTakeNoPiecesAndNoSpatialValues) {
    connection.spatialTypes = 1;
    const Column bytes = {Type::VARBINARY, 9, 0, Column::Random};
    for (const auto& [column, type] : {std::pair(SECRET_TEXT, ASCII), std::pair(SECRET_TEXT, CESU8),
                                       std::pair(bytes, BINARY), std::pair(bytes, ASCII)}) {
        setRoom(16);
        EXPECT_EQ(sendPieces(column, piecesOf(type, {"4"})), "error ConversionFailed");
        EXPECT_EQ(part.writePosition()[0], 0xEE) << "something was written";
    }
    for (const Corvane_HostType type : {BINARY, UTF8, UCS2_LE}) {
        EXPECT_EQ(send({Type::POINT, 9, 0, Column::Random}, HostInput::text(type, "4")), "error ConversionFailed");
    }
}

// ---- Bytes

using Bytes = TextAndBytes;

TEST_F(Bytes, AreReadFromHexadecimalTextInAllEncodings) {
    std::string digits;
    for (int i = 0; i < 9; ++i) {
        digits += "0123456789abcdefABCDEF";
    }
    const std::vector<std::uint8_t> many = fromHex(digits);
    for (const Corvane_HostType type : TEXT_HOST_TYPES) {
        SCOPED_TRACE(type);
        expect(BYTES, {
                          {HostInput::text(type, " \t\n0aFf\v\f\r "), "0D 02 0A FF"},
                          {HostInput::text(type, "ABC"), "0D 02 0A BC"},
                          {HostInput::text(type, "\t"), "0D 00"},
                          {HostInput::text(type, digits), "0D 63 " + toHex(many.data(), many.size())},
                          {HostInput::text(type, "F" + digits), "0D 64 0F " + toHex(many.data(), many.size())},
                      });
        for (const char16_t stranger : std::u16string_view(u"/:@G`g x\0\x10\xC1", 11)) {
            std::u16string text(70, u'1');
            text[stranger % 2 == 0 ? 5 : 66] = stranger;
            EXPECT_EQ(send(BYTES, HostInput::text(type, text)), "error InvalidHexadecimal") << int{stranger};
        }
    }
    EXPECT_EQ(send(BYTES, HostInput::text(UCS2_LE, u"\u0141")), "error InvalidHexadecimal");
}

TEST_F(Bytes, QuoteBadDigitsFromTheFirstOn) {
    const auto quotation = [&](const HostInput& input) {
        send(BYTES, input);
        return errorText().substr(errorText().find('\''));
    };
    EXPECT_EQ(quotation(HostInput::text(ASCII, " 12G4%s\t ")), "'12G4%s\t')");
    EXPECT_EQ(quotation(hex(ASCII, "31 E9")), "'1é')");
    EXPECT_EQ(quotation(HostInput::text(UCS4_BE, std::u16string_view(u"1€\0z", 4))), "'1€')");
    EXPECT_EQ(quotation(hex(UTF8, "31 80 32")), "'1')");
    EXPECT_THAT(quotation(HostInput::text(UCS2_LE, std::string(9000, 'x'))), EndsWith("xxx"));
}

TEST_F(Bytes, GoOutWithTheTypeOfTheirColumn) {
    EXPECT_EQ(send({Type::BINARY}, hex(BINARY, "00 20")), "0C 02 00 20");
    EXPECT_EQ(send({Type::BSTRING}, hex(BINARY, "").withoutAddress()), "21 00");
    EXPECT_EQ(send(BYTES, hex(BINARY, "00").withIndicator(0x100000001)), "error PacketExhausted");
    EXPECT_EQ(send(BYTES, HostInput::of(CORVANE_HOSTTYPE_INT4, 1)), "error ConversionNotSupported");
}

TEST_F(Bytes, OrTextMakeASpatialValue) {
    EXPECT_EQ(send({Type::POINT}, HostInput::text(ASCII, "0A")), "0D 01 0A") << "switched off";
    connection.spatialTypes = 1;
    expect({Type::GEOMETRY}, {
                                 {hex(ASCII, "50 E9 20"), "1D 02 50 E9"},
                                 {HostInput::text(UCS4_LE, u"Pé "), field("Pé")},
                                 {hex(BINARY, "50 20"), "0D 02 50 20"},
                             });
    EXPECT_EQ(sendPieces({Type::POINT}, piecesOf(BINARY, {"P"})), "0D F7 01 00 00 00 50");
    EXPECT_EQ(sendPieces({Type::POINT}, piecesOf(UCS4_BE, {"POINT ", "(1 2)"})), longField("POINT (1 2)"));
    EXPECT_EQ(sendPieces({Type::POINT}, {hex(CESU8, "ED A0 BD ED B8 80 F0 9F 98 80")}), longField(cesu8Of(u"😀😀")));
    for (const char* const halfAPair : {"ED A0 BD", "ED A0 BD 41", "ED B8 80", "ED A0 BD ED A0 BD"}) {
        EXPECT_EQ(sendPieces({Type::POINT}, {hex(CESU8, halfAPair)}), "error ConversionFailed") << halfAPair;
    }
    setRoom(7);
    EXPECT_EQ(sendPieces({Type::POINT}, piecesOf(UCS4_BE, {"PO"})), "error ConversionFailed");
}

// ---- Numbers and dates

using ValuesAsText = TextAndBytes;

HostInput decimalFloat(bool negative, unsigned coefficient, int exponent) {
    return HostInput::of(CORVANE_HOSTTYPE_DECFLOAT_INTEL, Decimal::fromParts(negative, coefficient, exponent));
}

TEST_F(ValuesAsText, IntegersAndDatesAreWrittenUnchecked) {
    expect({Type::CHAR, 3},
           {
               {HostInput::of(CORVANE_HOSTTYPE_INT1, std::int8_t{-128}), field("-128")},
               {HostInput::of(CORVANE_HOSTTYPE_UINT1, std::uint8_t{200}), field("200")},
               {HostInput::of(CORVANE_HOSTTYPE_INT8, INT64_MIN), field("-9223372036854775808")},
               {HostInput::of(CORVANE_HOSTTYPE_UINT8, UINT64_MAX), field("18446744073709551615")},
               {HostInput::of(CORVANE_HOSTTYPE_DATE, tagDATE_STRUCT{5, 13, 65535}), field("0005-13--01")},
               {HostInput::of(CORVANE_HOSTTYPE_TIME, tagSQL_TIME_STRUCT{7, 5, 9}), field("07:05:09")},
               {HostInput::of(CORVANE_HOSTTYPE_TIMESTAMP, tagSQL_TIMESTAMP_STRUCT{2024, 3, 5, 7, 5, 9, 1500}),
                field("2024-03-05 07:05:09.000001500")},
           });
}

TEST_F(ValuesAsText, FloatsBecomeTextOnlyToBeEncrypted) {
    EXPECT_EQ(send(TEXT, hex(CORVANE_HOSTTYPE_FLOAT, "01 00 80 7F")), "06 01 00 80 7F");
    EXPECT_EQ(send(TEXT, HostInput::of(CORVANE_HOSTTYPE_DOUBLE, 1.0)), "07 00 00 00 00 00 00 F0 3F");
    EXPECT_EQ(send(SECRET_TEXT, HostInput::of(CORVANE_HOSTTYPE_FLOAT, 0.1F)), "encrypted " + hexOf("0.1"));
    const std::pair<double, const char*> cases[] = {
        {100, "100"},           {1e17, "100000000000000000"},
        {1e18, "1e+18"},        {-1.2345678901234568e-17, "-0.000000000000000012345678901234568"},
        {-2.5e-18, "-2.5e-18"}, {-0.0, "0"},
        {-HUGE_VAL, "-inf"},    {std::nan(""), "nan"},
    };
    for (const auto& [value, text] : cases) {
        EXPECT_EQ(send(SECRET_TEXT, HostInput::of(CORVANE_HOSTTYPE_DOUBLE, value)), "encrypted " + hexOf(text)) << text;
    }
}

TEST_F(ValuesAsText, DecimalsKeepTheirDigits) {
    const HostInput numeric = HostInput::of(CORVANE_HOSTTYPE_NUMERIC, SQL_NUMERIC_STRUCT{0, 2, 0, {0xE2, 0x04}});
    expect(TEXT, {
                     {HostInput::packed("01 25 0D", 5, 2), field("-12.50")},
                     {HostInput::packed("00 0D", 3, 3), field("0")},
                     {hex(CORVANE_HOSTTYPE_PACKED_8_3, "00 00 00 00 00 00 00 1D"), field("-0.001")},
                     {numeric, field("-12.5")},
                     {numeric.withScale(3), field("-1.25")},
                     {hex(CORVANE_HOSTTYPE_DECFLOAT_INTEL, "DC 05 00 00 00 00 80 31"), field("15.00")},
                     {hex(CORVANE_HOSTTYPE_DECFLOAT_IBM, "D0 03 00 00 00 00 30 A2"), field("-7.50")},
                     {decimalFloat(false, 1, 512), field("0.1E513")},
                     {decimalFloat(true, 1, 511), field("-0.1E512")},
                     {decimalFloat(false, 25, -511), field("0.25E-509")},
                     {decimalFloat(false, 0, 6000), field("0")},
                     {HostInput::of(CORVANE_HOSTTYPE_DECFLOAT_INTEL, Decimal::notANumber()), field("NaN")},
                     {HostInput::packed("12 39", 3, 0), "error InvalidNumericValue"},
                     {HostInput::packed("12 3C", 3, 0).withIndicator({}), "error NullDecimalIndicator"},
                     {HostInput::packed("12 3C", 3, 0).withIndicator(2), "error InvalidDecimalIndicator"},
                     {HostInput::packed("12 3C", 4, 0), "error DecimalBufferTooShort"},
                     {HostInput::packed(std::string(35, '1') + 'C', 35, 0), "error InvalidNumericValue"},
                     {numeric.withScale(-30000), "error ConversionFailed"},
                     {decimalFloat(false, 1, 0).withIndicator(12), "error UnsupportedDecimalFloatLength"},
                 });
    EXPECT_THAT(errorText(), StartsWith("Unsupported length 16 "));
    EXPECT_EQ(send(TEXT, decimalFloat(false, 1, 511)), "1D F6 00 02 " + hexOf('1' + std::string(511, '0')));
    EXPECT_EQ(send(TEXT, decimalFloat(false, 25, -510)), "1D F6 00 02 " + hexOf("0." + std::string(508, '0') + "25"));
    EXPECT_EQ(send(TEXT, HostInput::packed(std::string(254, '0') + "1D", 255, 255)),
              "1D F6 02 01 " + hexOf("-0." + std::string(254, '0') + '1'));
}

// ---- With a server

class TextRoundTrip : public ApiFixture {
protected:
    /// Executes "INSERT" with its first parameter in `pieces` and the number 7 as its second.
    Corvane_Retcode executeInPieces(Corvane_HostType type, std::vector<std::string> pieces) {
        long long atExecute = CORVANE_DATA_AT_EXEC;
        int number = 7;
        prepared->bindParameter(1, type, nullptr, &atExecute, 0);
        prepared->bindParameter(2, CORVANE_HOSTTYPE_INT4, &number, nullptr, 0);
        EXPECT_EQ(prepared->execute(), CORVANE_NEED_DATA) << errorOf(prepared);
        short index = 0;
        void* address = nullptr;
        EXPECT_EQ(prepared->nextParameter(index, address), CORVANE_NEED_DATA);
        for (std::string& piece : pieces) {
            auto length = static_cast<long long>(piece.size());
            if (const Corvane_Retcode result = prepared->putData(piece.data(), &length); result != CORVANE_OK) {
                return result;
            }
        }
        return prepared->nextParameter(index, address);
    }

    /// For each row that the server has got, the type code and the bytes of its fields.
    std::vector<std::string> rowsReceived() {
        std::vector<std::string> rows;
        for (const testserver::Request& request : server.journal().requests(testserver::MessageType::Execute)) {
            for (const testserver::ParameterRow& row : request.rows) {
                std::string& text = rows.emplace_back();
                for (const testserver::Field& each : row.fields) {
                    text += std::to_string(each.typeCode) + ": " + toHex(each.bytes.data(), each.bytes.size()) + "; ";
                }
            }
        }
        return rows;
    }
};

TEST_F(TextRoundTrip, TheServerGetsTheSameFieldFromEveryEncodingAndNothingOfABadValue) {
    using testserver::TypeCode;
    server.define("INSERT", {.parameters = {{{TypeCode::NVarChar, 20}, testserver::Mode::In, "CITY"},
                                            {{TypeCode::VarBinary, 4}}}});
    ASSERT_EQ(connect(), CORVANE_OK);
    ASSERT_EQ(prepared->prepare("INSERT"), CORVANE_OK);
    const auto execute = [&](HostInput text, HostInput digits) {
        prepared->bindParameter(1, text.type, text.content.data(), &*text.indicator, text.length);
        prepared->bindParameter(2, digits.type, digits.content.data(), &*digits.indicator, digits.length);
        return prepared->execute();
    };

    EXPECT_EQ(execute(hex(UTF8, "4B F6 6C 6E"), HostInput::text(UTF8, "ABC")), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(prepared),
              "-10427 Conversion of parameter/column (1:\"CITY\") from data type UTF8 to NVARCHAR failed");
    for (const Corvane_HostType type : {UTF8, CESU8, UCS2_BE, UCS2_LE, UCS4_BE, UCS4_LE}) {
        EXPECT_EQ(execute(HostInput::text(type, u"ö€😀"), HostInput::text(type, "ABC")), CORVANE_OK);
    }

    EXPECT_EQ(rowsReceived(), std::vector<std::string>(6, "29: C3 B6 E2 82 AC ED A0 BD ED B8 80; 13: 0A BC; "));
}

TEST_F(TextRoundTrip, PiecesArriveAsOneFieldInFrontOfAnIntactParameter) {
    using testserver::TypeCode;
    server.define("INSERT", {.parameters = {{{TypeCode::NVarChar, 20}}, {{TypeCode::Int}}}});
    ASSERT_EQ(connect({{"chopBlanksInput", "true"}, {"spaceOption", "true"}}), CORVANE_OK);
    ASSERT_EQ(prepared->prepare("INSERT"), CORVANE_OK);

    EXPECT_EQ(executeInPieces(UTF8, {"", "a ", "", " ", "ö", " "}), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(executeInPieces(UTF8, {"a", "\xC3", "\xB6"}), CORVANE_NOT_OK);
    EXPECT_THAT(errorOf(prepared), StartsWith("-10427 "));
    EXPECT_EQ(executeInPieces(CESU8, {"a", "\xC3", "\xB6"}), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(executeInPieces(UTF8, {"", " "}), CORVANE_OK) << errorOf(prepared);
    EXPECT_THAT(rowsReceived(), ElementsAre("29: 61 20 20 C3 B6; 3: 07 00 00 00; ", "29: 61 C3 B6; 3: 07 00 00 00; ",
                                            "29: 20; 3: 07 00 00 00; "));
}

TEST_F(TextRoundTrip, EveryPieceGrowsThePacketAsFarAsItsLimitAllows) {
    using testserver::TypeCode;
    server.define("INSERT", {.parameters = {{{TypeCode::Geometry}}, {{TypeCode::Int}}}});
    ASSERT_EQ(connect({{"spatialTypes", "1"}, {"packetSize", "65536"}, {"packetSizeLimit", "300000"}}), CORVANE_OK);
    const std::vector<std::string> pieces = {std::string(70'000, '1'), std::string(200'000, '2')};
    for (const Corvane_HostType type : {UTF8, CORVANE_HOSTTYPE_BINARY}) {
        ASSERT_EQ(prepared->prepare("INSERT"), CORVANE_OK);
        ASSERT_EQ(executeInPieces(type, pieces), CORVANE_OK) << errorOf(prepared);
        const std::string field = (type == UTF8 ? "29: " : "13: ") + hexOf(pieces[0] + pieces[1]);
        EXPECT_TRUE(rowsReceived().back() == field + "; 3: 07 00 00 00; ");
    }
}

TEST_F(TextRoundTrip, ArraysOfAddressesArriveWithTheNullOfTheirHostType) {
    using testserver::TypeCode;
    server.define("INSERT", {.parameters = {{{TypeCode::NVarChar, 20}}, {{TypeCode::NVarChar, 20}}}});
    ASSERT_EQ(connect(), CORVANE_OK);
    ASSERT_EQ(prepared->prepare("INSERT"), CORVANE_OK);
    char text[] = "ab";
    short number = -1;
    struct {
        void* text;
        void* number;
        long long indicator;
    } rows[] = {{text, &number, CORVANE_NTS}, {nullptr, nullptr, CORVANE_NULL_DATA}, {text + 1, &number, 1}};
    prepared->bindParameterAddr(1, UTF8, &rows[0].text, &rows[0].indicator, 0);
    prepared->bindParameterAddr(2, CORVANE_HOSTTYPE_INT2, &rows[0].number, &rows[0].indicator, 0);
    prepared->setBindingType(sizeof rows[0]);
    prepared->setBatchSize(3);

    ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_THAT(rowsReceived(), ElementsAre("29: 61 62; 29: 2D 31; ", "139: ; 129: ; ", "29: 62; 29: 2D 31; "));
}

// ---- Memory

TEST(TextMemory, APlainColumnNeedsNoneAndAnEncryptedOneReportsItsLack) {
    FailingAllocator memory;
    TranslatorBench bench(nullptr, memory);
    const auto translate = [&](const Column& column, HostInput input) {
        memory.stopFailing();
        bench.reset();
        const Translator::Pointer translator = bench.translatorFor(column);
        memory.failFrom(1);
        return translator->translateInput(bench.part, input.binding(), bench.item, 0, 0, NO_SCALE);
    };
    const HostInput digits = HostInput::text(UCS2_LE, std::string(600, '1'));
    EXPECT_EQ(translate(TEXT, digits), CORVANE_OK);
    EXPECT_EQ(translate(BYTES, digits), CORVANE_OK);
    EXPECT_EQ(translate(TEXT, decimalFloat(false, 1, 500)), CORVANE_OK);
    for (const Type type : {Type::NVARCHAR, Type::VARBINARY}) {
        EXPECT_EQ(translate({type, 1000, 0, Column::Random}, digits), CORVANE_NOT_OK);
        EXPECT_EQ(bench.item.error().getErrorCode(), Error::MEMORY_ALLOCATION_FAILED);
    }
}

TEST(TextMemory, ANarrowTextEndsAtAWideZeroAndNeverChangesTheOriginal) {
    const auto narrowed = [](HostInput input) {
        HostText text;
        EXPECT_EQ(findHostText(input.binding().value(), TrailingBlanks::CutIfWide, text), LengthResult::Valid);
        NarrowText narrow(text, zemtc::allocator::global_allocator());
        narrow.replace(',', '.');
        EXPECT_THAT(input.content, Not(Contains('.')));
        return std::string(narrow.view());
    };
    EXPECT_EQ(narrowed(HostInput::text(UTF8, std::string_view("1,\0 ", 4))), std::string_view("1.\0 ", 4));
    EXPECT_EQ(narrowed(HostInput::text(UCS4_BE, std::u16string_view(u"é,\0z", 4))), "é.");
    EXPECT_EQ(narrowed(HostInput::text(UCS2_LE, "  ")), "");
    for (const Corvane_HostType type : {ASCII, UCS2_BE}) {
        EXPECT_EQ(narrowed(HostInput::text(type, std::string(257, ','))), std::string(257, '.'));
    }
}

}  // namespace
}  // namespace Corvane::Conversion
