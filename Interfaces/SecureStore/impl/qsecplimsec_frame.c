// Memory, the configuration, and the frame around every request.
#include <stdlib.h>
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"
#include "kernel/krn/qsec/qsec.h"
#include "kernel/sec/rng/rng.h"

// Memory

void* qsecplimsec_alloc(int kind, size_t dataSize, size_t textSize) {
    const bool isText = kind == QSECPLIMSEC_ALLOC_TEXT;
    const size_t size = isText ? textSize : dataSize;
    uint8_t* const block = size < SIZE_MAX ? calloc(size + 1, 1) : NULL;
    if (block != NULL) {
        block[size] = isText ? 'X' : QSEC_PLIMSEC_GUARD;
    }
    return block;
}

void* qsecplimsec_allocData(size_t size) {
    return qsecplimsec_alloc(QSECPLIMSEC_ALLOC_DATA, size, 0);
}

char* qsecplimsec_copyText(const char* text) {
    char* copy = NULL;
    if (text != NULL) {
        qsecplimsec_getCHARforUTF8((const uint8_t*)text, strlen(text), &copy);
    }
    return copy;
}

void qsecplimsec_free(void* block) {
    free(block);
}

void qsecplimsec_freeSecret(void* block, size_t size) {
    SecureClearMemory(block, size);
    qsecplimsec_free(block);
}

// Settings

static struct {
    char* systemName;
    char* dataPath;
    char* keyPath;
    bool express;
} settings;

const char* qsecplimsec_setConfig(const char* systemName, const char* dataPath, const char* keyPath, bool express) {
    // The arguments may be the present values, so those go last. A copy that fails leaves the settings incomplete.
    char* const former[] = {settings.systemName, settings.dataPath, settings.keyPath};
    settings.systemName = qsecplimsec_copyText(systemName);
    settings.dataPath = qsecplimsec_copyText(dataPath);
    settings.keyPath = qsecplimsec_copyText(keyPath);
    settings.express = express;
    for (size_t i = 0; i < sizeof former / sizeof *former; ++i) {
        qsecplimsec_free(former[i]);
    }
    return settings.keyPath;
}

const char* Quenda_qsecPlimsecSetConfiguration(const char* systemName, const char* dataPath, const char* keyPath) {
    return qsecplimsec_setConfig(systemName, dataPath, keyPath, false);
}

const char* Quenda_qsecPlimsecSetConfigurationEx(const char* systemName, const char* dataPath, const char* keyPath,
                                                 bool express) {
    return qsecplimsec_setConfig(systemName, dataPath, keyPath, express);
}

void Quenda_qsecPlimsecSetDefaultKey(const uint8_t* key) {
    qsecPSetDefaultKey(key);
}

const char* qsecplimsec_getDataPath(void) {
    return settings.dataPath;
}

void qsecplimsec_prepareRandom(void) {
    if (!settings.express) {
        Rng_PseudoRandomInit(RNG_DEFAULT_STRENGTH, false);
    }
}

int qsecplimsec_fillRandom(void* buffer, size_t length) {
    const int rc = settings.express ? RNG_OK : Rng_PseudoRandomConvenience(buffer, length);
    if (rc != RNG_OK) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_SEE_TRACE_FILE, "Random number generator return code %d", rc);
    }
    return QSEC_PLIMSEC_RC_OK;
}

void qsecplimsec_reportSimulatedDefect(const char** name, const char** file, int* line, int* count) {
    *name = *file = NULL;
    *line = *count = 0;
}

// The configuration

/// That of the running request.
static qsecplimsecConfiguration* current;

static bool isGiven(const char* setting) {
    return setting != NULL && *setting != '\0';
}

static char* makePath(const char* directory, const char* extension) {
    static const char FORMAT[] = "%s/Plimsec_%s.%s";
    const size_t size = (size_t)snprintf(NULL, 0, FORMAT, directory, settings.systemName, extension) + 1;
    char* const path = qsecplimsec_alloc(QSECPLIMSEC_ALLOC_TEXT, 0, size);
    if (path != NULL) {
        snprintf(path, size, FORMAT, directory, settings.systemName, extension);
    }
    return path;
}

int qsecplimsec_getConfiguration(qsecplimsecConfiguration** configuration) {
    *configuration = current;
    if (current != NULL) {
        return QSEC_PLIMSEC_RC_OK;
    }
    if (!isGiven(settings.systemName) || !isGiven(settings.dataPath) || !isGiven(settings.keyPath)) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_ENVIRONMENT,
                                "Not all configuration data (systemname, datapath, keypath) could be determined from "
                                "profile or environment");
    }
    qsecplimsecConfiguration* const made = qsecplimsec_allocData(sizeof *made);
    if (made == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    made->dataFile = makePath(settings.dataPath, "DAT");
    made->dataBackup = makePath(settings.dataPath, "DA_");
    made->lockFile = makePath(settings.dataPath, "LOC");
    made->keyFile = makePath(settings.keyPath, "KEY");
    made->keyBackup = makePath(settings.keyPath, "KE_");
    if (!made->dataFile || !made->dataBackup || !made->lockFile || !made->keyFile || !made->keyBackup) {
        qsecplimsec_releaseConfiguration(made, true);
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    *configuration = made;
    return QSEC_PLIMSEC_RC_OK;
}

void qsecplimsec_releaseConfiguration(qsecplimsecConfiguration* configuration, bool final) {
    if (configuration == NULL || (configuration == current && !final)) {
        return;
    }
    if (configuration == current) {
        current = NULL;
    }
    qsecplimsec_free(configuration->dataFile);
    qsecplimsec_free(configuration->dataBackup);
    qsecplimsec_free(configuration->lockFile);
    qsecplimsec_free(configuration->keyFile);
    qsecplimsec_free(configuration->keyBackup);
    qsecplimsec_free(configuration);
}

int qsecplimsec_runConfigured(qsecplimsecOperation operation, void* argument) {
    qsecplimsecConfiguration* configuration;
    int rc = qsecplimsec_getConfiguration(&configuration);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = operation(configuration, argument);
        qsecplimsec_releaseConfiguration(configuration, false);
    }
    return rc;
}

// Requests

static char lowMemoryText[] =
    "A low-memory situation has occurred, therefore no call-specific error text is available; information about the "
    "incident are recorded in the developer trace";
static qsecPlimsecProcessingInfo lowMemoryInfo = {QSEC_PLIMSEC_RC_LOW_MEMORY, lowMemoryText, 0, QSEC_PLIMSEC_GUARD};

void qsecplimsec_ProcessingInfoFree(qsecPlimsecProcessingInfo* info) {
    if (info != NULL && info != &lowMemoryInfo) {
        qsecplimsec_free(info->pErrorText);
        qsecplimsec_free(info);
    }
}

static qsecPlimsecProcessingInfo* makeProcessingInfo(int rc) {
    qsecPlimsecProcessingInfo* const info = qsecplimsec_allocData(sizeof *info);
    if (info == NULL) {
        return &lowMemoryInfo;
    }
    *info = (qsecPlimsecProcessingInfo){rc, NULL, current != NULL && current->hasFatalError, QSEC_PLIMSEC_GUARD};
    if (*qsecplimsec_errorText() != '\0') {
        info->pErrorText = qsecplimsec_copyText(qsecplimsec_errorText());
        if (info->pErrorText == NULL) {
            qsecplimsec_free(info);
            return &lowMemoryInfo;
        }
    }
    return info;
}

void qsecplimsec_runRequest(qsecplimsecOperation operation, void* request, qsecPlimsecProcessingInfo** info) {
    int rc = qsecplimsec_getConfiguration(&current);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = operation(current, request);
    }
    qsecplimsec_ProcessingInfoFree(*info);
    *info = makeProcessingInfo(rc);
    qsecplimsec_rewindErrorText(0);
    qsecplimsec_releaseConfiguration(current, true);
}
