// Logs on to a server with the native client and prints what the server says about the session.
//
//     export TALVO_TESTSERVER_PASSWORD=... TALVO_PASSWORD=...
//     build/testserver --port 30015 & sleep 1
//     build/logon 127.0.0.1:30015 DEMO
//
// With ZQB_CORVANE_TRACEFILE=logon.trc and ZQB_CORVANE_TRACEOPTS=PACKET it also writes a trace: see docs/tracing.md.

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/runtime/Factory.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "Interfaces/Corvane/impl/trace/Tracer.hpp"
#include "Interfaces/Corvane/impl/transport/AuthenticateData.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/ErrorPart.hpp"
#include "zemt/exception.hpp"
#include "zemt/iostream.hpp"

namespace {

using namespace Communication::Protocol;
using Corvane::Runtime;

constexpr char USAGE[] = R"(usage: logon HOST:PORT USER [METHODS]

  METHODS  those to offer, such as "pbkdf2" or "password,pbkdf2"; all unless given.
           Only with pbkdf2 must the server prove that it knows the password too.

The password is taken from the environment variable TALVO_PASSWORD.
With TALVO_TRUST_STORE, a PEM file of authorities, the connection is encrypted.
TALVO_OPTIONS holds options of the transport, such as "proxy_host=gate&proxy_port=1080&proxy_userId=me"
or "webSocketUrl=/sql", and TALVO_PROXY_PASSWORD the password for a proxy.
)";

constexpr std::uint32_t TIMEOUT_MILLISECONDS = 10'000;

enum ExitCode { LOGGED_ON = 0, FAILED = 1, WRONG_USE = 2 };

void complain(const char* kind, std::int32_t code, std::string_view text) {
    zemtc::ostream& errors = zemtc::getStandardError();
    errors << "logon: " << kind << ' ' << code << ": ";
    errors.write(text.data(), std::ssize(text)) << zemtc::endl;
}

ExitCode fail(std::int32_t code, std::string_view text) {
    complain("error", code, text);
    return FAILED;
}

/// Opens the connection and greets the server.
Runtime::CommunicationPtr connect(Runtime& runtime, const char* address) {
    zemtc::allocator& allocator = runtime.global_allocator();
    zemtc::string text("znvq:remote://", allocator);
    const char* const options = SystemClient::Environment::getenv("TALVO_OPTIONS");
    text.append(address).append("/").append(options != nullptr ? options : "");
    Corvane::ConnectionURI uri(text.c_str(), allocator);
    if (const char* const trustStore = SystemClient::Environment::getenv("TALVO_TRUST_STORE")) {
        uri.setArgument("ENCRYPT", "TRUE");
        uri.setArgument("sslKeyStore", "");  // no certificate of our own
        uri.setArgument("sslTrustStore", trustStore);
    }

    const char* const proxyPassword = SystemClient::Environment::getenv("TALVO_PROXY_PASSWORD");
    Runtime::CommunicationPtr communication(
        runtime.getFactory().createSocketCommunication(uri, runtime, allocator, nullptr, proxyPassword, {}), allocator);
    communication->open(TIMEOUT_MILLISECONDS, nullptr);
    return communication;
}

/// Prints what an exchange that ran to its end has brought.
ExitCode report(const Runtime::AuthenticateData& data) {
    const ReplySegment reply = data.replyPacket.GetFirstSegment();
    const ErrorPart errors(reply.FindPart(PartKindEnum::ERROR));
    bool isRefused = data.errorReply;
    for (const ErrorPart::Entry& error : errors) {
        const bool isWarning = error.level == ErrorLevelEnum::WARNING;
        complain(isWarning ? "warning" : "error", error.code, error.text);
        isRefused = isRefused || !isWarning;
    }
    if (isRefused || data.sessionID == 0) {
        zemtc::getStandardError() << "logon: no session" << zemtc::endl;
        return FAILED;
    }

    ConnectOptionsPart options(reply.FindPart(PartKindEnum::CONNECTOPTIONS));
    zemtc::getStandardOutput() << "method: " << Authentication::MethodType_tostring(data.methodType) << '\n'
                               << "session id: " << data.sessionID << '\n'
                               << "connect options:" << zemtc::endl
                               << options;
    return LOGGED_ON;
}

ExitCode logOn(const char* address, const char* userName, const char* passwordText, const char* methods) {
    Runtime& runtime = *GetClientRuntime(nullptr, 0);
    zemtc::allocator& allocator = runtime.global_allocator();

    const Corvane::EncodedString user(userName, Corvane_StringEncodingType::UTF8, allocator);
    const Corvane::EncodedString password(passwordText, Corvane_StringEncodingType::UTF8, allocator, /*secure=*/true);
    Authentication::Client::Configuration configuration(allocator);
    configuration.setAuthenticationMethods(methods);

    const Runtime::CommunicationPtr communication = connect(runtime, address);
    const auto packetSize = static_cast<std::uint32_t>(communication->getPacketSize());
    const zemtc::auto_ptr<char> buffer = zemtc::make_buffer(allocator, packetSize);
    RequestPacket packet(reinterpret_cast<RawPacket*>(buffer.get()));
    packet.reset(packetSize);

    Runtime::AuthenticateData data(allocator);
    data.communication = &communication;
    data.requestPacket = &packet;
    data.tracer = runtime.getTracer();
    data.userName = &user;
    data.password = &password;
    data.configuration = &configuration;
    data.timeout = TIMEOUT_MILLISECONDS;
    data.applicationName.assign("logon");
    data.suppressRedirectRequest = true;  // this server or none
    return runtime.authenticate(data) ? report(data) : fail(data.error.code, data.error.text);
}

}  // namespace

int main(int count, char** arguments) {
    const char* const password = SystemClient::Environment::getenv("TALVO_PASSWORD");
    if (count < 3 || count > 4 || password == nullptr) {
        (zemtc::getStandardError() << USAGE).flush();
        return WRONG_USE;
    }
    try {
        return logOn(arguments[1], arguments[2], password, count == 4 ? arguments[3] : nullptr);
    } catch (const zemtc::exception& error) {
        char text[1024] = "out of memory";
        if (const zemtc::exception_node* const message = error.begin()) {
            message->expand(text, sizeof text);
        }
        error.mark_processed();
        return fail(error.error_no(), text);
    }
}
