/*
 * Plays a Node inspector on a free loopback port: it lists one program over HTTP, does the
 * WebSocket handshake by hand and sends at most one message. The cases check that JSON comes back
 * parsed, and anything else as undefined.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { LOOPBACK } from './loopback.ts';
import { askNodeInspector } from './node-inspector.ts';

test.each([
  ['{"id":1}', { id: 1 }],
  ['no JSON', undefined],
  ['', undefined],
])('whoever listens on the port may answer anything, or nothing: %j', async (said, answer) => {
  const asking = new AbortController();
  const sockets: Duplex[] = [];
  const server = createServer((_request, response) => response.end('[{"id":"program"}]'));
  server.on('upgrade', ({ headers }, socket) => {
    const key = `${headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
    // A WebSocket client refuses the handshake unless this is the base64 SHA-1 of its key joined
    // to the standard's fixed GUID.
    const accepted = createHash('sha1').update(key).digest('base64');
    socket.write(
      `HTTP/1.1 101 \r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accepted}\r\n\r\n`,
    );
    sockets.push(socket);
    socket.once('data', () => {
      if (said === '') asking.abort();
      // Its only message, and the word that it closes.
      else socket.end(Buffer.concat([Buffer.from([0x81, said.length]), Buffer.from(said), Buffer.from([0x88, 0])]));
    });
  });
  server.listen(0, LOOPBACK);
  onTestFinished(() => {
    // Closing the server does not end upgraded sockets, so they are destroyed here.
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  expect(await askNodeInspector(port, { method: 'any' }, asking.signal)).toEqual(answer);
});
