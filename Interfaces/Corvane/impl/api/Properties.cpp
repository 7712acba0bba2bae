// The exported maps: the application's own connect properties, and the view on a connection's client info.
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/settings/ClientInfo.hpp"
#include "include/Corvane.h"
#include "zemt/exception.hpp"
#include "zemt/memory.hpp"

namespace Corvane {
namespace {

using Encoding = Corvane_StringEncodingType::Encoding;

/// Returns what `operation` returns, and `failure` when it throws.
template <class Result, class Operation>
Result orElse(Result failure, Operation operation) noexcept {
    try {
        return operation();
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
        return failure;
    }
}

template <class... Arguments>
ConnectProperties* newMap(const Arguments&... source) noexcept {
    return orElse<ConnectProperties*>(nullptr, [&] {
        return zemtc::make_auto<ConnectProperties>(clientlib_allocator(), source..., clientlib_allocator()).release();
    });
}

/// A map that has missed a change is given up: the missing entry may have been the one that asks for encryption.
template <class Change>
void change(ConnectProperties*& map, Change operation) noexcept {
    if (map != nullptr && !orElse(false, [&] { return operation(*map), true; })) {
        zemtc::destroy(map, clientlib_allocator());
    }
}

template <class Change>
void change(ClientInfo& info, Change operation) noexcept {
    if (!orElse(false, [&] { return operation(), true; })) {
        info.setAllocationFailed();
    }
}

}  // namespace

// ---- Connect properties

Corvane_ConnectProperties::Corvane_ConnectProperties() : m_map(newMap()) {}

Corvane_ConnectProperties::Corvane_ConnectProperties(const Corvane_ConnectProperties& other)
    : m_map(other.m_map != nullptr ? newMap(*other.m_map) : nullptr) {}

Corvane_ConnectProperties& Corvane_ConnectProperties::operator=(const Corvane_ConnectProperties& other) {
    if (this != &other) {
        Corvane_ConnectProperties copy(other);
        std::swap(m_map, copy.m_map);
    }
    return *this;
}

Corvane_ConnectProperties::~Corvane_ConnectProperties() {
    zemtc::destroy(m_map, clientlib_allocator());
}

void Corvane_ConnectProperties::setProperty(const char* key, const char* value) {
    setProperty(key, value, Encoding::Ascii);
}

void Corvane_ConnectProperties::setProperty(const char* key, const char* value, Encoding encoding) {
    change(m_map, [&](ConnectProperties& map) {
        map.setProperty(key, value, encoding, /*raw=*/false, /*eraseIfEmpty=*/true);
    });
}

void Corvane_ConnectProperties::setBooleanProperty(const char* key, bool value) {
    setProperty(key, value ? "1" : "0");
}

void Corvane_ConnectProperties::eraseProperty(const char* key) {
    change(m_map, [&](ConnectProperties& map) { map.erase(key); });
}

const char* Corvane_ConnectProperties::getProperty(const char* key, const char* defaultValue) const {
    return orElse(defaultValue, [&] { return m_map != nullptr ? m_map->get(key, defaultValue) : defaultValue; });
}

bool Corvane_ConnectProperties::getBooleanProperty(const char* key, bool defaultValue) const {
    return orElse(defaultValue,
                  [&] { return m_map != nullptr ? m_map->getBooleanProperty(key, defaultValue) : defaultValue; });
}

// ---- Client info. A view is handed out only over a map.

Corvane_ClientInfo::Corvane_ClientInfo(ClientInfo* info) : m_info(info) {}

void Corvane_ClientInfo::setProperty(const char* key, const char* value) {
    setProperty(key, value, Encoding::Ascii);
}

void Corvane_ClientInfo::setProperty(const char* key, const char* value, Encoding encoding) {
    change(*m_info, [&] { m_info->setProperty(key, value, encoding); });
}

void Corvane_ClientInfo::setProperty(const char* key, const char* value, long long length, Encoding encoding) {
    change(*m_info, [&] { m_info->setProperty(key, value, length, encoding); });
}

const char* Corvane_ClientInfo::getProperty(const char* key, const char* defaultValue) const {
    return orElse(defaultValue, [&] { return m_info->getProperty(key, defaultValue, /*raw=*/true); });
}

Corvane_Retcode Corvane_ClientInfo::getProperty(const char* key, char* buffer, long long* length, long long size,
                                                Encoding encoding, bool terminate) const {
    return orElse(CORVANE_NOT_OK, [&] { return m_info->getProperty(key, buffer, length, size, encoding, terminate); });
}

int Corvane_ClientInfo::getKeyCount() const {
    return m_info->getKeyCount();
}

Corvane_Retcode Corvane_ClientInfo::getKey(int index, char* buffer, long long* length, long long size,
                                           Encoding encoding, bool terminate) const {
    return orElse(CORVANE_NOT_OK, [&] { return m_info->getKey(index, buffer, length, size, encoding, terminate); });
}

}  // namespace Corvane
