#include "benchmarks/comparison.hpp"

#include <algorithm>
#include <chrono>
#include <cstdio>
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

char const* g_filter = "";

/// One side of a comparison. Its best round counts: other load on the machine only ever adds time.
class Side {
public:
    /// Work that must be prepared is done once a round.
    Side(Repeater const& work, Step const& prepare) : m_work(work), m_prepare(prepare) {
        if (m_prepare) {
            m_times = 1;
            return;
        }
        // A round without work shows what is no part of it, such as starting threads on a busy machine.
        double const shortestRound = std::max(kRoundSeconds, kRoundToOverhead * secondsOfRound());
        for (m_times = 1; secondsOfRound() < shortestRound;) {
            m_times *= 2;
        }
    }

    /// Runs a round and returns how long it took.
    double measure() {
        double const seconds = secondsOfRound();
        m_best = std::min(m_best, seconds / static_cast<double>(m_times));
        return seconds;
    }

    double best() const { return m_best; }

private:
    double secondsOfRound() const {
        if (m_prepare) {
            m_prepare();
        }
        auto const start = std::chrono::steady_clock::now();
        m_work(m_times);
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    }

    Repeater const& m_work;
    Step const& m_prepare;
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

void compareSides(Goal const& goal, Step const& prepare, Repeater const& ours, Repeater const& theirs) {
    if (goal.work.find(g_filter) == std::string::npos) {
        return;
    }
    Side our(ours, prepare);
    Side their(theirs, prepare);
    double spent = 0;
    for (int round = 0; round < kFewestRounds || (round < kMostRounds && spent < kComparisonSeconds); ++round) {
        spent += our.measure() + their.measure();
    }

    double const ratio = their.best() / our.best();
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

void compareRepeated(Goal const& goal, Repeater const& ours, Repeater const& theirs) {
    compareSides(goal, nullptr, ours, theirs);
}

void comparePrepared(Goal const& goal, Step const& prepare, Step const& ours, Step const& theirs) {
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
    bench::run();
}
