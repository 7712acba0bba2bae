#include "Crypto/Shared/SSL/Context.hpp"

#include "Crypto/Shared/Configuration/Configuration.hpp"

namespace Crypto::SSL {

bool Context::isVerificationRequired() const noexcept {
    const bool isInternal = m_contextType == ContextType::INTERNAL || m_contextType == ContextType::SYSTEMPKI;
    return isInternal ? m_configuration.internalCertificateVerificationrequired()
                      : m_configuration.externalCertificateVerificationRequired();
}

}  // namespace Crypto::SSL
