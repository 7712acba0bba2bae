#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "protocol/Part.hpp"
#include "zemt/exception.hpp"
#include "zemt/memory.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

class Connection;
class ConnectionItem;
class DefaultConversionContext;

namespace Conversion {
class ConversionContext;
class Translator;
}  // namespace Conversion

/// What the descriptions of columns and of parameters share: the translators that were made from a metadata part, and
/// a copy of that part.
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
    /// Whether a column key may have another value than the translators have: it got that in a transaction, which may
    /// have been rolled back since.
    bool hasOutdatedKeys(const Connection& connection) const noexcept;
    /// The copy, which lives as long as this.
    Communication::Protocol::Part source() const noexcept;

protected:
    /// `part` may be a null view. Throws `zemtc::bad_alloc`.
    TranslatorCollection(const Communication::Protocol::Part& part, ConnectionItem& item);
    ~TranslatorCollection();

    /// Whether the entries of a metadata part have extensions on the connection of `item`.
    static bool hasExtensions(const ConnectionItem& item) noexcept;

    /// Returns what `read()` returns, and false when a column has got no cipher and `item` has the reason.
    template <class Read>
    static bool unlessWithoutCipher(ConnectionItem& item, const Read& read) {
        try {
            return read();
        } catch (const zemtc::exception& exception) {
            if (!isExplained(exception, item)) {
                throw;
            }
            return false;
        }
    }

    /// Returns the type by which the values of `translator` are measured in a reply.
    static Communication::Protocol::DataTypeCodeEnum wireTypeOf(const Conversion::Translator& translator) noexcept;

    /// Returns what the translators of `item` convert with. Throws `zemtc::bad_alloc`.
    Conversion::ConversionContext& contextFor(ConnectionItem& item);

    /// Of an internal statement. It outlives the translators.
    zemtc::auto_ptr<DefaultConversionContext> m_defaultContext;
    zemtc::vector<zemtc::auto_ptr<Conversion::Translator>> m_translators;

private:
    static bool isExplained(const zemtc::exception& exception, ConnectionItem& item) noexcept;

    zemtc::vector<unsigned char> m_source;  ///< With the header; empty for a null view.
    std::uint64_t m_settingsVersion;
    std::optional<std::uint64_t> m_versionOfKeys;  ///< That of the connection's `UnsettledKeys`.
};

}  // namespace Corvane
