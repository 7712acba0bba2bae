'use strict';

// Reading and writing many rows, against the fastest synchronous driver for the same database.

const assert = require('node:assert/strict');
const { promisify } = require('node:util');
const Database = require('better-sqlite3');
const { compare, timed, blocking, temporaryDatabase } = require('./comparison');
const { connect, createOrders } = require('./orders');

const QUERY = 'SELECT * FROM orders';

async function compareExec() {
    const rows = 100_000;
    const file = createOrders(rows);
    const [connection, database] = [connect(file), new Database(file)];
    const exec = promisify(connection.exec).bind(connection);
    const ours = async () => assert.equal((await exec(QUERY)).length, rows);
    const theirs = () => assert.equal(database.prepare(QUERY).all().length, rows);

    const against = 'better-sqlite3 all()';
    await compare({ work: 'exec 100,000 rows x 10 into objects', against, goal: 1.3 }, timed(ours), timed(theirs));
    await compare({ work: 'exec them: JavaScript thread blocked', against, goal: 2 }, blocking(ours), blocking(theirs));
}

async function compareCursor() {
    const rows = 1_000_000;
    const file = createOrders(rows);
    const [statement, theirStatement] = [connect(file).prepare(QUERY), new Database(file).prepare(QUERY)];
    const checkSum = (sum) => assert.equal(sum, (rows * (rows + 1)) / 2);
    const ours = () => {
        const resultSet = statement.execQuery();
        let sum = 0;
        while (resultSet.next()) {
            sum += resultSet.getValues().id;
        }
        resultSet.close();
        checkSum(sum);
    };
    const theirs = () => {
        let sum = 0;
        for (const row of theirStatement.iterate()) {
            sum += row.id;
        }
        checkSum(sum);
    };
    const work = 'cursor over 1,000,000 rows x 10, columns bound';
    await compare({ work, against: 'better-sqlite3 iterate()', goal: 1 }, timed(ours), timed(theirs));
}

async function compareBatch() {
    const rows = Array.from({ length: 100_000 }, (_, i) => [i, i % 100, i * 0.37, `C-${i}`, `${i} Example Street`]);
    const file = temporaryDatabase();
    const [connection, database] = [connect(file), new Database(file)];
    connection.exec(`
        CREATE TABLE t (id INTEGER, quantity SMALLINT, price DOUBLE, code VARCHAR(12), street VARCHAR(80))`);
    const insert = 'INSERT INTO t (id, quantity, price, code, street) VALUES (?, ?, ?, ?, ?)';
    const [statement, theirStatement] = [connection.prepare(insert), database.prepare(insert)];
    const execBatch = promisify(statement.execBatch).bind(statement);
    const theirs = database.transaction(() => {
        for (const row of rows) {
            theirStatement.run(...row); // faster than with the array
        }
    });

    const prepare = () => connection.exec('DELETE FROM t');
    const comparison = { against: 'better-sqlite3, one transaction', goal: 1, prepare };
    await compare(
        { work: 'execBatch 100,000 rows x 5', ...comparison },
        timed(async () => assert.equal(await execBatch(rows), rows.length)),
        timed(theirs),
    );
    await compare(
        { work: 'execBatch them without a callback', ...comparison },
        timed(() => assert.equal(statement.execBatch(rows), rows.length)),
        timed(theirs),
    );
}

compareExec().then(compareCursor).then(compareBatch);
