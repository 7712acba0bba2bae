// All that a translator needs around it, without a connection: for tests, fuzz targets and benchmarks.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "Interfaces/Corvane/Conversion/ConversionContext.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"

namespace testing {

/// Inverts every byte, after a vector of two bytes. That is "IV" when it is deterministic, and else counts.
class ToyCipher : public Corvane::ClientEncryption::Cipher {
public:
    using IV = Corvane::ClientEncryption::CipherIV;
    using Mode = Corvane::ClientEncryption::CipherModeEnum;
    using EncryptionType = Corvane::ClientEncryption::EncryptionTypeEnum;

    static constexpr std::size_t IV_LENGTH = 2;

    ToyCipher(Mode mode, EncryptionType type) : Cipher(mode), m_type(type) {}

    static void scramble(char* bytes, std::size_t count) {
        std::transform(bytes, bytes + count, bytes, [](char byte) { return static_cast<char>(~byte); });
    }

    zemtc::auto_ptr<char> execute(const char* data, std::size_t length, std::size_t& outputLength) override {
        const std::size_t head = m_prepend ? IV_LENGTH : 0;
        zemtc::auto_ptr<char> output = zemtc::make_buffer(allocator(), head + length + 1);
        std::copy_n(data, length, std::copy_n(m_iv.data(), head, output.get()));
        scramble(output.get() + head, length);
        outputLength = head + length;
        return output;
    }

    Corvane::ClientEncryption::CipherTypeEnum getCipherType() const override {
        return Corvane::ClientEncryption::CipherTypeEnum::Block;
    }
    EncryptionType getEncryptionType() const override { return m_type; }
    zemtc::allocator& allocator() const override { return zemtc::allocator::global_allocator(); }
    bool requiresIV() const override { return true; }
    std::size_t getIVLength() const override { return IV_LENGTH; }
    zemtc::smart_ptr<IV> generateIV(const char* /*data*/, std::size_t /*length*/) override {
        const char bytes[] = {'I', m_type == EncryptionType::Random ? ++m_count : 'V'};
        return zemtc::make_smart<IV>(allocator(), bytes, IV_LENGTH);
    }
    void setIV(const char* bytes, std::size_t length) override { m_iv.assign(bytes, length); }
    void setIV(const zemtc::smart_ptr<IV>& iv) override { setIV(iv->data(), iv->length()); }
    bool prependIVToOutput(bool prepend) override { return m_prepend = prepend && getCipherMode() == Mode::Encrypt; }

private:
    EncryptionType m_type;
    std::string m_iv;
    bool m_prepend = false;
    char m_count = 0;
};

/// The description of a parameter or a column.
struct Column {
    enum Encryption : std::uint8_t { Plain = 0, Deterministic = 1, Random = 3 };

    Communication::Protocol::DataTypeCodeEnum type;
    std::int16_t length = 100;
    std::uint16_t scale = 0;
    Encryption encryption = Plain;
    std::string name = {};
    Communication::Protocol::ParameterModeEnum mode = Communication::Protocol::ParameterModeEnum::IN;
};

/// Its translators have the index 1.
class TranslatorBench : public Corvane::Conversion::ConversionContext {
public:
    using Translator = Corvane::Conversion::Translator;
    using CipherPointer = zemtc::smart_ptr<Corvane::ClientEncryption::Cipher>;

    /// The tracer may be null.
    explicit TranslatorBench(Corvane::Tracer* tracer = nullptr,
                             zemtc::allocator& memory = zemtc::allocator::global_allocator())
        : item(memory, tracer, false, false) {
        setRoom(1024);
    }
    virtual ~TranslatorBench() = default;

    /// Returns null for a type that is refused.
    Translator::Pointer translatorFor(const Column& column, std::uint32_t position = 1) {
        using Layout = Communication::Protocol::ParameterLayout;
        Communication::Protocol::RawParameterEntry entry{};
        Layout::Mode::set(&entry, static_cast<std::uint8_t>(column.mode));
        return Translator::create(1, position, describe<Translator::ParameterMetaData, Layout>(entry, column), *this,
                                  item, item.error());
    }
    /// All four names are the column's.
    Translator::Pointer columnTranslatorFor(const Column& column) {
        return Translator::create(1, columnMetaData(column), *this, item);
    }
    Translator::ResultSetMetaData columnMetaData(const Column& column) {
        Communication::Protocol::RawColumnEntry entry{};
        return describe<Translator::ResultSetMetaData, Communication::Protocol::ColumnLayout>(entry, column);
    }

    /// Makes `part` an empty one with room for exactly so many bytes.
    void setRoom(std::uint32_t room) {
        m_buffer = std::vector<unsigned char>(sizeof(Communication::Protocol::RawPart) + room, 0xEE);
        part.setRawPart(reinterpret_cast<Communication::Protocol::RawPart*>(m_buffer.data()));
        part.Init(Communication::Protocol::PartKindEnum::PARAMETERS, 0, static_cast<std::uint32_t>(m_buffer.size()));
        part.discardRow();
    }
    /// Forgets the row and the errors.
    void reset() {
        part.discardRow();
        item.error().clear();
    }
    /// The closed values of the row.
    std::string_view written() const {
        return {reinterpret_cast<const char*>(part.writePosition()) - part.getRowOffset(), part.getRowOffset()};
    }

    const Corvane::ConnectionSettings& settings() const noexcept override { return connection; }
    const Corvane::ConnectProperties& connectProperties() const noexcept override { return properties; }
    Corvane::Conversion::ConnectionTimes connectionTimes() const noexcept override { return {}; }
    CipherPointer getColumnCipher(const Communication::Protocol::EncryptionDescriptor& descriptor, ToyCipher::Mode mode,
                                  Corvane::ConnectionItem& /*item*/) override {
        using Type = ToyCipher::EncryptionType;
        return zemtc::make_smart<ToyCipher>(zemtc::allocator::global_allocator(), mode,
                                            descriptor.isRandom() ? Type::Random : Type::Deterministic);
    }

    Corvane::ConnectionSettings connection{zemtc::allocator::global_allocator()};
    Corvane::ConnectProperties properties{zemtc::allocator::global_allocator()};
    Corvane::ConnectionItem item;
    Communication::Protocol::ParametersPart part;

private:
    /// Every name has the offset 0.
    template <class MetaData, class Layout, class Entry>
    MetaData describe(Entry& entry, const Column& column) {
        Layout::Type::set(&entry, column.type);
        Layout::Length::set(&entry, column.length);
        Layout::Scale::set(&entry, column.scale);
        m_names = static_cast<char>(column.name.size()) + column.name;
        const Communication::Protocol::NameArea names(reinterpret_cast<const unsigned char*>(m_names.data()),
                                                      static_cast<std::uint32_t>(m_names.size()));
        return MetaData(entry, names, Communication::Protocol::EncryptionDescriptor{column.encryption});
    }

    std::vector<unsigned char> m_buffer;
    std::string m_names;
};

}  // namespace testing
