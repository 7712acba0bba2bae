#include "testserver/commands.hpp"

#include <charconv>

#include "embedded/sql/sql_tokens.hpp"
#include "testserver/logon.hpp"
#include "testserver/session.hpp"
#include "testserver/types.hpp"

namespace testserver {
namespace {

using embedded::Token;
using embedded::Tokens;

constexpr int kLongestCommand = 8;  // in tokens

std::string upperCase(std::string_view text) {
    std::string upper(text);
    std::ranges::transform(upper, upper.begin(), embedded::toUpper);
    return upper;
}

/// The tokens in upper case, with one blank between them.
std::string wordsOf(const Tokens& tokens, int count) {
    std::string text;
    for (int index = 0; index < count; ++index) {
        text.append(index > 0 ? " " : "").append(tokens[index].text);
    }
    return upperCase(text);
}

std::string nameOf(const Token& token) {
    return token.kind == Token::Kind::Word ? upperCase(token.text) : token.name();
}

/// The content of a literal in single quotes.
std::string textOf(Token literal) {
    literal.kind = Token::Kind::QuotedName;
    return literal.name();
}

template <class Effect>
Definition command(FunctionCode code, Effect effect) {
    return {.functionCode = code, .run = [effect](const Call& call, Outcome&) { effect(call.session); }};
}

template <class Member, class Setting>
Definition setting(Member SessionRecord::*member, Setting value) {
    return command(FunctionCode::Nil, [=](Session& session) { session.record().*member = value; });
}

std::optional<Definition> transactionSetting(std::string_view text) {
    for (const char* const level : {"READ UNCOMMITTED", "READ COMMITTED", "REPEATABLE READ", "SERIALIZABLE"}) {
        if (text == std::string("SET TRANSACTION ISOLATION LEVEL ") + level) {
            return setting(&SessionRecord::isolationLevel, level);
        }
    }
    if (text == "SET TRANSACTION AUTOCOMMIT DDL ON" || text == "SET TRANSACTION AUTOCOMMIT DDL OFF") {
        return setting(&SessionRecord::autocommitDdl, text.ends_with("ON"));
    }
    if (text == "SET TRANSACTION DDL ON" || text == "SET TRANSACTION DDL OFF") {
        return setting(&SessionRecord::transactionalDdl, text.ends_with("ON"));
    }
    return std::nullopt;
}

Definition currentUser() {
    const Column column{"CURRENT_USER", kAnyText};
    return {.functionCode = FunctionCode::Select,
            .results = {{{column}}},
            .run = [column](const Call& call, Outcome& outcome) {
                outcome.results.clear();
                outcome.add({{column}, {Row{call.session.record().user}}});
            }};
}

/// `identify(settings, record)` returns the user whom the statement's credentials show, or null.
template <class Identify>
Definition userSwitch(Identify identify) {
    return {.functionCode = FunctionCode::Connect, .run = [identify](const Call& call, Outcome& outcome) {
                const Settings& settings = call.session.shared().settings;
                SessionRecord& record = call.session.record();
                const User* const user = identify(settings, record);
                if (user == nullptr) {
                    throw SqlError({10, "authentication failed"});
                }
                record.user = user->name;
                if (settings.givesCookies) {
                    giveCookie(record, call.session.shared());
                    outcome.parts.push_back(
                        ReplyPart::options(PartKind::SessionCookie, {Option::string(1, record.cookie)}));
                }
            }};
}

Definition switchByPassword(const std::string& name, const std::string& password) {
    return userSwitch([=](const Settings& settings, const SessionRecord&) {
        const auto found = std::ranges::find_if(settings.users, [&](const User& user) {
            const bool hasPassword = user.mayUse(kScramPbkdf2Sha256) || user.mayUse(kScramSha256) || user.mayUse(kLdap);
            return hasPassword && user.name == name && user.password == password;
        });
        return found != settings.users.end() ? &*found : nullptr;
    });
}

Definition switchByToken(const char* method, const Bytes& token) {
    return userSwitch(
        [=](const Settings& settings, const SessionRecord&) { return findBearer(settings, method, token); });
}

Definition switchByCertificate(const std::string& pem, const std::string& proof) {
    return userSwitch([=](const Settings& settings, const SessionRecord& record) {
        const Bytes certificate = firstCertificateOf(pem);
        return isProofOf(certificate, proof, record.connectionId) ? findBearer(settings, kX509, certificate) : nullptr;
    });
}

/// `quotedId` is a connection id in single quotes.
Definition interruption(std::string_view quotedId, Interruption kind) {
    std::int32_t id = 0;
    std::from_chars(quotedId.data() + 1, quotedId.data() + quotedId.size(), id);
    return command(FunctionCode::Nil, [=](Session& session) {
        const std::shared_ptr<Session> other = session.shared().sessions.withConnectionId(id);
        if (other == nullptr) {
            throw SqlError({kGeneralError, "no session has the connection id " + std::to_string(id)});
        }
        other->interrupt(kind);
    });
}

}  // namespace

std::optional<Definition> findCommand(const std::string& sql) {
    const Tokens tokens(sql);
    const int count = tokens.size() - (tokens[tokens.size() - 1].is(";") ? 1 : 0);
    if (count > kLongestCommand) {
        return std::nullopt;
    }
    const std::string text = wordsOf(tokens, count);
    const bool isBare = count == 1 || (count == 2 && tokens[1].isOneOf("WORK", "TRANSACTION"));
    if (isBare && tokens[0].is("COMMIT")) {
        return command(FunctionCode::Commit, [](Session& session) { session.commit(); });
    }
    if (isBare && tokens[0].is("ROLLBACK")) {
        return command(FunctionCode::Rollback, [](Session& session) { session.rollback(); });
    }
    if (count == 3 && text.starts_with("SET SCHEMA ") && tokens[2].isName()) {
        return command(FunctionCode::Nil, [name = nameOf(tokens[2])](Session& session) { session.setSchema(name); });
    }
    if (count == 4 && tokens[0].is("CONNECT") && tokens[2].is("PASSWORD")) {
        return switchByPassword(nameOf(tokens[1]), tokens[3].name());
    }
    if (count == 4 && text.starts_with("CONNECT WITH JWT '")) {
        return switchByToken(kJwt, textOf(tokens[3]));
    }
    if (count == 5 && text.starts_with("CONNECT WITH SAML ASSERTION '")) {
        return switchByToken(kSaml, textOf(tokens[4]));
    }
    if (count == 7 && text.starts_with("CONNECT WITH X509 CERTIFICATE '") && tokens[5].is("PROOF")) {
        return switchByCertificate(textOf(tokens[4]), textOf(tokens[6]));
    }
    if (text == "SELECT CURRENT_USER FROM DUMMY") {
        return currentUser();
    }
    if (count == 5 && text.starts_with("ALTER SYSTEM CANCEL SESSION '")) {
        return interruption(tokens[4].text, Interruption::Cancel);
    }
    if (count == 5 && text.starts_with("ALTER SYSTEM DISCONNECT SESSION '")) {
        return interruption(tokens[4].text, Interruption::Disconnect);
    }
    return transactionSetting(text);
}

}  // namespace testserver
