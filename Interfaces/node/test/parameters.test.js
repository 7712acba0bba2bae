'use strict';

// What the database receives for a JavaScript value, singly and in a batch.

const assert = require('node:assert/strict');
const { test } = require('node:test');
const { inspect } = require('node:util');
const { connect, testBothWays, addonError, scalar, callCount, failNext } = require('./fixture');

const SERVER_TYPES = { useServerParameterTypes: true };
const REFUSED = addonError(-20007, 'Cannot bind parameter(0).');
const BATCH_REFUSED = addonError(-20007, 'Cannot bind parameter(s)');
const NO_INTEGER = addonError(-20002, 'Invalid argument(0).');

const incompatible = (column) =>
    addonError(
        -20002,
        `Invalid parameter values: different, incompatible types have been supplied for parameter ${column}.`,
    );

/** Checks rows of [column type, what is given, the SQL literals that are stored or the error]. */
function checkStored(t, insert, cases) {
    const connection = connect(t);
    for (const [type, given, expected] of cases) {
        const label = `${type}: ${inspect(given)}`;
        connection.exec(`CREATE TABLE t (c ${type})`);
        const statement = connection.prepare('INSERT INTO t (c) VALUES (?)');
        if (typeof expected === 'string') {
            insert(statement, given);
            assert.equal(scalar(connection, "SELECT group_concat(quote(c), ' ') FROM t"), expected, label);
        } else {
            assert.throws(() => insert(statement, given), expected, label);
        }
        statement.drop();
        connection.exec('DROP TABLE t');
    }
}

test('a value is bound by its own type', (t) => {
    checkStored(t, (statement, value) => statement.exec([value]), [
        ['DOUBLE', 1.5, '1.5'],
        ['BOOLEAN', true, '1'],
        ['INT4', null, 'NULL'],
        ['VARCHAR(9)', undefined, 'NULL'],
        ['VARCHAR(9)', '', "''"],
        ['VARCHAR(9)', Buffer.from('bytes'), "'bytes'"],
        ['BLOB', Buffer.alloc(0), "X''"],
        ['BLOB', new Uint16Array([1, 2, 3]).subarray(1), "X'02000300'"],
        ['BLOB', new DataView(new Uint8Array([1, 2, 3]).buffer, 1), "X'0203'"],
        ['BIGINT', 2n ** 63n - 1n, '9223372036854775807'],
        ['BIGINT', 2n ** 63n, REFUSED],
        ['BIGINT', 2n ** 64n + 5n, REFUSED],
        ['INT4', ' 42', '42'],
        ['INT4', '-2147483648', '-2147483648'],
        ['INT4', '4294967297', NO_INTEGER],
        ['INT4', '42 ', NO_INTEGER],
        ['INT4', '42x', NO_INTEGER],
        ['INT4', '42\u00007', NO_INTEGER],
        ['INT4', '', NO_INTEGER],
        ['CLOB', Symbol('s'), REFUSED],
        ['CLOB', new Date(0), REFUSED],
        ['CLOB', { sendParameterData: 1 }, REFUSED],
    ]);
});

test('texts of every length arrive whole', (t) => {
    const statement = connect(t).prepare('SELECT ? AS v');
    for (let length = 0; length < 270; ++length) {
        const text = `${'a'.repeat(length)}\u{1F600}\u0000é`;
        assert.deepEqual(statement.exec([text]), [{ v: text }]);
    }
});

test('with server types a value is converted unchanged or refused', (t) => {
    checkStored(t, (statement, value) => statement.exec([value], SERVER_TYPES), [
        ['VARCHAR(30)', true, "'TRUE'"],
        ['VARCHAR(30)', 1e21, "'1e+21'"],
        ['VARCHAR(30)', 2n ** 70n, "'1180591620717411303424'"],
        ['VARCHAR(30)', Buffer.from('a'), REFUSED],
        ['BLOB', Buffer.from('a'), "X'61'"],
        ['BLOB', 'a', REFUSED],
        ['BLOB', null, 'NULL'],
        ['INT4', null, 'NULL'],
        ['INT4', 2147483648, REFUSED],
        ['INT4', NaN, REFUSED],
        ['INT4', 7n, '7'],
        ['INT4', 2n ** 32n, REFUSED],
        ['INT4', '2024-01-05', REFUSED],
        ['SMALLINT', ' 12 ', '12'],
        ['SMALLINT', -32768, '-32768'],
        ['SMALLINT', 40000, REFUSED],
        ['SMALLINT', 12.5, REFUSED],
        ['SMALLINT', '', REFUSED],
        ['TINYINT', 255, '255'],
        ['TINYINT', -1, REFUSED],
        ['BOOLEAN', true, '1'],
        ['FLOAT4', 0.5, '0.5'],
        ['FLOAT4', 1e300, REFUSED],
        ['DOUBLE', '2.5e1', '25.0'],
        ['DOUBLE', '1e999', REFUSED],
        ['BIGINT', 2 ** 63, '9223372036854775807'],
        ['BIGINT', 2 ** 64, REFUSED],
        ['BIGINT', '+9007199254740993', '9007199254740993'],
        ['BIGINT', '9223372036854775808', REFUSED],
        ['BIGINT', '1e3', '1000'],
        ['BIGINT', -(2n ** 63n) - 1n, REFUSED],
    ]);
});

testBothWays('surplus values are ignored with server types only', async (t, run) => {
    const statement = connect(t).prepare('SELECT ? AS v');
    assert.deepEqual(await run(statement, 'exec', ['a', Symbol('s')], SERVER_TYPES), [{ v: 'a' }]);
    await assert.rejects(run(statement, 'exec', ['a', 'b']), addonError(-20013));
    await assert.rejects(run(statement, 'exec', ['a', {}]), addonError(-20007, 'Cannot bind parameter(1).'));
});

testBothWays('an object binds by name', async (t, run) => {
    const connection = connect(t);
    const statement = connection.prepare('SELECT :a AS a, :constructor AS b');
    const missing = addonError(-20007, 'Cannot bind parameter(1).');
    const inherited = Object.assign(Object.create({ a: 1 }), { other: {}, constructor: true });
    assert.deepEqual(await run(statement, 'exec', inherited), [{ a: 1, b: 1 }]);
    assert.deepEqual(await run(statement, 'exec', inherited, SERVER_TYPES), [{ a: 1, b: 1 }]);
    await assert.rejects(run(statement, 'exec', { a: 1, Constructor: 2 }), missing);
    await assert.rejects(run(statement, 'exec', { a: 1, constructor: {} }), missing);
    await assert.rejects(run(connection.prepare('SELECT :a, ?'), 'exec', { a: 1 }), addonError(-20014));
});

test('a column of a batch gets one type for all its values', (t) => {
    const asRows = (values) => values.map((value) => [value]);
    checkStored(t, (statement, values) => statement.execBatch(asRows(values)), [
        ['BIGINT', [null, 5n, undefined, 6n], 'NULL 5 NULL 6'],
        ['INT4', [null, undefined], 'NULL NULL'],
        ['BOOLEAN', [true, null, false], '1 NULL 0'],
        ['CLOB', ['', 'x'.repeat(300), null, 'é'], `'' '${'x'.repeat(300)}' NULL 'é'`],
        ['BLOB', [Buffer.alloc(0), Buffer.alloc(0)], "X'' X''"],
        ['BLOB', [Buffer.from([0, 1]), 'a'], "X'0001' X'61'"],
        ['DOUBLE', [1, ' 3.5 ', null], '1.0 3.5 NULL'],
        ['DOUBLE', [1, '2024-01-05'], BATCH_REFUSED],
        ['DOUBLE', [1, '0x10'], BATCH_REFUSED],
        ['INT4', [1n, '-2'], '1 -2'],
        ['INT4', [1n, '3.7'], BATCH_REFUSED],
        ['BIGINT', [1, '9007199254740993'], '1 9007199254740993'],
        ['VARCHAR(9)', [true, 'x', false], "'TRUE' 'x' 'FALSE'"],
        ['VARCHAR(9)', [0.5, 'x'], "'0.5' 'x'"],
        ['INT4', [true, '1'], incompatible(0)],
        ['INT4', [1, true], incompatible(0)],
        ['VARCHAR(9)', [1, 'x', 2n], incompatible(0)],
        ['CLOB', [{ sendParameterData: true }], BATCH_REFUSED],
    ]);
    checkStored(t, (statement, values) => statement.execBatch(asRows(values), SERVER_TYPES), [
        ['INT4', [null, 1, true, '3', 4n], 'NULL 1 1 3 4'],
        ['INT4', [1, 1.5], BATCH_REFUSED],
    ]);
});

testBothWays('a batch is one execution, also by way of exec', async (t, run) => {
    const connection = connect(t);
    connection.exec('CREATE TABLE t (id INT4, name VARCHAR(20))');
    const statement = connection.prepare('INSERT INTO t (id, name) VALUES (?, ?)');
    const rows = Array.from({ length: 1000 }, (_, id) => [id, id % 7 === 0 ? null : `name ${id}`]);
    const before = callCount(connection, 'vexel_execute');
    assert.equal(await run(statement, 'execBatch', rows.slice(0, 600)), 600);
    assert.equal(await run(statement, 'exec', rows.slice(600)), 400);
    assert.equal(callCount(connection, 'vexel_execute') - before, 2 + 1);
    assert.deepEqual(connection.exec('SELECT * FROM t', null, { rowsAsArray: true }), rows);

    const malformed = addonError(
        -20002,
        "Invalid parameter 1 for function 'exec[ute]Batch([params][, options][, callback])': " +
            'expected an array of arrays with same length.',
    );
    for (const wrong of [[], [[]], [1, 'a'], [[1, 'a'], [2]], [[1, 'a'], null], { id: 1 }]) {
        await assert.rejects(run(statement, 'execBatch', wrong), malformed, inspect(wrong));
    }
    await assert.rejects(run(statement, 'exec', [[1, 1], [2, true]]), incompatible(1));
    await assert.rejects(run(statement, 'execBatch', [[1]]), addonError(-20014));
});

testBothWays('the size of a batch never reaches the next execution', async (t, run) => {
    const connection = connect(t);
    connection.exec('CREATE TABLE t (id INT4 UNIQUE)');
    const statement = connection.prepare('INSERT INTO t (id) VALUES (?)');
    await run(statement, 'execBatch', [[1], [2], [3]]);
    (await run(statement, 'execQuery', [4])).close();
    await assert.rejects(run(statement, 'execBatch', [[5], [1]]), { message: /UNIQUE/ });
    assert.equal(await run(statement, 'exec', [6]), 1);
    failNext(connection, 'vexel_set_batch_size');
    await assert.rejects(run(statement, 'execBatch', [[7], [8]]), { code: -77 });
    assert.equal(scalar(connection, 'SELECT group_concat(id) FROM t'), '1,2,3,4,6');
});

testBothWays('a failure to count the parameters is none of having no parameters', async (t, run) => {
    const connection = connect(t);
    connection.exec('CREATE TABLE t (id INT4)');
    failNext(connection, 'vexel_num_params');
    await assert.rejects(run(connection, 'prepare', 'INSERT INTO t (id) VALUES (?)'), { code: -77 });

    const statement = connection.prepare('INSERT INTO t (id) VALUES (?)');
    for (const [method, values, options, code] of [
        ['exec', [1], {}, -77],
        ['exec', [1], SERVER_TYPES, -20008],
        ['execBatch', [[1], [2]], {}, -77],
        ['execBatch', [[1], [2]], SERVER_TYPES, -20008],
    ]) {
        failNext(connection, 'vexel_num_params');
        await assert.rejects(run(statement, method, values, options), { code });
    }
    assert.equal(scalar(connection, 'SELECT count(*) FROM t'), 0);
});

test('a batch does not write to the output buffers of a refused execution', (t) => {
    const statement = connect(t).prepare('CALL copy_text(?, ?)');
    assert.throws(() => statement.exec([{ sendParameterData: true }]), BATCH_REFUSED);
    statement.execBatch([['value']]);
});
