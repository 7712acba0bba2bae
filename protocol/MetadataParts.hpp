// The descriptions of a result's columns and of a statement's parameters. Both parts have three areas:
//
//     entries     one of fixed size for each argument
//     extensions  only when column encryption was agreed at connect, which the part doesn't tell: for each entry a
//                 flag byte and, when its bit 0 is set, 16 bytes
//     names       each a length byte and the text; entries hold offsets into this area, -1 for no name
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

/// The bits of an entry's option byte.
enum class ParameterOptionEnum : std::uint8_t {
    NOT_NULLABLE = 0,
    NULLABLE = 1,
    IDENTITY = 5,
};
using ParameterOptions = SmallSetContainer<ParameterOptionEnum, 8>;

enum class ParameterModeEnum : std::uint8_t {
    IN = 1,
    INOUT = 2,
    OUT = 4,
};

struct RawColumnEntry {
    unsigned char bytes[24];
};
struct RawParameterEntry {
    unsigned char bytes[16];
};

// clang-format off
struct ColumnLayout {
    using Options     = Field<RawColumnEntry,  0, ParameterOptions>;
    using Type        = Field<RawColumnEntry,  1, DataTypeCodeType>;
    using Scale       = Field<RawColumnEntry,  2, std::uint16_t>;
    using Length      = Field<RawColumnEntry,  4, std::int16_t>;
    using Word        = Field<RawColumnEntry,  6, std::uint16_t>;
    using TableName   = Field<RawColumnEntry,  8, std::uint32_t>;
    using SchemaName  = Field<RawColumnEntry, 12, std::uint32_t>;
    using ColumnName  = Field<RawColumnEntry, 16, std::uint32_t>;
    using DisplayName = Field<RawColumnEntry, 20, std::uint32_t>;

    static_assert(coveredBy<RawColumnEntry, Options, Type, Scale, Length, Word, TableName, SchemaName, ColumnName,
                            DisplayName>());
};

struct ParameterLayout {
    using Options = Field<RawParameterEntry,  0, ParameterOptions>;
    using Type    = Field<RawParameterEntry,  1, DataTypeCodeType>;
    using Mode    = Field<RawParameterEntry,  2, std::uint8_t>;  ///< In bits 0 to 2.
    using Filler  = Field<RawParameterEntry,  3, std::uint8_t>;
    using Name    = Field<RawParameterEntry,  4, std::uint32_t>;
    using Length  = Field<RawParameterEntry,  8, std::int16_t>;
    using Scale   = Field<RawParameterEntry, 10, std::uint16_t>;
    using Word    = Field<RawParameterEntry, 12, std::uint32_t>;

    static_assert(coveredBy<RawParameterEntry, Options, Type, Mode, Filler, Name, Length, Scale, Word>());
};
// clang-format on

/// An entry's extension: whether and with which key the client encrypts its values.
struct EncryptionDescriptor {
    static constexpr std::uint8_t ENCRYPTED = 1;
    static constexpr std::uint8_t RANDOM = 2;
    static constexpr std::size_t KEY_ID_SIZE = 16;

    bool isEncrypted() const noexcept { return (flags & ENCRYPTED) != 0; }
    /// Rather than deterministic.
    bool isRandom() const noexcept { return (flags & RANDOM) != 0; }

    std::uint8_t flags = 0;
    /// Filled up with zeros when the part ends in it: no key is found then, and nothing is sent in clear.
    std::array<unsigned char, KEY_ID_SIZE> keyID{};
};

/// The name area of a part; it points into the reply.
class NameArea {
public:
    NameArea() noexcept = default;
    NameArea(const unsigned char* names, std::uint32_t length) noexcept : m_names(names), m_length(length) {}

    /// The name at `offset`, in CESU-8; empty unless it lies wholly in the area.
    std::string_view at(std::uint32_t offset) const noexcept {
        if (offset >= m_length || m_names[offset] >= m_length - offset) {
            return {};
        }
        return {reinterpret_cast<const char*>(m_names) + offset + 1, m_names[offset]};
    }

private:
    const unsigned char* m_names = nullptr;
    std::uint32_t m_length = 0;
};

/// What the descriptions of a column and a parameter share. The names are valid as long as the reply's buffer.
template <class Entry, class Layout>
class MetaData {
public:
    MetaData() noexcept = default;
    MetaData(const Entry& entry, NameArea names, const std::optional<EncryptionDescriptor>& encryption) noexcept
        : m_entry(entry), m_names(names), m_encryption(encryption) {}

    ParameterOptions getOptions() const noexcept { return Layout::Options::get(&m_entry); }
    bool isNullable() const noexcept { return getOptions().contains(ParameterOptionEnum::NULLABLE); }
    bool isIdentity() const noexcept { return getOptions().contains(ParameterOptionEnum::IDENTITY); }
    DataTypeCodeEnum getDataType() const noexcept { return Layout::Type::get(&m_entry); }
    /// As sent; it may be negative.
    std::int16_t getLength() const noexcept { return Layout::Length::get(&m_entry); }
    std::uint16_t getScale() const noexcept { return Layout::Scale::get(&m_entry); }
    /// The third size number, which the translators keep as it comes.
    std::uint32_t getMetadataWord() const noexcept { return Layout::Word::get(&m_entry); }

    /// Null when the entry has no extension.
    const EncryptionDescriptor* getEncryptionDescriptor() const noexcept {
        return m_encryption ? &*m_encryption : nullptr;
    }

protected:
    const Entry* entry() const noexcept { return &m_entry; }
    template <class NameField>
    std::string_view name() const noexcept {
        return m_names.at(NameField::get(&m_entry));
    }

private:
    Entry m_entry{};
    NameArea m_names;
    std::optional<EncryptionDescriptor> m_encryption;
};

/// One column. A name that it doesn't have is empty.
class ResultSetMetaData : public MetaData<RawColumnEntry, ColumnLayout> {
public:
    using MetaData::MetaData;

    std::string_view getTableName() const noexcept { return name<ColumnLayout::TableName>(); }
    std::string_view getSchemaName() const noexcept { return name<ColumnLayout::SchemaName>(); }
    std::string_view getColumnName() const noexcept { return name<ColumnLayout::ColumnName>(); }
    std::string_view getDisplayName() const noexcept { return name<ColumnLayout::DisplayName>(); }
};

/// One parameter.
class ParameterMetaData : public MetaData<RawParameterEntry, ParameterLayout> {
public:
    using MetaData::MetaData;

    ParameterModeEnum getMode() const noexcept {
        return static_cast<ParameterModeEnum>(ParameterLayout::Mode::get(entry()) & 0x7);
    }
    /// Empty when it has none.
    std::string_view getName() const noexcept { return name<ParameterLayout::Name>(); }
};

/// The three areas. A writer sets the argument count to the final number of entries before it adds the first.
class MetadataPart : public Part {
public:
    /// Measures the extension area, to find the names. The constructor has done so for the data that was there.
    void initialScan() noexcept;

    std::uint64_t getNameAreaOffset() const noexcept;

protected:
    static constexpr std::uint32_t NO_NAME = 0xFFFFFFFF;

    MetadataPart(const Part& part, bool hasExtensions, std::uint32_t entrySize) noexcept;

    template <class Entry, class Layout>
    PI_Retcode readEntry(std::int32_t index, MetaData<Entry, Layout>& description) noexcept;

    /// Makes sure of the room for the next entry with these names, and writes its extension. The caller goes on with
    /// `addName` and ends with `finishEntry`.
    PI_Retcode startEntry(std::initializer_list<std::string_view> names, std::uint8_t extensionFlags,
                          const void* extension) noexcept;
    /// Appends the first 255 bytes of a name and returns its offset.
    std::uint32_t addName(std::string_view name) noexcept;
    /// The same, unless it is the name at `previous`, which is brought up to date. The name at 0 is never shared.
    std::uint32_t addOrShareName(std::string_view name, std::uint32_t& previous) noexcept;
    void finishEntry(const void* entry) noexcept;

private:
    std::uint64_t entryCount() const noexcept;
    std::uint64_t extensionAreaOffset() const noexcept { return entryCount() * m_entrySize; }
    std::uint32_t extensionSizeAt(std::uint64_t offset) const noexcept;
    std::optional<EncryptionDescriptor> extensionOf(std::uint32_t index) noexcept;
    NameArea nameArea() const noexcept;

    std::uint32_t m_entrySize;
    bool m_hasExtensions;
    std::uint32_t m_extensionCount = 0;  ///< The entries that have the 16 extension bytes.
    std::uint32_t m_entriesWritten = 0;
    // The extension read last and its place in the area, so that reading the entries in order takes linear time.
    std::uint32_t m_cursorIndex = 0;
    std::uint64_t m_cursorOffset = 0;
};

class ResultSetMetaDataPart : public MetadataPart {
public:
    ResultSetMetaDataPart(const Part& part, bool hasExtensions) noexcept
        : MetadataPart(part, hasExtensions, sizeof(RawColumnEntry)) {}

    /// `index` counts from 0. `PI_NOT_OK` for a null view, `PI_NO_DATA_FOUND` for an entry that the part doesn't count
    /// or hold.
    PI_Retcode getMetaData(std::int32_t index, ResultSetMetaData& column) noexcept;

    /// Writes the next entry. `PI_BUFFER_FULL` without room, `PI_NOT_OK` when all counted entries are written.
    PI_Retcode addOutputColumnMetaData(ParameterOptionEnum option, DataTypeCodeType type, std::uint16_t scale,
                                       std::int16_t length, std::string_view tableName, std::string_view schemaName,
                                       std::string_view columnName, std::string_view displayName, std::uint16_t word,
                                       std::uint8_t extensionFlags, const void* extension) noexcept;

private:
    std::uint32_t m_previousTableName = 0;
    std::uint32_t m_previousSchemaName = 0;
    std::uint32_t m_previousColumnName = 0;  ///< Or display name, which is mostly the same text.
};

class ParameterMetadataPart : public MetadataPart {
public:
    ParameterMetadataPart(const Part& part, bool hasExtensions) noexcept
        : MetadataPart(part, hasExtensions, sizeof(RawParameterEntry)) {}

    // As in `ResultSetMetaDataPart`.
    PI_Retcode getMetaData(std::int32_t index, ParameterMetaData& parameter) noexcept;
    PI_Retcode addParameterMetaData(ParameterOptionEnum option, DataTypeCodeType type, ParameterModeEnum mode,
                                    std::uint16_t scale, std::int16_t length, std::string_view name,
                                    std::uint16_t wordLow, std::uint16_t wordHigh, std::uint8_t extensionFlags,
                                    const void* extension) noexcept;
};

}  // namespace Communication::Protocol
