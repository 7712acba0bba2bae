#pragma once

#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/itab/ItabChunk.hpp"
#include "protocol/ItabParts.hpp"

namespace Corvane {

class Statement;
class StatementRequest;

/// What a table is used for.
enum class ItabMethod : std::uint8_t { Write, Read, Parameter };

/// A checked copy of the application's description of a table, good for one call, and the parts that are made of it.
/// An operation that fails has left its error on the statement.
class ItabRecord {
public:
    /// `itab` may be null. The fields are the server's to judge.
    static std::optional<ItabRecord> sanitizeItab(Statement& statement, const CORVANE_TAVEC_ITAB* itab,
                                                  ItabMethod method);

    /// Records the error for a table that meets an encrypted column: its rows pass no translator. Returns false.
    static bool refuseEncryption(Statement& statement);
    /// Records that something is not supported together with a table. Returns false.
    static bool refuse(Statement& statement, const char* feature);

    /// The only one there is.
    static constexpr Communication::Protocol::VersionId VERSION{0, 0};

    const Corvane_ItabDescriptor& descriptor() const noexcept { return m_descriptor; }
    const Corvane_ShmDescriptor& memory() const noexcept { return m_memory; }
    /// Where the chunk lies.
    unsigned char* area() const noexcept { return static_cast<unsigned char*>(m_memory.shmPtr) + m_memory.shmOffset; }

    /// Returns whether `chunk` has a whole header, and fits a packet with `otherBytes`.
    bool checkPackable(const ItabChunk& chunk, std::uint64_t otherBytes) const;

    bool createJxrRequestMetadataPart(StatementRequest& request, bool isLocalOperation) const;
    /// Packs `chunk`, which is packable, straight into the request.
    bool addChunkPart(StatementRequest& request, const ItabChunk& chunk) const;

    /// The bytes of a request that the description of a table takes.
    static std::uint64_t sizeOfMetadataPart(const Corvane_ItabDescriptor& descriptor) noexcept;
    /// The most that a table takes as a parameter, with its description; 0 for one that will be refused.
    static std::uint64_t sizeAsParameter(const CORVANE_TAVEC_ITAB* itab) noexcept;

private:
    ItabRecord(Statement& statement, const Corvane_ItabDescriptor& descriptor,
               const Corvane_ShmDescriptor& memory) noexcept
        : m_statement(&statement), m_descriptor(descriptor), m_memory(memory) {}

    void traceDescriptors() const;

    Statement* m_statement;
    Corvane_ItabDescriptor m_descriptor;
    Corvane_ShmDescriptor m_memory;
};

}  // namespace Corvane
