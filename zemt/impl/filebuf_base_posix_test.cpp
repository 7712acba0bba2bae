// A file stream over a system that takes a few bytes at a time.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>

#include "testing/temporary_directory.hpp"
#include "zemt/fstream.hpp"

extern "C" ssize_t write(int descriptor, const void* data, size_t size) {
    const auto real = reinterpret_cast<decltype(&write)>(dlsym(RTLD_NEXT, "write"));
    return real(descriptor, data, descriptor > STDERR_FILENO ? std::min<size_t>(size, 3) : size);
}

namespace {

TEST(FileStream, GoesOnAfterAShortWrite) {
    const testing::TemporaryDirectory directory;
    zemtc::fstream stream(zemtc::allocator::global_allocator());
    stream.open(directory.path("file").c_str(), zemtc::ios::out);
    EXPECT_TRUE((stream << "0123456789").flush().good());
    EXPECT_EQ(directory.read("file"), "0123456789");
}

}  // namespace
