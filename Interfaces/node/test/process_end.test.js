'use strict';

// The stop of all work, and the end of the process.

const assert = require('node:assert/strict');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { IGNORING_LEAKS, connect, databaseFile, inNewProcess, scalar, withBareAddon } = require('./fixture');

test('an exit waits for the Concurrent statements of all three kinds of worker', (t) => {
    // A file for each: at the end, the statements get only a second more to wait for each other's locks.
    const databases = [1, 2, 3].map(() => databaseFile(t));
    const connections = databases.map((databaseName) => connect(t, { databaseName }));
    connections.forEach((each) => each.exec('CREATE TABLE t (n INTEGER)'));
    const output = inNewProcess(
        ({ driver }) => {
            const open = (databaseName) => {
                const connection = driver.createConnection();
                connection.connect({ databaseName, DLCHECKINTERVAL: 1 });
                return connection;
            };
            const databases = JSON.parse(process.env.DATABASES);
            const writers = databases.map(open);
            driver.__runCallbacks(); // puts the interval in force
            // The write locks hold them up until the exit has begun.
            const holders = databases.map(open);
            holders.forEach((each) => each.setAutoCommit(false));
            holders.forEach((each) => each.exec('DELETE FROM t'));
            process.prependListener('exit', () => holders.forEach((each) => each.rollback()));

            writers.forEach((each) => each.exec('INSERT INTO t VALUES (sleep_ms(20))', console.log));
            while (driver.getAsyncWaiting('') > 0);
            process.exit(0);
        },
        {
            ...IGNORING_LEAKS,
            DATABASES: JSON.stringify(databases),
            ZQB_NODEJS_THREADPOOL_SIZE: 1,
            ZQB_NODEJS_DYNAMIC_THREADS_ENABLED: 1,
        },
    );
    assert.equal(output, '');
    assert.deepEqual(
        connections.map((each) => scalar(each, 'SELECT count(*) FROM t')),
        [1, 1, 1],
    );
});

test('an exit does not wait for a lock that nobody can release any more', (t) => {
    const DATABASE = databaseFile(t);
    inNewProcess(
        ({ driver, until }) => {
            const [holder, waiter] = [1, 2].map(() => driver.createConnection());
            [holder, waiter].forEach((each) => each.connect({ databaseName: process.env.DATABASE }));
            waiter.exec('PRAGMA busy_timeout = 600000');
            holder.exec('CREATE TABLE t (n INTEGER)');
            holder.setAutoCommit(false);
            holder.exec('INSERT INTO t VALUES (1)');
            waiter.exec('INSERT INTO t VALUES (2)', () => {});
            while (driver.getAsyncRunning('') === 0);
            process.exit(0);
        },
        { ...IGNORING_LEAKS, DATABASE },
    );
    assert.equal(scalar(connect(t, { databaseName: DATABASE }), 'SELECT count(*) FROM t'), 0);
});

test('the stop drops what has not started, ends the waits for it, and lets the process end', () => {
    const output = inNewProcess(
        ({ driver, scalar }, assert) => {
            const pool = driver.createPool({}, { maxConnectedOrPooled: 1, maxWaitTimeoutIfPoolExhausted: 600_000 });
            const connection = pool.getConnection();
            connection.exec('CREATE TABLE t (b BLOB)');
            const [executed, streamed] = [1, 2].map(() => connection.prepare('INSERT INTO t (b) VALUES (?)'));

            pool.getConnection((error) => console.log(error.code)); // takes up the only worker
            while (driver.getAsyncRunning('') === 0);
            executed.exec([null], assert.fail);
            streamed.sendParameterData(0, Buffer.from('x'), assert.fail);
            driver.__stopAllWork();
            driver.__stopAllWork();

            connection.commit(assert.fail);
            connection.prepare(5, assert.fail);
            assert.throws(() => streamed.exec([{ sendParameterData: true }]), { sqlState: 'HY000' });
            executed.drop();
            assert.equal(scalar(connection, 'SELECT count(*) FROM t'), 0);
            assert.equal(driver.getThreadCount(), 2);
        },
        { ZQB_NODEJS_THREADPOOL_SIZE: 1, ZQB_NODEJS_DEADLOCK_PREVENTION_ENABLED: 0, NO_COLOR: 1 },
    );
    assert.equal(output, '-20035\n');
});

test('a normal end leaves all that was written in the database file itself', (t) => {
    for (const isPoolExplicit of [true, false]) {
        for (const disconnectsAtExit of [true, false]) {
            const databaseName = databaseFile(t);
            inNewProcess(
                ({ driver }) => {
                    const { databaseName, isPoolExplicit, disconnectsAtExit } = JSON.parse(process.env.CASE);
                    const pool = isPoolExplicit && driver.createPool({ databaseName });
                    const connection = pool ? pool.getConnection() : driver.createConnection();
                    pool || connection.connect({ databaseName, pooling: true });
                    connection.exec('PRAGMA journal_mode = WAL');
                    connection.exec('CREATE TABLE t (n INTEGER)');
                    disconnectsAtExit ? process.on('exit', () => connection.disconnect()) : connection.disconnect();
                },
                { CASE: JSON.stringify({ databaseName, isPoolExplicit, disconnectsAtExit }) },
            );
            assert.deepEqual(fs.readdirSync(path.dirname(databaseName)), [path.basename(databaseName)]);
        }
    }
});

test('an exception that nobody catches ends the process from within the drain', () => {
    const body = ({ driver }) => {
        const connection = driver.createConnection();
        connection.connect({});
        connection.commit(() => connection.missing());
        connection.exec('SELECT sleep_ms(50)', () => process.abort());
    };
    assert.throws(() => inNewProcess(body, IGNORING_LEAKS), { actual: 1, message: /missing is not a function/ });
});

test('the add-on stops by itself when its wrapper does not, with Concurrent calls in flight', () => {
    withBareAddon((addon) => {
        addon.__getPipe(); // nobody watches it, so nothing keeps the process alive
        addon.__loadDqapi(process.env.LIBRARY);
        const pool = addon.createPool({});
        for (let count = 0; count < 10; ++count) {
            const connection = pool.getConnection();
            const statement = connection.prepare('SELECT sleep_ms(20)');
            statement.execQueryInternal(undefined, undefined, () => {});
            statement.drop(() => {});
            connection.disconnect(() => {});
        }
    });
});
