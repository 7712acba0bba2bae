// The views on errors and warnings, and the base of the handles that have them.
#include "Interfaces/Corvane/impl/api/Storage.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"

namespace Corvane {
namespace {

// The readers of a list that may be null.

int codeOf(const Error* list) noexcept {
    return list != nullptr ? list->getErrorCode() : 0;
}

const char* textOf(const Error* list) noexcept {
    return list != nullptr ? list->getErrorText() : "";
}

long long rowOf(const Error* list) noexcept {
    return list != nullptr ? list->getRowIndex() : -1;
}

int fieldOf(const Error* list) noexcept {
    return list != nullptr ? list->getFieldIndex() : -1;
}

const char* sqlStateOf(const Error* list, const char* whenEmpty) noexcept {
    if (list == nullptr) {
        return "";
    }
    if (list->currentPosition() >= list->recordCount()) {
        return "00000";
    }
    const char* const state = list->getSQLState();
    return *state != '\0' ? state : whenEmpty;
}

Corvane_Retcode advance(Error* list) noexcept {
    if (list == nullptr || list->currentPosition() >= list->recordCount()) {
        return CORVANE_NO_DATA_FOUND;
    }
    list->setCurrentPosition(list->currentPosition() + 1);
    return list->currentPosition() < list->recordCount() ? CORVANE_OK : CORVANE_NO_DATA_FOUND;
}

void rewind(Error* list) noexcept {
    if (list != nullptr) {
        list->setCurrentPosition(0);
    }
}

}  // namespace

// clang-format off
Corvane_ErrorHndl::Corvane_ErrorHndl() : m_list(nullptr) {}
Corvane_ErrorHndl::Corvane_ErrorHndl(Error* list) : m_list(list) {}
Corvane_ErrorHndl::operator bool() const { return codeOf(m_list) != 0; }
int Corvane_ErrorHndl::getErrorCode() const { return codeOf(m_list); }
int Corvane_ErrorHndl::getCode() const { return codeOf(m_list); }
const char* Corvane_ErrorHndl::getSQLState() const { return sqlStateOf(m_list, "HY000"); }
const char* Corvane_ErrorHndl::getErrorText() const { return textOf(m_list); }
const char* Corvane_ErrorHndl::getText() const { return textOf(m_list); }
long long Corvane_ErrorHndl::getRowIndex() const { return rowOf(m_list); }
int Corvane_ErrorHndl::getFieldIndex() const { return fieldOf(m_list); }
Corvane_Retcode Corvane_ErrorHndl::nextError() { return advance(m_list); }
Corvane_Retcode Corvane_ErrorHndl::next() { return advance(m_list); }
void Corvane_ErrorHndl::reset() { rewind(m_list); }
void Corvane_ErrorHndl::setMemoryAllocationFailed() { m_list = &Error::rewindOutOfMemoryError(); }

Corvane_WarnHndl::Corvane_WarnHndl() : m_list(nullptr) {}
Corvane_WarnHndl::Corvane_WarnHndl(Error* list) : m_list(list) {}
Corvane_WarnHndl::operator bool() const { return codeOf(m_list) != 0; }
int Corvane_WarnHndl::getCode() const { return codeOf(m_list); }
const char* Corvane_WarnHndl::getSQLState() const { return sqlStateOf(m_list, "01000"); }
const char* Corvane_WarnHndl::getText() const { return textOf(m_list); }
long long Corvane_WarnHndl::getRowIndex() const { return rowOf(m_list); }
int Corvane_WarnHndl::getFieldIndex() const { return fieldOf(m_list); }
Corvane_Retcode Corvane_WarnHndl::next() { return advance(m_list); }
void Corvane_WarnHndl::reset() { rewind(m_list); }
// clang-format on

Corvane_ConnectionItem::Corvane_ConnectionItem(Corvane_ConnectionItemStorage* storage) : m_storage(storage) {}

Corvane_ErrorHndl& Corvane_ConnectionItem::error() {
    if (ConnectionItem* const item = m_storage->item) {
        item->applicationCheckError();
        m_storage->errors = Corvane_ErrorHndl(&item->error());
    }
    return m_storage->errors;
}

Corvane_WarnHndl& Corvane_ConnectionItem::warnings() {
    if (const ConnectionItem* const item = m_storage->item) {
        item->applicationCheckWarnings();
    }
    return m_storage->warnings;
}

void Corvane_ConnectionItem::clearDiagnostics() {
    if (m_storage->item != nullptr) {
        m_storage->item->diagnostics().clear();
    }
}

void Corvane_ConnectionItem::clearError() {
    clearDiagnostics();
}

long long Corvane_ConnectionItem::peekServerProcessingTime() const {
    return m_storage->item != nullptr ? m_storage->item->getServerProcessingTime() : -1;
}

long long Corvane_ConnectionItem::peekServerCPUTime() const {
    return m_storage->item != nullptr ? m_storage->item->getServerCPUTime() : -1;
}

long long Corvane_ConnectionItem::peekServerMemoryUsage() const {
    return m_storage->item != nullptr ? m_storage->item->getServerMemoryUsage() : -1;
}

}  // namespace Corvane
