// Prints the client's error table into docs/errors.md, below the line that begins with "## All codes".
//
//     node tools/error_page.js            writes the page
//     node tools/error_page.js --check    fails if the page isn't what this would write
'use strict';
const fs = require('node:fs');
const path = require('node:path');

const root = path.dirname(__dirname);
const page = path.join(root, 'docs/errors.md');
const table = fs.readFileSync(path.join(root, 'Interfaces/Corvane/impl/errors/ErrorTable.inc'), 'utf8');

/** @type {Map<number, Set<string>>} the texts of each code */
const texts = new Map();
for (const [, name, code, format] of table.matchAll(/^CORVANE_ERROR\(\d+, (\w+), (-?\d+), "\w*", ("(?:[^"\\]|\\.)*")\)$/gm)) {
    // A name in "Named" marks a row that differs from its neighbour only by the name of the parameter. Those in "Api" are
    // another interface's, and RowNotFound is never reported.
    if (!/Named$|^(Api|RowNotFound$)/.test(name) && format !== '"%s"') {
        const text = JSON.parse(format).replace(/%(\.\*)?q?[a-z]/g, '…').replace(/\s+/g, ' ').replaceAll('|', '\\|').trim();
        texts.set(+code, (texts.get(+code) ?? new Set()).add(text));
    }
}

const rows = [...texts].sort(([a], [b]) => b - a).map(([code, of]) => `| ${code} | ${[...of].join('<br>')} |\n`);
const old = fs.readFileSync(page, 'utf8');
const head = old.slice(0, old.indexOf('## All codes'));
const now = `${head}## All codes

Printed from the table in the code by \`node tools/error_page.js\`. "…" is a value of the moment.

| Code | Text |
|---|---|
${rows.join('')}`;

if (process.argv[2] !== '--check') {
    fs.writeFileSync(page, now);
} else if (now !== old) {
    console.error('docs/errors.md is out of date: run node tools/error_page.js');
    process.exit(1);
}
