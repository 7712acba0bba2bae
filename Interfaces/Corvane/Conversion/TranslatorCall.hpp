// The trace frame of a translator's operation, whose name is made of two pieces.
#pragma once

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "interfaces-common/CallStackInfo.hpp"

namespace Corvane::Conversion {

/// A `TracedCall` on the tracer of an item. While nothing is traced, no name is put together.
class TranslatorCall {
public:
    /// A null `operation` opens no frame.
    TranslatorCall(const ConnectionItem& item, const char* prefix, const char* operation = "")
        : m_call(isTracing() ? prepare(item, prefix, operation) : nullptr, m_name) {}

    static bool isTracing() noexcept { return g_isAnyTracingEnabled.load(std::memory_order_relaxed); }

    /// Null unless method calls are traced.
    zemtc::ostream* getStream() const { return m_call.getStream(); }

    /// Writes the line "key=value".
    template <class Value>
    void trace(const char* key, const Value& value) const {
        if (zemtc::ostream* const stream = getStream()) [[unlikely]] {
            *stream << key << '=' << value << zemtc::endl;
        }
    }

    template <class T>
    T returns(T value) const {
        return m_call.returns(value);
    }

private:
    /// Fills the name and returns the streamer, or null.
    [[gnu::cold]] InterfacesCommon::TraceStreamer* prepare(const ConnectionItem& item, const char* prefix,
                                                           const char* operation) noexcept;

    char m_name[112];
    InterfacesCommon::TracedCall m_call;
};

}  // namespace Corvane::Conversion
