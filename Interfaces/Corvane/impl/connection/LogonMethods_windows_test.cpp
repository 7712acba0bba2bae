// The logons by LDAP, token, cookie and certificate over the cryptography of Windows.
#include "testing/connection_fixture.hpp"
#include "testing/crypto_stand_in.hpp"

namespace {

using namespace testserver;
using namespace testing;

const std::string JWT = "eyJhbGciOiJub25lIn0.e30.signature";

Settings withTwoMethods() {
    Settings settings = quickServer();
    settings.givesCookies = true;
    settings.users.push_back({"LISA", "Directory secret", {kLdap}});
    settings.users.push_back({"JOE", "", {kJwt}, JWT});
    return settings;
}

class LogonMethods : public ConnectionFixture {
protected:
    LogonMethods() : ConnectionFixture(withTwoMethods()) { useCryptoStandIn(); }

    /// Returns the server's name of the method, or the client's error.
    std::string logOn(const char* user, const char* password, const Properties& properties = {}) {
        connection.close({});
        return outcomeOf(connect(connection, server.address(), properties, user, password));
    }

    std::string outcomeOf(Corvane_Retcode result) {
        return result != CORVANE_NOT_OK ? server.journal().sessions().back().method : errorOf(connection);
    }
};

TEST_F(LogonMethods, LdapATokenAndItsCookieWork) {
    EXPECT_EQ(logOn("LISA", "Directory secret"), kLdap);
    EXPECT_EQ(logOn("LISA", "another secret"), "10 authentication failed");
    EXPECT_EQ(logOn("", JWT.c_str()), kJwt);
    server.once(MessageType::Rollback, closesBefore());
    EXPECT_EQ(outcomeOf(connection.rollback()), kSessionCookie);
}

TEST_F(LogonMethods, ACertificateIsRefusedAndTheProcessLivesOn) {
    EXPECT_THAT(logOn("", "", {{"authenticationX509", "MY"}}),
                HasSubstr("Could not open or create the certificate store"));
}

}  // namespace
