#include "testserver/actions.hpp"

#include "testserver/logon_checks.hpp"

namespace testserver {
namespace {

constexpr std::size_t kSalt = 0;            // in the data of the AUTHENTICATE reply
constexpr std::size_t kIterationCount = 2;  // likewise
constexpr std::size_t kServerProof = 0;     // in the data of the CONNECT reply

/// An action that doesn't look at the request.
template <class Change>
Action changing(Change change) {
    return [change = std::move(change)](Answer& answer, const Request&) { change(answer); };
}

/// An action that only has a say before the work.
template <class Change>
Action planning(Change change) {
    return {[change = std::move(change)](Plan& plan, const Request&) { change(plan); }, nullptr};
}

void skipWork(Plan& plan, const Request& /*request*/) {
    plan.executes = false;
}

/// Makes the answer's reply one to this request, also where the server would have sent none.
void address(Answer& answer, const Request& request) {
    answer.isSilent = false;
    answer.reply.sessionId = request.sessionId;
    answer.reply.packetCount = request.packetCount;
}

Action editsLogonMessage(std::function<void(Bytes& method, Bytes& data)> edit) {
    return changing([edit = std::move(edit)](Answer& answer) {
        ReplyPart& part = answer.reply.part(PartKind::Authentication);
        Parameters message = decodeParameters(part.data).value();
        edit(message.at(0), message.at(1));
        part = ReplyPart::authentication(message);
    });
}

Action endsAfter(std::size_t size, Afterwards afterwards) {
    return changing([=](Answer& answer) {
        answer.cutOffAt = size;
        answer.afterwards = afterwards;
    });
}

Options redirectOptions(const std::string& host, std::int32_t port) {
    return {Option::string(redirection::host, host), Option::integer(redirection::port, port)};
}

/// An LZ4 block that is one run of literals.
Bytes literalBlock(ByteView data) {
    Bytes block;
    append<std::uint8_t>(block, std::min<std::size_t>(data.size(), 15) << 4);
    if (data.size() >= 15) {
        block.append((data.size() - 15) / 255, '\xFF');
        append<std::uint8_t>(block, (data.size() - 15) % 255);
    }
    return block.append(data);
}

}  // namespace

Action answers(Bytes bytes) {
    return {skipWork, [shared = std::make_shared<const Bytes>(std::move(bytes))](Answer& answer, const Request&) {
                answer.bytes = shared;
            }};
}

Action answers(const Reply& reply) {
    return {skipWork, [reply, encoded = answers(reply.encode())](Answer& answer, const Request& request) {
                if (request.connectionId == 0 || reply.sessionId != 0) {
                    encoded(answer, request);
                } else {
                    answer.reply = reply;
                    address(answer, request);
                }
            }};
}

Action answersWithHttp() {
    return answers("HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
}

Action answersWithBrokenHttp() {
    return answers("HTTP-is-not-what-this-server-speaks\r\n\r\n");
}

Action failsWith(ErrorEntry entry) {
    return {skipWork, [entry = std::move(entry)](Answer& answer, const Request& request) {
                // What is in the reply by now tells of the session, or comes from the rule's other actions.
                answer.reply.parts.insert(answer.reply.parts.begin(), ReplyPart::errors({entry}));
                answer.reply.kind = SegmentKind::Error;
                address(answer, request);
            }};
}

Action closesBefore() {
    return {skipWork, closesAfter(0)};
}

Action rollsBack() {
    return planning([](Plan& plan) { plan.rollsBack = true; });
}

Action failsRow(std::size_t index, ErrorEntry entry) {
    return planning([index, entry = std::move(entry)](Plan& plan) { plan.failingRows[index] = entry; });
}

Action stopsAtFirstFailure() {
    return planning([](Plan& plan) { plan.stopsAtFirstFailure = true; });
}

Action sendsChunk(Chunk chunk) {
    return planning([chunk = std::move(chunk)](Plan& plan) { plan.chunk = chunk; });
}

Action cutsLobChunksAt(std::size_t size) {
    return planning([size](Plan& plan) { plan.lobChunkSize = size; });
}

Action onlyWarns() {
    return changing([](Answer& answer) {
        // A client that goes on after the first round's warning has no proof, so the server's own answer is a refusal.
        const bool isRefusal = std::exchange(answer.reply.kind, SegmentKind::Reply) == SegmentKind::Error;
        answer.reply.part(isRefusal ? PartKind::Error : PartKind::Authentication) =
            ReplyPart::errors({{1, "general warning", ErrorLevel::Warning}});
    });
}

Action redirectsTo(std::string host, std::int32_t port, bool isReplica) {
    return [host = std::move(host), port, isReplica](Answer& answer, const Request& request) {
        const RequestPart* const asked = request.find(PartKind::DbConnectInfo);
        if (asked == nullptr) {
            return;
        }
        Options options = redirectOptions(host, port);
        if (isReplica && findOption(asked->options, redirection::replica) != nullptr) {
            options.push_back(Option::boolean(redirection::replica, true));
        }
        answer.reply = {{ReplyPart::options(PartKind::DbConnectInfo, options)}};
    };
}

Action redirectsUnasked(std::string host, std::uint16_t port) {
    return changing([host = std::move(host), port](Answer& answer) {
        answer.reply = {{ReplyPart::options(PartKind::DbConnectInfo, redirectOptions(host, port))}};
    });
}

Action namesDatabaseAt(const std::string& host, std::uint16_t port) {
    Options options = redirectOptions(host, port);
    options.push_back(Option::boolean(redirection::isHere, false));
    return answers(Reply{{ReplyPart::options(PartKind::DbConnectInfo, options)}});
}

Action asksForReattach(Reattach type) {
    return changing([type](Answer& answer) {
        if (type == Reattach::DuringRequest) {
            answer.awaitsReattach = true;
        } else {
            askForReattach(answer.reply, type);
        }
    });
}

Action refusesReattach() {
    return planning([](Plan& plan) { plan.refusesReattach = true; });
}

Action startsDistribution() {
    return planning([](Plan& plan) { plan.startsDistribution = true; });
}

Action addsPart(ReplyPart part) {
    return changing([part = std::move(part)](Answer& answer) {
        ReplyPart* const own = answer.reply.find(part.kind);
        if (own != nullptr && part.kind == PartKind::TransactionFlags) {
            *own = part;
        } else if (own != nullptr && part.kind == PartKind::StatementContext) {
            own->data.insert(0, part.data);
            own->arguments += part.arguments;
        } else {
            answer.reply.parts.push_back(part);
        }
    });
}

Action replacesPart(ReplyPart part) {
    return changing([part = std::move(part)](Answer& answer) { answer.reply.part(part.kind) = part; });
}

Action warnsWith(ErrorEntry entry) {
    entry.level = ErrorLevel::Warning;
    return changing([part = ReplyPart::errors({entry})](Answer& answer) {
        answer.reply.kind = SegmentKind::Error;
        if (ReplyPart* const own = answer.reply.find(PartKind::Error)) {
            own->data += part.data;
            ++own->arguments;
        } else {
            answer.reply.parts.push_back(part);
        }
    });
}

Action withFunctionCode(FunctionCode code) {
    return changing([code](Answer& answer) { answer.reply.functionCode = code; });
}

Action omitsPart(PartKind kind) {
    return changing([kind](Answer& answer) {
        std::erase_if(answer.reply.parts, [kind](const ReplyPart& part) { return part.kind == kind; });
    });
}

Action addsConnectOption(Option option) {
    return changing([option = std::move(option)](Answer& answer) {
        ReplyPart& part = answer.reply.part(PartKind::ConnectOptions);
        Findings unwanted(false);
        Options options = decodeOptions(part.data, 0, unwanted);
        setOption(options, option);
        part = ReplyPart::options(PartKind::ConnectOptions, options);
    });
}

Action enlarges(std::size_t size) {
    return addsPart({PartKind::ResultSet, 1, Bytes(size, '\0')});
}

Action withSessionId(std::int64_t sessionId) {
    return withField<std::int64_t>(at::sessionId, sessionId);
}

Action withPacketCount(std::int32_t packetCount) {
    return withField<std::int32_t>(at::packetCount, packetCount);
}

Action namesMethod(std::string method) {
    return editsLogonMessage([method = std::move(method)](Bytes& name, Bytes&) { name = method; });
}

Action withLogonData(Bytes data) {
    return editsLogonMessage([data = std::move(data)](Bytes&, Bytes& sent) { sent = data; });
}

Action editsLogonData(std::function<void(Parameters&)> edit) {
    return editsLogonMessage([edit = std::move(edit)](Bytes&, Bytes& data) {
        Parameters parameters = decodeParameters(data).value_or(Parameters());
        edit(parameters);
        data = encodeParameters(parameters);
    });
}

Action withSaltSize(std::size_t size) {
    return editsLogonData([size](Parameters& data) { data.at(kSalt).resize(size); });
}

Action withIterationCount(std::uint32_t count) {
    return editsLogonData([count](Parameters& data) { data.at(kIterationCount) = bigEndian(count); });
}

Action withIterationCountSize(std::size_t size) {
    return editsLogonData([size](Parameters& data) { data.at(kIterationCount).resize(size); });
}

Action falsifiesServerProof() {
    return editsLogonData([](Parameters& data) { data.at(kServerProof).at(0) ^= 1; });
}

Action editsBytes(std::function<void(Bytes&)> edit) {
    return changing([edit = std::move(edit)](Answer& answer) { answer.edits.push_back(edit); });
}

Action compresses() {
    return editsBytes([](Bytes& packet) {
        if (const Bytes block = compressBody(packet); at::firstPart + block.size() < packet.size()) {
            packet = withCompressedBody(packet, block);
        }
    });
}

Action compressesAndCutsOff() {
    return editsBytes([](Bytes& packet) {
        Bytes block = compressBody(packet);
        block.pop_back();
        packet = withCompressedBody(packet, block);
    });
}

Action compressesWithFalseLength(std::int32_t surplus) {
    return editsBytes([surplus](Bytes& packet) {
        packet = withCompressedBody(packet, compressBody(packet));
        store<std::uint32_t>(packet, at::uncompressedLength,
                             load<std::uint32_t>(packet, at::uncompressedLength) + surplus);
    });
}

Action compressesWithoutGain() {
    return editsBytes([](Bytes& packet) {
        packet = withCompressedBody(packet, literalBlock(ByteView(packet).substr(at::firstPart)));
    });
}

Action sendsHeartbeats(int count, std::chrono::milliseconds pause) {
    return changing([=](Answer& answer) {
        answer.heartbeats = count;
        answer.pause = pause;
    });
}

Action sendsInPieces(std::size_t size) {
    return changing([size](Answer& answer) { answer.pieceSize = size; });
}

Action splitsAt(std::size_t offset) {
    return changing([offset](Answer& answer) { answer.firstPieceSize = offset; });
}

Action fallsSilentAfter(std::size_t size) {
    return endsAfter(size, Afterwards::FallSilent);
}

Action closesAfter(std::size_t size) {
    return endsAfter(size, Afterwards::Close);
}

Action takesLeave() {
    return endsAfter(kWholeAnswer, Afterwards::TakeLeave);
}

Action resetsAfter(std::size_t size) {
    return endsAfter(size, Afterwards::Reset);
}

}  // namespace testserver
