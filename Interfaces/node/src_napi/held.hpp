#pragma once

#include <utility>

#include "Interfaces/node/src_napi/thread.hpp"

namespace orvik_talvo_client_2_28_20 {

/// A pointer to the native side of a JavaScript object that keeps the object from being collected.
///
/// Only the JavaScript thread makes, changes and destroys one; any thread may follow it in between. Once all work is
/// stopped it lets go without touching the object, which the environment may have finalised already.
template <class T>
class Held {
public:
    Held() = default;
    explicit Held(T* object) : m_object(object) {
        if (m_object != nullptr) {
            m_object->Ref();
        }
    }
    Held(Held&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    Held& operator=(Held&& other) noexcept {
        std::swap(m_object, other.m_object);
        other.reset();
        return *this;
    }
    ~Held() { reset(); }

    void reset() {
        T* const object = std::exchange(m_object, nullptr);
        if (object != nullptr && !stopped_all_work) {
            object->Unref();
        }
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

private:
    T* m_object = nullptr;
};

}  // namespace orvik_talvo_client_2_28_20
