/** The least that an agent's client can talk to: one program on loopback that answers every call by itself. */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

const server = createServer((request, response) => {
  const chunks: Buffer[] = [];
  request.on('data', (chunk: Buffer) => chunks.push(chunk));
  request.on('end', () => {
    if (request.method !== 'POST') return response.writeHead(405).end();
    const { id, method, params } = JSON.parse(Buffer.concat(chunks).toString());
    // A message without an id is a notification: it expects no result, so an empty 202 ends it.
    if (id === undefined) return response.writeHead(202).end();
    // Whatever isn't `initialize` gets a tool's result: a text argument "hi" comes back as "hi", a
    // missing one as empty text.
    const result =
      method === 'initialize'
        ? {
            protocolVersion: params.protocolVersion,
            capabilities: { tools: {} },
            serverInfo: { name: 'bare', version: '1' },
          }
        : { content: [{ type: 'text', text: params?.arguments?.text ?? '' }] };
    return response
      .writeHead(200, { 'content-type': 'application/json' })
      .end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  });
});
// Port 0 lets the system choose a free port; the printed number tells it to whoever started the
// program.
server.listen(0, '127.0.0.1', () => console.log((server.address() as AddressInfo).port));
