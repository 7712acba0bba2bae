#include "testserver/program.hpp"

#include <charconv>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <stdexcept>

#include "testserver/server.hpp"

namespace testserver {
namespace {

constexpr char kUsage[] =
    R"(usage: testserver [--port N] [--database FILE] [--user NAME] [--method NAME] [--password-file FILE]
                  [--tls FILE] [--verbose]

  --port           the port on 127.0.0.1; any free one unless given
  --database       the SQLite file; a temporary one unless given
  --user           the name of the only user; DEMO unless given
  --method         the logon method, SCRAMPBKDF2SHA256 or SCRAMSHA256; both unless given
  --password-file  a file whose first line is the password; TALVO_TESTSERVER_PASSWORD unless given
  --tls            a PEM file with a private key and its certificates; the server then speaks nothing but TLS
  --verbose        prints a line for each request and reply
)";

void printLine(const std::string& line) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    std::cout << line << std::endl;
}

std::uint16_t parsePort(std::string_view text) {
    std::uint16_t port = 0;
    const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), port);
    if (failure != std::errc() || end != text.data() + text.size()) {
        throw std::invalid_argument("the port must be a number from 0 to 65535");
    }
    return port;
}

std::string firstLineOf(const std::string& path) {
    std::ifstream file(path);
    std::string line;
    if (!std::getline(file, line)) {
        throw std::invalid_argument("no password can be read from " + path);
    }
    if (line.ends_with('\r')) {
        line.pop_back();
    }
    return line;
}

std::string textOf(const std::string& path) {
    std::ifstream file(path);
    std::string text;
    if (!std::getline(file, text, '\0')) {
        throw std::invalid_argument("nothing can be read from " + path);
    }
    return text;
}

Settings parseArguments(const std::vector<std::string_view>& arguments) {
    Settings settings;
    settings.expectsPlainConnectOptions = false;
    settings.recordsRequests = false;
    const char* const password = std::getenv("TALVO_TESTSERVER_PASSWORD");
    User user{"DEMO", password != nullptr ? password : ""};

    for (std::size_t index = 0; index < arguments.size(); ++index) {
        const std::string option(arguments[index]);
        const auto value = [&] {
            if (++index == arguments.size()) {
                throw std::invalid_argument(option + " needs a value");
            }
            return std::string(arguments[index]);
        };
        if (option == "--port") {
            settings.port = parsePort(value());
        } else if (option == "--database") {
            settings.database = value();
        } else if (option == "--tls") {
            settings.tls = TlsSettings{.identity = textOf(value())};
        } else if (option == "--user") {
            user.name = value();
        } else if (option == "--method") {
            user.methods = {value()};
        } else if (option == "--password-file") {
            user.password = firstLineOf(value());
        } else if (option == "--verbose") {
            settings.log = printLine;
        } else {
            throw std::invalid_argument("argument " + std::to_string(index + 1) + " is not an option");
        }
    }
    if (user.methods.front() != kScramPbkdf2Sha256 && user.methods.front() != kScramSha256) {
        throw std::invalid_argument("there is no method " + user.methods.front());
    }
    if (user.password.empty()) {
        throw std::invalid_argument("a password is needed, in TALVO_TESTSERVER_PASSWORD or in a --password-file");
    }
    settings.users.push_back(std::move(user));
    return settings;
}

int serve(Settings settings) {
    const EndSignals signals;
    Server server(std::move(settings));
    printLine("listening on " + server.address());
    signals.await();
    server.stop();

    const std::vector<Complaint> complaints = server.journal().takeComplaints();
    for (const Complaint& complaint : complaints) {
        std::cerr << "testserver: " << complaint << '\n';
    }
    return complaints.empty() ? 0 : 1;
}

}  // namespace

int runProgram(const std::vector<std::string_view>& arguments) {
    try {
        return serve(parseArguments(arguments));
    } catch (const std::invalid_argument& failure) {
        std::cerr << "testserver: " << failure.what() << "\n\n" << kUsage;
    } catch (const std::exception& failure) {
        std::cerr << "testserver: " << failure.what() << '\n';
    }
    return 2;
}

}  // namespace testserver
