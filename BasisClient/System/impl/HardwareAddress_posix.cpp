#include "BasisClient/System/impl/HardwareAddress.hpp"

#include <cstring>
#include <span>

#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/System/FileDescriptor.hpp"
#include "BasisClient/System/SystemErrorText.hpp"

namespace SystemClient::impl {
namespace {

void traceFailure(const char* what) {
    const int error = DiagnoseClient::getSystemError();
    char text[256];
    DiagnoseClient::getSystemErrorMessage(error, text, sizeof text);
    DIAGNOSE_TRACE(DiagnoseClient::TRACE_BASIS, Warning) << what << error << '-' << text;
}

}  // namespace

std::optional<HardwareAddress> getFirstMACAddress() {
    const FileDescriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!socket.isOpen()) {
        traceFailure("Cannot open socket: ");
        return std::nullopt;
    }

    std::array<ifreq, 1024 / sizeof(ifreq)> interfaces{};
    ifconf list{};
    list.ifc_len = sizeof interfaces;
    list.ifc_req = interfaces.data();
    if (::ioctl(socket.get(), SIOCGIFCONF, &list) != 0) {
        traceFailure("Cannot get socket info: ");
        return std::nullopt;
    }

    // The answers share one union in the request: each must be read before the next is asked for.
    for (ifreq& request : std::span(interfaces).first(static_cast<std::size_t>(list.ifc_len) / sizeof(ifreq))) {
        if (::ioctl(socket.get(), SIOCGIFFLAGS, &request) == 0 && (request.ifr_flags & IFF_LOOPBACK) == 0 &&
            ::ioctl(socket.get(), SIOCGIFHWADDR, &request) == 0) {
            HardwareAddress address;
            std::memcpy(address.data(), request.ifr_hwaddr.sa_data, address.size());
            return address;
        }
    }
    return std::nullopt;
}

}  // namespace SystemClient::impl
