#include "testserver/encrypted_columns.hpp"

#include <algorithm>

#include "embedded/sql/sql_tokens.hpp"

namespace testserver {
namespace {

constexpr std::string_view kRandom = "ENCRYPTED_R_";
constexpr std::string_view kDeterministic = "ENCRYPTED_D_";
constexpr std::size_t kIdDigits = 32;

}  // namespace

Declaration Declaration::of(std::string_view declaration) {
    const std::size_t wordSize = kRandom.size() + kIdDigits;
    if ((!declaration.starts_with(kRandom) && !declaration.starts_with(kDeterministic)) ||
        declaration.size() <= wordSize) {
        return {{}, declaration};
    }
    return {{fromHex(declaration.substr(kRandom.size(), kIdDigits)), declaration.starts_with(kRandom)},
            declaration.substr(std::min(declaration.find_first_not_of(' ', wordSize), declaration.size()))};
}

std::string Declaration::text() const {
    const std::string word =
        std::string(encryption.isRandom ? kRandom : kDeterministic) + toHex(encryption.keyId) + " ";
    return (encryption.isOn() ? word : "") + std::string(plainType);
}

std::string withoutTop(const std::string& sql) {
    const embedded::Tokens tokens(sql);
    const std::string_view rows = tokens[2].text;
    if (!tokens[0].is("SELECT") || !tokens[1].is("TOP") || rows.empty() ||
        rows.find_first_not_of("0123456789") != std::string_view::npos) {
        return sql;
    }
    return "SELECT" + sql.substr(rows.data() + rows.size() - sql.data()) + " LIMIT " + std::string(rows);
}

}  // namespace testserver
