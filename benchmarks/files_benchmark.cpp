// Copying a large file and removing a large tree, against the system's own tools. Needs 2 GB in the temporary folder.

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "BasisClient/IO/FileAccess/Directory.hpp"
#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "benchmarks/comparison.hpp"
#include "testing/temporary_directory.hpp"

namespace {

namespace fs = std::filesystem;

void runTool(const std::string& command) {
    bench::require(std::system(command.c_str()) == 0);
}

void writeGigabyte(const std::string& path) {
    const std::string megabyte(std::size_t{1} << 20, 'x');
    std::ofstream file(path, std::ios::binary);
    for (int count = 0; count < 1024; ++count) {
        file << megabyte;
    }
    bench::require(file.flush().good());
}

void createTree(const fs::path& root) {
    for (int folder = 0; folder < 100; ++folder) {
        const fs::path parent = root / std::to_string(folder);
        fs::create_directories(parent);
        for (int file = 0; file < 1000; ++file) {
            bench::require(std::ofstream(parent / std::to_string(file)).good());
        }
    }
}

}  // namespace

void bench::run() {
    const testing::TemporaryDirectory directory;
    fs::current_path(directory.path());

    comparePrepared(
        {"copying a 1 GB file", "cp", 0.9},
        [] {
            fs::remove("copy");
            if (!fs::exists("source")) {
                writeGigabyte("source");
            }
        },
        [] { require(FileAccessClient::fileCopy("source", "copy", false, false, false) == 0); },
        [] { runTool("cp source copy"); });
    fs::remove("source");
    fs::remove("copy");

    comparePrepared(
        {"removing 100,000 files", "rm -r", 0.9}, [] { createTree("tree"); },
        [] { require(FileAccessClient::directoryRemoveRecursively("tree") == 0); }, [] { runTool("rm -r tree"); });
}
