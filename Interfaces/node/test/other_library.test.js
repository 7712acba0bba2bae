'use strict';

// The answers of a database library that differ from the embedded one's. testing/scripted_dqapi.cpp gives them; there
// is also how to write its statements.

const path = require('node:path');

const buildDir = path.resolve(process.env.TALVO_BUILD_DIR || path.join(__dirname, '../../../build'));
process.env.TALVO_DQAPI_PATH = path.join(buildDir, `scripted_dqapi.${process.platform === 'win32' ? 'dll' : 'so'}`);

const assert = require('node:assert/strict');
const { test } = require('node:test');
const { connect, testBothWays, addonError } = require('./fixture');

const VARCHAR = '2 448';
const CLOB = '2 456';
const BOOLEAN = '6 1022'; // in 32 bits
const INTEGER = '6 496';

const AS_ARRAYS = { rowsAsArray: true };
const LONG_TEXT = 'x'.repeat(30000); // longer than the buffer of a text whose size isn't known

/** All rows of a cursor. */
async function readByCursor(run, connection, sql) {
    const resultSet = await run(connection.prepare(sql), 'execQuery');
    const rows = [];
    while (await run(resultSet, 'next')) {
        rows.push(await run(resultSet, 'getValues', { asArray: true }));
    }
    return rows;
}

testBothWays('a long text is never replaced by that of another row', async (t, run) => {
    const connection = connect(t);
    connection.setRowSetSize(2);
    for (const first of ['short', 'NULL', "''"]) {
        const query = `column ${VARCHAR} 0 ${first} ${LONG_TEXT}`;
        await assert.rejects(run(connection, 'exec', query), addonError(-20039));
    }
});

testBothWays('values may come without a length or a null indicator', async (t, run) => {
    const connection = connect(t);
    const lobs = `column ${CLOB} 0 text '' NULL\ncolumn ${INTEGER} 4 1 2 NULL`;
    const expected = [['text', 1], ['', 2], [null, null]];
    assert.deepEqual(await run(connection, 'exec', lobs, [], AS_ARRAYS), expected);
    assert.deepEqual(await readByCursor(run, connection, lobs), expected);

    const cut = `column ${VARCHAR} 0 ${LONG_TEXT} text`;
    assert.deepEqual(await run(connection, 'exec', cut, [], AS_ARRAYS), [[LONG_TEXT], ['text']]);
    assert.deepEqual(await readByCursor(run, connection, cut), [[LONG_TEXT], ['text']]);
});

testBothWays('a number may be wider than its native type', async (t, run) => {
    const connection = connect(t);
    const rows = `column ${BOOLEAN} 1 1 0 1 0 1 0`;
    connection.setRowSetSize(6);
    assert.deepEqual(await run(connection, 'exec', rows, [], AS_ARRAYS), [[1], [0], [1], [0], [1], [0]]);
    assert.deepEqual(await readByCursor(run, connection, rows), [[true], [false], [true], [false], [true], [false]]);

    const statement = connection.prepare(`out ${BOOLEAN} 1 1`);
    await run(statement, 'exec');
    assert.equal(await run(statement, 'getParameterValue', 0), true);
});

testBothWays('a number needs no length, also in the place of a NULL', async (t, run) => {
    const connection = connect(t);
    const rows = `column ${INTEGER} 4 NULL 7 NULL 8`;
    assert.deepEqual(await run(connection, 'exec', rows, [], AS_ARRAYS), [[null], [7], [null], [8]]);
    assert.deepEqual(await readByCursor(run, connection, rows), [[null], [7], [null], [8]]);
});

testBothWays('a fetch that brings no row is not the end, and repeats no row', async (t, run) => {
    const connection = connect(t);
    const numbers = `column ${INTEGER} 4 1 2 3 4 5 6 7`;
    const beforeLob = `${numbers}\ncolumn ${CLOB} 0 a b c d e f g`; // so that no column is bound
    for (const [query, expected] of [
        [numbers, [[1], [2], [3], [4], [5], [6], [7]]],
        [beforeLob, [[1, 'a'], [2, 'b'], [3, 'c'], [4, 'd'], [5, 'e'], [6, 'f'], [7, 'g']]],
    ]) {
        assert.deepEqual(await run(connection, 'exec', query, [], AS_ARRAYS), expected);
        assert.deepEqual(await readByCursor(run, connection, query), expected);
    }
});

testBothWays('a large output value may come in pieces', async (t, run) => {
    const statement = connect(t).prepare(`out ${CLOB} 0 ${LONG_TEXT}\nout ${CLOB} 0 NULL`);
    await run(statement, 'exec');
    assert.equal(await run(statement, 'getParameterValue', 0), LONG_TEXT);
    assert.equal(await run(statement, 'getParameterValue', 1), null);
});

testBothWays('no value is lost when a parameter could not be described', async (t, run) => {
    const connection = connect(t);
    const given = () => connection.exec('given', [], AS_ARRAYS)[0][0];
    const parameters = `in ${VARCHAR} 100\nin ${VARCHAR} 100`;
    const serverTypes = { useServerParameterTypes: true };
    for (const [method, values, options, expected, codes] of [
        ['exec', ['Ann', 'Oslo'], {}, 'Ann Oslo', [-2, -2]],
        ['exec', ['Ann', 'Oslo'], serverTypes, 'Ann Oslo', [-20008, -20008, -2, -2]],
        ['exec', { first: 'Ann', second: 'Oslo' }, serverTypes, 'Ann Oslo', [-20008, -20008, -2, -2]],
        ['execBatch', [['Ann', 'Oslo'], ['Bob', 'Rome']], {}, 'Ann Oslo, Bob Rome', [-2, -2]],
        ['execBatch', [['Ann', 'Oslo'], ['Bob', 'Rome']], serverTypes, 'Ann Oslo, Bob Rome', [-20008, -20008, -2, -2]],
    ]) {
        connection.exec(parameters, ['no', 'one']);
        for (const [earlier, code] of codes.entries()) {
            const statement = connection.prepare(`${parameters}\nfail ${earlier + 1}`);
            await assert.rejects(run(statement, method, values, options), { code });
            assert.equal(given(), 'no one');
        }
        await run(connection.prepare(`${parameters}\nfail ${codes.length + 1}`), method, values, options);
        assert.equal(given(), expected);
    }
});

test('the row cache needs no length of a NULL', (t) => {
    const resultSet = connect(t).prepare(`column ${VARCHAR} 9 a NULL c d e`).execQuery();
    assert.ok(resultSet.next() && resultSet.next());
    assert.equal(resultSet.nextCanBlock(), false);
});

testBothWays('an output value may be longer than its description says', async (t, run) => {
    for (const maxSize of [0, 1]) {
        const parameters = `out ${VARCHAR} ${maxSize} ${LONG_TEXT}\ninout ${VARCHAR} ${maxSize} text`;
        const statement = connect(t).prepare(parameters);
        await run(statement, 'exec', ['x']);
        assert.equal(await run(statement, 'getParameterValue', 0), LONG_TEXT);
        assert.equal(await run(statement, 'getParameterValue', 1), 'text');
    }
});

test('a large object may have more than 2 GB', (t) => {
    const resultSet = connect(t).prepare(`column ${CLOB} 3000000000 text`).execQuery();
    resultSet.next();
    assert.equal(resultSet.getValueLength(0), 3000000000);
});

testBothWays('the length of an error text need not count its end', async (t, run) => {
    const connection = connect(t);
    const error = { code: -1, message: "Not in the script's language: nonsense", sqlState: 'HY001' };
    await assert.rejects(run(connection, 'exec', 'nonsense'), error);
});
