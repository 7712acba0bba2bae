'use strict';

// The native client's TLS inside Node.js, which has an OpenSSL of its own and exports it.

const assert = require('node:assert/strict');
const { execFileSync, spawn } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { test } = require('node:test');

const build = process.env.TALVO_BUILD_DIR;
const library = path.join(build, 'talvo-client.node');

// The machine's compiler makes code only for the plain build's library.
const skip = process.platform !== 'linux' || process.env.TALVO_NODE_COMMAND?.includes(' ');

/** A library that, once loaded, logs on from three threads without end. */
const LOGONS = `
#include <Corvane.h>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>

static void logOnForEver(std::string address) {
    Corvane::Corvane_Environment environment(GetClientRuntime(nullptr, 0));
    Corvane::Corvane_ConnectProperties properties;
    properties.setProperty("ENCRYPT", "TRUE");
    properties.setProperty("sslKeyStore", "");
    properties.setProperty("sslTrustStore", "certificate.pem");
    for (;;) {
        Corvane::Corvane_Connection* connection = environment.createConnection();
        const bool isOn = connection->connect(address.c_str(), "", "DEMO", "Secret1", properties) == CORVANE_OK;
        dprintf(1, "%s\\n", isOn ? "logged on" : connection->error().getErrorText());
        environment.releaseConnection(connection);
    }
}

__attribute__((constructor)) static void start() {
    for (int i = 0; i < 3; ++i) std::thread(logOnForEver, std::string(std::getenv("ADDRESS"))).detach();
}`;

/** Runs in a process of its own: Node's `tls` stands in front of the plain server, and exits amid the handshakes. */
function host(library, port) {
    const fs = require('node:fs');
    require(library);
    let sessions = 0;
    const identity = { key: fs.readFileSync('key.pem'), cert: fs.readFileSync('certificate.pem') };
    const front = require('node:tls').createServer(identity, (client) => {
        const back = require('node:net').connect(port, '127.0.0.1');
        [client, back].forEach((socket) => socket.on('error', () => {}));
        client.pipe(back).pipe(client);
        require('node:crypto').sign('sha256', Buffer.from('x'), identity.key);
        if (++sessions === 12) process.exit(0);
    });
    front.listen(0, '127.0.0.1', () => {
        process.env.ADDRESS = `127.0.0.1:${front.address().port}`;
        require('node:assert').throws(() => process.dlopen({ exports: {} }, './logons.so'), /self-register/);
    });
}

test("it shakes hands with Node's own TLS in one process, which ends cleanly meanwhile", { skip }, async (t) => {
    const cwd = fs.mkdtempSync(path.join(os.tmpdir(), 'talvo-'));
    t.after(() => fs.rmSync(cwd, { recursive: true }));
    const run = (command, args, input) => execFileSync(command, args, { cwd, input, encoding: 'utf8', stdio: 'pipe', timeout: 120_000 });
    run('openssl', 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=127.0.0.1 -keyout key.pem -out certificate.pem'.split(' '));
    run('g++', ['-shared', '-fPIC', `-I${__dirname}`, '-o', 'logons.so', '-xc++', '-', '-xnone', library, `-Wl,-z,nodelete,-rpath,${build}`], LOGONS);

    const server = spawn(path.join(build, 'testserver'), { env: { TALVO_TESTSERVER_PASSWORD: 'Secret1' } });
    t.after(() => server.kill());
    const port = String(await once(server.stdout, 'data')).trim().split(':').pop();

    assert.match(run(process.execPath, ['-e', `(${host})(${JSON.stringify(library)}, ${port})`]), /^(logged on\n){9,}$/);
});
