'use strict';

// A storm of random calls on many connections at once, most of them without waiting for the ones before. It is a
// program of its own, so that a seed that failed can be tried again (the threads' timing still differs):
//
//     node --expose-gc storm.js SEED [plain|implicit|explicit|old] [tidy|abandon|exit]
//
// A call may be refused, but only with an error that the storm can cause; one that succeeds must give the right answer.
// The last argument says how the program ends: with everything closed and collected, with everything left as it is, or
// by `process.exit` while the calls still run.

const assert = require('node:assert/strict');
const { driver, callCount, until } = require('./fixture');

const CONNECTIONS = 50;
const CALLS = 10_000;
const MOST_IN_FLIGHT = 200;
const CALLS_BETWEEN_COLLECTIONS = 2500;

const INJECTED = -77;
const FALLIBLE = ['execute', 'fetch_next', 'reset', 'bind_param', 'send_param_data', 'rollback'];

// By what causes them
const EXPECTED_ERRORS = [
    [INJECTED, -20003], // an injected failure, and the pieces after one
    [-10001], // a cancel
    [-1], // no table `log`: its creation was cancelled or rolled back
    [-20001, -20006, -20015, -20016, -20029], // the object has been closed meanwhile
    [-20004, -20020, -20028, -20035], // it is in use
    [-20036, -20038, -20041, -20047, -20053, -20054, -20055], // another call of it is under way
    [-10011, -20037, -20042, -20044], // another call has moved the cursor; `getData` of a number
].flat();

const [seed = 1, mode = 'plain', ending = 'tidy'] = process.argv.slice(2);

// Chance

let randomState = Number(seed);

function below(bound) {
    randomState = (Math.imul(randomState, 1664525) + 1013904223) >>> 0;
    return Math.floor((randomState / 2 ** 32) * bound);
}

const oneIn = (count) => below(count) === 0;
const pick = (list) => list[below(list.length)];

// Calls

let callsMade = 0;
let inFlight = 0;
let successes = 0;

function checkError(method, error) {
    assert.ok(EXPECTED_ERRORS.includes(error.code), `${method} failed with ${error.code}: ${error.stack}`);
}

/** Calls a method, mostly with a callback, and hands the result of a success to `then`. */
function perform(object, method, args = [], then = () => {}) {
    const finish = (error, result) => {
        if (error) {
            checkError(method, error);
        } else {
            successes++;
            then(result);
        }
    };
    callsMade++;
    if (oneIn(6)) {
        finish(...attempt(() => object[method](...args)));
        return;
    }
    let state = 'calling';
    inFlight++;
    object[method](...args, (error, result) => {
        assert.equal(state, 'queued', `the callback of ${method} must come later, and once`);
        state = 'done';
        inFlight--;
        finish(error, result);
    });
    state = 'queued';
}

function attempt(action) {
    try {
        return [undefined, action()];
    } catch (error) {
        return [error];
    }
}

/** For the methods that take no callback. */
function performNow(object, method, ...args) {
    callsMade++;
    const [error] = attempt(() => object[method](...args));
    if (error) {
        checkError(method, error);
    }
}

// What the storm makes

const everyConnection = [];
const everyObject = [];

function track(object) {
    everyObject.push(new WeakRef(object));
    return object;
}

const survivors = (references) => references.map((reference) => reference.deref()).filter(Boolean);

const SERIES = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)';
const NUMBERS = `${SERIES} SELECT i, i * i FROM n`; // read through bound columns and the row cache
const TEXTS = `${SERIES} SELECT i, 'row ' || i FROM n`; // read value by value
const AS_ARRAYS = { rowsAsArray: true };

const rowOf = (sql, i) => [i, sql === NUMBERS ? i * i : `row ${i}`];
const rowsOf = (sql, count) => Array.from({ length: count }, (_, index) => rowOf(sql, index + 1));

function connectParameters() {
    return {
        ...(mode === 'implicit' && { pooling: true, maxPoolSize: 10 }),
        ...(mode === 'old' && { oldThreadPool: true }),
        ...(oneIn(3) && { threadPoolKey: 'limited' }),
        ...(oneIn(3) && { rowCount: 'EXACT' }),
        resultSetCanBind: !oneIn(4),
        resultSetRowSetSize: pick([1, 3, 30]),
        activeStatementDropError: oneIn(4),
        nonBlockingSetOperations: !oneIn(4),
    };
}

/** One user of the driver. It goes on calling whatever it holds, closed or not, until it happens to forget it. */
class Client {
    connection = null;
    statements = [];
    resultSets = [];

    constructor(pool) {
        this.pool = pool;
    }

    open() {
        if (this.pool) {
            perform(this.pool, 'getConnection', [], (connection) => this.setUp(this.adopt(connection)));
            return;
        }
        const connection = this.connection ?? this.adopt(driver.createConnection());
        perform(connection, 'connect', [connectParameters()], () => this.setUp(connection));
    }

    adopt(connection) {
        everyConnection.push(new WeakRef(connection));
        this.connection = track(connection);
        this.forgetStatements();
        return connection;
    }

    setUp(connection) {
        const left = `SELECT sql FROM sqlite_stmt WHERE NOT busy AND (ncol > 0 OR NOT ro)
                          AND sql NOT LIKE '%.sqlite_schema LIMIT 0'`; // The library keeps these to see changes.
        const [error, rows] = attempt(() => connection.exec(left));
        assert.deepEqual(error?.code === INJECTED ? [] : rows, [], 'a session comes without statements');
        perform(connection, 'exec', ['CREATE TABLE IF NOT EXISTS log (n INTEGER, body BLOB)']);
    }

    close() {
        perform(this.connection, 'disconnect', [], () => oneIn(2) || this.forgetStatements());
    }

    forget() {
        this.connection = null;
        this.forgetStatements();
    }

    forgetStatements() {
        this.statements = [];
        this.resultSets = [];
    }

    act() {
        if (this.connection !== null && callsMade < CALLS) {
            pick(ACTIONS)(this);
        }
    }

    /** Now and then does something else while the calls just made are under way. */
    interfere() {
        if (oneIn(4)) {
            this.act();
        }
    }

    prepare(sql, then) {
        perform(this.connection, 'prepare', [sql], (statement) => {
            this.statements = [track(statement), ...this.statements.slice(0, 2)];
            then(statement);
            this.interfere();
        });
    }

    query(statement, sql) {
        const count = 1 + below(40);
        if (oneIn(3)) {
            perform(statement, 'exec', [[count], AS_ARRAYS], (rows) => assert.deepEqual(rows, rowsOf(sql, count)));
        }
        perform(statement, 'execQuery', [[count]], (resultSet) => {
            this.resultSets = [track(resultSet), ...this.resultSets.slice(0, 1)];
            this.walk(statement, resultSet, sql);
        });
    }

    /** Other calls may move the cursor meanwhile, but a row must always be one of the query's. */
    walk(statement, resultSet, sql) {
        perform(resultSet, 'next', [], (hasRow) => {
            if (!hasRow || oneIn(12)) {
                perform(resultSet, 'close');
                oneIn(2) ? perform(statement, 'drop') : this.query(statement, sql);
            } else if (oneIn(2)) {
                this.walk(statement, resultSet, sql);
            } else {
                perform(resultSet, 'getValues', [{ asArray: true }], (row) => {
                    assert.deepEqual(row, rowOf(sql, row[0]));
                    this.walk(statement, resultSet, sql);
                });
            }
            this.interfere();
        });
    }
}

function execDirectly({ connection }) {
    const [sql, count] = [pick([NUMBERS, TEXTS]), 1 + below(20)];
    perform(connection, 'exec', [sql, [count], AS_ARRAYS], (rows) => assert.deepEqual(rows, rowsOf(sql, count)));
}

function interruptSleep({ connection }) {
    perform(connection, 'exec', ['SELECT sleep_ms(?)', [below(4)]]);
    inFlight++;
    setImmediate(() => {
        inFlight--;
        perform(connection, oneIn(4) ? 'abort' : 'cancel');
    });
}

function readCursor(client) {
    const sql = pick([NUMBERS, TEXTS]);
    client.prepare(sql, (statement) => client.query(statement, sql));
}

function insertBatch(client) {
    const rows = Array.from({ length: 1 + below(10) }, (_, n) => [n, Buffer.alloc(n)]);
    client.prepare('INSERT INTO log (n, body) VALUES (?, ?)', (statement) => {
        perform(statement, 'execBatch', [rows], (count) => assert.equal(count, rows.length));
        if (oneIn(2)) {
            perform(statement, 'drop');
        }
    });
}

/** The pieces' buffers are dropped at once; the value must arrive whole or not at all. */
function sendPieces(client) {
    const count = 1 + below(4);
    client.prepare('SELECT length(?) AS length', (statement) => {
        for (let piece = 0; piece < count; piece++) {
            perform(statement, 'sendParameterData', [0, Buffer.alloc(5000, 'x')]);
        }
        perform(statement, 'exec', [[null]], (rows) => {
            assert.deepEqual(rows, [{ length: count * 5000 }]);
            perform(statement, 'drop');
        });
    });
}

function callProcedure(client) {
    const text = `call ${callsMade}`;
    client.prepare(`CALL ${pick(['copy_text', 'copy_clob'])}(?, ?)`, (statement) => {
        perform(statement, 'exec', [[text]], () => {
            perform(statement, 'getParameterValue', [1], (value) => assert.equal(value, text));
            perform(statement, 'getData', [1, 0, Buffer.alloc(4), 0, 4]);
        });
    });
}

function injectFailure({ connection }) {
    perform(connection, 'exec', ["SELECT fail_next(?, ?, 'injected')", [`vexel_${pick(FALLIBLE)}`, INJECTED]]);
}

function disturbStatement({ statements }) {
    const getter = pick(['isValid', 'getColumnInfo', 'getParameterInfo', 'getPrintLines', 'functionCode']);
    if (statements.length > 0) {
        oneIn(2) ? perform(pick(statements), 'drop') : performNow(pick(statements), getter);
    }
}

function disturbResultSet({ resultSets }) {
    if (resultSets.length === 0) {
        return;
    }
    const resultSet = pick(resultSets);
    pick([
        () => perform(resultSet, pick(['close', 'next', 'nextResult', 'getValues'])),
        () => perform(resultSet, 'getValue', [below(2)]),
        () => perform(resultSet, 'getData', [1, 0, Buffer.alloc(8), 0, 8]),
        () => performNow(resultSet, pick(['isNull', 'getValueLength', 'getColumnName']), below(2)),
        () => performNow(resultSet, pick(['getRowCount', 'getColumnInfo', 'nextCanBlock', 'getValuesCanBlock'])),
    ])();
}

// Each with its weight
const ACTIONS = [
    [8, execDirectly],
    [8, readCursor],
    [3, insertBatch],
    [3, sendPieces],
    [2, callProcedure],
    [4, interruptSleep],
    [5, disturbStatement],
    [8, disturbResultSet],
    [2, ({ connection }) => perform(connection, 'exec', ["SELECT raise_warning(1, print_line('noise'))"])],
    [1, injectFailure],
    [3, ({ connection }) => perform(connection, pick(['commit', 'rollback', 'cancel']))],
    [1, ({ connection }) => performNow(connection, 'setAutoCommit', oneIn(2))],
    [1, ({ connection }) => performNow(connection, 'setRowSetSize', pick([1, 7]))],
    [1, ({ connection }) => performNow(connection, 'getWarnings')],
    [1, ({ connection }) => perform(connection, 'clean')],
    [1, ({ connection, pool }) => (pool ? perform(pool, 'clear') : perform(connection, 'clearPool'))],
    [1, () => driver.setThreadPoolLimit(below(4), 'limited')],
    [3, (client) => client.close()],
    [1, (client) => client.forget()],
    [1, (client) => client.forgetStatements()],
].flatMap(([weight, action]) => Array(weight).fill(action));

function createPool() {
    const limits = { poolCapacity: 5, maxConnectedOrPooled: 2 * CONNECTIONS, maxWaitTimeoutIfPoolExhausted: 2 };
    return track(driver.createPool(connectParameters(), limits));
}

const nextTurn = () => new Promise(setImmediate);

async function rage() {
    const pools = mode === 'explicit' ? [createPool(), createPool()] : [];
    const clients = Array.from({ length: CONNECTIONS }, () => new Client(pick(pools)));
    clients.forEach((client) => client.open());
    for (let nextCollection = CALLS_BETWEEN_COLLECTIONS; callsMade < CALLS; ) {
        // Several actions in a row on one connection, so that they meet.
        const client = pick(clients);
        if (client.connection?.state() !== 'connected' && (client.connection === null || !oneIn(4))) {
            client.open();
        }
        for (let left = 1 + below(4); left > 0; left--) {
            client.act();
        }
        if (callsMade >= nextCollection) {
            nextCollection += CALLS_BETWEEN_COLLECTIONS;
            global.gc();
        }
        if (oneIn(4)) {
            await nextTurn();
        }
        await until(() => inFlight < MOST_IN_FLIGHT);
    }
}

/** An open result set keeps its connection alive; whatever else is forgotten must be collected. */
async function tidyUp() {
    await until(() => inFlight === 0);
    global.gc();
    survivors(everyConnection).forEach((connection) => attempt(() => connection.disconnect()));
    do {
        await nextTurn(); // a weak reference holds its object for the rest of the turn in which it was read
        global.gc();
    } while (survivors(everyObject).length > 0);

    const observer = driver.createConnection();
    observer.clearPool();
    observer.connect({});
    const sessions = () => callCount(observer, 'vexel_new_connection') - callCount(observer, 'vexel_free_connection');
    await until(() => sessions() === 1 && driver.getOpenConnectionCount() === 1);
    observer.disconnect();
}

async function main() {
    await rage();
    assert.ok(successes > CALLS / 3, `only ${successes} calls succeeded`);
    if (ending === 'exit') {
        process.exit();
    }
    if (ending === 'tidy') {
        await tidyUp();
    }
    process.on('exit', () => assert.equal(inFlight, 0, 'calls without a callback'));
}

main();
