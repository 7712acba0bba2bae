'use strict';

// Reading a query row by row, from bound columns and value by value. The row cache has tests of its own.

const assert = require('node:assert/strict');
const { test } = require('node:test');
const fixture = require('./fixture');
const { driver, connect, call, testBothWays, addonError, argumentError } = fixture;
const { failNext, until, closeGate, inNewProcess } = fixture;

const BAD_INDEX = addonError(-20003, 'Invalid column index.');
const CLOSED = addonError(-20015, 'ResultSet is closed');
const IN_NEXT_RESULT = addonError(-20036, 'Invalid ResultSet method call since ResultSet.nextResult is in progress');
const AFTER_LAST = addonError(-20037, 'The result set is after the last result set due to calls to nextResult');
const IN_NEXT = addonError(-20041, 'Invalid ResultSet method call since ResultSet.next is in progress');
const NO_ROW = addonError(-20042, 'The result set is not positioned on a valid row');
const IN_GET_VALUE = addonError(-20047);
const INJECTED = { code: -77, message: 'injected' };

const BOUND = {};
const SINGLE = { resultSetCanBind: false };
const UNSAFE = { safeConcurrentResultSet: false };
const GATED = { threadPoolKey: 'gate' };

const PEOPLE = [
    { id: 1, name: 'Zoë', member: true, serial: '9007199254740993' },
    { id: 2, name: '', member: false, serial: -5 },
    { id: 3, name: null, member: null, serial: null },
];

function open(t, properties, sql = 'SELECT * FROM people') {
    const connection = connect(t, properties);
    connection.exec('CREATE TABLE people (id INT4 NOT NULL, name NVARCHAR(10), member BOOLEAN, serial BIGINT)');
    connection.exec("INSERT INTO people VALUES (1, 'Zoë', 1, 9007199254740993), (2, '', 0, -5), (3, NULL, NULL, NULL)");
    const statement = connection.prepare(sql);
    return { connection, statement, rs: statement.execQuery() };
}

function openOnFirstRow(t, properties, sql) {
    const opened = open(t, properties, sql);
    assert.equal(opened.rs.next(), true);
    return opened;
}

/** Registers `body(t, run, properties)` for both modes, with and without callbacks. */
function testAllWays(name, body) {
    testBothWays(`${name}, bound`, (t, run) => body(t, run, BOUND));
    testBothWays(`${name}, value by value`, (t, run) => body(t, run, SINGLE));
}

testAllWays('reads rows in every form', async (t, run, properties) => {
    const { rs } = open(t, properties);
    for (const person of PEOPLE) {
        assert.equal(await run(rs, 'next'), true);
        assert.equal(rs.getValuesCanBlock(), properties === SINGLE);
        assert.deepEqual(await run(rs, 'getValues'), person);
        assert.deepEqual(await run(rs, 'getValues', { ASARRAY: 'on', asArray: false }), Object.values(person));
        assert.equal(await run(rs, 'getValue', 1), person.name);
        assert.equal(rs.isNull(1), person.name === null);
        assert.equal(rs.getValueLength(1), Buffer.byteLength(person.name ?? ''));
    }
    rs.setAsArrayDefault(true);
    assert.deepEqual(await run(rs, 'getValues', null), Object.values(PEOPLE[2]));
    assert.deepEqual(await run(rs, 'getValues', { asArray: false }), PEOPLE[2]);
    assert.equal(await run(rs, 'next'), false);
    assert.equal(await run(rs, 'next'), false);
});

testAllWays('has no values off a row', async (t, run, properties) => {
    const expected = properties === BOUND ? NO_ROW : { code: -10011 };
    const { rs } = open(t, properties, 'SELECT name FROM people LIMIT 1');
    for (const moves of [0, 2]) {
        for (let i = 0; i < moves; i++) {
            rs.next();
        }
        assert.equal(rs.getValuesCanBlock(), true);
        await assert.rejects(run(rs, 'getValue', 0), expected);
        await assert.rejects(run(rs, 'getValues'), expected);
        await assert.rejects(run(rs, 'getData', 0, 0, Buffer.alloc(1), 0, 1), expected);
        assert.throws(() => rs.isNull(0), expected);
        assert.throws(() => rs.getValueLength(0), expected);
    }
});

test('gives every column a key of its own', (t) => {
    const { rs } = openOnFirstRow(t, BOUND, 'SELECT 1 A, 2 B, 3 A, 4 A, NULL __proto__, 5 "7", 6 "ü"');
    const row = rs.getValues();
    assert.deepEqual(row, { A: 1, B: 2, 'A:2': 3, 'A:3': 4, ['__proto__']: null, 7: 5, ü: 6 });
    assert.equal(Object.getPrototypeOf(row), Object.prototype);
    assert.notEqual(rs.getValues(), row);
    assert.equal(rs.getColumnName(2), 'A');
});

test('makes the same rows whatever the program has done to the built-in objects', () => {
    inNewProcess(({ driver }, assert) => {
        const connection = driver.createConnection();
        connection.connect({});
        const rs = connection.prepare('SELECT 1 late; SELECT 2 __proto__, 3 "`${exit()}\'}; exit(); //"').execQuery();
        rs.next();
        rs.getValues();
        Object.defineProperty(Object.prototype, 'late', { set: assert.fail });
        assert.deepEqual(Object.entries(rs.getValues()), [['late', 1]]);

        rs.nextResult();
        rs.next();
        Object.fromEntries = assert.fail;
        assert.deepEqual(rs.getValues(), { ['__proto__']: 2, "`${exit()}'}; exit(); //": 3 });
    });
});

test('describes its columns', (t) => {
    const { rs } = open(t, { ROWCOUNT: 'EXACT' }, 'SELECT id AS n, 1.5 AS x FROM people');
    const [ofTable, ofExpression] = rs.getColumnInfo();
    assert.deepEqual(Object.entries(ofTable), [
        ['columnName', 'n'],
        ['originalColumnName', 'id'],
        ['tableName', 'people'],
        ['ownerName', 'main'],
        ['type', 6],
        ['typeName', 'VAL32'],
        ['nativeType', 496],
        ['nativeTypeName', 'INT'],
        ['precision', 10],
        ['scale', 0],
        ['maxSize', 4],
        ['nullable', 0],
    ]);
    assert.deepEqual([ofExpression.originalColumnName, 'tableName' in ofExpression], ['', false]);
    assert.deepEqual([rs.getColumnCount(), rs.getRowCount()], [2, 3]);
});

testBothWays('refuses wrong arguments', async (t, run) => {
    const { rs } = openOnFirstRow(t, BOUND);
    const getValues = 'getValues([options][, callback])';
    const getData = 'getData(colIndex, dataOffset, buffer, bufferOffset, length[, callback])';
    const bytes = new Uint8Array(10);
    const tooSmall = addonError(-20002, 'getData buffer is not large enough to copy length bytes to bufferOffset.');
    for (const [method, args, expected] of [
        ['next', [1], argumentError(1, 'next([callback])', 'function', 'number')],
        ['nextResult', [1], argumentError(1, 'nextResult([callback])', 'function', 'number')],
        ['close', [1], argumentError(1, 'close([callback])', 'function', 'number')],
        ['getValue', ['0'], argumentError(1, 'getValue(colIndex[, callback])', 'number', 'string')],
        ['getValue', [-1], BAD_INDEX],
        ['getValue', [4], BAD_INDEX],
        ['getValues', [1], argumentError(1, getValues, 'function|object', 'number')],
        ['getValues', [{}, 'x'], argumentError(2, getValues, 'function', 'string')],
        ['getData', [1, 0, [], 0, 1], argumentError(3, getData, 'buffer', 'array')],
        ['getData', [4, 0, bytes, 0, 1], BAD_INDEX],
        ['getData', [1, -1, bytes, -1, 0], addonError(-20002, 'Invalid dataOffset.')],
        ['getData', [1, 0, bytes, -1, 0], addonError(-20002, 'Invalid bufferOffset.')],
        ['getData', [1, 0, bytes, 0, 0], addonError(-20002, 'Invalid length.')],
        ['getData', [1, 0, bytes, 4, 8], tooSmall],
        ['getData', [1, 0, bytes, 2 ** 31 - 1, 2 ** 31 - 1], tooSmall],
        ['getData', [0, 0, bytes, 0, 4], addonError(-20044)],
    ]) {
        await assert.rejects(run(rs, method, ...args), expected, `${method}(${args})`);
    }
    for (const method of ['getColumnName', 'getValueLength', 'isNull']) {
        assert.throws(() => rs[method](4), BAD_INDEX);
        assert.throws(() => rs[method](), argumentError(1, `${method}(colIndex)`, 'number', 'undefined'));
    }
    assert.throws(() => rs.setAsArrayDefault(1), argumentError(1, 'setAsArrayDefault(asArray)', 'boolean', 'number'));
    assert.throws(() => rs.nextCanBlock(undefined), addonError(-20002, 'Invalid Arguments'));
    assert.throws(() => rs.getValuesCanBlock(1), addonError(-20002, 'Invalid Arguments'));
    assert.deepEqual(rs.getValues(), PEOPLE[0]);
});

testAllWays('copies pieces of a value into any view', async (t, run, properties) => {
    const { rs } = openOnFirstRow(t, properties, 'SELECT name FROM people WHERE id <> 2');
    for (const View of [Uint8Array, Uint16Array, DataView]) {
        const memory = new Uint8Array(8).fill(9);
        assert.equal(await run(rs, 'getData', 0, 1, new View(memory.buffer, 2), 1, 5), 3);
        assert.deepEqual([...memory], [9, 9, 9, 0x6f, 0xc3, 0xab, 9, 9]);
    }
    const buffer = Buffer.alloc(2);
    assert.equal(await run(rs, 'getData', 0, 0, buffer, 0, 2), 2);
    assert.equal(await run(rs, 'getData', 0, 4, buffer, 0, 2), 0);
    assert.equal(await run(rs, 'getData', 0, 5, buffer, 0, 2), 0);
    rs.next();
    assert.equal(await run(rs, 'getData', 0, 0, buffer, 0, 2), 0);
    assert.equal(buffer.toString(), 'Zo');
});

testBothWays('reads a large value whole and in pieces', async (t, run) => {
    const { rs } = openOnFirstRow(t, { resultSetBindLobSize: 100 }, 'SELECT randomblob(300000)');
    assert.equal(rs.getValuesCanBlock(), true);
    const copy = Buffer.alloc(rs.getValueLength(0) + 65536);
    let size = 0;
    for (let count; (count = await run(rs, 'getData', 0, size, copy, size, 65536)) > 0; ) {
        size += count;
    }
    assert.equal(size, 300000);
    assert.deepEqual(copy.subarray(0, size), await run(rs, 'getValue', 0));
});

testBothWays('never hands out a value that its buffer has cut', async (t, run) => {
    const cut = addonError(-20039, 'Internal Error: failure retrieving data while fetching result set');
    const connection = connect(t);
    connection.exec('CREATE TABLE t (n INT4, s VARCHAR(1))');
    connection.exec("INSERT INTO t VALUES (1, 'too long')");
    const rs = connection.prepare('SELECT * FROM t').execQuery();
    fixture.failNext(connection, 'vexel_get_column');
    rs.next();
    await assert.rejects(run(rs, 'getValue', 1), cut);
    await assert.rejects(run(rs, 'getValues'), cut);
    await assert.rejects(run(rs, 'getData', 1, 0, Buffer.alloc(20), 0, 20), cut);
    assert.equal(await run(rs, 'getValue', 0), 1);
});

testBothWays("reports the library's failures and goes on", async (t, run) => {
    const { connection, rs } = openOnFirstRow(t, SINGLE, 'SELECT id FROM people; SELECT 1');
    for (const [entryPoint, attempt] of [
        ['vexel_get_column', () => run(rs, 'getValue', 0)],
        ['vexel_get_column', () => run(rs, 'getValues')],
        ['vexel_get_data', () => run(rs, 'getData', 0, 0, Buffer.alloc(4), 0, 4)],
        ['vexel_get_data_info', async () => rs.isNull(0)],
        ['vexel_fetch_next', () => run(rs, 'next')],
        ['vexel_get_next_result', () => run(rs, 'nextResult')],
    ]) {
        failNext(connection, entryPoint);
        await assert.rejects(attempt(), INJECTED, entryPoint);
        failNext(connection, entryPoint, -77, null);
        await assert.rejects(attempt(), addonError(-20008, 'An error occurred'), entryPoint);
    }
    assert.equal(await run(rs, 'nextResult'), true);
});

testBothWays('reads value by value when the columns cannot be bound', async (t, run) => {
    const { connection, rs } = open(t, BOUND);
    failNext(connection, 'vexel_bind_column');
    for (const person of PEOPLE) {
        assert.equal(await run(rs, 'next'), true);
        assert.equal(rs.getValuesCanBlock(), true);
        assert.deepEqual(await run(rs, 'getValues'), person);
    }
});

testAllWays('moves from result to result', async (t, run, properties) => {
    const sql = "SELECT * FROM people; SELECT x'01' AS a, 2 AS a; SELECT id AS n FROM people";
    const { rs } = openOnFirstRow(t, properties, sql);
    await run(rs, 'next');
    assert.deepEqual(await run(rs, 'getValues'), PEOPLE[1]);
    for (const rows of [[{ a: Buffer.from([1]), 'a:2': 2 }], [{ n: 1 }, { n: 2 }, { n: 3 }]]) {
        assert.equal(await run(rs, 'nextResult'), true);
        assert.equal(rs.getColumnCount(), Object.keys(rows[0]).length);
        for (const row of rows) {
            assert.equal(await run(rs, 'next'), true);
            assert.deepEqual(await run(rs, 'getValues'), row);
        }
        assert.equal(await run(rs, 'next'), false);
    }
    assert.equal(await run(rs, 'nextResult'), false);
    assert.equal(await run(rs, 'nextResult'), false);
    assert.equal(await run(rs, 'next'), false);
    assert.deepEqual([rs.getColumnCount(), rs.getColumnInfo()], [0, []]);
    await assert.rejects(run(rs, 'getValue', 0), AFTER_LAST);
    await assert.rejects(run(rs, 'getValues'), AFTER_LAST);
    assert.throws(() => rs.getColumnName(0), AFTER_LAST);
});

testAllWays('is of no use once it is closed, and frees its statement', async (t, run, properties) => {
    const { statement, rs } = openOnFirstRow(t, properties, "SELECT name FROM people; SELECT x'01'");
    assert.equal(rs.isClosed(), false);
    assert.equal(await run(rs, 'close'), undefined);
    assert.equal(await run(rs, 'close'), undefined);
    assert.deepEqual([rs.isClosed(), rs.getColumnCount(), rs.getColumnInfo()], [true, undefined, undefined]);
    for (const [method, ...args] of [['next'], ['nextResult'], ['getValue', 0], ['getValues']]) {
        await assert.rejects(run(rs, method, ...args), CLOSED);
    }
    for (const method of ['getRowCount', 'getColumnName', 'getValueLength', 'isNull']) {
        assert.throws(() => rs[method](0), CLOSED);
    }
    assert.equal(statement.exec().length, 3);
});

test('checks less without safeConcurrentResultSet', (t) => {
    const { rs } = openOnFirstRow(t, UNSAFE);
    assert.equal(rs.nextResult(), false);
    assert.throws(() => rs.getValue(0), BAD_INDEX);
    rs.close();
    assert.equal(rs.getColumnName(0), undefined);
});

test('is closed from birth when made by hand', () => {
    const rs = new driver.ResultSet();
    assert.throws(() => rs.next(), CLOSED);
    assert.equal(rs.close(), undefined);
});

test('survives an option whose getter closes it', (t) => {
    const { rs } = openOnFirstRow(t, BOUND);
    const options = Object.defineProperty({}, 'asArray', { enumerable: true, get: () => rs.close() });
    assert.throws(() => rs.getValues(options), CLOSED);
});

test('Concurrent calls: none reads a row that the cursor is leaving or has left', async (t) => {
    for (const properties of [BOUND, SINGLE, UNSAFE]) {
        const { rs } = openOnFirstRow(t, properties);
        const moving = call(rs, 'next');
        assert.throws(() => rs.getValue(0), IN_NEXT);
        assert.throws(() => rs.getValues(), IN_NEXT);
        await assert.rejects(call(rs, 'next'), IN_NEXT);
        assert.equal(await moving, true);

        for (const [move, expected] of [
            ['next', IN_NEXT],
            ['nextResult', IN_NEXT_RESULT],
            ['close', CLOSED],
        ]) {
            const { rs } = openOnFirstRow(t, properties, 'SELECT * FROM people; SELECT 1');
            const reads = [call(rs, 'getValue', 3), ...(properties === SINGLE ? [] : [call(rs, 'getValues')])];
            rs[move]();
            // A work step that comes after the move finds no row, and the library says so first.
            const isLate = (error) => properties === SINGLE && move === 'nextResult' && error.code === -10009;
            for (const { reason } of await Promise.allSettled(reads)) {
                assert.ok(reason.code === expected.code || isLate(reason), `${move}: ${reason}`);
            }
        }
    }
});

test('Concurrent calls: unchecked, a read may follow a move but gets nothing that one has freed', async (t) => {
    const sql = 'SELECT 1; SELECT name FROM people';
    const { rs } = openOnFirstRow(t, { ...SINGLE, ...UNSAFE, ...GATED }, sql);
    let goOn = closeGate(t);
    const calls = [call(rs, 'nextResult'), call(rs, 'next'), call(rs, 'getValue', 0), call(rs, 'getValues')];
    await goOn();
    assert.deepEqual(await Promise.all(calls), [true, true, 'Zoë', { name: 'Zoë' }]);

    goOn = closeGate(t);
    const moving = call(rs, 'next');
    assert.throws(() => rs.getValue(0), IN_NEXT);
    assert.throws(() => rs.getValues(), IN_NEXT);
    await goOn();
    assert.equal(await moving, true);
});

test('Concurrent calls: none gets past a nextResult that has yet to run', async (t) => {
    for (const properties of [BOUND, SINGLE, UNSAFE]) {
        const { rs } = openOnFirstRow(t, { ...properties, ...GATED }, 'SELECT * FROM people; SELECT 1');
        const goOn = closeGate(t);
        const moving = call(rs, 'nextResult');
        for (const method of ['getValue', 'getValueLength', 'isNull']) {
            assert.throws(() => rs[method](0), IN_NEXT_RESULT);
        }
        for (const method of ['next', 'nextResult', 'getValues', 'getRowCount']) {
            assert.throws(() => rs[method](), IN_NEXT_RESULT);
        }
        if (properties !== UNSAFE) {
            assert.throws(() => rs.getColumnInfo(), IN_NEXT_RESULT);
        }
        await goOn();
        assert.equal(await moving, true);
    }
});

test('Concurrent calls: value by value, a column has one reader at a time', async (t) => {
    const { rs } = openOnFirstRow(t, SINGLE);
    const reads = [call(rs, 'getValue', 0), call(rs, 'getValue', 1)];
    assert.throws(() => rs.getValue(1), IN_GET_VALUE);
    assert.throws(() => rs.getValues(), IN_GET_VALUE);
    assert.deepEqual(await Promise.all(reads), [1, 'Zoë']);

    const row = call(rs, 'getValues');
    assert.throws(() => rs.getValue(2), IN_GET_VALUE);
    assert.throws(() => rs.getValues(), IN_GET_VALUE);
    assert.deepEqual(await row, PEOPLE[0]);
    assert.equal(rs.getValue(1), 'Zoë');
});

test('Concurrent calls: a late close leaves the next result set of its statement alone', async (t) => {
    const { statement, rs } = openOnFirstRow(t, GATED);
    const goOn = closeGate(t);
    const closing = call(rs, 'close');
    const second = statement.execQuery();
    second.next();
    await goOn();
    await closing;
    second.next();
    assert.deepEqual(second.getValues(), PEOPLE[1]);
});

test('Concurrent calls: queued ones fail when a drop or a disconnect overtakes them', async (t) => {
    for (const method of ['next', 'nextResult', 'close']) {
        for (const end of [({ statement }) => statement.drop(), ({ connection }) => connection.disconnect()]) {
            const opened = openOnFirstRow(t, GATED);
            const goOn = closeGate(t);
            const outcome = call(opened.rs, method).catch((error) => error.code);
            end(opened);
            assert.equal(opened.rs.isClosed(), true);
            await goOn();
            const isDropped = opened.connection.state() === 'connected';
            assert.equal(await outcome, !isDropped ? -20006 : method === 'close' ? undefined : -20015);
        }
    }
});

test('lives until it is closed, and no longer', async (t) => {
    const { statement, rs } = open(t, BOUND);
    rs.close();
    let collected = 0;
    const registry = new FinalizationRegistry(() => collected++);
    const use = (end) => {
        const resultSet = statement.execQuery();
        registry.register(resultSet);
        resultSet.next();
        return end(resultSet);
    };
    use((resultSet) => resultSet.close());
    await use((resultSet) => call(resultSet, 'close'));
    const leftOpen = use((resultSet) => new WeakRef(resultSet));
    await until(() => collected === 2, { collect: true });
    assert.deepEqual(leftOpen.deref().getValues(), PEOPLE[0]);
    statement.drop();
    await until(() => collected === 3, { collect: true });
});

test('calls back for a bound value later, unless the environment allows a few calls at once', () => {
    const printWhichCameAtOnce = async ({ driver }) => {
        const connection = driver.createConnection();
        connection.connect({});
        connection.exec('CREATE TABLE t AS SELECT CAST(1 AS INTEGER) AS n');
        const rs = connection.prepare('SELECT n FROM t').execQuery();
        rs.next();
        for (let i = 0; i < 6; i++) {
            let atOnce = true;
            const value = new Promise((resolve) => rs.getValue(0, (error, one) => resolve(atOnce ? one : 0)));
            atOnce = false;
            process.stdout.write(String(await value));
        }
    };
    const depth = '_ZQB_NODEJS_MAX_RESULT_SET_GET_VALUE_ASYNC_RECURSE_DEPTH';
    assert.equal(inNewProcess(printWhichCameAtOnce), '000000');
    assert.equal(inNewProcess(printWhichCameAtOnce, { [depth]: '2' }), '110110');
});
