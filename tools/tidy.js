// node tools/tidy.js BUILD_FOLDER CACHE_FOLDER JOBS FILE...: runs clang-tidy over the files, side by side.
// Files that some builds compile together (cmake/Groups.cmake) are checked together, which takes a fifth of the time.
// What has passed is not parsed again until a file, one of the project's headers that it reaches, or the configuration
// changes.
'use strict';

const { execFile } = require('node:child_process');
const { createHash } = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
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

/** Returns the name of the cache entry that says that the files have passed. All are in the same folder. */
function markOf(files) {
    const texts = new Map();
    files.forEach((file) => collect(file, texts));
    for (let folder = files[0]; folder !== '.'; ) {
        folder = path.dirname(folder);
        collect(path.join(folder, '.clang-tidy'), texts);
    }
    return path.join(cache, createHash('sha256').update(JSON.stringify([...texts])).digest('hex'));
}

/** Lists the using-declarations without a use, of which clang-tidy misses those that another file of the group uses. */
function unusedDeclarations(file) {
    const code = fs.readFileSync(file, 'latin1').replace(/\/\/.*/g, '');
    return [...code.matchAll(/^using [\w:]+::(\w+);/gm)]
        .filter(([, name]) => !new RegExp(`(?<!::)\\b${name}\\b`).test(code))
        .map(([declaration]) => `${file}: "${declaration}" is unused\n`);
}

/** Writes the files one after the other, where clang-tidy finds them in place of the first. Returns its options. */
function join(files, place) {
    // The macro makes the check for duplicate includes begin anew.
    const texts = files.map((file) => `#define TALVO_NEXT_SOURCE\n${fs.readFileSync(file, 'latin1')}`);
    fs.writeFileSync(place, texts.join(''), 'latin1');
    const replaced = { type: 'file', name: path.resolve(files[0]), 'external-contents': place };
    fs.writeFileSync(`${place}.json`, JSON.stringify({ version: 0, 'use-external-names': false, roots: [replaced] }));
    return [`--vfsoverlay=${place}.json`];
}

/** Replaces the places in the joined files by those in the files themselves. */
function separate(output, files) {
    const starts = [0];
    for (const file of files) {
        starts.push(starts.at(-1) + 1 + fs.readFileSync(file, 'latin1').split('\n').length - 1);
    }
    return output.replaceAll(new RegExp(`${path.resolve(files[0])}:(\\d+)`, 'g'), (_, line) => {
        const index = starts.findLastIndex((start) => start < line);
        return `${files[index]}:${line - starts[index] - 1}`;
    });
}

async function check(files) {
    const mark = markOf(files);
    if (fs.existsSync(mark)) {
        return;
    }
    const options = ['-p', build, '--quiet', '--extra-arg=-Wno-unknown-warning-option'];
    const areJoined = files.length > 1;
    if (areJoined) {
        options.push(...join(files, path.join(scratch, path.basename(mark))));
    }
    const [error, output] = await new Promise((resolve) => {
        execFile('clang-tidy-14', [...options, files[0]], { maxBuffer: Infinity }, (...result) => resolve(result));
    });
    const unused = files.flatMap(unusedDeclarations);
    if (error || unused.length > 0) {
        console.error(unused.join('') + (areJoined ? separate(output, files) : output) || error.message);
        if (output.includes('[clang-diagnostic-error]') && areJoined) {
            console.error('If each file compiles alone, two have a name in common: see cmake/Groups.cmake.');
        }
        process.exitCode = 1;
    } else {
        fs.writeFileSync(mark, '');
    }
}

const groups = new Map();
for (const line of fs.readFileSync(path.join(build, 'groups.txt'), 'utf8').trim().split('\n')) {
    const members = line.split(' ');
    members.forEach((member) => groups.set(member, members));
}
const units = [...new Set(files.map((file) => groups.get(file) ?? file))].map((unit) => [unit].flat());

const scratch = fs.mkdtempSync(path.join(os.tmpdir(), 'talvo-lint-'));
process.on('exit', () => fs.rmSync(scratch, { recursive: true }));
fs.mkdirSync(cache, { recursive: true });
for (let worker = 0; worker < Number(jobs); ++worker) {
    (async () => {
        while (units.length > 0) {
            await check(units.shift());
        }
    })();
}
