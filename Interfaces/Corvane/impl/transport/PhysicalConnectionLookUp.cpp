// The question before the logon: on which server does the database with this name run?
#include <utility>

#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"
#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/PhysicalConnection.hpp"
#include "Interfaces/Corvane/impl/transport/PhysicalConnectionOwner.hpp"
#include "protocol/PacketTrace.hpp"
#include "protocol/RoutingParts.hpp"
#include "zemt/raise.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Protocol::DBConnectInfoEnum;
using Protocol::DBConnectInfoPart;
using Protocol::PI_Retcode;
using Protocol::RawPacket;

constexpr std::uint32_t BUFFER_SIZE = 2048;

/// The request's buffer, and the one that the transport may put in its place for the reply.
struct Buffers {
    explicit Buffers(zemtc::allocator& owner) noexcept
        : allocator(owner), request(static_cast<RawPacket*>(owner.allocateNoThrow(BUFFER_SIZE))), reply(request) {}
    Buffers(const Buffers&) = delete;
    Buffers& operator=(const Buffers&) = delete;
    ~Buffers() { PhysicalConnection::destroyPackets(static_cast<RawPacket*>(reply), request, allocator); }

    zemtc::allocator& allocator;
    RawPacket* request;
    void* reply;
};

PI_Retcode writeQuestion(DBConnectInfoPart& part, const EncodedString& databaseName, const EncodedString& networkGroup,
                         zemtc::allocator& allocator) {
    zemtc::string text(allocator);
    databaseName.convert(text, Corvane_StringEncodingType::CESU8);
    const PI_Retcode result = part.addDatabaseName(text.c_str(), text.size());
    if (result != Protocol::PI_OK) {
        return result;
    }
    networkGroup.convert(text, Corvane_StringEncodingType::CESU8);
    return part.addNetworkGroup(text.c_str(), text.size());
}

/// Returns the host in the current option; nothing for any other text, which would become part of a URL.
std::string_view hostOf(const DBConnectInfoPart& part) noexcept {
    std::uint32_t length = 0;
    const char* const text = part.getOptionStringValue(length);
    const char* host = nullptr;
    std::uint32_t hostLength = 0;
    std::uint16_t port = 0;
    return Network::SplitAddressStr(text, length, host, hostLength, port) ? std::string_view(host, hostLength) : "";
}

void readAnswer(DBConnectInfoPart& part, bool& isConnected, std::int32_t& port, zemtc::string& host) {
    bool isThere = part.firstOption();
    for (std::int32_t left = part.getArgumentCount(); left > 0; --left) {
        if (!isThere) {
            zemtc::raise(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
        }
        switch (part.getOptionID()) {
        case DBConnectInfoEnum::Host: host.assign(hostOf(part)); break;
        case DBConnectInfoEnum::Port: {
            const std::int32_t number = part.getOptionIntValue();
            port = std::in_range<std::uint16_t>(number) ? number : 0;
            break;
        }
        case DBConnectInfoEnum::OnCorrectDatabase: isConnected = part.getOptionBoolValue(); break;
        default: zemtc::raise(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
        }
        const bool hasType = part.getOptionType() != Protocol::DataTypeCodeEnum::NULL_TYPE;
        const PI_Retcode next = part.nextOption();
        if (!hasType || next == Protocol::PI_NOT_OK) {
            return;  // nothing can be found behind a value of unknown size
        }
        isThere = next == Protocol::PI_OK;
    }
}

void tracePart(Tracer* tracer, const char* heading, const Protocol::Part& part) {
    if (zemtc::ostream* const stream = traceStream(tracer, Channel::PACKET_DEBUG)) {
        *stream << heading << zemtc::endl << Protocol::TracePart{part, tracer->getPacketSizeLimit()};
    }
}

}  // namespace

bool PhysicalConnection::limitTimeTo(const support::StopWatch& watch, Error& error) {
    if (!watch.hasLimit()) {
        return true;
    }
    const std::uint32_t remaining = watch.remaining();
    if (remaining == 0) {
        setConnectTimeoutError(error);
        return false;
    }
    setCommunicationTimeout(remaining);
    return true;
}

Corvane_Retcode PhysicalConnection::getCoordinatorIndexServerByDBName(
    PhysicalConnectionOwner& owner, const EncodedString& databaseName, const EncodedString& networkGroup,
    bool& isConnected, std::int32_t& port, zemtc::string& host, const support::StopWatch& watch,
    zemtc::allocator& allocator, Diagnostics& diagnostics) {
    const InterfacesCommon::TracedCall call(streamerOf(this), "PhysicalConnection::getCoordinatorIndexServerByDBName",
                                            this);
    port = 0;
    isConnected = false;
    Buffers buffers(allocator);
    if (buffers.request == nullptr) {
        diagnostics.errors.addMemoryAllocationFailed();
        return call.returns(CORVANE_NOT_OK);
    }

    Protocol::RequestPacket packet(buffers.request);
    packet.reset(BUFFER_SIZE);
    Protocol::RequestSegment segment = packet.addSegment(Protocol::MessageTypeEnum::DB_CONNECT_INFO);
    DBConnectInfoPart question(segment.AddPart(Protocol::PartKindEnum::DBCONNECTINFO));
    if (const PI_Retcode result = writeQuestion(question, databaseName, networkGroup, allocator);
        result != Protocol::PI_OK) {
        const bool noRoom = result == Protocol::PI_BUFFER_FULL || result == Protocol::PI_TOO_MANY_PARTS;
        diagnostics.errors.setRuntimeError(getCurrentTracer(),
                                           noRoom ? ErrorCode::PacketExhausted : ErrorCode::CannotSendDatabaseName);
        return call.returns(CORVANE_NOT_OK);
    }
    segment.ClosePart(question);
    tracePart(getCurrentTracer(), "DATABASE CONNECT INFO REQUEST: ", question);

    std::uint64_t bytesOnWire = 0;
    std::size_t length = BUFFER_SIZE;
    Runtime::Error cause;
    const auto went = [&](bool transferred) {
        if (!transferred) {
            setConnectErrorFromRuntimeError(diagnostics.errors, cause);
        }
        return transferred;
    };
    if (!limitTimeTo(watch, diagnostics.errors) ||
        !went(request(buffers.request, packet.getLength(), bytesOnWire, cause, 0)) ||
        !limitTimeTo(watch, diagnostics.errors) ||
        !went(receive(&buffers.reply, length, bytesOnWire, allocator, cause, 0))) {
        return call.returns(CORVANE_NOT_OK);
    }

    Protocol::ReplyPacket reply(static_cast<RawPacket*>(buffers.reply));
    if (!reply.validate(static_cast<std::uint32_t>(length))) {
        zemtc::raise(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
    const Protocol::ReplySegment first = reply.GetFirstSegment();
    if (first.getSegmentKind() == Protocol::SegmentKindEnum::ERROR) {
        owner.readErrorSegment(first, diagnostics);
        if (diagnostics.errors) {
            return call.returns(CORVANE_NOT_OK);
        }
    }
    DBConnectInfoPart answer(first.FindPart(Protocol::PartKindEnum::DBCONNECTINFO));
    if (!answer.isValid()) {
        zemtc::raise(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
    tracePart(getCurrentTracer(), "DATABASE CONNECT INFO REPLY: ", answer);
    readAnswer(answer, isConnected, port, host);
    return call.returns(CORVANE_OK);
}

}  // namespace Corvane
