#include "zemt/fstream.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <string>
#include <thread>

#include "testing/failing_allocator.hpp"
#include "testing/temporary_directory.hpp"
#include "testing/threads.hpp"
#include "zemt/codecvt.hpp"
#include "zemt/locale.hpp"

namespace zemtc {
namespace {

#ifdef _WIN32
int pipe(int* ends) {
    return _pipe(ends, 4096, _O_BINARY);
}
#endif

class FileStream : public testing::Test {
protected:
    void open(std::string_view content, ios::openmode mode) {
        stream.open(directory.write("file", content).c_str(), mode);
    }

    static std::string read(istream& source, std::size_t count) {
        std::string text(count, '\0');
        text.resize(static_cast<std::size_t>(source.read(text.data(), static_cast<streamsize>(count)).gcount()));
        return text;
    }

    streamoff tell() { return buffer.pubseekoff(0, ios::cur); }

    testing::TemporaryDirectory directory;
    testing::FailingAllocator memory;
    fstream stream{memory};
    filebuf& buffer = *stream.rdbuf();
};

TEST_F(FileStream, OpensInTheKnownModesOnly) {
    const struct {
        ios::openmode mode;
        bool creates;
        const char* afterWriting;  // null: the mode is refused
    } cases[] = {
        {ios::in | ios::binary, false, "abc"},
        {ios::out | ios::binary, true, "X"},
        {ios::out | ios::trunc, true, "X"},
        {ios::out | ios::write_through, true, "X"},
        {ios::out | ios::app, true, "abcX"},
        {ios::in | ios::out, false, "Xbc"},
        {ios::in | ios::out | ios::ate, false, "abcX"},
        {ios::in | ios::out | ios::trunc, true, "X"},
        {ios::in | ios::out | ios::app, !testing::onWindows, testing::onWindows ? nullptr : "abcX"},
        {ios::in | ios::trunc, false, nullptr},
        {ios::out | ios::app | ios::trunc, false, nullptr},
        {ios::in | ios::write_through, false, nullptr},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.mode);
        stream.open(directory.path(std::to_string(row.mode)).c_str(), row.mode);
        EXPECT_EQ(stream.is_open(), row.creates);
        stream.close();

        open("abc", row.mode);
        EXPECT_EQ(stream.good(), row.afterWriting != nullptr);
        stream << 'X';
        stream.close();
        EXPECT_EQ(directory.read("file"), row.afterWriting != nullptr ? row.afterWriting : "abc");
    }
}

TEST_F(FileStream, ClosesNothingSilentlyAndOpensOnlyOnce) {
    stream.close();
    EXPECT_TRUE(stream.good());
    open("abc", ios::in);
    open("abc", ios::in);
    EXPECT_EQ(stream.rdstate(), ios::failbit);
}

TEST_F(FileStream, WritesTheFirstCharacterAtOnceAndThenWholeBuffers) {
    const auto size = static_cast<std::size_t>(std::max<streamsize>(4096, impl::Filebuf_base::page_size()));
    open("", ios::out);
    stream << std::string(size, 'a').c_str();
    EXPECT_EQ(directory.read("file").size(), 1U);
    stream << "bc";
    EXPECT_EQ(directory.read("file").size(), size + 1);
    stream.close();
    EXPECT_EQ(directory.read("file"), std::string(size, 'a') + "bc");
}

TEST_F(FileStream, ReadsAndSeeksAcrossWindows) {
    std::string content;
    for (int i = 0; content.size() < 2'200'000; ++i) {
        content += std::to_string(i);
    }
    open(content, ios::in);
    EXPECT_EQ(buffer.in_avail(), static_cast<streamsize>(content.size()));
    EXPECT_EQ(buffer.pubseekpos(70'001), 70'001);
    EXPECT_TRUE(read(stream, 1'500'000) == content.substr(70'001, 1'500'000));
    EXPECT_EQ(tell(), 1'570'001);
    EXPECT_EQ(buffer.pubseekoff(INT64_MIN, ios::cur), -1);
    EXPECT_EQ(buffer.pubseekoff(-3'000'000, ios::end), -1);
    EXPECT_EQ(buffer.pubseekoff(-1'570'000, ios::cur), 1);
    EXPECT_TRUE(read(stream, content.size()) == content.substr(1));
    EXPECT_EQ(stream.rdstate(), ios::eofbit | ios::failbit);
    EXPECT_EQ(tell(), static_cast<streamoff>(content.size()));
}

TEST_F(FileStream, ChangesDirectionOnlyAfterASeek) {
    open("abcdef", ios::in | ios::out);
    EXPECT_EQ(buffer.sputn("XY", 2), 2);
    EXPECT_EQ(buffer.sgetc(), -1);
    EXPECT_EQ(tell(), 2);
    EXPECT_EQ(buffer.sbumpc(), 'c');
    EXPECT_EQ(buffer.sputc('Z'), -1);
    EXPECT_EQ(buffer.pubseekoff(1, ios::cur), 4);
    EXPECT_EQ(buffer.sputc('Z'), 'Z');
    EXPECT_EQ(directory.read("file"), "XYcdZf");
}

TEST_F(FileStream, PutsBackEightCharactersInFrontOfAWindow) {
    open("abc", ios::in | ios::binary);
    buffer.sbumpc();
    for (const char c : std::string_view("87654321")) {
        EXPECT_EQ(buffer.sputbackc(c), c);
    }
    EXPECT_EQ(buffer.sputbackc('0'), -1);
    EXPECT_EQ(read(stream, 9), "12345678b");

    buffer.sputbackc('X');
    EXPECT_EQ(tell(), 2);
    EXPECT_EQ(buffer.sgetc(), 'c');
}

#ifndef _WIN32
TEST_F(FileStream, ReadsWhatCannotBeMapped) {
    stream.open("/proc/version", ios::in);
    EXPECT_EQ(read(stream, 5), "Linux");
    EXPECT_EQ(tell(), 5);
    EXPECT_EQ(buffer.sputbackc('X'), 'X');
    EXPECT_EQ(buffer.sgetc(), 'X');
}
#endif

TEST_F(FileStream, WorksWithTinyBuffersOnAdoptedDescriptors) {
    for (const streamsize size : {-1, 0, 1, 3}) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        char array[3];
        filebuf writer(memory);
        filebuf reader(memory);
        writer.pubsetbuf(array, size);
        reader.pubsetbuf(nullptr, size);
        ASSERT_TRUE(writer.open(ends[1]) && reader.open(ends[0]));
        EXPECT_EQ(reader.sputc('a'), -1);
        EXPECT_EQ(writer.sputn("abcdefgh", 8), 8);
        EXPECT_EQ(writer.close(), &writer);
        EXPECT_EQ(close(ends[1]), 0) << "an adopted descriptor stays open";
        istream input(&reader);
        EXPECT_EQ(read(input, 9), "abcdefgh");
        close(ends[0]);
    }
}

#ifndef _WIN32
TEST_F(FileStream, LosesNothingToSignals) {
    struct sigaction interrupting = {};  // Without SA_RESTART.
    interrupting.sa_handler = [](int) {};
    ASSERT_EQ(sigaction(SIGUSR1, &interrupting, nullptr), 0);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    filebuf writer(memory);
    ASSERT_TRUE(writer.open(ends[1]) && buffer.open(ends[0]));
    const std::string text(1'000'000, 'a');  // Far more than a pipe holds, so each side often waits for the other.
    std::string received;
    std::atomic<bool> done = false;
    std::jthread sending([&] {
        writer.sputn(text.data(), static_cast<streamsize>(text.size()));
        writer.close();
        close(ends[1]);
    });
    std::jthread receiving([&] {
        received = read(stream, text.size() + 1);
        done = true;
    });
    while (!done) {
        pthread_kill(sending.native_handle(), SIGUSR1);
        pthread_kill(receiving.native_handle(), SIGUSR1);
        std::this_thread::yield();
    }
    close(ends[0]);
    EXPECT_TRUE(received == text);
}

TEST_F(FileStream, LetsAThreadEndThatIsCancelledWhileReading) {
    if (testing::cancellationUpsetsSanitizer) {
        GTEST_SKIP();
    }
    stream.open("/dev/zero", ios::in);
    EXPECT_TRUE(testing::endsByCancellation([&] { stream.ignore(); }));
    EXPECT_TRUE(stream.bad());
}

TEST_F(FileStream, ReportsRefusedWrites) {
    stream.open("/dev/full", ios::out);
    EXPECT_TRUE((stream << 'a').bad());
    stream.close();

    int ends[2];
    ASSERT_EQ(pipe2(ends, O_NONBLOCK), 0);
    buffer.open(ends[1]);
    stream.clear();
    stream << "ab";
    while (write(ends[1], ".", 1) == 1) {
    }
    stream.close();
    EXPECT_EQ(stream.rdstate(), ios::failbit);
    EXPECT_FALSE(stream.is_open());
    close(ends[0]);
    close(ends[1]);
}
#endif

TEST_F(FileStream, ReportsTheEndWithoutMemory) {
    open("abc", ios::in);
    for (const unsigned int failing : {1U, 2U}) {
        memory.failAt(failing);
        EXPECT_EQ(buffer.sgetc(), -1);
        EXPECT_EQ(memory.liveBlocks(), 0U);
    }
    EXPECT_EQ(buffer.sgetc(), 'a');
}

/// Flips the case bit of every byte, and refuses '!'.
class CaseFlipper : public codecvt<char, char, std::mbstate_t> {
protected:
    result do_out(std::mbstate_t& /*state*/, const char* from, const char* fromEnd, const char*& fromNext, char* to,
                  char* /*toEnd*/, char*& toNext) const override {
        fromNext = std::find(from, fromEnd, '!');
        toNext = std::transform(from, fromNext, to, [](char c) { return static_cast<char>(c ^ 0x20); });
        return fromNext == fromEnd ? ok : error;
    }
    result do_in(std::mbstate_t& state, const char* from, const char* fromEnd, const char*& fromNext, char* to,
                 char* toEnd, char*& toNext) const override {
        return do_out(state, from, fromEnd, fromNext, to, toEnd, toNext);
    }
    bool do_always_noconv() const noexcept override { return false; }
};

TEST_F(FileStream, ConvertsThroughTheGlobalFacet) {
    static CaseFlipper flipper;
    static locale flipping(locale::copyNameLessLocale_(locale::classic().implementation()));
    flipping.insertFaset_(&flipper, CaseFlipper::id);
    const locale previous = locale::global(flipping);
    fstream converting(memory);
    locale::global(previous);

    converting.open(directory.path("file").c_str(), ios::in | ios::out | ios::trunc);
    EXPECT_TRUE((converting << "aBc").flush().good());
    EXPECT_TRUE((converting << '!').flush().bad());
    EXPECT_EQ(directory.read("file"), "AbC");
    converting.clear();
    converting.seekp(0);
    EXPECT_EQ(read(converting, 9), "aBc");
}

}  // namespace
}  // namespace zemtc
