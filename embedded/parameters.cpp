#include "embedded/parameters.hpp"

#include <algorithm>
#include <limits>

#include "embedded/huge_pages.hpp"

namespace embedded {
namespace {

constexpr std::size_t LongestValue = std::numeric_limits<std::int32_t>::max();

bool isInput(const ParameterDescription& parameter) {
    return (parameter.direction & DIRECTION_INPUT) != 0;
}

bool isOutput(const ParameterDescription& parameter) {
    return (parameter.direction & DIRECTION_OUTPUT) != 0;
}

const char* nameOrNull(const ParameterDescription& parameter) {
    return parameter.name.empty() ? nullptr : parameter.name.c_str();
}

bool announcesPieces(const dqapi_data_value& record) {
    return record.buffer == nullptr && record.length != nullptr && *record.length == DQAPI_STREAMED_LENGTH;
}

/// How errors name a parameter. People count from 1.
std::string label(const ParameterDescription& parameter, std::size_t index) {
    return "parameter " + (parameter.name.empty() ? std::to_string(index + 1) : ":" + parameter.name);
}

int bindValue(sqlite3_stmt* statement, int number, const Value& value, sqlite3_destructor_type lifetime) {
    switch (value.kind) {
    case Value::Kind::Integer: return sqlite3_bind_int64(statement, number, value.integer);
    case Value::Kind::Real: return sqlite3_bind_double(statement, number, value.real);
    case Value::Kind::Text:
        return sqlite3_bind_text64(statement, number, value.bytes.data(), value.bytes.size(), lifetime, SQLITE_UTF8);
    case Value::Kind::Blob:
        return sqlite3_bind_blob64(statement, number, value.bytes.data(), value.bytes.size(), lifetime);
    default: return sqlite3_bind_null(statement, number);
    }
}

}  // namespace

void Pieces::append(const void* data, std::size_t length) {
    if (length == 0) {
        return;
    }
    if (length > LongestValue - size_) {
        throw Error{TooLong, "The pieces of a value add up to more than " + std::to_string(LongestValue) + " bytes"};
    }
    if (size_ + length > capacity_) {
        const std::size_t capacity = std::max(size_ + length, 2 * capacity_);
        char* old = block_.release();
        char* grown = static_cast<char*>(std::realloc(old, capacity));
        block_.reset(grown != nullptr ? grown : old);
        if (grown == nullptr) {
            throw std::bad_alloc();
        }
        preferHugePages(grown, capacity);
        capacity_ = capacity;
    }
    std::memcpy(block_.get() + size_, data, length);
    size_ += length;
}

Parameters::Parameters(std::vector<ParameterDescription> descriptions) : states_(descriptions.size()) {
    describeAgain(std::move(descriptions));
}

void Parameters::describeAgain(std::vector<ParameterDescription> descriptions) {
    const auto known = std::ranges::find(descriptions_, descriptions);
    current_ = known != descriptions_.end() ? &*known : &descriptions_.emplace_front(std::move(descriptions));
}

const ParameterDescription& Parameters::at(std::int32_t index) const {
    if (index < 0 || index >= count()) {
        throw Error{BadIndex, "There is no parameter with the index " + std::to_string(index)};
    }
    return descriptions()[index];
}

dqapi_bind_data Parameters::describe(std::int32_t index) const {
    const ParameterDescription& parameter = at(index);
    dqapi_bind_data description{};
    description.direction = parameter.direction;
    description.value.type = parameter.hasType ? parameter.type.data : A_INVALID_TYPE;
    description.name = nameOrNull(parameter);
    return description;
}

dqapi_bind_param_info Parameters::info(std::int32_t index) const {
    const ParameterDescription& parameter = at(index);
    dqapi_bind_param_info info{};
    info.name = nameOrNull(parameter);
    info.direction = parameter.direction;
    info.input_value.type = parameter.type.data;
    info.output_value.type = parameter.type.data;
    info.native_type = parameter.type.native;
    info.precision = parameter.type.precision;
    info.scale = parameter.type.scale;
    info.max_size = parameter.type.maxSize;
    return info;
}

void Parameters::bind(std::int32_t index, const dqapi_data_value& record) {
    if (isOutput(at(index))) {
        dqapi_data_value output = record;
        output.buffer_size = record.buffer != nullptr ? record.buffer_size : 0;
        checkOutputRecord(output);
        states_[index].record = output;
    } else {
        if (!announcesPieces(record)) {  // Pieces have no type.
            checkRecord(record);
        }
        states_[index].record = record;
    }
}

void Parameters::appendPiece(std::int32_t index, const void* data, std::size_t length) {
    if (!isInput(at(index))) {
        throw Error{BadArgument, "Data was sent for the output " + label(at(index), index)};
    }
    if (data == nullptr && length > 0) {
        throw Error{BadArgument, "The data of a piece is missing"};
    }
    std::optional<Pieces>& pieces = states_[index].pieces;
    (pieces ? *pieces : pieces.emplace()).append(data, length);
}

bool Parameters::areComplete(std::size_t rows) const {
    const bool anyPieces = std::ranges::any_of(states_, [](const State& state) { return state.pieces.has_value(); });
    bool announced = false;
    for (std::size_t i = 0; i < states_.size(); ++i) {
        const State& state = states_[i];
        if (!isInput(descriptions()[i]) || state.pieces) {
            continue;
        }
        if (!state.record || (anyPieces && announcesPieces(*state.record))) {
            throw Error{MissingParameter, "No value was given for " + label(descriptions()[i], i)};
        }
        announced = announced || announcesPieces(*state.record);
    }
    if (rows > 1 && (anyPieces || announced)) {
        throw Error{NotSupported, "The values of a batch cannot be sent in pieces"};
    }
    return !announced;
}

Value Parameters::inputValue(std::size_t index, std::size_t row) {
    const ParameterDescription& parameter = descriptions()[index];
    State& state = states_[index];
    // Pieces have no type of their own; both conversions make a blob of a text where the column is binary.
    const Value value = state.pieces ? Value::ofText(state.pieces->bytes()) : readRecord(state.record.value(), row);
    if (!parameter.hasType || (parameter.meetsResult && value.kind == Value::Kind::Real)) {
        return value;  // What is calculated with texts is a number, and texts rank above all numbers.
    }
    return parameter.storedIn.empty() ? convertForComparison(value, parameter.type, state.scratch)
                                      : convertForColumn(value, parameter.type, state.scratch);
}

void Parameters::pass(Session& session, sqlite3_stmt* statement, std::size_t row, bool copy) {
    for (std::size_t i = 0; i < states_.size(); ++i) {
        const ParameterDescription& parameter = descriptions()[i];
        if (!isInput(parameter)) {
            continue;
        }
        try {
            session.check(bindValue(statement, static_cast<int>(i + 1), inputValue(i, row),
                                    copy ? SQLITE_TRANSIENT : SQLITE_STATIC));
        } catch (Error& error) {
            error.text += " (" + label(parameter, i) +
                          (parameter.storedIn.empty() ? "" : " for column " + parameter.storedIn) + ")";
            throw;
        }
    }
}

void Parameters::takeOutputs(sqlite3_stmt* statement) {
    int column = 0;
    for (std::size_t i = 0; i < states_.size(); ++i) {
        if (!isOutput(descriptions()[i])) {
            continue;
        }
        const SqlType& type = descriptions()[i].type;
        State& state = states_[i];
        const Value value = readColumn(statement, column++);
        state.output.emplace(value.isNull() ? std::string_view() : toBytes(value, type, state.scratch));
        if (state.record) {
            writeRecord(value, type, *state.record, 0, state.scratch);
        }
    }
}

std::string_view Parameters::output(std::int32_t index) const {
    const ParameterDescription& parameter = at(index);
    const std::optional<std::string>& output = states_[index].output;
    if (!output) {
        throw Error{BadCursorState, "There is no output value for " + label(parameter, index)};
    }
    return *output;
}

void Parameters::releaseInputs() noexcept {
    for (State& state : states_) {
        state.record.reset();
        state.pieces.reset();
    }
}

void Parameters::reset() noexcept {
    for (State& state : states_) {
        state.pieces.reset();
    }
    dropOutputs();
}

void Parameters::dropOutputs() noexcept {
    for (State& state : states_) {
        state.output.reset();
    }
}

}  // namespace embedded
