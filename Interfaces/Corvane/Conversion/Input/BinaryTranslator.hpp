// The translator of parameters that are byte strings, spatial values or vectors.
#pragma once

#include "Interfaces/Corvane/Conversion/Translator.hpp"

namespace Corvane::Conversion {

/// Sends bytes as they are. A text is hexadecimal digits, except for a spatial value, whose text the server reads.
/// Pieces are never hexadecimal. Only for an encrypted column is a value's length checked.
class BinaryTranslator : public Translator {
public:
    explicit BinaryTranslator(const ParameterSetup& setup);

protected:
    using Translator::appendInput;

    Corvane_Retcode translateText(const InputValue& input) const override;
    Corvane_Retcode translateBinaryInput(const InputValue& input) const override;
    Corvane_Retcode appendInput(const InputValue& input, long long& offset, WriteLOB* writeLOB) const override;

private:
    bool isSpatialType() const noexcept;
    /// The type code with which a value is sent: only a spatial text is sent as a text.
    TypeCode switchSpatialOrVectorType(const InputValue& input) const;

    Corvane_Retcode addSpatialText(const InputValue& input, const HostText& text) const;
    Corvane_Retcode appendText(const InputValue& input, const HostText& piece, bool continues) const;
    template <class Write>
    Corvane_Retcode addDataToParametersPart(const InputValue& input, std::size_t length, const Write& write) const;
    Corvane_Retcode setStringConversionError(const InputValue& input, HostText text) const;
};

}  // namespace Corvane::Conversion
