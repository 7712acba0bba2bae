// The end of a connection's use, and the switch of its user.
#include "testing/connection_fixture.hpp"

namespace {

using namespace testing;
using namespace testserver;
using Corvane::Connection;
using Type = testserver::MessageType;
namespace Close = Corvane::Close;

constexpr auto UTF8 = Corvane_StringEncodingType::UTF8;
constexpr auto SESSION_COOKIE = static_cast<PartKind>(80);
constexpr std::int32_t COOKIE_ON_SQL_CONNECT = 0x10000;
constexpr std::int32_t COOKIE_ON_DISCONNECT = 0x200000;

/// Has a connection count as pooled, without a pool that would take it back.
struct Pooled {
    explicit Pooled(Connection& member) : connection(member) { connection.setPoolID(1); }
    ~Pooled() { connection.setPoolID(0); }

    Connection& connection;
};

class CloseTest : public ConnectionFixture {
protected:
    /// Connects, and leaves a row uncommitted.
    void write(const Properties& properties = {}) {
        ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
        ASSERT_EQ(run("CREATE TABLE T (A INTEGER)"), CORVANE_OK) << errorOf(connection);
        ASSERT_EQ(run("INSERT INTO T VALUES (1)"), CORVANE_OK) << errorOf(connection);
    }

    Fate fateOfRow() { return server.journal().requests(Type::ExecuteDirect).at(1).fate; }
};

TEST_F(CloseTest, SendsWhatItsSwitchesAndThePropertiesAskFor) {
    const struct {
        Corvane::CloseSwitches switches;
        Properties properties;
        std::vector<Type> sent;
    } cases[] = {
        {Close::BY_APPLICATION, {}, {Type::Rollback, Type::Disconnect}},
        {Close::BY_APPLICATION, {{"disconnectRollback", "false"}}, {Type::Disconnect}},
        {Close::BY_APPLICATION, {{"sendDisconnect", "false"}}, {Type::Rollback}},
        {Close::COMMIT_AND_RELEASE, {}, {Type::Commit, Type::Disconnect}},
        {Close::DISCONNECT, {}, {}},
    };
    for (const auto& row : cases) {
        CheckedServer own(quickServer());
        ASSERT_EQ(connect(connection, own.address(), row.properties), CORVANE_OK);
        EXPECT_EQ(connection.close(row.switches), CORVANE_OK);
        own.journal().awaitEnd(1);
        EXPECT_EQ(sessionRequests(own), row.sent);
        EXPECT_TRUE(connection.isClosed());
        EXPECT_TRUE(connection.logonData().password.isEmpty());
        EXPECT_EQ(connection.close(row.switches), CORVANE_OK);
    }
}

TEST_F(CloseTest, FreesThePacketBuffer) {
    write();
    recordTrace("DEBUG=INFO");
    ASSERT_EQ(connection.close(Close::BY_APPLICATION), CORVANE_OK);
    EXPECT_THAT(trace, HasSubstr("Released cached packet of size 1048576"));
}

TEST_F(CloseTest, AReleasedConnectionRollsBackAndDisconnects) {
    ConnectionPtr released = newConnection();
    ASSERT_EQ(connect(*released, server.address()), CORVANE_OK);
    released->lock();
    released.reset();
    server.journal().awaitEnd(1);
    EXPECT_THAT(sessionRequests(server), ElementsAre(Type::Rollback, Type::Disconnect));
}

TEST_F(CloseTest, StaysOpenAfterAFailedCommitAndCommitsTheNextTime) {
    write();
    server.once(Type::Commit, failsWith({146, "busy"}));
    EXPECT_EQ(connection.close(Close::COMMIT_AND_RELEASE), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(connection), "146 busy");
    EXPECT_FALSE(connection.isClosed());
    EXPECT_FALSE(connection.serverIdentity().disconnectTime.valid);
    EXPECT_EQ(connection.close(Close::COMMIT_AND_RELEASE), CORVANE_OK);
    EXPECT_EQ(fateOfRow(), Fate::Committed);
}

TEST_F(CloseTest, NeverReportsACommitOfWritesThatWereLost) {
    write();
    server.once(Type::Commit, closesBefore());
    EXPECT_EQ(connection.close(Close::COMMIT_AND_RELEASE), CORVANE_NOT_OK);
    EXPECT_EQ(connection.close(Close::COMMIT_AND_RELEASE), CORVANE_NOT_OK);
    EXPECT_THAT(errorOf(connection), StartsWith("-10807 "));
    EXPECT_NE(fateOfRow(), Fate::Committed);
    EXPECT_EQ(connection.close(Close::BY_APPLICATION), CORVANE_OK);
}

TEST_F(CloseTest, FailsWhenTheServerAnswersTheCommitWithARollback) {
    write();
    server.once(Type::Commit, rollsBack());
    EXPECT_EQ(connection.close(Close::COMMIT_AND_RELEASE), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(connection), "-10807 Connection down: [0] the transaction was rolled back");
    EXPECT_EQ(fateOfRow(), Fate::RolledBack);
}

TEST_F(CloseTest, GoesThroughTheSecondTimeAfterAFailedRollbackButCommitsNothing) {
    write();
    server.once(Type::Rollback, failsWith({146, "busy"}));
    EXPECT_EQ(connection.close(Close::BY_APPLICATION), CORVANE_NOT_OK);
    EXPECT_EQ(connection.close(Close::COMMIT_AND_RELEASE), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(connection), "-10821 Session not connected");
    EXPECT_TRUE(connection.isClosed());
}

TEST_F(CloseTest, SucceedsWhenTheSessionIsLostDuringTheRollback) {
    write();
    server.once(Type::Rollback, closesBefore());
    EXPECT_TRUE(Corvane::succeeded(connection.close(Close::BY_APPLICATION))) << errorOf(connection);
    EXPECT_TRUE(connection.isClosed());
    EXPECT_TRUE(connection.logonData().password.isEmpty());
    server.journal().awaitOpenSessions(0);
}

TEST_F(CloseTest, GivesTheCookieBackToAServerThatTakesIt) {
    for (const std::int32_t flags : {0, COOKIE_ON_DISCONNECT}) {
        Settings settings = quickServer();
        settings.givesCookies = true;
        settings.connectOptions = {Option::integer(53, flags)};
        CheckedServer own(settings);
        ASSERT_EQ(connect(connection, own.address()), CORVANE_OK);
        ASSERT_EQ(connection.close(Close::BY_APPLICATION), CORVANE_OK);
        own.journal().awaitEnd(1);
        EXPECT_EQ(own.landscape().cookies.copy().empty(), flags != 0);
        EXPECT_FALSE(connection.logonData().sessionCookie.isPresent);
    }
}

// ---- Pooled connections

TEST_F(CloseTest, APooledConnectionKeepsItsSessionAndTheSettingsOfItsConnect) {
    ASSERT_EQ(connect({{"autocommit", "true"}}), CORVANE_OK);
    const Pooled pooled(connection);
    connection.setAutoCommit(false, true);
    for (int borrower = 0; borrower < 2; ++borrower) {
        EXPECT_EQ(connection.close(Close::DISCONNECT), CORVANE_OK);
        EXPECT_FALSE(connection.isClosed());
        EXPECT_TRUE(connection.settings().autocommit);
        EXPECT_EQ(connection.settings().dataFormatVersion, 10);
    }
    EXPECT_THAT(sessionRequests(server), ElementsAre(Type::Rollback, Type::Rollback));
}

TEST_F(CloseTest, APooledConnectionWhoseRollbackFailsIsClosed) {
    write();
    const Pooled pooled(connection);
    server.once(Type::Rollback, failsWith({146, "busy"}));
    EXPECT_EQ(connection.close(Close::BY_APPLICATION), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(connection), "146 busy");
    EXPECT_TRUE(connection.isClosed());
}

// ---- The user switch

class SwitchUserTest : public ConnectedFixture {
protected:
    SwitchUserTest() : ConnectedFixture({}, settings()) {}

    static Settings settings() {
        Settings settings = quickServer();
        settings.users.push_back({"ADMIN", "Secret2", {kScramSha256}});
        settings.givesCookies = true;
        settings.connectOptions = {Option::integer(53, COOKIE_ON_SQL_CONNECT)};
        return settings;
    }

    void acceptNext(std::vector<ReplyPart> parts = {}) {
        server.once(Type::ExecuteDirect, answers(Reply::of(FunctionCode::Connect, std::move(parts))));
    }

    std::string lastSql() { return server.journal().requests(Type::ExecuteDirect).back().sql; }

    Corvane_Retcode loseSessionAndReconnect() {
        connection.reset(connection.getPrimaryConnection());
        std::int32_t id = 0;
        return connection.reconnect(id);
    }
};

TEST_F(SwitchUserTest, QuotesWhatTheApplicationGivesAndTracesNoSecret) {
    const char* const cases[][3] = {
        {"ADMIN", "hush\"b", R"(CONNECT ADMIN PASSWORD "hush""b")"},
        {"\"a b\"", "hush", R"(CONNECT "a b" PASSWORD "hush")"},
        {"ADMIN PASSWORD \"x\" --", "hush", R"(CONNECT "ADMIN PASSWORD ""x"" --" PASSWORD "hush")"},
        {"", "eyhush'", "CONNECT WITH JWT 'eyhush'''"},
        {nullptr, "<hush/>", "CONNECT WITH SAML ASSERTION '<hush/>'"},
    };
    recordTrace("SQL=DEBUG,DISTRIBUTION=DEBUG,PACKET=DEBUG,DEBUG=DEBUG");
    for (const auto& [name, credential, sql] : cases) {
        acceptNext();
        EXPECT_EQ(connection.switchUser(name, credential, UTF8), CORVANE_OK) << errorOf(connection);
        EXPECT_EQ(lastSql(), sql);
    }
    EXPECT_THAT(trace, AllOf(HasSubstr("::CONNECT ADMIN PASSWORD \"***\" successful"), Not(HasSubstr("hush"))));

    acceptNext();
    EXPECT_EQ(connection.switchUser(reinterpret_cast<const char*>(u"ADMIN"), reinterpret_cast<const char*>(u"ä"),
                                    Corvane_StringEncodingType::UCS2Swapped),
              CORVANE_OK);
    EXPECT_EQ(lastSql(), "CONNECT ADMIN PASSWORD \"ä\"");
}

TEST_F(SwitchUserTest, LaterLogonsAreTheNewUsersWithoutTheOldCookie) {
    acceptNext();
    ASSERT_EQ(connection.switchUser("ADMIN", "Secret2", UTF8), CORVANE_OK);
    EXPECT_FALSE(connection.logonData().sessionCookie.isPresent);
    ASSERT_EQ(loseSessionAndReconnect(), CORVANE_OK) << errorOf(connection);
    EXPECT_EQ(server.journal().sessions().back().user, "ADMIN");
}

TEST_F(SwitchUserTest, KeepsTheCookieOfTheReply) {
    const Bytes cookie(Corvane::SessionCookie::SIZE, 'n');
    acceptNext({ReplyPart::options(SESSION_COOKIE, {Option::binary(1, cookie)})});
    ASSERT_EQ(connection.switchUser("ADMIN", "Secret2", UTF8), CORVANE_OK);
    EXPECT_EQ(Bytes(connection.logonData().sessionCookie.bytes, cookie.size()), cookie);
    EXPECT_STREQ(connection.logonData().userName.buffer(), "ADMIN");
}

TEST_F(SwitchUserTest, AFailureLeavesTheOldUser) {
    server.once(Type::ExecuteDirect, failsWith({10, "authentication failed"}));
    EXPECT_EQ(connection.switchUser("ADMIN", "wrong", UTF8), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(connection), "10 authentication failed");
    EXPECT_TRUE(connection.logonData().sessionCookie.isPresent);

    server.once(Type::ExecuteDirect, closesBefore());
    EXPECT_EQ(connection.switchUser("ADMIN", "Secret2", UTF8), CORVANE_NOT_OK);
    ASSERT_EQ(run("SELECT 1 FROM DUMMY"), CORVANE_OK) << errorOf(connection);
    EXPECT_EQ(server.journal().sessions().back().user, "DEMO");
}

TEST_F(SwitchUserTest, TakesNoPartOfAMalformedNameOrCredential) {
    for (const auto& [name, credential] :
         {std::pair("ADMIN\xFFx", "Secret2"), {"ADMIN", "Secret2\xC3"}, {"", "ey\xF6"}, {"\xD6", "Secret2"}}) {
        EXPECT_EQ(connection.switchUser(name, credential, UTF8), CORVANE_NOT_OK) << name << ' ' << credential;
        EXPECT_EQ(errorOf(connection), "-10408 Character conversion failed");
    }
    EXPECT_THAT(sessionRequests(server), IsEmpty());
}

TEST_F(SwitchUserTest, ATokenIsNeverSentAsAPassword) {
    acceptNext({ReplyPart::options(SESSION_COOKIE, {Option::binary(1, Bytes(32, 'n'))})});
    ASSERT_EQ(connection.switchUser("", "eyToken", UTF8), CORVANE_OK);
    connection.clearSessionCookie();
    EXPECT_EQ(loseSessionAndReconnect(), CORVANE_NOT_OK);
    const std::vector<Request> attempts = server.journal().requests(Type::Authenticate);
    for (const Request& attempt : std::span(attempts).subspan(1)) {
        EXPECT_THAT(std::string(attempt.find(PartKind::Authentication)->data), Not(HasSubstr("DEMO")));
    }
}

TEST_F(SwitchUserTest, APasswordWithoutANameOpensNoKeyFile) {
    EXPECT_TRUE(Connection::canSwitchUser("", "/etc/app/admin.pem"));
    EXPECT_FALSE(Connection::canSwitchUser("ADMIN", ""));
    EXPECT_EQ(connection.switchUser("", "/etc/app/admin.pem", UTF8), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(connection), "-10999 Internal Error: No key store or PEM provided");
    EXPECT_THAT(sessionRequests(server), IsEmpty());
}

TEST_F(SwitchUserTest, NoBorrowerInheritsASwitchedSession) {
    const Pooled pooled(connection);
    acceptNext();
    ASSERT_EQ(connection.switchUser("ADMIN", "Secret2", UTF8), CORVANE_OK);
    EXPECT_EQ(connection.close(Close::BY_APPLICATION), CORVANE_OK);
    EXPECT_TRUE(connection.isClosed());
}

}  // namespace
