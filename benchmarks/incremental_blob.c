// Reads the first value of the table `documents`, or writes a new one, with SQLite's incremental access, and prints the
// seconds that took.
//
//     incremental_blob read|write FILE PIECES PIECE_SIZE

#include <sqlite3.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

static void require(bool ok, const char* what) {
    if (!ok) {
        fprintf(stderr, "Failed to %s\n", what);
        exit(EXIT_FAILURE);
    }
}

static double now(void) {
    struct timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return (double)time.tv_sec + (double)time.tv_nsec * 1e-9;
}

static void run(sqlite3* database, const char* sql) {
    require(sqlite3_exec(database, sql, NULL, NULL, NULL) == SQLITE_OK, sql);
}

static void transfer(sqlite3* database, bool writes, int pieces, char* piece, int size) {
    sqlite3_int64 row = 1;
    run(database, "BEGIN");
    if (writes) {
        char insert[80];
        sqlite3_snprintf(sizeof insert, insert, "INSERT INTO documents (body) VALUES (zeroblob(%d))", pieces * size);
        run(database, insert);
        row = sqlite3_last_insert_rowid(database);
    }
    sqlite3_blob* blob = NULL;
    require(sqlite3_blob_open(database, "main", "documents", "body", row, writes, &blob) == SQLITE_OK,
            "open the value");
    for (int offset = 0; offset < pieces * size; offset += size) {
        const int result =
            writes ? sqlite3_blob_write(blob, piece, size, offset) : sqlite3_blob_read(blob, piece, size, offset);
        require(result == SQLITE_OK, "transfer a piece");
    }
    require(sqlite3_blob_close(blob) == SQLITE_OK, "close the value");
    run(database, "COMMIT");
}

int main(int argc, char** argv) {
    require(argc == 5, "understand the arguments");
    const int pieces = (int)strtol(argv[3], NULL, 10);
    const int size = (int)strtol(argv[4], NULL, 10);
    char* const piece = calloc(size, 1);
    require(piece != NULL, "allocate a piece");
    sqlite3* database = NULL;
    require(sqlite3_open_v2(argv[2], &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, NULL) == SQLITE_OK,
            "open the database");

    const double start = now();
    transfer(database, strcmp(argv[1], "write") == 0, pieces, piece, size);
    printf("%f\n", now() - start);

    sqlite3_close(database);
    free(piece);
    return EXIT_SUCCESS;
}
