// The add-on's tracer, and how the C API's records look in a trace.
#pragma once

#include "Interfaces/node/dqapi/dqapi.h"
#include "interfaces-common/TraceStreamer.hpp"
#include "zemt/iosfwd.hpp"

namespace orvik_talvo_client_2_28_20 {

/// A trace streamer with a writer that discards all text: the C API offers nowhere to put it.
class DQAPITracer final : public InterfacesCommon::TraceStreamWriter {
public:
    explicit DQAPITracer(zemtc::allocator& allocator) : m_streamer(this, allocator) {}

    InterfacesCommon::TraceStreamer& getTraceStreamer() { return m_streamer; }

    void write(const char*, std::size_t) override {}
    void setCurrentTypeAndLevel(InterfacesCommon::Trace::Type, Corvane_TraceLevel) override {}

private:
    InterfacesCommon::TraceStreamer m_streamer;
};

/// The tracer of whatever has no connection. Made by the first call, from any thread, and never destroyed.
DQAPITracer* createGlobalDQAPITracer(zemtc::allocator& allocator);

}  // namespace orvik_talvo_client_2_28_20

// The printers stand in the namespace of the records. None ends its line.

/// Prints nothing.
zemtc::ostream& operator<<(zemtc::ostream& stream, dqapi_native_type type);
zemtc::ostream& operator<<(zemtc::ostream& stream, dqapi_data_type type);
zemtc::ostream& operator<<(zemtc::ostream& stream, dqapi_data_direction direction);
zemtc::ostream& operator<<(zemtc::ostream& stream, const dqapi_bind_param_info& info);

/// Long texts and binaries are cut, and followed by their length.
zemtc::ostream& operator<<(zemtc::ostream& stream, const dqapi_data_value& value);
zemtc::ostream& operator<<(zemtc::ostream& stream, const dqapi_bind_data& binding);
