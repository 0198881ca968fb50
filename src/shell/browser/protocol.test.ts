/*
 * Plays the browser's side over in-memory streams to check that the code -32001 becomes a
 * ProtocolEnded and stays out of the log, while another code becomes a plain Error.
 */
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { Protocol, ProtocolEnded } from './protocol.ts';

test.each([
  ['a page that went meanwhile', -32001, true],
  ['a command that the browser refuses', -32000, false],
])('tells %s from other faults', async (_, code, isEnd) => {
  const fromBrowser = new PassThrough();
  const session = new Protocol(fromBrowser, new PassThrough()).session('page');
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  const answered = session.ask('Page.bringToFront');
  session.tell('Page.bringToFront');
  // Commands are numbered from 1, so 1 answers the `ask` and 2 the `tell`, which alone logs.
  for (const id of [1, 2]) fromBrowser.write(`${JSON.stringify({ id, error: { code, message: 'refused' } })}\0`);
  const error: unknown = await answered.catch((reason: unknown) => reason);
  expect(error instanceof ProtocolEnded).toBe(isEnd);
  expect(said).toHaveBeenCalledTimes(isEnd ? 0 : 1);
  said.mockRestore();
});
