// What is the same for all translators: descriptions, bindings, NULLs, errors, encryption, output and the trace.
#include <limits>

#include "Interfaces/Corvane/Conversion/DataConversion.hpp"
#include "Interfaces/Corvane/Conversion/Input/StringTranslator.hpp"
#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorFixture.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBData.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/trace_fixture.hpp"
#include "zemt/raise.hpp"

namespace Corvane::Conversion {
namespace {

using namespace testing;
using Type = Communication::Protocol::DataTypeCodeEnum;
using Mode = Translator::ParameterMode;

constexpr Corvane_HostType ASCII = CORVANE_HOSTTYPE_ASCII;
constexpr Corvane_HostType BINARY = CORVANE_HOSTTYPE_BINARY;
constexpr Corvane_HostType INT4 = CORVANE_HOSTTYPE_INT4;

HostInput nullOf(Corvane_HostType type) {
    return HostInput{type}.withoutAddress().withIndicator(CORVANE_NULL_DATA);
}

Column encrypted(Type type, Column::Encryption encryption = Column::Random) {
    return {.type = type, .encryption = encryption};
}

// ---- Descriptions

using Description = TranslatorFixture;

TEST_F(Description, DerivesPrecisionAndClassFromTheType) {
    constexpr std::int32_t UNLIMITED = std::numeric_limits<std::int32_t>::max();
    const struct {
        Type type;
        std::int16_t length;
        std::int32_t precision;
        bool integral;
        bool lob;
    } cases[] = {
        {Type::INT, 10, 10, true, false},
        {Type::REAL, 4, 7, true, false},
        {Type::DOUBLE, 8, 15, true, false},
        {Type::VARCHAR1, -1, 5000, false, false},
        {Type{128 + 11}, 9, 9, false, false},
        {Type::ALPHANUM, 9, 9, false, false},
        {Type{128 + 55}, 9, 9, true, false},
        {Type::NCLOB, 0, UNLIMITED, false, true},
        {Type::BINTEXT, 0, UNLIMITED, false, true},
        {Type{153}, 3, 3, false, true},
        {Type{181}, 3, 3, true, false},
        {Type::REAL_VECTOR, 0, 32764, false, false},
        {Type::HALF_VECTOR, 0, 32766, false, false},
        {Type::REAL_VECTOR, -1, 262144, false, false},
    };
    for (const auto& each : cases) {
        const Translator::Pointer column = columnTranslatorFor({each.type, each.length});
        EXPECT_EQ(std::tuple(column->getPrecision(), column->getLength(), column->isIntegralType(), column->isLOB()),
                  std::tuple(each.precision, each.length, each.integral, each.lob))
            << static_cast<int>(each.type);
    }

    const std::uint32_t dimension = SuggestedUnconstrainedRealVectorDimension.exchange(0xFFFFFFFF);
    EXPECT_EQ(columnTranslatorFor({Type::REAL_VECTOR, 0})->getPrecision(), UNLIMITED);
    SuggestedUnconstrainedRealVectorDimension = dimension;
}

TEST_F(Description, KeepsItsOwnCopyOfTheNames) {
    const Translator::Pointer column = columnTranslatorFor({.type = Type::CHAR, .length = 10, .name = "CAF\xC3\x89"});
    EXPECT_TRUE(column->check(columnMetaData({Type::CHAR, 10})));
    EXPECT_FALSE(column->check(columnMetaData({Type::CHAR, 10, 1})));

    char name[8];
    long long length = 0;
    EXPECT_EQ(column->getTableName(name, support::UC::Ascii, sizeof(name), &length), CORVANE_OK);
    EXPECT_STREQ(name, "CAF\xC9");
    EXPECT_TRUE(columnTranslatorFor({Type::CHAR})->columnName().isNull());
}

TEST_F(Description, ChoosesTheClassByTypeAndMode) {
    const auto isAlphanum = [&](Mode mode, std::uint8_t dataFormat) {
        connection.dataFormatVersion = dataFormat;
        return dynamic_cast<AlphanumTranslator*>(translatorFor({.type = Type::ALPHANUM, .mode = mode}).get()) !=
               nullptr;
    };
    EXPECT_TRUE(isAlphanum(Mode::OUT, 4));
    EXPECT_FALSE(isAlphanum(Mode::OUT, 3));
    EXPECT_FALSE(isAlphanum(Mode::IN, 4));

    EXPECT_TRUE(translatorFor({Type::TAVEC_ITAB}));
    EXPECT_TRUE(translatorFor({.type = Type::TABLE, .mode = Mode::OUT}));
    EXPECT_FALSE(translatorFor({.type = Type::TAVEC_ITAB, .name = "ROWS", .mode = Mode::INOUT}));
    EXPECT_EQ(errorText(), "Unsupported database type in parameter/column (1:\"ROWS\").");
    reset();
    EXPECT_FALSE(translatorFor({Type::TIME_TZ}));
    EXPECT_EQ(errorName(), "UnsupportedDatabaseType");
}

// ---- Bindings

using Input = TranslatorFixture;

TEST_F(Input, FindsTheRowsOfEveryKindOfArray) {
    const Translator::Pointer translator = translatorFor({Type::SMALLINT});
    const auto rowsOf = [&](const Parameter& parameter, long long rowSize) {
        reset();
        for (long long row = 0; row < 3; ++row) {
            EXPECT_EQ(translator->translateInput(part, parameter, item, row, rowSize, NO_SCALE), CORVANE_OK);
        }
        return outcome(CORVANE_OK);
    };
    const std::string expected = "02 01 00 81 02 03 00";
    std::int16_t values[] = {1, 2, 3};
    long long indicators[] = {0, CORVANE_NULL_DATA, 0};
    void* pointers[] = {&values[0], nullptr, &values[2]};
    Parameter parameter{CORVANE_HOSTTYPE_INT2, values, indicators};
    EXPECT_EQ(rowsOf(parameter, 0), expected);

    // Rows of 19 bytes leave nothing aligned: a filler, the value, its indicator and a pointer to the value.
    constexpr long long ROW_SIZE = 19;
    alignas(8) unsigned char rows[3][ROW_SIZE];
    for (int row = 0; row < 3; ++row) {
        std::memcpy(rows[row] + 1, &values[row], 2);
        std::memcpy(rows[row] + 3, &indicators[row], 8);
        std::memcpy(rows[row] + 11, &pointers[row], 8);
    }
    Parameter rowWise{CORVANE_HOSTTYPE_INT2, rows[0] + 1, reinterpret_cast<long long*>(rows[0] + 3)};
    EXPECT_EQ(rowsOf(rowWise, ROW_SIZE), expected);

    parameter.addressBound = rowWise.addressBound = true;
    parameter.address = pointers;
    rowWise.address = rows[0] + 11;
    EXPECT_EQ(rowsOf(parameter, 0), expected);
    EXPECT_EQ(rowsOf(rowWise, ROW_SIZE), expected);
}

TEST_F(Input, KnowsTheStrideOfADecimalAndThatANullArrayHasNoRows) {
    unsigned char bytes[30];
    EXPECT_EQ((Parameter{CORVANE_HOSTTYPE_DECIMAL, bytes, nullptr, 0x40001205}.data(2)), bytes + 20);
    EXPECT_EQ((Parameter{INT4}.data(7)), nullptr);
    EXPECT_EQ((Parameter{.hostType = INT4, .addressBound = true}.data(7, 24)), nullptr);
}

TEST_F(Input, SendsTheNullOfTheHostTypeOrElseOfTheColumn) {
    connection.spatialTypes = 1;
    const struct {
        Type column;
        Corvane_HostType host;
        const char* sent;
    } cases[] = {
        {Type::NVARCHAR, CORVANE_HOSTTYPE_INT8, "81"},
        {Type::INT, BINARY, "8C"},
        {Type::INT, CORVANE_HOSTTYPE_GUID, "8C"},
        {Type::INT, CORVANE_HOSTTYPE_DOUBLE, "87"},
        {Type::INT, CORVANE_HOSTTYPE_FLOAT, "86"},
        {Type::INT, CORVANE_HOSTTYPE_TIME, "90"},
        {Type::INT, CORVANE_HOSTTYPE_KZMTIMESTAMP, "85"},
        {Type::INT, CORVANE_HOSTTYPE_BLOB, "9B"},
        {Type::INT, CORVANE_HOSTTYPE_ASCII_CLOB, "99"},
        {Type::INT, CORVANE_HOSTTYPE_CESU8_CLOB, "9A"},
        {Type::INT, CORVANE_HOSTTYPE_DECFLOAT_IBM, "83"},
        {Type::NVARCHAR, CORVANE_HOSTTYPE_UTF8, "8B"},
        {Type::POINT, INT4, "8D"},
        {Type::LONGDATE, ASCII, "90"},
        {Type::SECONDDATE, ASCII, "90"},
        {Type::DAYDATE, ASCII, "8E"},
        {Type::SECONDTIME, ASCII, "8F"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(send(*columnTranslatorFor({each.column}), nullOf(each.host)), each.sent) << each.host;
    }
}

TEST_F(Input, RefusesWhatCanNotBeRead) {
    const HostInput text = HostInput::text(ASCII, "12");
    const HostInput number = HostInput::of(INT4, 12);
    const struct {
        Type column;
        HostInput input;
        const char* outcome;
    } cases[] = {
        {Type::INT, {}, "error NotBound"},
        {Type::INT, number.withIndicator(CORVANE_DEFAULT_PARAM), "error ConversionNotSupported"},
        {Type::INT, number.withoutAddress(), "error NullParameterPointer"},
        {Type::INT, number.withIndicator(CORVANE_DATA_AT_EXEC), "error InvalidLengthIndicator"},
        {Type::INT, number.withoutAddress().withIndicator(-105), "error InvalidLengthIndicator"},
        {Type::INT, HostInput::of(CORVANE_HOSTTYPE_GUID, GUID{}), "error ConversionNotSupported"},
        {Type::INT, HostInput::of(CORVANE_HOSTTYPE_RAW_HEX, 0), "error InvalidHostType"},
        {Type::INT, HostInput::of(Corvane_HostType{-3}, 0), "error InvalidHostType"},
        {Type::INT, text.withoutAddress().withLength(0), "error ConversionBufferNull"},
        {Type::INT, text.withIndicator(0x100000002), "error InvalidLengthIndicator"},
        {Type::INT, HostInput::packed("12 3C", 5, 0), "error DecimalBufferTooShort"},
        {Type::INT, HostInput::hex(CORVANE_HOSTTYPE_DECFLOAT_INTEL, "0100000000000031").withIndicator(16),
         "error UnsupportedDecimalFloatLength"},
        {Type::CHAR, text.withoutAddress(), "error NullParameterPointer"},
        {Type::CHAR, text.withoutAddress().withLength(0), "error NullParameterPointer"},
        {Type::CHAR, text.withoutAddress().withIndicator(CORVANE_DATA_AT_EXEC), "error InvalidLengthIndicator"},
        {Type::CHAR, text.withoutAddress().withIndicator(0), "1D 00"},
        {Type::CHAR, text.withoutAddress().withLength(0).withIndicator(CORVANE_NTS), "1D 00"},
        {Type::CHAR, HostInput::text(CORVANE_HOSTTYPE_CESU8, "").withoutAddress(), "error NullParameterPointer"},
        {Type::CHAR, text.withIndicator(0x100000002), "error PacketExhausted"},
        {Type::CHAR, HostInput::of(CORVANE_HOSTTYPE_BLOB, LOBData{}), "error ConversionNotSupported"},
        {Type::TAVEC_ITAB, HostInput::of(CORVANE_HOSTTYPE_TAVEC_ITAB, 0), "4D"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(send({each.column}, each.input), each.outcome) << "row " << &each - cases;
    }
}

TEST_F(Input, ChecksAVectorAgainstItsDimension) {
    const auto vector = [](const char* bytes) { return HostInput::hex(BINARY, bytes); };
    EXPECT_EQ(send({Type::HALF_VECTOR}, vector("01000000 AABB")), "0D 06 01 00 00 00 AA BB");
    EXPECT_EQ(send({Type::HALF_VECTOR}, vector("00000000 AA")), "error InvalidLengthIndicator");
    EXPECT_EQ(send({Type::HALF_VECTOR}, vector("01000000 AABB").withLength(5)), "error InvalidLengthIndicator");
    EXPECT_EQ(send({Type::HALF_VECTOR}, vector("01000000 AABB").withIndicator({})), "error InvalidLengthIndicator");
    EXPECT_EQ(send({Type::HALF_VECTOR}, vector("01000000 AABB").withLength(0).withoutAddress()),
              "error NullParameterPointer");
    EXPECT_EQ(send({Type::HALF_VECTOR}, HostInput::text(ASCII, "01000000AABB")), "error ConversionNotSupported");
    EXPECT_EQ(send({Type::REAL_VECTOR}, vector("02000040 00000000 00000000")), "error VectorIndicatorConflict");
    EXPECT_EQ(send({Type::REAL_VECTOR}, vector("03000000 00000000 00000000")), "error VectorIndicatorConflict");
    EXPECT_THAT(errorText(),
                EndsWith("(1) with dimension 3 has a conflicting indicator value of 12 while 16 is expected."));
}

TEST_F(Input, LeavesNothingBehindWithoutRoom) {
    const std::pair<Column, HostInput> cases[] = {{{Type::INT}, HostInput::of(INT4, 1)},
                                                  {{Type::INT}, nullOf(INT4)},
                                                  {{Type::CHAR}, HostInput::text(CORVANE_HOSTTYPE_UCS2_LE, u"é")},
                                                  {{Type::BINARY}, HostInput::text(ASCII, "AB")},
                                                  {encrypted(Type::INT), HostInput::of(INT4, 1)}};
    for (const auto& [column, input] : cases) {
        setRoom(100);
        const std::string sent = send(column, input);
        const std::uint32_t size = part.getRowOffset();
        setRoom(size - 1);
        EXPECT_EQ(send(column, input), "full");
        EXPECT_EQ(part.getHeaderLength(), 0U);
        setRoom(size);
        EXPECT_EQ(send(column, input), sent);
    }
}

TEST_F(Input, TakesWholeValuesAndNullsAtExecuteTime) {
    const HostInput text = HostInput::text(ASCII, "12");
    const HostInput clob = text.with(&HostInput::type, CORVANE_HOSTTYPE_ASCII_CLOB);
    EXPECT_EQ(sendPieces({Type::TINYINT}, {text}), "01 0C");
    EXPECT_EQ(sendPieces({Type::CHAR}, {HostInput::of(INT4, 7).withIndicator(4)}), "1D 01 37");
    EXPECT_EQ(sendPieces({Type::CHAR}, {HostInput::text(CORVANE_HOSTTYPE_ASCII_7BIT, "7")}), "1D 01 37");
    EXPECT_EQ(sendPieces({Type::CHAR}, {HostInput{INT4}.withoutAddress().withIndicator(0)}),
              "error NullParameterPointer");
    EXPECT_EQ(sendPieces({Type::CHAR}, {text.withIndicator({})}), "error NullParameterPointer");
    EXPECT_EQ(sendPieces({Type::CHAR}, {nullOf(ASCII)}), "88");
    EXPECT_EQ(sendPieces({Type::CHAR}, {text, nullOf(ASCII)}), "error ConcatenationToNull");
    EXPECT_EQ(sendPieces({Type::CHAR}, {nullOf(CORVANE_HOSTTYPE_ASCII_CLOB)}), "error LobIsNull");
    EXPECT_EQ(sendPieces({Type::CHAR}, {clob.withIndicator(0)}), "result 100");

    // A column that takes no pieces lets one piece of a CLOB pass, but not in clear and not into the next parameter.
    EXPECT_EQ(sendPieces({Type::INT}, {clob}), "1D 02 31 32");
    EXPECT_EQ(sendPieces({Type::INT}, {clob, clob}), "error ConversionNotSupported");
    EXPECT_EQ(sendPieces(encrypted(Type::INT), {clob}), "error ConversionNotSupported");
}

// ---- Errors

using Errors = TranslatorFixture;

TEST_F(Errors, PutIndexAndNameInTheirPlaces) {
    const Column named = {.type = Type::INT, .name = "AGE"};
    send(named, HostInput::of(CORVANE_HOSTTYPE_USERDEFINED, 0));
    EXPECT_EQ(errorText(), "Invalid host type (USERDEFINED) for parameter (1:\"AGE\")");
    EXPECT_EQ(item.error().getFieldIndex(), 1);

    send(named, HostInput::hex(CORVANE_HOSTTYPE_DECFLOAT_IBM, "010203"));
    EXPECT_EQ(errorText(), "Unsupported length 3 of decimal float parameter/column (1:\"AGE\")");
    EXPECT_EQ(item.error().getFieldIndex(), -1);

    send(named, HostInput::hex(BINARY, "01"));
    EXPECT_EQ(errorText(),
              "Conversion not supported for parameter/column (1:\"AGE\"), source type BINARY and target type INT");

    // This one has no form with a name.
    send(named, HostInput::packed("12 3C", 2, 3));
    EXPECT_THAT(errorText(), EndsWith("(1), specified a DECIMAL(2, 3)"));
}

TEST_F(Errors, QuoteAValueUnlessItsColumnIsEncrypted) {
    const HostInput text = HostInput::text(CORVANE_HOSTTYPE_UCS2_LE, u"1é");
    EXPECT_EQ(send({Type::FIXED16}, text), "error InvalidNumericValueWithValue");
    EXPECT_THAT(errorText(), EndsWith("source type UCS2 (LE), target type FIXED16, value '1é'"));
    EXPECT_EQ(send(encrypted(Type::FIXED16), text), "error InvalidNumericValueWithValue");
    EXPECT_THAT(errorText(), EndsWith("value '*** (encrypted)'"));
}

// ---- Encryption

class Encryption : public TranslatorFixture {
protected:
    struct FailingCipher : ToyCipher {
        explicit FailingCipher(std::function<void()> action)
            : ToyCipher(Mode::Encrypt, EncryptionType::Random), fail(action) {}
        zemtc::auto_ptr<char> execute(const char*, std::size_t, std::size_t&) override {
            fail();
            return nullptr;
        }
        std::function<void()> fail;
    };

    CipherPointer getColumnCipher(const Communication::Protocol::EncryptionDescriptor& descriptor, ToyCipher::Mode mode,
                                  ConnectionItem& caller) override {
        return cipher ? *cipher : TranslatorBench::getColumnCipher(descriptor, mode, caller);
    }

    void failWith(std::function<void()> action) {
        cipher = zemtc::make_smart<FailingCipher>(zemtc::allocator::global_allocator(), action);
    }

    std::optional<CipherPointer> cipher;
};

TEST_F(Encryption, MakesNoTranslatorWithoutACipher) {
    cipher.emplace();
    FailingAllocator memory;
    ConnectionItem owner(memory, nullptr, false, false);
    try {
        Translator::create(1, columnMetaData({.type = Type::INT, .encryption = Column::Random, .name = "A"}), *this,
                           owner);
        ADD_FAILURE();
    } catch (const zemtc::exception& error) {
        EXPECT_EQ(error.error_no(), 200603);
        error.mark_processed();
    }
}

TEST_F(Encryption, RefusesALargeObject) {
    for (const Corvane_HostType type : {CORVANE_HOSTTYPE_BINARY, CORVANE_HOSTTYPE_UTF8, CORVANE_HOSTTYPE_BLOB}) {
        const HostInput value = HostInput::bytes(type, "sixteen letters.");
        EXPECT_EQ(send(encrypted(Type::BLOB), value), "error ConversionNotSupported");
        EXPECT_EQ(sendPieces(encrypted(Type::BLOB), {value}), "error ConversionNotSupported");
    }
}

TEST_F(Encryption, SendsTheNullMarkerOfTheColumn) {
    const std::pair<Type, const char*> markers[] = {
        {Type::BIGINT, "00"},
        {Type::NVARCHAR, "00"},
        {Type::DECIMAL, "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 70"},
        {Type::REAL, "FF FF FF FF"},
        {Type::DOUBLE, "FF FF FF FF FF FF FF FF"},
        {Type::BOOLEAN, "01"},
        {Type::NCHAR, "00"},
        {Type::LONGDATE, "01 C0 0A 49 08 2A CA 2B"},
        {Type::SECONDDATE, "81 DB 88 77 49 00 00 00"},
        {Type::DAYDATE, "DE B9 37 00"},
        {Type::SECONDTIME, "82 51 01 00"},
    };
    cipher = zemtc::make_smart<ToyCipher>(zemtc::allocator::global_allocator(), ToyCipher::Mode::Encrypt,
                                          ToyCipher::EncryptionType::Random);
    for (const auto& [type, marker] : markers) {
        EXPECT_EQ(send(*columnTranslatorFor(encrypted(type)), nullOf(INT4)), std::string("encrypted ") + marker);
    }
    for (const Type type : {Type::CHAR, Type::DATE, Type::TIME, Type::TIMESTAMP}) {
        EXPECT_EQ(send(encrypted(type), nullOf(INT4)), "error ConversionFailedWithReason");
        EXPECT_THAT(errorText(), HasSubstr("does not have a NULL value for Random Encryption"));
    }

    cipher.reset();
    for (const Type type : {Type::INT, Type::BINARY, Type::DATE, Type::TIME, Type::TIMESTAMP}) {
        EXPECT_EQ(send(encrypted(type, Column::Deterministic), nullOf(INT4)), "8D");
    }
    EXPECT_EQ(send(encrypted(Type::CHAR, Column::Deterministic), nullOf(INT4)), "error ConversionFailedWithReason");
    EXPECT_THAT(errorText(), HasSubstr("does not support Column Encryption"));
}

TEST_F(Encryption, WritesNoValueThatNobodyCouldRead) {
    const HostInput date = HostInput::bytes(ASCII, "2024-02-29");
    const HostInput vector = HostInput::bytes(CORVANE_HOSTTYPE_BINARY, std::string("\1\0\0\0\0\0\x80?", 8));
    const std::pair<Type, HostInput> values[] = {
        {Type::CHAR, date},          {Type::SHORTTEXT, date}, {Type::ALPHANUM, date},
        {Type::DATE, date},          {Type::TIMESTAMP, date}, {Type::TIME, HostInput::bytes(ASCII, "13:05:00")},
        {Type::REAL_VECTOR, vector},
    };
    for (const auto& [type, value] : values) {
        for (const auto encryption : {Column::Random, Column::Deterministic}) {
            EXPECT_EQ(send(encrypted(type, encryption), value), "error ConversionFailedWithReason")
                << static_cast<int>(type);
            EXPECT_THAT(errorText(), HasSubstr("does not support Column Encryption"));
        }
    }
}

TEST_F(Encryption, ReportsWhyTheCipherFailedAndSendsNothing) {
    const auto encrypt = [&] { return send(encrypted(Type::INT), HostInput::of(INT4, 1)); };
    failWith([] {});
    EXPECT_EQ(encrypt(), "error EncryptionFailedWithReason");
    EXPECT_THAT(errorText(), EndsWith("failed: No encrypted data was written to the output buffer"));
    failWith([] { zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_DECRYPTION_FAILED_BAD_PADDING()); });
    EXPECT_EQ(encrypt(), "error EncryptionFailedWithReason");
    EXPECT_THAT(errorText(), EndsWith("failed: Error 200610: The final block was not properly padded"));
    failWith([] { throw std::runtime_error("foreign"); });
    EXPECT_EQ(encrypt(), "error EncryptionFailed");
}

TEST_F(Encryption, DecryptsOnlyWhatLiesWithinTheValue) {
    const Translator::Pointer column = columnTranslatorFor(encrypted(Type::NVARCHAR));
    const auto decrypt = [&](const char* hex) {
        reset();
        const std::vector<std::uint8_t> bytes = fromHex(hex);
        std::size_t length = 99;
        const zemtc::auto_ptr<char> plain =
            column->decryptData({bytes.data(), static_cast<std::uint32_t>(bytes.size())}, length, item);
        return plain ? toHex(plain.get(), length) : item.error() ? outcome(CORVANE_NOT_OK) : "null";
    };
    EXPECT_EQ(decrypt("04 4901 BEBD"), "41 42");
    EXPECT_EQ(decrypt("F6 0300 4901 BE"), "41");
    EXPECT_EQ(decrypt("F7 02000000 4901"), "");
    EXPECT_EQ(decrypt("FF"), "null");
    EXPECT_EQ(decrypt("FA 00"), "null");
    EXPECT_EQ(decrypt("01 49"), "error DecryptionFailed");
    EXPECT_EQ(decrypt("04 4901 BE"), "error DecryptionFailed");
    EXPECT_EQ(decrypt("F7 FFFFFFFF 4901"), "error DecryptionFailed");
    EXPECT_EQ(decrypt("F7 02"), "error DecryptionFailed");
}

// ---- Output

class Output : public TranslatorFixture, public ColumnSource {
protected:
    /// The first byte of a value says what it is.
    struct Reader : Translator {
        using Translator::isNull;
        using Translator::Translator;
        bool isNull(const DatabaseValue& value, ConnectionItem& /*item*/) const override {
            if (*value.data == 'X') {
                zemtc::raise(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
            }
            return *value.data == 'N';
        }
        Corvane_Retcode appendOutput(const OutputValue& output) const override {
            *output.indicator = output.hostType * 10 + (output.terminate ? 1 : 0);
            return CORVANE_OK;
        }
    };

    DatabaseValue getColumnData(std::uint32_t position, ConnectionItem& /*item*/) override {
        return position == 1 ? DatabaseValue{&wire, 1} : DatabaseValue{};
    }

    std::string read(const Translator& translator, Corvane_HostType type, void* target, long long length,
                     long long offset = 0) {
        reset();
        long long dataOffset = 0;
        return outcome(
            translator.getData(this, target, &indicator, length, {type}, 0, offset, dataOffset, item, nullptr));
    }

    unsigned char wire = 'V';
    long long indicator = 0;
    char buffer[16] = "xxxxx";
};

TEST_F(Output, RefusesToReadAnOrdinaryColumnInPieces) {
    const Translator::Pointer column = columnTranslatorFor({Type::DOUBLE});
    EXPECT_EQ(read(*column, CORVANE_HOSTTYPE_NOT_SET, buffer, 4), "error NotBound");
    EXPECT_EQ(read(*column, ASCII, buffer, 4), "error PiecewiseReadNotAllowed");
    EXPECT_EQ(read(*column, ASCII, nullptr, 4), "error NullParameterPointer");
    EXPECT_EQ(read(*column, INT4, buffer, 4), "error InvalidHostType");
    EXPECT_EQ(read(*column, CORVANE_HOSTTYPE_CESU8_CLOB, buffer, 16), "error InvalidHostType");
    EXPECT_EQ(read(*column, CORVANE_HOSTTYPE_BLOB, buffer, 16, 2), "error PiecewiseReadNotAllowed");
    EXPECT_STREQ(buffer, "xxxxx");

    LOBData lob{7};
    EXPECT_EQ(read(*column, CORVANE_HOSTTYPE_UCS2_LE_CLOB, &lob, 16), "error ConversionNotSupported");
    EXPECT_THAT(errorText(), EndsWith("source type DOUBLE and target type UCS2 CLOB (LE)"));
    EXPECT_EQ(std::pair(lob.handle, lob.item), std::pair(std::uint64_t{0}, &item));
}

TEST_F(Output, LocatesAParameterByItsPositionNotItsIndex) {
    const Translator::Pointer second = translatorFor({.type = Type::INT, .mode = Mode::OUT}, 2);
    EXPECT_EQ(outcome(second->isNull(*this, &indicator, item)), "error NoDataAtColumn");
    EXPECT_EQ(read(*second, ASCII, buffer, 4), "error NoDataAtColumn");
}

TEST_F(Output, DeliversNullAndHandsAllElseToTheTranslator) {
    const Reader reader(1, columnMetaData({Type::NCLOB}), *this, item);
    EXPECT_EQ(read(reader, ASCII, nullptr, 0), "");
    EXPECT_EQ(indicator, 21);

    wire = 'N';
    EXPECT_EQ(read(reader, CORVANE_HOSTTYPE_UCS2_BE, buffer, 1), "");
    EXPECT_EQ(std::pair(indicator, toHex(buffer, 3)), std::pair(-1LL, std::string("78 78 78")));
    read(reader, CORVANE_HOSTTYPE_UCS2_BE, buffer, 2);
    EXPECT_EQ(toHex(buffer, 3), "00 00 78");

    wire = 'X';
    EXPECT_EQ(read(reader, ASCII, buffer, 4), "error ConversionFailedWithReason");
    EXPECT_THAT(errorText(), EndsWith("from data type ASCII to NCLOB failed (Protocol error)"));
}

TEST(OutputConversion, ReadsThreeTypesByTheDataFormat) {
    const auto readAs = [](Type type, int version) { return DataConversion::findConverter(type, ASCII, version).type; };
    EXPECT_EQ(readAs(Type::DATE, 2), Type::DATE);
    EXPECT_EQ(readAs(Type::DATE, 3), Type::DAYDATE);
    EXPECT_EQ(readAs(Type::TIME, 3), Type::SECONDTIME);
    EXPECT_EQ(readAs(Type::ALPHANUM, 3), Type::NVARCHAR);
    EXPECT_EQ(readAs(Type::ALPHANUM, 4), Type::ALPHANUM);
}

TEST(OutputConversion, ThrowsForAPairWithoutConverter) {
    const ConversionOptions options = {.rowNumber = 9, .columnIndex = 4, .hostType = INT4};
    HostValue host;
    try {
        DataConversion::convertDatabaseToHostValue(Type::BINARY, {}, INT4, host, options);
        ADD_FAILURE();
    } catch (const OutputConversionException& error) {
        error.mark_processed();
        EXPECT_STREQ(error.error().getErrorText(), "Invalid host type (INT4) for parameter (4)");
        EXPECT_EQ(std::tuple(error.error_no(), error.returnCode(), error.error().getFieldIndex(),
                             error.error().getRowIndex()),
                  std::tuple(200400, CORVANE_NOT_OK, 4, 9));
    }
}

TEST(OutputConversion, WordsItsErrorsAndMasksEncryptedValues) {
    ColumnInfo column;
    const ConversionOptions options = {
        .columnInfo = &column, .columnIndex = 4, .typeCode = Type::FIXED16, .hostType = INT4};
    const auto textOf = [&](ErrorCode code, auto... arguments) {
        const OutputConversionException error(__FILE__, __LINE__, code, options, arguments...);
        error.mark_processed();
        return std::to_string(error.returnCode()) + ' ' + error.error().getErrorText();
    };
    const std::string digits(70, '7');
    EXPECT_EQ(textOf(ErrorCode::NumericOverflowWithValue, digits.c_str(), true),
              "3 Numeric overflow for parameter/column (4) source type FIXED16, target type INT4, value '" +
                  digits.substr(0, 64) + "'");
    EXPECT_EQ(textOf(ErrorCode::UnsupportedDecimalFloatLength, 12),
              "1 Unsupported length 12 of decimal float parameter/column (4)");
    EXPECT_THAT(textOf(ErrorCode::ConversionFailedAtOffset, 12),
                EndsWith("to INT4 failed near byte offset 12 of the source"));
    EXPECT_THAT(textOf(ErrorCode::InvalidDateFields, 2024, 13, 1), EndsWith("(year: 2024, month: 13, day: 1)"));
    EXPECT_THAT(textOf(ErrorCode::ConversionFailedWithReason, static_cast<unsigned char>(200)),
                EndsWith("failed (Unexpected byte at null marker position: 200)"));

    column.encrypted = true;
    EXPECT_THAT(textOf(ErrorCode::NumericOverflowWithPrecision, "777", 5, 2, true),
                EndsWith("value '*** (encrypted)', target precision 5, target scale 2"));
    EXPECT_THAT(textOf(ErrorCode::InvalidTimestampFields, 777, 777, 777, 777, 777, 777), Not(HasSubstr("777")));
}

TEST(OutputConversion, CountsWhatAPieceHasDelivered) {
    const auto count = [](Corvane_HostType type, std::string bytes, long long length, bool truncated) {
        long long indicator = truncated ? 1000 : static_cast<long long>(bytes.size());
        return DataConversion::getHostValueDataLength(type, {bytes.data(), length, &indicator}, {}, truncated);
    };
    const std::string pair = "a\xED\xA0\xBD\xED\xB8\x80";
    EXPECT_EQ(count(CORVANE_HOSTTYPE_CESU8, pair, 8, false), 2);
    EXPECT_EQ(count(CORVANE_HOSTTYPE_UTF8, pair, 8, false), 3);
    EXPECT_EQ(count(CORVANE_HOSTTYPE_UTF8, pair, 5, true), 2);
    EXPECT_EQ(count(CORVANE_HOSTTYPE_UCS2_LE, "", 11, true), 4);
    EXPECT_EQ(count(CORVANE_HOSTTYPE_UCS4_BE, "", 3, true), 0);
    EXPECT_EQ(count(ASCII, "", 0, true), 0);
    EXPECT_EQ(count(INT4, "1234", 4, false), 0);
}

// ---- The trace

class Trace : public TraceFixture {
protected:
    /// Returns the lines of one translation, without times.
    std::string traceOf(const char* options, const Column& column, HostInput input) {
        const std::string file = "t" + std::to_string(++m_files);
        TranslatorBench bench(&global());
        const Translator::Pointer translator = bench.translatorFor(column);
        trace(file, options);
        translator->translateInput(bench.part, input.binding(), bench.item, 0, 0, NO_SCALE);
        global().setTraceOptions("", false);

        std::istringstream lines(linesOf(file));
        std::string text;
        for (std::string line; std::getline(lines, line);) {
            line.erase(0, line.find_first_not_of(' '));
            text += (line[0] == '>' || line[0] == '<' ? line.substr(0, line.rfind(" (")) : line) + '\n';
        }
        return text;
    }

private:
    int m_files = 0;
};

TEST_F(Trace, ShowsTheFramesOfTheFamilyAndTheValue) {
    EXPECT_THAT(traceOf("DEBUG", {Type::INT}, HostInput::of(CORVANE_HOSTTYPE_INT1, std::int8_t{65})),
                HasSubstr(">Translator::translateInput\n"
                          "arrayoffset=0\n"
                          "rowsize=0\n"
                          ">GenericNumericTranslator::translateInput(const signed char&)\n"
                          "int_value=65\n"
                          ">GenericNumericTranslator::addInputData(INT)\n"
                          ">GenericNumericTranslator::convertDataToNaturalType(INT)\n"
                          "<=CORVANE_OK GenericNumericTranslator::convertDataToNaturalType(INT)\n"
                          "<=CORVANE_OK GenericNumericTranslator::addInputData(INT)\n"));
    EXPECT_THAT(traceOf("DEBUG", {Type::BINARY}, HostInput::of(INT4, 1)),
                HasSubstr(">Translator::translateInput(const int&)\n"));
    EXPECT_THAT(traceOf("DEBUG", {Type::CHAR}, HostInput::of(CORVANE_HOSTTYPE_DOUBLE, 1.5)),
                HasSubstr(">StringTranslator::addInputData\n"
                          ">StringTranslator::addDataToParametersPart\n"));
    EXPECT_THAT(traceOf("DEBUG", {Type::BINARY}, HostInput::text(ASCII, "FF")),
                HasSubstr("<=12 BinaryTranslator::switchSpatialOrVectorType\n"));
    EXPECT_THAT(traceOf("DEBUG", {Type::CHAR}, HostInput::text(ASCII, "ab").withIndicator(0x100000002)),
                HasSubstr("data=<string could not be printed>\n"));
}

// While nothing is traced, values take shorter ways.
TEST_F(Trace, ChangesNeitherBytesNorErrors) {
    const auto outcomes = [] {
        std::vector<std::string> all;
        TranslatorBench bench;
        for (const Type type : {Type::INT, Type::DOUBLE, Type::FIXED8, Type::NVARCHAR, Type::BINARY, Type::DAYDATE}) {
            const Translator::Pointer translator = bench.translatorFor({type});
            for (int number = 0; number <= CORVANE_HOSTTYPE_TAVEC_ITAB + 1; ++number) {
                const HostInput value = HostInput::bytes(static_cast<Corvane_HostType>(number),
                                                         std::string("12 \xE4") + std::string(20, '\0'));
                for (const std::optional<long long> indicator :
                     std::initializer_list<std::optional<long long>>{{}, 0, 2, 3, 4, 8, -1, -2, -3, -5, -7}) {
                    for (HostInput input : {value, value.terminated(), value.withoutAddress()}) {
                        input.indicator = indicator;
                        bench.reset();
                        const auto result =
                            translator->translateInput(bench.part, input.binding(), bench.item, 0, 0, NO_SCALE);
                        all.push_back(std::to_string(result) + bench.item.error().getErrorText() +
                                      std::string(bench.written()));
                    }
                }
            }
        }
        return all;
    };
    const std::vector<std::string> untraced = outcomes();
    trace("any", "DEBUG");
    ASSERT_TRUE(TranslatorCall::isTracing());
    const std::vector<std::string> traced = outcomes();
    for (std::size_t i = 0; i < traced.size(); ++i) {
        ASSERT_EQ(traced[i], untraced[i]) << "case " << i;
    }
}

TEST_F(Trace, ShowsAnEncryptedValueOnlyInTheTraceOfEncryption) {
    const HostInput secret = HostInput::text(ASCII, "C0FFEE!");
    EXPECT_THAT(traceOf("DEBUG,SQL", encrypted(Type::VARBINARY), secret),
                AllOf(HasSubstr("data=*** (encrypted)\n"), HasSubstr("hexadecimal"), Not(HasSubstr("C0FFEE"))));
    EXPECT_THAT(traceOf("DEBUG,CSE", encrypted(Type::VARBINARY), secret), HasSubstr("data=C0FFEE!\n"));
    EXPECT_THAT(traceOf("DEBUG,CSE", encrypted(Type::NVARCHAR), secret), Not(HasSubstr("C0FFEE")));
}

}  // namespace
}  // namespace Corvane::Conversion
