// Strings, maps and shared pointers against those of the standard library. Both sides end in the C library's heap.

#include <algorithm>
#include <map>
#include <memory>
#include <numeric>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/comparison.hpp"
#include "zemt/map.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/string.hpp"

namespace bench {
namespace {

zemtc::allocator& memory = zemtc::allocator::global_allocator();

void copyString(std::size_t length, double goal) {
    const std::string theirs(length, 'x');
    const zemtc::string ours(theirs, memory);
    compare(
        {"copy a string of " + std::to_string(length), "std::string", goal}, [&] { keep(zemtc::string(ours)); },
        [&] { keep(std::string(theirs)); });
}

void buildString(std::size_t length) {
    const std::string text(length, 'x');
    compare(
        {"build and drop a string of " + std::to_string(length), "std::string", 1},
        [&] { keep(zemtc::string(text.c_str(), memory)); }, [&] { keep(std::string(text.c_str())); });
}

void appendCharacters() {
    const auto fill = [](auto&& text) {
        text.clear();
        for (int i = 0; i < 1'000'000; ++i) {
            text.push_back(static_cast<char>(i));
        }
        keep(text);
    };
    compare(
        {"append a million characters", "std::string", 1}, [&] { fill(zemtc::string(memory)); },
        [&] { fill(std::string()); });

    // Without growth, and so without the time that the system takes to hand out fresh pages.
    zemtc::string ours(memory);
    std::string theirs;
    compare(
        {"append a million characters to a used string", "std::string"}, [&] { fill(ours); }, [&] { fill(theirs); });
}

void findInString() {
    std::mt19937 random(1);
    std::string theirs(1 << 20, ' ');
    std::generate(theirs.begin(), theirs.end(), [&] { return static_cast<char>('a' + random() % 26); });
    theirs += "needle in a haystack";
    const zemtc::string ours(theirs, memory);
    compare(
        {"find in 1 MB", "std::string", 1}, [&] { keep(ours.find("needle in")); },
        [&] { keep(theirs.find("needle in")); });
}

void concatenate() {
    const std::string theirs[] = {"SELECT name, price ", "FROM articles ", "WHERE price > 100 ", "ORDER BY name"};
    const zemtc::string a(theirs[0], memory);
    const zemtc::string b(theirs[1], memory);
    const zemtc::string c(theirs[2], memory);
    const zemtc::string d(theirs[3], memory);
    compare(
        {"a + b + c + d", "std::string, reserve and append", 1},
        [&] {
            zemtc::string result(memory);
            result = a + b + c + d;
            keep(result);
        },
        [&] {
            std::string result;
            result.reserve(theirs[0].size() + theirs[1].size() + theirs[2].size() + theirs[3].size());
            result.append(theirs[0]).append(theirs[1]).append(theirs[2]).append(theirs[3]);
            keep(result);
        });
}

void useMap(std::size_t size) {
    std::vector<int> keys(size);
    std::iota(keys.begin(), keys.end(), 0);
    std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
    const auto use = [&](auto map) {
        for (const int key : keys) {
            map.try_emplace(key, key);
        }
        for (const int key : keys) {
            keep(map.find(key)->second);
        }
        for (const int key : keys) {
            map.erase(key);
        }
    };
    compare(
        {"map insert, find, erase " + std::to_string(size), "std::map", 1}, [&] { use(zemtc::map<int, int>(memory)); },
        [&] { use(std::map<int, int>()); });
}

/// Always on threads of its own: in a process that never had any, the standard pointer counts without atomics. A round
/// is long enough for their start not to count.
void copySharedPointer(std::size_t threadCount) {
    const auto copying = [threadCount](auto pointer) {
        return [threadCount, pointer] {
            std::vector<std::jthread> threads(threadCount);
            for (std::jthread& thread : threads) {
                thread = std::jthread([&pointer] {
                    for (int i = 0; i < 1'000'000; ++i) {
                        keep(decltype(pointer)(pointer));
                    }
                });
            }
        };
    };
    compare({"shared pointer, a million copies, threads: " + std::to_string(threadCount), "std::shared_ptr", 1},
            copying(zemtc::make_shared<int>(memory, 1)), copying(std::make_shared<int>(1)));
}

}  // namespace

void run() {
    copyString(40, 0.8);
    copyString(1'000, 0.8);
    copyString(100'000, 20);
    buildString(10);
    buildString(39);
    appendCharacters();
    findInString();
    concatenate();
    useMap(1'000);
    useMap(1'000'000);
    copySharedPointer(1);
    copySharedPointer(8);
}

}  // namespace bench
