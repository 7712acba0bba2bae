#pragma once

#include <atomic>
#include <cstdlib>
#include <forward_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "embedded/parameter_types.hpp"
#include "embedded/value.hpp"

namespace embedded {

/// A value that arrives in pieces. It grows by `realloc`, which moves the pages of a large block instead of copying.
class Pieces {
public:
    void append(const void* data, std::size_t length);
    std::string_view bytes() const { return {size_ > 0 ? block_.get() : "", size_}; }

private:
    struct Free {
        void operator()(char* block) const { std::free(block); }
    };

    std::unique_ptr<char, Free> block_;
    std::size_t size_ = 0;
    std::size_t capacity_ = 0;
};

/// The parameters of one statement: what the caller has given for the next execution, and the output values of the
/// last.
class Parameters {
public:
    explicit Parameters(std::vector<ParameterDescription> descriptions);

    // Any thread may call these three without the session's mutex.
    std::int32_t count() const { return static_cast<std::int32_t>(states_.size()); }
    dqapi_bind_data describe(std::int32_t index) const;
    dqapi_bind_param_info info(std::int32_t index) const;

    bool areDescribedBy(const std::vector<ParameterDescription>& others) const { return descriptions() == others; }
    /// After a change of the schema. The text, and so the names, are the same.
    void describeAgain(std::vector<ParameterDescription> descriptions);

    void bind(std::int32_t index, const dqapi_data_value& record);
    void appendPiece(std::int32_t index, const void* data, std::size_t length);

    /// Whether an execution of so many rows has its values: false when the caller has only announced that he will send
    /// pieces. Throws when a value is missing.
    bool areComplete(std::size_t rows) const;

    /// Gives SQLite the values of one row. With `copy` false it reads them in place, until `releaseInputs`.
    void pass(Session& session, sqlite3_stmt* statement, std::size_t row, bool copy);

    /// Takes the output values from the row that `statement` is on, keeps them and fills the bound records.
    void takeOutputs(sqlite3_stmt* statement);
    /// The kept value of an output parameter; empty for NULL.
    std::string_view output(std::int32_t index) const;

    /// Forgets bindings and pieces: each serves one execution.
    void releaseInputs() noexcept;
    /// Forgets pieces and output values.
    void reset() noexcept;
    void dropOutputs() noexcept;

private:
    struct State {
        std::optional<dqapi_data_value> record;
        std::optional<Pieces> pieces;
        std::optional<std::string> output;
        std::string scratch;
    };

    const ParameterDescription& at(std::int32_t index) const;
    Value inputValue(std::size_t index, std::size_t row);

    const std::vector<ParameterDescription>& descriptions() const { return *current_; }

    /// All that were ever in force, each once. They stay, since another thread may be reading them.
    std::forward_list<std::vector<ParameterDescription>> descriptions_;
    std::atomic<const std::vector<ParameterDescription>*> current_;
    std::vector<State> states_;
};

}  // namespace embedded
