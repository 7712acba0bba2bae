#include "testserver/description.hpp"

#include <map>

#include "testserver/text.hpp"

namespace testserver {
namespace {

constexpr std::size_t kLongestName = 255;

/// The three areas of a metadata part.
class Areas {
public:
    explicit Areas(bool isExtended) : m_isExtended(isExtended) {}

    template <class Number>
    void add(Number number) {
        append<Number>(m_entries, number);
    }

    /// Adds the name's offset to the entry, and the name itself at its first use.
    void addName(const std::string& name) {
        if (name.empty()) {
            add(std::int32_t{-1});
            return;
        }
        const auto [place, isNew] = m_offsets.try_emplace(name, static_cast<std::int32_t>(m_names.size()));
        add(place->second);
        if (isNew) {
            Bytes room;
            const ByteView text = firstSequences(toCesu8(name, room), kLongestName);
            append<std::uint8_t>(m_names, text.size());
            m_names += text;
        }
    }

    void addEncryption(const Encryption& encryption) {
        if (m_isExtended) {
            append<std::uint8_t>(m_extensions, (encryption.isOn() ? 1 : 0) | (encryption.isRandom ? 2 : 0));
            m_extensions += encryption.keyId;
        }
    }

    ReplyPart part(PartKind kind, std::size_t count) const {
        return {kind, static_cast<std::int32_t>(count), m_entries + m_extensions + m_names};
    }

private:
    bool m_isExtended;
    Bytes m_entries;
    Bytes m_extensions;
    Bytes m_names;
    std::map<std::string, std::int32_t> m_offsets;
};

}  // namespace

ReplyPart parameterMetadata(const std::vector<Parameter>& parameters, bool isExtended) {
    Areas areas(isExtended);
    for (const Parameter& parameter : parameters) {
        areas.add(parameter.options);
        areas.add(parameter.type.code);
        areas.add(parameter.mode);
        areas.add(std::uint8_t{0});
        areas.addName(parameter.name);
        areas.add(parameter.type.length);
        areas.add(parameter.type.scale);
        areas.add(parameter.word);
        areas.addEncryption(parameter.encryption);
    }
    return areas.part(PartKind::ParameterMetadata, parameters.size());
}

ReplyPart resultMetadata(const std::vector<Column>& columns, bool isExtended) {
    Areas areas(isExtended);
    for (const Column& column : columns) {
        areas.add(column.options);
        areas.add(column.type.code);
        areas.add(column.type.scale);
        areas.add(column.type.length);
        areas.add(std::uint16_t{0});
        areas.addName(column.table);
        areas.addName(column.schema);
        areas.addName(column.name);
        areas.addName(column.label.empty() ? column.name : column.label);
        areas.addEncryption(column.encryption);
    }
    return areas.part(PartKind::ResultSetMetadata, columns.size());
}

}  // namespace testserver
