'use strict';

const assert = require('node:assert/strict');
const { AsyncLocalStorage } = require('node:async_hooks');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const fixture = require('./fixture');

const { driver, call, testBothWays, addonError, argumentError, scalar, failNext, until, inNewProcess } = fixture;

const EXHAUSTED = addonError(-20035, 'Unable to create connection, the maxConnectedOrPool limit has been reached');
const FOR_EVER = 2 ** 31 - 1;

const sessionOf = (connection) => scalar(connection, 'SELECT session_number()');
const counts = (pool) => ({ pooled: pool.getPooledCount(), inUse: pool.getInUseCount() });

function createPool(t, properties, parameters = {}) {
    const pool = driver.createPool(parameters, properties);
    t.after(() => {
        pool.clear();
        assert.equal(driver.getOpenConnectionCount(), 0);
    });
    return pool;
}

/** Resolves once a request has begun to wait; `answer` is the promise of its connection. */
function startWaiting(pool) {
    return new Promise((waiting) => {
        const answer = new Promise((resolve, reject) => {
            pool.getConnection(
                (error, connection) => (error ? reject(error) : resolve(connection)),
                () => waiting({ answer }),
            );
        });
    });
}

testBothWays('reuses the newest session, drops the oldest when full, and clears only idle ones', async (t, run) => {
    const pool = createPool(t, { poolCapacity: 2 });
    const connections = [
        await run(pool, 'getConnection'),
        await run(pool, 'getConnection'),
        await run(pool, 'getConnection'),
    ];
    const sessions = connections.map(sessionOf);
    assert.deepEqual(counts(pool), { pooled: 0, inUse: 3 });
    await assert.rejects(run(connections[0], 'connect'), addonError(-20004));
    for (const connection of connections) {
        await run(connection, 'disconnect');
    }
    await assert.rejects(run(connections[0], 'connect'), addonError(-20030));
    assert.deepEqual([counts(pool), driver.getOpenConnectionCount()], [{ pooled: 2, inUse: 0 }, 2]);

    const reused = [await run(pool, 'getConnection'), await run(pool, 'getConnection')];
    assert.deepEqual(reused.map(sessionOf), [sessions[2], sessions[1]]);
    reused[0].disconnect();
    assert.equal(await run(pool, 'clear'), 1);
    assert.equal(sessionOf(reused[1]), sessions[1]);
    reused[1].disconnect();
});

test("gives the library's properties to the library and the driver's to the connection", (t) => {
    const cases = [
        [' UID=u ;PWD={x;pooling=1;LOCALE=y};resultSetArrayLimitMB=1;dynatrace=1', 'x;pooling=1;LOCALE=y'],
        [
            { UID: 'u', PWD: '};pooling=1', CLIENT: '};resultSetArrayLimitMB=0', resultSetArrayLimitMB: 1 },
            '};pooling=1',
        ],
    ];
    for (const [parameters, password] of cases) {
        const pool = createPool(t, null, parameters);
        const connection = pool.getConnection();
        const expected = [
            ['UID', 'u'],
            ['PWD', password],
            ['CHARSET', 'UTF-8'],
        ];
        assert.deepEqual(JSON.parse(scalar(connection, 'SELECT property_log()')), expected);
        assert.throws(() => connection.exec('SELECT zeroblob(1500000)'), addonError(-20024));
        connection.disconnect();
        pool.clear();
    }
});

testBothWays('refuses wrong arguments', async (t, run) => {
    const usage = 'createPool(conn_params[, pool_params])';
    assert.throws(() => driver.createPool(), argumentError(1, usage, 'string|object', 'undefined'));
    assert.throws(() => driver.createPool('', 5), argumentError(2, usage, 'string|object', 'number'));
    assert.throws(() => driver.createPool('', 'poolCapacity=-1'), addonError(-20032));
    for (const parameters of ['a=1; Pooling =false', { MAXPOOLSIZE: 1 }, 'connectionLiftTime=1', 'poolingCheck;a=1']) {
        assert.throws(() => driver.createPool(parameters), addonError(-20031));
    }
    const pool = createPool(t, undefined, 'CONNECTIONLIFETIME=1');
    const setUsage = 'setProperties(property_params|property_str)';
    assert.throws(() => pool.setProperties(5), argumentError(1, setUsage, 'string|object', 'number'));
    for (const method of ['getConnection', 'clear']) {
        await assert.rejects(run(pool, method, null), argumentError(1, `${method}([callback])`, 'function', 'null'));
    }
    await assert.rejects(run(new driver.ConnectionPool('pooling=1'), 'getConnection'), addonError(-20031));
});

test('changes all properties or none', (t) => {
    const pool = createPool(t);
    const connections = [pool.getConnection(), pool.getConnection(), pool.getConnection()];
    connections.slice(1).forEach((connection) => connection.disconnect());
    const refusals = [
        [
            { maxPooledIdleTime: 9, poolCapacity: 1 },
            "'poolCapacity': expected value 0 or >=2 (number of existing pooled connections), received 1.",
        ],
        [
            'maxConnectedOrPooled=2',
            "'maxConnectedOrPooled': expected value 0 or >=3 (number of existing pooled and in-use connections), received 2.",
        ],
        [{ maxWaitTimeoutIfPoolExhausted: -1 }, "'maxWaitTimeoutIfPoolExhausted': expected value >=0, received -1."],
        ['maxPooledIdleTime=abc', "'maxPooledIdleTime': expected number, received abc."],
        ['maxPooledIdleTime=1e10', "'maxPooledIdleTime': expected number, received 1e10."],
        [{ maxPooledIdleTime: '5' }, "'maxPooledIdleTime': expected number, received string."],
    ];
    for (const [properties, text] of refusals) {
        assert.throws(
            () => pool.setProperties(properties),
            addonError(-20032, `Invalid pool property value for ${text}`),
        );
    }
    assert.equal(
        pool.getProperties(),
        'poolCapacity=0;maxConnectedOrPooled=0;maxPooledIdleTime=0;maxWaitTimeoutIfPoolExhausted=0',
    );

    assert.equal(pool.setProperties(' MAXPOOLEDIDLETIME = 70.9 ;other=x;;maxConnectedOrPooled=3'), null);
    pool.setProperties({
        get poolCapacity() {
            return pool.getPooledCount();
        },
    });
    assert.equal(
        pool.getProperties(),
        'poolCapacity=2;maxConnectedOrPooled=3;maxPooledIdleTime=70;maxWaitTimeoutIfPoolExhausted=0',
    );
    connections[0].disconnect();
});

test('Concurrent requests stay within the limit', async (t) => {
    const pool = createPool(t, { maxConnectedOrPooled: 2 });
    const answers = await Promise.allSettled(Array.from({ length: 20 }, () => call(pool, 'getConnection')));
    const granted = answers.filter((answer) => answer.status === 'fulfilled');
    assert.equal(granted.length, 2);
    assert.throws(() => pool.getConnection(), EXHAUSTED);
    granted.forEach((answer) => answer.value.disconnect());
});

test('Concurrent users share few sessions without missing a turn', async (t) => {
    const pool = createPool(t, { maxConnectedOrPooled: 2, maxWaitTimeoutIfPoolExhausted: FOR_EVER });
    const sessions = new Set();
    async function useRepeatedly() {
        for (let round = 0; round < 30; ++round) {
            const connection = await call(pool, 'getConnection');
            sessions.add(sessionOf(connection));
            await call(connection, 'disconnect');
        }
    }
    await Promise.all(Array.from({ length: 8 }, useRepeatedly));
    assert.ok(sessions.size <= 2);
});

testBothWays('a request gives up when its time is over', async (t, run) => {
    const pool = createPool(t, { maxConnectedOrPooled: 1, maxWaitTimeoutIfPoolExhausted: 120 });
    const connection = pool.getConnection();
    const start = performance.now();
    await assert.rejects(run(pool, 'getConnection'), EXHAUSTED);
    assert.ok(performance.now() - start >= 119);
    connection.disconnect();
});

test('13 of 24 workers may wait, and each gets the connection in turn', async (t) => {
    const pool = createPool(t, { maxConnectedOrPooled: 1, maxWaitTimeoutIfPoolExhausted: FOR_EVER });
    const connection = pool.getConnection();
    const waiters = await Promise.all(Array.from({ length: 13 }, () => startWaiting(pool)));
    await assert.rejects(call(pool, 'getConnection'), EXHAUSTED);
    connection.disconnect();
    await Promise.all(waiters.map(async ({ answer }) => (await answer).disconnect()));
    assert.deepEqual(counts(pool), { pooled: 1, inUse: 0 });
});

test('a malformed text is refused, also where the pair is one that the driver keeps to itself', () => {
    assert.throws(() => driver.createPool("poolKey='a;databaseName=x.db"), addonError(-20040));
});

testBothWays('a failed request takes no place', async (t, run) => {
    const cases = [
        [{ DATABASENAME: '/no/such/folder/x' }, { sqlState: '08001' }],
        [{ ['k'.repeat(512)]: 1 }, addonError(-20040)],
    ];
    for (const [parameters, error] of cases) {
        const pool = createPool(t, { maxConnectedOrPooled: 1 }, parameters);
        await assert.rejects(run(pool, 'getConnection'), error);
        await assert.rejects(run(pool, 'getConnection'), error);
    }
});

testBothWays('the limit of open connections holds even beside an idle one', async (t, run) => {
    const pool = createPool(t);
    pool.getConnection().disconnect();
    driver.setOpenConnectionLimit(1);
    await assert.rejects(run(pool, 'getConnection'), addonError(-20023));
    driver.setOpenConnectionLimit(0);
});

testBothWays('a session comes back clean or not at all', async (t, run) => {
    const pool = createPool(t, { maxConnectedOrPooled: 1 });
    const first = pool.getConnection();
    first.exec('CREATE TABLE t (n INTEGER)');
    first.setAutoCommit(false);
    first.exec('INSERT INTO t VALUES (1)');
    await run(first, 'disconnect');

    const second = pool.getConnection();
    second.exec('INSERT INTO t VALUES (2)');
    second.rollback();
    assert.deepEqual(second.exec('SELECT n FROM t'), [{ n: 2 }]);
    failNext(second, 'vexel_rollback');
    await assert.rejects(run(second, 'disconnect'), { code: -77 });
    assert.deepEqual(counts(pool), { pooled: 0, inUse: 0 });

    const third = pool.getConnection();
    failNext(third, 'vexel_disconnect');
    third.disconnect();
    await assert.rejects(run(pool, 'clear'), { code: -77 });
    assert.equal(await run(pool, 'clear'), 0);
});

test('closes sessions that have been idle for too long', async (t) => {
    const pool = createPool(t, { maxPooledIdleTime: 1 });
    const first = pool.getConnection();
    const session = sessionOf(first);
    first.disconnect();
    await sleep(1050);
    const second = pool.getConnection();
    assert.notEqual(sessionOf(second), session);
    second.disconnect();
});

test('a collected connection makes room for a waiter, also with a statement', async (t) => {
    const pool = createPool(t, { maxConnectedOrPooled: 1, maxWaitTimeoutIfPoolExhausted: FOR_EVER });
    const kept = [pool.getConnection().prepare('SELECT 1')];
    const { answer } = await startWaiting(pool);
    answer.then((connection) => kept.push(connection));
    kept.length = 0;
    await until(() => kept.length > 0, { collect: true });
    assert.deepEqual(counts(pool), { pooled: 0, inUse: 1 });
    kept[0].disconnect();
});

test('a pool lives as long as a connection is out, and then closes its sessions', async () => {
    const connection = (() => driver.createPool({}).getConnection())();
    let turns = 0;
    await until(() => ++turns > 3, { collect: true });
    connection.disconnect();
    await until(() => driver.getOpenConnectionCount() === 0, { collect: true });
});

test('what a wait callback throws is an uncaught exception, and the request goes on', () => {
    const printed = inNewProcess(({ driver }) => {
        const pool = driver.createPool({}, { maxConnectedOrPooled: 1, maxWaitTimeoutIfPoolExhausted: 60_000 });
        const connection = pool.getConnection();
        process.once('uncaughtException', () => connection.disconnect());
        pool.getConnection(
            (error, next) => console.log(error ?? next.state()),
            () => {
                throw new RangeError('mine');
            },
        );
    });
    assert.equal(printed, 'connected\n');
});

test('a wait callback finds what its caller has in an AsyncLocalStorage', async (t) => {
    const pool = createPool(t, { maxConnectedOrPooled: 1, maxWaitTimeoutIfPoolExhausted: FOR_EVER });
    const connection = pool.getConnection();
    const storage = new AsyncLocalStorage();
    let store;
    const onWait = () => {
        store = storage.getStore();
        connection.disconnect();
    };
    const next = await new Promise((resolve) => {
        storage.run('request', () => pool.getConnection((error, answer) => resolve(answer), onWait));
    });
    next.disconnect();
    assert.equal(store, 'request');
});

test('a waiting request does not hold up the end of the process', () => {
    inNewProcess(({ driver }) => {
        const pool = driver.createPool({}, { maxConnectedOrPooled: 1, maxWaitTimeoutIfPoolExhausted: 2 ** 31 - 1 });
        global.kept = pool.getConnection();
        pool.getConnection(
            () => {},
            () => driver.__stopAllWork(),
        );
    });
});
