// The format of every logon message: a collection of byte strings, each of which may be a collection again.
//
//     collection   count (2 bytes), then that many parameters
//     count        written as NN 00; read also as 00 NN
//     parameter    length header, then the value
//
//     header          length                     written for
//     00..F5          the byte                   0 to 245
//     F6 LL HH        16 bits, low byte first    never
//     F7 LL .. .. HH  32 bits, low byte first    never
//     F8..FE          the byte                   never
//     FF HH LL        16 bits, high byte first   246 to 65,535
//
// The writer encodes a tree of parameters in one pass; the reader splits one level. Neither copies a value: parameters
// are views, whose bytes must stay alive and in place as long as they are used.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/vector.hpp"

namespace Authentication {

class CodecParameterReference;

/// One level of a message that has been read.
using CodecParameters = zemtc::vector<CodecParameterReference>;

/// Anything that a collection holds.
class CodecParameter {
public:
    static constexpr std::size_t COUNT_SIZE = 2;
    static constexpr std::size_t MAX_PARAMETER_COUNT = 255;
    static constexpr std::size_t MAX_VALUE_SIZE = 65535;  ///< Of the writer.
    static constexpr std::size_t MAX_CODEC_SIZE = 0x100000;

    virtual ~CodecParameter() = default;

    /// The number of bytes that `writeTo` appends. Raises a `zemtc::exception` when a limit is broken.
    virtual std::size_t calculateSizeForWriting() const = 0;
    /// Appends header and value.
    virtual void writeTo(Crypto::Buffer& out) const = 0;

    static std::size_t getParameterHeaderSize(std::size_t length) noexcept;
    /// Appends the header. Raises `zemtc::out_of_range` for a length above `MAX_VALUE_SIZE`.
    static void writeParameterHeader(std::size_t length, Crypto::Buffer& out);

    /// Splits a message into views of its parameters. False, with a trace line that says why, unless count, parameters
    /// and length agree exactly; `parameters` then means nothing.
    [[nodiscard]] static bool readParameters(const void* data, std::size_t length, CodecParameters& parameters);

protected:
    CodecParameter() = default;
    CodecParameter(const CodecParameter&) = default;
    CodecParameter& operator=(const CodecParameter&) = default;
};

/// A parameter whose value lives elsewhere.
class CodecParameterReference : public CodecParameter, public Crypto::ReferenceBuffer {
public:
    CodecParameterReference() noexcept = default;
    CodecParameterReference(const void* data, std::size_t length) noexcept : ReferenceBuffer(data, length) {}

    using ReferenceBuffer::operator=;

    std::size_t calculateSizeForWriting() const override;
    void writeTo(Crypto::Buffer& out) const override;
};

/// A message in the making, or a collection nested in one. Each `add` appends to it.
class CodecParameterCollection : public CodecParameter, zemtc::non_copyable {
public:
    using Items = zemtc::vector<zemtc::shared_ptr<CodecParameter>>;

    explicit CodecParameterCollection(zemtc::allocator& allocator) noexcept : m_items(allocator) {}

    void addParameter(const void* data, std::size_t length);
    void addParameter(const zemtc::string& text) { addParameter(Crypto::ReferenceBuffer(text)); }
    void addParameter(const zemtc::string&& temporary) = delete;
    /// Without the terminator; null gives an empty parameter.
    void addParameter(const char* text) { addParameter(Crypto::ReferenceBuffer(text)); }
    void addParameter(const Crypto::Buffer& value) { addParameter(value.get(), value.size_used()); }
    void addEmptyParameter() { addParameter(nullptr, 0); }
    void addParameters(const CodecParameters& parameters);
    /// An empty nested collection, for the caller to fill.
    zemtc::shared_ptr<CodecParameterCollection> addParameterCollection();
    /// A parameter of any other kind.
    void addItem(zemtc::shared_ptr<CodecParameter> item) { m_items.push_back(std::move(item)); }

    std::size_t size() const noexcept { return m_items.size(); }

    std::size_t calculateSizeForWriting() const override;
    void writeTo(Crypto::Buffer& out) const override;

    /// Replaces the content of `out`, in which no value may lie. A collection that breaks a limit raises a
    /// `zemtc::exception` and leaves `out` as it was.
    void assignTo(Crypto::Buffer& out) const;
    /// The same, but traces that exception after `failureText` and returns false. Lack of memory still raises.
    [[nodiscard]] bool tryAssignTo(Crypto::Buffer& out, const char* failureText) const;

private:
    bool m_nested = false;  ///< Written with a length header of its own.
    Items m_items;
};

/// The size of the count and all items. Raises a `zemtc::exception` when a limit is broken.
std::size_t calculateSizeForWritingParameterCollection(const CodecParameterCollection::Items& items);

/// Reads the two bytes of a count; false when neither is 0.
[[nodiscard]] bool decodeParameterCount(const std::uint8_t* data, std::uint8_t& count);

/// Reads the length header at `position`; false when it doesn't end before `end`. Sets `headerSize` even then.
[[nodiscard]] bool decodeParameterLength(const std::uint8_t* position, const std::uint8_t* end, std::uint64_t& length,
                                         std::uint64_t& headerSize) noexcept;

/// The first 16 bytes of the value: as "0x" and digits when the stream's base is hexadecimal, else as characters.
zemtc::ostream& operator<<(zemtc::ostream& stream, const CodecParameterReference& parameter);

}  // namespace Authentication
