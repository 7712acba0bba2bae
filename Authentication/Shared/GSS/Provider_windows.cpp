#include "Authentication/Shared/GSS/ProviderSSPI_windows.hpp"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "Authentication/Shared/GSS/Manager.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "BasisClient/Diagnose/TraceEntryExit.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "zemt/raise.hpp"

/// Traces the entry and the exit of an operation, with `this` and the pairs of a name and a value that are given.
#define TRACE_OPERATION(...)                                                                         \
    DiagnoseClient::TraceEntryExit call(TRACE_AUTHENTICATION, DiagnoseClient::TraceLevel::Interface, \
                                        __PRETTY_FUNCTION__, __FILE__, __LINE__);                    \
    traceArguments(call, "this", static_cast<const void*>(this) __VA_OPT__(, ) __VA_ARGS__)

namespace Authentication::GSS {
namespace {

constexpr const char* PACKAGE = "Kerberos";

template <class Value, class... Rest>
void traceArguments(DiagnoseClient::TraceEntryExit& call, const char* name, const Value& value, const Rest&... rest) {
    if (call.isEntered()) {
        call.stream() << "Arg " << name << " = " << value << zemtc::endl;
    }
    if constexpr (sizeof...(rest) != 0) {
        traceArguments(call, rest...);
    }
}

void traceOutOfMemory(const zemtc::bad_alloc& error) {
    error.mark_processed();
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "Out of memory: " << error;
}

/// A status other than 0 becomes the minor code of a failure; 0 clears the error. Returns whether it is 0.
bool assign(Error& error, SECURITY_STATUS status) {
    char text[512] = "";
    if (status != SEC_E_OK) {
        DiagnoseClient::getSystemErrorMessage(status, text, sizeof text);
    }
    error.assign(nullptr, status != SEC_E_OK ? Error::FAILURE : 0, static_cast<std::uint32_t>(status), {}, text);
    return status == SEC_E_OK;
}

/// Traces why, and returns false.
bool refuse(Error& error, SECURITY_STATUS status, const char* reason) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << reason;
    return assign(error, status);
}

/// Returns whether the call worked. If not, its status is traced and assigned.
bool check(SECURITY_STATUS status, const char* function, Error& error) {
    if (status != SEC_E_OK) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << "Error in " << function << ": " << status;
        assign(error, status);
    }
    return status == SEC_E_OK;
}

/// Owns what SSPI has allocated.
template <class Object>
std::unique_ptr<Object, FREE_CONTEXT_BUFFER_FN> own(Object* object, const SecurityFunctionTableA& functions) {
    return {object, functions.FreeContextBuffer};
}

/// Returns the manager's entry points. Without any it assigns an error and returns null.
const SecurityFunctionTableA* requireFunctions(Error& error) {
    const SecurityFunctionTableA* const functions = ProviderSSPI::currentFunctions();
    if (functions == nullptr) {
        assign(error, SEC_E_INTERNAL_ERROR);
    }
    return functions;
}

/// Leaves `handle` alone when it fails, and clears the error when it doesn't.
bool acquireCredential(const char* principal, CredHandle& handle, Error& error) {
    const SecurityFunctionTableA* const functions = requireFunctions(error);
    CredHandle acquired{};
    TimeStamp expiry{};
    if (functions == nullptr ||
        !check(functions->AcquireCredentialsHandleA(const_cast<char*>(principal), const_cast<char*>(PACKAGE),
                                                    SECPKG_CRED_OUTBOUND, nullptr, nullptr, nullptr, nullptr, &acquired,
                                                    &expiry),
               "AcquireCredentialsHandle", error)) {
        return false;
    }
    handle = acquired;
    return assign(error, SEC_E_OK);
}

zemtc::string textOf(const zemtc::smart_ptr<Name>& name) {
    zemtc::string text(getAllocator());
    if (name) {
        name->toString(text);
    }
    return text;
}

[[noreturn]] void notImplemented(zemtc::call_site site = zemtc::call_site()) {
    zemtc::raise<zemtc::runtime_error>({"Not implemented for SSPI", site});
}

}  // namespace

// ---- The provider

zemtc::smart_ptr<Provider> Provider::createProvider(const Oid& mechanism, Error& error) {
    zemtc::smart_ptr<Provider> provider;
    try {
        provider = zemtc::make_smart<ProviderSSPI>(getAllocator(), mechanism, error);
        if (error.hasError()) {
            error.trace(DiagnoseClient::TraceLevel::Error, "Kerberos: Error during initialization of GSS", __FILE__,
                        __LINE__);
        }
    } catch (const zemtc::bad_alloc& failure) {
        traceOutOfMemory(failure);
    }
    if (!error.hasError() && (!provider || provider->getAssignedMechs().empty())) {
        error.assign(&mechanism, Error::FAILURE, 0);
    }
    return error.hasError() ? nullptr : provider;
}

ProviderSSPI::ProviderSSPI(const Oid& mechanism, Error& error) : m_mechanisms(getAllocator()) {
    TRACE_OPERATION();
    if (!loadLibrary()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << "Error loading library";
        return;
    }
    loadImplementedMechs(error);
    if (m_mechanisms.empty()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << "Error creating provider: No mechanism";
        releaseLibrary();
    } else if (!mechanism.containedIn(m_mechanisms)) {
        m_mechanisms.clear();
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << "Error creating provider: wrong mechanism " << mechanism;
        releaseLibrary();
    }
}

bool ProviderSSPI::loadLibrary() {
    TRACE_OPERATION();
    m_library.reset(::LoadLibraryExA("secur32.dll", nullptr, LOAD_LIBRARY_SEARCH_SYSTEM32));
    const FARPROC entry = m_library ? ::GetProcAddress(m_library.get(), "InitSecurityInterfaceA") : nullptr;
    const auto getTable = reinterpret_cast<INIT_SECURITY_INTERFACE_A>(reinterpret_cast<void (*)()>(entry));
    const SecurityFunctionTableA* const table = getTable != nullptr ? getTable() : nullptr;
    if (table != nullptr) {
        // What follows these entries is not in every version of the table.
        std::memcpy(&m_functions, table, offsetof(SecurityFunctionTableA, SetContextAttributesA));
    }
    return table != nullptr;
}

void ProviderSSPI::loadImplementedMechs(Error& error) {
    TRACE_OPERATION();
    ULONG count = 0;
    SecPkgInfoA* packages = nullptr;
    if (!check(m_functions.EnumerateSecurityPackagesA(&count, &packages), "EnumerateSecurityPackages", error)) {
        return;
    }
    const auto owner = own(packages, m_functions);
    if (std::ranges::any_of(std::span(packages, count),
                            [](const SecPkgInfoA& package) { return std::string_view(package.Name) == PACKAGE; })) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "mechanism: " << PACKAGE;
        m_mechanisms.push_back(Oid(KERBEROS_5, getAllocator()));
    }
}

void ProviderSSPI::releaseLibrary() noexcept {
    m_functions = {};
    m_library.reset();
}

SecurityFunctionTableA* ProviderSSPI::currentFunctions() {
    Provider* const provider = Manager::getInstance().getProvider().get();
    return provider != nullptr ? &static_cast<ProviderSSPI*>(provider)->m_functions : nullptr;
}

zemtc::smart_ptr<Name> ProviderSSPI::createNameFromServicePrincipalName(const zemtc::string& name, const Oid& nameType,
                                                                        const Oid& mechanism, Error& error) {
    TRACE_OPERATION("spn", name);
    return zemtc::make_smart<NameSSPI>(getAllocator(), name.c_str(), nameType, mechanism, error);
}

void ProviderSSPI::getNameAndTypeFromCanonicalHostname(const Mechanisms& mechanisms, Usage usage, Error& error,
                                                       zemtc::string& name, zemtc::shared_ptr<Oid>& nameType) {
    TRACE_OPERATION("usage", static_cast<int>(usage));
    constexpr std::uint32_t INDEFINITE = 0xFFFFFFFF;
    name.clear();
    const auto credential = Manager::getInstance().createCredential(nullptr, INDEFINITE, mechanisms, usage, error);
    const zemtc::smart_ptr<Name> user = credential ? credential->getName(error) : nullptr;
    if (!user) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "getNameAndTypeFromCanonicalHostname: " << (credential ? "Invalid name" : "Empty credential");
        return;
    }
    user->toString(name);
    nameType = user->getNameType();
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Created default name " << name << " with name type " << *nameType;
}

zemtc::smart_ptr<Credential> ProviderSSPI::createCredential(const zemtc::smart_ptr<Name>& name, std::uint32_t lifetime,
                                                            const Mechanisms& mechanisms, Usage usage, Error& error) {
    TRACE_OPERATION("lifetime", lifetime, "usage", static_cast<int>(usage));
    const zemtc::smart_ptr<Credential> credential =
        zemtc::make_smart<CredentialSSPI>(getAllocator(), name, lifetime, mechanisms, usage, error);
    return error.hasError() ? nullptr : credential;
}

zemtc::smart_ptr<Context> ProviderSSPI::createInitiatorContext(const zemtc::smart_ptr<Name>& targetName,
                                                               const Oid& mechanism, std::uint32_t /*flags*/,
                                                               Error& error) {
    TRACE_OPERATION();
    return zemtc::make_smart<ContextSSPI>(getAllocator(), targetName, mechanism, error);
}

zemtc::smart_ptr<Credential> ProviderSSPI::createDelegateCredentialForUser(const zemtc::smart_ptr<Name>&, Error&) {
    notImplemented();
}

zemtc::smart_ptr<Context> ProviderSSPI::createAcceptorContext(const zemtc::smart_ptr<Credential>&, Error&) {
    zemtc::raise<zemtc::runtime_error>("Cannot create acceptor context with SSPI");
}

void ProviderSSPI::getDisplayStatusMinor(std::uint32_t, zemtc::string&) {
    notImplemented();
}

void ProviderSSPI::getDisplayStatusMajor(std::uint32_t, zemtc::string&) {
    notImplemented();
}

zemtc::smart_ptr<Context> ProviderSSPI::getInitDelegationContext(Error&) {
    notImplemented();
}

// ---- Names

NameSSPI::NameSSPI(const char* text, const Oid& nameType, const Oid& mechanism, Error& error) {
    TRACE_OPERATION("name", text != nullptr ? text : "");
    if (text == nullptr || *text == '\0') {
        assign(error, SEC_E_TARGET_UNKNOWN);
    } else if (!mechanism.equals(KERBEROS_5)) {
        refuse(error, SEC_E_SECPKG_NOT_FOUND, "Error creating Name: wrong mechanism");
    } else if (!nameType.equals(KERBEROS_PRINCIPAL_NAME)) {
        refuse(error, SEC_E_TARGET_UNKNOWN, "Error creating Name: wrong name type");
    } else {
        m_name << text;
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "name length: " << m_name.size_used();
        assign(error, SEC_E_OK);
    }
}

bool NameSSPI::initializeFromCredential(CredHandle& credential, Error& error) {
    TRACE_OPERATION();
    const SecurityFunctionTableA* const functions = requireFunctions(error);
    SecPkgCredentials_NamesA names{};
    if (functions == nullptr ||
        !check(functions->QueryCredentialsAttributesA(&credential, SECPKG_CRED_ATTR_NAMES, &names),
               "QueryCredentialsAttributes", error)) {
        return false;
    }
    const auto user = own(names.sUserName, *functions);
    if (!user) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << "Error in QueryCredentialsAttributes: user name nullptr";
        error.assign(nullptr, Error::FAILURE, 0);
        return false;
    }
    try {
        m_name.assign(Crypto::ReferenceBuffer(user.get()));
        m_nameType.assign(Oid(KERBEROS_PRINCIPAL_NAME, getAllocator()).getBytes());
    } catch (const zemtc::bad_alloc& failure) {
        traceOutOfMemory(failure);
        return assign(error, SEC_E_INTERNAL_ERROR);
    }
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "name type OID length: " << m_nameType.size_used();
    return true;
}

// ---- Credentials

CredentialSSPI::CredentialSSPI(const zemtc::smart_ptr<Name>& name, std::uint32_t lifetime,
                               const Provider::Mechanisms& mechanisms, Usage usage, Error& error) {
    TRACE_OPERATION("lifetime", lifetime, "usage", static_cast<int>(usage));
    if (!Oid(KERBEROS_5, getAllocator()).containedIn(mechanisms)) {
        refuse(error, SEC_E_SECPKG_NOT_FOUND, "Error creating credential: invalid input");
        return;
    }
    const zemtc::string principal = textOf(name);
    if (name) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "target name: " << principal;
    }
    if (acquireCredential(name ? principal.c_str() : nullptr, m_handle, error)) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "acquired credentials";
    }
}

CredentialSSPI::~CredentialSSPI() {
    if (const SecurityFunctionTableA* const functions = isSet(m_handle) ? ProviderSSPI::currentFunctions() : nullptr) {
        functions->FreeCredentialsHandle(&m_handle);
    }
}

zemtc::smart_ptr<Name> CredentialSSPI::getName(Error& error) const {
    TRACE_OPERATION();
    if (ProviderSSPI::currentFunctions() == nullptr) {
        return nullptr;
    }
    const auto name = zemtc::make_smart<NameSSPI>(getAllocator());
    return name->initializeFromCredential(m_handle, error) ? name : nullptr;
}

// ---- Contexts

ContextSSPI::ContextSSPI(const zemtc::smart_ptr<Name>& targetName, const Oid& mechanism, Error& error)
    : Context(targetName, Oid(mechanism.getBytes(), getAllocator())) {
    TRACE_OPERATION();
    try {
        // The owner comes first, so that no handle is lost.
        const auto credential = zemtc::make_smart<CredentialSSPI>(getAllocator(), CredHandle{});
        if (acquireCredential(nullptr, credential->getHandle(), error)) {
            m_credential = credential;
        }
    } catch (const zemtc::bad_alloc& failure) {
        traceOutOfMemory(failure);
        assign(error, SEC_E_INTERNAL_ERROR);
    }
}

ContextSSPI::~ContextSSPI() {
    if (const SecurityFunctionTableA* const functions = isSet(m_handle) ? ProviderSSPI::currentFunctions() : nullptr) {
        functions->DeleteSecurityContext(&m_handle);
    }
}

bool ContextSSPI::initSecContext(const void* input, std::size_t inputLength, void*& output, std::size_t& outputLength,
                                 Error& error) {
    TRACE_OPERATION("InputLength", inputLength);
    const SecurityFunctionTableA* const functions = requireFunctions(error);
    if (functions == nullptr) {
        return false;
    }
    SecPkgInfoA* package = nullptr;
    if (!check(functions->QuerySecurityPackageInfoA(const_cast<char*>(PACKAGE), &package), "QuerySecurityPackageInfo",
               error)) {
        return assign(error, SEC_E_INTERNAL_ERROR);
    }
    const ULONG largestToken = own(package, *functions)->cbMaxToken;
    const zemtc::string target = textOf(m_targetName);
    if (target.empty()) {
        return refuse(error, SEC_E_TARGET_UNKNOWN, "Error initiating security context: name empty");
    }
    if (!m_credential || inputLength > MAXDWORD) {
        return assign(error, m_credential ? SEC_E_INVALID_TOKEN : SEC_E_NO_CREDENTIALS);
    }
    Crypto::DynamicBuffer token(getAllocator());
    try {
        token.resize(largestToken);
    } catch (const zemtc::bad_alloc& failure) {
        traceOutOfMemory(failure);
        return assign(error, SEC_E_INTERNAL_ERROR);
    }

    SecBuffer inBuffer{static_cast<ULONG>(inputLength), SECBUFFER_TOKEN, const_cast<void*>(input)};
    SecBuffer outBuffer{largestToken, SECBUFFER_TOKEN, token.get_nc()};
    SecBufferDesc in{SECBUFFER_VERSION, 1, &inBuffer};
    SecBufferDesc out{SECBUFFER_VERSION, 1, &outBuffer};
    ULONG attributes = 0;
    TimeStamp expiry{};
    const SECURITY_STATUS status = functions->InitializeSecurityContextA(
        &static_cast<CredentialSSPI&>(*m_credential).getHandle(), isSet(m_handle) ? &m_handle : nullptr,
        const_cast<char*>(target.c_str()), ISC_REQ_CONNECTION | m_requestFlags, 0, SECURITY_NETWORK_DREP,
        input != nullptr && inputLength != 0 ? &in : nullptr, 0, &m_handle, &out, &attributes, &expiry);
    if (status != SEC_I_CONTINUE_NEEDED && !check(status, "InitializeSecurityContext", error)) {
        return false;
    }
    m_isEstablished |= status == SEC_E_OK;
    output = token.release();
    outputLength = outBuffer.cbBuffer;
    return true;
}

bool ContextSSPI::isEstablished(Error& error) {
    TRACE_OPERATION();
    const SecurityFunctionTableA* const functions = ProviderSSPI::currentFunctions();
    if (functions == nullptr) {
        return false;
    }
    if (!isSet(m_handle)) {
        m_isEstablished = false;
        return assign(error, SEC_E_INVALID_HANDLE);
    }
    SecPkgContext_Flags flags{};
    return check(functions->QueryContextAttributesA(&m_handle, SECPKG_ATTR_FLAGS, &flags), "QueryContextAttributes",
                 error) &&
           m_isEstablished;
}

bool ContextSSPI::acceptSecContext(const void*, std::size_t, void*&, std::size_t&, Error&) {
    zemtc::raise<zemtc::runtime_error>("Cannot accept security context with SSPI");
}

zemtc::smart_ptr<Name> ContextSSPI::getSrcName(Error&) {
    zemtc::raise<zemtc::runtime_error>("CNot implemented for SSPI");
}

}  // namespace Authentication::GSS
