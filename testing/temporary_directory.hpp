#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <system_error>

namespace testing {

/// A fresh, private directory that is removed with all it holds at the end of the scope.
class TemporaryDirectory {
public:
    TemporaryDirectory() : m_path(create()) {}
    TemporaryDirectory(const TemporaryDirectory&) = delete;
    TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;

    ~TemporaryDirectory() {
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }

    const std::string& path() const { return m_path; }

    /// The path of `name` inside the directory.
    std::string path(std::string_view name) const { return m_path + '/' + std::string(name); }

    /// Creates or replaces the file `name`, with the directories above it, and returns its path.
    std::string write(std::string_view name, std::string_view content) const {
        std::string file = path(name);
        std::filesystem::create_directories(std::filesystem::path(file).parent_path());
        std::ofstream stream;
        stream.exceptions(std::ios::failbit | std::ios::badbit);
        stream.open(file, std::ios::binary);
        stream << content << std::flush;
        return file;
    }

    /// The content of the file `name`; empty when there is no such file.
    std::string read(std::string_view name) const {
        std::ostringstream content;
        content << std::ifstream(path(name), std::ios::binary).rdbuf();
        return content.str();
    }

private:
    static std::string create();

    std::string m_path;
};

}  // namespace testing
