'use strict';

const { test } = require('node:test');
const { IGNORING_LEAKS, runNode } = require('./fixture');

const STORM = require.resolve('./storm');

const CASES = [
    { seed: 1, mode: 'plain', ending: 'tidy', workers: 24 },
    { seed: 2, mode: 'explicit', ending: 'tidy', workers: 4 },
    { seed: 3, mode: 'implicit', ending: 'abandon', workers: 24 },
    { seed: 4, mode: 'old', ending: 'exit', workers: 4 },
];

// An emulator takes as long for one as the sanitizers do for all.
const IS_EMULATED = /qemu|wine/.test(process.env.TALVO_NODE_COMMAND);

for (const { seed, mode, ending, workers } of IS_EMULATED ? CASES.slice(0, 1) : CASES) {
    test(`10,000 concurrent calls on 50 connections: ${mode}, ${workers} workers, ${ending}`, () => {
        runNode([STORM, seed, mode, ending], {
            ZQB_NODEJS_THREADPOOL_SIZE: workers,
            ...(ending === 'exit' && IGNORING_LEAKS),
        });
    });
}
