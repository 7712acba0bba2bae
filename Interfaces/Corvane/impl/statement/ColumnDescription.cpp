#include "Interfaces/Corvane/impl/statement/ColumnDescription.hpp"

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ValueForm.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;

std::uint64_t estimateSize(ValueForm form, std::int32_t precision) noexcept {
    switch (form.kind) {
    case ValueForm::Kind::Fixed: return form.width;
    case ValueForm::Kind::Nullable: return 1U + form.width;
    case ValueForm::Kind::Prefixed: return 1U + static_cast<std::uint64_t>(precision);
    case ValueForm::Kind::LOB: return ValueForm::LOB_DESCRIPTOR_SIZE;
    case ValueForm::Kind::Unknown: break;
    }
    return 1;
}

}  // namespace

ColumnDescription::ColumnDescription(const Protocol::Part& part, ConnectionItem& item)
    : TranslatorCollection(part, item), m_typeCodes(item.getAllocator()) {}

ColumnDescription::Ptr ColumnDescription::create(const Protocol::Part& part, ConnectionItem& item) {
    zemtc::allocator& allocator = item.getAllocator();
    auto description = zemtc::make_auto<ColumnDescription>(allocator, part, item);
    const bool isMade = unlessWithoutCipher(item, [&] { return description->read(part, item); });
    return isMade ? Ptr(description.release(), allocator) : Ptr();
}

bool ColumnDescription::read(const Protocol::Part& part, ConnectionItem& item) {
    const std::int32_t count = part.getArgumentCount();
    if (count < 0 || !part.holds(0, static_cast<std::uint64_t>(count) * sizeof(Protocol::RawColumnEntry))) {
        item.error().setRuntimeError(item, ErrorCode::InvalidReplyPacket);
        return false;
    }
    Connection& connection = *item.getConnection();
    const ValueForms& forms = valueFormsOf(connection.settings().dataFormatVersion);
    Protocol::ResultSetMetaDataPart entries(part, hasExtensions(item));
    m_translators.reserve(static_cast<std::size_t>(count));
    m_typeCodes.reserve(static_cast<std::size_t>(count));

    Protocol::ResultSetMetaData entry;
    for (std::int32_t index = 0; entries.getMetaData(index, entry) == Protocol::PI_OK; ++index) {
        m_translators.push_back(
            Conversion::Translator::create(static_cast<std::uint32_t>(index) + 1, entry, connection, item));
        const Conversion::Translator& column = *m_translators.back();
        m_typeCodes.push_back(wireTypeOf(column));
        m_estimatedRowSize += estimateSize(forms[static_cast<std::size_t>(m_typeCodes.back())], column.getPrecision());
        m_hasLOBColumn = m_hasLOBColumn || column.isLOB();
    }
    return true;
}

}  // namespace Corvane
