/*
 * Feeds made-up terminal output to `DevServerPreviewOffers` and checks which addresses come out.
 * The table covers reading: how chunks join into lines, what is cut off, and which hosts are
 * accepted or rewritten. The last test covers the life of one process, with its limit on addresses
 * and the calls to the listener.
 */
import { expect, test, vi } from 'vitest';
import { DevServerPreviewOffers } from './dev-server-offers.ts';

const URL = 'http://localhost:5173/';

test.each<[string, string[], string[]]>([
  ['a sentence', [`Listening on (${URL}).\r\n`], [URL]],
  ['colours inside the address', ['\x1b[36mhttp://localhost:\x1b[1m5173\x1b[22m/\x1b[39m\r\n'], [URL]],
  ['two chunks', ['ht', 'tp://localhost:51', '73\n'], [URL]],
  ['an unfinished line', [URL], []],
  ['a line that is written anew', [`http://localhost:1/\r${URL}\r\n`], [URL]],
  ['other hosts and logins', ['http://localhost.example.org http://127.example.org http://me@localhost\n'], []],
  [
    'every loopback name',
    ['http://a.localhost http://127.1.2.3 https://[::1]\n'],
    ['http://a.localhost/', 'http://127.1.2.3/', 'https://[::1]/'],
  ],
  [
    'every address of the machine',
    ['Serving HTTP on 0.0.0.0 port 8000 (http://0.0.0.0:8000/) ...\n', 'http://[::]:1/a\n'],
    ['http://127.0.0.1:8000/', 'http://[::1]:1/a'],
  ],
  ['a line that is too long, then a good one', ['x'.repeat(5000), ' http://localhost:1\n', `${URL}\n`], [URL]],
  ['a flood, whose cut line is not read', [`http://localhost:1\n${'\n'.repeat(70_000)}${URL}\n`], [URL]],
])('%s', (_name, chunks, expected) => {
  // Each row gets a new instance, since lines and addresses are kept between chunks.
  const offers = new DevServerPreviewOffers();
  offers.start('server');
  for (const chunk of chunks) offers.output('server', chunk);
  expect(offers.all().map(({ url }) => url)).toEqual(expected);
});

test('a process offers eight addresses, each once, until it ends', () => {
  const offers = new DevServerPreviewOffers();
  const changed = vi.fn<() => void>();
  offers.onChanged(changed);
  offers.output('unknown', `${URL}\n`);
  offers.start('server');
  // Port 1 comes twice and counts once, ports 2 to 8 fill the limit, and port 9 is refused without
  // a call. The output of the unknown process, sent before, adds nothing either.
  for (const port of [1, 1, 2, 3, 4, 5, 6, 7, 8, 9]) offers.output('server', `http://localhost:${port}\n`);
  expect([offers.all().length, changed.mock.calls.length]).toEqual([8, 8]);
  offers.exit('server');
  // The end of the process drops its eight offers in one go and makes the ninth call.
  expect([offers.all().length, changed.mock.calls.length]).toEqual([0, 9]);
});
