#include "zemt/iostream.hpp"

#include "zemt/impl/never_destroyed.hpp"
#include "zemt/std_streambuf.hpp"

namespace zemtc {
namespace {

template <class Stream>
struct ConsoleStream {
    explicit ConsoleStream(std_streambuf::StreamName name) : buffer(name), stream(&buffer) {}

    std_streambuf buffer;
    Stream stream;
};

istream& getGlbCin() {
    static impl::never_destroyed<ConsoleStream<istream>> console(std_streambuf::StandardInput);
    return console.value.stream;
}

ostream& getGlbCout() {
    static impl::never_destroyed<ConsoleStream<ostream>> console(std_streambuf::StandardOutput);
    return console.value.stream;
}

ostream& getGlbCerr() {
    static impl::never_destroyed<ConsoleStream<ostream>> console(std_streambuf::StandardError);
    return console.value.stream;
}

/// Ties input to output, once.
void getCoutCinBinder() {
    [[maybe_unused]] static const ostream* const formerTie = getGlbCin().tie(&getGlbCout());
}

}  // namespace

istream& getStandardInput() {
    getCoutCinBinder();
    return getGlbCin();
}

ostream& getStandardOutput() {
    getCoutCinBinder();
    return getGlbCout();
}

ostream& getStandardError() {
    getCoutCinBinder();
    return getGlbCerr();
}

}  // namespace zemtc
