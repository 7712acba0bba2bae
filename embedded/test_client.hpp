// For the tests: the C API with scopes and standard types, and nothing of the library's inside but its error codes.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <optional>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

#include "Interfaces/node/dqapi/dqapi.h"
#include "embedded/error.hpp"
#include "testing/environment.hpp"

namespace embedded::test {

inline const bool aidsAreOn = (::testing::setVariable("DQAPI_TEST_AIDS", "1"), true);

/// A query that runs until it is stopped, after it has printed a line.
inline constexpr const char* EndlessQuery =
    "WITH RECURSIVE n(i) AS (SELECT length(print_line('')) UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n";

inline std::string errorText(dqapi_connection* connection) {
    std::vector<char> text(vexel_error_length(connection) + 1);
    vexel_error(connection, text.data(), text.size() - 1);
    return text.data();
}

inline std::int32_t errorCode(dqapi_connection* connection) {
    return vexel_error(connection, nullptr, 0);
}

struct Bytes {
    std::string bytes;
};

struct Null {};

/// Stands for a value that is sent in pieces.
struct Streamed {};

using Argument = std::variant<Null, Streamed, std::int64_t, double, std::string, Bytes>;

/// The memory of a bound record, for any number of rows.
struct Slots {
    Slots(dqapi_data_type type, std::size_t size, std::size_t rows = 1)
        : type(type), size(size), buffer(size * rows, '.'), lengths(rows), nulls(rows) {}

    dqapi_data_value record() {
        return {size > 0 ? buffer.data() : nullptr, size, lengths.data(), type, nulls.data(), 0};
    }

    template <class Number>
    Slots& set(std::size_t row, Number number) {
        std::memcpy(&buffer[row * size], &number, sizeof number);
        return *this;
    }

    Slots& setBytes(std::size_t row, const std::string& bytes) {
        lengths[row] = bytes.copy(buffer.data() + row * size, size);
        return *this;
    }

    std::string content() const { return {buffer.begin(), buffer.end()}; }

    dqapi_data_type type;
    std::size_t size;
    std::vector<char> buffer;
    std::vector<std::size_t> lengths;
    std::vector<dqapi_bool> nulls;
};

inline Slots slotsFor(const Argument& argument) {
    if (const auto* integer = std::get_if<std::int64_t>(&argument)) {
        return Slots(A_VAL64, 8).set(0, *integer);
    }
    if (const auto* real = std::get_if<double>(&argument)) {
        return Slots(A_DOUBLE, 8).set(0, *real);
    }
    if (const auto* text = std::get_if<std::string>(&argument)) {
        return Slots(A_STRING, text->size()).setBytes(0, *text);
    }
    if (const auto* blob = std::get_if<Bytes>(&argument)) {
        return Slots(A_BINARY, blob->bytes.size()).setBytes(0, blob->bytes);
    }
    Slots none(A_STRING, 0);
    none.nulls[0] = std::holds_alternative<Null>(argument);
    none.lengths[0] = std::holds_alternative<Streamed>(argument) ? std::size_t{DQAPI_STREAMED_LENGTH} : 0;
    return none;
}

template <class Number>
std::string showNumber(const char* slot) {
    Number number{};
    std::memcpy(&number, slot, sizeof number);
    return ::testing::PrintToString(+number);
}

inline std::string show(const dqapi_data_value& value) {
    if (*value.is_null != 0) {
        return "NULL";
    }
    switch (value.type) {
    case A_DOUBLE: return showNumber<double>(value.buffer);
    case A_FLOAT: return showNumber<float>(value.buffer);
    case A_VAL64: return showNumber<std::int64_t>(value.buffer);
    case A_VAL32: return showNumber<std::int32_t>(value.buffer);
    case A_VAL16: return showNumber<std::int16_t>(value.buffer);
    case A_VAL8: return showNumber<std::int8_t>(value.buffer);
    case A_UVAL8: return showNumber<std::uint8_t>(value.buffer);
    default: return {value.buffer, *value.length};
    }
}

/// How `Prepared::run` and `Prepared::rows` show a failure.
inline std::string failure(std::int32_t code) {
    return "<" + std::to_string(code) + ">";
}

inline std::string failure(Condition condition) {
    return failure(condition.code);
}

class Prepared {
public:
    Prepared(dqapi_connection* connection, const std::string& sql)
        : connection_(connection), stmt_(vexel_prepare(connection, sql.c_str())) {
        if (stmt_ == nullptr) {
            throw std::runtime_error(sql + ": " + errorText(connection));
        }
    }
    ~Prepared() { vexel_free_stmt(stmt_); }
    Prepared(const Prepared&) = delete;

    operator dqapi_stmt*() const { return stmt_; }

    void bind(std::int32_t index, Slots& slots) const {
        const dqapi_bind_data binding{DIRECTION_INPUT, slots.record(), nullptr};
        EXPECT_TRUE(vexel_bind_param(stmt_, index, &binding)) << errorText(connection_);
    }

    void bindColumn(std::int32_t index, Slots& slots) const {
        const dqapi_data_value record = slots.record();
        EXPECT_TRUE(vexel_bind_column(stmt_, index, &record)) << errorText(connection_);
    }

    /// The arguments' memory is freed as soon as the execution returns.
    bool execute(const std::vector<Argument>& arguments = {}) const {
        std::deque<Slots> slots;
        for (const Argument& argument : arguments) {
            slots.push_back(slotsFor(argument));
            bind(static_cast<std::int32_t>(slots.size() - 1), slots.back());
        }
        return vexel_execute(stmt_) != 0;
    }

    /// The remaining rows, or as many of them, as "a,b;c,d", with a failure in place of the row that it hit.
    std::string rows(std::size_t limit = -1) const {
        std::string shown;
        const char* separator = "";
        for (; limit > 0 && vexel_fetch_next(stmt_) != 0; separator = ";", --limit) {
            for (std::int32_t i = 0; i < vexel_num_cols(stmt_); ++i) {
                dqapi_data_value value{};
                shown += i > 0 ? "," : separator;
                shown += vexel_get_column(stmt_, i, &value) != 0 ? show(value) : "?";
            }
        }
        if (limit == 0) {
            return shown;
        }
        const std::int32_t code = errorCode(connection_);
        return code == DQAPI_NO_MORE_ROWS ? shown : shown + separator + failure(code);
    }

    std::string run(const std::vector<Argument>& arguments = {}) const {
        return execute(arguments) ? rows() : failure(errorCode(connection_));
    }

private:
    dqapi_connection* connection_;
    dqapi_stmt* stmt_;
};

class Client {
public:
    /// Without a text it stays unconnected.
    explicit Client(const std::optional<std::string>& text = "") : connection_(vexel_new_connection()) {
        EXPECT_TRUE(!text || vexel_connect(connection_, text->c_str())) << errorText(connection_);
    }
    ~Client() { vexel_free_connection(connection_); }
    Client(const Client&) = delete;

    operator dqapi_connection*() const { return connection_; }

    std::string run(const std::string& sql, const std::vector<Argument>& arguments = {}) const {
        return Prepared(connection_, sql).run(arguments);
    }

    /// For statements that set the stage.
    void must(const std::string& sql) const { ASSERT_EQ(run(sql), "") << sql; }

    /// Changes declared types behind the library's back, as another program may have. What is stored needn't fit them.
    void declareAnew(const std::string& from, const std::string& to) const {
        must("PRAGMA writable_schema = ON");
        must("UPDATE sqlite_schema SET sql = replace(sql, '" + from + "', '" + to + "')");
        must("PRAGMA writable_schema = RESET");
    }

private:
    dqapi_connection* connection_;
};

}  // namespace embedded::test
