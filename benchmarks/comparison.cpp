#include "benchmarks/comparison.hpp"

#include <sched.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <exception>
#include <latch>
#include <limits>
#include <thread>
#include <utility>
#include <vector>

namespace bench {
namespace {

constexpr double kRoundSeconds = 0.01;
constexpr double kRoundToOverhead = 20;
constexpr double kComparisonSeconds = 3;
constexpr int kFewestRounds = 3;
constexpr int kMostRounds = 25;

const char* g_filter = "";
clockid_t g_clock = CLOCK_MONOTONIC;

double secondsOn(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

/// One side of a comparison. Its best round counts: other load on the machine only ever adds time.
class Side {
public:
    /// Work that must be prepared is done once a round.
    Side(const Repeater& work, const Step& prepare) : m_work(work), m_prepare(prepare) {
        if (m_prepare) {
            m_times = 1;
            return;
        }
        // A round without work shows what is no part of it, such as starting threads on a busy machine.
        const double shortestRound = std::max(kRoundSeconds, kRoundToOverhead * secondsOfRound());
        for (m_times = 1; secondsOfRound() < shortestRound;) {
            m_times *= 2;
        }
    }

    /// Runs a round.
    void measure() { m_best = std::min(m_best, secondsOfRound() / static_cast<double>(m_times)); }

    double best() const { return m_best; }

private:
    double secondsOfRound() const {
        if (m_prepare) {
            m_prepare();
        }
        const double start = secondsOn(g_clock);
        m_work(m_times);
        return secondsOn(g_clock) - start;
    }

    const Repeater& m_work;
    const Step& m_prepare;
    std::uint64_t m_times = 0;
    double m_best = std::numeric_limits<double>::infinity();
};

void printTime(double seconds) {
    if (seconds < 1e-6) {
        std::printf(" %8.1f ns", seconds * 1e9);
    } else if (seconds < 1e-3) {
        std::printf(" %8.1f us", seconds * 1e6);
    } else {
        std::printf(" %8.1f ms", seconds * 1e3);
    }
}

void compareSides(const Goal& goal, const Step& prepare, const Repeater& ours, const Repeater& theirs) {
    if (goal.work.find(g_filter) == std::string::npos) {
        return;
    }
    Side our(ours, prepare);
    Side their(theirs, prepare);
    const double end = secondsOn(CLOCK_MONOTONIC) + kComparisonSeconds;
    for (int round = 0; round < kFewestRounds || (round < kMostRounds && secondsOn(CLOCK_MONOTONIC) < end); ++round) {
        our.measure();
        their.measure();
    }

    const double ratio = their.best() / our.best();
    std::printf("%-56s", goal.work.c_str());
    printTime(our.best());
    std::printf("  %-32s", goal.against.c_str());
    printTime(their.best());
    std::printf(" %8.2fx", ratio);
    if (goal.ratio > 0) {
        std::printf("  goal %gx%s", goal.ratio, ratio < goal.ratio ? "  MISSED" : "");
    }
    std::printf("\n");
    std::fflush(stdout);
}

}  // namespace

void stayOnThisProcessor() {
    cpu_set_t processors;
    CPU_ZERO(&processors);
    CPU_SET(::sched_getcpu(), &processors);
    require(::sched_setaffinity(0, sizeof processors, &processors) == 0, "no affinity");
}

void useThreadCpuTime() {
    g_clock = CLOCK_THREAD_CPUTIME_ID;
}

void compareRepeated(const Goal& goal, const Repeater& ours, const Repeater& theirs) {
    compareSides(goal, nullptr, ours, theirs);
}

void comparePrepared(const Goal& goal, const Step& prepare, const Step& ours, const Step& theirs) {
    compareSides(
        goal, prepare, [&](std::uint64_t) { ours(); }, [&](std::uint64_t) { theirs(); });
}

Repeater onThreads(int count, Repeater work) {
    return [count, work = std::move(work)](std::uint64_t times) {
        std::latch ready(count);
        std::vector<std::jthread> threads;
        threads.reserve(count);
        for (int thread = 0; thread < count; ++thread) {
            threads.emplace_back([&ready, work, times] {
                ready.arrive_and_wait();
                work(times);
            });
        }
    };
}

}  // namespace bench

int main(int argc, char** argv) {
    if (argc > 1) {
        bench::g_filter = argv[1];
    }
    try {
        bench::run();
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
