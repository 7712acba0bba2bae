// For the tests of the trace: a runtime whose secure store and trace files lie in directories of their own.
#pragma once

#include <gmock/gmock.h>

#include <optional>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "testing/temporary_directory.hpp"

namespace testing {

class TraceFixture : public Test {
protected:
    TraceFixture() { SystemClient::Environment::setenv("ZQB_USE_STORE_PATH", store.path().c_str(), true); }

    /// Made at the first call, which loads the trace options.
    Corvane::Runtime& runtime() { return m_runtime ? *m_runtime : m_runtime.emplace(); }
    Corvane::Tracer& global() { return *runtime().getTracer(); }

    void trace(const std::string& fileNameTemplate, const char* options, bool compact = false) {
        global().setFileNameTemplate(files.path(fileNameTemplate).c_str());
        global().setTraceOptions(options, compact);
    }

    static void say(Corvane::Tracer& tracer, const std::string& text) { TRACE_LINE(tracer, SQL_INFO, text.c_str()); }

    /// What is in a trace file after its last settings section.
    std::string linesOf(const std::string& name) const {
        const std::string text = files.read(name);
        const std::size_t rule = text.rfind("\n---\n");
        return rule != std::string::npos ? text.substr(rule + 5) : "no trace";
    }

    std::vector<std::string> fileNames() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(files.path())) {
            names.push_back(entry.path().filename().string());
        }
        return names;
    }

    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    TemporaryDirectory store;
    TemporaryDirectory files;

private:
    std::optional<Corvane::ClientRuntime> m_runtime;
};

}  // namespace testing
