#include "Crypto/Shared/Common/Exception.hpp"

#include <gmock/gmock.h>

#include <cerrno>
#include <typeinfo>

#include "Crypto/Shared/Common/Allocator.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "testing/expect_error.hpp"
#include "testing/skip.hpp"
#include "zemt/sstream.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace Crypto {
namespace {

constexpr Exception::ErrorCode someCode{300013};

/// `error` is thrown as `Thrown`, and travels under `typeId` to arrive as `Rebuilt`.
template <class Thrown, class Rebuilt = Thrown>
void expectTypes(const Exception& error, unsigned short typeId) {
    SCOPED_TRACE(typeid(error).name());
    try {
        zemtc::tThrow(error);
    } catch (const Exception& caught) {
        caught.mark_processed();
        EXPECT_EQ(typeid(caught), typeid(Thrown));
        EXPECT_EQ(caught.error_no(), error.error_no());
    }

    zemtc::stringstream stream(getAllocator());
    error.store_type(stream);
    EXPECT_EQ(zemtc::exception::read_int(stream), 0xFACE0000 + typeId);
    const auto rebuilt = zemtc::exception_by_type(typeId)(stream, getAllocator());
    const zemtc::exception& object = *rebuilt;
    EXPECT_EQ(typeid(object), typeid(Rebuilt));
}

TEST(CryptoException, IsThrownAndTransportedAsItsNearestRegisteredClass) {
    expectTypes<Exception>(MissingPrivateKeyException("", "f", 1), 200);
    expectTypes<Exception>(RootKeysBackupException("", "f", 1, someCode), 200);
    expectTypes<SSLException, Exception>(SSLException("", someCode, "f", 1, 7, true), 200);
    expectTypes<RootKeyStoreException>(RootKeyStorePropagationException("", "f", 1, nullptr), 201);
    expectTypes<RootKeyStoreRecordNotFoundException>(RootKeyStoreRecordNotFoundException("", "f", 1, nullptr, 2), 202);
    expectTypes<RootKeyStoreInvalidFormatException>(RootKeyStoreInvalidFormatException("", "f", 1, nullptr, 2), 203);
    expectTypes<RootKeyStoreInvalidGlobalKeyException>(RootKeyStoreInvalidGlobalKeyException("", "f", 1, nullptr, 2),
                                                       204);
    expectTypes<RootKeyManagerKeyException>(RootKeyManagerKeyException("", "f", 1, someCode), 205);
    expectTypes<RootKeyManagerKeyStoreException>(RootKeyManagerKeyStoreException("", "f", 1, someCode), 206);
}

TEST(CryptoException, KeepsThePlimsecCodeWhenThrown) {
    try {
        zemtc::tThrow(RootKeyStoreRecordExistsException("", "f", 1, nullptr));
    } catch (const RootKeyStoreException& error) {
        error.mark_processed();
        EXPECT_EQ(error.getPlimsecErrorCode(), -1);
    }
}

TEST(CryptoException, FillsInItsFixedText) {
    const zemtc::string name("S", getAllocator());
    const auto expectText = [](const Exception& error, int number, testing::Matcher<std::string> text) {
        EXPECT_EQ(error.error_no(), number);
        EXPECT_THAT(testing::messageOf<Exception>([&] { zemtc::tThrow(error); }), text);
    };
    expectText(PSEStoreDoesNotExistException(name, "f", 1), 301125, "No PSE store entry with name S found");
    expectText(PSEStoreDoesNotExistException(7, "f", 1), 301125, "No PSE store entry with ID 7 found");
    expectText(PSEStoreAssignedCredentialException(name, "f", 1), 301217,
               testing::MatchesRegex("PSE store associated with credentials.*pseStoreName.*S.*"));
    expectText(CertificateDoesNotExistException(7, "f", 1), 301114, "Certificate with ID 7 does not exist");
    expectText(CertificateDoesNotExistException(name, "f", 1), 301114, "Certificate with name 'S' does not exist");
    expectText(CertificateAlreadyExistsException("$certID$ $identifier$", UINT64_MAX, "x", "f", 1), 301115, "-1 x");
    expectText(PublicKeyDoesNotExistException(name, "f", 1), 301206, "No public key with name S found");
    expectText(PublicKeyDoesNotExistException(7, "f", 1), 301206, "No public key with ID 7 found");
    expectText(CertificateFileAccessException("a.pem", ENOENT, "f", 1), 301227,
               testing::onWindows ? "Failed to access certificate file at a.pem: rc=2 (File not found)"
                                  : "Failed to access certificate file at a.pem: rc=2 (No such file or directory)");
}

TEST(SSLException, TellsServerErrorsByTheLibraryCode) {
    const auto isServerError = [](std::int32_t code) {
        const SSLException error("", someCode, "f", 1, code, false);
        error.mark_processed();
        return error.isServerError();
    };
    for (const std::int32_t code : {0x20000100, 0x20000305, 0x2000030C, 0x2000030E, 0x20001116}) {
        EXPECT_FALSE(isServerError(code)) << std::hex << code;
    }
    for (const std::int32_t code : {-1, 0, 0x200000FF, 0x2000030D, 0x20000511, 0x20001117}) {
        EXPECT_TRUE(isServerError(code)) << std::hex << code;
    }
}

TEST(CryptoTopics, AreRegisteredAtLoadTime) {
    EXPECT_EQ(DiagnoseClient::DiagTopic::findByKey("Crypto"), &TRACE_CRYPTO);
    EXPECT_EQ(DiagnoseClient::DiagTopic::findByKey("Ferrocrypt"), &TRACE_FCX);
}

}  // namespace
}  // namespace Crypto
