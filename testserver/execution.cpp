#include "testserver/execution.hpp"

#include <algorithm>

namespace testserver {
namespace {

/// SQLite holds no longer value. One byte more is kept, so that the row fails.
constexpr std::size_t kLargestLob = 1'000'000'000;

}  // namespace

Execution::Execution(std::shared_ptr<Statement> statement, std::uint64_t statementId, const Work& work,
                     Journal& journal)
    : m_statement(std::move(statement)),
      m_statementId(statementId),
      m_journal(journal),
      m_request(work.request),
      m_plan(work.plan) {
    if (m_request.type == MessageType::ExecuteDirect) {
        return;
    }
    if (!m_statement->inputs().empty() || m_request.find(PartKind::Parameters) != nullptr) {
        const RequestPart& part = requiredPart(m_request, PartKind::Parameters);
        m_arguments = m_statement->definition().intake == Intake::RowsCounted ? Arguments(rowCountOf(part))
                                                                              : Arguments(part, m_statement->inputs());
        if (m_arguments.rows() == 0) {
            throw Malformed(part.offset + inPart::argumentCount, "the number of rows", "0", "at least 1");
        }
        for (Argument& field :
             m_statement->definition().intake != Intake::Decoded ? m_arguments.all() : std::span<Argument>()) {
            if (field.isLob() && !field.isUnfinished) {
                Lob sink{&field};
                take(sink, field.lob);
            }
        }
        m_journal.amend(m_request, [this](Request& request) {
            for (std::size_t index = 0; index < m_arguments.rows(); ++index) {
                request.rows.push_back({fieldsOf(m_arguments.row(index))});
            }
        });
    }
    for (const auto& [number, columns] : m_statement->tables()) {
        m_unfinishedTables.push_back(number);
        m_tables[number];
    }
    addTableRows(m_request);
}

void Execution::addTableRows(const Request& request) {
    for (const RequestPart& part : request.parts) {
        if (part.kind != PartKind::TableParameter) {
            continue;
        }
        const auto number = Reader(part).number<std::int32_t>();
        if (std::ranges::count(m_unfinishedTables, number) == 0) {
            throw Malformed(part.dataOffset(), "the table's number", std::to_string(number),
                            "one of " + listed(m_unfinishedTables));
        }
        const Arguments rows(part, m_statement->tables().at(number), sizeof number);
        std::vector<std::vector<Field>>& table = m_tables[number];
        for (std::size_t index = 0; index < rows.rows(); ++index) {
            table.push_back(fieldsOf(rows.row(index)));
        }
        m_journal.amend(request, [&](Request& record) {
            auto& recorded = record.tables[number];
            recorded.insert(recorded.end(), table.end() - static_cast<std::ptrdiff_t>(rows.rows()), table.end());
        });
        if ((part.attributes & attribute::lastPacket) != 0) {
            std::erase(m_unfinishedTables, number);
        }
    }
}

void Execution::openLobs(Ids& locators) {
    for (Argument& field : m_arguments.all()) {
        if (field.isUnfinished) {
            take(m_lobs.emplace(locators.next(), Lob{&field}).first->second, field.lob);
        }
    }
}

std::vector<std::uint64_t> Execution::unfinishedLobs() const {
    std::vector<std::uint64_t> locators;
    for (const auto& [locator, lob] : m_lobs) {
        if (lob.field->isUnfinished) {
            locators.push_back(locator);
        }
    }
    return locators;
}

bool Execution::appendToLob(std::uint64_t locator, ByteView data, bool isLast) {
    Lob& lob = m_lobs.at(locator);
    if (!lob.field->isUnfinished) {
        return false;
    }
    take(lob, data);
    lob.field->lobSize += data.size();
    lob.field->isUnfinished = !isLast;
    return true;
}

void Execution::take(Lob& lob, ByteView data) const {
    if (m_statement->definition().intake == Intake::Decoded) {
        lob.data += data.substr(0, kLargestLob + 1 - lob.data.size());
    } else if (m_statement->definition().intake == Intake::LobsChecksummed) {
        lob.field->lobChecksum = lob.checksum.add(data).value();
    }
    lob.field->lob = lob.data;
}

void Execution::noteRun(const std::vector<bool>& skipped) const {
    m_journal.amend(m_request, [&](Request& request) {
        request.fate = std::ranges::count(skipped, false) > 0 ? Fate::Executed : Fate::NotExecuted;
        for (std::size_t index = 0; index < request.rows.size(); ++index) {
            request.rows[index].fate = skipped[index] ? Fate::NotExecuted : Fate::Executed;
            if (!m_lobs.empty()) {
                request.rows[index].fields = fieldsOf(m_arguments.row(index));
            }
        }
    });
}

}  // namespace testserver
