// TLS and AES through the provider, against libssl called directly. Both talk to one echo server on the loopback.
// Links: talvo_crypto OpenSSL::SSL

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "Crypto/Shared/SSL/Filter.hpp"
#include "benchmarks/comparison.hpp"
#include "testing/certificates.hpp"
#include "testing/plain_stream.hpp"
#include "testing/temporary_directory.hpp"

namespace {

using Crypto::getAllocator;
using Crypto::SSL::Filter;
using Context = std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)>;
using Connection = std::unique_ptr<SSL, void (*)(SSL*)>;

constexpr int ON = 1;
constexpr std::size_t MEGABYTE = 1 << 20;

/// Answers each request of 100 bytes with as many bytes as its first four say. Runs until the process ends.
sockaddr_in startServer(const testing::TestCertificate& identity) {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof address;
    const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
    ::setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &ON, sizeof ON);
    if (::bind(listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(listener, 16) != 0) {
        throw std::runtime_error("no listener");
    }
    ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
    SSL_CTX_use_certificate(context, identity.certificate());
    SSL_CTX_use_PrivateKey(context, identity.key());

    const auto serve = [context](int socket) {
        static const std::vector<char> answer(64 * MEGABYTE);
        const Connection connection(SSL_new(context), SSL_free);
        SSL_set_fd(connection.get(), socket);
        SSL_set_accept_state(connection.get());
        for (int request[25]; SSL_read(connection.get(), request, sizeof request) > 0;) {
            SSL_write(connection.get(), answer.data(), request[0]);
        }
        ::close(socket);
    };
    std::thread([=] {
        for (;;) {
            std::thread(serve, ::accept(listener, nullptr, nullptr)).detach();
        }
    }).detach();
    return address;
}

/// Doesn't block, and waits by `poll`.
struct Socket : testing::PlainStream {
    explicit Socket(const sockaddr_in& address) {
        ::setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &ON, sizeof ON);
        static_cast<void>(::connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address));
        await(POLLOUT);
    }
    ~Socket() override { ::close(descriptor); }

    void await(short event) const {
        pollfd wanted{descriptor, event, 0};
        ::poll(&wanted, 1, -1);
    }
    std::int64_t put(const void* data, std::size_t length) override { return ::send(descriptor, data, length, 0); }
    std::int64_t take(void* buffer, std::size_t size) override {
        std::int64_t count = 0;
        while ((count = ::recv(descriptor, buffer, size, 0)) < 0 && errno == EAGAIN) {
            await(POLLIN);
        }
        return count;
    }

    const int descriptor = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
};

struct Target {
    sockaddr_in address;
    std::string trustStore;
    bool usesDefaultStore = false;
};

std::vector<char> g_room(64 * MEGABYTE);

struct OurClient {
    explicit OurClient(const Target& target) : socket(target.address) {
        const Crypto::ConfigurationHndl configuration = Crypto::Configuration::create(getAllocator());
        configuration->setNewExternalConfiguration(nullptr, "", target.trustStore.c_str(), nullptr);
        configuration->setClientOpenSSLDefaultStoreUsed(target.usesDefaultStore);
        configuration->setHostname("localhost");
        filter = Filter::create(&socket, Filter::Type::Initiator, Crypto::SSL::ContextType::EXTERNAL, configuration,
                                getAllocator());
        filter->setTimeout(support::NO_TIMEOUT);
        filter->connect();
    }

    void fetch(int size) const {
        const int request[25] = {size};
        std::int64_t elapsed = 0;
        filter->send(request, sizeof request, elapsed);
        for (std::int64_t done = 0; done < size;) {
            done += filter->receive(g_room.data() + done, size - done, elapsed);
        }
    }

    Socket socket;
    zemtc::auto_ptr<Filter> filter;
};

struct TheirClient {
    explicit TheirClient(const Target& target) : socket(target.address) {
        SSL_CTX_load_verify_locations(context.get(), target.trustStore.c_str(), nullptr);
        if (target.usesDefaultStore) {
            SSL_CTX_set_default_verify_paths(context.get());
        }
        SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
        connection.reset(SSL_new(context.get()));
        SSL_set1_host(connection.get(), "localhost");
        SSL_set_fd(connection.get(), socket.descriptor);
        while (SSL_connect(connection.get()) != 1) {
            socket.await(POLLIN);
        }
    }

    void fetch(int size) const {
        const int request[25] = {size};
        SSL_write(connection.get(), request, sizeof request);
        for (int done = 0; done < size;) {
            const int count = SSL_read(connection.get(), g_room.data() + done, size - done);
            count > 0 ? void(done += count) : socket.await(POLLIN);
        }
    }

    Socket socket;
    Context context{SSL_CTX_new(TLS_client_method()), SSL_CTX_free};
    Connection connection{nullptr, SSL_free};
};

void compareConnections() {
    const testing::TemporaryDirectory directory;
    Target target{startServer(testing::TestCertificate({.issuer = &testing::testAuthority()})),
                  directory.write("trust.pem", testing::testAuthority().pem())};
    const OurClient ours(target);
    const TheirClient theirs(target);
    bench::compare(
        {"receive 64 MB", "SSL_read", 0.6}, [&] { ours.fetch(64 * MEGABYTE); }, [&] { theirs.fetch(64 * MEGABYTE); });
    bench::compare(
        {"round trip of 100 bytes", "SSL_read", 0.7}, [&] { ours.fetch(100); }, [&] { theirs.fetch(100); });
    for (const bench::Goal& goal : {bench::Goal{"open", "libssl", 0.7}, {"open with the default store", "libssl"}}) {
        bench::compare(
            goal, [&] { OurClient(target).fetch(8); }, [&] { TheirClient(target).fetch(8); });
        target.usesDefaultStore = true;
    }
}

void compareCiphers() {
    using namespace Crypto::Ciphers;
    const std::uint8_t key[32] = {};
    std::vector<std::uint8_t> data(MEGABYTE);
    zemtc::auto_ptr<SymmetricCipherImpl> ours;
    Crypto::Provider::Provider::getInstance()->createSymmetricCipher(ours, Type::AES256, Mode::CBC, Operation::Encrypt,
                                                                     true);
    ours->init(key, sizeof key);
    ours->setIv(key, 16);
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> theirs(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    EVP_EncryptInit_ex(theirs.get(), EVP_aes_256_cbc(), nullptr, key, key);
    std::size_t room = MEGABYTE;
    int written = 0;
    bench::compare(
        {"AES-256-CBC of 1 MB", "EVP_EncryptUpdate", 0.9},
        [&] { ours->update(data.data(), MEGABYTE, data.data(), room); },
        [&] { EVP_EncryptUpdate(theirs.get(), data.data(), &written, data.data(), MEGABYTE); });
}

void comparePemSizes() {
    std::string text;
    for (const std::string certificate = testing::testAuthority().pem(); text.size() < 10 * MEGABYTE;) {
        text += certificate;
    }
    const auto process = [&](std::size_t size) {
        Crypto::DynamicBuffer normalized;
        Crypto::CryptoUtil::PEMBlocks blocks(getAllocator());
        Crypto::CryptoUtil::normalizePEM({text.data(), size}, normalized);
        Crypto::CryptoUtil::parseCertificates(normalized.view(), blocks);
    };
    bench::compare(
        {"normalize and split 10 MB of PEM", "1 MB", 1.0 / 15}, [&] { process(10 * MEGABYTE); },
        [&] { process(MEGABYTE); });
}

}  // namespace

void bench::run() {
    std::signal(SIGPIPE, SIG_IGN);
    compareConnections();
    compareCiphers();
    comparePemSizes();
}
