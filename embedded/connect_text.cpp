#include "embedded/connect_text.hpp"

#include "embedded/error.hpp"
#include "embedded/sql/ascii.hpp"

namespace embedded {
namespace {

constexpr auto npos = std::string_view::npos;

class ConnectTextReader {
public:
    explicit ConnectTextReader(std::string_view text) : rest_(text) {}

    std::vector<Property> readAll() {
        for (skip("; "); !rest_.empty(); skip("; ")) {
            const std::string_view key = readKey();
            properties_.push_back({std::string(key), std::string(readValue())});
        }
        return std::move(properties_);
    }

private:
    [[noreturn]] void fail(const char* fault) const {
        throw Error{BadConnectText,
                    "Malformed connection text: property " + std::to_string(properties_.size() + 1) + " " + fault};
    }

    std::string_view take(std::size_t count) {
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(taken.size());
        return taken;
    }

    void skip(std::string_view characters) { take(rest_.find_first_not_of(characters)); }

    std::string_view readKey() {
        const std::string_view key = trimBlanks(take(rest_.find_first_of("=;")));
        if (take(1) != "=") {
            fail("has no '='");
        }
        if (key.empty()) {
            fail("has no name");
        }
        return key;
    }

    std::string_view readValue() {
        skip(" ");
        const bool quoted = rest_.starts_with('"') || rest_.starts_with('\'');
        const std::string_view value = trimBlanks(quoted ? readQuoted() : readUnquoted());
        skip(" ");
        if (!rest_.empty() && rest_.front() != ';') {
            fail("goes on after its closing quote or brace");
        }
        if (value.starts_with('{') && value.ends_with('}')) {
            return value.substr(1, value.size() - 2);
        }
        if (value.starts_with('{') && !quoted) {
            fail("does not end with a closing brace");
        }
        return value;
    }

    std::string_view readQuoted() {
        const char quote = take(1).front();
        const std::string_view value = take(rest_.find(quote));
        if (take(1).empty()) {
            fail("has no closing quote");
        }
        return value;
    }

    std::string_view readUnquoted() {
        const std::size_t separator = rest_.find(';');
        if (separator == npos || rest_.substr(0, separator).find('{') == npos) {
            return take(separator);
        }
        const std::size_t closing = rest_.find('}');
        if (closing == npos) {
            fail("has no closing brace");
        }
        return take(closing + 1);
    }

    std::string_view rest_;
    std::vector<Property> properties_;
};

}  // namespace

std::vector<Property> parseConnectText(std::string_view text) {
    return ConnectTextReader(text).readAll();
}

}  // namespace embedded
