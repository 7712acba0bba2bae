// The store's files and operations. The files are made here by hand, with OpenSSL's digests and cipher.
#include <openssl/hmac.h>
#include <openssl/sha.h>
#include <sys/stat.h>

#include "Interfaces/SecureStore/impl/StoreFixture.hpp"
#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"
#include "kernel/pf/pfclock.h"
#include "testing/hex.hpp"
#include "testing/reference_des.hpp"
#include "testing/skip.hpp"

#ifndef _WIN32
#include <pwd.h>
#include <sys/utsname.h>
#endif

namespace {

using namespace SecureStore;
using namespace std::string_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using Bytes = std::vector<std::uint8_t>;

const Bytes DefaultKey = testing::fromHex("36e3602f252cec77 8836dad68049aac1 66c7a695d9d5d0a1");
const std::string Advice =
    "; Please stop adding key to the store until the store is repaired. Deleting corrupted key in addition to the "
    "ChangeKey command may repair the store";

std::string padded(std::string text, size_t length) {
    text.resize(length, ' ');
    return text;
}

std::string bigEndian(std::uint64_t value, int size) {
    std::string bytes;
    while (size-- > 0) {
        bytes += static_cast<char>(value >> 8 * size);
    }
    return bytes;
}

std::string asText(const Bytes& bytes) {
    return {bytes.begin(), bytes.end()};
}

Bytes asBytes(const std::string& text) {
    return {text.begin(), text.end()};
}

const std::string SomeWriter = bigEndian(1700000000, 8) + padded("alice", 24) + padded("wonderland", 24);

/// An encrypted payload; `random` stands for salt and filler.
std::string sealed(const Bytes& key, const std::string& value, char random = '\x5A', std::uint32_t claimedLength = 0) {
    const std::string head = std::string(8, random) + bigEndian(claimedLength != 0 ? claimedLength : value.size(), 4);
    const std::string tail = value + std::string((128 - (32 + value.size()) % 128) % 128, random);
    Bytes digest(20);
    SHA1(asBytes(head + tail).data(), head.size() + tail.size(), digest.data());
    return asText(testing::innerCbc(key, asBytes(head + asText(digest) + tail)));
}

const std::string Plain = "\1\0"s;
const std::string Encrypted = "\0\0"s;

std::string record(const std::string& key, const std::string& payload, const std::string& flags = Plain,
                   const std::string& writer = SomeWriter) {
    const std::string header = padded(key, 64) + writer + '\0' + flags + std::string(9, '\0');
    const Bytes checksumKey = testing::fromHex("5bed78b17957b646 ef1268fb3e974bf4");
    Bytes checksum(20);
    HMAC(EVP_sha1(), checksumKey.data(), 16, asBytes(header + payload).data(), header.size() + payload.size(),
         checksum.data(), nullptr);
    return "qsecPlimData" + bigEndian(176 + payload.size(), 4) + '\1' + std::string(7, '\0') + header +
           asText(checksum) + payload;
}

std::string patched(std::string bytes, size_t offset, const std::string& patch) {
    return bytes.replace(offset, patch.size(), patch);
}

std::string deleted(const std::string& record) {
    return patched(record, 144, "\1");
}

std::string keyFile(const Bytes& key, const std::string& writer = SomeWriter) {
    return "qsecPlimKey\1" + asText(key) + writer;
}

class Store : public testing::StoreFixture {
protected:
    /// The environment block that this process must have written at `offset` of a file.
    std::string ownBlock(const char* file, size_t offset) const {
        const std::string stored = directory.read(file).substr(offset, 8);
        EXPECT_LE(bigEndian(m_start, 8), stored);
        EXPECT_LE(stored, bigEndian(std::time(nullptr), 8));
#ifndef _WIN32
        utsname system{};
        uname(&system);
        const passwd* const user = getpwuid(getuid());
        return stored + padded(user != nullptr ? user->pw_name : "", 24) + padded(padded(system.nodename, 23), 24);
#else
        char host[24];
        Quenda_NiMyHostName(host, sizeof host);
        return stored + padded(std::getenv("USERNAME"), 24) + padded(host, 24);
#endif
    }

    static std::string listed() {
        const CallPlimsecList list;
        std::string text = std::to_string(list.rc()) + ", " + std::to_string(list->out_nDeletedRecords) + " deleted:";
        for (size_t i = 0; i < list->out_nActiveRecords; ++i) {
            text += " "s + list->out_pRecords[i].pRecordKey + "=" + std::to_string(list->out_pRecords[i].status);
        }
        return text;
    }

    /// What the listing of user keys prints, with "$" for the directory.
    std::string printedKeys(int expectedRc, bool quiet = false) const {
        testing::internal::CaptureStdout();
        const int rc = CallPlimsecListZQBKeys(quiet, nullptr).rc();
        std::string text = testing::internal::GetCapturedStdout();
        EXPECT_EQ(rc, expectedRc) << text;
        for (size_t at; (at = text.find(directory.path())) != std::string::npos;) {
            text.replace(at, directory.path().size(), "$");
        }
        return text;
    }

private:
    const std::time_t m_start = std::time(nullptr);
};

// The format

TEST_F(Store, ReadsFilesThatWereWrittenByHand) {
    const std::string longKey = "A/" + std::string(62, 'K');
    directory.write(Key, patched(keyFile(storeKey(1)), 0, "no magic") + "and more");
    directory.write(Data, deleted(record("A/P", "old")) + record("A/P", "plain") +
                              record("A/E", sealed(storeKey(1), "secret"), Encrypted) +
                              record(longKey, sealed(DefaultKey, std::string(300, 'v')), Encrypted));
    const struct {
        std::string key;
        std::string value;
        bool plain;
        size_t position;
        int keyKind;
    } cases[] = {
        {"A/P", "plain", true, 2, 2},
        {"A/E", "secret", false, 3, 1},
        {longKey + "AND_MORE", std::string(300, 'v'), false, 4, 2},
    };
    for (const auto& c : cases) {
        const CallPlimsecGet call(c.key.c_str(), nullptr);
        ASSERT_EQ(outcomeOf(call), Outcome(0));
        EXPECT_EQ(call->out_pValue, c.value);
        EXPECT_EQ(call->out_wasPlaintext, c.plain);
        EXPECT_EQ(call->out_position, c.position);
        EXPECT_EQ(call->out_pRecordInfo->keyKind, c.keyKind);
        EXPECT_EQ(std::string(reinterpret_cast<char*>(call->out_pRecordInfo->pAttributes), 57), SomeWriter + '\xFA');
    }
    EXPECT_EQ(tryGet("A/X"), Outcome(1, "Record with key 'A/X' not found in secure storage"));
}

TEST_F(Store, WritesTheFilesThatWouldBeWrittenByHand) {
    std::string expected;
    const auto expectAppended = [&](const char* key, const std::string& payload, const std::string& flags) {
        expected += record(key, payload, flags, ownBlock(Data, expected.size() + 88));
        EXPECT_EQ(directory.read(Data), expected) << key;
    };
    ASSERT_EQ(put("A/P", "one"), Outcome(0));
    expectAppended("A/P", "one", Plain);
    for (const size_t length : {0, 96, 97}) {
        const std::string key = "A/" + std::to_string(length);
        put(key, std::string(length, 's'), false);
        expectAppended(key.c_str(), sealed(DefaultKey, std::string(length, 's'), '\0'), Encrypted);
    }
    put("A/P", "");
    expected = deleted(expected);
    expectAppended("A/P", "", Plain);
    EXPECT_EQ(get("A/P"), "");
    EXPECT_EQ(expected.size(), 5 * 176 + 3 + 128 + 128 + 256u);
}

TEST_F(Store, SaltsWhatItEncryptsUnlessItIsInAHurry) {
    pfset_adjust(10, 0);
    configure(false);
    put("A/1", "secret", false);
    put("A/2", "secret", false);
    const std::string data = directory.read(Data);
    EXPECT_NE(data.substr(176, 8), data.substr(304 + 176, 8));
    EXPECT_EQ(get("A/2"), "secret");
}

TEST_F(Store, AnInstallationCanHaveItsOwnDefaultKey) {
    Quenda_qsecPlimsecSetDefaultKey(storeKey(7).data());
    put("A/E", "secret", false);
    Quenda_qsecPlimsecSetDefaultKey(nullptr);
    EXPECT_EQ(directory.read(Data).substr(176), sealed(storeKey(7), "secret", '\0'));
    EXPECT_THAT(tryGet("A/E").text, HasSubstr("encryption key but the key file can no longer be found; when"));
    directory.write(Key, keyFile(storeKey(8)));
    EXPECT_THAT(tryGet("A/E").text, HasSubstr("encryption key that was different from the current one; when"));
    EXPECT_EQ(get("A/E"), "<-5>");
}

TEST_F(Store, FindsRecordsAcrossTheBlocksInWhichItReads) {
    std::string data;
    for (int i = 0; i < 700; ++i) {
        data += record("A/" + std::to_string(i), std::string(i % 100 == 99 ? 98464 : i % 40, 'a' + i % 26));
    }
    directory.write(Data, data);
    EXPECT_EQ(get("A/699"), std::string(98464, 'x'));
    EXPECT_EQ(compact(), Outcome(0));
    EXPECT_TRUE(directory.read(Data) == data);
}

#ifndef _WIN32
TEST_F(Store, FilesHaveTheirModeWhateverTheMask) {
    for (const mode_t mask : {0, 0277}) {
        std::filesystem::remove(directory.path(Lock));
        setFiles({});
        const mode_t former = umask(mask);
        put("A/E", "secret", false);
        convertTo(1);
        umask(former);
        for (const char* name : {Data, Key, Lock}) {
            EXPECT_EQ(std::filesystem::status(directory.path(name)).permissions(), std::filesystem::perms(0640));
        }
    }
}
#endif

// Refusals

TEST_F(Store, ChecksKeysAndValuesBeforeItTouchesAFile) {
    const std::string tooLong = "A/" + std::string(63, 'K');
    const std::string noSlash =
        "\" either does not contain a \"/\" character at all or it contains it at the very first";
    const struct {
        Outcome outcome;
        int rc;
        std::string text;
    } cases[] = {
        {put(tooLong, ""), -1, "K\" is longer than the permitted length of 64 characters"},
        {erase(tooLong), -1, "K\" is longer than the permitted length of 64 characters"},
        {put("A/%s", ""), -1, "Record key \"A/%s\" contains illegal character at index 2. Allowed are only \"ABC"},
        {put("/A/B", ""), -1, noSlash},
        {put("AB", ""), -1, noSlash},
        {put("A/", std::string(32769, 'v')), 2, "permitted length of 32768 characters for plaintext character data"},
        {put("A/", std::string(129, 'v'), false), 2, "permitted length of 128 characters for encrypted character data"},
        {tryGet("A/"), 1, "Data file \"" + directory.path(Data) + "\" cannot be opened for read"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.outcome.rc, c.rc) << c.text;
        EXPECT_THAT(c.outcome.text, HasSubstr(c.text));
    }
    EXPECT_TRUE(std::filesystem::is_empty(directory.path()));

    EXPECT_EQ(put("A/", std::string(32768, 'v')), Outcome(0));
    EXPECT_EQ(put("A/", std::string(128, 'v'), false), Outcome(0));
    EXPECT_EQ(erase("A/"), Outcome(0));
    EXPECT_EQ(erase("A/"), Outcome(1, "Record with key 'A/' not found in secure storage"));
}

TEST_F(Store, NeedsAllOfItsConfiguration) {
    const char* const kept = Quenda_qsecPlimsecSetConfiguration("ZQB", "", "keys");
    EXPECT_STREQ(Quenda_qsecPlimsecSetConfiguration("ZQB", "", kept), "keys");
    const Outcome incomplete(
        -2,
        "Not all configuration data (systemname, datapath, keypath) could be determined from profile or environment");
    EXPECT_EQ(qsecplimsec_touch(), -1);
    for (const Outcome& outcome : {put("A/B", ""), tryGet("A/B"), compact(), outcomeOf(CallPlimsecList())}) {
        EXPECT_EQ(outcome, incomplete);
    }
}

TEST_F(Store, NamesTheDamageThatItMeets) {
    const std::string first = record("A/1", "1234");
    const std::string good = record("A/2", "5678");
    const std::pair<std::string, std::string> cases[] = {
        {good.substr(0, 23), "Premature end of file when reading record header at offset 180"},
        {patched(good, 11, "A"), "Corrupted preamble found at offset 180"},
        {patched(good, 12, bigEndian(98641, 4)), "Corrupted record length found at offset 180"},
        {patched(good, 12, bigEndian(0x80000000, 4)), "Corrupted record length found at offset 180"},
        {patched(good, 12, bigEndian(175, 4)), "Corrupted record length found at offset 180"},
        {patched(good, 12, bigEndian(0, 4)), "Corrupted record length found at offset 180"},
        {patched(good, 16, "\2"), "Corrupted record type indicator found at offset 180"},
        {good.substr(0, 175), "Truncated record header found at offset 180"},
        {good.substr(0, 179), "Premature end of file when reading 4 bytes of payload data for the 'A/2' record"},
        {record("A/%n", "5678").substr(0, 179), "Failed seeking pass the 'A/%n' record"},
        {patched(good, 176, "0"), "Checksum over data header and payload is incorrect for the 'A/2' record"},
        {record("A/2", "", Encrypted), "Payload length of the encrypted 'A/2' record is not a multiple of 128"},
        {record("A/2", "5678", Encrypted), "Payload length of the encrypted 'A/2' record is not a multiple of 128"},
        {record("A/2", sealed(DefaultKey, std::string(32769, 'v')), Encrypted),
         "Read data length 32769 for the 'A/2' record; It is bigger than the expected maximum value"},
    };
    for (const auto& [second, message] : cases) {
        directory.write(Data, first + second);
        EXPECT_EQ(tryGet("A/2"),
                  Outcome(-6, "Record with key 'A/2' not found in secure storage <-- " + message + Advice));
        EXPECT_EQ(get("A/1"), "1234");
    }
    directory.write(Data, record("A/2", sealed(DefaultKey, "v", 0, 0xFFFFFFF0), Encrypted));
    EXPECT_EQ(get("A/2"), "<-5>");
}

TEST_F(Store, NeverTakesAnUnreadableKeyFileForAMissingOne) {
    put("A/P", "plain");
    const std::string path = '"' + directory.path(Key) + '"';
    const std::string advice = ". Please backup the store directory for support activities and delete the corrupted " +
                               path + " file and the associated \"" + directory.path(Data) + "\" file";

    directory.write(Key, keyFile(storeKey(1)).substr(0, 91));
    EXPECT_EQ(tryGet("A/P"), Outcome(-6, "Key file " + path + " has unexpected length" + advice, true));
    directory.write(Key, patched(keyFile(storeKey(1)), 11, "\2"));
    EXPECT_EQ(compact(), Outcome(-6, "Key file " + path + " has wrong type code" + advice, true));
    EXPECT_FALSE(exists(DataBackup));

    testing::skipOnWindows("no symbolic links");
    std::filesystem::remove(directory.path(Key));
    std::filesystem::create_symlink(Key, directory.path(Key));
    EXPECT_EQ(put("A/E", "secret", false),
              Outcome(-6, "Key file " + path + " exists but cannot be opened for reading"));
}

TEST_F(Store, RefusesEverythingWhileBackupsAreLeftOver) {
    const std::string data = record("A/P", "plain");
    const std::pair<Files, std::string> cases[] = {
        {{{Data, data}, {DataBackup, ""}}, "Previous Delete operation was incomplete"},
        {{{Data, data}, {KeyBackup, ""}}, "Previous ChangeKey operation was intreuppted near the end"},
        {{{DataBackup, ""}, {KeyBackup, ""}}, "Previous ChangeKey operation was incomplete and left behind a pair"},
    };
    for (const auto& [remnants, message] : cases) {
        setFiles(remnants);
        EXPECT_THAT(printedKeys(-6), testing::AllOf(HasSubstr("\nERROR: " + message), EndsWith(".\n\n")));
        for (const Outcome& outcome : {tryGet("A/P"), outcomeOf(CallPlimsecList()), compact(), put("A/P", "new")}) {
            EXPECT_TRUE(outcome.rc == -6 && outcome.fatal) << outcome;
            EXPECT_THAT(outcome.text, StartsWith(message));
        }
        EXPECT_EQ(qsecplimsec_removeRemnant(), 0);
        EXPECT_EQ(put("A/P", "new"), Outcome(0));
    }
}

// The error text

TEST_F(Store, MessagesAreNewestFirstAndEndWithTheRequest) {
    const std::string large(5000, 'x');
    for (const std::string& message : {"first one"s, "first"s, large, "last"s, "last"s}) {
        qsecplimsec_trace(1, "%s", message.c_str());
    }
    EXPECT_EQ(put("A/P", ""), Outcome(0, "last <-- " + large + " <-- first one"));
    EXPECT_EQ(put("A/P", ""), Outcome(0, ""));
}

TEST_F(Store, DebugLinesFollowTheScan) {
    directory.write(Data, record("A/1", "1234"));
    qsecPlimsecGetRecordAPI* const request = Quenda_qsecPlimsecGetRecordAPIGet();
    request->in_pRecordKey = "A/2\t";
    request->in_debug = 1;
    Quenda_qsecPlimsecGetRecord(request);
    std::istringstream text(request->out_pProcessingInfo->pErrorText + " <-- "s);
    Quenda_qsecPlimsecGetRecordAPIRelease(request);

    std::string lines;
    std::string line;
    for (std::getline(text, line); std::getline(text, line);) {
        const size_t start = line.find(": ") + 2;
        lines.insert(0, line.substr(start, line.size() - start - 5) + "\n");
    }
    EXPECT_EQ(lines, R"(fseekRet=0 seeking eof for sizing
ftellRet=180 telling eof position
fseekRet=0 seeking the start
expectedDataFileSize=180
ftellRet=0 filePosRecordBegin
freadRet=24 expect record header size 24
recordLength=180 ICM15
freadRet=152 number of 152 byte data header
ident=A/1 in dataHeader
creationGMT=2023-11-14 22:13:20 in dataHeader
user=alice in dataHeader
hostname=wonderland in dataHeader
dataHeader.isDeleted=0
dataHeader.isStoredAsPlaintext=1
dataHeader.isBinaryData=0
ftellRet=176
pCallbackComm->getRecord.outPos=1
missed ident[2]: 2(x32) vs 1(x31)
missed ident[3]: (x9) vs (x20)
rc=0 callback result
callbackExitLoop=0
nextRecordPos=180 advanced
fseekRet=0 SEEK_END
ftellRet=180
fseekRet=0 SEEK_SET
ftellRet=180 filePosRecordBegin
freadRet=0 expect record header size 24
ftellRet=180 after fread returned 0
pCallbackComm->getRecord.outPos=2
rc=1 final callback result
)");
}

// The list of records

TEST_F(Store, ListsTheRecordsBeforeAnyDamageWithTheirStatus) {
    EXPECT_EQ(CallPlimsecList()->out_pRecords, nullptr);
    EXPECT_EQ(listed(), "0, 0 deleted:");
    directory.write(Data, "");
    EXPECT_NE(CallPlimsecList()->out_pRecords, nullptr);

    const std::string secret = sealed(DefaultKey, "secret");
    directory.write(Data, record("A/1", "x") + deleted(record("A/D", "x")) + record("A/2", secret, Encrypted) +
                              record("A/3", "x", "\1\1") + record("A/4", secret, "\0\1"s) +
                              record("A/5", sealed(storeKey(1), "x"), Encrypted) +
                              patched(record("A/6", "x"), 176, "y") + "?" + record("A/7", "x"));
    EXPECT_EQ(listed(), "-6, 1 deleted: A/1=1 A/2=2 A/3=3 A/4=4 A/5=5 A/6=6");
    const CallPlimsecList list;
    EXPECT_EQ(list->out_pRecords[0].creationTime, 1700000000);
    EXPECT_EQ(list->out_pKeyFilePath, directory.path(Key));
}

// Conversion

TEST_F(Store, ConversionDropsWhatWasDeletedAndEncryptsTheRestAnew) {
    const std::string plain = record("A/P", "a\0b"s, "\1\1");
    const std::string lost = record("A/L", sealed(storeKey(9), "lost"), Encrypted);
    const auto secrets = [](const Bytes& first, const Bytes& second, const Bytes& third, char random) {
        return record("A/1", sealed(first, "one", random), Encrypted) +
               record("A/2", sealed(second, "two", random), Encrypted) +
               record("A/3", sealed(third, "three", random), Encrypted);
    };
    const std::string kept = plain + lost + secrets(storeKey(1), DefaultKey, storeKey(2), 'r');
    setFiles({{Data, deleted(record("A/P", "qsecPlimData")) + kept}, {Key, keyFile(storeKey(1))}});
    std::filesystem::create_hard_link(directory.path(Data), directory.path("link"));

    EXPECT_EQ(compact(), Outcome(0));
    EXPECT_EQ(files(), (Files{{Data, kept}, {"link", kept}, {Key, keyFile(storeKey(1))}}));

    const CallPlimsecConvert call(storeKey(2).data());
    EXPECT_EQ(call.rc(), 0);
    EXPECT_THAT(call.info().pErrorText, StartsWith("Record \"A/L\" was inserted with an encryption key"));
    EXPECT_EQ(std::tuple(call->out_nPlainConverted, call->out_nEncryptedConverted, call->out_nUnreadable),
              std::tuple(1, 3, 1));
    const std::string converted = plain + lost + secrets(storeKey(2), storeKey(2), storeKey(2), '\0');
    EXPECT_EQ(files(), (Files{{Data, converted}, {"link", converted}, {Key, keyFile(storeKey(2), ownBlock(Key, 36))}}));
}

TEST_F(Store, TheKeyStaysWhenNothingCouldBeRead) {
    const Files before{{Data, record("A/L", sealed(storeKey(9), "lost"), Encrypted)}, {Key, keyFile(storeKey(1))}};
    setFiles(before);
    const Outcome outcome = convertTo(2);
    EXPECT_EQ(outcome.rc, -5);
    EXPECT_THAT(outcome.text, StartsWith("No encrypted record in the secure storage could be successfully converted"));
    EXPECT_EQ(files(), before);
}

TEST_F(Store, AnEmptyStoreGetsOnlyAKeyFile) {
    EXPECT_EQ(convertTo(1), Outcome(0));
    EXPECT_EQ(convertTo(2), Outcome(0));
    EXPECT_EQ(files(), (Files{{Key, keyFile(storeKey(2), ownBlock(Key, 36))}}));
}

TEST_F(Store, ConversionRepairsATornLastRecord) {
    const std::string whole = record("A/1", "1234");
    const std::string last = record("A/2", "5678");
    for (const std::string& torn : {last.substr(0, 5), last.substr(0, 100), last.substr(0, 179),
                                    deleted(last).substr(0, 179), std::string(5000, '\0')}) {
        directory.write(Data, whole + torn);
        EXPECT_EQ(put("A/1", "refused").rc, -6);
        const Outcome outcome = compact();
        EXPECT_EQ(outcome.rc, 0);
        EXPECT_THAT(outcome.text, EndsWith(Advice));
        EXPECT_EQ(files(), (Files{{Data, whole}}));
    }
}

TEST_F(Store, OtherDamageStopsAConversionUntilItsRecordIsDeleted) {
    const std::string first = record("A/1", "1234");
    const std::string last = record("A/3", "90");
    const Files damaged{{Data, first + patched(record("A/2", "5678"), 176, "0") + last}};
    setFiles(damaged);
    EXPECT_EQ(convertTo(1),
              Outcome(-6, "Checksum over data header and payload is incorrect for the 'A/2' record" + Advice));
    EXPECT_EQ(files(), damaged);

    EXPECT_EQ(erase("A/2"), Outcome(0));
    EXPECT_EQ(compact(), Outcome(0));
    EXPECT_EQ(directory.read(Data), first + last);
}

TEST_F(Store, APreambleBehindABrokenFrameIsFoundWhereverItLies) {
    for (size_t gap = 4084; gap < 4100; ++gap) {
        directory.write(Data, std::string(gap, '?') + record("A/1", "1234"));
        EXPECT_EQ(compact(), Outcome(-6, "Corrupted preamble found at offset 0" + Advice)) << gap;
    }
}

// The list of user keys

std::string field(const std::string& key, const std::string& value) {
    return record("ZQB/" + key, value);
}

std::string password(const std::string& name, const std::string& value = "secret", const Bytes& key = DefaultKey) {
    return record("ZQB/" + name + "/DB_PASSWORD", sealed(key, value), Encrypted);
}

TEST_F(Store, PrintsUserKeysWithoutTheirPasswords) {
    EXPECT_EQ(printedKeys(-2),
              "DATA FILE       : $/Plimsec_ZQB.DAT\nERROR: Data file \"$/Plimsec_ZQB.DAT\" does not exist.\n\n");

    directory.write(Data, field("CORVANE/TRACEFLAGS", "x") + deleted(field("A/DB_CON_ENV", "old")) +
                              field("A/DB_CON_ENV", "a:1") + field("A/DB_DATABASE_NAME", "SALES") +
                              field("A/DB_USER", std::string(300, 'u')) + password("A") + record("OTHER/KEY", "x") +
                              field("B/DB_CON_ENV", "b:%s") + field("B/DB_USER", "=x509cert") + password("B", "b.pem"));
    EXPECT_EQ(printedKeys(0),
              "DATA FILE       : $/Plimsec_ZQB.DAT\n"
              "KEY FILE \"$/Plimsec_ZQB.KEY\" DOES NOT EXIST; USING LEGACY INTERNAL KEY; CHANGEKEY IS RECOMMENDED;\n"
              "KEY A\n  ENV : a:1\n  USER: " +
                  std::string(255, 'u') +
                  "\n  DATABASE: SALES\n"
                  "KEY B\n  ENV : b:%s\n  X.509 USER\n  AUTHENTICATIONX509 TYPE: File\n  AUTHENTICATIONX509: b.pem\n"
                  "\nACTIVE RECORDS  : 9\nDELETED RECORDS : 1\n");
}

TEST_F(Store, ReportsAnIncompleteUserKeyAndGoesOn) {
    directory.write(Key, keyFile(storeKey(1)));
    const std::string head = "DATA FILE       : $/Plimsec_ZQB.DAT\nKEY FILE        : $/Plimsec_ZQB.KEY\n";
    const std::string env = field("A/DB_CON_ENV", "a:1");
    const std::string user = field("A/DB_USER", "U");
    const std::string good = field("G/DB_CON_ENV", "g:1") + field("G/DB_USER", "U") + password("G");
    const auto unexpected = [](const char* what) { return "Unexpecting a "s + what + " record at current position"; };
    const struct {
        std::string records;
        std::string missing;
        std::string cause;
    } cases[] = {
        {env, "DB_USER", unexpected("'ZQB/G/DB_CON_ENV'") + Advice},
        {env + deleted(user), "DB_USER", unexpected("deleted 'ZQB/A/DB_USER'") + Advice},
        {env + user + record("X/Y", ""), "DB_PASSWORD", unexpected("non-ZQB 'X/Y'")},
        {env + password("A"), "DB_USER", unexpected("'ZQB/A/DB_PASSWORD'") + Advice},
        {env + user + password("AA"), "DB_PASSWORD", unexpected("'ZQB/AA/DB_PASSWORD'") + Advice},
        {env + user + field("A/DB_PASSWORD", "x"), "DB_PASSWORD",
         "Expecting value of the 'ZQB/A/DB_PASSWORD' record to be encrypted instead"},
        {record("ZQB/A/DB_CON_ENV", sealed(DefaultKey, "x"), Encrypted), "DB_USER",
         "Expecting value of the 'ZQB/A/DB_CON_ENV' record to be plain text instead"},
    };
    for (const auto& c : cases) {
        directory.write(Data, c.records + good);
        const std::string goodKey = "KEY G\n  ENV : g:1\n  USER: U\n\nACTIVE RECORDS";
        EXPECT_THAT(
            printedKeys(-6),
            StartsWith(head + "\nERROR: KEY A NOT FOUND due to QSEC_PLIMSEC_RC_FILE_CORRUPTION; Record with key " +
                       "'ZQB/A/" + c.missing + "' not found in secure storage <-- " + c.cause +
                       ".\n\nIncomplete key 'A' detected. Please delete it.\n" + goodKey));
        EXPECT_THAT(printedKeys(-6, true), StartsWith(head + goodKey));
    }

    directory.write(Data, env);
    EXPECT_THAT(printedKeys(-6), HasSubstr(" <-- Unexpecting end of data file" + Advice + ".\n"));
    directory.write(Data, env + user + password("A", "secret", storeKey(9)));
    EXPECT_THAT(printedKeys(-5), HasSubstr("KEY A NOT FOUND due to QSEC_PLIMSEC_RC_INCORRECT_KEY;"));
}

}  // namespace
