/*
 * Takes one upload through a real loopback server and a test broker, from refused requests to the
 * failure that closes the address. The order matters, since the last bad request ends the binding.
 */
import { request } from 'node:http';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { PluginTransferCreditServer } from './credit-server.ts';
import { ref, startBroker } from './testing.ts';

/**
 * Answers only the status. Each request gets its own connection, and the body is drained unread.
 */
function statusOf(url: string, headers: Record<string, string>, method = 'GET'): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const sent = request(url, { method, headers, agent: false }, (response) => {
      response.resume();
      resolve(response.statusCode);
    });
    sent.on('error', reject).end();
  });
}

it('answers only the sidecar, only while the transfer lives, and only in its direction', async () => {
  // `server` is declared one line later, which works because the callback runs only when a
  // transfer settles.
  const { broker, bind, files } = startBroker(undefined, { onSettled: (id) => server.revoke(id) });
  const server: PluginTransferCreditServer = new PluginTransferCreditServer(() => broker);
  onTestFinished(() => server.close());
  writeFileSync(path.join(files, 'a'), 'hello');
  const { id } = bind({ file: { source: ref('a') } });
  const url = await server.expose(id, 'file');
  const credit = { 'vorn-transfer-sequence': '0', 'vorn-transfer-credit': '9' };
  expect(await statusOf(url, { ...credit, origin: 'http://page.example' })).toBe(403);
  expect(await statusOf(url, { ...credit, host: 'page.example' })).toBe(403);
  expect(await statusOf(`${url}0`, credit)).toBe(404);
  expect(await statusOf(url, credit, 'PUT')).toBe(405);
  const answer = await fetch(url, { headers: credit });
  // None of the refusals above spent sequence 0. Of the 9 bytes asked for, the file has 5.
  expect([answer.status, await answer.text()]).toEqual([200, 'hello']);
  // Sequence 7 is neither a repeat of 0 nor the next one, 1. That fails the binding, whose
  // settlement revokes the address, hence the 404 below.
  expect(await statusOf(url, { 'vorn-transfer-sequence': '7', 'vorn-transfer-credit': '9' })).toBe(409);
  expect([broker.receipt(id)?.outcome, await statusOf(url, credit)]).toEqual(['failed', 404]);
});
