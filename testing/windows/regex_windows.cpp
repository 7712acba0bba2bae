#include "testing/windows/regex.h"

#include <memory>
#include <regex>

int regcomp(regex_t* expression, const char* pattern, int /*flags*/) {
    try {
        expression->compiled =
            std::make_unique<std::regex>(pattern, std::regex::extended | std::regex::nosubs).release();
        return 0;
    } catch (const std::regex_error&) {
        return 1;
    }
}

int regexec(const regex_t* expression, const char* text, std::size_t /*count*/, regmatch_t* /*matches*/,
            int /*flags*/) {
    return std::regex_search(text, *static_cast<const std::regex*>(expression->compiled)) ? 0 : 1;
}

void regfree(regex_t* expression) {
    const std::unique_ptr<std::regex> last(static_cast<std::regex*>(expression->compiled));
}
