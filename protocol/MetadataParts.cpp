#include "protocol/MetadataParts.hpp"

#include <algorithm>

namespace Communication::Protocol {
namespace {

constexpr std::uint32_t KEY_ID_SIZE = EncryptionDescriptor::KEY_ID_SIZE;
constexpr std::size_t MAX_NAME_LENGTH = 255;

}  // namespace

MetadataPart::MetadataPart(const Part& part, bool hasExtensions, std::uint32_t entrySize) noexcept
    : Part(part), m_entrySize(entrySize), m_hasExtensions(hasExtensions) {
    initialScan();
}

void MetadataPart::initialScan() noexcept {
    m_extensionCount = 0;
    std::uint64_t offset = extensionAreaOffset();
    for (std::uint64_t left = m_hasExtensions ? entryCount() : 0; left > 0 && holds(offset, 1); --left) {
        const std::uint32_t size = extensionSizeAt(offset);
        m_extensionCount += size > 1 ? 1 : 0;
        offset += size;
    }
}

std::uint64_t MetadataPart::getNameAreaOffset() const noexcept {
    return extensionAreaOffset() + (m_hasExtensions ? entryCount() : 0) + std::uint64_t{KEY_ID_SIZE} * m_extensionCount;
}

std::uint64_t MetadataPart::entryCount() const noexcept {
    return std::max(getArgumentCount(), 0);
}

std::uint32_t MetadataPart::extensionSizeAt(std::uint64_t offset) const noexcept {
    return (getInt1(static_cast<std::int64_t>(offset)) & EncryptionDescriptor::ENCRYPTED) != 0 ? 1 + KEY_ID_SIZE : 1;
}

std::optional<EncryptionDescriptor> MetadataPart::extensionOf(std::uint32_t index) noexcept {
    if (!m_hasExtensions) {
        return std::nullopt;
    }
    if (index < m_cursorIndex) {
        m_cursorIndex = 0;
        m_cursorOffset = 0;
    }
    for (; m_cursorIndex < index; ++m_cursorIndex) {
        m_cursorOffset += extensionSizeAt(extensionAreaOffset() + m_cursorOffset);
    }
    const std::uint64_t offset = extensionAreaOffset() + m_cursorOffset;
    if (!holds(offset, 1)) {
        return std::nullopt;
    }
    EncryptionDescriptor descriptor{.flags = data()[offset]};
    if (descriptor.isEncrypted()) {
        const std::uint64_t present = std::min<std::uint64_t>(KEY_ID_SIZE, getBufferLength() - offset - 1);
        copyBytes(descriptor.keyID.data(), data() + offset + 1, present);
    }
    return descriptor;
}

NameArea MetadataPart::nameArea() const noexcept {
    const std::uint64_t offset = getNameAreaOffset();
    return holds(offset, 0) ? NameArea(data() + offset, static_cast<std::uint32_t>(getBufferLength() - offset))
                            : NameArea();
}

template <class Entry, class Layout>
PI_Retcode MetadataPart::readEntry(std::int32_t index, MetaData<Entry, Layout>& description) noexcept {
    if (!isValid()) {
        return PI_NOT_OK;
    }
    Entry entry;
    if (index < 0 || index >= getArgumentCount() || getData(&entry, sizeof entry * index, sizeof entry) != PI_OK) {
        return PI_NO_DATA_FOUND;
    }
    description = {entry, nameArea(), extensionOf(index)};
    return PI_OK;
}

// The part is whole after every entry: the first one lays out all entries and flag bytes, and an entry with extension
// bytes moves what follows out of their way. Offsets of names count from their area, so they stay right.
PI_Retcode MetadataPart::startEntry(std::initializer_list<std::string_view> names, std::uint8_t extensionFlags,
                                    const void* extension) noexcept {
    const bool hasKeyID = m_hasExtensions && (extensionFlags & EncryptionDescriptor::ENCRYPTED) != 0;
    std::uint64_t needed = m_entriesWritten == 0 ? getNameAreaOffset() : getBufferLength();
    needed += hasKeyID ? KEY_ID_SIZE : 0;
    for (const std::string_view name : names) {
        needed += name.empty() ? 0 : name.size() + 1;
    }
    if (!isValid() || needed > getBufferSize()) {
        return PI_BUFFER_FULL;
    }
    if (m_entriesWritten >= entryCount()) {
        return PI_NOT_OK;
    }

    if (m_entriesWritten == 0) {
        std::memset(data(), 0, getNameAreaOffset());
        setLength(static_cast<std::uint32_t>(getNameAreaOffset()));
    }
    if (m_hasExtensions) {
        unsigned char* const flags = data() + getNameAreaOffset() - (entryCount() - m_entriesWritten);
        *flags = extensionFlags;
        if (hasKeyID) {
            unsigned char* const keyID = flags + 1;
            const unsigned char* const oldEnd = reserve(KEY_ID_SIZE);
            std::memmove(keyID + KEY_ID_SIZE, keyID, oldEnd - keyID);
            std::memcpy(keyID, extension, KEY_ID_SIZE);
            ++m_extensionCount;
        }
    }
    return PI_OK;
}

std::uint32_t MetadataPart::addName(std::string_view name) noexcept {
    if (name.empty()) {
        return NO_NAME;
    }
    const auto offset = static_cast<std::uint32_t>(getBufferLength() - getNameAreaOffset());
    const std::size_t length = std::min(name.size(), MAX_NAME_LENGTH);
    AddInt1(static_cast<std::uint8_t>(length));
    AddData(name.data(), length);
    return offset;
}

std::uint32_t MetadataPart::addOrShareName(std::string_view name, std::uint32_t& previous) noexcept {
    if (previous == 0 || nameArea().at(previous) != name) {
        previous = addName(name);
    }
    return previous;
}

void MetadataPart::finishEntry(const void* entry) noexcept {
    std::memcpy(data() + std::uint64_t{m_entriesWritten} * m_entrySize, entry, m_entrySize);
    ++m_entriesWritten;
}

PI_Retcode ResultSetMetaDataPart::getMetaData(std::int32_t index, ResultSetMetaData& column) noexcept {
    return readEntry(index, column);
}

PI_Retcode ResultSetMetaDataPart::addOutputColumnMetaData(ParameterOptionEnum option, DataTypeCodeType type,
                                                          std::uint16_t scale, std::int16_t length,
                                                          std::string_view tableName, std::string_view schemaName,
                                                          std::string_view columnName, std::string_view displayName,
                                                          std::uint16_t word, std::uint8_t extensionFlags,
                                                          const void* extension) noexcept {
    const PI_Retcode result = startEntry({tableName, schemaName, columnName, displayName}, extensionFlags, extension);
    if (result != PI_OK) {
        return result;
    }
    RawColumnEntry entry{};
    ColumnLayout::Options::set(&entry, {option});
    ColumnLayout::Type::set(&entry, type);
    ColumnLayout::Scale::set(&entry, scale);
    ColumnLayout::Length::set(&entry, length);
    ColumnLayout::Word::set(&entry, word);
    ColumnLayout::TableName::set(&entry, addOrShareName(tableName, m_previousTableName));
    ColumnLayout::SchemaName::set(&entry, addOrShareName(schemaName, m_previousSchemaName));
    ColumnLayout::ColumnName::set(&entry, addOrShareName(columnName, m_previousColumnName));
    ColumnLayout::DisplayName::set(&entry, addOrShareName(displayName, m_previousColumnName));
    finishEntry(&entry);
    return PI_OK;
}

PI_Retcode ParameterMetadataPart::getMetaData(std::int32_t index, ParameterMetaData& parameter) noexcept {
    return readEntry(index, parameter);
}

PI_Retcode ParameterMetadataPart::addParameterMetaData(ParameterOptionEnum option, DataTypeCodeType type,
                                                       ParameterModeEnum mode, std::uint16_t scale, std::int16_t length,
                                                       std::string_view name, std::uint16_t wordLow,
                                                       std::uint16_t wordHigh, std::uint8_t extensionFlags,
                                                       const void* extension) noexcept {
    const PI_Retcode result = startEntry({name}, extensionFlags, extension);
    if (result != PI_OK) {
        return result;
    }
    RawParameterEntry entry{};
    ParameterLayout::Options::set(&entry, {option});
    ParameterLayout::Type::set(&entry, type);
    ParameterLayout::Mode::set(&entry, static_cast<std::uint8_t>(mode));
    ParameterLayout::Name::set(&entry, addName(name));
    ParameterLayout::Length::set(&entry, length);
    ParameterLayout::Scale::set(&entry, scale);
    ParameterLayout::Word::set(&entry, std::uint32_t{wordHigh} << 16 | wordLow);
    finishEntry(&entry);
    return PI_OK;
}

}  // namespace Communication::Protocol
