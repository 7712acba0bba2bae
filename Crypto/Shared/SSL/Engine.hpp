#pragma once

#include <string_view>

#include "Crypto/Shared/SSL/Types.hpp"
#include "Crypto/Shared/X509/Certificate.hpp"

namespace Crypto {
class Configuration;
}

namespace Crypto::SSL {

class Context;
class Engine;
using ContextHndl = zemtc::smartptr_handle<Context>;
using EngineHndl = zemtc::smartptr_handle<Engine>;

/// One side of one TLS connection, on memory alone: it takes the peer's bytes and hands back those to send. One thread
/// at a time drives it. An `output` lies in the engine and is valid until the next call; a length of 0 is nothing.
class Engine : public zemtc::allocated_refcounted {
public:
    enum class Type : std::int32_t { Initiator = 0, Acceptor = 1 };

    /// The result of a step, and the status of the handshake.
    enum class Result : std::int32_t {
        Ok = 0,
        Initializing = 1,  ///< No step has been made.
        Closed = 2,        ///< The peer has ended the connection.
        BufferOverflow = 3,
        BufferUnderflow = 4,
        NotHandshaking = 5,
        Finished = 6,
        NeedUnwrap = 7,  ///< Wants the peer's next record.
        NeedWrap = 8,    ///< Has bytes to send, if any, and then wants the peer's answer.
    };

    using Names = zemtc::vector<zemtc::string>;

    /// The steps for bytes to the peer and from the peer. Both drive the handshake until the connection is established.
    /// A step that fails ends the engine for good: every later one throws `ErrorSSLHandshakeGeneric`.
    Result wrap(const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength);
    Result unwrap(const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength);

    bool hasFailed() const noexcept { return m_failed; }
    /// Whether records carry application data.
    bool isEstablished() const;

    virtual Result getHandshakeStatus() const = 0;
    /// Returns the most plaintext that one `wrap` takes.
    virtual std::size_t getPacketBufferSize() const = 0;
    virtual ContextHndl getContext() const = 0;
    virtual Configuration& getConfiguration() const = 0;
    virtual Type getType() const = 0;
    /// Null when the peer has shown none.
    virtual X509::CertificateHndl getPeerCertificate() const = 0;

    // These return false, and leave their argument alone, when they don't know.
    virtual bool getCipherSuite(zemtc::string& name) const = 0;
    virtual bool getKeyExchangeAlgorithm(zemtc::string& name) const = 0;
    virtual bool getSignatureAlgorithm(zemtc::string& name) const = 0;
    virtual bool getSNIMatch(zemtc::string& name) const = 0;
    virtual bool getProtocolVersion(ProtocolVersion& version) const = 0;
    virtual bool getApplicationProtocol(zemtc::string& name) const = 0;
    /// Filled when the handshake is complete.
    virtual const EncryptionInfo& getEncryptionInfo() const { return m_encryptionInfo; }

    /// Describes the provider's pending errors.
    virtual void getErrorDescription(zemtc::string& description) const = 0;
    virtual void cleanErrorStack() = 0;

    /// Hands back the closing bytes. Leaves its arguments alone when there are none, as after a failure.
    virtual void shutdown(const void*& output, std::size_t& outputLength) = 0;

    // ---- Host names. Case is ignored, and a name with a zero byte matches nothing.

    /// Accepts `host` when it is "*" or matches a DNS name or the common name of `certificate`. Otherwise `option` and
    /// `ignoredHosts` decide between a trace line and `ErrorSSLCertificateValidation`. An empty host always throws.
    ///
    /// With `hasNameConstraints` in the chain, the common name counts only where libraries hold it against the
    /// constraints: when there are no DNS names, and it is a domain name with a dot and without a wildcard.
    static void validateHostname(std::string_view host, const X509::CertificateHndl& certificate,
                                 HostnameValidationOption option, const Names& ignoredHosts,
                                 zemtc::allocator& allocator, bool hasNameConstraints = false);

    static bool hostnameMatchesDNSName(std::string_view host, std::string_view name);
    static bool hostnameMatchesAnyDNSName(std::string_view host, const Names& names);
    /// The "*" stands for any part of the host's first label, the empty one too.
    static bool hostnameMatchesWildcard(std::string_view host, std::string_view pattern) noexcept;
    /// Whether `name` has exactly one "*", right in front of its first dot.
    static bool checkForValidWildcard(std::string_view name) noexcept;

protected:
    explicit Engine(zemtc::allocator& allocator) : allocated_refcounted(allocator), m_encryptionInfo(allocator) {}

    /// One step of the handshake. Any result but `Finished`, `NeedWrap` and `NeedUnwrap` is a failure.
    virtual Result evaluate(const void* input, std::size_t inputLength, const void*& output,
                            std::size_t& outputLength) = 0;
    virtual Result encrypt(const void* input, std::size_t inputLength, const void*& output,
                           std::size_t& outputLength) = 0;
    virtual Result decrypt(const void* input, std::size_t inputLength, const void*& output,
                           std::size_t& outputLength) = 0;

    EncryptionInfo m_encryptionInfo;

private:
    using Step = Result (Engine::*)(const void*, std::size_t, const void*&, std::size_t&);

    Result run(Step step, const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength);

    bool m_failed = false;
};

/// Whether a handshake goes on, or is complete, after a step with this result.
constexpr bool isHandshakeProgress(Engine::Result result) noexcept {
    using Result = Engine::Result;
    return result == Result::Finished || result == Result::NeedUnwrap || result == Result::NeedWrap;
}

/// Writes nothing for a value that has no name.
zemtc::ostream& operator<<(zemtc::ostream& stream, Engine::Result result);

}  // namespace Crypto::SSL
