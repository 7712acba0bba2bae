// Tests what translators write to the client trace.
#pragma once

#include "Interfaces/Corvane/Conversion/TranslatorFixture.hpp"
#include "testing/trace_fixture.hpp"

namespace testing {

class TranslatorTraceFixture : public TraceFixture {
protected:
    /// Returns the trace of making a translator and using it once.
    std::string traceOf(const char* options, const Column& column, const HostInput& input) {
        const std::string name = "trace" + std::to_string(++m_count);
        trace(name, options);
        TranslatorBench bench(&global());
        translate(bench, *bench.translatorFor(column), input);
        global().setTraceOptions("", false);
        return files.read(name);
    }

private:
    int m_count = 0;
};

}  // namespace testing
