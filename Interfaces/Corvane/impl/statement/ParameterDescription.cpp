#include "Interfaces/Corvane/impl/statement/ParameterDescription.hpp"

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Mode = Protocol::ParameterModeEnum;
using TypeCode = ParameterDescription::TypeCode;

ParameterDescription::Kind classify(const Conversion::Translator& translator) noexcept {
    using Kind = ParameterDescription::Kind;
    switch (translator.getTypeCode()) {
    case TypeCode::TAVECSTREAM: return Kind::Stream;
    case TypeCode::TABLE: return translator.isOutput() ? Kind::Plain : Kind::Stream;
    case TypeCode::TAVEC_ITAB: return Kind::Itab;
    default: return translator.isLOB() ? Kind::LOB : Kind::Plain;
    }
}

bool refuseReply(ConnectionItem& item) {
    item.error().setRuntimeError(item, ErrorCode::InvalidReplyPacket);
    return false;
}

}  // namespace

ParameterDescription::ParameterDescription(const Protocol::Part& part, ConnectionItem& item)
    : TranslatorCollection(part, item),
      m_entries(item.getAllocator()),
      m_parameters(item.getAllocator()),
      m_inputs(item.getAllocator()),
      m_outputs(item.getAllocator()),
      m_outputTypes(item.getAllocator()) {}

ParameterDescription::Ptr ParameterDescription::create(const Protocol::Part& part, ConnectionItem& item) {
    zemtc::allocator& allocator = item.getAllocator();
    auto description = zemtc::make_auto<ParameterDescription>(allocator, part, item);
    const bool isMade = !part.isValid() || unlessWithoutCipher(item, [&] { return description->read(part, item); });
    return isMade ? Ptr(description.release(), allocator) : Ptr();
}

// A table is an IN entry of the type TABLE whose metadata word is the number of its columns. Their entries follow it.
bool ParameterDescription::read(const Protocol::Part& part, ConnectionItem& item) {
    const std::int32_t count = part.getArgumentCount();
    if (count < 0 || !part.holds(0, static_cast<std::uint64_t>(count) * sizeof(Protocol::RawParameterEntry))) {
        return refuseReply(item);
    }
    const bool takesTables = item.getConnection()->settings().tableInputParameterSupport;
    Protocol::ParameterMetadataPart entries(part, hasExtensions(item));
    Protocol::ParameterMetaData entry;
    std::int32_t next = 0;
    const auto readEntry = [&] { return entries.getMetaData(next++, entry) == Protocol::PI_OK; };

    while (readEntry()) {
        const bool isTable = takesTables && entry.getDataType() == TypeCode::TABLE && entry.getMode() == Mode::IN;
        const std::uint32_t columns = isTable ? entry.getMetadataWord() : 0;
        m_entries.push_back({static_cast<std::uint32_t>(size()) + 1, columns});
        m_hasTable = m_hasTable || columns != 0;
        if (columns == 0 && !add(entry, item)) {
            return false;
        }
        for (std::uint32_t column = 0; column < columns; ++column) {
            if (!readEntry() || entry.getMode() != Mode::IN || entry.getDataType() == TypeCode::TABLE) {
                item.error().setRuntimeError(item, ErrorCode::TableParameterMetadataNotAdded, entryCount());
                return false;
            }
            if (!add(entry, item)) {
                return false;
            }
        }
    }
    return true;
}

// Adds a parameter to the last entry.
bool ParameterDescription::add(const Protocol::ParameterMetaData& metadata, ConnectionItem& item) {
    const Mode mode = metadata.getMode();
    if (mode != Mode::IN && mode != Mode::INOUT && mode != Mode::OUT) {
        return refuseReply(item);
    }
    const auto index = static_cast<std::uint32_t>(size()) + 1;
    const auto position = static_cast<std::uint32_t>(m_outputs.size()) + 1;
    Conversion::Translator::Pointer made =
        Conversion::Translator::create(index, position, metadata, contextFor(item), item, item.error());
    if (!made) {
        return false;
    }
    const Conversion::Translator& translator = *made;
    const Kind kind = classify(translator);
    m_translators.push_back(std::move(made));
    m_parameters.push_back({entryCount(), kind, translator.isInput(), translator.isOutput()});
    m_kinds = static_cast<std::uint8_t>(m_kinds | 1U << static_cast<unsigned>(kind));

    if (translator.isInput() && m_entries.back().columnCount == 0) {
        m_inputs.push_back(index);
    }
    m_hasOutput = m_hasOutput || translator.isOutput();
    if (translator.isOutput() && kind != Kind::Stream) {
        m_outputs.push_back(index);
        m_outputTypes.push_back(wireTypeOf(translator));
    }
    return true;
}

}  // namespace Corvane
