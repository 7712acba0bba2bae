'use strict';

// Which call runs when, and on how many threads.

const assert = require('node:assert/strict');
const { test } = require('node:test');
const { call, connect, databaseFile, driver, inNewProcess, occupyWorker, scalar, until } = require('./fixture');

/** Resolves once the calls of `key` are running, blocked and not looked at in these numbers. */
function untilCounts(key, ...expected) {
    const counts = () => [driver.getAsyncRunning(key), driver.getAsyncBlocked(key), driver.getAsyncWaiting(key)];
    return until(() => counts().every((count, index) => count === expected[index]));
}

const releaseAll = (releases) => Promise.all(releases.map((release) => release()));

test('the pool starts with the first call, in the size that the environment asks for', () => {
    const none = { ZQB_NODEJS_THREADPOOL_SIZE: undefined, UV_THREADPOOL_SIZE: undefined };
    for (const [env, workers] of [
        [{}, 24],
        [{ UV_THREADPOOL_SIZE: '3 or so' }, 3],
        [{ UV_THREADPOOL_SIZE: 3, ZQB_NODEJS_THREADPOOL_SIZE: 'many' }, 1],
    ]) {
        const output = inNewProcess(
            async ({ call, driver }, assert) => {
                assert.equal(driver.getThreadCount(), 2);
                await call(driver.createConnection(), 'connect', {});
                process.stdout.write(`${driver.getThreadCount() - 2}`);
            },
            { ...none, ...env },
        );
        assert.equal(Number(output), workers);
    }
});

test('Concurrent connections each keep the order of their calls while the limits change', async (t) => {
    const numbers = Array.from({ length: 100 }, (_, index) => index);
    const connections = ['', '', 'a', 'a', 'a', 'b'].map((threadPoolKey) => connect(t, { threadPoolKey }));
    t.after(() => ['', 'a'].forEach((key) => driver.unsetThreadPoolLimit(key)));
    await Promise.all(
        connections.map(async (connection) => {
            connection.exec('CREATE TABLE t (n INTEGER)');
            const answered = [];
            const insert = async (n) => {
                await call(connection, 'exec', 'INSERT INTO t (n) VALUES (?)', [n]);
                driver.setThreadPoolLimit(n % 3, n % 2 === 0 ? 'a' : '');
                answered.push(n);
            };
            await Promise.all(numbers.map(insert));
            assert.deepEqual(answered, numbers);
            assert.equal(scalar(connection, 'SELECT count(*) FROM t WHERE rowid = n + 1'), numbers.length);
        }),
    );
});

test('connections without a key run side by side, whatever the default limit', async (t) => {
    driver.setThreadPoolLimit(1);
    t.after(() => driver.unsetThreadPoolLimit());
    const releases = Array.from({ length: 5 }, () => occupyWorker());
    await untilCounts('', 5, 0, 0);
    await releaseAll(releases);
    await untilCounts('', 0, 0, 0);
});

test('a key runs as many calls as its own limit allows, or else the default one', async () => {
    driver.setThreadPoolLimit(3);
    driver.setThreadPoolLimit(2, 'k');
    const releases = Array.from({ length: 5 }, () => occupyWorker({ threadPoolKey: 'k' }));
    await untilCounts('k', 2, 3, 0);
    await untilCounts('', 2, 3, 0);
    await untilCounts('other', 0, 0, 0);

    driver.unsetThreadPoolLimit('k');
    await untilCounts('', 3, 2, 0);
    driver.unsetThreadPoolLimit();
    await untilCounts('', 5, 0, 0);
    await releaseAll(releases);
    await untilCounts('k', 0, 0, 0);
});

test('a call under a new key gets its turn behind those from before the reconnect', async (t) => {
    driver.setThreadPoolLimit(1, 'old');
    t.after(() => driver.unsetThreadPoolLimit('old'));
    const release = occupyWorker({ threadPoolKey: 'old' });
    const connection = connect(t, { threadPoolKey: 'old' });
    const answered = [];
    const ask = (n) => call(connection, 'commit').finally(() => answered.push(n));

    const first = assert.rejects(ask(1), { code: -20006 });
    connection.disconnect();
    connection.connect({ threadPoolKey: 'new' });
    const second = ask(2);
    await until(() => driver.getAsyncWaiting('') === 0);
    await Promise.all([release(), first, second]);
    assert.deepEqual(answered, [1, 2]);
});

test('a commit without a callback needs no worker for the calls before it', (t) => {
    for (const oldThreadPool of [false, true]) {
        inNewProcess(
            async ({ call, connect }) => {
                const parameters = JSON.parse(process.env.PARAMETERS);
                const [connection, waiter] = [1, 2].map(() => connect({ after: () => {} }, parameters));
                connection.exec('CREATE TABLE t (n INTEGER)');
                connection.setAutoCommit(false);
                connection.exec('INSERT INTO t VALUES (1)');
                const calls = [waiter, connection].map((each) => call(each, 'exec', 'INSERT INTO t VALUES (2)'));
                connection.commit(); // The only worker waits for the lock that this releases.
                await Promise.all(calls);
            },
            {
                PARAMETERS: JSON.stringify({ databaseName: databaseFile(t), oldThreadPool }),
                UV_THREADPOOL_SIZE: 1,
                ZQB_NODEJS_DEADLOCK_PREVENTION_ENABLED: 0,
            },
        );
    }
});

test('when all workers are stuck a temporary one helps out, unless that is switched off', () => {
    inNewProcess(
        async ({ call, driver, occupyWorker, until }, assert) => {
            const connection = driver.createConnection();
            connection.connect({ DLCHECKINTERVAL: 1 });
            driver.__runCallbacks(); // a drain that finds the pool idle puts the interval in force
            const release = occupyWorker();
            const connectWith = (parameters) => driver.createConnection().connect(parameters);

            // At first the environment has switched it off.
            for (const [switchOff, switchOn] of [
                [() => {}, () => driver.setDeadlockPreventionEnabled(true)],
                [() => driver.setDeadlockPreventionEnabled('off'), () => connectWith({ PREVENTDEADLOCK: true })],
                [() => connectWith({ PREVENTDEADLOCK: 'no' }), () => driver.setDeadlockPreventionEnabled('1')],
            ]) {
                switchOff();
                await until(() => driver.getAsyncRunning('') === 1);
                const answer = call(connection, 'commit');
                await new Promise((resolve) => setTimeout(resolve, 50));
                assert.equal(driver.getAsyncWaiting(''), 1);
                switchOn();
                await answer;
                await until(() => driver.getThreadCount() === 3);
            }
            await release();
        },
        { ZQB_NODEJS_THREADPOOL_SIZE: 1, ZQB_NODEJS_DEADLOCK_PREVENTION_ENABLED: 'whatever' },
    );
});

test('a cancel or abort with a callback waits for no worker', () => {
    inNewProcess(
        async ({ call, connect, driver, until }, assert) => {
            const [running, waiting] = [1, 2].map(() => connect({ after: () => {} }));
            for (const method of ['cancel', 'abort']) {
                const calls = [running, waiting].map((each) => call(each, 'exec', 'SELECT sleep_ms(600000)'));
                await until(() => driver.getAsyncRunning('') === 1);
                await Promise.all([call(running, method), assert.rejects(calls[0], { code: -10001 })]);
                await until(() => driver.getAsyncRunning('') === 1);
                await Promise.all([call(waiting, method), assert.rejects(calls[1], { code: -10001 })]);
            }
        },
        { ZQB_NODEJS_THREADPOOL_SIZE: 1, ZQB_NODEJS_DEADLOCK_PREVENTION_ENABLED: 'off' },
    );
});

test('dynamic workers come as they are needed, up to their limit', () => {
    inNewProcess(
        async ({ driver, occupyWorker, until }, assert) => {
            const releases = [];
            const occupy = (count, parameters) =>
                releases.push(...Array.from({ length: count }, () => occupyWorker(parameters)));
            const expectRunning = async (count, waiting) => {
                await until(() => driver.getAsyncRunning('') >= count);
                assert.deepEqual([driver.getThreadCount() - 2, driver.getAsyncWaiting('')], [count, waiting]);
            };
            occupy(6);
            await expectRunning(3, 3); // the limit of the environment
            driver.setDynamicThreadLimit(-1);
            occupy(1);
            await expectRunning(4, 3); // as many as fixed ones
            driver.setDynamicThreadsEnabled('off');
            driver.setDynamicThreadLimit(0);
            occupy(1);
            await expectRunning(4, 4);
            driver.setDynamicThreadsEnabled(true);
            occupy(1);
            await expectRunning(9, 0);

            // Calls that a lifted limit releases need workers too.
            driver.setThreadPoolLimit(1, 'k');
            occupy(3, { threadPoolKey: 'k' });
            await until(() => driver.getAsyncBlocked('k') === 2);
            occupy(1); // for the worker that has found them blocked
            await expectRunning(11, 0);
            driver.unsetThreadPoolLimit('k');
            await expectRunning(13, 0);
            await Promise.all(releases.map((release) => release()));
        },
        {
            ZQB_NODEJS_THREADPOOL_SIZE: 2,
            ZQB_NODEJS_DEADLOCK_PREVENTION_ENABLED: 'off',
            ZQB_NODEJS_DYNAMIC_THREADS_ENABLED: 'On',
            ZQB_NODEJS_DYNAMIC_THREADS_LIMIT: 1,
        },
    );
});
