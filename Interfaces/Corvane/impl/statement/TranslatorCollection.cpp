#include "Interfaces/Corvane/impl/statement/TranslatorCollection.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/DefaultConversionContext.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"

namespace Corvane {

using Communication::Protocol::DataTypeCodeEnum;
using Communication::Protocol::Part;

TranslatorCollection::TranslatorCollection(const Part& part, ConnectionItem& item)
    : m_translators(item.getAllocator()),
      m_source(item.getAllocator()),
      m_sourceCount(part.getArgumentCount()),
      m_settingsVersion(item.getConnection()->settings().version) {
    m_source.assign(part.getReadData(), part.getReadData() + part.getBufferLength());
}

TranslatorCollection::~TranslatorCollection() = default;

bool TranslatorCollection::isAnyEncrypted() const noexcept {
    return std::any_of(m_translators.begin(), m_translators.end(),
                       [](const auto& translator) { return translator->dataIsEncrypted(); });
}

bool TranslatorCollection::isMadeFrom(const Part& part, const Connection& connection) const noexcept {
    const unsigned char* const bytes = part.getReadData();
    return connection.settings().version == m_settingsVersion && part.getArgumentCount() == m_sourceCount &&
           std::equal(m_source.begin(), m_source.end(), bytes, bytes + part.getBufferLength());
}

bool TranslatorCollection::hasExtensions(const ConnectionItem& item) noexcept {
    return item.getConnection()->getClientSideEncryptionVersion() != 0;
}

Conversion::ConversionContext& TranslatorCollection::contextFor(ConnectionItem& item) {
    Connection& connection = *item.getConnection();
    const auto* const statement = dynamic_cast<const Statement*>(&item);
    if (statement == nullptr || !statement->isInternal()) {
        return connection;
    }
    if (!m_defaultContext) {
        m_defaultContext = zemtc::make_auto<DefaultConversionContext>(item.getAllocator(), connection);
    }
    return *m_defaultContext;
}

DataTypeCodeEnum TranslatorCollection::wireTypeOf(const Conversion::Translator& translator) noexcept {
    return translator.dataIsEncrypted() ? DataTypeCodeEnum::VARBINARY : translator.getTypeCode();
}

}  // namespace Corvane
