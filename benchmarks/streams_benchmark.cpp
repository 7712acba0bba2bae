// The library's streams against those of the standard library, `snprintf` and a bare mapping loop.

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "benchmarks/comparison.hpp"
#include "testing/temporary_directory.hpp"
#include "zemt/ext/buffer_stream.hpp"
#include "zemt/fstream.hpp"
#include "zemt/sstream.hpp"

namespace bench {
namespace {

constexpr std::size_t mebibyte = 1 << 20;

zemtc::allocator& memory() {
    return zemtc::allocator::global_allocator();
}

/// Both streams are rewound after every 100 insertions, so that the insertions are what is timed.
template <class Insert>
void compareReused(const Goal& goal, Insert insert) {
    auto hundredInto = [insert](auto& stream) {
        return [insert, &stream] {
            stream.seekp(0);
            for (int i = 0; i < 100; ++i) {
                insert(stream, i);
            }
            keep(stream);
        };
    };
    zemtc::ostringstream ours(memory());
    std::ostringstream theirs;
    compare(goal, hundredInto(ours), hundredInto(theirs));
}

void compareBuilding(std::size_t length) {
    auto write = [length](auto& stream) {
        for (std::size_t i = 0; i < length / 20; ++i) {
            stream << "column " << 10000 + i << " is set" << '\n';
        }
    };
    compare(
        {"build and take out a text of " + std::to_string(length) + " characters", "std::ostringstream", 1.5},
        [&] {
            zemtc::ostringstream stream(memory());
            write(stream);
            keep(stream.rdbuf()->str(memory()));
        },
        [&] {
            std::ostringstream stream;
            write(stream);
            keep(std::move(stream).str());
        });
}

void compareFixedBuffer() {
    unsigned long number = 0x7F3A5C001234;
    compare(
        {"one hexadecimal number into a fixed buffer", "snprintf", 1},
        [&] {
            zemtc::buffer_stream<32> text;
            text.stream().setf(zemtc::ios::hex, zemtc::ios::basefield);
            text << ++number;
            keep(text.c_str());
        },
        [&] {
            char text[32];
            std::snprintf(text, sizeof text, "%lx", ++number);
            keep(text);
        });
}

/// A get area over a text, for either library.
template <class Streambuf>
struct TextBuffer : Streambuf {
    explicit TextBuffer(std::string& text) { this->setg(text.data(), text.data(), text.data() + text.size()); }
};

template <class ReadOurs, class ReadTheirs>
void compareReading(const Goal& goal, std::string& text, ReadOurs ours, ReadTheirs theirs) {
    compare(
        goal,
        [&] {
            TextBuffer<zemtc::streambuf> buffer(text);
            zemtc::istream stream(&buffer);
            ours(stream);
        },
        [&] {
            TextBuffer<std::streambuf> buffer(text);
            std::istream stream(&buffer);
            theirs(stream);
        });
}

void compareLines() {
    std::string text;
    text.resize(100'000'000, 'x');
    for (std::size_t i = 79; i < text.size(); i += 80) {
        text[i] = '\n';
    }
    auto intoString = [](auto line) {
        return [line](auto& stream) mutable {
            while (getline(stream, line)) {
                keep(line);
            }
        };
    };
    auto intoArray = [](auto& stream) {
        for (char line[128]; stream.getline(line, sizeof line);) {
            keep(line);
        }
    };
    compareReading({"getline into a string, 100 MB in lines of 80", "std::istream", 1}, text,
                   intoString(zemtc::string(memory())), intoString(std::string()));
    compareReading({"getline into an array, 100 MB in lines of 80", "std::istream", 1}, text, intoArray, intoArray);
}

void compareIntegers() {
    std::string text;
    for (long i = 0; i < 100'000; ++i) {
        text += std::to_string(i * 7919 - 1'000'000) + ' ';
    }
    auto readAll = [](auto& stream) {
        for (int number = 0; stream >> number;) {
            keep(number);
        }
    };
    compareReading({"read 100,000 integers", "std::istream", 1.5}, text, readAll, readAll);
}

/// A file of 1 GiB, written when it is first asked for and warm from then on.
class LargeFile {
public:
    static constexpr std::size_t size = 1024 * mebibyte;

    const char* path() {
        if (m_path.empty()) {
            m_path = m_directory.path("large");
            std::ofstream file;
            file.exceptions(std::ios::failbit | std::ios::badbit);
            file.open(m_path, std::ios::binary);
            const std::string block(mebibyte, 'x');
            for (std::size_t written = 0; written < size; written += mebibyte) {
                file << block;
            }
            file.close();
        }
        return m_path.c_str();
    }

private:
    testing::TemporaryDirectory m_directory;
    std::string m_path;
};

void mapAndCopy(const char* path, std::vector<char>& block) {
    const int descriptor = ::open(path, O_RDONLY);
    for (std::size_t offset = 0; offset < LargeFile::size; offset += mebibyte) {
        void* const window = ::mmap(nullptr, mebibyte, PROT_READ, MAP_PRIVATE, descriptor, static_cast<off_t>(offset));
        if (window == MAP_FAILED) {
            throw std::runtime_error("cannot map the file");
        }
        for (std::size_t done = 0; done < mebibyte; done += block.size()) {
            std::memcpy(block.data(), static_cast<const char*>(window) + done, block.size());
            keep(block[0]);
        }
        ::munmap(window, mebibyte);
    }
    ::close(descriptor);
}

void compareFile(LargeFile& file, std::size_t blockSize) {
    std::vector<char> block(blockSize);
    compare(
        {"read a file of 1 GiB in blocks of " + std::to_string(blockSize / 1024) + " KiB", "mmap and memcpy", 0.9},
        [&] {
            zemtc::fstream stream(memory());
            stream.exceptions(zemtc::ios::failbit | zemtc::ios::badbit);
            stream.open(file.path(), zemtc::ios::in | zemtc::ios::binary);
            for (std::size_t done = 0; done < LargeFile::size; done += blockSize) {
                stream.read(block.data(), static_cast<zemtc::streamsize>(blockSize));
                keep(block[0]);
            }
        },
        [&] { mapAndCopy(file.path(), block); });
}

}  // namespace

void run() {
    compareReused({"100 integers and short texts into a reused stream", "std::ostringstream", 2},
                  [](auto& stream, int i) { stream << i * 7919 << " rows, "; });
    compareBuilding(200);
    compareBuilding(20'000);
    compareReused({"100 doubles at default settings", "std::ostringstream", 2},
                  [](auto& stream, int i) { stream << i * 1.37 + 0.011; });
    compareFixedBuffer();
    compareLines();
    compareIntegers();
    LargeFile file;
    compareFile(file, 4096);
    compareFile(file, mebibyte);
}

}  // namespace bench
