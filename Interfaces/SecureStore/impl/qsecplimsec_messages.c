// The names of the return codes, the error text, and debug lines.
#include <stdarg.h>
#include <stdlib.h>
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"
#include "kernel/flat/environment.h"

const char* qsecplimsec_rc_name(int32_t rc) {
    switch (rc) {
    case QSEC_PLIMSEC_RC_OK: return "QSEC_PLIMSEC_RC_OK";
    case QSEC_PLIMSEC_RC_RECORD_NOT_FOUND: return "QSEC_PLIMSEC_RC_RECORD_NOT_FOUND";
    case QSEC_PLIMSEC_RC_VALUE_TOO_LONG: return "QSEC_PLIMSEC_RC_VALUE_TOO_LONG";
    case QSEC_PLIMSEC_RC_CONCURRENT_UPDATE: return "QSEC_PLIMSEC_RC_CONCURRENT_UPDATE";
    case QSEC_PLIMSEC_RC_RECORD_KEY_FORMAT: return "QSEC_PLIMSEC_RC_RECORD_KEY_FORMAT";
    case QSEC_PLIMSEC_RC_ENVIRONMENT: return "QSEC_PLIMSEC_RC_ENVIRONMENT";
    case QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION: return "QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION";
    case QSEC_PLIMSEC_RC_UTF8_CONVERSION: return "QSEC_PLIMSEC_RC_UTF8_CONVERSION";
    case QSEC_PLIMSEC_RC_INCORRECT_KEY: return "QSEC_PLIMSEC_RC_INCORRECT_KEY";
    case QSEC_PLIMSEC_RC_FILE_CORRUPTION: return "QSEC_PLIMSEC_RC_FILE_CORRUPTION";
    case QSEC_PLIMSEC_RC_QSECPLIMX_USAGE: return "QSEC_PLIMSEC_RC_QSECPLIMX_USAGE";
    case QSEC_PLIMSEC_RC_SEE_TRACE_FILE: return "QSEC_PLIMSEC_RC_SEE_TRACE_FILE";
    case QSEC_PLIMSEC_RC_LOW_MEMORY: return "QSEC_PLIMSEC_RC_LOW_MEMORY";
    default: return "QSEC_PLIMSEC_RC_UNKNOWN!";
    }
}

// The text lies at the end of its buffer and grows towards the start, so that a new message moves no old one: a scan
// with debug lines adds dozens for each record.
static char* textBuffer;
static size_t textCapacity;  // without the terminator
static size_t textLength;

const char* qsecplimsec_errorText(void) {
    return textBuffer != NULL ? textBuffer + textCapacity - textLength : "";
}

void qsecplimsec_rewindErrorText(size_t length) {
    textLength = length < textLength ? length : textLength;
    if (textLength == 0) {
        free(textBuffer);
        textBuffer = NULL;
        textCapacity = 0;
    }
}

void qsecplimsec_reportTo(char* buffer, size_t size, bool failed) {
    if (buffer != NULL) {
        snprintf(buffer, size, "%s", failed ? qsecplimsec_errorText() : "");
    }
}

static bool makeRoom(size_t added) {
    if (textCapacity - textLength >= added) {
        return true;
    }
    const size_t capacity = 1024 + 2 * (textLength + added);
    char* const buffer = malloc(capacity + 1);
    if (buffer == NULL) {
        return false;
    }
    memcpy(buffer + capacity - textLength, qsecplimsec_errorText(), textLength + 1);
    free(textBuffer);
    textBuffer = buffer;
    textCapacity = capacity;
    return true;
}

static void prepend(const char* characters, size_t length) {
    textLength += length;
    memcpy(textBuffer + textCapacity - textLength, characters, length);
}

/// When memory runs out the message is lost, and the return code has to speak for itself.
static void addMessage(const char* format, va_list arguments) {
    static const char JOINT[] = " <-- ";
    va_list again;
    va_copy(again, arguments);
    const int length = vsnprintf(NULL, 0, format, again);
    va_end(again);

    char* const message = length > 0 ? malloc((size_t)length + 1) : NULL;
    if (message == NULL) {
        return;
    }
    vsnprintf(message, (size_t)length + 1, format, arguments);
    if (strncmp(qsecplimsec_errorText(), message, length) != 0 && makeRoom(length + strlen(JOINT))) {
        prepend(JOINT, textLength > 0 ? strlen(JOINT) : 0);
        prepend(message, length);
    }
    free(message);
}

void qsecplimsec_trace(int level, const char* format, ...) {
    (void)level;
    va_list arguments;
    va_start(arguments, format);
    addMessage(format, arguments);
    va_end(arguments);
}

int qsecplimsec_fail(int rc, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    addMessage(format, arguments);
    va_end(arguments);
    return rc;
}

void qsecplimsec_debugLine(int point, const char* format, ...) {
    static enum { NOT_READ, INTO_ERROR_TEXT, PRINTED } style;
    if (style == NOT_READ) {
        const char* const choice = environmentValue("ZQBUS_DEBUG_OUTPUT_STYLE");
        style = choice != NULL && strcmp(choice, "printf") == 0 ? PRINTED : INTO_ERROR_TEXT;
    }

    char line[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    if (style == PRINTED) {
        printf("\n%d %s", point, line);
    } else {
        qsecplimsec_trace(1, "\n%d: %s", point, line);
    }
}
