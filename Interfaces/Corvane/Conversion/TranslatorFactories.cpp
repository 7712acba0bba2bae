// Which class of translator a type gets.
#include "Interfaces/Corvane/Conversion/ConversionContext.hpp"
#include "Interfaces/Corvane/Conversion/Input/BinaryTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Input/BooleanTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Input/DateTimeTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Input/DecimalTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Input/FixedTypeTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Input/GenericNumericTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Input/StringTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Input/TavecTranslators.hpp"
#include "Interfaces/Corvane/Conversion/LOBTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBType.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"

namespace Corvane::Conversion {
namespace {

using Type = Translator::TypeCode;

template <class Class>
Translator::Pointer make(const ParameterSetup& setup) {
    return zemtc::make_auto<Class>(setup.item.getAllocator(), setup);
}

/// For the types whose class doesn't depend on the parameter's mode; null for all others.
Translator::Pointer makeForAnyMode(const ParameterSetup& setup) {
    switch (setup.metaData.getDataType()) {
    case Type::TINYINT: return make<TinyIntTranslator>(setup);
    case Type::SMALLINT: return make<SmallIntTranslator>(setup);
    case Type::INT: return make<IntTranslator>(setup);
    case Type::BIGINT: return make<BigIntTranslator>(setup);
    case Type::REAL: return make<RealTranslator>(setup);
    case Type::DOUBLE: return make<DoubleTranslator>(setup);
    case Type::DECIMAL: return make<DecimalTranslator>(setup);
    case Type::FIXED8: return make<Fixed8Translator>(setup);
    case Type::FIXED12: return make<Fixed12Translator>(setup);
    case Type::FIXED16: return make<Fixed16Translator>(setup);
    case Type::BOOLEAN: return make<BooleanTranslator>(setup);

    case Type::TAVECSTREAM: return make<TavecStreamTranslator>(setup);
    case Type::TAVECSTRUCT: return make<TavecStructTranslator>(setup);

    case Type::DATE: return make<DateTranslator>(setup);
    case Type::TIME: return make<TimeTranslator>(setup);
    case Type::TIMESTAMP: return make<TimestampTranslator>(setup);
    case Type::DAYDATE: return make<DaydateTranslator>(setup);
    case Type::SECONDTIME: return make<SecondtimeTranslator>(setup);
    case Type::SECONDDATE: return make<SeconddateTranslator>(setup);
    case Type::LONGDATE: return make<LongdateTranslator>(setup);

    case Type::CHAR:
    case Type::VARCHAR1:
    case Type::NCHAR:
    case Type::NVARCHAR:
    case Type::STRING:
    case Type::NSTRING:
    case Type::VARCHAR2:
    case Type::SHORTTEXT: return make<StringTranslator>(setup);

    case Type::BINARY:
    case Type::VARBINARY:
    case Type::BSTRING:
    case Type::GEOMETRY:
    case Type::POINT:
    case Type::REAL_VECTOR:
    case Type::HALF_VECTOR: return make<BinaryTranslator>(setup);

    case Type::CLOB:
    case Type::NCLOB:
    case Type::BLOB:
    case Type::LOCATOR:
    case Type::NLOCATOR:
    case Type::TEXT:
    case Type::BINTEXT: return make<LOBTranslator>(setup);

    default: return nullptr;
    }
}

Translator::Pointer makeOrRefuse(const ParameterSetup& setup, Error& error) {
    Translator::Pointer translator = makeForAnyMode(setup);
    if (translator) {
        return translator;
    }
    const auto index = static_cast<std::int32_t>(setup.index);
    const std::string_view name = setup.metaData.getName();
    if (name.empty()) {
        error.setFieldError(setup.item, index, ErrorCode::UnsupportedDatabaseType, index);
    } else {
        const EncodedString text(name.data(), static_cast<long long>(name.size()), Translator::Encoding::UTF8,
                                 setup.item.getAllocator());
        error.setFieldError(setup.item, index, ErrorCode::UnsupportedDatabaseTypeNamed, index, text.buffer());
    }
    return nullptr;
}

}  // namespace

Translator::Pointer Translator::create(std::uint32_t index, std::uint32_t position, const ParameterMetaData& metaData,
                                       ConversionContext& context, ConnectionItem& item, Error& error) {
    const TranslatorCall call(item, "Translator::create(ParameterMetaData)");
    call.trace("index", index);
    const ParameterSetup setup{index, position, metaData, context, item};
    return metaData.getMode() == ParameterMode::IN ? createInputParameterTranslator(setup)
                                                   : createInputOutputParameterTranslator(setup, error);
}

Translator::Pointer Translator::createInputParameterTranslator(const ParameterSetup& setup) {
    const TranslatorCall call(setup.item, "Translator::createInputParameterTranslator");
    switch (setup.metaData.getDataType()) {
    case Type::ALPHANUM: return make<StringTranslator>(setup);
    case Type::TABLE: return make<TavecStreamTranslator>(setup);
    case Type::TAVEC_ITAB: return make<Translator>(setup);
    default: return makeOrRefuse(setup, setup.item.error());
    }
}

Translator::Pointer Translator::createInputOutputParameterTranslator(const ParameterSetup& setup, Error& error) {
    const TranslatorCall call(setup.item, "Translator::createInputOutputParameterTranslator");
    switch (setup.metaData.getDataType()) {
    case Type::ALPHANUM:
        return setup.context.settings().dataFormatVersion <= Communication::Protocol::DATA_FORMAT_3
                   ? make<StringTranslator>(setup)
                   : make<AlphanumTranslator>(setup);
    case Type::TABLE: return make<Translator>(setup);
    default: return makeOrRefuse(setup, error);
    }
}

Translator::Pointer Translator::create(std::uint32_t index, const ResultSetMetaData& metaData,
                                       ConversionContext& context, ConnectionItem& item) {
    const TranslatorCall call(item, "Translator::create(ResultSetMetaData)");
    call.trace("index", index);
    if (isLOBType(metaData.getDataType())) {
        return zemtc::make_auto<LOBTranslator>(item.getAllocator(), index, metaData, context, item);
    }
    return zemtc::make_auto<Translator>(item.getAllocator(), index, metaData, context, item);
}

}  // namespace Corvane::Conversion
