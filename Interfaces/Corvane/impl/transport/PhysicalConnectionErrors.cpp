// How a session's failures become the errors that an application reads.
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "Interfaces/Corvane/impl/transport/PhysicalConnection.hpp"
#include "zemt/exception.hpp"
#include "zemt/ext/buffer_stream.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using SynchronizationClient::LockedScope;

// What is longer is cut. Each size counts the terminator.
constexpr std::size_t LOCAL_HOST_SIZE = 47;
constexpr std::size_t LOCAL_ADDRESS_SIZE = 53;
constexpr std::size_t ADDRESS_TEXT_SIZE = 308;
constexpr std::size_t EXCEPTION_TEXT_SIZE = 1024;

constexpr const char* ERROR_SOURCE = "RTE";

/// The socket's own connect time-out is not among these.
bool isTimeout(int code) noexcept {
    return code == CORVANE__ERR_CORVANE_CONNECT_TIMEOUT().value() || code == Network::ERR_NETWORK_SEND_TIMEOUT ||
           code == Network::ERR_NETWORK_RECV_TIMEOUT;
}

bool isLackOfMemory(int code) noexcept {
    return code == zemt__ERR_ZEMT_NOMEMORY().value();
}

}  // namespace

void PhysicalConnection::buildAddressInfoForError(zemtc::ostream& stream) const {
    stream << '(';
    if (const std::uint16_t port = getLocalPort(); port != 0) {
        zemtc::buffer_stream<LOCAL_HOST_SIZE> host;
        getLocalAddress(host.stream());
        zemtc::buffer_stream<LOCAL_ADDRESS_SIZE> address;
        Network::CombineAddressStrAndPort(host.c_str(), host.size(), port, address.stream());
        stream << address.view() << " -> ";
    }
    stream << getLocation()->hostPort() << ')';
}

void PhysicalConnection::buildAddressInfoForError(zemtc::string& text) const {
    zemtc::ostringstream stream(m_allocator);
    buildAddressInfoForError(stream);
    text = stream.rdbuf()->str(m_allocator);
}

void PhysicalConnection::setConnectTimeoutError(Error& error) const {
    zemtc::string address(m_allocator);
    buildAddressInfoForError(address);
    error.setRuntimeError(getCurrentTracer(), ErrorCode::ConnectTimeout, address.c_str());
}

void PhysicalConnection::setConnectErrorFromRuntimeError(Error& error, const Runtime::Error& cause) {
    m_sendRecvFailed = true;
    if (isTimeout(cause.code) || cause.code == Network::ERR_NETWORK_CONNECT_TIMEOUT) {
        setConnectTimeoutError(error);
        return;
    }
    if (isLackOfMemory(cause.code)) {
        error.addMemoryAllocationFailed();
        return;
    }
    zemtc::string address(m_allocator);
    buildAddressInfoForError(address);
    error.setRuntimeError(getCurrentTracer(), ErrorCode::ConnectFailedWithCode, ERROR_SOURCE, cause.code, cause.text,
                          address.c_str());
}

void PhysicalConnection::handleOpenException(const zemtc::exception& exception, Diagnostics& diagnostics) {
    const InterfacesCommon::TracedCall call(streamerOf(this), "PhysicalConnection::handleOpenException", this);
    exception.mark_processed();

    zemtc::buffer_stream<EXCEPTION_TEXT_SIZE> text;
    if (const zemtc::exception_node* const message = exception.begin()) {
        message->expand(text.stream());
    }
    zemtc::buffer_stream<ADDRESS_TEXT_SIZE> address;
    buildAddressInfoForError(address.stream());
    killConnection();

    Tracer* const tracer = getCurrentTracer();
    Error& error = diagnostics.errors;
    const int code = exception.error_no();
    if (isTimeout(code)) {
        error.setRuntimeError(tracer, ErrorCode::ConnectTimeout, address.c_str());
    } else if (isLackOfMemory(code)) {
        error.addMemoryAllocationFailed();
    } else if (exception.is_identified_by(CORVANE__ERR_CORVANE_UNKNOWN_SSL_PROTOCOL_VERSION())) {
        error.setRuntimeError(tracer, ErrorCode::InvalidConnectProperty, exception.get_msgarg_by_name("param"),
                              exception.get_msgarg_by_name("version"));
    } else if (code != 0) {
        error.setRuntimeError(tracer, ErrorCode::ConnectFailedWithCode, ERROR_SOURCE, code, text.c_str(),
                              address.c_str());
    } else {
        error.setRuntimeError(tracer, ErrorCode::ConnectFailed, ERROR_SOURCE, text.c_str(), address.c_str());
    }

    const InterfacesCommon::trace_ts now = stamp(m_connectedAt);
    TRACE_FORCED(
        tracer, DISTRIBUTION_ERROR,
        "::PHYSICAL CONNECTION OPEN " << now << " FAILED " << error.getErrorCode() << " / " << error.getErrorText());
}

void PhysicalConnection::markUnreachable() {
    if (const zemtc::smart_ptr<Location> location = getLocation(); location->isReachable()) {
        TRACE_LINE(this, DISTRIBUTION_INFO, "LOCATION " << *location << " CHANGED FROM REACHABLE TO UNREACHABLE");
        location->setReachable(false);
        m_locationManager.addUnreachable(location->hostPort(), getCurrentTracer());
    }
}

void PhysicalConnection::markHeartbeatFailed(const Runtime::Error& error) {
    const LockedScope scope(m_mutex);
    m_savedError = error;
}

void PhysicalConnection::saveReattachSendRecvErrorText(const char* text) {
    const LockedScope scope(m_mutex);
    if (m_savedError.code != 0) {
        return;
    }
    // One character more than the record holds, so that `set` sees when it has to cut.
    zemtc::buffer_stream<sizeof m_savedError.text + 1> message;
    message << "Error from reattach: " << (text != nullptr ? text : "");
    m_savedError.set(CORVANE__ERR_CORVANE_REATTACH_SAVED_ERROR().value(), message.view());
}

bool PhysicalConnection::isSessionDropped(Runtime::Error& error) {
    const LockedScope scope(m_mutex);
    return m_runtime.isSessionDropped(getCommunication(), error);
}

}  // namespace Corvane
