#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"

#include "BasisClient/System/SystemErrorText.hpp"
#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/SocketCalls.hpp"
#include "zemt/exception.hpp"
#include "zemt/raise.hpp"

namespace Network {

zemtc::auto_ptr<AddrInfoList> AddrInfoList::lookUp(zemtc::allocator& allocator, const char* host, const char* service,
                                                   const addrinfo* hints) {
    auto list = zemtc::make_auto<AddrInfoList>(allocator);
    addrinfo* head = nullptr;
    if (const int result = ::getaddrinfo(host, service, hints, &head); result != 0) {
        throwLookupError(host, result, DiagnoseClient::getSystemError());
    }
    list->m_head = head;
    return list;
}

void AddrInfoList::throwLookupError(const char* host, int result, int systemError) {
    const bool isSystemError = result == EAI_SYSTEM;
    auto error = zemtc::make_error(isSystemError ? Network__ERR_NETWORK_HOSTNAME_LOOKUP_SYSTEM_ERROR()
                                                 : Network__ERR_NETWORK_HOSTNAME_LOOKUP_ERROR());
    char text[200];
    SocketCalls::describeLookUp(result, text, sizeof text);
    error << zemtc::msgarg_text("host", host != nullptr ? host : "") << zemtc::message_argument("gairc", result)
          << zemtc::msgarg_text("gaimsg", text);
    if (isSystemError) {
        DiagnoseClient::getSystemErrorMessage(systemError, text, sizeof text);
        error << zemtc::message_argument("errno", systemError) << zemtc::msgarg_text("errnomsg", text);
    }
    zemtc::tThrow(error);
}

AddrInfoList::~AddrInfoList() {
    if (m_head != nullptr) {
        ::freeaddrinfo(m_head);
    }
}

void AddrInfoList::swap(zemtc::vector<addrinfo>& entries) {
    entries.clear();
    for (const addrinfo* entry = m_head; entry != nullptr; entry = entry->ai_next) {
        entries.push_back(*entry);
    }
}

}  // namespace Network
