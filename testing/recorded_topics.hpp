// What is written on diagnose topics.
#pragma once

#include <functional>
#include <initializer_list>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "BasisClient/Diagnose/TraceOutputHandler.hpp"
#include "BasisClient/Diagnose/TraceTopic.hpp"
#include "zemt/allocator.hpp"

namespace testing {

/// While it lives, the topics are at Debug and their lines are collected.
class RecordedTopics {
public:
    RecordedTopics(std::initializer_list<DiagnoseClient::TraceTopic*> topics) : m_topics(topics) {
        zemtc::allocator& allocator = zemtc::allocator::global_allocator();
        Handler::Handle handler = zemtc::make_handle<Handler, zemtc::refcounted_handle>(allocator, allocator, *this);
        Handler::setOutputHandler(handler);
        setLevel(DiagnoseClient::TraceLevel::Debug);
    }

    ~RecordedTopics() {
        setLevel(DiagnoseClient::TraceLevel::Fatal);
        Handler::resetOutputHandler();
    }

    /// The text since the last call.
    std::string take() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_text, {});
    }

    /// If set, sees each chunk first, and may fail as a writer can.
    std::function<void(const char* text)> onOutput;

private:
    struct Handler : DiagnoseClient::TraceBaseOutputHandler, DiagnoseClient::TraceOutputHandler {
        Handler(zemtc::allocator& allocator, RecordedTopics& recorder)
            : TraceBaseOutputHandler(allocator), owner(recorder) {}

        bool doOutput(DiagnoseClient::TraceStream&, DiagnoseClient::TraceLevel, const char* text) override {
            if (owner.onOutput) {
                owner.onOutput(text);
            }
            const std::lock_guard lock(owner.m_mutex);
            owner.m_text += text;
            return true;
        }

        RecordedTopics& owner;
    };

    void setLevel(DiagnoseClient::TraceLevel level) {
        for (DiagnoseClient::TraceTopic* topic : m_topics) {
            topic->setGlobalTraceLevel(level);
        }
    }

    std::vector<DiagnoseClient::TraceTopic*> m_topics;
    std::mutex m_mutex;
    std::string m_text;
};

}  // namespace testing
