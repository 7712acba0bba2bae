'use strict';

// Queries for one row with three parameters and a callback, against the usual asynchronous driver for the same
// database. The time is that of one query. Every query in flight has a connection of its own.

const { Database } = require('sqlite3');
const { compare, timed } = require('./comparison');
const { SMALL_QUERY, connect, createOrders, runSmallQueries } = require('./orders');

const QUERIES = 5000;

async function main() {
    const file = createOrders(1000);
    const side = (lanes) => timed(() => runSmallQueries(lanes, QUERIES), QUERIES);
    const prepared = (method) => (connection) => {
        const statement = connection.prepare(SMALL_QUERY);
        return statement[method].bind(statement);
    };
    // Most of a prepared query's time is the way to a worker and back.
    for (const [length, preparedGoal] of [[1, 1.2], [24]]) {
        const connections = Array.from({ length }, () => connect(file));
        const databases = Array.from({ length }, () => new Database(file));
        await compare(
            { work: `small query, ${length} in flight`, against: 'sqlite3 Database.get()', goal: 2 },
            side(connections.map((connection) => connection.exec.bind(connection, SMALL_QUERY))),
            side(databases.map((database) => database.get.bind(database, SMALL_QUERY))),
        );
        await compare(
            { work: `small query, prepared, ${length} in flight`, against: 'sqlite3 Statement.get()', goal: preparedGoal },
            side(connections.map(prepared('exec'))),
            side(databases.map(prepared('get'))),
        );
    }
}

main();
