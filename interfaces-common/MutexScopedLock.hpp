#pragma once

namespace InterfacesCommon {

/// A scope lock that can be released and taken again, and that a derived class can hook into. `MutexType` has
/// `lock()`, which returns 0 on success, and `unlock()`. A scope belongs to one thread.
template <class MutexType>
class MutexScopedLock {
public:
    /// Holds nothing until `setAndLockMutex`.
    MutexScopedLock() noexcept = default;
    explicit MutexScopedLock(MutexType& mutex) : m_mutex(&mutex), m_locked(mutex.lock() == 0) {}

    MutexScopedLock(const MutexScopedLock&) = delete;
    MutexScopedLock& operator=(const MutexScopedLock&) = delete;

    virtual ~MutexScopedLock() {
        if (m_locked && m_mutex != nullptr) {
            m_locked = false;
            m_mutex->unlock();
        }
    }

    /// Turns to `mutex` and locks it. The scope must hold nothing.
    virtual void setAndLockMutex(MutexType* mutex) {
        m_mutex = mutex;
        lockAndUpdate();
    }

    virtual void onRelock() {}

    /// Locks the mutex, which the scope must not hold. Returns whether it holds it now.
    virtual bool lockAndUpdate() {
        m_locked = m_mutex != nullptr && m_mutex->lock() == 0;
        return m_locked;
    }

    /// Unlocks the mutex, which the scope must hold.
    virtual void unlockAndUpdate() {
        m_mutex->unlock();
        m_locked = false;
    }

    /// Releases the mutex early, if the scope holds it.
    void unlock() {
        if (m_locked && m_mutex != nullptr) {
            m_locked = false;
            unlockAndUpdate();
        }
    }

    bool isLocked() const noexcept { return m_locked; }

protected:
    MutexType* m_mutex = nullptr;
    bool m_locked = false;
};

}  // namespace InterfacesCommon
