#include "protocol/PacketTrace.hpp"

#include <charconv>
#include <string_view>

#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Communication::Protocol {
namespace {

using zemtc::endl;

/// The words in which the blocks of a request and of a reply differ.
struct BlockWords {
    const char* opening;
    const char* gapBeforeTime;
    const char* reattach;
    const char* closing;
};

constexpr BlockWords REQUEST_WORDS{"<REQUEST>", "    ", "  SUPPORTS REATTACH", "</REQUEST>"};
constexpr BlockWords REPLY_WORDS{"<REPLY>", "      ", "  SERVER ASKING FOR REATTACH", "</REPLY>"};

RequestSegment segmentAfter(const RequestPacket& packet, const RequestSegment& segment) {
    return segment.isValid() ? packet.GetNextSegment(segment) : packet.getFirstSegment();
}

ReplySegment segmentAfter(const ReplyPacket& packet, const ReplySegment& segment) {
    return segment.isValid() ? packet.GetNextSegment(segment) : packet.GetFirstSegment();
}

bool showsAutocommit(MessageTypeEnum type) {
    return type == MessageTypeEnum::EXECUTEDIRECT || type == MessageTypeEnum::PREPARE ||
           type == MessageTypeEnum::EXECUTE || type == MessageTypeEnum::EXECUTE_ITAB;
}

class Dump {
public:
    Dump(zemtc::ostream& stream, std::int64_t sizeLimit, bool otherByteOrder, bool mask)
        : m_out(stream), m_sizeLimit(sizeLimit), m_other(otherByteOrder), m_mask(mask) {
        m_out.setf(zemtc::ios_base::dec, zemtc::ios_base::basefield);
    }

    template <class SegmentType, class PacketType>
    void packet(const PacketType& packet, const BlockWords& words) {
        if (!packet.isValid()) {
            m_out << words.opening << endl << "  ***INVALID***" << endl << words.closing << endl;
            return;
        }
        m_out << words.opening << words.gapBeforeTime << InterfacesCommon::currenttime << endl;
        if (!isShort()) {
            packetHeader(packet, words);
        }
        const int count = packet.getNumberOfSegments();
        SegmentType current;
        for (int number = 1; number <= count; ++number) {
            current = segmentAfter(packet, current);
            if (!current.isValid()) {
                m_out << "    SEGMENT " << number << " OF " << count << " INVALID" << endl;
                return;
            }
            segment(current, number, count);
        }
        m_out << words.closing << endl;
    }

    void part(const Part& part, int number) {
        RawPart* const raw = part.getRawPart();
        const PartKindEnum kind = part.getPartKind();
        const std::uint32_t length = PartLayout::BufferLength::get(raw, m_other);
        const std::int16_t shortCount = PartLayout::ArgumentCount::get(raw, m_other);
        const std::int32_t count = shortCount == -1 ? PartLayout::BigArgumentCount::get(raw, m_other) : shortCount;

        if (isShort()) {
            m_out << "    PART " << number << " " << kind << ", LENGTH: " << length;
            if (shortCount > 1 || shortCount == -1) {
                m_out << ", ARGUMENTS: " << count;
            }
            if (!part.getAttributes().empty()) {
                m_out << ", ATTRIBUTES: " << part.getAttributes();
            }
            m_out << endl;
            if (kind == PartKindEnum::STATEMENTID || kind == PartKindEnum::RESULTSETID ||
                kind == PartKindEnum::FETCHSIZE) {
                data(raw, length);
            }
            return;
        }

        m_out << "      PART " << number << " " << kind << endl;
        m_out << "        LENGTH: " << length << " SIZE: " << PartLayout::BufferSize::get(raw, m_other) << endl;
        m_out << "        ARGUMENTS: " << count << endl;
        m_out << "        ATTRIBUTES: " << part.getAttributes() << endl;
        m_out << "        DATA:" << endl;
        if (holdsCredentials(kind)) {
            m_out << "        [AUTHENTICATION INFORMATION]" << endl;
        } else if (kind == PartKindEnum::ITAB_RESULT_CHUNK) {
            m_out << "        skip tracing of compressed itab result chunk" << endl;
        } else if (kind == PartKindEnum::COMMAND && m_mask) {
            m_out << "        [MASKED]" << endl;
        } else if (m_sizeLimit < 0 || m_sizeLimit >= length) {
            data(raw, length);
        } else {
            data(raw, static_cast<std::size_t>(m_sizeLimit));
            m_out << "      <Remaining part data suppressed due to trace packet size limit of = " << m_sizeLimit << ">"
                  << endl;
        }
    }

private:
    bool isShort() const { return m_sizeLimit == 0; }

    void packetHeader(const Packet& packet, const BlockWords& words) {
        if (packet.hasPacketOption(PacketOptionEnum::REATTACH)) {
            m_out << words.reattach << endl;
        }
        m_out << "  SESSION ID: " << packet.getSessionID() << " PACKET COUNT: " << packet.getPacketCount() << endl;
        m_out << "  VARPART LENGTH: " << packet.getVarpartLength() << " VARPART SIZE: " << packet.getVarpartSize()
              << endl;
        if (const std::uint64_t compressed = packet.getCompressedVarpartLength(); compressed != 0) {
            const float rate =
                static_cast<float>(packet.getLength()) / static_cast<float>(compressed + PACKET_HEADER_SIZE);
            char text[32];
            const char* const end = std::to_chars(text, std::end(text), rate, std::chars_format::fixed, 2).ptr;
            m_out << "  COMPRESSED VARPART LENGTH: " << compressed
                  << " (COMPRESSION RATE: " << std::string_view(text, end - text) << ")" << endl;
        }
        m_out << "  NO OF SEGMENTS: " << packet.getNumberOfSegments() << endl;
    }

    void segment(const RequestSegment& segment, int number, int count) {
        const char* const commit = segment.getCommit() ? "1" : "0";
        if (isShort()) {
            m_out << "  MESSAGE TYPE: " << segment.getMessageType();
            if (showsAutocommit(segment.getMessageType())) {
                m_out << ", AUTOCOMMIT: " << commit;
            }
            if (!segment.getCommandOptions().empty()) {
                m_out << ", OPTIONS: " << segment.getCommandOptions();
            }
            m_out << endl;
        } else {
            m_out << "    SEGMENT " << number << " OF " << count << " MESSAGE TYPE: " << segment.getMessageType()
                  << endl;
            segmentHeader(segment, number);
            m_out << " AUTOCOMMIT: " << commit << endl;
            m_out << "      OPTIONS: " << segment.getCommandOptions() << endl;
        }
        parts(segment);
    }

    void segment(const ReplySegment& segment, int number, int /*count*/) {
        const SegmentKindEnum kind = segment.getSegmentKind();
        if (kind != SegmentKindEnum::RETURN && kind != SegmentKindEnum::ERROR) {
            m_out << "    SEGMENT " << number << "      KIND: " << kind << endl;
            return;
        }
        const int functionCode = SegmentLayout::Function::get(segment.getRawSegment(), m_other).number();
        if (isShort()) {
            if (kind == SegmentKindEnum::ERROR) {
                m_out << "  KIND: " << kind << endl;
            }
            if (functionCode != 0) {
                m_out << "  FUNCTION CODE: " << functionCode << endl;
            }
        } else {
            m_out << "    SEGMENT " << number << endl;
            segmentHeader(segment, number);
            m_out << endl << "      FUNCTION CODE: " << functionCode << endl;
        }
        parts(segment);
    }

    /// Leaves its last line open.
    void segmentHeader(const Segment& segment, int number) {
        const RawSegment* const raw = segment.getRawSegment();
        const int ownNumber = SegmentLayout::Number::get(raw, m_other);
        m_out << "      LENGTH: " << SegmentLayout::Length::get(raw, m_other)
              << " OFFSET: " << SegmentLayout::Offset::get(raw, m_other) << endl;
        m_out << "      NO OF PARTS: " << SegmentLayout::NumberOfParts::get(raw, m_other) << " NUMBER: " << ownNumber
              << (ownNumber != number ? "(!)" : "") << endl;
        m_out << "      KIND: " << segment.getSegmentKind();
    }

    void parts(const Segment& segment) {
        const int count = SegmentLayout::NumberOfParts::get(segment.getRawSegment(), m_other);
        Part current;
        for (int number = 1; number <= count; ++number) {
            current = segment.GetNextPart(current, m_other);
            if (!current.isValid()) {
                m_out << "        PART ***INVALID ***" << endl;
                return;
            }
            part(current, number);
        }
    }

    void data(RawPart* part, std::size_t length) {
        if (length != 0) {
            m_out << InterfacesCommon::tracebuffer(bytesOf(part) + PART_HEADER_SIZE, length);
        }
    }

    zemtc::ostream& m_out;
    std::int64_t m_sizeLimit;
    bool m_other;
    bool m_mask;
};

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceRequestPacket& request) {
    Dump(stream, request.sizeLimit, request.packet.hasOtherByteOrder(), request.mask)
        .packet<RequestSegment>(request.packet, REQUEST_WORDS);
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceReplyPacket& reply) {
    Dump(stream, reply.sizeLimit, reply.packet.hasOtherByteOrder(), /*mask=*/false)
        .packet<ReplySegment>(reply.packet, REPLY_WORDS);
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const TracePart& single) {
    Dump(stream, single.sizeLimit, /*otherByteOrder=*/false, /*mask=*/false).part(single.part, 0);
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const RequestPacket& packet) {
    return stream << TraceRequestPacket{packet};
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const ReplyPacket& packet) {
    return stream << TraceReplyPacket{packet};
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Part& part) {
    return stream << TracePart{part};
}

}  // namespace Communication::Protocol
