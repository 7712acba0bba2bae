#include "Crypto/Shared/SSL/Engine.hpp"

#include <algorithm>

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/raise.hpp"

namespace Crypto::SSL {
namespace {

using std::string_view;
using zemtc::ascii::equalIgnoringCase;

[[noreturn]] void refuseCertificate(const char* reason) {
    zemtc::raise(Crypto__ErrorSSLCertificateValidation(), zemtc::msgarg_text("ErrorText", reason));
}

/// Whether a common name has the one form that OpenSSL holds against name constraints: two labels or more, of letters,
/// digits, "_" and inner "-". It lets all others pass unchecked, "*.example.com" too.
bool isPlainDomainName(string_view name) noexcept {
    const auto isAllowed = [](char c) { return zemtc::ascii::isLetterOrDigit(c) || c == '_' || c == '-'; };
    for (std::size_t start = 0; start <= name.size();) {
        const string_view label = name.substr(start, name.find('.', start) - start);
        if (label.empty() || label.front() == '-' || label.back() == '-' || !std::ranges::all_of(label, isAllowed)) {
            return false;
        }
        start += label.size() + 1;
    }
    return name.find('.') != string_view::npos;
}

/// A zero byte is written out, since it would end the message.
void appendQuoted(zemtc::string& message, string_view name) {
    message += '\'';
    for (const char& character : name) {
        message += character != '\0' ? string_view(&character, 1) : string_view("\\0");
    }
    message += '\'';
}

zemtc::string describeMismatch(string_view host, const Engine::Names& dnsNames, string_view commonName,
                               zemtc::allocator& allocator) {
    zemtc::string message("Hostname ", allocator);
    appendQuoted(message, host);
    message += dnsNames.empty() ? " does not match name in certificate: " : " does not match names in certificate: ";
    for (const zemtc::string& name : dnsNames) {
        appendQuoted(message, name);
        message += ", ";
    }
    appendQuoted(message, commonName);
    return message;
}

void handleMismatch(string_view host, const zemtc::string& message, HostnameValidationOption option,
                    const Engine::Names& ignoredHosts) {
    constexpr const char* IGNORED = "EXIT Engine::validateHostname => ignored: ";
    if (!ignoredHosts.empty()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "validateHostname: check ignore list";
        if (Engine::hostnameMatchesAnyDNSName(host, ignoredHosts)) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << IGNORED << message << " (hostname in ignore list)";
            return;
        }
    }
    if (option == HostnameValidationOption::TraceWarning) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << IGNORED << message;
    } else if (option == HostnameValidationOption::TraceError) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << IGNORED << message;
    } else if (option == HostnameValidationOption::ThrowError) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "EXIT Engine::validateHostname => failed: " << message;
        refuseCertificate(message.c_str());
    }
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, Engine::Result result) {
    constexpr const char* NAMES[] = {
        "Ok",       "Initializing", "Closed",  "BufferOverflow", "BufferUnderflow", "NotHandshaking",
        "Finished", "NeedUnwrap",   "NeedWrap"};
    const auto index = static_cast<std::size_t>(result);
    return index < std::size(NAMES) ? stream << NAMES[index] : stream;
}

bool Engine::isEstablished() const {
    const Result status = getHandshakeStatus();
    return !m_failed && (status == Result::NotHandshaking || status == Result::Finished);
}

Engine::Result Engine::wrap(const void* input, std::size_t inputLength, const void*& output,
                            std::size_t& outputLength) {
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "ENTER Engine::wrap: handshake status=" << getHandshakeStatus();
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << "ENTER Engine::wrap: calling " << (isEstablished() ? "encrypt" : "evaluate");
    return run(&Engine::encrypt, input, inputLength, output, outputLength);
}

Engine::Result Engine::unwrap(const void* input, std::size_t inputLength, const void*& output,
                              std::size_t& outputLength) {
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "ENTER Engine::unwrap: handshake status=" << getHandshakeStatus();
    return run(&Engine::decrypt, input, inputLength, output, outputLength);
}

/// The status alone can't tell of a failure: it is `Finished` before the peer's name is judged, and `NotHandshaking`
/// after a step that failed.
Engine::Result Engine::run(Step step, const void* input, std::size_t inputLength, const void*& output,
                           std::size_t& outputLength) {
    if (m_failed) {
        zemtc::raise(Crypto__ErrorSSLHandshakeGeneric());
    }
    const bool established = isEstablished();
    m_failed = true;  // stays when the step throws
    const Result result = (this->*(established ? step : &Engine::evaluate))(input, inputLength, output, outputLength);
    m_failed = !established && !isHandshakeProgress(result);
    return result;
}

bool Engine::checkForValidWildcard(string_view name) noexcept {
    const std::size_t star = name.find('*');
    return star != string_view::npos && star == name.rfind('*') && name.find('.') == star + 1;
}

bool Engine::hostnameMatchesWildcard(string_view host, string_view pattern) noexcept {
    const std::size_t hostDot = host.find('.');
    const std::size_t patternDot = pattern.find('.');
    return hostDot != string_view::npos && patternDot != string_view::npos &&
           zemtc::ascii::startsWithIgnoringCase(host, pattern.substr(0, pattern.find('*'))) &&
           equalIgnoringCase(host.substr(hostDot), pattern.substr(patternDot));
}

bool Engine::hostnameMatchesDNSName(string_view host, string_view name) {
    const bool matches =
        name.find('\0') == string_view::npos &&
        (checkForValidWildcard(name) ? hostnameMatchesWildcard(host, name) : equalIgnoringCase(host, name));
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "hostnameMatchesDNSName('" << host << "', '" << name << "') => " << matches;
    return matches;
}

bool Engine::hostnameMatchesAnyDNSName(string_view host, const Names& names) {
    return std::any_of(names.begin(), names.end(),
                       [host](const zemtc::string& name) { return hostnameMatchesDNSName(host, name); });
}

void Engine::validateHostname(string_view host, const X509::CertificateHndl& certificate,
                              HostnameValidationOption option, const Names& ignoredHosts, zemtc::allocator& allocator,
                              bool hasNameConstraints) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "ENTER Engine::validateHostname('" << host << "', option=" << option
                                        << ", ignoreHosts=" << ignoredHosts.size() << ")";
    if (host.empty()) {
        refuseCertificate("No hostname provided");
    }
    if (option == HostnameValidationOption::Skip || host == "*") {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "EXIT Engine::validateHostname => skipped";
        return;
    }
    if (!certificate) {
        refuseCertificate("Could not access peer certificate");
    }

    Names dnsNames(allocator);
    certificate->getDNSNames(dnsNames);
    if (!hostnameMatchesAnyDNSName(host, dnsNames)) {
        const auto subject = certificate->getSubject();
        const zemtc::string commonName = subject ? subject->getCommonName(allocator) : zemtc::string(allocator);
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "validateHostname: common name in cert=" << commonName;
        const bool commonNameCounts = !hasNameConstraints || (dnsNames.empty() && isPlainDomainName(commonName));
        const bool commonNameMatches = hostnameMatchesDNSName(host, commonName);
        if (!commonNameCounts || !commonNameMatches) {
            zemtc::string message = describeMismatch(host, dnsNames, commonName, allocator);
            if (commonNameMatches) {
                message += " (a common name, which doesn't count here below an authority with name constraints)";
            }
            handleMismatch(host, message, option, ignoredHosts);
            return;
        }
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "EXIT Engine::validateHostname => ok";
}

}  // namespace Crypto::SSL
