// The constant table that describes a family of translators to their base class:
//
//     constexpr HostGroup GROUPS[] = {
//         {{CORVANE_HOSTTYPE_INT1}, "addInputData(INT)", "convertDataToNaturalType(INT)", "int_value"},
//         {HostTypes::SIGNED,       "addInputData(INT)", "convertDataToNaturalType(INT)", "value"},
//     };
//     constexpr TranslatorFamily FAMILY = {.prefix = "GenericNumericTranslator::", .groups = GROUPS};
#pragma once

#include <span>

#include "Interfaces/Corvane/Conversion/HostTypes.hpp"
#include "Interfaces/Corvane/impl/errors/ErrorCode.hpp"

namespace Corvane::Conversion {

/// Host types that a family takes and traces alike. The names of the frames come after the family's prefix.
struct HostGroup {
    HostTypeSet hostTypes;
    const char* addInputData = nullptr;              ///< Null for no frame.
    const char* convertDataToNaturalType = nullptr;  ///< Likewise.
    const char* valueLabel = nullptr;                ///< Null for no value line.
};

struct TranslatorFamily {
    const char* prefix = "Translator::";
    /// Any host type that isn't here is refused. Of two groups with the same type, the first counts.
    std::span<const HostGroup> groups = {};
    /// Whether the trace of client-side encryption unmasks the value line of an encrypted column.
    bool tracesEncryptedValues = true;
    /// For a value that meets an open one in the part: this, or `ConversionToTypeFailed`, which names the host type.
    ErrorCode openValueError = ErrorCode::ConversionFailed;
    /// For a null address with a length: this, or `ConversionBufferNull`.
    ErrorCode nullDataError = ErrorCode::NullParameterPointer;
};

}  // namespace Corvane::Conversion
