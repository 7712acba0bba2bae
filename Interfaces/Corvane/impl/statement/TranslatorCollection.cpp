#include "Interfaces/Corvane/impl/statement/TranslatorCollection.hpp"

#include <algorithm>
#include <span>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/statement/DefaultConversionContext.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"

namespace Corvane {

using Communication::Protocol::DataTypeCodeEnum;
using Communication::Protocol::Part;
using Communication::Protocol::RawPart;

TranslatorCollection::TranslatorCollection(const Part& part, ConnectionItem& item)
    : m_translators(item.getAllocator()),
      m_source(item.getAllocator()),
      m_settingsVersion(item.getConnection()->settings().version),
      m_versionOfKeys(item.getConnection()->unsettledKeys().version()) {
    if (part.isValid()) {
        const unsigned char* const header = part.getRawPart()->header;
        m_source.assign(header, header + sizeof(RawPart) + part.getBufferLength());
    }
}

TranslatorCollection::~TranslatorCollection() = default;

bool TranslatorCollection::isAnyEncrypted() const noexcept {
    return std::any_of(m_translators.begin(), m_translators.end(),
                       [](const auto& translator) { return translator->dataIsEncrypted(); });
}

bool TranslatorCollection::isMadeFrom(const Part& part, const Connection& connection) const noexcept {
    const Part known = source();
    const auto dataOf = [](const Part& each) { return std::span(each.getReadData(), each.getBufferLength()); };
    return connection.settings().version == m_settingsVersion && !hasOutdatedKeys(connection) &&
           part.getArgumentCount() == known.getArgumentCount() && std::ranges::equal(dataOf(part), dataOf(known));
}

bool TranslatorCollection::hasOutdatedKeys(const Connection& connection) const noexcept {
    return m_versionOfKeys && m_versionOfKeys != connection.unsettledKeys().version() && isAnyEncrypted();
}

// Whoever gets the view only reads it.
Part TranslatorCollection::source() const noexcept {
    auto* const bytes = const_cast<unsigned char*>(m_source.data());
    return m_source.empty() ? Part() : Part(reinterpret_cast<RawPart*>(bytes));
}

bool TranslatorCollection::hasExtensions(const ConnectionItem& item) noexcept {
    return item.getConnection()->getClientSideEncryptionVersion() != 0;
}

bool TranslatorCollection::isExplained(const zemtc::exception& exception, ConnectionItem& item) noexcept {
    const bool isWithoutCipher =
        exception.error_no() == CORVANE__ERR_CORVANE_CSE_TRANSLATOR_NOT_CREATED().value() && item.error();
    if (isWithoutCipher) {
        exception.mark_processed();
    }
    return isWithoutCipher;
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
