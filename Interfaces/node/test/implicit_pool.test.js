'use strict';

const assert = require('node:assert/strict');
const { test, afterEach } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { driver, databaseFile, testBothWays, addonError, scalar, failNext, inNewProcess } = require('./fixture');

const observer = driver.createConnection();
const pooledCount = (text) => observer.getPooledConnectionCount(text);
const sessionOf = (connection) => scalar(connection, 'SELECT session_number()');

function open(parameters) {
    const connection = driver.createConnection(parameters);
    connection.connect();
    return connection;
}

/** Connects and disconnects; the session that it was. */
function visit(parameters) {
    const connection = open(parameters);
    const session = sessionOf(connection);
    connection.disconnect();
    return session;
}

function openAllThenClose(...parameterSets) {
    parameterSets.map(open).forEach((connection) => connection.disconnect());
}

afterEach(() => {
    driver.__resetPoolTypeFlag();
    assert.equal(driver.getOpenConnectionCount(), 0);
});

testBothWays('parks a session, hands out the newest first, and clears', async (t, run) => {
    const [older, newer] = [open('POOLING=TRUE'), open('POOLING=TRUE')];
    const session = sessionOf(newer);
    await run(older, 'disconnect');
    await run(newer, 'disconnect');
    assert.deepEqual([pooledCount(), driver.getOpenConnectionCount()], [2, 2]);

    await run(older, 'connect');
    assert.equal(sessionOf(older), session);
    assert.deepEqual([pooledCount(), driver.getOpenConnectionCount()], [1, 2]);
    older.exec("SELECT raise_warning(1, 'for the new user')");
    assert.deepEqual([older.getWarnings().length, newer.getWarnings().length], [1, 0]);
    await run(older, 'disconnect');

    assert.equal(await run(observer, 'clearPool'), 2);
    assert.equal(await run(observer, 'clearPool'), 0);
});

test('a session goes only to the same parameters', () => {
    const text = (rest) => `POOLING=1;${rest}`;
    const object = (rest) => ({ POOLING: 1, ...rest });
    const cases = [
        [text('a=1'), text(" a = '1' "), true],
        [text('a=1'), text('A=1'), false],
        [text('a=1'), object({ a: 1 }), false],
        [text('a={1;b=2}'), text('a=1;b=2'), false],
        [object({ a: '1;b=2' }), object({ a: 1, b: 2 }), false],
        [object({ 'a=1;b': 2 }), object({ a: 1, b: 2 }), false],
        [text('SESSIONVARIABLE:U=alice'), text('SESSIONVARIABLE:U=alice'), true],
        [text('SESSIONVARIABLE:U=alice'), text('SESSIONVARIABLE:U=bob'), false],
        [object({ 'sessionVariable:U': 'alice' }), object({}), false],
        [text('UID=u;PWD=p'), text('UID=U;PWD=p'), false],
        [text('poolKey=k;UID=u;PWD={p;q}'), text("poolKey=k;pwd='p;q';UID=U"), true],
        [text('poolKey=k;UID=u;PWD=p'), text('poolKey=k;UID=u;PWD=P'), false],
        [text('poolKey=k;UID=u;PWD=p'), text('poolKey=k;UID=v;PWD=p'), false],
        [text('poolKey=k;UID={u;UID=v};PWD=p'), text('poolKey=k;UID={w;UID=v};PWD=p'), false],
    ];
    for (const [first, second, isShared] of cases) {
        assert.equal(visit(first) === visit(second), isShared, JSON.stringify([first, second]));
        observer.clearPool();
    }
});

test('counts the sessions of a connection string in any case and without its session variables', () => {
    openAllThenClose('POOLING=1;a={x;y};SESSIONVARIABLE:U=1', 'POOLING=1;a={x;y}', 'POOLING=1;', { POOLING: 1 });
    assert.equal(pooledCount(), 4);
    assert.equal(pooledCount('pooling=1;sessionVariable:V={;};A={X;Y}'), 2);
    assert.equal(pooledCount('POOLING=1;'), 1);
    assert.equal(pooledCount('POOLING=1'), 0);
});

test('closes what the limit of a key or of the process leaves no room for', () => {
    const user = (name) => `POOLING=1;MAXPOOLSIZE=2;poolKey=k;UID=${name}`;
    openAllThenClose(user('a'), user('b'), user('c'), 'POOLING=1;MAXPOOLSIZE=1', 'POOLING=1;MAXPOOLSIZE=1');
    assert.equal(pooledCount(), 3);
    driver.setConnectionPoolLimit(4);
    openAllThenClose('POOLING=1', 'POOLING=1');
    assert.deepEqual([pooledCount(), driver.getOpenConnectionCount()], [4, 4]);
});

test('closes sessions that are too old or have been idle for too long', async () => {
    const aging = open('POOLING=1;CONNECTIONLIFETIME=1');
    openAllThenClose('POOLING=1;MAXPOOLEDIDLETIME=1', 'POOLING=1', 'POOLING=1;CONNECTIONLIFETIME=1');
    await sleep(1050);
    aging.disconnect();
    driver.__toggleExpiredPooledConnectionReleaseFeature(false);
    if (pooledCount() > 2) {
        visit('POOLING=1;CONNECTIONLIFETIME=1'); // Its age counts from the first connect.
    }
    assert.equal(pooledCount(), 2);

    visit('POOLING=1');
    assert.equal(pooledCount(), 2);
    driver.__toggleExpiredPooledConnectionReleaseFeature(true);
    visit('POOLING=1');
    assert.deepEqual([pooledCount(), driver.getOpenConnectionCount()], [1, 1]);
});

test('the next user finds neither the transaction nor the auto-commit mode of the last', (t) => {
    for (const cleanupWhenReturnToPool of [true, false]) {
        const parameters = { POOLING: true, DATABASENAME: databaseFile(t), cleanupWhenReturnToPool };
        const first = open(parameters);
        first.exec('CREATE TABLE t (n INTEGER)');
        first.setAutoCommit(false);
        first.exec('INSERT INTO t VALUES (1)');
        first.disconnect();
        const second = open(parameters);
        second.exec('INSERT INTO t VALUES (2)');
        second.setAutoCommit(false);
        second.exec('INSERT INTO t VALUES (3)');
        second.setAutoCommit(true);
        second.disconnect();
        first.connect();
        assert.deepEqual(first.exec('SELECT n FROM t'), [{ n: 2 }, { n: 3 }]);
        first.disconnect();
    }
});

testBothWays('a session that cannot be cleaned is closed, unless no cleaning is wanted', async (t, run) => {
    const cleaned = open('POOLING=1');
    failNext(cleaned, 'vexel_rollback');
    await assert.rejects(run(cleaned, 'disconnect'), { code: -77 });
    assert.deepEqual([cleaned.state(), pooledCount()], ['disconnected', 0]);

    const uncleaned = open('POOLING=1;cleanupWhenReturnToPool=false');
    failNext(uncleaned, 'vexel_rollback');
    await run(uncleaned, 'disconnect');
    assert.equal(pooledCount(), 1);

    const rolledBack = open('POOLING=1;cleanupWhenReturnToPool=false;poolKey=other');
    rolledBack.setAutoCommit(false);
    failNext(rolledBack, 'vexel_set_transaction_isolation');
    await run(rolledBack, 'disconnect');
    assert.equal(pooledCount(), 2);
});

testBothWays('a connect whose auto-commit mode is refused says so and stays connected', async (t, run) => {
    const connection = open('POOLING=1');
    failNext(connection, 'vexel_set_autocommit');
    connection.disconnect();
    await assert.rejects(run(connection, 'connect'), { code: -77 });
    assert.deepEqual([connection.state(), driver.getOpenConnectionCount()], ['connected', 1]);
    connection.disconnect();
});

testBothWays('the two styles of pooling exclude each other', async (t, run) => {
    visit('POOLING=1');
    assert.throws(() => driver.createPool(''), addonError(-20033));
    driver.__resetPoolTypeFlag();
    driver.createPool('');
    await assert.rejects(run(driver.createConnection(), 'connect', 'POOLING=1'), addonError(-20034));
    visit('POOLING=0');
});

test('makes room under the limit of open connections, and remembers a failed disconnect', () => {
    inNewProcess(
        ({ driver, failNext, addonError }, assert) => {
            const [first, second] = [driver.createConnection('POOLING=1'), driver.createConnection('POOLING=on')];
            first.connect();
            assert.throws(() => second.connect(), addonError(-20023, 'Too many connections'));
            first.disconnect();
            second.connect();
            assert.deepEqual([second.getPooledConnectionCount(), driver.getOpenConnectionCount()], [0, 1]);

            failNext(second, 'vexel_disconnect');
            second.disconnect();
            assert.throws(() => second.clearPool(), { code: -77 });
            assert.throws(() => second.clearPool(), { code: -77 });
            assert.equal(driver.getOpenConnectionCount(), 0);
        },
        { ZQB_NODEJS_MAX_OPEN_CONNECTIONS: '1' },
    );
});
