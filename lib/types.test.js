'use strict';

// The reference, index.d.ts, against the real objects and the examples.

const assert = require('node:assert/strict');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { pathToFileURL } = require('node:url');
const { driver, connect, runNode, temporaryFolder } = require('../Interfaces/node/test/fixture');

const root = path.join(__dirname, '..');
const read = (file) => fs.readFileSync(path.join(root, file), 'utf8');
const isPublic = (name) => !name.startsWith('__') && !name.endsWith('Internal') && name !== 'constructor';
const publicNames = (object) => Object.getOwnPropertyNames(object).filter(isPublic).sort();

test('it declares the public functions and methods, and no others', (t) => {
    const declarations = read('lib/index.d.ts');
    const namesIn = (text, pattern) => [...new Set(Array.from(text.matchAll(pattern), (match) => match[1]))].sort();
    assert.deepEqual(namesIn(declarations, /^export (?:function|class) (\w+)/gm), publicNames(driver));

    const connection = connect(t);
    const statement = connection.prepare('SELECT 1');
    for (const object of [connection, statement, statement.execQuery(), driver.createPool({})]) {
        const [body] = declarations.match(new RegExp(`^export class ${object.constructor.name} .*?^}`, 'ms'));
        const real = [...publicNames(object), ...publicNames(Object.getPrototypeOf(object))].sort();
        assert.deepEqual(namesIn(body, /^ {4}(\w+)[(<:]/gm), real);
    }
});

test('each of them can be imported by name', () => {
    const url = JSON.stringify(pathToFileURL(path.join(__dirname, 'index.js')));
    const program = `import { ${publicNames(driver)} } from ${url}; console.log(createConnection().state());`;
    assert.equal(runNode(['--input-type=module', '-e', program]).trim(), 'disconnected');
});

/** Forms in which methods lose their overloads. The last property of each line shows that a result has its type. */
const borrowedMethods = `async () => {
    await util.promisify(connection.connect).bind(connection)({ databaseName: ':memory:' });
    (await util.promisify(connection.exec).call(connection, 'SELECT 1')).length;
    connection.exec.call(connection, 'SELECT ?', [1]).length;
    (await util.promisify(insert.execBatch).bind(insert)([['Venus', 0]])).toFixed();
    (await util.promisify(insert.execQuery).apply(insert, [[1]])).next();
    const rows = insert.execQuery.call(insert, [1]);
    (await util.promisify(rows.getValues).bind(rows)()).moons;
};`;

const isInstrumented = process.env.TALVO_NODE_COMMAND?.includes(' '); // by a sanitizer or an emulator

test('the examples in it, in the README and in examples/ compile against it', { skip: isInstrumented }, (t) => {
    const example = path.join(temporaryFolder(t), 'example.js');
    const [, code] = read('README.md').match(/```js\n(.*?)```/s);
    const [, promised] = read('lib/index.d.ts').match(/((?:\/\/ {5}.*\n){2})/);
    const asFunction = `const util = require('util');\nasync () => {\n${promised.replaceAll('//', '')}rows.length;\n};\n`;
    fs.writeFileSync(example, code.replace("'./'", JSON.stringify(root)) + asFunction + borrowedMethods);

    const typescript = require('typescript');
    const program = typescript.createProgram([example, path.join(root, 'examples/demo.js')], {
        allowJs: true,
        checkJs: true,
        strict: true,
        noImplicitAny: false,
        useUnknownInCatchVariables: false,
        noEmit: true,
        target: typescript.ScriptTarget.ES2022,
        module: typescript.ModuleKind.CommonJS,
        typeRoots: [path.join(root, 'node_modules/@types')],
    });
    const faults = typescript.getPreEmitDiagnostics(program);
    const describe = (fault) => `${fault.file?.fileName}: ${typescript.flattenDiagnosticMessageText(fault.messageText)}`;
    assert.deepEqual(faults.map(describe), []);
});
