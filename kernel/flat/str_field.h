// Fixed fields: texts that are padded with blanks instead of being terminated.
//
// A field is a pointer and a length; its value is its content without trailing blanks. A length of 0 or less is an
// empty field. A "text" is NUL-terminated. Characters compare as unsigned bytes.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

/// The length of the value; 0 for a null field.
int strflen(const char* field, int length);

/// Order two values. When one is the beginning of the other, the answer is the first extra character of the left one,
/// or that of the right one negated. A null left side is empty; against a null right side the answer is the first
/// character of the left field.
int strfcmp(const char* field, const char* text, int length);
int strffcmp(const char* field1, int length1, const char* field2, int length2);

/// 1 when the values are equal. Null equals only null.
int strfeql(const char* field, const char* text, int length);
int strffeql(const char* field1, int length1, const char* field2, int length2);

/// Fill a field, cutting the source or padding it. A null source gives blanks.
void strfcpy(char* field, const char* text, int length);
void strffcpy(char* field, int length, const char* source, int sourceLength);

/// 1 when the field is all blanks.
int strfempty(const char* field, int length);

/// The first occurrence of `character`, or null.
const char* strfchr(const char* field, char character, int length);

/// 1 when every byte equals `character`.
int strfall(const char* field, char character, int length);
int strfallR(const char* field, char character, int length);

/// The value as a text; `text` has room for `length` + 1 bytes.
void strzcpy(char* text, const char* field, int length);

/// The field up to its first NUL or blank as a text; `text` has room for `length` + 1 bytes. Return the text's length.
int strz2cpy(char* text, const char* field, int length);
int strz2cpyR(char* text, const char* field, int length);

/// As much of the value as fits into `size` bytes with its terminator. `complete` (optional) tells whether that is all.
void strz3cpy(char* text, int size, const char* field, int length, int* complete);

/// Turn underscores into blanks: all of them, or the trailing ones.
void strca_(char* text);
void strct_(char* text);

#ifdef __cplusplus
}
#endif
