#include "Interfaces/Corvane/impl/trace/TraceHeader.hpp"

#include "BasisClient/IO/FileAccess/Directory.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Interfaces/Corvane/impl/runtime/BuildInfo.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/runtime/HostSystem.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TraceFlags;
using InterfacesCommon::Trace::Type;
using Facts = TraceHeaderFacts;

void writeHostName(TraceText& text, const Facts& /*facts*/) {
    text << HostSystem::getNodeName(clientlib_allocator()).c_str();
}

void writeCurrentDirectory(TraceText& text, const Facts& /*facts*/) {
    char directory[2048];
    if (FileAccessClient::getCurrentDirectory(directory, sizeof directory)) {
        text << directory;
    }
}

struct HeaderLine {
    const char* label;
    bool inShortHeader;
    void (*writeValue)(TraceText& text, const Facts& facts);
};

// clang-format off
constexpr HeaderLine HEADER_LINES[] = {
    {"",                        true,  [](TraceText& text, const Facts&) { text << BuildInfo::LIBRARY_VERSION; }},
    {"SYSTEM: ",                true,  [](TraceText& text, const Facts&) { text << BuildInfo::BUILD_SYSTEM << " / " << BuildInfo::BUILD_MACHINE; }},
    {"BUILD AT: ",              true,  [](TraceText& text, const Facts&) { text << BuildInfo::BUILD_DATETIME; }},
    {"BRANCH: ",                true,  [](TraceText& text, const Facts&) { text << BuildInfo::BRANCH; }},
    {"BUILD MODE: ",            false, [](TraceText& text, const Facts&) { text << BuildInfo::BUILD_MODE; }},
    {"APPLICATION: ",           true,  [](TraceText& text, const Facts&) { text << SystemClient::Environment::getExecutable(false); }},
    {"HOST: ",                  false, writeHostName},
    {"OS USER: ",               false, [](TraceText& text, const Facts& facts) { text << facts.osUser; }},
    {"CURRENT DIRECTORY: ",     false, writeCurrentDirectory},
    {"TRACE FILE NAME: ",       false, [](TraceText& text, const Facts& facts) { text << facts.fileName; }},
    {"PROCESS ID: ",            false, [](TraceText& text, const Facts&) { text << SystemClient::ProcessInformation::getProcessID(); }},
    {"TRACE FILE WRAP COUNT: ", false, [](TraceText& text, const Facts& facts) { text << facts.wrapCount; }},
};
// clang-format on

void writeLine(TraceText& text, std::string_view prefix, const HeaderLine& line, const Facts& facts) {
    line.writeValue(text << prefix << line.label, facts);
    text << "\n";
}

struct Category {
    enum class Detail { None, Level, SizeLimit };

    Type type;
    const char* name;
    Detail detail;
};

constexpr Category CATEGORIES[] = {
    {Type::Debug, "Debug Trace", Category::Detail::Level},
    {Type::SQL, "SQL Trace", Category::Detail::Level},
    {Type::Distribution, "Distribution Trace", Category::Detail::Level},
    {Type::Packet, "Packet Trace", Category::Detail::SizeLimit},
    {Type::API, "API Trace", Category::Detail::Level},
    {Type::CSE, "CSE Trace", Category::Detail::None},
    {Type::Timing, "Timing Trace", Category::Detail::None},
};

const char* nameOf(Corvane_TraceLevel level) noexcept {
    switch (level) {
    case CORVANE_TRACE_FATAL: return "FATAL";
    case CORVANE_TRACE_ERROR: return "ERROR";
    case CORVANE_TRACE_WARNING: return "WARNING";
    case CORVANE_TRACE_INFO: return "INFO";
    case CORVANE_TRACE_DEBUG: return "DEBUG";
    default: return "NONE";
    }
}

/// Writes the items of the settings section.
class SettingsItems {
public:
    SettingsItems(TraceText& text, const TraceFlags& options, const TraceSettingsForm& form)
        : m_text(text), m_options(options), m_form(form) {}

    void write() {
        for (const Category& category : CATEGORIES) {
            writeCategory(category);
        }
        if (m_options.isStopOnError()) {
            const std::int32_t count = m_options.getStopOnErrorCount();
            item() << "Stop On Error Code (After " << count << (count >= 2 ? " Occurences): " : " Occurence): ")
                   << m_options.getStopOnErrorCode();
        }
        if (m_options.isTraceOnError()) {
            writeOnlyOnError();
        }
        if (m_form.flushEachLine) {
            item() << "Flush Trace";
        }
        if (m_options.isTimestamps()) {
            item() << "Timestamp Prefixes";
        }
        if (m_options.getFileSizeLimit() != 0) {
            item() << "Trace File Size Limit: " << m_options.getFileSizeLimit() << " bytes";
        }
        writeFilter("Filter Application User: ", m_options.getFilterAppUser());
        writeFilter("Filter SQL User: ", m_options.getFilterSqlUser());
        if (m_options.getFilterConnId() != 0) {
            item() << "Filter Connection ID: " << m_options.getFilterConnId();
        }
        writeFilter("Filter Statement Hash: ", m_options.getFilterStatementHash());
    }

private:
    TraceText& item() {
        if (!m_form.singleLine) {
            return m_text << "\n" << m_form.prefix;
        }
        return m_text << (std::exchange(m_isFirst, false) ? "" : ", ");
    }

    void writeCategory(const Category& category) {
        const Corvane_TraceLevel level = InterfacesCommon::Trace::levelOf(m_options.getFlagWord(), category.type);
        if (level == CORVANE_TRACE_NONE) {
            return;
        }
        item() << category.name;
        if (category.detail == Category::Detail::Level) {
            m_text << ": Level " << nameOf(level);
        } else if (category.detail == Category::Detail::SizeLimit && m_options.getPacketSizeLimit() == -1) {
            m_text << ": No Size Limit";
        } else if (category.detail == Category::Detail::SizeLimit) {
            m_text << ": " << m_options.getPacketSizeLimit() << " bytes";
        }
    }

    void writeOnlyOnError() {
        const std::int32_t maximum = m_options.getTraceOnErrorCount();
        item() << "Trace Only On Error Codes ";
        if (maximum == -1) {
            m_text << "(Unlimited";
        } else {
            m_text << "(Max " << maximum;
        }
        m_text << (maximum == 1 ? " Occurence" : " Occurences")
               << ", Buffer Size = " << m_options.getTraceOnErrorBufferSize() << "): ";
        const char* separator = "";
        for (const std::int32_t code : m_options.getTraceOnErrorCodes()) {
            m_text << std::exchange(separator, ",") << code;
        }
    }

    void writeFilter(const char* label, const zemtc::string& value) {
        if (!value.empty()) {
            item() << label << value.c_str();
        }
    }

    TraceText& m_text;
    const TraceFlags& m_options;
    const TraceSettingsForm& m_form;
    bool m_isFirst = true;
};

}  // namespace

void writeTraceHeader(TraceSink& sink, std::string_view prefix, const TraceHeaderFacts& facts) {
    for (const HeaderLine& line : HEADER_LINES) {
        TraceText text;
        writeLine(text, prefix, line, facts);
        sink.put(text.view());
    }
}

void writeShortTraceHeader(TraceText& text, std::string_view prefix) {
    for (const HeaderLine& line : HEADER_LINES) {
        if (line.inShortHeader) {
            writeLine(text, prefix, line, {});
        }
    }
}

void writeTraceSettings(TraceText& text, const TraceFlags& options, const TraceSettingsForm& form) {
    const auto writeRule = [&] {
        if (!form.singleLine) {
            text << form.prefix << "\n" << form.prefix << "---\n";
        }
    };
    if (options.getFlagWord() != 0 || form.flushEachLine || options.isStopOnError() || options.isTraceOnError() ||
        options.getFileSizeLimit() != 0) {
        writeRule();
        text << form.prefix << "Enabled Traces:";
        if (form.singleLine) {
            text << " ";
        } else {
            text << "\n" << form.prefix;
        }
        SettingsItems(text, options, form).write();
    }
    text << "\n";
    writeRule();
}

}  // namespace Corvane
