#pragma once

#include <cstdint>
#include <cstdio>
#include <string_view>

#include "Interfaces/Corvane/impl/trace/PrivateFile.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// The file of one trace writer, or the standard stream that stands in for it. It has no lock, and reports no failure:
/// what can't be written is lost.
class TraceFile {
public:
    enum class Kind { File, StandardOutput, StandardError };

    /// Only the template can name a standard stream: the application user "stdout" gets a file.
    static Kind kindOf(std::string_view fileNameTemplate) noexcept;

    explicit TraceFile(zemtc::allocator& allocator) : m_name(allocator) {}

    /// The file must be closed.
    void setName(const zemtc::string& name, Kind kind);
    const zemtc::string& name() const noexcept { return m_name; }
    Kind kind() const noexcept { return m_kind; }

    /// Continues a suspended file. Otherwise moves the file of that name to the name and ".archive", and starts a new
    /// one. If the environment names the first trace file of the process and it exists already, it is left alone, and
    /// this object never opens a file.
    void open();
    /// Starts the next file of the same name, and counts that.
    void wrap();
    /// Gives up the descriptor until the next `open`. Returns whether there is a file to continue.
    bool suspend() noexcept;
    void close() noexcept;

    bool isOpen() const noexcept { return m_stream != nullptr || m_file.isOpen(); }
    bool isStandardStream() const noexcept { return m_kind != Kind::File; }
    std::uint64_t size() const noexcept { return m_size; }
    std::uint32_t wrapCount() const noexcept { return m_wrapCount; }

    void write(std::string_view text) noexcept;

private:
    bool mayCreateFile();

    zemtc::string m_name;
    Kind m_kind = Kind::File;
    PrivateFile m_file;
    std::FILE* m_stream = nullptr;
    bool m_isSuspended = false;
    bool m_mayCreateFile = true;
    std::uint64_t m_size = 0;
    std::uint32_t m_wrapCount = 0;
};

}  // namespace Corvane
