'use strict';

// Reading single parameters after an execution, and sending their values in pieces before it.

const assert = require('node:assert/strict');
const { test } = require('node:test');
const { connect, call, closeGate, testBothWays, addonError, argumentError, callCount, failNext } = require('./fixture');

const STREAMED = { sendParameterData: true };
const TOO_EARLY = addonError(-20003, 'The statement has not been executed yet.');
const BAD_INDEX = addonError(-20003, 'Invalid parameter index.');
const RUN_FAILED = addonError(-20003, 'A previous sendParameterData failed');
const INJECTED = { code: -77, message: 'injected' };

const piece = (text) => Buffer.from(text);

function prepareInsert(t, parameters) {
    const connection = connect(t, parameters);
    connection.exec('CREATE TABLE t (id INTEGER UNIQUE, body CLOB)');
    const statement = connection.prepare('INSERT INTO t (id, body) VALUES (?, ?)');
    const stored = () => connection.exec('SELECT id, body FROM t ORDER BY rowid', null, { rowsAsArray: true });
    return { connection, statement, stored };
}

testBothWays('output values stay readable until the next execution', async (t, run) => {
    const connection = connect(t);
    for (const [procedure, text] of [
        ['copy_text', '€'.repeat(5000)],
        ['copy_clob', 'é'.repeat(100000)],
    ]) {
        const statement = connection.prepare(`CALL ${procedure}(?, ?)`);
        for (const value of [text, '', null, 'short']) {
            await run(statement, 'exec', [value]);
            assert.equal(statement.getParameterLength(1), Buffer.byteLength(value ?? ''));
            assert.equal(statement.isParameterNull(1), value === null);
            assert.equal(await run(statement, 'getParameterValue', 1), value);
            assert.equal(await run(statement, 'getParameterValue', 1), value);
            assert.equal(await run(statement, 'getParameterValue', 0), value);
        }
        const reading = run(statement, 'getParameterValue', 1);
        await run(statement, 'drop');
        assert.equal(await reading, 'short');
    }
});

test('input values come back as they were bound', (t) => {
    const connection = connect(t);
    connection.exec('CREATE TABLE t (a BIGINT, b BIGINT, c BOOLEAN, d TINYINT, e SMALLINT, f REAL, g BLOB)');
    const statement = connection.prepare('INSERT INTO t (a, b, c, d, e, f, g) VALUES (?, ?, ?, ?, ?, ?, ?)');
    const values = [2 ** 53 - 1, '-9007199254740992', true, 255, -2, 0.5, Buffer.from([0, 255])];
    statement.exec(values, { useServerParameterTypes: true });
    assert.deepEqual(
        values.map((_, index) => statement.getParameterValue(index)),
        values,
    );
});

testBothWays('a connection has no statement to send pieces to, and refuses to wait for them', async (t, run) => {
    const { connection } = prepareInsert(t);
    await assert.rejects(
        run(connection, 'exec', 'INSERT INTO t (id, body) VALUES (?, ?)', [1, STREAMED]),
        addonError(-20007, 'Cannot bind parameter(s)'),
    );
});

testBothWays('an output value that did not fit its buffer is fetched, or an error', async (t, run) => {
    const connection = connect(t);
    const statement = connection.prepare('CALL copy_text(?, ?)');
    await run(statement, 'exec', ['x'.repeat(30000)]);
    failNext(connection, 'vexel_get_param_data');
    await assert.rejects(run(statement, 'getParameterValue', 1), INJECTED);
    assert.equal(await run(statement, 'getParameterValue', 1), 'x'.repeat(30000));
});

test('a piece for the next execution takes no value from a queued call without an error', async (t) => {
    const statement = connect(t, { threadPoolKey: 'gate' }).prepare('CALL copy_clob(?, ?)');
    for (const [method, ...args] of [['getParameterValue'], ['getData', 0, Buffer.alloc(1), 0, 1]]) {
        statement.exec(['a']);
        const openGate = closeGate(t);
        const reading = call(statement, method, 1, ...args);
        statement.sendParameterData(0, Buffer.from('b'));
        await Promise.all([openGate(), assert.rejects(reading, { code: -20038 })]);
    }
});

testBothWays('the index of a parameter is checked', async (t, run) => {
    const statement = connect(t).prepare('CALL copy_text(?, ?)');
    const now = (method) => async (index) => statement[method](index);
    const indicators = [now('getParameterLength'), now('isParameterNull')];
    const readers = [
        (index) => run(statement, 'getParameterValue', index),
        (index) => run(statement, 'getData', index, 0, Buffer.alloc(1), 0, 1),
    ];
    const send = (index) => run(statement, 'sendParameterData', index, null);
    const expectAll = (methods, index, error) => Promise.all(methods.map((m) => assert.rejects(m(index), error)));

    await expectAll([...indicators, ...readers], 0, TOO_EARLY);
    await expectAll([...indicators, ...readers, send], 2, BAD_INDEX);
    statement.exec(['a']);
    await expectAll([...indicators, ...readers, send], -1, BAD_INDEX);
    await expectAll([...indicators, ...readers, send], '0', { code: -20002, message: /expected number, received str/ });
    await assert.rejects(
        run(statement, 'sendParameterData', 0, 'text'),
        argumentError(2, 'sendParameterData(columnIndex, buffer[, callback])', 'undefined|null|buffer', 'string'),
    );
    statement.drop();
    await expectAll(indicators, 0, addonError(-20016));
    await expectAll([...readers, send], 0, TOO_EARLY);
});

testBothWays('getData copies a part of an output value', async (t, run) => {
    const connection = connect(t);
    const statement = connection.prepare('CALL copy_clob(?, ?)');
    statement.exec(['0123456789']);
    const buffer = Buffer.from('..........');
    assert.equal(await run(statement, 'getData', 1, 7, buffer, 4, 6), 3);
    assert.equal(await run(statement, 'getData', 1, 0, buffer, 10, 0), 0);
    assert.equal(buffer.toString(), '....789...');
    assert.equal(await run(statement, 'getData', 1, 0, new Uint32Array(2), 0, 8), 8);

    const tooSmall = 'getData buffer is not large enough to copy length bytes to bufferOffset.';
    for (const [dataOffset, bufferOffset, length, message] of [
        [-1, -1, -1, 'Invalid dataOffset.'],
        [0, -1, -1, 'Invalid bufferOffset.'],
        [0, 0, -1, 'Invalid length.'],
        [0, 4, 7, tooSmall],
        [0, 2147483647, 2147483647, tooSmall],
    ]) {
        const copying = run(statement, 'getData', 1, dataOffset, buffer, bufferOffset, length);
        await assert.rejects(copying, addonError(-20002, message));
    }
    failNext(connection, 'vexel_get_param_data');
    await assert.rejects(run(statement, 'getData', 1, 0, buffer, 0, 1), INJECTED);
    failNext(connection, 'vexel_get_param_data');
    await assert.rejects(run(statement, 'getParameterValue', 1), INJECTED);
    assert.equal(await run(statement, 'getParameterValue', 1), '0123456789');
});

test('a piece is what the buffer held at the call', async (t) => {
    const { statement, stored } = prepareInsert(t);
    const buffer = new Uint8Array(new ArrayBuffer(3, { maxByteLength: 3 }));
    const pieces = ['abc', 'def', 'ghi', 'jkl'].map((text) => {
        buffer.set(piece(text));
        return call(statement, 'sendParameterData', 1, buffer);
    });
    buffer.buffer.resize?.(0);
    structuredClone(buffer.buffer, { transfer: [buffer.buffer] });
    await Promise.all([...pieces, call(statement, 'exec', [1, STREAMED])]);
    assert.deepEqual(stored(), [[1, 'abcdefghijkl']]);
});

test('getData fails when the buffer has lost its memory meanwhile', async (t) => {
    const connection = connect(t);
    const statement = connection.prepare('CALL copy_clob(?, ?)');
    statement.exec(['0123456789']);
    const [cursor, bound] = [false, true].map((resultSetCanBind) => {
        const resultSet = connect(t, { resultSetCanBind }).prepare("SELECT CAST('0123456789' AS VARCHAR) AS s").execQuery();
        resultSet.next();
        return resultSet;
    });
    for (const [object, index] of [[statement, 1], [cursor, 0], [bound, 0]]) {
        const buffer = new Uint8Array(10);
        const reading = call(object, 'getData', index, 0, buffer, 0, 10);
        structuredClone(buffer.buffer, { transfer: [buffer.buffer] });
        await assert.rejects(reading, addonError(-20002, /not large enough/));
    }
});

test('a value is not delivered once another execution has started', async (t) => {
    const statement = connect(t).prepare('CALL copy_text(?, ?)');
    statement.exec(['old']);
    const reading = call(statement, 'getParameterValue', 1);
    statement.exec(['new']);
    await assert.rejects(reading, addonError(-20038));
});

testBothWays('pieces become the value of the next execution, and of that one only', async (t, run) => {
    const { statement, stored } = prepareInsert(t);
    assert.equal(await run(statement, 'exec', [1, { SendParameterData: 'TRUE' }]), 0);
    assert.equal(await run(statement, 'getParameterValue', 1), null);
    assert.equal(await run(statement, 'sendParameterData', 1, piece('ab')), undefined);
    await run(statement, 'sendParameterData', 1, new Uint16Array([0x6463]));
    assert.deepEqual([statement.getParameterLength(0), statement.isParameterNull(0)], [0, false]);
    assert.equal(await run(statement, 'getParameterValue', 0), null);
    assert.equal(await run(statement, 'exec', [1, STREAMED]), 1);
    await run(statement, 'exec', [2, 'whole']);

    await run(statement, 'sendParameterData', 1, piece('query'));
    (await run(statement, 'execQuery', [3, STREAMED])).close();
    await run(statement, 'exec', [4, 'whole']);

    await run(statement, 'sendParameterData', 1, piece('lost to a batch'));
    await run(statement, 'execBatch', [[5, 'batch']]);
    await run(statement, 'exec', [6, 'whole']);

    await run(statement, 'sendParameterData', 1, piece('lost to a failure'));
    await assert.rejects(run(statement, 'exec', [1, STREAMED]), { message: /UNIQUE/ });
    await run(statement, 'exec', [7, 'whole']);

    await run(statement, 'sendParameterData', 1, piece('kept'));
    await assert.rejects(run(statement, 'exec', [8]), addonError(-20014));
    await run(statement, 'exec', [8, null]);
    assert.deepEqual(
        stored().map(([, body]) => body),
        ['abcd', 'whole', 'query', 'whole', 'batch', 'whole', 'whole', 'kept'],
    );
});

testBothWays('an execution that is repeated without its pieces fails once, and then announces them', async (t, run) => {
    const { connection, statement, stored } = prepareInsert(t);
    const upload = () => run(statement, 'sendParameterData', 1, piece('upload'));
    const losses = {
        'a failure': async (method) => {
            failNext(connection, 'vexel_execute');
            await assert.rejects(run(statement, method, [1, STREAMED]), INJECTED);
        },
        'a batch': () => run(statement, 'execBatch', [[null, 'batch']]),
        'a failed piece': async (method) => {
            failNext(connection, 'vexel_send_param_data');
            await assert.rejects(upload(), INJECTED);
            await assert.rejects(run(statement, method, [1, STREAMED]), RUN_FAILED);
        },
    };
    for (const [name, lose] of Object.entries(losses)) {
        for (const method of ['exec', 'execQuery']) {
            connection.exec('DELETE FROM t');
            await upload();
            await lose(method);
            await assert.rejects(run(statement, method, [1, STREAMED]), addonError(-20003, /send them again$/), name);
            assert.equal(await run(statement, 'exec', [1, STREAMED]), 0);
            await upload();
            await run(statement, 'exec', [1, STREAMED]);

            await upload();
            await lose(method);
            await run(statement, 'exec', [2, 'whole']);
            assert.equal(await run(statement, 'exec', [3, STREAMED]), 0);
            assert.deepEqual(
                stored().filter(([id]) => id !== null),
                [
                    [1, 'upload'],
                    [2, 'whole'],
                ],
            );
        }
    }
});

testBothWays('an empty piece is sent only as the first', async (t, run) => {
    const { connection, statement, stored } = prepareInsert(t);
    const before = callCount(connection, 'vexel_send_param_data');
    for (const empty of [null, undefined, Buffer.alloc(0)]) {
        await run(statement, 'sendParameterData', 1, empty);
    }
    await run(statement, 'exec', [1, STREAMED]);
    assert.equal(callCount(connection, 'vexel_send_param_data') - before, 1);
    assert.deepEqual(stored(), [[1, '']]);
});

testBothWays('a failed piece fails its run, and no other', async (t, run) => {
    const { connection, statement, stored } = prepareInsert(t);
    for (const method of ['exec', 'execQuery']) {
        await run(statement, 'sendParameterData', 1, piece('start'));
        failNext(connection, 'vexel_send_param_data');
        await assert.rejects(run(statement, 'sendParameterData', 1, piece('middle')), INJECTED);
        await assert.rejects(run(statement, 'sendParameterData', 1, piece('end')), RUN_FAILED);
        await assert.rejects(run(statement, method, [1, STREAMED]), RUN_FAILED);
    }
    failNext(connection, 'vexel_reset');
    await assert.rejects(run(statement, 'sendParameterData', 1, piece('start')), INJECTED);
    await assert.rejects(run(statement, 'sendParameterData', 1, piece('end')), RUN_FAILED);
    await run(statement, 'execBatch', [[1, 'batch']]);

    await run(statement, 'sendParameterData', 1, piece('good'));
    await run(statement, 'exec', [2, STREAMED]);
    assert.deepEqual(stored(), [
        [1, 'batch'],
        [2, 'good'],
    ]);
});

test('the first piece closes an open result set, whose row it takes away', async (t) => {
    const observer = connect(t);
    const statement = connect(t).prepare("SELECT printf('%.*c', 100000, ?) AS body");
    const resultSet = statement.execQuery(['a']);
    resultSet.next();
    const before = callCount(observer, 'vexel_get_column');
    const reading = call(resultSet, 'getValue', 0);
    while (callCount(observer, 'vexel_get_column') === before) {
        // The work step gets a pointer into the library's row, which the after step is going to read.
    }
    statement.sendParameterData(0, piece('b'));
    await assert.rejects(reading, addonError(-20015, 'ResultSet is closed'));
    resultSet.close();
    assert.deepEqual(statement.exec([STREAMED]), [{ body: 'b'.repeat(100000) }]);
});

const MANY = Array.from({ length: 200 }, (_, index) => `${index},`);

/** Sends all at once; resolves to the error codes that occurred. */
async function sendMany(statement) {
    const outcomes = await Promise.allSettled(MANY.map((text) => call(statement, 'sendParameterData', 1, piece(text))));
    return outcomes.flatMap(({ reason }) => reason?.code ?? []);
}

testBothWays('Concurrent pieces keep their order, and exec waits for them', async (t, run) => {
    const { statement, stored } = prepareInsert(t);
    const sending = sendMany(statement);
    assert.equal(await run(statement, 'exec', [1, STREAMED]), 1);
    assert.deepEqual(await sending, []);
    assert.deepEqual(stored(), [[1, MANY.join('')]]);
});

testBothWays('Concurrent pieces under execQuery give the whole value or none', async (t, run) => {
    const { statement, stored } = prepareInsert(t);
    const sending = sendMany(statement);
    const outcome = await run(statement, 'execQuery', [1, STREAMED]).catch((error) => error);
    const [firstFailure] = await sending;
    if (firstFailure === undefined) {
        assert.deepEqual(stored(), [[1, MANY.join('')]]);
    } else {
        assert.deepEqual([firstFailure, outcome.message, stored()], [-20038, RUN_FAILED.message, []]);
    }
});

testBothWays('Concurrent pieces all complete when the statement or its connection goes', async (t, run) => {
    for (const end of ['drop', 'disconnect']) {
        const { connection, statement } = prepareInsert(t);
        const sending = sendMany(statement);
        await run(end === 'drop' ? statement : connection, end);
        const [first, ...later] = await sending;
        assert.ok([undefined, -20001, -20006].includes(first), `${first}`);
        assert.ok(later.every((code) => code === -20003));
    }
});
