#include "Interfaces/Corvane/impl/trace/TraceFile.hpp"

#include <atomic>

#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEnvironment.hpp"
#include "Interfaces/Corvane/impl/trace/TraceFileNames.hpp"

namespace Corvane {
namespace {

/// Set once a writer of the process has been allowed to create its file.
constinit std::atomic<bool> checkedFilePreexists = false;

}  // namespace

TraceFile::Kind TraceFile::kindOf(std::string_view fileNameTemplate) noexcept {
    if (filenameIsStdout(fileNameTemplate)) {
        return Kind::StandardOutput;
    }
    return filenameIsStderr(fileNameTemplate) ? Kind::StandardError : Kind::File;
}

void TraceFile::setName(const zemtc::string& name, Kind kind) {
    m_name.assign(name.data(), name.size());
    m_kind = kind;
}

void TraceFile::open() {
    if (m_kind != Kind::File) {
        m_stream = m_kind == Kind::StandardOutput ? stdout : stderr;
    } else if (!m_name.empty() && mayCreateFile() &&
               m_file.open(m_name.c_str(),
                           m_isSuspended ? PrivateFile::Existing::Append : PrivateFile::Existing::Archive)) {
        m_size = m_file.initialSize();
        m_isSuspended = false;
    }
}

void TraceFile::wrap() {
    const std::uint32_t count = m_wrapCount;
    close();
    open();
    m_wrapCount = m_file.isOpen() ? count + 1 : 0;
}

bool TraceFile::suspend() noexcept {
    m_isSuspended = m_isSuspended || m_file.isOpen();
    m_file.close();
    return m_isSuspended;
}

void TraceFile::close() noexcept {
    m_file.close();
    m_stream = nullptr;
    m_isSuspended = false;
    m_size = 0;
    m_wrapCount = 0;
}

void TraceFile::write(std::string_view text) noexcept {
    if (m_stream != nullptr) {
        m_size += std::fwrite(text.data(), 1, text.size(), m_stream);
        static_cast<void>(std::fflush(m_stream));
    } else if (m_file.isOpen()) {
        m_size += m_file.write(text);
    }
}

bool TraceFile::mayCreateFile() {
    if (!checkedFilePreexists) {
        if (TraceEnvironment::get() && FileAccessClient::fileExists(m_name.c_str())) {
            m_mayCreateFile = false;
        } else {
            checkedFilePreexists = true;
        }
    }
    return m_mayCreateFile;
}

}  // namespace Corvane
