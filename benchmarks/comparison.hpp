#pragma once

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

#include <cstdint>
#include <functional>
#include <string>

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

/// Times both sides in alternating rounds and prints a line with the best round of each. Skipped when the program was
/// given an argument that the work's description doesn't contain.
void compareRepeated(Goal const& goal, Repeater const& ours, Repeater const& theirs);

/// As `compareRepeated`, for long work that uses something up: `prepare` runs, untimed, before every run of a side.
void comparePrepared(Goal const& goal, Step const& prepare, Step const& ours, Step const& theirs);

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
void compare(Goal const& goal, Ours ours, Theirs theirs) {
    compareRepeated(goal, repeated(std::ref(ours)), repeated(std::ref(theirs)));
}

/// Makes the compiler believe that `value` is read, and that any memory may have changed.
template <class T>
inline void keep(T const& value) {
    asm volatile("" : : "r"(&value) : "memory");
}

}  // namespace bench
