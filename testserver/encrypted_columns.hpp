// How SQLite remembers that a column is encrypted: by a word in front of its declared type, as in
// "ENCRYPTED_R_<key id> NVARCHAR(20)". So that is part of the schema, and of every transaction that changes it.
#pragma once

#include <string>
#include <string_view>

#include "testserver/description.hpp"

namespace testserver {

struct Declaration {
    /// Takes the declaration of a column apart, and points into it.
    static Declaration of(std::string_view declaration);
    std::string text() const;

    Encryption encryption;
    std::string_view plainType;
};

/// Returns `sql` as SQLite takes it: "SELECT TOP n ..." gets a LIMIT.
std::string withoutTop(const std::string& sql);

}  // namespace testserver
