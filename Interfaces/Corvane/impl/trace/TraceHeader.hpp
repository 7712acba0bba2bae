// The texts at the top of a trace: the header, which names program and machine, and the section with the settings.
#pragma once

#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/impl/trace/TraceText.hpp"
#include "interfaces-common/TraceFlags.hpp"

namespace Corvane {

/// What the header says of its writer.
struct TraceHeaderFacts {
    std::string_view osUser;
    std::string_view fileName;
    std::uint32_t wrapCount = 0;
};

/// Puts the header's lines one by one, each with `prefix` in front.
void writeTraceHeader(TraceSink& sink, std::string_view prefix, const TraceHeaderFacts& facts);

/// Writes the few lines of the header that an external trace writer gets.
void writeShortTraceHeader(TraceText& text, std::string_view prefix);

struct TraceSettingsForm {
    std::string_view prefix;     ///< In front of every line.
    bool singleLine = false;     ///< For a callback, which takes the section as one message.
    bool flushEachLine = false;  ///< The writer's switch, which may be on although the options don't ask for it.
};

/// Writes the section that lists the traces that are on, with their limits and filters.
void writeTraceSettings(TraceText& text, const InterfacesCommon::TraceFlags& options, const TraceSettingsForm& form);

}  // namespace Corvane
