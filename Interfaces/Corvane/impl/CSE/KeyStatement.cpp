#include "Interfaces/Corvane/impl/CSE/KeyStatement.hpp"

#include "protocol/ReplyOptionParts.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane::ClientEncryption {
namespace {

namespace Protocol = Communication::Protocol;
using Option = Protocol::SQLReplyOptionsEnum;

/// Returns false for an option that is malformed.
bool takeBytes(KeyStatement& statement, Option option, std::string_view bytes, zemtc::allocator& allocator) {
    const auto text = [&] { return zemtc::string(bytes.data(), bytes.size(), allocator); };
    const auto keepFirst = [&](zemtc::string& field) {
        if (field.empty()) {
            field = text();
        }
        return true;
    };
    const auto addID = [&](zemtc::vector<UUID>& ids) {
        if (bytes.size() == UUID::SIZE) {
            ids.emplace_back(bytes.data());
        }
        return bytes.size() == UUID::SIZE;
    };
    zemtc::vector<ColumnReencryptInfo>& columns = statement.columns;
    switch (option) {
    case Option::ColumnEncryptionKeyName: return keepFirst(statement.columnKeyName);
    case Option::ColumnEncryptionKeyID: return addID(statement.columnKeyIDs);
    case Option::EncryptionAlgorithmName: return keepFirst(statement.algorithmName);
    case Option::ClientKeyPairName: return keepFirst(statement.keypairName);
    case Option::ClientKeyPairID: return addID(statement.keypairIDs);
    case Option::EncodedPublicKeyValue: return keepFirst(statement.publicKey);
    case Option::TableName: return keepFirst(statement.tableName);
    case Option::SchemaName: return keepFirst(statement.schemaName);
    case Option::ColumnName:
        columns.push_back({text(), zemtc::string(allocator), zemtc::string(allocator)});
        return true;
    case Option::HiddenColumnName: return !columns.empty() && keepFirst(columns.back().hiddenColumnName);
    case Option::SecondHiddenColumnName: return !columns.empty() && keepFirst(columns.back().secondHiddenColumnName);
    case Option::PrimaryKey: statement.primaryKey.push_back(text()); return true;
    default: return true;
    }
}

}  // namespace

KeyStatement::KeyStatement(const Protocol::Part& part, zemtc::allocator& allocator)
    : schemaName(allocator),
      tableName(allocator),
      columnKeyName(allocator),
      keypairName(allocator),
      algorithmName(allocator),
      publicKey(allocator),
      columnKeyIDs(allocator),
      keypairIDs(allocator),
      columns(allocator),
      primaryKey(allocator) {
    Protocol::SQLReplyOptionsPart options(part);
    while (options.nextLine() == Protocol::PI_OK) {
        for (bool more = options.firstOption(); more; more = options.nextOption() == Protocol::PI_OK) {
            if (options.getOptionID() == Option::SQLStatementType) {
                type = type == Type::None ? static_cast<Type>(options.getOptionIntValue()) : type;
                continue;
            }
            std::uint32_t length = 0;
            const char* const bytes = options.getOptionStringValue(length);
            isWellFormed =
                takeBytes(*this, options.getOptionID(), {bytes != nullptr ? bytes : "", length}, allocator) &&
                isWellFormed;
        }
    }
}

bool containsWord(std::string_view sql, std::string_view word) noexcept {
    const auto isPartOfWord = [](char c) {
        return zemtc::ascii::isLetterOrDigit(c) || c == '_' || c == '#' || c == '$' || (c & 0x80) != 0;
    };
    for (std::size_t start = 0, end = 0; start < sql.size(); start = ++end) {
        while (end < sql.size() && isPartOfWord(sql[end])) {
            ++end;
        }
        if (zemtc::ascii::equalIgnoringCase(sql.substr(start, end - start), word)) {
            return true;
        }
    }
    return false;
}

}  // namespace Corvane::ClientEncryption
