// Conversions between 7-bit ASCII ("A7") and the platform's characters ("Uc"), which are bytes. An "s" in a name stands
// for a NUL-terminated text, an "n" for a count of bytes. A byte with bit 7 set is not ASCII.
#pragma once

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

/// The character, or "#" for one that is not ASCII; that is counted, for the whole process.
char B8ToA7(char character);
char UcToA7(char character);

/// Read and clear that count.
int UcsToA7s_ErrCnt(void);
void UcsToA7s_ErrReset(void);

void A7sToUcs(char* target, const char* text);
void A7nToUcn(char* target, const char* source, size_t count);

/// Copy up to the first byte that is not ASCII and return 1 there, else 0. A text is terminated in both cases.
int UcsToA7sCheck(char* target, const char* text);
int UcnToA7nCheck(char* target, const char* source, size_t count);

/// Copy with `substitute` for what is not ASCII, or with "#" when the substitute itself is not.
void UcsToA7sSubst(char* target, const char* text, char substitute);
void UcnToA7nSubst(char* target, const char* source, size_t count, char substitute);

/// Copies with "#" for what is not ASCII.
void UcnToA7n(char* target, const char* source, size_t count);

#ifdef __cplusplus
}
#endif
