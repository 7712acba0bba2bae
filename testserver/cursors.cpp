#include "testserver/cursors.hpp"

#include <algorithm>

#include "testserver/types.hpp"

namespace testserver {
namespace {

constexpr std::size_t kFirstRows = 32;

bool hasLobs(const Result& result) {
    return std::ranges::any_of(result.columns, [](const Column& column) { return isLob(column.type.code); });
}

/// What the rows of a reply may take.
std::size_t roomFor(const Request& request) {
    const std::int64_t size = load<std::int32_t>(request.plain, at::varpartSize);
    return std::max<std::int64_t>(size - std::int64_t{kSegmentHeaderSize + inPart::data}, 0);
}

}  // namespace

void Cursors::open(std::shared_ptr<const Result> result, const std::string& sql, const Work& work, Reply& reply) {
    const std::uint64_t id = m_ids.next();
    Cursor& cursor = m_cursors[id];
    cursor = {result,
              sql,
              {result, {Locators::Owner::Kind::Cursor, id}},
              work.request.order,
              work.request.commandOptions,
              result->storedRows()};
    if (result->repeatedTo && cursor.rowsLeft > 0) {
        std::vector<Bytes> rows(cursor.rowsLeft);
        for (Bytes& row : rows) {
            appendRow(cursor, row, work);
        }
        cursor.repeatedRows.emplace(rows);
        cursor.rowsLeft = *result->repeatedTo;
    }
    reply.parts.push_back(ReplyPart::ids(PartKind::ResultSetId, {id}));
    if (result->sendsFirstRows) {
        reply.parts.push_back(nextChunk(cursor, kFirstRows, work));
    }
}

std::uint64_t Cursors::idIn(const Request& request) const {
    const RequestPart& part = requiredPart(request, PartKind::ResultSetId);
    const std::uint64_t id = onlyIdIn(part);
    m_ids.expectGiven(id, part.dataOffset(), "the cursor id");
    return id;
}

void Cursors::open(const Itab& table, const std::string& sql, const Work& work, Reply& reply) {
    ItabReading reading(table, work.request);
    const std::uint64_t id = m_ids.next();
    reply.parts.push_back(ReplyPart::ids(PartKind::ResultSetId, {id}));
    if (!reading.addNext(work.request, reply)) {
        Cursor& cursor = m_cursors[id];
        cursor = {nullptr,
                  sql,
                  {nullptr, {Locators::Owner::Kind::Cursor, id}},
                  work.request.order,
                  work.request.commandOptions};
        cursor.itab = std::move(reading);
    }
}

Cursors::Cursor& Cursors::cursorOf(const Request& request) {
    const auto found = m_cursors.find(idIn(request));
    if (found == m_cursors.end()) {
        throw SqlError({kGeneralError, "the cursor has ended", ErrorLevel::Error, 0, "24000"});
    }
    if (found->second.itab.has_value() != (request.type == MessageType::FetchNextItab)) {
        throw Malformed(at::messageType, "message type", "the other kind of fetch", "that of the cursor");
    }
    return found->second;
}

Reply Cursors::fetch(const Work& work) {
    Reader reader(requiredPart(work.request, PartKind::FetchSize));
    const auto rows = reader.numberFrom<std::int32_t>(1, "the fetch size");
    reader.expectEnd();
    Reply reply = Reply::of(FunctionCode::Fetch);
    reply.parts.push_back(nextChunk(cursorOf(work.request), rows, work));
    return reply;
}

Reply Cursors::fetchItab(const Work& work) {
    Cursor& cursor = cursorOf(work.request);
    Reply reply = Reply::of(FunctionCode::Select);
    if (cursor.itab && cursor.itab->addNext(work.request, reply)) {
        end(cursor.source.owner.id);
    }
    return reply;
}

Reply Cursors::close(const Work& work) {
    end(idIn(work.request));
    return Reply::of(FunctionCode::CloseCursor);
}

ReplyPart Cursors::nextChunk(Cursor& cursor, std::size_t rows, const Work& work) {
    const std::vector<Chunk>& chunks = cursor.result->chunks;
    const Chunk* const given = work.plan.chunk                     ? &*work.plan.chunk
                               : cursor.chunksSent < chunks.size() ? &chunks[cursor.chunksSent]
                                                                   : nullptr;
    ++cursor.chunksSent;
    ReplyPart part{PartKind::ResultSet, 0, {}};
    if (given == nullptr) {
        appendRows(cursor, part, rows, roomFor(work.request), work);
    } else if (!given->raw) {
        appendRows(cursor, part, given->rows, SIZE_MAX, work);
    } else {
        part = {PartKind::ResultSet, given->rows, *given->raw};
    }

    if (given != nullptr && given->attributes) {
        part.attributes = *given->attributes;
    } else if (cursor.rowsLeft == 0 && cursor.chunksSent >= chunks.size()) {
        part.attributes = attribute::lastPacket | (part.arguments == 0 ? attribute::rowNotFound : 0) |
                          (hasLobs(*cursor.result) ? 0 : attribute::resultSetClosed);
    }
    if ((part.attributes & attribute::resultSetClosed) != 0) {
        end(cursor.source.owner.id);
    }
    return part;
}

void Cursors::appendRows(Cursor& cursor, ReplyPart& part, std::size_t rows, std::size_t room, const Work& work) {
    rows = std::min(rows, cursor.rowsLeft);
    if (cursor.repeatedRows) {
        rows = cursor.repeatedRows->countWithin(rows, room);
        part.tail = cursor.repeatedRows->take(rows);
        part.arguments = static_cast<std::int32_t>(rows);
        cursor.rowsLeft -= rows;
        return;
    }
    for (; rows > 0; --rows, --cursor.rowsLeft, ++part.arguments) {
        const std::size_t size = part.data.size();
        const std::size_t position = cursor.position;
        appendRow(cursor, part.data, work);
        if (part.data.size() > room && part.arguments > 0) {
            part.data.resize(size);
            cursor.position = position;
            return;
        }
    }
}

void Cursors::appendRow(Cursor& cursor, Bytes& bytes, const Work& work) {
    for (const Column& column : cursor.result->columns) {
        appendValue(bytes, cursor.result->rows.read(cursor.position), column.type, column.encryption, cursor.source,
                    work);
    }
}

void Cursors::appendValue(Bytes& row, const Value& value, const Type& type, const Encryption& encryption,
                          const Locators::Source& source, const Work& work) {
    if (value.kind == Value::Kind::Raw) {
        row += value.bytes;
    } else if (isLob(type.code)) {
        m_locators.appendDescriptor(row, value, type.code, source, work);
    } else if (!testserver::appendValue(row, value, encryption.isOn() ? kAnyBytes : type, m_dataFormat)) {
        throw std::logic_error("a defined value that doesn't fit the type code " +
                               std::to_string(static_cast<int>(type.code)));
    }
}

template <class Predicate>
void Cursors::endIf(Predicate predicate) {
    for (auto next = m_cursors.begin(); next != m_cursors.end();) {
        if (const auto current = next++; predicate(current->second)) {
            end(current->first);
        }
    }
}

void Cursors::end(std::uint64_t id) {
    m_locators.endAllOf({Locators::Owner::Kind::Cursor, id});
    m_cursors.erase(id);
}

void Cursors::endWith(Fate ending, std::uint64_t request) {
    endIf([=](const Cursor& cursor) {
        if (ending == Fate::Committed) {
            return (cursor.commandOptions & commandOption::holdOverCommit) == 0 && cursor.openedBy != request;
        }
        return (cursor.commandOptions & commandOption::holdOverRollback) == 0;
    });
}

void Cursors::endOpenedBy(std::uint64_t request) {
    endIf([=](const Cursor& cursor) { return cursor.openedBy == request; });
}

const std::string* Cursors::sqlOf(const Request& request) const {
    const auto found = m_cursors.find(peekId(request, PartKind::ResultSetId).value_or(0));
    return found != m_cursors.end() ? &found->second.sql : nullptr;
}

}  // namespace testserver
