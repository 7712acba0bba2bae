'use strict';

const assert = require('node:assert/strict');
const { test } = require('node:test');
const { driver, connect, testBothWays, addonError, scalar, inNewProcess } = require('./fixture');

/** The properties that have reached the database library, as "key=value". */
function received(connection) {
    return JSON.parse(scalar(connection, 'SELECT property_log()')).map(([key, value]) => `${key}=${value}`);
}

test('passes on all properties but its own, each as one', (t) => {
    const cases = [
        [' FOO = 1 ;locale=de;Pooling=maybe;resultSetCanBind=no;bar=;', ['FOO=1', 'bar=']],
        ["PWD={x;HOST=evil};UID='u;v';a=\"'\";b={ c }", ['PWD=x;HOST=evil', 'UID=u;v', "a='", 'b= c ']],
        [{ uid: 'u;host=evil', pwd: '}; %', CLIENT: 'c', 'k;=': 1 }, ['uid=u;host=evil', 'pwd=}; %', 'k;==1']],
        [{ a: 1.5, b: true, c: null, 7: 7, __proto__: { d: 2 } }, ['7=7', 'a=1.500000', 'b=true', 'c=', 'd=2']],
        [`${'k'.repeat(511)}=1`, [`${'k'.repeat(511)}=1`]],
    ];
    for (const [parameters, expected] of cases) {
        assert.deepEqual(received(connect(t, parameters)), ['DATATRUNCATIONERROR=FALSE', ...expected, 'CHARSET=UTF-8']);
    }
    for (const malformed of ["pwd='ab;databaseName=x.db", 'a={1}x;encrypt=true']) {
        assert.throws(() => connect(t, malformed), { code: -20040, message: 'Invalid connection string.' });
    }
});

test('new parameters replace the old ones, but keep the settings that they do not name', (t) => {
    const connection = connect(t, { host: 'old', pwd: 'secret', dataTruncationError: 'yes' });
    connection.disconnect();
    connection.connect({ host: 'new' });
    assert.deepEqual(received(connection), ['DATATRUNCATIONERROR=TRUE', 'host=new', 'CHARSET=UTF-8']);
});

test('a key that is too long is thrown, callback or not, by every later connect', () => {
    for (const parameters of [`${'k'.repeat(512)}=1`, { ['k'.repeat(512)]: 1 }]) {
        const connection = driver.createConnection(parameters);
        assert.throws(() => connection.connect(assert.fail), addonError(-20040, 'Invalid connection string.'));
        assert.throws(() => connection.connect('a=1'), addonError(-20040));
    }
});

testBothWays('refuses parameters that the library would see only a part of', async (t, run) => {
    t.after(() => driver.__resetPoolTypeFlag());
    const refusal = addonError(-20040, 'Invalid connection string.');
    for (const parameters of ['UID=u\0;ENCRYPT=true', { UID: 'admin\0x' }, { 'UID\0x': 'admin' }]) {
        await assert.rejects(run(driver.createConnection(), 'connect', parameters), refusal);
        await assert.rejects(run(driver.createPool(parameters), 'getConnection'), refusal);
    }
});

test('a name of the database that has no text is thrown, callback or not', (t) => {
    t.after(() => driver.__resetPoolTypeFlag());
    const refusal = (received) =>
        addonError(
            -20002,
            `Invalid value of the connection property 'databaseName': expected string, received ${received}.`,
        );
    for (const [name, type] of [
        [new URL('file:///tmp/todo.db'), 'object'],
        [Buffer.from('todo.db'), 'buffer'],
        [() => 'todo.db', 'function'],
    ]) {
        for (const parameters of [{ databaseName: name }, { DATABASENAME: name, locale: {} }]) {
            assert.throws(() => driver.createConnection(parameters), refusal(type));
            assert.throws(() => driver.createConnection().connect(parameters), refusal(type));
            assert.throws(() => driver.createConnection().connect(parameters, assert.fail), refusal(type));
            assert.throws(() => driver.createPool(parameters), refusal(type));
        }
    }
    connect(t, { databaseName: undefined, DATABASENAME: null, client: {} });
});

test('what a getter throws reaches the caller', (t) => {
    const hostile = {
        get host() {
            throw new RangeError('mine');
        },
    };
    assert.throws(() => driver.createConnection(hostile), RangeError);
    assert.throws(() => driver.createConnection().connect(hostile, assert.fail), RangeError);
    assert.throws(() => connect(t).execInternal('SELECT 1', null, hostile, assert.fail), RangeError);
    assert.throws(() => connect(t).cancel(hostile, assert.fail), RangeError);
});

testBothWays('the isolation level is applied by clean', async (t, run) => {
    for (const level of ['serializable', 'Read Uncommitted', 2]) {
        await run(connect(t, { ISOLATIONLEVEL: level }), 'clean');
    }
    await assert.rejects(run(connect(t, 'isolationLevel=8'), 'clean'), { sqlState: 'HY024' });
});

test('the limit of a result does not wrap', (t) => {
    const select = (limit) => connect(t, { resultSetArrayLimitMB: limit }).exec('SELECT zeroblob(1500000)');
    for (const limit of [0, 2, 2048, 4097, 2 ** 32 + 1]) {
        assert.equal(select(limit).length, 1);
    }
    for (const limit of [1, -1, -4096]) {
        assert.throws(() => select(limit), addonError(-20024));
    }
});

test('only the text "true" switches an execute option on', (t) => {
    const connection = connect(t);
    connection.exec('CREATE TABLE t (n INTEGER)');
    connection.exec('INSERT INTO t VALUES (1)');
    assert.deepEqual(connection.exec('SELECT n FROM t', null, { NESTTABLES: 'True' }), [{ t: { n: 1 } }]);
    assert.deepEqual(connection.exec('SELECT n FROM t', null, { nestTables: 1 }), [{ n: 1 }]);
});

test("OLDTHREADPOOL moves the process's calls to the event loop's own pool", () => {
    inNewProcess(async ({ driver, call }, assert) => {
        const connection = driver.createConnection();
        await call(connection, 'connect', 'OLDTHREADPOOL=yes');
        assert.deepEqual(await call(connection, 'exec', 'SELECT 1 AS n'), [{ n: 1 }]);
        await assert.rejects(call(connection, 'connect'), { code: -20004 });
        await call(connection, 'disconnect');
        assert.equal(driver.getThreadCount(), 2);
    });
});
