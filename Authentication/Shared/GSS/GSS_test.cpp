#include <gmock/gmock.h>

#include "Authentication/Shared/GSS/Manager.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "testing/hex.hpp"
#include "testing/printed.hpp"
#include "testing/recorded_topics.hpp"

namespace Authentication::GSS {
namespace {

using zemtc::smart_ptr;

std::string textOf(const Error& error) {
    zemtc::string text("as it was", getAllocator());
    error.toString(text);
    return text.c_str();
}

TEST(Oid, IsItsEncodedBytes) {
    const Oid kerberos(KERBEROS_5, getAllocator());
    EXPECT_EQ(testing::toHex(kerberos.getBytes().get(), kerberos.getBytes().size_used()), "2A 86 48 86 F7 12 01 02 02");
    EXPECT_TRUE(kerberos.equals("1.2.0840.113554.1.2.2"));
    EXPECT_FALSE(kerberos.equals("1.2.840.113554.1.2.2.1"));
    for (const char* const text : {KERBEROS_5, "2.999.3", "0.0"}) {
        EXPECT_EQ(testing::printed(Oid(text, getAllocator())), text);
    }
}

TEST(Error, ShowsItsCodesAndTakesAPrefixOnlyWhileItIsTraced) {
    Error error(getAllocator());
    EXPECT_EQ(textOf(error), "as it was");
    error.assign(nullptr, 5, 0);
    error.trace(DiagnoseClient::TraceLevel::Error, "unseen", __FILE__, __LINE__);
    EXPECT_EQ(textOf(error), R"(Kerberos error. Major: "5 [5]", minor: " []")");

    testing::RecordedTopics trace{&TRACE_AUTHENTICATION};
    error.assign(nullptr, 1, 0x80000000, "", "No ticket");
    error.trace(DiagnoseClient::TraceLevel::Error, nullptr, __FILE__, __LINE__);
    EXPECT_EQ(textOf(error), R"(Major: "1 [1]", minor: "No ticket [2147483648/-2147483648]")");
    EXPECT_THAT(trace.take(), testing::HasSubstr(textOf(error)));
}

/// Has Kerberos 5, and reports a failure when it is asked for a credential.
struct FakeProvider : Provider {
    FakeProvider() { mechanisms.push_back(Oid(KERBEROS_5, getAllocator())); }

    const Mechanisms& getAssignedMechs() const override { return mechanisms; }
    smart_ptr<Credential> createCredential(const smart_ptr<Name>&, std::uint32_t, const Mechanisms&, Usage,
                                           Error& error) override {
        error.assign(nullptr, Error::FAILURE, 0);
        return nullptr;
    }

    smart_ptr<Name> createNameFromServicePrincipalName(const zemtc::string&, const Oid&, const Oid&, Error&) override {
        return nullptr;
    }
    void getNameAndTypeFromCanonicalHostname(const Mechanisms&, Usage, Error&, zemtc::string&,
                                             zemtc::shared_ptr<Oid>&) override {}
    smart_ptr<Credential> createDelegateCredentialForUser(const smart_ptr<Name>&, Error&) override { return nullptr; }
    smart_ptr<Credential> createDelegateCredentialFromToken(const Crypto::Buffer&, Error&) override { return nullptr; }
    smart_ptr<Context> createInitiatorContext(const smart_ptr<Name>&, const Oid&, std::uint32_t, Error&) override {
        return nullptr;
    }
    smart_ptr<Context> createAcceptorContext(const smart_ptr<Credential>&, Error&) override { return nullptr; }
    void getDisplayStatusMinor(std::uint32_t, zemtc::string&) override {}
    void getDisplayStatusMajor(std::uint32_t, zemtc::string&) override {}
    smart_ptr<Context> getInitDelegationContext(Error&) override { return nullptr; }

    Mechanisms mechanisms{getAllocator()};
};

TEST(Manager, AsksItsProviderOnlyForAMechanismThatItHas) {
    const auto asks = [](const Manager& manager, const char* mechanism) {
        Provider::Mechanisms wanted(getAllocator());
        wanted.push_back(Oid("1.3.6.1.5.5.2", getAllocator()));
        wanted.push_back(Oid(mechanism, getAllocator()));
        Error error(getAllocator());
        manager.createCredential(nullptr, 0, wanted, Usage::Initiate, error);
        return error.hasError();
    };
    const Manager manager(zemtc::make_smart<FakeProvider>(getAllocator()));
    EXPECT_TRUE(Oid(KERBEROS_5, getAllocator()).containedIn(manager.getProvidedMechanisms(getAllocator())));
    EXPECT_TRUE(asks(manager, KERBEROS_5));
    EXPECT_FALSE(asks(manager, "1.2.3"));
    EXPECT_FALSE(asks(Manager(nullptr), KERBEROS_5));
}

}  // namespace
}  // namespace Authentication::GSS
