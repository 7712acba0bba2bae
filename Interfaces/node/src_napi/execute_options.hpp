// The option objects of the execute and cancel methods. They are read on the JavaScript thread. Names are compared
// without regard to case, unknown ones are ignored, and no value is an error.
#pragma once

#include <napi.h>

#include <cstdint>
#include <string_view>

namespace orvik_talvo_client_2_28_20 {

/// The values of `vectorOutputType`.
enum VectorOutputType : std::int32_t { VECTOR_OUTPUT_NOT_SET = -1, VECTOR_OUTPUT_BUFFER = 0, VECTOR_OUTPUT_ARRAY = 1 };

/// What every way to execute accepts.
class BaseExecuteOptions {
public:
    virtual ~BaseExecuteOptions() = default;

    virtual void getExecuteOption(std::string_view name, const Napi::Value& value);

    /// Reads all properties of `options`, if it is an object. False, with the exception pending, when a getter threw.
    bool getExecuteOptions(const Napi::Value& options);

    std::uint32_t communicationTimeout = 0;
    bool useServerParameterTypes = false;
    std::int32_t vectorOutputType = VECTOR_OUTPUT_NOT_SET;

protected:
    BaseExecuteOptions() = default;
};

/// The options of `exec`, of a connection and of a statement.
class ExecuteOptions final : public BaseExecuteOptions {
public:
    static constexpr std::int32_t kNoQueryTimeout = -1;

    void getExecuteOption(std::string_view name, const Napi::Value& value) override;

    bool nestTables = false;
    bool rowsAsArray = false;
    std::int32_t queryTimeout = kNoQueryTimeout;  ///< Seconds.
};

class ExecuteQueryOptions final : public BaseExecuteOptions {};
class ExecuteBatchOptions final : public BaseExecuteOptions {};

/// The options of `cancel`. They are accepted, but the C API has no use for them.
struct CancelOptions {
    /// Returns whether the object has the property "abortTimeout".
    bool getCancelOptions(const Napi::Object& options);

    std::int32_t abortTimeout = 0;
};

}  // namespace orvik_talvo_client_2_28_20
