'use strict';

// The table that the JavaScript benchmarks read, the same as in packing_benchmark.cpp, and small queries on it.

const driver = require('..');
const { temporaryDatabase } = require('./comparison');

const SMALL_QUERY = 'SELECT serial, price, code FROM orders WHERE rowid = ? AND quantity < ? AND code <> ?';

function connect(file) {
    const connection = driver.createConnection();
    connection.connect({ databaseName: file });
    return connection;
}

/** A new database file whose table `orders` has so many rows of 10 mixed columns. */
function createOrders(rows) {
    const file = temporaryDatabase();
    const connection = connect(file);
    connection.exec(`
        CREATE TABLE orders (id INTEGER, customer INTEGER, quantity SMALLINT, serial BIGINT, price DOUBLE,
                             weight DOUBLE, paid BOOLEAN, code VARCHAR(12), address VARCHAR(80), remark VARCHAR(40))`);
    connection.exec(
        `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
         INSERT INTO orders SELECT i, i * 7 % 5000, i % 100, i * 1000003, i * 0.37, i / 3.0, i % 2, 'C-' || i,
                                   i || ' Long Example Street, Some Town', iif(i % 3, NULL, 'by air') FROM n`,
        [rows],
    );
    connection.disconnect();
    return file;
}

/**
 * Runs `SMALL_QUERY` for `count` of the first 1,000 orders. Each of the `lanes`, functions of (parameters, callback),
 * has one call in flight at any time.
 */
function runSmallQueries(lanes, count) {
    let started = 0;
    const keepBusy = (lane) =>
        new Promise((resolve, reject) => {
            const next = () => (started < count ? lane([1 + (started++ % 1000), 100, 'none'], check) : resolve());
            const check = (error, result) => {
                const row = Array.isArray(result) ? result[0] : result;
                return row?.serial > 0 ? next() : reject(error ?? new Error('The order was not found.'));
            };
            next();
        });
    return Promise.all(lanes.map(keepBusy));
}

module.exports = { SMALL_QUERY, connect, createOrders, runSmallQueries };
