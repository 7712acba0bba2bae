#include "Interfaces/Corvane/impl/trace/ErrorRing.hpp"

#include <gmock/gmock.h>

namespace {

class Ring : public testing::Test, public Corvane::TraceSink {
protected:
    void put(std::string_view text) override { m_text += text; }
    std::string written() { return std::exchange(m_text, {}); }
    void configure(std::int32_t maximum, std::size_t size) { ring.configure(std::array{10, 20}, maximum, size); }

    Corvane::ErrorRing ring{*this, zemtc::allocator::global_allocator()};

private:
    std::string m_text;
};

TEST_F(Ring, WritesTheTextAroundAnErrorUpToItsLimit) {
    configure(2, 16);
    for (const char* line : {"line1\n", "line2\n", "line3\n", "line4\n"}) {
        ring.add(line);
    }
    ring.noteError(30);
    EXPECT_EQ(written(), "");

    ring.noteError(10);
    EXPECT_EQ(written(),
              "\n<--- SKIPPED 1 LINES --->\n\n<--- START DUMPING DUE TO ERROR OCCURRENCE 1/2 (Error Code: 10) --->\n"
              "line3\nline4\n\n<--- ERROR OCCURRENCE HERE 1/2 (Error Code: 10) --->\n");
    for (const char* line : {"line5\n", "line6\n", "dropped\n", "line7\n"}) {
        ring.add(line);
    }
    EXPECT_EQ(written(), "line5\nline6\n\n<--- END OF ERROR 1/2 (Error Code: 10) --->\n");

    ring.noteError(10);
    ring.endSection();
    EXPECT_THAT(written(), testing::EndsWith("--->\nline7\n\n<--- ERROR OCCURRENCE HERE 2/2 (Error Code: 10) --->\n"
                                             "\n<--- END OF ERROR 2/2 (Error Code: 10) --->\n"
                                             "\n<--- COUNT REACHED LIMIT (2), STOPPED TRACING ERROR CODE 10 --->"));
    ring.add("line8\n");
    ring.noteError(10);
    ring.endSection();
    EXPECT_EQ(written(), "");
}

TEST_F(Ring, AnotherErrorContinuesTheOpenSection) {
    configure(Corvane::ErrorRing::UNLIMITED, 16);
    ring.add("a\n");
    ring.noteError(10);
    ring.add("b\n");
    written();

    ring.noteError(20);
    EXPECT_EQ(written(),
              "b\n\n<--- END OF ERROR 1/UNLIMITED (Error Code: 20) DUE TO ANOTHER ERROR OCCURRED --->\n\n"
              "<--- SKIPPED 0 LINE --->\n\n<--- ERROR OCCURRENCE HERE 1/UNLIMITED (Error Code: 20) --->\n");
}

TEST_F(Ring, KeepsTheEndOfAChunkThatIsLongerThanItself) {
    configure(1, 8);
    ring.add("0123456789abcdef\nend\nxy\n");
    ring.noteError(10);
    EXPECT_THAT(written(), testing::HasSubstr("--->\nend\nxy\n\n<--- ERROR OCCURRENCE HERE"));

    ring.clear();
    configure(1, 0);
    ring.add("nothing\n");
    ring.noteError(10);
    EXPECT_EQ(written(), "");
}

}  // namespace
