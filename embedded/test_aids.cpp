#include "embedded/test_aids.hpp"

#include <cstdio>
#include <map>

#include "embedded/environment.hpp"
#include "embedded/handles.hpp"
#include "embedded/heap_usage.hpp"

namespace embedded {
namespace {

/// The open sessions that have the aids, by number.
struct Registry {
    std::mutex mutex;
    std::map<std::int64_t, std::weak_ptr<Session>> sessions;
};

/// Never destroyed: the program may end while a thread is still inside a call.
Registry& registry() {
    static Registry& instance = *std::make_unique<Registry>().release();
    return instance;
}

struct Procedure {
    std::string_view name;
    std::string_view type;
};

constexpr Procedure Procedures[] = {
    {"copy_text", "VARCHAR(5000)"},
    {"copy_clob", "CLOB"},
};

std::string jsonString(std::string_view text) {
    std::string json = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\' || static_cast<unsigned char>(c) < ' ') {
            std::array<char, sizeof "\\u0000"> escape{};
            std::snprintf(escape.data(), escape.size(), "\\u%04x", static_cast<unsigned char>(c));
            json += escape.data();
        } else {
            json += c;
        }
    }
    return json + '"';
}

std::string jsonPairs(const std::vector<Property>& properties) {
    std::string json = "[";
    for (const Property& property : properties) {
        json += (json.size() > 1 ? ",[" : "[") + jsonString(property.key) + ',' + jsonString(property.value) + ']';
    }
    return json + ']';
}

/// Empty for NULL.
const char* textOf(sqlite3_value* argument) {
    const unsigned char* text = sqlite3_value_text(argument);
    return text != nullptr ? reinterpret_cast<const char*>(text) : "";
}

std::size_t entryNamedBy(sqlite3_value* argument) {
    const std::size_t entry = findEntry(textOf(argument));
    if (entry == EntryCount) {
        throw Error{BadArgument, std::string("no such entry point: ") + textOf(argument)};
    }
    return entry;
}

}  // namespace

/// The SQL functions. An object lives for one call.
class TestAids::Functions {
public:
    /// None is declared deterministic, so SQLite neither folds nor caches them.
    static void define(TestAids& aids, sqlite3* database) {
        struct Definition {
            const char* name;
            int arguments;
            void (*function)(sqlite3_context*, int, sqlite3_value**);
        };
        // clang-format off
        static constexpr Definition Definitions[] = {
            {"sleep_ms",       1, invoke<&Functions::sleepMs>},
            {"session_number", 0, invoke<&Functions::sessionNumber>},
            {"print_line",     1, invoke<&Functions::printLine>},
            {"raise_warning",  2, invoke<&Functions::raiseWarning>},
            {"property_log",   0, invoke<&Functions::propertyLog>},
            {"call_count",     1, invoke<&Functions::callCount>},
            {"heap_bytes",     0, invoke<&Functions::heapBytes>},
            {"fail_next",      3, invoke<&Functions::failNext>},
        };
        // clang-format on
        for (const auto& [name, arguments, function] : Definitions) {
            if (sqlite3_create_function(database, name, arguments, SQLITE_UTF8, &aids, function, nullptr, nullptr) !=
                SQLITE_OK) {
                throw std::bad_alloc();
            }
        }
    }

private:
    Functions(sqlite3_context* context, sqlite3_value** arguments)
        : aids_(*static_cast<TestAids*>(sqlite3_user_data(context))), context_(context), arguments_(arguments) {}

    template <void (Functions::*Function)()>
    static void invoke(sqlite3_context* context, int /*count*/, sqlite3_value** arguments) {
        try {
            (Functions(context, arguments).*Function)();
        } catch (const Error& error) {
            sqlite3_result_error(context, error.text.c_str(), -1);
        } catch (const std::bad_alloc&) {
            sqlite3_result_error_nomem(context);
        }
    }

    const Caller& caller() const { return aids_.session_->caller(); }

    void sleepMs() {
        if (aids_.session_->pause(std::chrono::milliseconds(sqlite3_value_int(arguments_[0])))) {
            sqlite3_result_value(context_, arguments_[0]);
        } else {
            sqlite3_result_error_code(context_, SQLITE_INTERRUPT);
        }
    }

    void sessionNumber() { sqlite3_result_int64(context_, aids_.number_); }

    void printLine() { notify(caller().connection->messages, {0, "00000"}, arguments_[0]); }

    void raiseWarning() {
        notify(caller().connection->warnings, {sqlite3_value_int(arguments_[0]), "01000"}, arguments_[1]);
    }

    void notify(Listener listener, Condition condition, sqlite3_value* text) {
        sqlite3_result_value(context_, text);
        if (listener.callback != nullptr) {
            listener.callback(caller().statement, textOf(text), condition.code, condition.sqlstate, listener.user);
        }
    }

    void propertyLog() { sqlite3_result_text(context_, aids_.propertyLog_.c_str(), -1, SQLITE_TRANSIENT); }

    void callCount() { sqlite3_result_int64(context_, calls_[entryNamedBy(arguments_[0])]); }

    void heapBytes() { sqlite3_result_int64(context_, heapBytesInUse()); }

    void failNext() {
        const std::size_t entry = entryNamedBy(arguments_[0]);
        Error error{{sqlite3_value_int(arguments_[1]), "HY000"}, textOf(arguments_[2])};
        const std::lock_guard lock(aids_.plannedMutex_);
        std::erase_if(aids_.planned_, [entry](const PlannedFailure& planned) { return planned.entry == entry; });
        aids_.planned_.push_back({entry, caller().statement, std::move(error)});
        aids_.anyPlanned_ = true;
    }

    TestAids& aids_;
    sqlite3_context* context_;
    sqlite3_value** arguments_;
};

bool TestAids::requested() {
    return environmentValue("DQAPI_TEST_AIDS") == "1";
}

void TestAids::startCountingIfRequested() {
    if (requested()) {
        counting_ = true;
    }
}

std::shared_ptr<Session> TestAids::findSession(std::int64_t number) {
    const std::lock_guard lock(registry().mutex);
    const auto found = registry().sessions.find(number);
    return found != registry().sessions.end() ? found->second.lock() : nullptr;
}

void TestAids::install(Session& session, sqlite3* database, std::int64_t number,
                       const std::vector<Property>& properties) {
    counting_ = true;
    Functions::define(*this, database);
    propertyLog_ = jsonPairs(properties);
    const std::lock_guard lock(registry().mutex);
    registry().sessions.emplace(number, session.weak_from_this());
    session_ = &session;
    number_ = number;
}

void TestAids::uninstall() {
    if (std::exchange(session_, nullptr) != nullptr) {
        const std::lock_guard lock(registry().mutex);
        registry().sessions.erase(number_);
    }
}

std::optional<Program> TestAids::compileCall(const Tokens& tokens) const {
    if (session_ == nullptr || !tokens[0].is("CALL")) {
        return std::nullopt;
    }
    const auto* procedure = std::ranges::find_if(Procedures, [&](const auto& row) { return tokens[1].is(row.name); });
    const Token& input = tokens[3];
    const Token& output = tokens[5];
    const bool wellFormed = tokens[2].is("(") && input.kind == Token::Kind::Parameter && tokens[4].is(",") &&
                            output.kind == Token::Kind::Parameter && tokens[6].is(")") &&
                            tokens.size() == (tokens[7].is(";") ? 8 : 7);
    if (procedure == std::end(Procedures) || !wellFormed) {
        throw Error{BadSqlText, "The procedures are copy_text(?, ?) and copy_clob(?, ?)"};
    }

    const SqlType type = parseDeclaredType(procedure->type).value_or(SqlType{});
    const auto nameOf = [](const Token& marker) {
        return std::string(marker.text[0] == '?' ? "" : marker.text.substr(1));
    };
    const char* body = "SELECT ?1";
    Program program;
    program.functionCode = FunctionCode::Call;
    program.steps.push_back(session_->compile(body));
    program.parameters = {{nameOf(input), DIRECTION_INPUT, type, true}, {nameOf(output), DIRECTION_OUTPUT, type, true}};
    program.schemaVersion = session_->schemaVersion().known();
    return program;
}

void TestAids::throwIfPlanned(Entry entry, const dqapi_stmt* statement) {
    const std::lock_guard lock(plannedMutex_);
    const auto found = std::ranges::find(planned_, entry.index, &PlannedFailure::entry);
    if (found == planned_.end() || (statement != nullptr && statement == found->planner)) {
        return;
    }
    Error error = std::move(found->error);
    planned_.erase(found);
    anyPlanned_ = !planned_.empty();
    throw std::move(error);
}

void TestAids::forget(const dqapi_stmt* statement) {
    if (!anyPlanned_) {
        return;
    }
    const std::lock_guard lock(plannedMutex_);
    for (PlannedFailure& planned : planned_) {
        planned.planner = planned.planner == statement ? nullptr : planned.planner;
    }
}

}  // namespace embedded
