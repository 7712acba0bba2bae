// Any bytes as a reply: they are refused, or every reader of every part kind stays inside them.

#include <cstdlib>
#include <vector>

#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/ErrorPart.hpp"
#include "protocol/MetadataParts.hpp"
#include "protocol/Packet.hpp"
#include "protocol/RoutingParts.hpp"
#include "protocol/SessionParts.hpp"
#include "protocol/StatementParts.hpp"
#include "protocol/VarDataPart.hpp"
#include "zemt/allocator.hpp"
#include "zemt/sstream.hpp"
#include "zemt/string.hpp"

namespace {

using namespace Communication::Protocol;

/// Ends the process unless the bytes that a reader handed out lie in the used data of its part.
void expectInside(const Part& part, const void* bytes, std::uint64_t length) {
    if (bytes != nullptr && !part.holds(static_cast<const unsigned char*>(bytes) - part.getReadData(), length)) {
        std::abort();
    }
}

void expectInside(const Part& part, std::string_view text) {
    expectInside(part, text.data(), text.size());
}

void readFields(const Part& part) {
    std::uint32_t cursor = 0;
    std::uint32_t length = 0;
    const unsigned char* field = nullptr;
    while ((field = part.getNextVariableLengthString(cursor, length)) != nullptr || length == NULL_LENGTH) {
        expectInside(part, field, length);
    }

    VarDataPart rows(part);
    while (rows.nextRow() == PI_OK) {
        if (char* first = nullptr; rows.nextField(first, length) == PI_OK && length != NULL_LENGTH) {
            expectInside(part, first, length);
        }
    }
}

template <class List>
void readOptions(List& list) {
    for (bool more = list.firstOption(); more; more = list.nextOption() == PI_OK) {
        std::uint32_t length = 0;
        const char* const text = list.getOptionStringValue(length);
        expectInside(list, text, length);
        const volatile std::int64_t number = list.getOptionBigIntValue();
        static_cast<void>(number);
    }
}

void readOptionLists(const Part& part) {
    zemtc::allocator& memory = zemtc::allocator::global_allocator();
    ConnectOptionsPart options(part);
    readOptions(options);
    options.getDataFormat();
    DataTypeCodeSet types;
    options.getRowSlotImageResultSupport(types);
    zemtc::ostringstream trace(memory);
    trace << part.getPartKind() << part.getAttributes() << options;

    zemtc::string cookie(memory);
    SessionCookiePart(part).getCookie(cookie);

    TopologyInformationPart lines(part);
    while (lines.nextLine() == PI_OK) {
        readOptions(lines);
    }
}

void readEntries(const Part& part) {
    for (const ErrorPart errors(part); const ErrorPart::Entry& error : errors) {
        expectInside(part, error.sqlState);
        expectInside(part, error.text);
    }

    StatementIDPart ids(part);
    for (Identifier id; ids.getStatementID(id) == PI_OK && ids.next() == PI_OK;) {
    }
}

void readMetadata(const Part& part, bool hasExtensions) {
    ResultSetMetaDataPart columns(part, hasExtensions);
    ResultSetMetaData column;
    for (std::int32_t i = 0; columns.getMetaData(i, column) == PI_OK; ++i) {
        expectInside(part, column.getTableName());
        expectInside(part, column.getDisplayName());
    }
    ParameterMetadataPart parameters(part, hasExtensions);
    ParameterMetaData parameter;
    for (std::int32_t i = 0; parameters.getMetaData(i, parameter) == PI_OK; ++i) {
        expectInside(part, parameter.getName());
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::vector<unsigned char> bytes(data, data + size);
    auto* const raw = reinterpret_cast<RawPacket*>(bytes.data());
    const bool isSoundRequest = RequestPacket(raw).validate(size, false);
    ReplyPacket reply(raw);
    if (!reply.validate(size)) {
        if (isSoundRequest) {
            std::abort();  // the rules for a request are the stricter ones
        }
        return 0;
    }
    ReplySegment numbered;
    reply.UpdateSegmentPointer(numbered, 2);
    reply.GetNextSegment(numbered).FindPart(PartKindEnum::ERROR);
    for (ReplySegment segment = reply.GetFirstSegment(); segment.isValid(); segment = reply.GetNextSegment(segment)) {
        segment.getRemainingBytes();
        segment.FindPart(PartKindEnum::ERROR);
        const PartKind kind = PartKindEnum::RESULTSET;
        Part last;
        segment.FindParts(1, &kind, &last);
        for (Part part = segment.getFirstPart(); part.isValid(); part = segment.GetNextPart(part)) {
            if (part.getBufferLength() > bytes.data() + size - part.getReadData()) {
                std::abort();
            }
            readFields(part);
            readOptionLists(part);
            readEntries(part);
            readMetadata(part, false);
            readMetadata(part, true);
        }
    }
    return 0;
}
