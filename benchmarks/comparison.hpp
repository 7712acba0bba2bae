// Side-by-side benchmarks: our code and its alternative do the same work in one run, and the ratio is reported.
//
// A file NAME_benchmark.cpp in this folder is a program. It defines `bench::run`, and names the libraries that it needs
// beyond the base in a comment line of its own, such as "// Links: talvo_crypto OpenSSL::Crypto".
//
//     void bench::run() {
//         compare({"copy 40 characters", "std::string", 0.8},
//                 [&] { keep(zemtc::string(ours, allocator)); },
//                 [&] { keep(std::string(theirs)); });
//     }
#pragma once

#include <cstdint>
#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>

namespace bench {

/// What is measured, against what, and the least ratio aimed at (their time over ours; 0: just report it).
struct Goal {
    std::string work;
    std::string against;
    double ratio = 0;
};

/// Does the work the given number of times.
using Repeater = std::function<void(std::uint64_t)>;

/// Does something once.
using Step = std::function<void()>;

/// Defined by each benchmark program: makes its comparisons.
void run();

/// Ends the program with `reason` unless the work was done: the time that it took says nothing then.
inline void require(bool isDone, std::string_view reason = "the work has failed") {
    if (!isDone) [[unlikely]] {
        throw std::runtime_error(std::string(reason));
    }
}

/// Keeps this thread, and those that it starts, on its processor. Otherwise the time of a small round trip says more
/// about where the scheduler has put the server's thread than about the client.
void stayOnThisProcessor();

/// From now on only the processor time of the calling thread counts, and not how long it waits for a server.
void useThreadCpuTime();

/// Times both sides in alternating rounds and prints a line with the best round of each. Skipped when the program was
/// given an argument that the work's description doesn't contain.
void compareRepeated(const Goal& goal, const Repeater& ours, const Repeater& theirs);

/// As `compareRepeated`, for long work that uses something up: `prepare` runs, untimed, before every run of a side.
void comparePrepared(const Goal& goal, const Step& prepare, const Step& ours, const Step& theirs);

/// Has each of `count` threads, which set off together, do all the work.
Repeater onThreads(int count, Repeater work);

/// Repeats a callable that does the work once. It is inlined into the loop.
template <class Once>
Repeater repeated(Once once) {
    return [once](std::uint64_t times) mutable {
        for (; times > 0; --times) {
            once();
        }
    };
}

/// As `compareRepeated`, for two callables that do the work once. They are inlined into the timed loop.
template <class Ours, class Theirs>
void compare(const Goal& goal, Ours ours, Theirs theirs) {
    compareRepeated(goal, repeated(std::ref(ours)), repeated(std::ref(theirs)));
}

/// Makes the compiler believe that `value` is read, and that any memory may have changed.
template <class T>
inline void keep(const T& value) {
    asm volatile("" : : "r"(&value) : "memory");
}

}  // namespace bench
