#include "Interfaces/node/src_napi/connection_pool_limits.hpp"

#include <cmath>
#include <limits>

#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/js_conversion.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

/// The number that makes up all of the text, cut toward zero, if that fits.
std::optional<std::int32_t> readWholeNumber(const std::string& text) {
    using Range = std::numeric_limits<std::int32_t>;
    const NumberPrefix number = readNumberPrefix(text.c_str());
    const double whole = std::trunc(number.value);
    if (number.length == text.size() && whole >= Range::min() && whole <= Range::max()) {
        return static_cast<std::int32_t>(whole);
    }
    return std::nullopt;
}

/// A property is 0, or at least what the pool already has of whatever it limits.
struct Rule {
    const char* name;
    std::int32_t ConnectionPoolLimits::*field;
    std::int32_t least = 0;
    const char* leastMeans = nullptr;

    std::string expected() const {
        return leastMeans == nullptr ? "value >=0" : "value 0 or >=" + std::to_string(least) + " (" + leastMeans + ")";
    }
};

}  // namespace

bool readPoolProperties(const Napi::Value& properties, PoolPropertyChanges& changes) {
    if (!properties.IsString()) {
        return forEachProperty(properties.As<Napi::Object>(), [&](const std::string& name, const Napi::Value& value) {
            const auto number = value.IsNumber() ? std::optional(value.As<Napi::Number>().Int32Value()) : std::nullopt;
            changes.push_back({name, number, getJSTypeName(getJSType(value))});
        });
    }
    std::string text = properties.As<Napi::String>().Utf8Value();
    for (std::string piece, name; getLine(text, piece, ';');) {
        if (getLine(piece, name, '=')) {
            const std::string value = trimString(piece);
            changes.push_back({trimString(name), value.empty() ? std::nullopt : readWholeNumber(value), value});
        }
    }
    return true;
}

void ConnectionPoolLimits::updateProperties(ErrorInfo& error, const PoolPropertyChanges& changes,
                                            std::int32_t pooledCount, std::int32_t inUseCount) {
    const Rule rules[] = {
        {"poolCapacity", &ConnectionPoolLimits::poolCapacity, pooledCount, "number of existing pooled connections"},
        {"maxConnectedOrPooled", &ConnectionPoolLimits::maxConnectedOrPooled, pooledCount + inUseCount,
         "number of existing pooled and in-use connections"},
        {"maxPooledIdleTime", &ConnectionPoolLimits::maxPooledIdleTime},
        {"maxWaitTimeoutIfPoolExhausted", &ConnectionPoolLimits::maxWaitTimeoutIfPoolExhausted},
    };
    ConnectionPoolLimits changed = *this;
    for (const PoolPropertyChange& change : changes) {
        for (const Rule& rule : rules) {
            if (!compareString(change.name, rule.name, false)) {
                continue;
            }
            if (!change.value) {
                getErrorMsgInvalidPoolProperty(rule.name, "number", change.received, error);
                return;
            }
            if (*change.value != 0 && *change.value < rule.least) {
                getErrorMsgInvalidPoolProperty(rule.name, rule.expected(), std::to_string(*change.value), error);
                return;
            }
            changed.*rule.field = *change.value;
        }
    }
    *this = changed;
}

std::string ConnectionPoolLimits::toText() const {
    return "poolCapacity=" + std::to_string(poolCapacity) +
           ";maxConnectedOrPooled=" + std::to_string(maxConnectedOrPooled) +
           ";maxPooledIdleTime=" + std::to_string(maxPooledIdleTime) +
           ";maxWaitTimeoutIfPoolExhausted=" + std::to_string(maxWaitTimeoutIfPoolExhausted);
}

}  // namespace orvik_talvo_client_2_28_20
