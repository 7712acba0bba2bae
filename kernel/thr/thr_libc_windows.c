// The reentrant forms of the C library's calls. The plain ones need no replacement: here their results belong to the
// calling thread anyway.
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "kernel/thr/thr.h"

enum { TIME_TEXT_SIZE = 26 };

char* ThrStrError(int error, char* buffer, size_t size) {
    const char* const text = strerror(error);
    if (strcmp(text, "Unknown error") == 0) {
        snprintf(buffer, size, "(%d) - illegal errno", error);
    } else if (strlen(text) >= size) {
        snprintf(buffer, size, "(%d) - error text too long", error);
    } else {
        memcpy(buffer, text, strlen(text) + 1);
    }
    return buffer;
}

char* ThrAsctime(const struct tm* time, char buffer[26]) {
    if (asctime_s(buffer, TIME_TEXT_SIZE, time) != 0) {
        return NULL;
    }
    char* const day = buffer + strlen("Thu Jan ");
    *day = *day == '0' ? ' ' : *day;  // as standard C writes it
    return buffer;
}

char* ThrCtime(const time_t* time, char buffer[26]) {
    struct tm fields;
    return ThrLocaltime(time, &fields) != NULL ? ThrAsctime(&fields, buffer) : NULL;
}

struct tm* ThrLocaltime(const time_t* time, struct tm* buffer) {
    return localtime_s(buffer, time) == 0 ? buffer : NULL;
}

struct tm* ThrGmtime(const time_t* time, struct tm* buffer) {
    return gmtime_s(buffer, time) == 0 ? buffer : NULL;
}

/// The generator of `rand`.
int ThrRand(unsigned* seed) {
    *seed = *seed * 214013 + 2531011;
    return (int)(*seed >> 16) & RAND_MAX;
}
