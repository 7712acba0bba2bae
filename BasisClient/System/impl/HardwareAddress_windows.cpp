#include "BasisClient/System/impl/HardwareAddress.hpp"

#include <cstring>

#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace SystemClient::impl {
namespace {

void traceFailure(const char* what, DWORD error) {
    char text[256];
    DiagnoseClient::getSystemErrorMessage(static_cast<int>(error), text, sizeof text);
    DIAGNOSE_TRACE(DiagnoseClient::TRACE_BASIS, Warning) << what << error << '-' << text;
}

}  // namespace

std::optional<HardwareAddress> getFirstMACAddress() {
    ULONG size = 0;
    if (const DWORD error = ::GetAdaptersInfo(nullptr, &size); error != ERROR_BUFFER_OVERFLOW) {
        traceFailure("Cannot retrieve adaptor info: ", error);
        return std::nullopt;
    }
    const zemtc::impl::locally_allocated<IP_ADAPTER_INFO*> list(
        static_cast<IP_ADAPTER_INFO*>(::LocalAlloc(LPTR, size)));
    if (const DWORD error = list ? ::GetAdaptersInfo(list.get(), &size) : ERROR_NOT_ENOUGH_MEMORY; error != 0) {
        traceFailure("GetAdaptersInfo failed: ", error);
        return std::nullopt;
    }
    for (const IP_ADAPTER_INFO* adapter = list.get(); adapter != nullptr; adapter = adapter->Next) {
        if (HardwareAddress address; adapter->AddressLength == address.size()) {
            std::memcpy(address.data(), adapter->Address, address.size());
            return address;
        }
    }
    return std::nullopt;
}

}  // namespace SystemClient::impl
