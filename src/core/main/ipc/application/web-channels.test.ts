/*
 * Runs requestBinary against a real local server and checks its answers for success, an HTTP
 * error, a body over the limit and refused addresses. The recorded requests show what truly went
 * over the wire.
 */
import { expect, it } from 'vitest';
import { startLocalService } from '#test/driver/local-service.ts';
import { requestBinary } from './web-channels.ts';

it('fetches what a web address answers, up to a size, and tells why it can not', async () => {
  const { origin, requests } = await startLocalService((path, response) => {
    response.setHeader('content-type', 'image/png').setHeader('set-cookie', 'a=1');
    // 17 MiB is one more than the limit, so reading must stop with an error.
    if (path === '/missing') response.writeHead(404, 'Not Found').end();
    else response.end(path === '/large' ? Buffer.alloc(17 * 1024 * 1024) : 'abc');
  });
  expect(await requestBinary(`${origin}/a`)).toEqual({ ok: true, base64: 'YWJj', contentType: 'image/png' });
  expect(await requestBinary(`${origin}/missing`)).toEqual({ ok: false, error: '404 Not Found' });
  expect(await requestBinary(`${origin}/large`)).toEqual({ ok: false, error: 'More than 16 MiB' });
  // The first answer set a cookie, yet the later requests carry none.
  expect(requests.map(({ cookie }) => cookie)).toEqual([undefined, undefined, undefined]);
  for (const refused of ['file:///etc/passwd', 'data:text/plain,a', origin.replace('//', '//user:secret@')]) {
    expect(await requestBinary(refused)).toMatchObject({ ok: false });
  }
  // Still three: the refused addresses never reached the server, not even the one with a password
  // for its own origin.
  expect(requests).toHaveLength(3);
});
