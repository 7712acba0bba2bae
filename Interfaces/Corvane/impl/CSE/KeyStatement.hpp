#pragma once

#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/impl/CSE/keys/UUID.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Communication::Protocol {
class Part;
}

namespace Corvane::ClientEncryption {

/// A column whose encryption changes.
struct ColumnReencryptInfo {
    zemtc::string columnName;
    zemtc::string hiddenColumnName;        ///< Gets the converted values.
    zemtc::string secondHiddenColumnName;  ///< Is TRUE in the rows that are converted.
};

/// What the SQL reply options of a statement leave to the client. Texts are CESU-8, and empty when they are missing.
struct KeyStatement {
    enum class Type : std::int32_t {
        None = 0,
        CreateColumnKey = 1,
        CreateKeypair = 2,
        PopulateColumnKey = 3,
        AddKeyCopy = 4,
        // The client does the same for all four kinds of change to columns, and for both kinds of drop.
        AlterColumns1 = 5,
        AlterColumns2 = 6,
        AlterColumns3 = 7,
        DropKeypair = 8,
        DropColumnKey1 = 9,
        DropColumnKey2 = 10,
        AddKeypairVersion = 11,
        Done = 12,
        AddKeyCopies = 13,
        AddColumnKeyVersion = 14,
        RotateColumnKey = 15,
        AlterColumns4 = 16,
        DropKeypairVersions = 17,
        DropColumnKeyVersions = 18,
    };

    /// Copies the options of all lines. Of a repeated text or type the first counts. Throws `zemtc::bad_alloc`.
    KeyStatement(const Communication::Protocol::Part& part, zemtc::allocator& allocator);

    Type type = Type::None;
    /// False when an id has not 16 bytes, or a hidden column belongs to no column.
    bool isWellFormed = true;
    zemtc::string schemaName;
    zemtc::string tableName;
    zemtc::string columnKeyName;
    zemtc::string keypairName;
    zemtc::string algorithmName;
    zemtc::string publicKey;
    zemtc::vector<UUID> columnKeyIDs;
    zemtc::vector<UUID> keypairIDs;  ///< Before a new version, the first is that of the latest.
    zemtc::vector<ColumnReencryptInfo> columns;
    zemtc::vector<zemtc::string> primaryKey;
};

/// Returns whether `word` is in `sql` as a whole word, in any case.
bool containsWord(std::string_view sql, std::string_view word) noexcept;

}  // namespace Corvane::ClientEncryption
