// Runs inside tools/with_kerberos.sh, which has a ticket of alice@TALVO.TEST ready and judges the token.
#include "Authentication/Shared/GSS/ProviderSSPI_windows.hpp"

#include <gmock/gmock.h>

#include <fstream>

#include "Authentication/Shared/GSS/Manager.hpp"
#include "BasisClient/System/Environment.hpp"
#include "testing/replaced.hpp"

namespace Authentication::GSS {
namespace {

using testing::Replaced;

class Sspi : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(provider); }

    zemtc::smart_ptr<Name> name(const char* text, const char* type = KERBEROS_PRINCIPAL_NAME) {
        return provider->createNameFromServicePrincipalName({text, getAllocator()}, {type, getAllocator()}, kerberos,
                                                            error);
    }

    /// Returns the token, or "failed".
    std::string step(Context& context) {
        void* block = nullptr;
        std::size_t size = 0;
        if (!context.initSecContext(nullptr, 0, block, size, error)) {
            return "failed";
        }
        Crypto::DynamicBuffer token(getAllocator());
        token.takeOwnership(block, size);
        return std::string(token.view());
    }

    SECURITY_STATUS status() const { return static_cast<SECURITY_STATUS>(error.getMinorCode()); }

    const zemtc::smart_ptr<Provider> provider = Manager::getInstance().getProvider();
    const Oid kerberos{KERBEROS_5, getAllocator()};
    Error error{getAllocator()};
};

TEST_F(Sspi, MakesATokenForAService) {
    const auto context = provider->createInitiatorContext(name("db/localhost"), kerberos, 0, error);
    ASSERT_EQ(status(), SEC_E_OK);
    EXPECT_FALSE(context->isEstablished(error));
    EXPECT_EQ(status(), SEC_E_INVALID_HANDLE);

    const std::string token = step(*context);
    ASSERT_NE(token, "failed") << std::hex << status();
    std::ofstream(SystemClient::Environment::getenv("TALVO_KERBEROS_TOKEN", "token"), std::ios::binary) << token;

    const Replaced query(
        ProviderSSPI::currentFunctions()->QueryContextAttributesA,  // Wine doesn't tell the flags
        [](CtxtHandle*, ULONG attribute, void*) { return attribute == 14 ? SEC_E_OK : SEC_E_INVALID_TOKEN; });
    EXPECT_TRUE(context->isEstablished(error));
}

TEST_F(Sspi, TellsTheUsersName) {
    SecurityFunctionTableA& functions = *ProviderSSPI::currentFunctions();
    static char user[] = "alice@TALVO.TEST";
    static int freed = 0;
    const Replaced query(functions.QueryCredentialsAttributesA, [](CredHandle*, ULONG attribute, void* result) {
        static_cast<SecPkgCredentials_NamesA*>(result)->sUserName = attribute == 1 ? user : nullptr;  // Wine has none
        return SEC_E_OK;
    });
    const Replaced release(functions.FreeContextBuffer, [](void* buffer) {
        freed += buffer == user ? 1 : 0;
        return SEC_E_OK;
    });
    zemtc::string text(getAllocator());
    zemtc::shared_ptr<Oid> type;
    provider->getNameAndTypeFromCanonicalHostname(provider->getAssignedMechs(), Usage::Initiate, error, text, type);
    ASSERT_EQ(text.view(), user);
    EXPECT_TRUE(type->equals("1.2.840.113554.1.2.2.1"));
    EXPECT_EQ(freed, 1);
}

TEST_F(Sspi, ReportsWhatIsUnknown) {
    EXPECT_FALSE(Provider::createProvider({"1.3.6.1.5.5.2", getAllocator()}, error));
    EXPECT_EQ(error.getMajorCode(), Error::FAILURE);
    EXPECT_TRUE(name("db@localhost", "1.2.840.113554.1.2.1.4"));
    EXPECT_EQ(status(), SEC_E_TARGET_UNKNOWN);
    EXPECT_EQ(step(*provider->createInitiatorContext(name(""), kerberos, 0, error)), "failed");
    EXPECT_EQ(status(), SEC_E_TARGET_UNKNOWN);
    EXPECT_EQ(step(*provider->createInitiatorContext(name("nobody/localhost"), kerberos, 0, error)), "failed");
    EXPECT_EQ(error.getMajorCode(), Error::FAILURE);

    const Replaced acquire(ProviderSSPI::currentFunctions()->AcquireCredentialsHandleA,
                           [](auto...) { return SEC_E_NO_CREDENTIALS; });
    EXPECT_FALSE(provider->createCredential(nullptr, 0, provider->getAssignedMechs(), Usage::Initiate, error));
    EXPECT_EQ(step(*provider->createInitiatorContext(name("db/localhost"), kerberos, 0, error)), "failed");
    EXPECT_EQ(status(), SEC_E_NO_CREDENTIALS);
}

}  // namespace
}  // namespace Authentication::GSS
