// Passes WebSockets on to a TCP port, both on 127.0.0.1, and pings along the way: node websocket_bridge.js FROM TO
'use strict';

const net = require('node:net');
const { WebSocketServer, createWebSocketStream } = require('ws');

const [from, to] = process.argv.slice(2).map(Number);

new WebSocketServer({ host: '127.0.0.1', port: from }).on('connection', (webSocket) => {
    const client = createWebSocketStream(webSocket);
    const server = net.connect({ host: '127.0.0.1', port: to, noDelay: true });
    client.on('data', () => webSocket.ping('still there?'));
    client.on('error', () => server.destroy());
    server.on('error', () => client.destroy());
    client.pipe(server).pipe(client);
});
