// The backups that an interrupted conversion leaves behind.
#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"

typedef struct Remnants {
    bool keyBackup;
    bool dataBackup;
} Remnants;

static const char* adviceFor(const Remnants* found) {
    if (found->dataBackup && found->keyBackup) {
        return "Previous ChangeKey operation was incomplete and left behind a pair of Plimsec_ZQB.DA_ and "
               "Plimsec_ZQB.KE_ backup file. Secure a copy of the store directory before replacing Plimsec_ZQB.DAT and "
               "Plimsec_ZQB.KEY with the Plimsec_ZQB.DA_ and Plimsec_ZQB.KE_ file respectively";
    }
    if (found->dataBackup) {
        return "Previous Delete operation was incomplete and left behind a Plimsec_ZQB.DA_ file. Secure a copy of the "
               "store directory before replacing Plimsec_ZQB.DAT with Plimsec_ZQB.DA_";
    }
    return "Previous ChangeKey operation was intreuppted near the end after all keys are converted but before the "
           "Plimsec_ZQB.KE_ backup file is removed. Secure a copy of your store directory before removing the "
           "Plimsec_ZQB.KE_ file";
}

static int findRemnants(qsecplimsecConfiguration* configuration, void* result) {
    Remnants* const found = result;
    found->dataBackup = qsecplimsec_statusError(configuration->dataBackup) == 0;
    found->keyBackup = qsecplimsec_statusError(configuration->keyBackup) == 0;
    if (!found->dataBackup && !found->keyBackup) {
        return QSEC_PLIMSEC_RC_OK;
    }
    configuration->hasFatalError = 1;
    return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "%s", adviceFor(found));
}

static int measure(FILE* dataFile, long* size, bool debug) {
    int sought = fseek(dataFile, 0, SEEK_END);
    QSECPLIMSEC_DEBUG(debug, 201, "fseekRet=%d seeking eof for sizing", sought);
    if (sought != 0) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "Internal error: fseek end of data file failed");
    }
    *size = ftell(dataFile);
    QSECPLIMSEC_DEBUG(debug, 202, "ftellRet=%ld telling eof position", *size);
    if (*size < 0) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "Internal error: ftell at end of data file failed");
    }
    sought = fseek(dataFile, 0, SEEK_SET);
    QSECPLIMSEC_DEBUG(debug, 203, "fseekRet=%d seeking the start", sought);
    if (sought != 0) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "Internal error: fseek to start of data file failed");
    }
    return QSEC_PLIMSEC_RC_OK;
}

int qsecplimsec_sizeDataFileAndCheckBackup(FILE* dataFile, long* expectedSize, bool* keyBackupExists,
                                           bool* dataBackupExists, bool debug) {
    Remnants found = {false, false};
    int rc = dataFile != NULL && expectedSize != NULL ? measure(dataFile, expectedSize, debug) : QSEC_PLIMSEC_RC_OK;
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = qsecplimsec_runConfigured(findRemnants, &found);
    }
    if (keyBackupExists != NULL) {
        *keyBackupExists = found.keyBackup;
    }
    if (dataBackupExists != NULL) {
        *dataBackupExists = found.dataBackup;
    }
    return rc;
}

int qsecplimsec_refuseRemnants(void) {
    return qsecplimsec_sizeDataFileAndCheckBackup(NULL, NULL, NULL, NULL, false);
}

int qsecplimsec_isBackupExists(bool* keyBackupExists, bool* dataBackupExists, char* buffer, size_t size) {
    const int rc = qsecplimsec_sizeDataFileAndCheckBackup(NULL, NULL, keyBackupExists, dataBackupExists, false);
    qsecplimsec_reportTo(buffer, size, rc != QSEC_PLIMSEC_RC_OK);
    return rc;
}

int qsecplimsec_removeBackups(qsecplimsecConfiguration* configuration, void* unused) {
    (void)unused;
    qsecplimsec_discardDraft(configuration->dataFile);
    qsecplimsec_discardDraft(configuration->dataBackup);
    qsecplimsec_discardDraft(configuration->keyBackup);
    qsecplimsec_discardDraft(configuration->keyFile);
    // In this order: a key backup alone means "finished", whereas a data backup alone would bring back old records
    // without their key.
    const int rc = qsecplimsec_removeFile(configuration->dataBackup);
    return rc == QSEC_PLIMSEC_RC_OK ? qsecplimsec_removeFile(configuration->keyBackup) : rc;
}

static int removeBackupsLocked(qsecplimsecConfiguration* configuration, void* unused) {
    return qsecplimsec_runLocked(configuration, qsecplimsec_removeBackups, unused);
}

int qsecplimsec_removeRemnant(void) {
    return qsecplimsec_runConfigured(removeBackupsLocked, NULL);
}
