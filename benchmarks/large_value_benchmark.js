'use strict';

// One value of 100 MB in pieces of 64 KB, against SQLite's own incremental access from C (incremental_blob.c).

const assert = require('node:assert/strict');
const { execFileSync } = require('node:child_process');
const path = require('node:path');
const { compare, timed, temporaryDatabase } = require('./comparison');
const { connect } = require('./orders');

const PIECE_SIZE = 64 * 1024;
const PIECES = 1600;

const buildDir = process.env.TALVO_BUILD_DIR || path.join(__dirname, '..', 'build');
const file = temporaryDatabase();
const connection = connect(file);
const piece = Buffer.alloc(PIECE_SIZE, 'x');

function write() {
    const statement = connection.prepare('INSERT INTO documents (body) VALUES (?)');
    for (let index = 0; index < PIECES; index++) {
        statement.sendParameterData(0, piece);
    }
    assert.equal(statement.exec([{ sendParameterData: true }]), 1);
    statement.drop();
}

function read() {
    const statement = connection.prepare('SELECT body FROM documents');
    const resultSet = statement.execQuery();
    assert.ok(resultSet.next());
    for (let index = 0; index < PIECES; index++) {
        assert.equal(resultSet.getData(0, index * PIECE_SIZE, piece, 0, PIECE_SIZE), PIECE_SIZE);
    }
    statement.drop();
}

function inC(direction) {
    const program = path.join(buildDir, 'benchmarks', 'incremental_blob');
    return async () => Number(execFileSync(program, [direction, file, PIECES, PIECE_SIZE]));
}

async function main() {
    connection.exec('CREATE TABLE documents (body BLOB)');
    write();
    const reading = { work: 'read 100 MB in 64 KB pieces', against: 'sqlite3_blob_read', goal: 0.7 };
    await compare(reading, timed(read), inC('read'));

    const prepare = () => connection.exec('DELETE FROM documents');
    const writing = { work: 'write 100 MB in 64 KB pieces', against: 'sqlite3_blob_write', goal: 0.7, prepare };
    await compare(writing, timed(write), inC('write'));
}

main();
