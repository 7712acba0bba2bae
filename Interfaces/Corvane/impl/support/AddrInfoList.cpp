#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"

#include "BasisClient/System/SystemErrorText.hpp"
#include "Interfaces/Corvane/impl/support/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "zemt/exception.hpp"

namespace Network {

zemtc::auto_ptr<AddrInfoList> AddrInfoList::lookUp(zemtc::allocator& allocator, char const* host, char const* service,
                                                   addrinfo const* hints) {
    auto list = zemtc::make_auto<AddrInfoList>(allocator);
    addrinfo* head = nullptr;
    if (int const result = ::getaddrinfo(host, service, hints, &head); result != 0) {
        throwLookupError(host, result, DiagnoseClient::getSystemError());
    }
    list->m_head = head;
    return list;
}

void AddrInfoList::throwLookupError(char const* host, int result, int systemError) {
    bool const isSystemError = result == EAI_SYSTEM;
    zemtc::exception error(__FILE__, __LINE__,
                           isSystemError ? Network__ERR_NETWORK_HOSTNAME_LOOKUP_SYSTEM_ERROR()
                                         : Network__ERR_NETWORK_HOSTNAME_LOOKUP_ERROR());
    error << zemtc::msgarg_text("host", host != nullptr ? host : "") << zemtc::message_argument("gairc", result)
          << zemtc::msgarg_text("gaimsg", ::gai_strerror(result));
    if (isSystemError) {
        char text[200];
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
    for (addrinfo const* entry = m_head; entry != nullptr; entry = entry->ai_next) {
        entries.push_back(*entry);
    }
}

}  // namespace Network
