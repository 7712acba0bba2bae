#include "Authentication/Shared/JWT/JWTCreator.hpp"

#include <gmock/gmock.h>

#include "Crypto/Shared/X509/InMemCertificateStore.hpp"
#include "testing/certificates.hpp"
#include "testing/hex.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"

namespace Authentication::JWT {
namespace {

using namespace testing;
using Algorithm = JWTCreator::Algorithm;
using Crypto::X509::CertificateStoreHndl;

zemtc::allocator& memory() {
    return zemtc::allocator::global_allocator();
}

struct Creator : JWTCreator {
    explicit Creator(Algorithm algorithm, bool writeIssuedAt = true, bool writeNotBefore = false)
        : JWTCreator(memory(), writeIssuedAt, writeNotBefore) {
        setAlgorithm(algorithm);
        setIssuer("me");
    }

    std::string payload() { return std::string(createPayloadJson(nullptr).view()); }

    /// Returns the token, or the error text.
    std::string orError(const zemtc::string& token) const { return token.empty() ? getErrorText() : token.c_str(); }
    std::string signedBy(const std::string& key) { return orError(createToken(key.data(), key.size())); }
};

CertificateStoreHndl storeOf(const std::string& pem) {
    return Crypto::X509::InMemCertificateStore::createInstanceFromPEMString(nullptr, pem.c_str(), nullptr, 0, memory());
}

TEST(JWTCreator, WritesTheClaimsInTheirOrder) {
    Creator creator(Algorithm::ES384, true, true);
    EXPECT_EQ(creator.createHeaderJson(nullptr).view(), R"({"alg":"ES384","typ":"JWT"})");
    creator.setIssuer("\"\\/\b\t\n\f\r\x1F\x7F\xC3\xA4{");
    creator.setSubject("0");
    creator.addAudience("a");
    creator.addAudience("b/");
    creator.addScope("read");
    creator.addScope("\"all\"");
    creator.setTokenId("7");
    creator.setExtraClaim("x\n", "y");
    creator.setExpiry(5'000'000'000);
    creator.setNotBefore(-1);
    creator.setIssuedAt(1);
    EXPECT_EQ(creator.payload(), R"({"iss":"\"\\\/\b\t\n\f\r\u001f)"
                                 "\x7F\xC3\xA4"
                                 R"({","sub":"0","aud":["a","b\/"],"scope":"read \"all\"","jti":"7","x\n":"y",)"
                                 R"("exp":5000000000,"nbf":18446744073709551615,"iat":1})");
}

TEST(JWTCreator, LeavesOutWhatIsEmptyOrNotAskedFor) {
    Creator creator(Algorithm::RS256, false, false);
    creator.setExtraClaim("name", "");
    creator.setDuration(0, 0);
    EXPECT_EQ(creator.payload(), R"({"iss":"me"})");
    creator.addAudience("one");
    EXPECT_EQ(creator.payload(), R"({"iss":"me","aud":"one"})");
    EXPECT_THAT(Creator(Algorithm::RS256).payload(), MatchesRegex(R"(\{"iss":"me","iat":[0-9]{10}\})"));
}

TEST(JWTCreator, PadsBothNumbersOfASignatureToTheCurve) {
    const auto converted = [](Algorithm algorithm, const std::string& hex) {
        const auto der = fromHex(hex);
        Crypto::DynamicBuffer signature(der.data(), der.size());
        return Creator(algorithm).convertECDSASignature(signature) ? std::string(signature.view()) : "refused";
    };
    EXPECT_EQ(converted(Algorithm::ES512, "30 08 02 01 05 02 03 00 80 01"),
              std::string(65, '\0') + '\5' + std::string(64, '\0') + "\x80\1");
    EXPECT_EQ(converted(Algorithm::ES256, "30 26 02 01 05 02 21" + std::string(66, '1')), "refused");
    EXPECT_EQ(converted(Algorithm::ES256, "30 08 02 01 05"), "refused");
    EXPECT_EQ(converted(Algorithm::ES256, "04 00"), "refused");
}

TEST(JWTCreator, SaysWhyThereIsNoToken) {
    const TestCertificate owner({.keyType = "P-384"});
    Creator creator(Algorithm::ES256);
    EXPECT_EQ(creator.signedBy(""), "No private key provided");
    EXPECT_THAT(creator.signedBy("no key"), StartsWith("Importing private key failed: "));
    EXPECT_EQ(creator.signedBy(owner.keyPem()), "ECDSA signature conversion failed");
    EXPECT_EQ(creator.orError(creator.createToken(nullptr, false, false)), "No certificate store provided");
    EXPECT_EQ(creator.orError(creator.createToken(storeOf(owner.pem()), false, false)),
              "No private key in the certificate store");
    creator.setAlgorithm(Algorithm::RS256);
    EXPECT_EQ(creator.orError(creator.createToken(storeOf(owner.store()), false, false)), "Signing failed");
    creator.setIssuer("");
    EXPECT_EQ(creator.signedBy(owner.keyPem()), "No issuer set");
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && defined(__x86_64__)

/// Each line of its input is an algorithm and tokens. The first token brings the certificates.
constexpr const char* VERIFIER = R"(
import base64, hashlib, sys, jwt
from cryptography import x509
for name, *tokens in map(str.split, sys.stdin):
    chain = [base64.b64decode(text, validate=True) for text in jwt.get_unverified_header(tokens[0])["x5c"]]
    key = x509.load_der_x509_certificate(chain[0]).public_key()
    claims = [jwt.decode(token, key, algorithms=[name], issuer="me", leeway=60) for token in tokens]
    assert claims[0]["cnf"]["x5t#S256"] + "=" == base64.urlsafe_b64encode(hashlib.sha256(chain[0]).digest()).decode()
    print(name, len(chain), claims[0]["exp"] - claims[0]["iat"])
)";

TEST(JWTCreator, PythonVerifiesTheTokensOfAllAlgorithms) {
    const std::tuple<Algorithm, const char*, const char*> rows[] = {
        {Algorithm::RS256, "RS256", "RSA"},       {Algorithm::RS384, "RS384", "RSA"},
        {Algorithm::RS512, "RS512", "RSA"},       {Algorithm::ES256, "ES256", "P-256"},
        {Algorithm::ES384, "ES384", "P-384"},     {Algorithm::ES512, "ES512", "P-521"},
        {Algorithm::Ed25519, "EdDSA", "ED25519"}, {Algorithm::Ed448, "EdDSA", "ED448"},
    };
    std::string lines;
    std::string expected = "0\n";
    for (const auto& [algorithm, name, keyType] : rows) {
        const TestCertificate owner({.issuer = &testAuthority(), .keyType = keyType});
        const CertificateStoreHndl store = storeOf(owner.store() + testAuthority().pem());
        Creator creator(algorithm);
        creator.setDuration(0, 300);
        lines += name + (' ' + creator.orError(creator.createToken(store, true, true)));
        lines += ' ' + creator.signedBy(owner.keyPem());
        // Of P-521's signatures one in two has a short r, and one in four a short s as well.
        for (int more = algorithm == Algorithm::ES512 ? 40 : 0; more > 0; --more) {
            lines += ' ' + creator.orError(creator.createToken(store, false, false));
        }
        lines += '\n';
        expected += name + std::string(" 2 300\n");
    }
    const TemporaryDirectory directory;
    EXPECT_EQ(
        runCommand("/usr/bin/python3 " + directory.write("verify.py", VERIFIER) + " <" + directory.write("in", lines)),
        expected);
}

#endif

}  // namespace
}  // namespace Authentication::JWT
