// The base of all translators. Every parameter and every result column has one: it holds the server's description,
// and turns the application's values into those of a PARAMETERS part. See README.md for the road of a value.
#pragma once

#include <cassert>
#include <cstdint>
#include <cstring>
#include <optional>

#include "Interfaces/Corvane/Conversion/HostDecimal.hpp"
#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/Parameter.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorCall.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorFamily.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorValues.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"
#include "Interfaces/Corvane/impl/runtime/DataTypes.hpp"
#include "protocol/MetadataParts.hpp"
#include "protocol/ParametersPart.hpp"
#include "zemt/stdexcept.hpp"

namespace Communication::Protocol {
class StreamDataPart;
class WriteLOBRequestPart;
}  // namespace Communication::Protocol

namespace Corvane {
class ConnectionSettings;
class Decimal;
struct TavecStreamHandle;
}  // namespace Corvane

namespace Corvane::Conversion {

class WriteLOB;

/// Never changes once it is made, and is shared by statements, under the lock of their connection. Errors go to the
/// item of each call, with the index and, where there is one, the name.
///
/// An operation that writes returns CORVANE_BUFFER_FULL when the part has no room. It has then recorded nothing and
/// left nothing behind, and can be called again with a larger part. This class itself refuses every conversion.
class Translator {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;
    using ParametersPart = Communication::Protocol::ParametersPart;
    using ParameterMetaData = Communication::Protocol::ParameterMetaData;
    using ResultSetMetaData = Communication::Protocol::ResultSetMetaData;
    using ParameterMode = Communication::Protocol::ParameterModeEnum;
    using TypeCode = Communication::Protocol::DataTypeCodeEnum;
    using Pointer = zemtc::auto_ptr<Translator>;

    // ---- TranslatorFactories.cpp. All throw `zemtc::bad_alloc`, and error 200603 for an encrypted column without a
    // cipher. Getting the cipher may send requests; the names are copied before that.

    /// For a parameter. Returns null for a type that has no translator; the error is then in the item's own list for
    /// an IN parameter, and in `error` for any other.
    static Pointer create(std::uint32_t index, std::uint32_t position, const ParameterMetaData& metaData,
                          ConversionContext& context, ConnectionItem& item, Error& error);
    /// For a result column of any type.
    static Pointer create(std::uint32_t index, const ResultSetMetaData& metaData, ConversionContext& context,
                          ConnectionItem& item);

    // ---- Translator.cpp: the description

    explicit Translator(const ParameterSetup& setup);
    Translator(std::uint32_t index, const ResultSetMetaData& metaData, ConversionContext& context,
               ConnectionItem& item);
    /// An IN parameter without a description.
    Translator(ConversionContext& context, ConnectionItem& item) noexcept;
    Translator(const Translator&) = delete;
    Translator& operator=(const Translator&) = delete;
    virtual ~Translator();

    /// VARBINARY for a spatial type when the connection has those switched off.
    TypeCode getTypeCode() const noexcept { return m_typeCode; }
    Corvane_SQLType getSQLType() const noexcept { return static_cast<Corvane_SQLType>(m_typeCode); }
    /// The length in the unit of the type: never negative, and in bytes for a vector.
    std::int32_t getPrecision() const noexcept { return m_columnInfo.length; }
    /// As the server sent it.
    std::int16_t getLength() const noexcept { return m_length; }
    /// Up to 65535; `NO_SCALE` for a floating decimal.
    std::int32_t getScale() const noexcept { return m_columnInfo.fraction; }
    const ColumnInfo& columnInfo() const noexcept { return m_columnInfo; }
    std::uint32_t getMetadataWord() const noexcept { return m_metadataWord; }
    std::uint32_t getIndex() const noexcept { return m_index; }
    /// Where the value is in a row of output, from 1.
    std::uint32_t getPosition() const noexcept { return m_position; }
    /// OUT for a result column.
    ParameterMode getMode() const noexcept { return m_mode; }
    bool isInput() const noexcept { return m_mode != ParameterMode::OUT; }
    bool isOutput() const noexcept { return m_mode != ParameterMode::IN; }
    bool isNullable() const noexcept { return m_nullable; }
    bool isIdentity() const noexcept { return m_identity; }
    bool isLOB() const noexcept { return m_lob; }
    /// Whether a value must be given in one piece.
    bool isIntegralType() const noexcept { return m_integral && !m_lob; }

    // Null when the description has no such name. A parameter has only the first.
    const EncodedString& columnName() const noexcept { return m_columnName; }
    const EncodedString& tableName() const noexcept { return m_tableName; }
    const EncodedString& schemaName() const noexcept { return m_schemaName; }

    // The same, terminated, as by `EncodedString::convert`. There is no table literal name: CORVANE_NOT_OK.
    Corvane_Retcode getColumnName(char* buffer, Encoding encoding, long long size, long long* length) const;
    Corvane_Retcode getColumnLabelName(char* buffer, Encoding encoding, long long size, long long* length) const;
    Corvane_Retcode getTableName(char* buffer, Encoding encoding, long long size, long long* length) const;
    Corvane_Retcode getSchemaName(char* buffer, Encoding encoding, long long size, long long* length) const;
    static Corvane_Retcode getTableLiteralName(char* buffer, Encoding encoding, long long size, long long* length);

    /// Whether a description has this type code and scale, and this precision as its length.
    bool check(const ResultSetMetaData& metaData) const noexcept;

    // ---- TranslatorInput.cpp: whole values

    /// Writes the value of a row of the binding, from 0; `rowSize` is the binding type. `scale` is for NUMERIC.
    /// Besides CORVANE_NOT_OK, some numbers fail with CORVANE_OVERFLOW. May throw `zemtc::bad_alloc`.
    Corvane_Retcode translateInput(ParametersPart& part, const Parameter& parameter, ConnectionItem& item,
                                   long long row, long long rowSize, std::int32_t scale) const;

    /// Writes a NULL, whose type code follows the host type.
    Corvane_Retcode translateNullInput(ParametersPart& part, const Parameter& parameter, ConnectionItem& item) const;
    /// Refuses: the protocol has no DEFAULT.
    Corvane_Retcode translateDefaultInput(ParametersPart& part, const Parameter& parameter, ConnectionItem& item) const;
    /// Writes the byte that stands for an internal table.
    Corvane_Retcode translateTavecItabInput(ParametersPart& part, const Parameter& parameter,
                                            ConnectionItem& item) const;

    virtual bool getChopBlanksOnInput() const noexcept { return false; }

    // ---- TranslatorPieces.cpp: data at execute

    /// Writes a piece of a value. `offset` is 0 for the first and `LATER_PIECE` for all others. Sets `nullOrDefault`
    /// for such an indicator, and `integral` when the piece was a whole value; no piece may follow either. An empty
    /// piece of a LOB host type gives CORVANE_NO_DATA_FOUND.
    ///
    /// A later piece that doesn't fit is an error, and so is the first of a spatial text. Twice its bytes, 6 more and
    /// the part's held-back blanks always suffice. After the last piece the caller closes the part's value; after an
    /// error it discards the row.
    Corvane_Retcode putData(ParametersPart& part, const void* data, const long long* indicator,
                            const Parameter& parameter, long long& offset, bool& nullOrDefault, bool& integral,
                            ConnectionItem& item, std::int32_t scale, WriteLOB* writeLOB) const;
    /// Writes a piece of a large object into a WRITELOB request. An empty one gives CORVANE_NO_DATA_FOUND.
    Corvane_Retcode putData(Communication::Protocol::WriteLOBRequestPart& part, const void* data,
                            const long long* indicator, const Parameter& parameter, long long& offset,
                            ConnectionItem& item, WriteLOB* writeLOB) const;

    // Only a large object has a writer. Here they return null, with the reason in `error`.
    virtual WriteLOB* createWriteLOB(ParametersPart& part, const Parameter& parameter, ConnectionItem& item,
                                     Error& error, long long row, long long rowSize, bool& bufferFull,
                                     bool deferData) const;
    virtual WriteLOB* createWriteLOB(const Parameter& parameter, ConnectionItem& item, Error& error, long long row,
                                     long long rowSize, bool deferData) const;

    // The rows of a Tavec stream.
    virtual std::size_t getAlignedStreamRowSize(const Parameter& /*parameter*/) const { return 0; }
    virtual Corvane_Retcode putTavecStream(Communication::Protocol::StreamDataPart& part, const Parameter& parameter,
                                           ConnectionItem& item, const TavecStreamHandle& handle,
                                           std::uint64_t count) const;
    virtual Corvane_Retcode getTavecStream(Communication::Protocol::StreamDataPart& part, const Parameter& parameter,
                                           ConnectionItem& item, const TavecStreamHandle& handle, int& count) const;

    // ---- TranslatorOutput.cpp: values that are read in pieces. All others go through `DataConversion`.

    /// Reads the value of `row`, or without a row that of `readLOB`, into a buffer of the binding's type. A
    /// `bufferLength` of -1 is the bound one. `startOffset` is the position that the application asked for. After
    /// CORVANE_NEED_DATA, call again with the same `offset` and `dataOffset` when the reader has more.
    Corvane_Retcode getData(ColumnSource* row, void* buffer, long long* indicator, long long bufferLength,
                            const Parameter& parameter, long long startOffset, long long& offset, long long& dataOffset,
                            ConnectionItem& item, ReadLOB* readLOB) const;
    /// Sets the indicator, if there is one, to CORVANE_NULL_DATA when the value of `row` is NULL.
    Corvane_Retcode isNull(ColumnSource& row, long long* indicator, ConnectionItem& item) const;
    /// Only a large object has a reader. Here it returns null, with an error.
    virtual ReadLOB* createReadLOB(ColumnSource& source, ConnectionItem& item, std::int64_t row, std::int64_t rowOffset,
                                   long long bindingType, std::uint64_t packetSize) const;

    // ---- TranslatorEncryption.cpp

    // Both say whether the column is encrypted.
    bool dataIsEncrypted() const noexcept { return m_columnInfo.encrypted; }
    bool mustEncryptData() const noexcept { return m_columnInfo.encrypted; }
    /// `None` unless there is a block cipher with an initialisation vector.
    ClientEncryption::EncryptionTypeEnum getEncryptionType() const;
    /// Returns false, with the error, for an encrypted column whose values nobody could read.
    bool checkCanBeEncrypted(ConnectionItem& item) const;

    // The bytes after the length prefix of an encrypted value: 0 and null for the prefix of a NULL or an invalid one.
    static std::uint32_t getEncryptedDataLength(const unsigned char* prefix) noexcept;
    static const unsigned char* getEncryptedData(const unsigned char* prefix) noexcept;

    /// Returns the initialisation vector and the ciphertext, or null after an error.
    zemtc::auto_ptr<char> encryptData(const void* plain, std::size_t plainLength, std::size_t& length,
                                      ConnectionItem& item) const;
    /// Returns the plain bytes of a value that begins with its length prefix; an empty one has a buffer too. Returns
    /// null after an error, and without one for a NULL or an invalid prefix.
    zemtc::auto_ptr<char> decryptData(const DatabaseValue& value, std::size_t& length, ConnectionItem& item) const;

    // ---- TranslatorErrors.cpp. All return CORVANE_NOT_OK.

    /// Records the row of `code`, or its "Named" twin, with the index and the name in their places among the arguments.
    template <IsMessageArgument... Arguments>
    Corvane_Retcode fieldError(ConnectionItem& item, ErrorCode code, const Arguments&... arguments) const {
        return recordError(item.error(), item, ErrorKind::Field, code, {arguments...});
    }
    /// The same in a record that has no field index.
    template <IsMessageArgument... Arguments>
    Corvane_Retcode runtimeError(ConnectionItem& item, ErrorCode code, const Arguments&... arguments) const {
        return recordError(item.error(), item, ErrorKind::Runtime, code, {arguments...});
    }

    /// The name of the column's type in messages.
    const char* typeName() const noexcept;
    /// Every value that a message quotes goes through here, and is masked when the column is encrypted.
    const char* quoted(const char* value) const noexcept { return dataIsEncrypted() ? ENCRYPTED_VALUE_TEXT : value; }

    Corvane_Retcode setInputParameterConversionNotSupportedError(Corvane_HostType hostType, ConnectionItem& item) const;
    Corvane_Retcode setConversionNotSupportedErrorMessage(Error& error, const char* source, const char* target,
                                                          ConnectionItem& item) const;
    Corvane_Retcode setInvalidHostNameErrorMessage(const Parameter& parameter, ConnectionItem& item) const;
    Corvane_Retcode setUnknownConversionError(ConnectionItem& item, Corvane_HostType hostType) const;
    Corvane_Retcode setConversionFailedErrorMessage(const char* source, ConnectionItem& item) const;
    /// The field error for a code that takes the two type names and then `arguments`.
    template <IsMessageArgument... Arguments>
    Corvane_Retcode conversionError(const InputValue& input, ErrorCode code, const Arguments&... arguments) const {
        return fieldError(input.item, code, hosttype_tostr(input.hostType), typeName(), arguments...);
    }
    /// The runtime error for a value without an address.
    Corvane_Retcode setBufferNullError(const InputValue& input) const;
    /// One record for each message of the exception.
    Corvane_Retcode setBadNullIndicatorValueError(const zemtc::exception& exception, Corvane_HostType hostType,
                                                  ConnectionItem& item) const;
    Corvane_Retcode setParameterSizeTooLargeError(const char* valueText, ConnectionItem& item) const;
    /// An overflow when `result` is CORVANE_OVERFLOW, or else an invalid number.
    Corvane_Retcode setInvalidDecimalValueErrorMessage(Corvane_Retcode result, Corvane_HostType hostType,
                                                       ConnectionItem& item) const;
    /// The same with the value, in the encoding of `hostType`. Records nothing when that is no text type.
    Corvane_Retcode setInvalidNumericStringValueErrorMessage(Corvane_Retcode result, Corvane_HostType hostType,
                                                             const void* value, std::size_t length,
                                                             ConnectionItem& item) const;

protected:
    enum class ErrorKind { Runtime, Field };
    /// What becomes of a text, which decides the error for one that is too long.
    enum class TextUse { Parsed, Sent };
    /// Which length the error for a DECFLOAT of a wrong length shows.
    enum class ShownLength { Refused, Bound };

    /// How text is put into the part.
    struct Placement {
        bool piece = false;               ///< It may be continued, or with `continues` continues the last field.
        bool continues = false;           ///< Added to the last field instead of beginning one.
        bool standInBlank = false;        ///< A value that stays empty is sent as one blank.
        bool checkTrailingBlank = false;  ///< Run `catchBug189280` on a whole value.
        std::size_t choppedBlanks = 0;    ///< Cut off this piece; they are sent after all if more text follows.
    };

    /// `family` is a constant.
    Translator(const ParameterSetup& setup, const TranslatorFamily& family);
    Translator(std::uint32_t index, const ResultSetMetaData& metaData, ConversionContext& context, ConnectionItem& item,
               const TranslatorFamily& family);

    /// Writes the trace frame of a constructor.
    static void traceConstruction(const ParameterSetup& setup, const char* traceName) {
        const TranslatorCall call(setup.item, traceName);
    }

    /// The connection's settings as they are now.
    const ConnectionSettings& settings() const noexcept;
    const TranslatorFamily& family() const noexcept { return m_family; }

    // ---- What a family overrides. It is called only with the host types of its table, inside the frame of the
    // operation and after the value line. A number or structure has an address.

    virtual Corvane_Retcode translateSigned(const InputValue& input, std::int64_t value) const;
    virtual Corvane_Retcode translateUnsigned(const InputValue& input, std::uint64_t value) const;
    virtual Corvane_Retcode translateFloating(const InputValue& input, double value) const;
    virtual Corvane_Retcode translateText(const InputValue& input) const;
    virtual Corvane_Retcode translateBinaryInput(const InputValue& input) const;
    virtual Corvane_Retcode translateDateTime(const InputValue& input) const;
    /// NUMERIC, the four packed types and both DECFLOAT.
    virtual Corvane_Retcode translateDecimal(const InputValue& input) const;
    /// The address is null, or anything, when the indicator asks for data at execute.
    virtual Corvane_Retcode translateLOB(const InputValue& input) const;
    virtual Corvane_Retcode translateTavecStreamInput(const InputValue& input) const;

    // These open their own frames. The host type of a piece is BINARY or a text type, also for a LOB host type.
    virtual Corvane_Retcode appendInput(const InputValue& input, long long& offset, WriteLOB* writeLOB) const;
    virtual Corvane_Retcode appendInput(Communication::Protocol::WriteLOBRequestPart& part, const BoundValue& piece,
                                        ConnectionItem& item, long long& offset, WriteLOB* writeLOB) const;
    /// For BINARY and the text types.
    virtual Corvane_Retcode appendOutput(const OutputValue& output) const;
    /// For the LOB host types but CESU8_CLOB.
    virtual Corvane_Retcode translateLOBOutput(const OutputValue& output) const;

    /// May throw `zemtc::exception` for a malformed value.
    virtual bool isNull(const DatabaseValue& /*value*/, ConnectionItem& /*item*/) const { return false; }
    /// Called after CORVANE_DATA_TRUNC.
    virtual void adjustLOBLengthIndicator(Corvane_Retcode /*result*/, long long* /*indicator*/,
                                          long long /*startOffset*/, Corvane_HostType /*hostType*/,
                                          ReadLOB* /*readLOB*/) const {}
    /// Writes a value that couldn't be read to the SQL trace.
    virtual void traceReadData(const DatabaseValue& /*value*/, ConnectionItem& /*item*/) const {}

    /// Returns the value of `row`, or nothing with the error.
    std::optional<DatabaseValue> locate(ColumnSource& row, ConnectionItem& item) const;
    /// The name of an output operation in the trace.
    static const char* outputName(Corvane_HostType hostType) noexcept;

    // ---- The two steps of most input operations

    /// Returns `convert()` unless that is CORVANE_OK, and then `write()`; in the frames of the host type's group.
    template <class Convert, class Write>
    Corvane_Retcode convertAndAdd(const InputValue& input, const Convert& convert, const Write& write) const {
        if (TranslatorCall::isTracing()) [[unlikely]] {
            return convertAndAddTraced(input, convert, write);
        }
        const Corvane_Retcode result = convert();
        return result == CORVANE_OK ? write() : result;
    }

    /// The group of a host type that the family takes.
    const HostGroup& groupOf(Corvane_HostType hostType) const noexcept;

    // ---- TranslatorReaders.cpp. A failure has recorded its error.

    /// Returns the bytes of a text or of BINARY, as `findHostText` finds them. `kind` is for an invalid length.
    std::optional<HostText> readHostText(const InputValue& input, TrailingBlanks blanks, TextUse use = TextUse::Parsed,
                                         ErrorKind kind = ErrorKind::Runtime) const {
        HostText text;
        if (const LengthResult result = findHostText(input, blanks, text); result != LengthResult::Valid) [[unlikely]] {
            refuseLength(input, result, use, kind);
            return std::nullopt;
        }
        return HostText{text.data, text.length, text.encoding};  // a copy of the whole would wait for the stores
    }
    /// Returns `use(narrow)` for the `NarrowText` of `text`. A lack of memory is recorded on the item.
    template <class Use>
    [[gnu::noinline]] static Corvane_Retcode withNarrowText(const InputValue& input, const HostText& text,
                                                            const Use& use) {
        try {
            NarrowText narrow(text, input.item.getAllocator());
            return use(narrow);
        } catch (const zemtc::bad_alloc&) {
            input.item.error().addMemoryAllocationFailed();
            return CORVANE_NOT_OK;
        }
    }
    /// Makes sure that a DECIMAL has its shape in its indicator. Any other host type passes.
    Corvane_Retcode checkDecimalIndicator(const InputValue& input) const;
    /// For the four packed host types.
    Corvane_Retcode readPacked(const InputValue& input, HostPacked& packed) const;
    /// For all seven decimal host types.
    Corvane_Retcode readDecimal(const InputValue& input, Decimal& value,
                                ShownLength shownLength = ShownLength::Refused) const;

    // ---- TranslatorWriters.cpp: putting values into the part. The first three encrypt for an encrypted column.

    /// Writes a value of a type whose size is fixed and is `size`.
    Corvane_Retcode addFixed(const InputValue& input, TypeCode type, const void* bytes, std::size_t size) const {
        assert(Communication::Protocol::PARAMETER_SIZES[static_cast<std::uint8_t>(type)] == size);
        if (mustEncryptData()) [[unlikely]] {
            return addEncrypted(input, bytes, size);
        }
        const auto result = input.part.addValue(type, bytes, size);
        return result == Communication::Protocol::PI_OK ? CORVANE_OK : refusedByPart(input, result);
    }
    /// The same for a number or structure whose bytes are the value.
    template <class T>
    Corvane_Retcode addFixed(const InputValue& input, TypeCode type, const T& value) const {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        return addFixed(input, type, &value, sizeof(value));
    }
    /// Writes a value of a type that carries its length. `bytes` may be null when `length` is 0.
    Corvane_Retcode addBytes(const InputValue& input, TypeCode type, const void* bytes, std::size_t length) const;
    /// The same for bytes that `write(unsigned char* target)` makes, in the part itself unless they are encrypted.
    template <class Write>
    Corvane_Retcode addBytesFrom(const InputValue& input, TypeCode type, std::size_t length, const Write& write) const {
        if (mustEncryptData()) [[unlikely]] {
            return withSecureBuffer(input, length, [&](unsigned char* plain) {
                write(plain);
                return addEncrypted(input, plain, length);
            });
        }
        const Corvane_Retcode result = openField(input, type, length, false);
        if (result == CORVANE_OK) {
            write(input.part.valuePosition());
            input.part.closeValue();
        }
        return result;
    }
    /// Returns `use(unsigned char* buffer)` for a buffer of `size` bytes that is wiped afterwards, or records that
    /// there is no memory.
    template <class Use>
    static Corvane_Retcode withSecureBuffer(const InputValue& input, std::size_t size, const Use& use) {
        InterfacesCommon::MemoryBuffer buffer(input.item.getAllocator(), true);
        return reserve(buffer, size, input.item) ? use(reinterpret_cast<unsigned char*>(buffer.data()))
                                                 : CORVANE_NOT_OK;
    }
    /// Writes the NULL form of `type`.
    Corvane_Retcode addNull(const InputValue& input, TypeCode type) const;

    /// Writes a text, or a piece of one, as CESU-8 into a STRING field. Fails for malformed text and for an encrypted
    /// column.
    Corvane_Retcode addCharacterData(const InputValue& input, const HostText& text, const Placement& placement) const;
    /// The same for bytes that are taken as they are.
    Corvane_Retcode fastAddCharacterData(const InputValue& input, const HostText& text,
                                         const Placement& placement) const;
    Corvane_Retcode fastAdd7BitData(const InputValue& input, const HostText& text, const Placement& placement) const;
    Corvane_Retcode fastAddCESU8Data(const InputValue& input, const HostText& text, const Placement& placement) const;
    /// Adds a piece to a field of `type` that stays open, or begins that. Fails for an encrypted column.
    Corvane_Retcode addBinaryPiece(const InputValue& input, TypeCode type, const HostText& piece) const;

private:
    template <class MetaData>
    Translator(std::uint32_t index, std::uint32_t position, const MetaData& metaData, ConversionContext& context,
               ConnectionItem& item, const TranslatorFamily& family);
    void attachCipher(const Communication::Protocol::EncryptionDescriptor* descriptor,
                      ClientEncryption::CipherModeEnum mode, ConnectionItem& item);

    Corvane_Retcode refuseStream(const char* operation, ConnectionItem& item) const;

    static Pointer createInputParameterTranslator(const ParameterSetup& setup);
    static Pointer createInputOutputParameterTranslator(const ParameterSetup& setup, Error& error);

    template <Corvane_HostType HostType>
    static Corvane_Retcode translateKnownType(const Translator& self, ParametersPart& part, const Parameter& parameter,
                                              ConnectionItem& item, long long row, long long rowSize,
                                              std::int32_t scale);
    Corvane_Retcode translateAnyType(ParametersPart& part, const Parameter& parameter, ConnectionItem& item,
                                     long long row, long long rowSize, std::int32_t scale) const;
    template <class Translate>
    Corvane_Retcode translateRow(ParametersPart& part, const Parameter& parameter, ConnectionItem& item, long long row,
                                 long long rowSize, std::int32_t scale, const Translate& translate) const;
    bool isValidVectorInput(const InputValue& input) const;
    Corvane_Retcode dispatch(const InputValue& input) const;
    Corvane_Retcode translateByKind(const InputValue& input) const;
    Corvane_Retcode refuse(const InputValue& input) const;
    void traceValue(const TranslatorCall& call, const InputValue& input) const;

    /// Inline, or the two closures would be built in memory for every value, traced or not.
    template <class Convert, class Write>
    [[gnu::always_inline]] Corvane_Retcode convertAndAddTraced(const InputValue& input, const Convert& convert,
                                                               const Write& write) const {
        const HostGroup& group = groupOf(input.hostType);
        const TranslatorCall addCall(input.item, m_family.prefix, group.addInputData);
        const Corvane_Retcode result = [&] {
            const TranslatorCall convertCall(input.item, m_family.prefix, group.convertDataToNaturalType);
            return convertCall.returns<Corvane_Retcode>(convert());
        }();
        return addCall.returns<Corvane_Retcode>(result == CORVANE_OK ? write() : result);
    }

    [[gnu::cold]] void refuseLength(const InputValue& input, LengthResult result, TextUse use, ErrorKind kind) const;

    Corvane_Retcode checkPiece(const void* data, const long long* indicator, const Parameter& parameter,
                               ConnectionItem& item) const;
    bool takesPieces(const Parameter& parameter) const noexcept;

    std::optional<bool> testNull(const DatabaseValue& value, Corvane_HostType hostType, ConnectionItem& item) const;
    Corvane_Retcode translateOutput(const OutputValue& output) const;

    [[gnu::cold]] Corvane_Retcode refusedByPart(const InputValue& input,
                                                Communication::Protocol::PI_Retcode result) const;
    Corvane_Retcode openField(const InputValue& input, TypeCode type, std::size_t length, bool longHeader) const {
        // The part itself doesn't notice an open value without data.
        const auto result = input.part.getHeaderLength() != 0 ? Communication::Protocol::PI_NOT_OK
                                                              : input.part.addParameter(type, length, longHeader);
        return result == Communication::Protocol::PI_OK ? CORVANE_OK : refusedByPart(input, result);
    }
    static bool reserve(InterfacesCommon::MemoryBuffer& buffer, std::size_t size, ConnectionItem& item);
    Corvane_Retcode placeText(const InputValue& input, const Cesu8Text& text, const Placement& placement) const;
    Corvane_Retcode continueField(const InputValue& input, const Cesu8Text& text, std::size_t choppedBlanks) const;
    bool catchBug189280(ConnectionItem& item, std::string_view written, bool sevenBit) const;

    Corvane_Retcode addEncrypted(const InputValue& input, const void* plain, std::size_t length) const;
    Corvane_Retcode encryptAndAddData(const InputValue& input, const void* plain, std::size_t length) const;
    Corvane_Retcode putEncryptedNullValue(const InputValue& input) const;
    Corvane_Retcode putRandomEncryptedNullValue(const InputValue& input) const;
    Corvane_Retcode putDeterministicEncryptedNullValue(const InputValue& input) const;
    Corvane_Retcode addTypeCode(const InputValue& input, TypeCode code) const;

    [[gnu::cold]] Corvane_Retcode recordError(Error& error, ConnectionItem& item, ErrorKind kind, ErrorCode code,
                                              MessageArguments arguments) const;

    const TranslatorFamily& m_family;
    HostTypeSet m_hostTypes;  ///< Of all groups of the family.
    ConversionContext& m_context;
    ColumnInfo m_columnInfo;
    TypeCode m_typeCode = TypeCode::NULL_TYPE;
    ParameterMode m_mode = ParameterMode::IN;
    std::int16_t m_length = 0;
    std::uint32_t m_metadataWord = 0;
    std::uint32_t m_index = 0;
    std::uint32_t m_position = 0;
    bool m_integral = false;
    bool m_lob = false;
    bool m_nullable = false;
    bool m_identity = false;
    EncodedString m_columnName;
    EncodedString m_tableName;
    EncodedString m_schemaName;
    EncodedString m_columnLabel;
    zemtc::smart_ptr<ClientEncryption::Cipher> m_cipher;  ///< Set exactly when `m_columnInfo.encrypted`.
    /// Decrypts. That of a column is `m_cipher`; an output parameter has a second one, as its `m_cipher` encrypts.
    zemtc::smart_ptr<ClientEncryption::Cipher> m_outputCipher;
};

}  // namespace Corvane::Conversion
