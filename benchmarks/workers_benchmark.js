'use strict';

// More workers must never mean fewer calls per second. The size of the pool is fixed when it starts, so each side is a
// process of its own. The time is that of one small query, with one in flight on each of 64 connections.

const { fork } = require('node:child_process');
const { once } = require('node:events');
const { compare, timed } = require('./comparison');
const { SMALL_QUERY, connect, createOrders, runSmallQueries } = require('./orders');

const CONNECTIONS = 64;
const QUERIES = 10_000;

/** Answers every message with the time of a round. */
function serve(file) {
    const statements = Array.from({ length: CONNECTIONS }, () => connect(file).prepare(SMALL_QUERY));
    const lanes = statements.map((statement) => statement.exec.bind(statement));
    const round = timed(() => runSmallQueries(lanes, QUERIES), QUERIES);
    process.on('message', async () => process.send(await round()));
}

function start(file, workers) {
    const child = fork(__filename, [file], { env: { ...process.env, ZQB_NODEJS_THREADPOOL_SIZE: workers } });
    const round = async () => {
        child.send('round');
        return (await once(child, 'message'))[0];
    };
    child.on('exit', (status) => status === 0 || process.exit(1));
    return { round, stop: () => child.disconnect() };
}

async function main() {
    const file = createOrders(1000);
    const single = start(file, 1);
    for (const workers of [8, 64, 1000]) {
        const several = start(file, workers);
        const work = `small query with ${workers.toLocaleString('en')} workers`;
        await compare({ work, against: 'the same with 1 worker', goal: 1 }, several.round, single.round);
        several.stop();
    }
    single.stop();
}

if (process.send) {
    serve(process.argv[2]);
} else {
    main();
}
