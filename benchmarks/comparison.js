'use strict';

// Side-by-side benchmarks in JavaScript, reported like those of comparison.hpp. A file NAME_benchmark.js in this folder
// is a program for `node --expose-gc`; an argument picks the comparisons whose description contains it.

const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

const COMPARISON_SECONDS = 4;
const FEWEST_ROUNDS = 5;
const MOST_ROUNDS = 25;

const filter = process.argv[2] ?? '';

/** A side that runs `work`, which may return a promise, and gives the seconds that one of its `times` parts took. */
function timed(work, times = 1) {
    return async () => {
        const start = performance.now();
        await work();
        return (performance.now() - start) / 1000 / times;
    };
}

/** As `timed`, but counts only the time in which the JavaScript thread could do nothing else. */
function blocking(work) {
    return async () => {
        const start = performance.eventLoopUtilization();
        await work();
        return performance.eventLoopUtilization(start).active / 1000;
    };
}

function median(values) {
    return [...values].sort((a, b) => a - b)[values.length >> 1];
}

function formatTime(seconds) {
    const [factor, unit] = seconds < 1e-6 ? [1e9, 'ns'] : seconds < 1e-3 ? [1e6, 'us'] : [1e3, 'ms'];
    return ` ${(seconds * factor).toFixed(1).padStart(8)} ${unit}`;
}

/**
 * Measures both sides in alternating rounds and prints a line with the median of each: unlike the best round, it pays
 * its share of garbage collection.
 *
 * @param {{work: string, against: string, goal?: number, prepare?: Function}} comparison `goal` is the least ratio
 *     aimed at, their time over ours; `prepare` runs, untimed, before every round of a side
 * @param {() => Promise<number>} ours runs a round and gives its seconds, as `theirs` does
 */
async function compare({ work, against, goal, prepare }, ours, theirs) {
    if (!work.includes(filter)) {
        return;
    }
    const measure = async (side) => {
        await prepare?.();
        global.gc(); // neither side pays for the other's garbage
        await new Promise(setImmediate);
        return side();
    };
    await measure(ours); // for the compiler and the caches
    await measure(theirs);

    const [ourRounds, theirRounds] = [[], []];
    const end = performance.now() + COMPARISON_SECONDS * 1000;
    for (let round = 0; round < FEWEST_ROUNDS || (round < MOST_ROUNDS && performance.now() < end); round++) {
        ourRounds.push(await measure(ours));
        theirRounds.push(await measure(theirs));
    }

    const [our, their] = [median(ourRounds), median(theirRounds)];
    const ratio = their / our;
    const verdict = goal === undefined ? '' : `  goal ${goal}x${ratio < goal ? '  MISSED' : ''}`;
    const times = `${work.padEnd(56)}${formatTime(our)}  ${against.padEnd(32)}${formatTime(their)}`;
    console.log(`${times} ${ratio.toFixed(2).padStart(8)}x${verdict}`);
}

/** The name of a database file that is removed when the program ends. */
function temporaryDatabase() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'talvo-'));
    process.on('exit', () => fs.rmSync(folder, { recursive: true }));
    return path.join(folder, 'benchmark.db');
}

module.exports = { compare, timed, blocking, temporaryDatabase };
