'use strict';

// What only Windows has: the tables of a DLL, and a pipe with a name.

const assert = require('node:assert/strict');
const { execFile } = require('node:child_process');
const fs = require('node:fs');
const { test } = require('node:test');
const { promisify } = require('node:util');
const { ADDON, LIBRARY, ON_WINDOWS, programOf, withBareAddon } = require('./fixture');

const WINDOWS_ONLY = { skip: !ON_WINDOWS };

/** The names that a DLL exports, and those of the DLLs that it imports. */
function tablesOf(file) {
    const bytes = fs.readFileSync(file);
    const word = (offset) => bytes.readUInt32LE(offset);
    const list = (count, first, size) => Array.from({ length: count }, (_, index) => first + index * size);
    const header = word(0x3c);
    const sections = list(bytes.readUInt16LE(header + 6), header + 24 + bytes.readUInt16LE(header + 20), 40);
    /** Where the file has what the address at `offset` points to. */
    const follow = (offset) => {
        const section = sections.findLast((candidate) => word(candidate + 12) <= word(offset));
        return word(offset) - word(section + 12) + word(section + 20);
    };
    const nameAt = (offset) => bytes.toString('latin1', follow(offset), bytes.indexOf(0, follow(offset)));

    const exportTable = follow(header + 136);
    const imported = [];
    for (let entry = follow(header + 144); word(entry + 12) !== 0; entry += 20) {
        imported.push(nameAt(entry + 12).toLowerCase());
    }
    return { exported: list(word(exportTable + 24), follow(exportTable + 32), 4).map(nameAt), imported };
}

test('it exports the classes and entry points of the native client and the trace topics, and nothing else', WINDOWS_ONLY, () => {
    const { exported } = tablesOf(ADDON);
    assert.ok(exported.includes('_ZN7Corvane18Corvane_Connection6commitEv'));
    assert.deepEqual(exported.filter((name) => !/^_ZNK?7Corvane\d+Corvane_/.test(name)).sort(), [
        'Corvane_DetachDynamicLibrary',
        'TRACE_AUTHENTICATION',
        'TRACE_AUTHENTICATION_CODEC',
        'TRACE_CRYPTO',
        'TRACE_CRYPTO_PLIMSEC',
        'TRACE_CRYPTO_SSL_PACKET',
        'TRACE_FCX',
        '_Z16GetClientRuntimePci',
        '_Z28GetSingleThreadClientRuntimePci',
    ]);
});

test('both libraries import DLLs of the system, and nothing else', WINDOWS_ONLY, () => {
    for (const file of [ADDON, LIBRARY]) {
        const { imported } = tablesOf(file);
        assert.ok(imported.includes('kernel32.dll'));
        assert.deepEqual(imported.filter((name) => !/^(advapi32|bcrypt|crypt32|iphlpapi|kernel32|msvcrt|ntdll|ws2_32)\.dll$/.test(name)), []);
    }
});

test('a pipe whose name is taken gets the next number', WINDOWS_ONLY, () => {
    withBareAddon((addon, assert) => {
        const names = Array.from({ length: 50 }, () => addon.__getPipe().IPCEndpoint); // many within one tick
        names.forEach((name) => assert.match(name, /^\\\\\.\\pipe\\zqbpipe\.\d+$/));
        assert.equal(new Set(names).size, names.length);
    });
});

test('50 processes that start at once all get their callbacks', WINDOWS_ONLY, async () => {
    const program = programOf(async ({ call, driver }) => {
        const connection = driver.createConnection();
        await call(connection, 'connect', {});
        await call(connection, 'disconnect');
    });
    await Promise.all(Array.from({ length: 50 }, () => promisify(execFile)(process.execPath, ['-e', program])));
});
