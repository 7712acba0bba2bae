#include "Interfaces/node/src_napi/connection_settings.hpp"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <limits>

#include "Interfaces/node/src_napi/connection_string.hpp"
#include "Interfaces/node/src_napi/thread.hpp"
#include "Interfaces/node/src_napi/utils.hpp"
#include "interfaces-common/PropertyText.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

using Settings = ConnectionSettings;

/// False, with `flag` unchanged, when the text is no boolean word.
bool readBoolean(const std::string& text, bool& flag) {
    bool valid = false;
    const bool value = InterfacesCommon::validateAndGetBoolPropertyValue(text.c_str(), valid);
    flag = valid ? value : flag;
    return valid;
}

template <bool Settings::*field>
void setFlag(Settings& settings, std::string& value) {
    readBoolean(value, settings.*field);
}

/// For a flag that can't be switched off again.
template <bool Settings::*field>
void raiseFlag(Settings& settings, std::string& value) {
    if (!(settings.*field)) {
        readBoolean(value, settings.*field);
    }
}

template <std::int32_t Settings::*field>
void setNumber(Settings& settings, std::string& value) {
    settings.*field = readDecimalPrefix(value.c_str());
}

template <std::string Settings::*field>
void setText(Settings& settings, std::string& value) {
    settings.*field = value;
}

template <void (*set)(bool)>
void setProcessFlag(Settings&, std::string& value) {
    if (bool flag = false; readBoolean(value, flag)) {
        set(flag);
    }
}

void setCheckInterval(Settings&, std::string& value) {
    quenda_set_interval(readDecimalPrefix(value.c_str()));
}

void setIsolationLevel(Settings& settings, std::string& value) {
    constexpr std::string_view kLevels[] = {"READ UNCOMMITTED", "READ COMMITTED", "REPEATABLE READ", "SERIALIZABLE"};
    toUpper(value);
    const auto* const level = std::ranges::find(kLevels, value);
    settings._isolation_level =
        level != std::end(kLevels) ? static_cast<std::int32_t>(level - kLevels) : readDecimalPrefix(value.c_str());
}

void setArrayLimit(Settings& settings, std::string& value) {
    const long long mebibytes = std::clamp(std::strtoll(value.c_str(), nullptr, 10), -2048LL, 2048LL);
    settings._result_set_array_limit = static_cast<std::int32_t>(
        std::min<long long>(mebibytes * 1024 * 1024, std::numeric_limits<std::int32_t>::max()));
}

void setRowSetLimit(Settings& settings, std::string& value) {
    settings._result_set_row_set_limit = std::clamp(readDecimalPrefix(value.c_str()), 0, 16384) * 1024;
}

void setVectorOutputType(Settings& settings, std::string& value) {
    settings._vector_output_type_array = compareString(value, "array", false);
}

struct Property {
    std::string_view key;
    void (*apply)(Settings&, std::string& value);
    bool belongsToImplicitPool = false;
};

// clang-format off
constexpr Property kProperties[] = {
    {"POOLING",                  raiseFlag<&Settings::_pooling>, true},
    {"MAXPOOLSIZE",              setNumber<&Settings::_max_pool_size>, true},
    {"CONNECTIONLIFETIME",       setNumber<&Settings::_connection_lifetime>, true},
    {"MAXPOOLEDIDLETIME",        setNumber<&Settings::_max_pooled_idle_time>, true},
    {"DATATRUNCATIONERROR",      raiseFlag<&Settings::_data_truncation_error>},
    {"ISOLATIONLEVEL",           setIsolationLevel},
    {"CURRENTSCHEMA",            setText<&Settings::_current_schema>},
    {"LOCALE",                   setText<&Settings::_locale>},
    {"CLIENT",                   setText<&Settings::_client>},
    {"OLDTHREADPOOL",            setProcessFlag<quenda_use_uv_threadpool>},
    {"PREVENTDEADLOCK",          setProcessFlag<quenda_prevent_deadlock>},
    {"DLCHECKINTERVAL",          setCheckInterval},
    {"resultSetArrayLimitMB",    setArrayLimit},
    {"resultSetCanBind",         setFlag<&Settings::_result_set_can_bind>},
    {"resultSetBindLobSize",     setNumber<&Settings::_result_set_bind_lob_size>},
    {"resultSetRowSetSize",      setNumber<&Settings::_result_set_row_set_size>},
    {"resultSetRowSetLimitKB",   setRowSetLimit},
    {"cleanupWhenReturnToPool",  setFlag<&Settings::_cleanup_when_return_to_pool>},
    {"ActiveStatementDropError", setFlag<&Settings::_active_statement_drop_error>},
    {"execBindColTruncation",    setFlag<&Settings::_exec_bind_col_truncation>},
    {"nonBlockingSetOperations", setFlag<&Settings::_non_blocking_set_operations>},
    {"cacheServerKPIs",          setFlag<&Settings::_cache_server_kpis>},
    {"safeConcurrentResultSet",  setFlag<&Settings::_safe_concurrent_result_set>},
    {"safeConcurrentStatement",  setFlag<&Settings::_safe_concurrent_statement>},
    {"poolKey",                  setText<&Settings::_pool_key>},
    {"threadPoolKey",            setText<&Settings::_thread_pool_key>},
    {"vectorOutputType",         setVectorOutputType},
};
// clang-format on

const Property* findProperty(std::string_view key) {
    const auto* const found = std::ranges::find_if(
        kProperties, [key](const Property& entry) { return compareString(key, entry.key, false); });
    return found != std::end(kProperties) ? found : nullptr;
}

}  // namespace

bool ConnectionSettings::checkProperty(std::string_view key, std::string& value) {
    const Property* const property = findProperty(key);
    if (property != nullptr) {
        property->apply(*this, value);
    }
    return property == nullptr;
}

bool isDriverSpecificConnectionProperty(std::string_view pair) {
    const std::string_view key = keyOfPair(pair);
    if (const Property* const property = findProperty(key)) {
        return !property->belongsToImplicitPool;
    }
    return compareString(key, "useServerParameterTypes", false) || compareString(key, "dynatrace", false) ||
           compareString(key, "dynatraceTenant", false);
}

}  // namespace orvik_talvo_client_2_28_20
