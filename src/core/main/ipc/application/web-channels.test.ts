import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { requestBinary } from './web-channels.ts';

it('fetches what a web address answers, up to a size, and tells why it can not', async () => {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ url, headers }, response) => {
    asked.push(headers.cookie);
    response.setHeader('content-type', 'image/png').setHeader('set-cookie', 'a=1');
    if (url === '/missing') response.writeHead(404, 'Not Found').end();
    else response.end(url === '/large' ? Buffer.alloc(17 * 1024 * 1024) : 'abc');
  }).listen(0, '127.0.0.1');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const address = `127.0.0.1:${port}`;
  expect(await requestBinary(`http://${address}/a`)).toEqual({ ok: true, base64: 'YWJj', contentType: 'image/png' });
  expect(await requestBinary(`http://${address}/missing`)).toEqual({ ok: false, error: '404 Not Found' });
  expect(await requestBinary(`http://${address}/large`)).toEqual({ ok: false, error: 'More than 16 MiB' });
  expect(asked).toEqual([undefined, undefined, undefined]);
  for (const refused of ['file:///etc/passwd', 'data:text/plain,a', `http://user:secret@${address}/a`]) {
    expect(await requestBinary(refused)).toMatchObject({ ok: false });
  }
  expect(asked).toHaveLength(3);
});
