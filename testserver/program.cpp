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
    R"(usage: testserver [--port N] [--user NAME] [--method NAME] [--password-file FILE] [--verbose]

  --port           on 127.0.0.1; any free one unless given
  --user           DEMO unless given
  --method         SCRAMPBKDF2SHA256 or SCRAMSHA256; both unless given
  --password-file  its first line is the password; without it, TALVO_TESTSERVER_PASSWORD holds the password
  --verbose        a line for each request and reply
)";

void printLine(std::string const& line) {
    static std::mutex mutex;
    std::lock_guard const lock(mutex);
    std::cout << line << std::endl;
}

std::uint16_t parsePort(std::string_view text) {
    std::uint16_t port = 0;
    auto const [end, failure] = std::from_chars(text.data(), text.data() + text.size(), port);
    if (failure != std::errc() || end != text.data() + text.size()) {
        throw std::invalid_argument("the port must be a number from 0 to 65535");
    }
    return port;
}

std::string firstLineOf(std::string const& path) {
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

Settings parseArguments(std::vector<std::string_view> const& arguments) {
    Settings settings;
    settings.expectsPlainConnectOptions = false;
    settings.recordsRequests = false;
    char const* const password = std::getenv("TALVO_TESTSERVER_PASSWORD");
    User user{"DEMO", password != nullptr ? password : ""};

    for (std::size_t index = 0; index < arguments.size(); ++index) {
        std::string const option(arguments[index]);
        auto const value = [&] {
            if (++index == arguments.size()) {
                throw std::invalid_argument(option + " needs a value");
            }
            return std::string(arguments[index]);
        };
        if (option == "--port") {
            settings.port = parsePort(value());
        } else if (option == "--user") {
            user.name = value();
        } else if (option == "--method") {
            user.methods = {value()};
        } else if (option == "--password-file") {
            user.password = firstLineOf(value());
        } else if (option == "--verbose") {
            settings.log = printLine;
        } else {
            throw std::invalid_argument("argument " + std::to_string(index + 1) + " is no option");
        }
    }
    if (user.methods.front() != kScramPbkdf2Sha256 && user.methods.front() != kScramSha256) {
        throw std::invalid_argument("there is no method " + user.methods.front());
    }
    if (user.password.empty()) {
        throw std::invalid_argument("a password is needed");
    }
    settings.users.push_back(std::move(user));
    return settings;
}

int serve(Settings settings) {
    EndSignals const signals;
    Server server(std::move(settings));
    printLine("listening on " + server.address());
    signals.await();
    server.stop();

    std::vector<Complaint> const complaints = server.journal().takeComplaints();
    for (Complaint const& complaint : complaints) {
        std::cerr << "testserver: " << complaint << '\n';
    }
    return complaints.empty() ? 0 : 1;
}

}  // namespace

int runProgram(std::vector<std::string_view> const& arguments) {
    try {
        return serve(parseArguments(arguments));
    } catch (std::invalid_argument const& failure) {
        std::cerr << "testserver: " << failure.what() << "\n\n" << kUsage;
    } catch (std::exception const& failure) {
        std::cerr << "testserver: " << failure.what() << '\n';
    }
    return 2;
}

}  // namespace testserver
