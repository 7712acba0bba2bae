#include "zemt/impl/windows_api.h"

namespace SystemClient {
namespace {

/// Keeps Winsock started for as long as the library is loaded. Should that fail, every socket call says so.
struct Winsock {
    Winsock() noexcept {
        WSADATA data;
        ::WSAStartup(MAKEWORD(2, 2), &data);
    }
    ~Winsock() { ::WSACleanup(); }
};

[[gnu::init_priority(101)]] const Winsock s_winsock;  // before all other static objects

}  // namespace
}  // namespace SystemClient
