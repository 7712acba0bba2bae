#include "Authentication/Client/Manager/Manager.hpp"

#include <algorithm>

#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/raise.hpp"

namespace Authentication::Client {
namespace {

constexpr const char* ALREADY_INITIALIZED = "The manager has already been initialized";
constexpr const char* INITIALIZE_BEFORE_SETTING = "Please initialize the manager before setting this value";
constexpr const char* INITIALIZE_BEFORE_GETTING = "Please initialize the manager before getting this value";

void require(bool rightUse, const char* text, zemtc::call_site site = zemtc::call_site()) {
    if (!rightUse) {
        zemtc::tThrow(zemtc::logic_error(site.file, site.line, Manager::ERROR_WRONG_USE, text));
    }
}

AuthenticationPolicy automaticPolicy(bool logonNameGiven, bool verifierGiven) {
    if (logonNameGiven && verifierGiven) {
        return AuthenticationPolicy::Automatic;
    }
    return logonNameGiven || verifierGiven ? AuthenticationPolicy::External : AuthenticationPolicy::NoCredentials;
}

Crypto::Provider::Provider* findProvider(const Configuration* configuration) {
    using Crypto::Provider::Type;
    const Type configured = configuration != nullptr ? configuration->getCryptoProviderType() : Type::None;
    return Crypto::Provider::Provider::getInstance(
        configured != Type::None ? configured : Crypto::Configuration::findProviderType());
}

}  // namespace

zemtc::shared_ptr<Manager::Initiator> Manager::createInitiator(zemtc::allocator& allocator) {
    return zemtc::make_shared<Initiator>(allocator, allocator);
}

Manager::Initiator* Manager::createInitiatorRaw(zemtc::allocator& allocator) {
    return zemtc::make_auto<Initiator>(allocator, allocator).release();
}

void Manager::setLogonName(const void* name, std::size_t length) {
    if (name == nullptr || length == 0) {
        zemtc::raise<zemtc::invalid_argument>("Logon name empty");
    }
    m_logonName.assign(static_cast<const char*>(name), length);
}

void Manager::setLogonName(const char* name) {
    setLogonName(name, zemtc::char_traits<char>::length(name));
}

const Manager::Methods& Manager::getMethods() const {
    require(m_state != State::New, INITIALIZE_BEFORE_GETTING);
    return m_methods;
}

bool Manager::hasMethod(MethodType type) const noexcept {
    return std::any_of(m_methods.begin(), m_methods.end(),
                       [type](const zemtc::shared_ptr<Method>& method) { return method->getType() == type; });
}

// ---- Preparing the methods

zemtc::shared_ptr<Method> Manager::Initiator::createMethod(MethodType type) const {
    return Method::createInitiator(type, m_logonName.empty() ? nullptr : m_logonName.data(), m_logonName.size(),
                                   m_allocator);
}

bool Manager::Initiator::initialize(bool verifierGiven, const Configuration* configuration) {
    require(m_state == State::New, ALREADY_INITIALIZED);
    if (m_policy == AuthenticationPolicy::SessionCookie && m_logonName.empty()) {
        return false;
    }
    if (m_policy == AuthenticationPolicy::Automatic) {
        m_policy = automaticPolicy(!m_logonName.empty(), verifierGiven);
    }

    Methods methods(m_allocator);
    Crypto::Provider::Provider* provider = nullptr;
    for (Method::Iter types(m_allocator, m_policy); types.getNext();) {
        const MethodType type = types.getType();
        if (configuration != nullptr && !configuration->isAuthenticationMethodActive(type)) {
            DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug)
                << "Method type " << MethodType_tostring(type) << " ignored, because method type is inactive";
            continue;
        }
        const zemtc::shared_ptr<Method> method = createMethod(type);
        if (!method) {
            continue;
        }
        if (method->needsCryptoProvider()) {
            if (provider == nullptr) {
                provider = findProvider(configuration);
            }
            method->setProvider(provider);
        }
        methods.push_back(method);
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Prepare authentication: added method " << method->getName();
    }
    if (methods.empty()) {
        return false;
    }
    m_methods.swap(methods);
    m_state = State::Initialized;
    return true;
}

void Manager::Initiator::initializeWithMethod(MethodType type) {
    initializeWithMethod(createMethod(type));
}

void Manager::Initiator::initializeWithMethod(const zemtc::shared_ptr<Method>& method) {
    require(m_state == State::New, ALREADY_INITIALIZED);
    require(method != nullptr, "Authentication method type not supported");
    m_methods.push_back(method);
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Prepare authentication: added single method " << method->getName();
    m_state = State::Initialized;
}

void Manager::Initiator::setKeyStore(const char* store, std::size_t storeLength, const char* password,
                                     std::size_t passwordLength) {
    require(m_state != State::New, INITIALIZE_BEFORE_SETTING);
    for (const auto& method : m_methods) {
        method->setKeyStore(store, storeLength, password, passwordLength);
    }
}

bool Manager::Initiator::setPlainVerifier(const char* verifier) {
    require(m_state != State::New, INITIALIZE_BEFORE_SETTING);
    const std::size_t length = zemtc::char_traits<char>::length(verifier);
    return std::all_of(m_methods.begin(), m_methods.end(), [&](const zemtc::shared_ptr<Method>& method) {
        return method->setPlainVerifier(verifier, length);
    });
}

bool Manager::Initiator::setPlainVerifier(const void* verifier, std::size_t length) {
    require(m_state != State::New, INITIALIZE_BEFORE_SETTING);
    return std::all_of(m_methods.begin(), m_methods.end(), [&](const zemtc::shared_ptr<Method>& method) {
        return (m_logonName.empty() || method->setLogonName(m_logonName.c_str())) &&
               method->setPlainVerifier(verifier, length);
    });
}

// ---- The exchange

bool Manager::Initiator::evaluate(const void* input, std::size_t inputLength, const void*& output,
                                  std::size_t& outputLength, EvalStatus& status) {
    switch (m_state) {
    case State::New: return false;
    case State::Initialized: return sendInitialRequest(output, outputLength, status);
    case State::FirstMessageSent: return evaluateFollowUpRequest(input, inputLength, output, outputLength, status);
    }
    status = EvalStatus::Error;
    return false;
}

bool Manager::Initiator::sendInitialRequest(const void*& output, std::size_t& outputLength, EvalStatus& status) {
    CodecParameterCollection request(m_allocator);
    request.addParameter(m_logonName);
    m_offeredMethods.clear();
    for (const auto& method : m_methods) {
        if (addOffer(*method, request, status)) {
            m_offeredMethods.push_back(method);
        }
    }
    if (m_offeredMethods.empty()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "Could not add a token for any method";
        status = EvalStatus::Error;
        return false;
    }
    if (!encodeRequest(request, output, outputLength, status)) {
        return false;
    }
    m_state = State::FirstMessageSent;
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Follow up request needed";
    return true;
}

/// False when the method has nothing to offer, which is no failure of the logon as long as another has.
bool Manager::Initiator::addOffer(Method& method, CodecParameterCollection& request, EvalStatus& status) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Checking ticket with type " << method.getName();
    if (!method.verifyTicketPrefix()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Invalid ticket prefix for method " << method.getName();
        return false;
    }

    Crypto::ReferenceBuffer methodOutput;
    EvalStatus methodStatus = EvalStatus::Initial;
    if (!method.evaluate(CodecParameters(m_allocator), methodOutput, methodStatus)) {
        const zemtc::string text = collectError(method);
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << "evaluate() returned with error: " << text;
        return false;
    }

    CodecParameters offer(m_allocator);
    if (!CodecParameter::readParameters(methodOutput.get(), methodOutput.size_used(), offer)) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "Could not read output parameters of method: " << method.getName();
        return false;
    }
    request.addParameters(offer);
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "evaluate() was successful for method: " << method.getName();
    if (methodStatus != EvalStatus::Initial && methodStatus != EvalStatus::Error) {
        status = methodStatus;
    }
    return true;
}

bool Manager::Initiator::evaluateFollowUpRequest(const void* input, std::size_t inputLength, const void*& output,
                                                 std::size_t& outputLength, EvalStatus& status) {
    CodecParameters reply(m_allocator);
    if (!CodecParameter::readParameters(input, inputLength, reply)) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Could not parse input parameters";
        return fail(status, "Could not parse input parameters");
    }
    const zemtc::shared_ptr<Method> method = findApplicableMethod(reply);
    if (!method) {
        return false;
    }

    Crypto::ReferenceBuffer methodOutput;
    if (!method->evaluate(reply, methodOutput, status)) {
        const zemtc::string text = collectError(*method);
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "evaluate() returned with error: " << text;
        return false;
    }
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "evaluate was successful for method: " << method->getName();

    if ((status == EvalStatus::Final || status == EvalStatus::Complete) && m_logonName.empty()) {
        m_logonName = method->getLogonName();
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "got logon name from server: " << m_logonName;
    }
    if ((status == EvalStatus::Continue || status == EvalStatus::Final) &&
        !sendFollowUpRequest(methodOutput, output, outputLength, status)) {
        return false;
    }
    m_selectedMethod = method;
    return true;
}

zemtc::shared_ptr<Method> Manager::Initiator::findApplicableMethod(const CodecParameters& reply) const {
    for (const auto& method : m_offeredMethods) {
        if (method->isApplicableToken(reply)) {
            DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Method is applicable: " << method->getName();
            return method;
        }
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Method is not applicable: " << method->getName();
    }
    return nullptr;
}

bool Manager::Initiator::sendFollowUpRequest(const Crypto::Buffer& methodOutput, const void*& output,
                                             std::size_t& outputLength, EvalStatus& status) {
    if (methodOutput.get() == nullptr || methodOutput.empty()) {
        return true;  // the earlier message is sent again
    }
    CodecParameters parameters(m_allocator);
    if (!CodecParameter::readParameters(methodOutput.get(), methodOutput.size_used(), parameters)) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "Could not parse output parameters";
        return fail(status, "Could not parse output parameters");
    }
    CodecParameterCollection request(m_allocator);
    request.addParameter(m_logonName);
    request.addParameters(parameters);
    return encodeRequest(request, output, outputLength, status);
}

bool Manager::Initiator::encodeRequest(const CodecParameterCollection& request, const void*& output,
                                       std::size_t& outputLength, EvalStatus& status) {
    constexpr const char* FAILURE_TEXT = "Error writing outputParameters";
    if (!request.tryAssignTo(m_output, FAILURE_TEXT)) {
        return fail(status, FAILURE_TEXT);
    }
    output = m_output.get();
    outputLength = m_output.size_used();
    return true;
}

// ---- Errors

/// Keeps the method's error text, if it has one, and returns it.
zemtc::string Manager::Initiator::collectError(const Method& method) {
    zemtc::string text(m_allocator);
    method.getError(text);
    if (!text.empty()) {
        m_errorTexts.push_back(text);
    }
    return text;
}

bool Manager::Initiator::fail(EvalStatus& status, const char* text) {
    m_errorTexts.push_back(zemtc::string(text, m_allocator));
    status = EvalStatus::Error;
    return false;
}

void Manager::Initiator::getError(zemtc::string& text) const {
    text.clear();
    for (const zemtc::string& errorText : m_errorTexts) {
        if (!text.empty()) {
            text.push_back('\n');
        }
        text.append(errorText);
    }
}

}  // namespace Authentication::Client
