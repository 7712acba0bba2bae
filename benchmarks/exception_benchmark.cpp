#include <sstream>
#include <stdexcept>

#include "benchmarks/comparison.hpp"
#include "zemt/sstream.hpp"
#include "zemt/stdexcept.hpp"

namespace {

[[gnu::noinline]] void throwOurs(const char* table, int row) {
    zemtc::tThrow(zemtc::runtime_error(__FILE__, __LINE__, "Row $row$ of table $table$ is locked")
                  << zemtc::message_argument("row", row) << zemtc::msgarg_text("table", table));
}

[[gnu::noinline]] void throwTheirs(const char* table, int row) {
    std::ostringstream text;
    text << "exception  1: no." << 1000013 << "  (" << __FILE__ << ":" << __LINE__ << ")\n    Row " << row
         << " of table " << table << " is locked\n";
    throw std::runtime_error(text.str());
}

}  // namespace

void bench::run() {
    compare(
        {"throw, two arguments, catch, print", "std::runtime_error", 1},
        [] {
            try {
                throwOurs("ORDERS", 4711);
            } catch (const zemtc::exception& error) {
                zemtc::ostringstream out(zemtc::allocator::global_allocator());
                keep(out << error);
            }
        },
        [] {
            try {
                throwTheirs("ORDERS", 4711);
            } catch (const std::exception& error) {
                std::ostringstream out;
                keep(out << error.what());
            }
        });
}
