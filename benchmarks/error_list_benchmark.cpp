// Links: talvo_client
//
// A batch with many bad rows must take linear time: one long list costs about as much as many short ones.
#include "Interfaces/Corvane/impl/errors/Error.hpp"
#include "benchmarks/comparison.hpp"

namespace {

/// Each `warningEvery`th row also warns, which its error and all later ones have to pass.
void recordBadRows(int lists, int rows, int warningEvery) {
    for (int list = 0; list < lists; ++list) {
        Corvane::Error errors(zemtc::allocator::global_allocator());
        for (int row = 0; row < rows; ++row) {
            if (row % warningEvery == 0) {
                errors.setConversionError(1, row, Corvane::ErrorCode::ParameterTruncatedWarning, 1);
            }
            errors.setConversionError(1, row, Corvane::ErrorCode::NumericOverflow, 1, "INT8", "INTEGER");
        }
        bench::keep(errors.getErrorDetails());
    }
}

}  // namespace

void bench::run() {
    compare(
        {"record 100,000 errors in one list", "1,000 lists of 100"}, [] { recordBadRows(1, 100000, 100); },
        [] { recordBadRows(1000, 100, 100); });
    compare(
        {"the same with a warning before each", "1,000 lists of 100"}, [] { recordBadRows(1, 100000, 1); },
        [] { recordBadRows(1000, 100, 1); });
}
