// Connection strings: pairs of a key, "=" and a value, separated by ";".
//
// A value may stand in single quotes, double quotes or braces, and then hold a ";". Whatever reads, cuts or writes such
// a text does it through this file, so that the text of a value can never turn into further pairs.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

constexpr std::size_t kLongestConnectionKey = 511;

/// The add-on speaks UTF-8 and says so at the end of every connection string.
constexpr std::string_view kCharsetSuffix = ";CHARSET=UTF-8";

/// One pair as it was read from a text.
struct Attribute {
    std::string key;           ///< Without outer blanks.
    std::string value;         ///< Without outer blanks, quotes and braces.
    std::string_view written;  ///< The value as it is in the text, with its quotes or braces.
};

/// Reads the pair at the start of `text` and moves `text` past it. False at the end, where a last pair without a
/// value is dropped; false with an error for a malformed text and for a key that is too long.
bool searchAttribute(std::string_view& text, Attribute& attribute, ErrorInfo& error);

/// Whether all pairs of the text can be read; if not, `error` says so.
bool checkConnectionString(std::string_view text, ErrorInfo& error);

/// The error for connect parameters that can't be handed on. It doesn't quote them: they hold passwords.
void getErrorMsgInvalidConnectionString(ErrorInfo& error);

/// Whether a key of this length is allowed; if not, `error` says so.
bool checkKeyLength(std::string_view key, ErrorInfo& error);

/// The pieces between the separators, empty ones included. A ";" within quotes or braces is no separator, and the piece
/// with a malformed value takes the rest of the text.
std::vector<std::string_view> splitPairs(std::string_view text);

/// What is before the first "=", or all of the piece.
inline std::string_view keyOfPair(std::string_view pair) {
    return pair.substr(0, pair.find('='));
}

/// Whether a key, or a whole pair, sets a session variable.
bool isSessionVariable(std::string_view key);

/// Joins pairs with ";".
class ConnectionStringWriter {
public:
    /// A piece as it is.
    void addPair(std::string_view pair);

    /// A pair that was read from a text. Its value keeps its quotes or braces if it can't do without them.
    void addAttribute(const Attribute& attribute);

    /// A pair from anywhere. What could end the pair is put in braces or encoded, and a password is always encoded.
    void addProperty(std::string_view key, std::string_view value);

    const std::string& text() const { return m_text; }

private:
    void add(std::string_view key, std::string_view value);

    std::string m_text;
    bool m_first = true;
};

/// Writes every byte but letters, digits and "-._~" as "%" and two hexadecimal digits.
std::string urlEncode(std::string_view text);
std::string urlDecode(std::string_view text);

/// Whether the pair's key is UID or PWD. Its value is then stored, that of PWD decoded.
bool isConnPropPairUidOrPwd(std::string_view pair, std::string& uid, std::string& pwd);

/// The text without its UID and PWD pairs, whose last values are stored. A text of a single pair stays as it is.
std::string removeUidPwdFromConnString(std::string_view text, std::string& uid, std::string& pwd);

}  // namespace orvik_talvo_client_2_28_20
