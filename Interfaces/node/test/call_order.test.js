'use strict';

// Random programs that make their calls without waiting for the ones before, beside a model that knows only the order of
// the calls. With TALVO_PROGRAMS there are so many of them, from the seed TALVO_SEED on.

const assert = require('node:assert/strict');
const { test } = require('node:test');
const { connect, databaseFile, driver } = require('./fixture');

const { TALVO_PROGRAMS = 300, TALVO_SEED = 1 } = process.env;

const CANCELLED = -10001;
const REFUSALS = [-20001, -20006, -20016, -20053, -20055]; // the object is closed, or is being closed, cleaned, aborted

function randomFrom(seed) {
    let state = Math.imul(seed, 2654435761) >>> 0;
    const below = (bound) => {
        state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
        return Math.floor((state / 2 ** 32) * bound);
    };
    return { below, oneIn: (count) => below(count) === 0, pick: (list) => list[below(list.length)] };
}

// What a call does to the model when it succeeds
const nothing = () => {};
const commit = (model) => model.committed.push(...model.open.splice(0));
const rollBack = (model) => model.open.splice(0);
const insert = (row) => (model) => {
    model.open.push(row);
    model.autoCommit && commit(model);
};
const setAutoCommit = (on) => (model) => {
    model.autoCommit = on;
    on && commit(model);
};

/** Resolves to the calls that it has made: each with its effect, its error and whether it had to run. */
async function runProgram(connection, { below, oneIn, pick }) {
    const calls = [];
    const outstanding = new Map(); // the queued calls, with a promise of their callback
    let refuser; // the call because of which all others are refused for now
    let row = 0;

    /** `mustRun` is null where other threads decide. */
    const perform = (object, method, args, effect, mustRun = refuser === undefined) => {
        const call = { method, effect, mustRun };
        calls.push(call);
        if (method === 'setAutoCommit' || oneIn(6)) {
            try {
                object[method](...args);
            } catch (error) {
                call.error = error;
            }
            return call;
        }
        const answer = new Promise((resolve) => {
            object[method](...args, (error) => {
                call.error = error;
                outstanding.delete(call);
                refuser = refuser === call ? undefined : refuser;
                resolve();
            });
        });
        outstanding.set(call, answer);
        return call;
    };
    const performAlone = (method, effect, mustRun) => {
        const call = perform(connection, method, [], effect, mustRun);
        refuser ??= outstanding.has(call) ? call : undefined;
    };

    const exec = () => perform(connection, 'exec', ['INSERT INTO t VALUES (?)', [++row]], insert(row));
    const execPrepared = () => {
        if (refuser === undefined) {
            const statement = connection.prepare('INSERT INTO t VALUES (?)');
            for (let count = 1 + below(2); count > 0; count--) {
                perform(statement, 'exec', [[++row]], insert(row));
            }
            oneIn(4) || perform(statement, 'drop', [], nothing);
        }
    };
    const pause = () => perform(connection, 'exec', ['SELECT sleep_ms(1)'], nothing);
    const endTransaction = () =>
        oneIn(3) ? perform(connection, 'rollback', [], rollBack) : perform(connection, 'commit', [], commit);
    const switchAutoCommit = () => {
        const on = oneIn(2);
        refuser ?? perform(connection, 'setAutoCommit', [on], setAutoCommit(on));
    };
    const clean = () => {
        // Without such a call before it, it lines up with no other.
        if ([...outstanding.keys()].some(({ method, mustRun }) => mustRun && /commit|rollback/.test(method))) {
            performAlone('clean', rollBack);
        }
    };
    const interrupt = () =>
        oneIn(2)
            ? perform(connection, 'cancel', [], nothing, null)
            : performAlone('abort', nothing, null);

    // A cancel may take the whole transaction along.
    const others = oneIn(3) ? [interrupt] : [endTransaction, switchAutoCommit, clean];
    for (let count = 5 + below(20); count > 0; count--) {
        pick([pause, exec, execPrepared, execPrepared, ...others])();
        if (oneIn(8)) {
            await new Promise(setImmediate);
        }
    }
    while (refuser?.method === 'abort') {
        await new Promise(setImmediate);
    }
    const earlier = [...outstanding.keys()];
    refuser = perform(connection, 'disconnect', [], rollBack, true);
    if (!outstanding.has(refuser)) {
        earlier.forEach((call) => (call.mustRun &&= null)); // it has overtaken them
    }
    exec();
    endTransaction();
    await Promise.all(outstanding.values());
    return calls;
}

function check(calls, committed) {
    const model = { autoCommit: true, open: [], committed: [] };
    let interrupts = calls.filter(({ method }) => /cancel|abort/.test(method)).length;
    for (const { method, effect, mustRun, error } of calls) {
        if (!error) {
            assert.notEqual(mustRun, false, `${method} has run, though it came too late`);
            effect(model);
        } else if (error.code === CANCELLED) {
            assert.ok(interrupts-- > 0, `${method} was cancelled by nobody`);
        } else {
            assert.ok(!mustRun && REFUSALS.includes(error.code), `${method} failed: ${error}`);
        }
    }
    assert.deepEqual(committed, model.committed.sort((a, b) => a - b));
}

test(`${TALVO_PROGRAMS} programs of Concurrent calls have the effect of their order`, async (t) => {
    const databaseName = databaseFile(t);
    const observer = connect(t, { databaseName });
    observer.exec('PRAGMA synchronous = OFF');
    observer.exec('CREATE TABLE t (n INTEGER)');
    const pool = driver.createPool({ databaseName });
    t.after(() => pool.clear());
    for (let seed = Number(TALVO_SEED), left = Number(TALVO_PROGRAMS); left > 0; left--, seed++) {
        const connection = pool.getConnection();
        connection.exec('PRAGMA synchronous = OFF');
        const calls = await runProgram(connection, randomFrom(seed));
        const committed = observer.exec('SELECT n FROM t ORDER BY n').map(({ n }) => n);
        try {
            check(calls, committed);
        } catch (error) {
            error.message = `Seed ${seed}: ${error.message}`;
            throw error;
        }
        observer.exec('DELETE FROM t');
    }
});
