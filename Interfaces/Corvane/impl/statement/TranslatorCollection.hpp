#pragma once

#include <cstddef>
#include <cstdint>

#include "protocol/Numbers.hpp"
#include "zemt/memory.hpp"
#include "zemt/vector.hpp"

namespace Communication::Protocol {
class Part;
}

namespace Corvane {

class Connection;
class ConnectionItem;
class DefaultConversionContext;

namespace Conversion {
class ConversionContext;
class Translator;
}  // namespace Conversion

/// What the descriptions of columns and of parameters share: the translators that were made from a metadata part, and
/// the bytes of that part.
class TranslatorCollection {
public:
    TranslatorCollection(const TranslatorCollection&) = delete;
    TranslatorCollection& operator=(const TranslatorCollection&) = delete;

    std::size_t size() const noexcept { return m_translators.size(); }
    /// `index` counts from 0, and is below `size`.
    const Conversion::Translator& translator(std::size_t index) const noexcept { return *m_translators[index]; }
    /// `number` counts from 1. Returns null when there is no such translator.
    const Conversion::Translator* find(std::uint64_t number) const noexcept {
        return number - 1 < size() ? m_translators[number - 1].get() : nullptr;
    }

    bool isAnyEncrypted() const noexcept;

    /// Whether the translators would be the same if they were made from `part` now: it has the count and the bytes of
    /// theirs, and `connection` still has the settings and the access to keys that they have taken over.
    bool isMadeFrom(const Communication::Protocol::Part& part, const Connection& connection) const noexcept;

protected:
    /// `part` may be a null view. Throws `zemtc::bad_alloc`.
    TranslatorCollection(const Communication::Protocol::Part& part, ConnectionItem& item);
    ~TranslatorCollection();

    /// Whether the entries of a metadata part have extensions on the connection of `item`.
    static bool hasExtensions(const ConnectionItem& item) noexcept;

    /// Returns the type by which the values of `translator` are measured in a reply.
    static Communication::Protocol::DataTypeCodeEnum wireTypeOf(const Conversion::Translator& translator) noexcept;

    /// Returns what the translators of `item` convert with. Throws `zemtc::bad_alloc`.
    Conversion::ConversionContext& contextFor(ConnectionItem& item);

    /// Of an internal statement. It outlives the translators.
    zemtc::auto_ptr<DefaultConversionContext> m_defaultContext;
    zemtc::vector<zemtc::auto_ptr<Conversion::Translator>> m_translators;

private:
    zemtc::vector<unsigned char> m_source;
    std::int32_t m_sourceCount;
    std::uint64_t m_settingsVersion;
};

}  // namespace Corvane
