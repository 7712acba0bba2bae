#include "Interfaces/Corvane/impl/trace/ErrorRing.hpp"

#include <algorithm>

namespace Corvane {
namespace {

std::uint64_t countLineEnds(std::string_view text) noexcept {
    return static_cast<std::uint64_t>(std::count(text.begin(), text.end(), '\n'));
}

}  // namespace

void ErrorRing::configure(std::span<const std::int32_t> codes, std::int32_t maximumOccurrences, std::size_t size) {
    m_maximumOccurrences = maximumOccurrences;
    m_occurrences.clear();
    for (const std::int32_t code : codes) {
        m_occurrences.insert(code, 0);
    }
    if (size != m_size) {
        m_ring = size != 0 ? zemtc::make_buffer(m_allocator, size) : nullptr;
        m_size = size;
        empty();
    }
}

void ErrorRing::clear() noexcept {
    m_occurrences.clear();
    m_ring.reset();
    m_size = 0;
    m_dumping = false;
    empty();
}

void ErrorRing::add(std::string_view text) {
    if (m_size == 0) {
        return;
    }
    if (m_dumping && m_fill + text.size() >= m_size) {
        endSection();
        return;
    }
    while (!text.empty()) {
        const std::string_view piece = text.substr(0, m_size - m_fill);
        store(piece);
        text.remove_prefix(piece.size());
    }
}

void ErrorRing::noteError(std::int32_t code) {
    const auto entry = m_occurrences.find(code);
    if (entry == m_occurrences.end() || (m_maximumOccurrences != UNLIMITED && entry->second >= m_maximumOccurrences)) {
        return;
    }
    m_sectionCode = code;
    m_sectionOccurrence = ++entry->second;

    const bool wasDumping = std::exchange(m_dumping, true);
    TraceText marker;
    if (wasDumping) {
        writeContent(/*fromWholeLine=*/false);
        writeOccurrence(marker << "\n<--- END OF ERROR ");
        marker << " DUE TO ANOTHER ERROR OCCURRED --->\n\n<--- SKIPPED 0 LINE --->\n";
    } else if (m_fill != 0 || m_wrapped) {
        TraceText start;
        start << "\n<--- SKIPPED " << m_skippedLines << " LINES --->\n\n";
        writeOccurrence(start << "<--- START DUMPING DUE TO ERROR OCCURRENCE ");
        m_sink.put((start << " --->\n").view());
        writeContent(/*fromWholeLine=*/true);
    } else {
        return;
    }
    writeOccurrence(marker << "\n<--- ERROR OCCURRENCE HERE ");
    m_sink.put((marker << " --->\n").view());
    empty();
}

void ErrorRing::endSection() {
    if (!std::exchange(m_dumping, false)) {
        return;
    }
    writeContent(/*fromWholeLine=*/false);
    TraceText marker;
    writeOccurrence(marker << "\n<--- END OF ERROR ");
    marker << " --->\n";
    if (m_sectionOccurrence == m_maximumOccurrences) {
        marker << "\n<--- COUNT REACHED LIMIT (" << m_sectionOccurrence << "), STOPPED TRACING ERROR CODE "
               << m_sectionCode << " --->";
    }
    m_sink.put(marker.view());
    empty();
}

/// The text must fit before the end of the ring.
void ErrorRing::store(std::string_view text) noexcept {
    char* const place = m_ring.get() + m_fill;
    if (m_wrapped) {
        m_skippedLines += countLineEnds({place, text.size()});
    }
    m_fill += text.copy(place, text.size());
    if (m_fill == m_size) {
        m_fill = 0;
        m_wrapped = true;
    }
}

void ErrorRing::writeContent(bool fromWholeLine) {
    if (m_wrapped) {
        std::string_view older(m_ring.get() + m_fill, m_size - m_fill);
        if (fromWholeLine) {
            const std::size_t lineEnd = older.find('\n');
            older.remove_prefix(lineEnd != std::string_view::npos ? lineEnd + 1 : older.size());
        }
        m_sink.put(older);
    }
    m_sink.put({m_ring.get(), m_fill});
}

/// "1/3 (Error Code: 10)"
void ErrorRing::writeOccurrence(TraceText& text) const noexcept {
    text << m_sectionOccurrence << "/";
    if (m_maximumOccurrences == UNLIMITED) {
        text << "UNLIMITED";
    } else {
        text << m_maximumOccurrences;
    }
    text << " (Error Code: " << m_sectionCode << ")";
}

void ErrorRing::empty() noexcept {
    m_fill = 0;
    m_wrapped = false;
    m_skippedLines = 0;
}

}  // namespace Corvane
