// node tools/tidy.js BUILD_FOLDER CACHE_FOLDER JOBS FILE...: runs clang-tidy over the files, side by side.
// A file that has passed is not parsed again until it, one of the project's headers that it reaches, or the
// configuration changes.
'use strict';

const { execFile } = require('node:child_process');
const { createHash } = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');

const [build, cache, jobs, ...files] = process.argv.slice(2);

/** Adds the file and all of the project's headers that it reaches to the map, with their texts. */
function collect(file, texts) {
    if (!texts.has(file) && fs.existsSync(file)) {
        const text = fs.readFileSync(file, 'latin1');
        texts.set(file, text);
        for (const [, included] of text.matchAll(/^#\s*include "([^"]+)"/gm)) {
            collect(included, texts);
            collect(path.join(path.dirname(file), included), texts);
        }
    }
    return texts;
}

/** Returns the name of the cache entry that says that the file has passed. */
function markOf(file) {
    const texts = collect(file, new Map());
    for (let folder = file; folder !== '.'; ) {
        folder = path.dirname(folder);
        collect(path.join(folder, '.clang-tidy'), texts);
    }
    return path.join(cache, createHash('sha256').update(JSON.stringify([...texts])).digest('hex'));
}

async function check(file) {
    const mark = markOf(file);
    if (fs.existsSync(mark)) {
        return;
    }
    const options = ['-p', build, '--quiet', '--extra-arg=-Wno-unknown-warning-option', file];
    const [error, output] = await new Promise((resolve) => {
        execFile('clang-tidy-14', options, { maxBuffer: Infinity }, (...result) => resolve(result));
    });
    if (error) {
        console.error(output || error.message);
        process.exitCode = 1;
    } else {
        fs.writeFileSync(mark, '');
    }
}

fs.mkdirSync(cache, { recursive: true });
for (let worker = 0; worker < Number(jobs); ++worker) {
    (async () => {
        while (files.length > 0) {
            await check(files.shift());
        }
    })();
}
