#include "testserver/locators.hpp"

#include <algorithm>

#include "testserver/generated.hpp"
#include "testserver/text.hpp"

namespace testserver {
namespace {

constexpr std::size_t kFirstChunkSize = 1024;
constexpr std::size_t kLongestPattern = 256;
constexpr std::size_t kSearchedGeneratedBytes = std::size_t{1} << 17;  // more than their period

enum class SourceType : std::uint8_t { Binary = 1, Clob = 2, National = 3 };

SourceType sourceTypeOf(TypeCode code, const Value& value) {
    if (code == TypeCode::Blob || (code == TypeCode::Locator && value.kind != Value::Kind::Text)) {
        return SourceType::Binary;
    }
    return code == TypeCode::Clob ? SourceType::Clob : SourceType::National;
}

std::uint64_t sequencesIn(ByteView text) {
    return text.size() - std::ranges::count_if(text, continuesSequence);
}

}  // namespace

Locators::Place Locators::Lob::placeOf(std::uint64_t units, Place from) const {
    if (units >= end.units) {
        return end;
    }
    if (end.units == end.bytes) {
        return {units, units};
    }
    for (from = from.units <= units ? from : Place(); from.units < units; ++from.units) {
        do {
            ++from.bytes;
        } while (from.bytes < data.size() && continuesSequence(data[from.bytes]));
    }
    return from;
}

Excerpt Locators::Lob::piece(std::uint64_t offset, std::size_t size) const {
    size = std::min<std::uint64_t>(size, end.bytes - offset);
    return data.empty() ? generatedExcerpt(offset, size) : Excerpt{memory, data.substr(offset, size)};
}

std::uint8_t Locators::Lob::optionsOf(std::uint64_t offset, std::size_t size) const {
    return (size > 0 ? lobOption::hasData : 0) | (offset + size == end.bytes ? lobOption::isLast : 0);
}

void Locators::appendDescriptor(Bytes& row, const Value& value, TypeCode code, const Source& source, const Work& work) {
    const SourceType sourceType = sourceTypeOf(code, value);
    append<SourceType>(row, sourceType);
    if (value.kind == Value::Kind::Null) {
        append<std::uint8_t>(row, lobOption::isNull);
        return;
    }
    const bool isText = sourceType != SourceType::Binary;
    Lob lob{source.memory, value.bytes, {}, {}};
    if (Bytes room; isText && value.kind == Value::Kind::Text && toCesu8(value.bytes, room).data() == room.data()) {
        const auto converted = std::make_shared<const Bytes>(std::move(room));
        lob.memory = converted;
        lob.data = *converted;
    }
    lob.end.bytes = value.kind == Value::Kind::Generated ? static_cast<std::uint64_t>(value.integer) : lob.data.size();
    const bool countsSequences = sourceType == SourceType::National && code != TypeCode::BinText && !lob.data.empty();
    lob.end.units = countsSequences ? sequencesIn(lob.data) : lob.end.bytes;

    const std::size_t usualSize =
        isText && !lob.data.empty() ? firstSequences(lob.data, kFirstChunkSize).size() : kFirstChunkSize;
    const Excerpt chunk = lob.piece(0, work.plan.lobChunkSize.value_or(usualSize));
    const std::uint64_t id = m_ids.next();
    append<std::uint8_t>(row, lob.optionsOf(0, chunk.bytes.size()));
    append<std::uint16_t>(row, 0);
    append<std::uint64_t>(row, lob.end.units);
    append<std::uint64_t>(row, lob.end.bytes);
    append<std::uint64_t>(row, id);
    append<std::uint32_t>(row, chunk.bytes.size());
    row += chunk.bytes;

    m_lobs.emplace(id, std::move(lob));
    m_owned[work.request.commits ? source.owner : Owner()].push_back(id);
}

Locators::Lob& Locators::lobOf(std::uint64_t id, const RequestPart& part, Findings& findings) {
    findings.expect(part.offset + inPart::argumentCount, "argument count", part.arguments, 1);
    m_ids.expectGiven(id, part.dataOffset(), "the locator");
    const auto found = m_lobs.find(id);
    if (found == m_lobs.end()) {
        throw SqlError({kGeneralError, "the locator has ended"});
    }
    return found->second;
}

Reply Locators::read(const Work& work) {
    const auto [id, position, length] = work.request.lobRange();
    Lob& lob = lobOf(id, requiredPart(work.request, PartKind::ReadLobRequest), work.findings);
    const Place first = lob.placeOf(position - 1, lob.latest);
    const Place behind = lob.placeOf(first.units + std::min<std::uint64_t>(length, kLargestVarpart), first);
    const Excerpt chunk = lob.piece(
        first.bytes, std::min<std::uint64_t>(behind.bytes - first.bytes, work.plan.lobChunkSize.value_or(SIZE_MAX)));
    lob.latest = first;

    ReplyPart entry = ReplyPart::ids(PartKind::ReadLobReply, {id});
    append<std::uint8_t>(entry.data, lob.optionsOf(first.bytes, chunk.bytes.size()));
    append<std::uint32_t>(entry.data, chunk.bytes.size());
    entry.data.append(3, '\0');
    entry.tail = chunk;
    Reply reply = Reply::of(FunctionCode::ReadLob);
    reply.parts.push_back(std::move(entry));
    return reply;
}

Reply Locators::find(const Work& work) {
    const RequestPart& part = requiredPart(work.request, PartKind::FindLobRequest);
    Reader reader(part);
    const Lob& lob = lobOf(reader.number<std::uint64_t>(), part, work.findings);
    const auto start = static_cast<std::uint64_t>(reader.numberFrom<std::int64_t>(0, "the position"));
    const auto size = reader.number<std::uint32_t>();
    if (size > kLongestPattern) {
        throw Malformed(reader.offset() - sizeof size, "the pattern's length", std::to_string(size), "at most 256");
    }
    const ByteView pattern = reader.bytes(kLongestPattern + 4).substr(0, size);
    reader.expectEnd();

    const Place from = lob.placeOf(start, {});
    const Excerpt searched = lob.piece(from.bytes, lob.data.empty() ? kSearchedGeneratedBytes : SIZE_MAX);
    const ByteView rest = searched.bytes;
    std::uint64_t found = UINT64_MAX;  // -1
    if (const std::size_t offset = rest.find(pattern); offset != ByteView::npos && start <= lob.end.units) {
        found = from.units + (lob.end.units == lob.end.bytes ? offset : sequencesIn(rest.substr(0, offset)));
    }
    return Reply::of(FunctionCode::FindLob, {ReplyPart::ids(PartKind::FindLobReply, {found})});
}

void Locators::endAllOf(Owner owner) {
    if (const auto owned = m_owned.extract(owner)) {
        for (const std::uint64_t id : owned.mapped()) {
            m_lobs.erase(id);
        }
    }
}

}  // namespace testserver
