// Reports every include of the given files that goes against tools/layers.txt. Run from the project's folder.
'use strict';

const fs = require('node:fs');

const layers = new Map();
for (const row of fs.readFileSync('tools/layers.txt', 'utf8').split('\n').filter((line) => /^\w/.test(line))) {
    const [own, below = ''] = row.replaceAll('~', 'Interfaces/Corvane/impl').split('->');
    const [name, ...folders] = own.trim().split(/\s+/);
    const reached = below.split(/\s+/).filter(Boolean).flatMap((other) => [...layers.get(other).allowed]);
    layers.set(name, { name, folders, allowed: new Set([name, ...reached]) });
}

const byFolder = [...layers.values()]
    .flatMap((layer) => layer.folders.map((folder) => [`${folder}/`, layer]))
    .sort(([a], [b]) => b.length - a.length);
const layerOf = (file) => byFolder.find(([folder]) => file.startsWith(folder))?.[1];

for (const file of process.argv.slice(2)) {
    const layer = layerOf(file);
    const isTest = /(_test\.cpp|_fuzz\.cpp|Fixture\.hpp|\/test_client\.hpp)$/.test(file);
    if (layer === undefined || (isTest && layer.name !== 'testserver')) {
        continue;
    }
    for (const [, included] of fs.readFileSync(file, 'utf8').matchAll(/^#\s*include "([^"]+)"/gm)) {
        const other = layerOf(included)?.name ?? 'no layer';
        if (fs.existsSync(included) && !layer.allowed.has(other) && !(isTest && included.startsWith('testing/'))) {
            console.error(`${file} (${layer.name}) must not include ${included} (${other})`);
            process.exitCode = 1;
        }
    }
}
