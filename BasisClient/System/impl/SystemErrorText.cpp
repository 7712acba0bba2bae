#include "BasisClient/System/SystemErrorText.hpp"

#include "zemt/impl/system_error.hpp"

namespace DiagnoseClient {

int getSystemError() noexcept {
    return zemtc::impl::lastSystemError();
}

void getSystemErrorMessage(int error, char* buffer, std::size_t size) noexcept {
    zemtc::impl::writeSystemErrorText(error, buffer, size);
}

}  // namespace DiagnoseClient
