// The client's side of the logon. It offers all fitting methods at once, lets the server choose one and drives that to
// the end. It knows no packets: input and output are the payloads of the AUTHENTICATION parts.
//
//     Manager::Initiator logon(allocator);
//     logon.setLogonName(user, userLength);
//     logon.initialize(true, &configuration);
//     logon.setPlainVerifier(password, passwordLength);
//     logon.evaluate(nullptr, 0, output, outputLength, status);          // Continue: send AUTHENTICATE
//     logon.evaluate(reply, replyLength, output, outputLength, status);  // Continue: the same again; Final: CONNECT
//     logon.evaluate(reply, replyLength, output, outputLength, status);  // Complete
//
// Any reply may move on to another method that was offered. So a server has proved that it knows the password only if
// the last `evaluate` succeeded, `isAuthenticated()` holds and `getActualAuthMethodType()` is still `PBKDF2`.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Authentication/Client/Configuration/Configuration.hpp"
#include "Authentication/Client/Manager/EvalStatus.hpp"
#include "Authentication/Client/Manager/Method.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Authentication::Client {

/// The logon name and the methods of one logon; the next logon takes a new object. Used by one thread at a time. A call
/// that comes before or after its time raises `zemtc::logic_error` with the number `ERROR_WRONG_USE`.
class Manager : zemtc::non_copyable {
public:
    class Initiator;
    using Methods = zemtc::vector<zemtc::shared_ptr<Method>>;

    static constexpr int ERROR_WRONG_USE = 2120042;

    static zemtc::shared_ptr<Initiator> createInitiator(zemtc::allocator& allocator);
    /// The caller destroys the object with `zemtc::destroy`.
    static Initiator* createInitiatorRaw(zemtc::allocator& allocator);

    virtual ~Manager() = default;

    /// Prepares the methods that policy, credentials and configuration (null: all) allow. False when there is none; it
    /// may then be called again.
    virtual bool initialize(bool verifierGiven, const Configuration* configuration) = 0;
    /// Prepares just this method, whatever the policy.
    virtual void initializeWithMethod(MethodType type) = 0;

    /// Comes before `initialize`. The first two raise `zemtc::invalid_argument` for a null or empty name.
    void setLogonName(const void* name, std::size_t length);
    void setLogonName(const char* name);
    void setLogonName(const zemtc::string& name) { m_logonName = name; }
    /// The name that was set, else the one that the selected method has learned from the server.
    const zemtc::string& getLogonName() const noexcept { return m_logonName; }

    /// The prepared methods, in order. Comes after `initialize`.
    const Methods& getMethods() const;
    bool hasMethod(MethodType type) const noexcept;

    // Of the selected method: the last that has accepted a reply. False, `None` and "" before there is one.
    bool isAuthenticated() const { return m_selectedMethod && m_selectedMethod->isAuthenticated(); }
    MethodType getActualAuthMethodType() const noexcept {
        return m_selectedMethod ? m_selectedMethod->getType() : MethodType::None;
    }
    const char* getActualAuthMethodName() const noexcept { return m_selectedMethod ? m_selectedMethod->getName() : ""; }

protected:
    enum class State : std::int32_t { New = 0, Initialized = 1, FirstMessageSent = 3 };

    explicit Manager(zemtc::allocator& allocator)
        : m_methods(allocator), m_allocator(allocator), m_logonName(allocator) {}

    State m_state = State::New;
    Methods m_methods;
    Crypto::DynamicBuffer m_output;  ///< The latest message.
    zemtc::allocator& m_allocator;
    zemtc::string m_logonName;
    zemtc::shared_ptr<Method> m_selectedMethod;
};

class Manager::Initiator : public Manager {
public:
    explicit Initiator(zemtc::allocator& allocator)
        : Manager(allocator), m_errorTexts(allocator), m_offeredMethods(allocator) {}

    bool initialize(bool verifierGiven, const Configuration* configuration) override;
    void initializeWithMethod(MethodType type) override;
    /// The same for a method that the caller has made.
    void initializeWithMethod(const zemtc::shared_ptr<Method>& method);

    // These three come after `initialize` and hand their arguments to all methods, which copy them.

    virtual void setKeyStore(const char* store, std::size_t storeLength, const char* password,
                             std::size_t passwordLength);
    /// False as soon as a method refuses the verifier.
    virtual bool setPlainVerifier(const char* verifier);
    /// Hands on the logon name as well, and is false also when a method refuses that.
    virtual bool setPlainVerifier(const void* verifier, std::size_t length);

    /// One step. The first ignores the input and makes the offer; each further one takes a reply of the server.
    ///
    /// A step that makes a message points `output` at it, valid until the next message or the end of this object; any
    /// other step leaves `output` as it was. False before `initialize`, and for a reply that names no offered method,
    /// in both cases with `status` unchanged; else after a failure, which `getError` tells. Besides `zemtc::bad_alloc`,
    /// errors of the crypto code may pass.
    bool evaluate(const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength,
                  EvalStatus& status);

    /// Replaces `text` by all error texts so far, a line each.
    void getError(zemtc::string& text) const;

    /// The cookie that the selected method has got from the server, or null.
    const char* getSessionCookieStr() const {
        return m_selectedMethod ? m_selectedMethod->getSessionCookieStr() : nullptr;
    }

    /// The caller may set it before `initialize`, which replaces `Automatic` unless there are a name and a verifier.
    AuthenticationPolicy m_policy = AuthenticationPolicy::Automatic;

private:
    zemtc::shared_ptr<Method> createMethod(MethodType type) const;

    bool sendInitialRequest(const void*& output, std::size_t& outputLength, EvalStatus& status);
    bool addOffer(Method& method, CodecParameterCollection& request, EvalStatus& status);

    bool evaluateFollowUpRequest(const void* input, std::size_t inputLength, const void*& output,
                                 std::size_t& outputLength, EvalStatus& status);
    zemtc::shared_ptr<Method> findApplicableMethod(const CodecParameters& reply) const;
    bool sendFollowUpRequest(const Crypto::Buffer& methodOutput, const void*& output, std::size_t& outputLength,
                             EvalStatus& status);

    bool encodeRequest(const CodecParameterCollection& request, const void*& output, std::size_t& outputLength,
                       EvalStatus& status);
    zemtc::string collectError(const Method& method);
    bool fail(EvalStatus& status, const char* text);

    zemtc::vector<zemtc::string> m_errorTexts;
    /// Those of the first message. Only they get a reply: one that was left out might send the password as a token.
    Methods m_offeredMethods;
};

}  // namespace Authentication::Client
