// The description of a parameter or column.
#include "Interfaces/Corvane/Conversion/Translator.hpp"

#include <algorithm>
#include <limits>

#include "Interfaces/Corvane/Conversion/ConversionContext.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBType.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "zemt/raise.hpp"

namespace Corvane::Conversion {
namespace {

using Type = Translator::TypeCode;

constexpr TranslatorFamily NO_FAMILY;
constexpr std::int32_t UNLIMITED = std::numeric_limits<std::int32_t>::max();
constexpr std::int32_t PRECISION_OF_UNKNOWN_LENGTH = 5000;

bool isOneOf(Type type, std::initializer_list<Type> types) noexcept {
    return std::find(types.begin(), types.end(), type) != types.end();
}

Type withoutNullBit(Type type) noexcept {
    return static_cast<Type>(static_cast<unsigned>(type) & 0x7FU);
}

/// The codes 193 and 194 have no name.
bool canComeInPieces(Type type) noexcept {
    return isOneOf(withoutNullBit(type), {Type::CHAR, Type::VARCHAR1, Type::NCHAR, Type::NVARCHAR, Type::BINARY,
                                          Type::VARBINARY, Type::STRING, Type::NSTRING, Type::BSTRING, Type::VARCHAR2,
                                          Type::TAVECSTRUCT, Type::REAL_VECTOR, Type::HALF_VECTOR}) ||
           isOneOf(type, {Type::SHORTTEXT, Type::ALPHANUM, Type::GEOMETRY, Type::POINT, Type{193}, Type{194}});
}

/// The bytes of a vector: its dimension in four, then the elements.
std::int32_t vectorSize(std::int16_t length, const std::atomic<std::uint32_t>& suggestedDimension, int elementSize) {
    const std::int64_t dimension = length != 0 ? static_cast<std::uint16_t>(length) : suggestedDimension.load();
    return static_cast<std::int32_t>(std::min<std::int64_t>(4 + dimension * elementSize, UNLIMITED));
}

std::int32_t precisionOf(Type type, std::int16_t length) noexcept {
    switch (type) {
    case Type::REAL: return 7;
    case Type::DOUBLE: return 15;
    case Type::REAL_VECTOR: return vectorSize(length, SuggestedUnconstrainedRealVectorDimension, 4);
    case Type::HALF_VECTOR: return vectorSize(length, SuggestedUnconstrainedHalfVectorDimension, 2);
    default: break;
    }
    if (isLOBType(type) && type == withoutNullBit(type)) {
        return UNLIMITED;
    }
    return length < 0 ? PRECISION_OF_UNKNOWN_LENGTH : length;
}

HostTypeSet hostTypesOf(const TranslatorFamily& family) noexcept {
    HostTypeSet types;
    for (const HostGroup& group : family.groups) {
        types = types | group.hostTypes;
    }
    return types;
}

void setName(EncodedString& name, std::string_view text, Translator::Encoding encoding) {
    if (!text.empty()) {
        name.set(text.data(), static_cast<long long>(text.size()), encoding);
    }
}

}  // namespace

template <class MetaData>
Translator::Translator(std::uint32_t index, std::uint32_t position, const MetaData& metaData,
                       ConversionContext& context, ConnectionItem& item, const TranslatorFamily& family)
    : m_family(family),
      m_hostTypes(hostTypesOf(family)),
      m_context(context),
      m_columnInfo{precisionOf(metaData.getDataType(), metaData.getLength()), metaData.getScale()},
      m_typeCode(metaData.getDataType()),
      m_length(metaData.getLength()),
      m_metadataWord(metaData.getMetadataWord()),
      m_index(index),
      m_position(position),
      m_integral(!canComeInPieces(m_typeCode)),
      m_lob(isLOBType(m_typeCode)),
      m_nullable(metaData.isNullable()),
      m_identity(metaData.isIdentity()),
      m_columnName(item.getAllocator()),
      m_tableName(item.getAllocator()),
      m_schemaName(item.getAllocator()),
      m_columnLabel(item.getAllocator()) {
    m_columnInfo.isShape = isOneOf(m_typeCode, {Type::GEOMETRY, Type::POINT});
    if (m_columnInfo.isShape && context.settings().spatialTypes == 0) {
        m_typeCode = Type::VARBINARY;
    }
}

Translator::Translator(const ParameterSetup& setup) : Translator(setup, NO_FAMILY) {}

Translator::Translator(const ParameterSetup& setup, const TranslatorFamily& family)
    : Translator(setup.index, setup.position, setup.metaData, setup.context, setup.item, family) {
    const TranslatorCall call(setup.item, "Translator::Translator(ParameterMetaData)");
    m_mode = setup.metaData.getMode();
    setName(m_columnName, setup.metaData.getName(), Encoding::UTF8);
    attachCipher(setup.metaData.getEncryptionDescriptor(), ClientEncryption::CipherModeEnum::Encrypt, setup.item);
}

Translator::Translator(std::uint32_t index, const ResultSetMetaData& metaData, ConversionContext& context,
                       ConnectionItem& item)
    : Translator(index, metaData, context, item, NO_FAMILY) {}

Translator::Translator(std::uint32_t index, const ResultSetMetaData& metaData, ConversionContext& context,
                       ConnectionItem& item, const TranslatorFamily& family)
    : Translator(index, index, metaData, context, item, family) {
    const TranslatorCall call(item, "Translator::Translator(ResultSetMetaData)");
    m_mode = ParameterMode::OUT;
    setName(m_columnName, metaData.getColumnName(), Encoding::CESU8);
    setName(m_tableName, metaData.getTableName(), Encoding::CESU8);
    setName(m_schemaName, metaData.getSchemaName(), Encoding::CESU8);
    setName(m_columnLabel, metaData.getDisplayName(), Encoding::CESU8);
    attachCipher(metaData.getEncryptionDescriptor(), ClientEncryption::CipherModeEnum::Decrypt, item);
}

Translator::Translator(ConversionContext& context, ConnectionItem& item) noexcept
    : m_family(NO_FAMILY),
      m_context(context),
      m_columnName(item.getAllocator()),
      m_tableName(item.getAllocator()),
      m_schemaName(item.getAllocator()),
      m_columnLabel(item.getAllocator()) {}

Translator::~Translator() = default;

void Translator::attachCipher(const Communication::Protocol::EncryptionDescriptor* descriptor,
                              ClientEncryption::CipherModeEnum mode, ConnectionItem& item) {
    if (descriptor == nullptr || !descriptor->isEncrypted()) {
        return;
    }
    constexpr auto DECRYPT = ClientEncryption::CipherModeEnum::Decrypt;
    m_cipher = m_context.getColumnCipher(*descriptor, mode, item);
    if (m_cipher && isOutput()) {
        m_outputCipher = mode == DECRYPT ? m_cipher : m_context.getColumnCipher(*descriptor, DECRYPT, item);
    }
    if (!m_cipher || (isOutput() && !m_outputCipher)) {
        // Without a cipher the translator would send the values in clear.
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_TRANSLATOR_NOT_CREATED());
    }
    m_columnInfo.encrypted = true;
}

const ConnectionSettings& Translator::settings() const noexcept {
    return m_context.settings();
}

const HostGroup& Translator::groupOf(Corvane_HostType hostType) const noexcept {
    static constexpr HostGroup UNTRACED;
    const auto group = std::find_if(m_family.groups.begin(), m_family.groups.end(),
                                    [hostType](const HostGroup& each) { return each.hostTypes.contains(hostType); });
    return group != m_family.groups.end() ? *group : UNTRACED;
}

Corvane_Retcode Translator::getColumnName(char* buffer, Encoding encoding, long long size, long long* length) const {
    return m_columnName.convert(buffer, encoding, size, length, true);
}

Corvane_Retcode Translator::getColumnLabelName(char* buffer, Encoding encoding, long long size,
                                               long long* length) const {
    return m_columnLabel.convert(buffer, encoding, size, length, true);
}

Corvane_Retcode Translator::getTableName(char* buffer, Encoding encoding, long long size, long long* length) const {
    return m_tableName.convert(buffer, encoding, size, length, true);
}

Corvane_Retcode Translator::getSchemaName(char* buffer, Encoding encoding, long long size, long long* length) const {
    return m_schemaName.convert(buffer, encoding, size, length, true);
}

Corvane_Retcode Translator::getTableLiteralName(char* /*buffer*/, Encoding /*encoding*/, long long /*size*/,
                                                long long* /*length*/) {
    return CORVANE_NOT_OK;
}

bool Translator::check(const ResultSetMetaData& metaData) const noexcept {
    return metaData.getDataType() == m_typeCode && metaData.getLength() == getPrecision() &&
           metaData.getScale() == getScale();
}

}  // namespace Corvane::Conversion
