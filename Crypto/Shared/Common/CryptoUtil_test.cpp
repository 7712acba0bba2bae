#include "Crypto/Shared/Common/CryptoUtil.hpp"

#include <gmock/gmock.h>

#include "Crypto/Shared/ASN1/ElementReference.hpp"
#include "Crypto/Shared/ASN1/Sequence.hpp"
#include "testing/expect_error.hpp"
#include "testing/hex.hpp"
#include "zemt/stdexcept.hpp"

namespace Crypto {
namespace {

using namespace CryptoUtil;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::StartsWith;

template <class Action>
std::string messageOf(Action action) {
    return testing::messageOf<zemtc::exception>(action);
}

DynamicBuffer bytes(std::string_view hexadecimal) {
    const std::vector<std::uint8_t> data = testing::fromHex(hexadecimal);
    return {data.data(), data.size()};
}

std::string hexOf(const Buffer& buffer) {
    return testing::toHex(buffer.get(), buffer.size_used());
}

std::string encoded(const ASN1::Element& element) {
    DynamicBuffer out("old");
    element.writeTo(out);
    return hexOf(out);
}

std::string block(const std::string& label, const std::string& body) {
    return "-----BEGIN " + label + "-----" + body + "-----END " + label + "-----";
}

TEST(Pem, NormalizesWhateverBecameOfTheLineBreaks) {
    const std::string line(64, 'A');
    const std::string header = "\nProc-Type: 4,ENCRYPTED\nDEK-Info: AES-256-CBC,0F\n\n";
    const std::pair<std::string, std::string> cases[] = {
        {block("X Y", line + line), block("X Y", "\n" + line + "\n" + line + "\n") + "\n"},
        {"text " + block("X", " AA\r\n" + line + " "), block("X", "\n" + line + "\nAA\n") + "\n"},
        {block("X", "") + "-----BEGIN Y-----AA" + block("Z", "B"),
         block("X", "\n") + "\n" + block("Z", "\nB\n") + "\n"},
        {block("K", header + "AA\n"), block("K", header + "AA\n") + "\n"},
        {block("K", " Proc-Type: 4,ENCRYPTED DEK-Info: AES-256-CBC,0F  AA "), block("K", header + "AA\n") + "\n"},
        {"-----BEGIN X", ""},
    };
    for (const auto& [text, expected] : cases) {
        DynamicBuffer out("old");
        normalizePEM(text, out);
        EXPECT_EQ(out.view(), expected);
    }
    zemtc::string malformed("-----BEGIN X-----AA-----END", getAllocator());
    EXPECT_EQ(messageOf([&] { formatPEMString(malformed); }), "PEM string is malformed");
}

TEST(Pem, FindsCertificatesAndTheKey) {
    const std::string trusted = block("TRUSTED CERTIFICATE", "T");
    const std::string first = block("CERTIFICATE", "1");
    const std::string rsa = block("RSA PRIVATE KEY", "R");
    const std::string text = trusted + block("EC PRIVATE KEY", "E") + first + rsa + first + trusted;
    PEMBlocks certificates(getAllocator());
    std::string_view key;
    EXPECT_EQ(parseOwnCertificatePEM(text, certificates, key), PrivateKeyType::Rsa);
    EXPECT_EQ(key, rsa);
    EXPECT_THAT(certificates, ElementsAre(first, first, trusted, trusted));
    EXPECT_EQ(messageOf([&] { parseOwnCertificatePEM(first, certificates); }),
              "No private key given in own certificate");
}

TEST(Pem, MasksWhatIsOrLooksLikeAPrivateKey) {
    const std::string body = "MC4CAQAwBQYDK2VwBCIEIJ1hsZ3v/VpguoRK9JLsLMREScVpezJpGXA7rAMcrn9g";
    const std::string wrapped = body.substr(0, 30) + ' ' + body.substr(30) + "\t";
    for (const std::string& name : {body, body.substr(0, 60), ' ' + wrapped, "----BEGIN PRIVATE KEY---- " + body,
                                    "-----Begin Private Key-----" + body, block("CERTIFICATE", "AA"), "two\nlines"s}) {
        EXPECT_STREQ(maskStoreName(name.c_str()), "***") << name;
    }
    for (const std::string& name : {body.substr(0, 59), body.substr(1), body + ".pem", "/etc/app/key.pem"s, ""s}) {
        EXPECT_EQ(maskStoreName(name.c_str()), name);
    }
}

TEST(Pem, ConvertsBetweenTextAndDer) {
    zemtc::string pem(getAllocator());
    createPEMFromDER("certificate", ReferenceBuffer("foobar"), pem);
    EXPECT_EQ(pem.view(), block("CERTIFICATE", "\nZm9vYmFy\n"));
    DynamicBuffer der;
    normalizeCertificateFormat("\r\n "s + pem.c_str() + "\n", der);
    EXPECT_EQ(der.view(), "foobar");
    EXPECT_EQ(messageOf([&] { normalizeCertificateFormat("x", der); }), "Invalid certificate format: x");
    EXPECT_EQ(messageOf([&] { normalizeCertificateFormat(pem.c_str() + block("PRIVATE KEY", "AA"), der); }),
              "Invalid certificate format: ***");
}

TEST(CertificateTime, ReadsTheSixForms) {
    constexpr std::uint64_t NOON = 1675166400;  // 2023-01-31 12:00:00 UTC
    const std::pair<const char*, std::uint64_t> cases[] = {
        {"2301311200Z", NOON},         {"230131120007Z", NOON + 7},        {"2301311200+0130", NOON - 5400},
        {"20230131120007Z", NOON + 7}, {"230131120007-0100", NOON + 3607}, {"20230131120000+0100", NOON - 3600},
        {"700101000000Z", 0},          {"491231235959Z", 2524607999},      {"99991231235959Z", 253402300799},
    };
    for (const auto& [text, seconds] : cases) {
        EXPECT_EQ(convertGeneralizedTime(text), seconds * 1'000'000) << text;
    }
    const std::pair<std::string, const char*> refused[] = {
        {"500101000000Z", " validity: "}, {"19691231235959Z", " validity: "},         {"2301311200000", " validity: "},
        {"20230131120000.5Z", ": "},      {"700101000000+0100", " (delta > base): "}, {"", ": "},
    };
    for (const auto& [text, kind] : refused) {
        EXPECT_EQ(messageOf([time = text] { convertGeneralizedTime(time); }),
                  "Invalid time value from certificate"s + kind + text);
    }
    EXPECT_NE(messageOf([] { convertGeneralizedTime("230131\00020000Z"s); }), "nothing was thrown");
}

TEST(DsaSignature, ConvertsBetweenNumbersAndDer) {
    DynamicBuffer der;
    ASSERT_TRUE(convertDSASignatureToASN1(bytes("80 00 01"), bytes("00 00 7F"), der));
    EXPECT_EQ(hexOf(der), "30 09 02 04 00 80 00 01 02 01 7F");
    DynamicBuffer r("old");
    DynamicBuffer s;
    ASSERT_TRUE(convertDSASignatureFromASN1(der, r, s));
    EXPECT_EQ(hexOf(r) + "," + hexOf(s), "80 00 01,00 00 7F");

    EXPECT_FALSE(convertDSASignatureToASN1(bytes("01"), bytes("01 02"), der));
    for (const char* shape : {"", "31 06 02 01 01 02 01 01", "30 03 02 01 01", "30 06 02 01 01 04 01 01"}) {
        EXPECT_FALSE(convertDSASignatureFromASN1(bytes(shape), r, s)) << shape;
    }
    EXPECT_NE(messageOf([&] { convertDSASignatureFromASN1(bytes("30 06 02 01 00 02 01 01"), r, s); }),
              "nothing was thrown");
}

TEST(CryptoUtil, HashesAndComparesTexts) {
    zemtc::string digest(getAllocator());
    computeHash("abc", digest);
    EXPECT_EQ(digest.view(), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_TRUE(safe_strncmp("abc", "abcd", 3));
    EXPECT_FALSE(safe_strncmp("abc", "abc", 3));
    EXPECT_FALSE(safe_strncmp("ab", "abcd", 3));
}

TEST(Der, WritesNestedElements) {
    ASN1::Sequence outer(getAllocator());
    outer.addNull();
    outer.addBoolean(true);
    outer.addBitString(bytes("FF"), 3);
    outer.addBitStringWithSequence()->addInteger(bytes("80"), false);
    outer.addOctetStringWithSequence()->addObjectIdentifier("2.999. +3x");
    outer.addContextSpecificTag(2)->setElement(
        zemtc::make_shared<ASN1::Element, ASN1::Integer>(getAllocator(), getAllocator()));
    EXPECT_EQ(encoded(outer),
              "30 1F 05 00 01 01 FF 03 02 03 F8 03 06 00 30 03 02 01 80 04 07 30 05 06 03 88 37 03 A2 03 02 01 00");
    outer.addSequence();
    EXPECT_EQ(messageOf([&] { encoded(outer); }), "Sequence cannot be empty");
}

TEST(Der, ReadsTheLengthsThatItWrites) {
    for (const auto& [length, head] :
         {std::pair{0, "04 00"}, {127, "04 7F"}, {128, "04 81 80"}, {256, "04 82 01 00"}}) {
        const std::string value(length, 'x');
        const std::string der = encoded(ASN1::OctetString(getAllocator(), ReferenceBuffer(value.c_str())));
        EXPECT_THAT(der, StartsWith(head));
        const DynamicBuffer twice = bytes(der + der);
        zemtc::vector<ASN1::ElementReference> elements(getAllocator());
        ASN1::ElementReference::readMultipleElements(twice, elements);
        ASSERT_EQ(elements.size(), 2U);
        EXPECT_EQ(elements[1].getContent().view(), value);
    }
    for (const char* malformed : {"", "30", "30 80 00", "04 83 01 00 00", "04 05 01 02", "04 82 01"}) {
        EXPECT_NE(messageOf([&] { ASN1::ElementReference::readSingleElement(bytes(malformed)); }),
                  "nothing was thrown");
    }
}

TEST(Der, EncodesObjectIdentifiers) {
    using Common = ASN1::ObjectIdentifier::CommonValues;
    const std::pair<const char*, const Buffer*> known[] = {
        {"1.2.840.113549.1.1.1", &Common::rsaEncryption},
        {"1.2.840.10045.2.1", &Common::ecPublicKey},
        {"1.2.840.10045.3.1.7", &Common::secp256r1},
        {"1.3.132.0.34", &Common::secp384r1},
        {"1.3.132.0.35", &Common::secp521r1},
        {"1.3.101.112", &Common::ed25519},
        {"1.3.101.113", &Common::ed448},
    };
    ASN1::ObjectIdentifier identifier(getAllocator());
    for (const auto& [text, content] : known) {
        identifier.setValue(text);
        EXPECT_EQ(hexOf(identifier.getContent()), hexOf(*content));
    }
    identifier.setValue("0.0.99999999999999999999999");
    EXPECT_EQ(encoded(identifier), "06 0B 00 81 FF FF FF FF FF FF FF FF 7F");
    for (const char* refused : {"", "1", "3.1", "1.40", "1.2.", "1..2", "1.-2", "2.18446744073709551615"}) {
        EXPECT_NE(testing::messageOf<zemtc::invalid_argument>([&] { identifier.setValue(refused); }),
                  "nothing was thrown")
            << refused;
    }
}

}  // namespace
}  // namespace Crypto
