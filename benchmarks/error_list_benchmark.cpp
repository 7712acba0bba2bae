// Links: talvo_client
//
// A batch with many bad rows must take linear time: one long list costs about as much as many short ones.
#include "Interfaces/Corvane/impl/Error.hpp"
#include "benchmarks/comparison.hpp"

namespace {

void recordBadRows(int lists, int rows) {
    for (int list = 0; list < lists; ++list) {
        Corvane::Error errors(zemtc::allocator::global_allocator());
        errors.setConversionError(1, 0, Corvane::ErrorCode::ParameterTruncatedWarning, 1);
        for (int row = 0; row < rows; ++row) {
            errors.setConversionError(1, row, Corvane::ErrorCode::NumericOverflow, 1, "INT8", "INTEGER");
        }
        bench::keep(errors);
    }
}

}  // namespace

void bench::run() {
    compare(
        {"record 100,000 errors in one list", "1,000 lists of 100"}, [] { recordBadRows(1, 100000); },
        [] { recordBadRows(1000, 100); });
}
