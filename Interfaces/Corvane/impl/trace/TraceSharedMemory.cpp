#include "Interfaces/Corvane/impl/trace/TraceSharedMemory.hpp"

#include <array>
#include <cstring>

#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/System/MemoryMapping.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/trace/PrivateFile.hpp"
#include "Interfaces/SecureStore/impl/UserProfile.hpp"
#include "zemt/raise.hpp"

namespace Corvane {

using SecureStore::UserProfile;
using std::atomic_ref;

struct TraceSharedMemory::Part {
    std::int32_t processId;
    std::uint32_t readCount;
    char flags[MAX_FLAGS_LENGTH + 1];
};

struct TraceSharedMemory::File {
    std::uint32_t changeCounter;
    std::uint32_t totalSize;
    std::uint32_t initialised;
    std::uint32_t ones[2];
    unsigned char reserved[236];
    Part parts[100];
};

namespace {

bool isSharedMemoryFileValid(const char* path) {
    return FileAccessClient::fileSize(path) == std::int64_t{TraceSharedMemory::TOTAL_SIZE};
}

}  // namespace

TraceSharedMemory::TraceSharedMemory(zemtc::allocator& allocator)
    : m_allocator(allocator),
      m_processId(SystemClient::ProcessInformation::getProcessID()),
      m_otherUser(allocator),
      m_otherHost(allocator),
      m_path(allocator) {
    static_assert(sizeof(File) == TOTAL_SIZE && offsetof(File, parts) == 256);
}

TraceSharedMemory::~TraceSharedMemory() {
    detach();
}

void TraceSharedMemory::attach(const char* name, const char* hostName) {
    refuseSecondAttach();
    zemtc::string directory(m_allocator);
    UserProfile::getUserProfilePath(directory, hostName, /*honourUseIdent=*/false, /*suppressIdentComponent=*/false,
                                    /*create=*/true);
    attachIn(directory, name);
}

void TraceSharedMemory::attach(const char* name, const char* userName, const char* hostName) {
    refuseSecondAttach();
    zemtc::string user(userName, m_allocator);
    zemtc::string directory(m_allocator);
    m_otherHost.assign(hostName != nullptr ? hostName : "");
    UserProfile::openUserProfilePath(directory, userName, hostName, /*honourUseIdent=*/false);
    m_otherUser.swap(user);
    try {
        attachIn(directory, name);
    } catch (...) {
        detach();
        throw;
    }
}

void TraceSharedMemory::detach() noexcept {
    m_changeCounter = &m_noChanges;
    m_myReadCount = 0;
    m_file = nullptr;
    m_mapping = {};
    if (m_otherUser.empty()) {
        return;
    }
    const auto attempt = [](auto step) {
        try {
            step();
        } catch (const zemtc::exception& error) {
            error.ignore_on_purpose();  // the profile must be handed back in any case
        }
    };
    attempt([&] { UserProfile::setOwner(m_path.c_str(), m_otherUser.c_str()); });
    attempt([&] { UserProfile::closeUserProfilePath(m_otherUser.c_str(), m_otherHost.c_str(), false); });
    m_otherUser.clear();
}

void TraceSharedMemory::refuseSecondAttach() const {
    if (m_file != nullptr) {
        zemtc::raise(CORVANE__ERR_CORVANE_TRACESHM_ALREADY_ATTACHED());
    }
}

void TraceSharedMemory::attachIn(zemtc::string directory, const char* name) {
    zemtc::string& stem = directory.append("/").append(name);
    m_path.assign(stem).append(".shm");
    if (!isSharedMemoryFileValid(m_path.c_str())) {
        underFileLock(stem.append(".loc").c_str(), createUnlessValid, m_path.c_str());
    }
    m_mapping = SystemClient::MemoryMapping::open(m_allocator, m_path.c_str(), TOTAL_SIZE, 0,
                                                  SystemClient::MemoryMapping::WRITABLE);
    m_file = static_cast<File*>(m_mapping->getData());
    m_changeCounter = &m_file->changeCounter;
    if (atomic_ref(m_file->initialised) != 1) {
        atomic_ref(m_file->totalSize).store(TOTAL_SIZE);
        atomic_ref(m_file->ones[0]).store(1);
        atomic_ref(m_file->ones[1]).store(1);
        atomic_ref(m_file->initialised).store(1);
    }
}

void TraceSharedMemory::createUnlessValid(const char* path) {
    if (isSharedMemoryFileValid(path)) {
        return;  // another process was faster
    }
    PrivateFile file;
    if (!file.open(path, PrivateFile::Existing::Empty)) {
        raiseCannotOpen(path);
    }
    // Every byte is written: touching a hole of the mapping would end the process when the disk is full.
    constexpr std::array<char, TOTAL_SIZE / 32> ZEROS{};
    for (std::size_t size = 0; size < TOTAL_SIZE; size += ZEROS.size()) {
        if (file.write({ZEROS.data(), ZEROS.size()}) != ZEROS.size()) {
            raiseCannotOpen(path, "fwrite");
        }
    }
    if (!file.close() || !isSharedMemoryFileValid(path)) {
        raiseCannotOpen(path, "fwrite");
    }
}

void TraceSharedMemory::raiseCannotOpen(const char* path, const char* call) {
    const zemtc::msgarg_sysrc reason(DiagnoseClient::getSystemError());
    auto error =
        zemtc::make_error(CORVANE__ERR_CORVANE_TRACESHM_CANNOT_OPEN_FILE(), zemtc::msgarg_text("file", path), reason);
    if (call != nullptr) {
        error << zemtc::msgarg_text("call", call);
    }
    zemtc::tThrow(error);
}

void TraceSharedMemory::updateMyReadCount(std::uint32_t count) noexcept {
    if (m_file == nullptr) {
        return;
    }
    m_myReadCount = count;
    if (Part* const part = getPart(m_processId)) {
        atomic_ref(part->readCount).store(count);
    }
}

bool TraceSharedMemory::getFlags(std::int32_t processId, zemtc::string& text) const {
    Part* const part = getPart(processId);
    if (part == nullptr) {
        return false;
    }
    // Another process may be writing the text, or have left it without a terminator.
    char copy[MAX_FLAGS_LENGTH + 1] = {};
    for (std::size_t index = 0; index < MAX_FLAGS_LENGTH; ++index) {
        copy[index] = atomic_ref(part->flags[index]).load(std::memory_order_relaxed);
    }
    text.assign(copy);
    return true;
}

bool TraceSharedMemory::setFlags(std::int32_t processId, const char* text) noexcept {
    if (text == nullptr || std::strlen(text) > MAX_FLAGS_LENGTH) {
        return false;
    }
    Part* part = getPart(processId);
    if (part == nullptr) {
        part = createPart(processId);
    }
    for (std::size_t index = 0, length = std::strlen(text); part != nullptr && index <= length; ++index) {
        atomic_ref(part->flags[index]).store(text[index], std::memory_order_relaxed);
    }
    return part != nullptr;
}

void TraceSharedMemory::clearDeadParts() noexcept {
    if (m_file == nullptr) {
        return;
    }
    for (Part& part : m_file->parts) {
        if (isProcessDead(atomic_ref(part.processId))) {
            atomic_ref(part.flags[0]).store('\0');
            atomic_ref(part.readCount).store(0);
            atomic_ref(part.processId).store(0);
        }
    }
}

TraceSharedMemory::Part* TraceSharedMemory::getPart(std::int32_t processId) const noexcept {
    if (m_file != nullptr && processId != 0) {
        for (Part& part : m_file->parts) {
            if (atomic_ref(part.processId) == processId) {
                return &part;
            }
        }
    }
    return nullptr;
}

TraceSharedMemory::Part* TraceSharedMemory::createPart(std::int32_t processId) noexcept {
    if (m_file != nullptr && processId != 0) {
        for (Part& part : m_file->parts) {
            std::int32_t owner = atomic_ref(part.processId);
            if ((owner == 0 || isProcessDead(owner)) &&
                atomic_ref(part.processId).compare_exchange_strong(owner, processId)) {
                return &part;
            }
        }
    }
    return nullptr;
}

}  // namespace Corvane
