// The byte length of a text that an application has bound.
#pragma once

namespace Corvane::Conversion {

/// Works out `dataLength`, or returns false for a negative `indicator` other than -3.
///
/// An indicator of 0 or more is the length. With -3, or with `zeroTerminated` and no indicator, the data ends at its
/// first zero unit or else with the buffer; a `bufferLength` below 1 is unknown and bounds the search at 2 GiB.
/// Otherwise the data fills the buffer. `chopBlanks` then takes trailing blanks and a partial unit off.
bool ucs2_datalength(const unsigned char* data, const long long* indicator, long long bufferLength,
                     long long& dataLength, bool zeroTerminated, bool chopBlanks, bool littleEndian) noexcept;
bool ucs4_datalength(const unsigned char* data, const long long* indicator, long long bufferLength,
                     long long& dataLength, bool zeroTerminated, bool chopBlanks, bool littleEndian) noexcept;

/// The same for the encodings with units of one byte. Their search has no bound when the buffer's length is unknown.
bool ascii_datalength(const unsigned char* data, const long long* indicator, long long bufferLength,
                      long long& dataLength, bool zeroTerminated, bool chopBlanks) noexcept;

/// The length in bytes up to the last whole unit that isn't the character `pad`; 0 for null data.
long long ascii_padlength(const unsigned char* data, long long length, unsigned char pad) noexcept;
long long ucs2_padlength(const unsigned char* data, long long length, unsigned char pad, bool littleEndian) noexcept;
long long ucs4_padlength(const unsigned char* data, long long length, unsigned char pad, bool littleEndian) noexcept;

}  // namespace Corvane::Conversion
