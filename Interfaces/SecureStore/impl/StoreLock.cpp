#include "Interfaces/SecureStore/impl/StoreLock.hpp"

#include "Interfaces/SecureStore/impl/ErrorCodes.hpp"
#include "Interfaces/SecureStore/impl/qsecplimsec.h"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/raise.hpp"

namespace SecureStore {
namespace {

constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> accessMutex;

}  // namespace

StoreAccess::StoreAccess() noexcept : m_scope(accessMutex.value) {}

StoreLock::StoreLock(bool lock) {
    if (lock) {
        m_access.emplace();
        if (!qsecplimsec_lock(m_reason, sizeof m_reason)) {
            fail();
        }
    }
}

StoreLock::~StoreLock() {
    if (m_access) {
        qsecplimsec_unlock(nullptr, 0);
    }
}

void StoreLock::unlock() {
    const bool released = !m_access || qsecplimsec_unlock(m_reason, sizeof m_reason);
    m_access.reset();
    if (!released) {
        fail();
    }
}

void StoreLock::fail() const {
    zemtc::raise(SecureStore__ERR_SECSTORE_LOCK(), zemtc::msgarg_text("reason", m_reason));
}

}  // namespace SecureStore
