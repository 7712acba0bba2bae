'use strict';

// What talvo-client.node shows to the dynamic linker.

const assert = require('node:assert/strict');
const { execFileSync } = require('node:child_process');
const path = require('node:path');
const { test } = require('node:test');
const { runNode } = require('./fixture');

if (process.platform === 'win32') {
    return; // readelf knows nothing of a DLL
}

const library = path.join(process.env.TALVO_BUILD_DIR, 'talvo-client.node');

/** The first group of each line of readelf's output that matches `pattern`. */
function readElf(option, pattern) {
    const env = { PATH: process.env.PATH, LC_ALL: 'C' }; // without a preloaded sanitizer
    const output = execFileSync('readelf', ['--wide', '--demangle', option, library], { encoding: 'utf8', env });
    return output.split('\n').flatMap((line) => pattern.exec(line)?.[1] ?? []);
}

const exported = readElf('--dyn-syms', /^ *\d+: \S+ +\S+ \S+ +(?!LOCAL)\w+ +\w+ +(?:\d+|ABS) (.+)$/);
const isMember = (name) => /^Corvane::Corvane_\w+::/.test(name) && !/^Corvane::\w+Storage/.test(name);

test('it exports the classes and entry points of the native client and the trace topics, and nothing else', () => {
    assert.ok(exported.includes('Corvane::Corvane_Connection::commit()'));
    assert.deepEqual(exported.filter((name) => !isMember(name)).sort(), [
        'Corvane_DetachDynamicLibrary',
        'GetClientRuntime(char*, int)',
        'GetSingleThreadClientRuntime(char*, int)',
        'TRACE_AUTHENTICATION',
        'TRACE_AUTHENTICATION_CODEC',
        'TRACE_CRYPTO',
        'TRACE_CRYPTO_PLIMSEC',
        'TRACE_CRYPTO_SSL_PACKET',
        'TRACE_FCX',
    ]);
});

test('it needs the C library and its host, and nothing else', (t) => {
    if (/[at]san/.test(process.env.LD_PRELOAD)) return t.skip('a sanitizer brings its own libraries');
    const needed = readElf('--dynamic', /\(NEEDED\).*\[(.+)\]/);
    // What comes from the C library carries a version.
    const fromHost = readElf('--dyn-syms', / (?:GLOBAL|WEAK) +\w+ +UND (?!_ITM_|__gmon_start__|__cxa_pure_virtual|_ZGT|transaction clone)([^@]+)$/);

    assert.deepEqual(needed.filter((name) => !/^(libc|libm|libdl|libpthread|librt|ld-linux.*)\.so/.test(name)), []);
    assert.ok(fromHost.includes('napi_module_register'));
    assert.deepEqual(fromHost.filter((name) => !/^(napi|node_api|uv)_/.test(name)), []);
});

test('loading it changes nothing in its host', (t) => {
    if (process.platform !== 'linux') return t.skip('the state is read from /proc');
    const check = () => {
        const status = () => require('node:fs').readFileSync('/proc/thread-self/status', 'utf8');
        const state = () => status().match(/^(Umask|SigBlk|SigIgn|SigCgt):.*/gm);
        const before = state();
        require(process.env.WRAPPER);
        require('node:assert/strict').deepEqual(state(), before);
    };
    runNode(['-e', `(${check})()`], { WRAPPER: require.resolve('../../../lib') });
});
