#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "zemt/iosfwd.hpp"

namespace Crypto::Primitive {

/// Base64 (RFC 4648): the standard alphabet with padding, and the URL-safe one without. Never with line breaks.
///
/// Null or empty input and a bad length or padding raise `zemtc::invalid_argument`; a character outside the alphabet
/// raises `zemtc::runtime_error`, possibly after part of the output has been written. The decoders are more lenient
/// than the RFC: "=" counts as six zero bits wherever it stands, and dropped bits need not be zero.
class Base64 {
public:
    /// Replaces `out`, in which the data must not lie.
    static void encodeInternal(const void* data, std::size_t length, zemtc::string& out, bool urlSafe);
    /// Writes the standard form.
    static void encode(const void* data, std::size_t length, zemtc::ostream& out);

    /// Replaces the content of `out`, in which the text must not lie, by what a padded standard text stands for; a
    /// growable buffer gets exactly that capacity. A bad character leaves `out` empty.
    static void decode(const void* text, std::size_t length, Buffer& out);
    /// Writes what a padded standard text stands for. A "=" in the third place of the last group ends the text.
    static void decode(const void* text, std::size_t length, zemtc::ostream& out);
    /// As `decode` into a buffer, for URL-safe text whose padding may be missing or written "%3D". With
    /// `nullTerminate` a zero byte follows the used bytes.
    static void decodeUrl(const void* text, std::size_t length, Buffer& out, bool nullTerminate);

    /// Checks that there is a text, of whole groups of four characters.
    static void validateInput(const void* text, std::size_t length);
    /// The number of bytes that a padded text stands for, by its length and its last characters.
    static std::size_t calculateDecodedSize(const void* text, std::size_t length);
    /// Decodes a padded text into exactly `outSize` bytes. A size that doesn't leave one to three bytes for the last
    /// group raises `zemtc::logic_error` before anything is written.
    static void decodeInternal(const void* text, std::size_t length, std::uint8_t* out, std::size_t outSize,
                               bool urlSafe);
};

}  // namespace Crypto::Primitive
