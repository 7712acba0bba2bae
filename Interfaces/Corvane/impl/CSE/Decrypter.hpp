// Turns one encrypted value of a reply into the plain value that the output converters read.
#pragma once

#include <cstddef>
#include <span>

#include "Interfaces/Corvane/Conversion/ConversionRecords.hpp"
#include "interfaces-common/MemoryBuffer.hpp"
#include "zemt/memory.hpp"

namespace Corvane {

class ConnectionItem;

namespace Conversion {
struct PlainForm;
class Translator;
}  // namespace Conversion

/// Lives for the reading of one value, which it decrypts once, and wipes in the end.
class Decrypter {
public:
    /// `value` begins with its length prefix, and `options` name the column's plain type. A value that can't be
    /// decrypted leaves its error on `item`. Throws `OutputConversionException` for a value of a type that
    /// can't be encrypted, and for a NULL marker that is neither 0 nor 1.
    Decrypter(const Conversion::DatabaseValue& value, const Conversion::ConversionOptions& options,
              const Conversion::Translator& translator, ConnectionItem& item);
    Decrypter(const Decrypter&) = delete;
    Decrypter& operator=(const Decrypter&) = delete;
    ~Decrypter();

    bool isNull() const noexcept { return m_isNull; }
    /// Returns the value as the server would send it, but without the header that `hasWireHeader` is about. It has no
    /// data for NULL and after an error.
    Conversion::DatabaseValue getData() const noexcept { return m_data; }

private:
    struct Plaintext {
        ~Plaintext();

        zemtc::auto_ptr<char> bytes;
        std::size_t length = 0;
    };

    /// Returns false when the plaintext has a wrong length.
    bool interpret(const Conversion::PlainForm& form, bool isRandom, const Conversion::ConversionOptions& options);
    std::span<const unsigned char> inCesu8(std::span<const unsigned char> text);

    Plaintext m_plain;
    unsigned char m_integer[9] = {};         ///< An integer after its indicator byte.
    InterfacesCommon::MemoryBuffer m_cesu8;  ///< A text that had to be converted.
    bool m_isNull = false;
    Conversion::DatabaseValue m_data;
};

}  // namespace Corvane
