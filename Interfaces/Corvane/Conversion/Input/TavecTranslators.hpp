// The translators of the parameters through which Tavec programs pass tables and structures.
#pragma once

#include <optional>

#include "Interfaces/Corvane/Conversion/Input/BinaryTranslator.hpp"

namespace Corvane::Conversion {

/// A copy of the application's stream, and of the fixed beginning of its descriptor.
struct BoundStream : Corvane_TavecStream {
    /// Returns nothing, with the error of `translator` on `item`, when `address` or the descriptor is null.
    static std::optional<BoundStream> at(const void* address, const Translator& translator, ConnectionItem& item);

    Corvane_TavecStreamDescriptor head;
};

/// The parameter's value is only the stream's descriptor. The rows come and go later, through the application's
/// procedures, and pass no cipher: an encrypted parameter is refused.
class TavecStreamTranslator final : public Translator {
public:
    explicit TavecStreamTranslator(const ParameterSetup& setup);

    /// The least multiple of 8 above the row size, which counts as 0 without a descriptor.
    std::size_t getAlignedStreamRowSize(const Parameter& parameter) const override;
    /// Has the read procedure fill the empty `part`, up to its last `reserved` bytes.
    Corvane_Retcode putTavecStream(Communication::Protocol::StreamDataPart& part, const Parameter& parameter,
                                   ConnectionItem& item, const TavecStreamHandle& handle,
                                   std::uint64_t reserved) const override;
    /// Hands the rows of `part` to the write procedure. `result` is what that returns, or 100 when there are none.
    Corvane_Retcode getTavecStream(Communication::Protocol::StreamDataPart& part, const Parameter& parameter,
                                   ConnectionItem& item, const TavecStreamHandle& handle, int& result) const override;

private:
    Corvane_Retcode translateTavecStreamInput(const InputValue& input) const override;

    std::optional<BoundStream> streamAt(const void* address, ConnectionItem& item) const;
    template <class... Arguments>
    Corvane_Retcode fail(ConnectionItem& item, ErrorCode code, const Arguments&... arguments) const;
};

/// Takes UCS-2 of either byte order as the bytes of the structure.
class TavecStructTranslator final : public BinaryTranslator {
public:
    using BinaryTranslator::BinaryTranslator;

private:
    Corvane_Retcode translateText(const InputValue& input) const override;
};

}  // namespace Corvane::Conversion
