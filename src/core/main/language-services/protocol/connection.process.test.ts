/*
 * Drives `JsonRpcConnection` from the server's side, mostly over in-memory streams and with a test
 * clock, so time passes only when a test advances it. `connect` parses what the connection writes
 * into `sent`, and `say` frames what the server answers. The shutdown tests start real processes
 * instead, because only those have signals and process groups. The last test covers the close
 * barrier and the retirement cohort by themselves.
 */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { describe, expect, it } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { bundled } from '#test/bundled.ts';
import { posixProcessGroupExists } from '../../platform/process/process-group.ts';
import { CloseBarrier, RetirementCohort } from './closing.ts';
import { JsonRpcConnection, type ConnectionHooks } from './connection.ts';
import { encodeLspMessage } from './frames.ts';
import { ProtocolJsonPool } from './json-pool.ts';
import { MAX_QUEUED_BYTES, REQUEST_TIMEOUT_MS } from './limits.ts';
import { LspMessageParser, type LspMessage } from './message-parser.ts';

/**
 * One decoder pool serves all connections here; each of them retains it for itself.
 */
const pool = new ProtocolJsonPool(bundled(new URL('protocol-json.worker.ts', import.meta.url)));

/** A connection whose other end is the test. */
function connect(hooks: ConnectionHooks = {}) {
  // PassThrough streams stand for the three pipes: what the connection writes to `stdin` can be
  // read here, and what is written to `stdout` reaches the connection.
  const streams = { stdin: new PassThrough(), stdout: new PassThrough(), stderr: new PassThrough() };
  // `kill` reports "close" at once, so a shutdown over these streams finds its process gone. It
  // may name `process` because it runs only after the assignment.
  const process = Object.assign(new EventEmitter(), streams, { kill: () => process.emit('close') });
  const clock = createTestClock();
  const parser = new LspMessageParser();
  const sent: LspMessage[] = [];
  process.stdin.on('data', (chunk: Buffer) => sent.push(...parser.push(chunk)));
  const connection = new JsonRpcConnection(pool, process, ['/w/a b'], hooks, clock);
  const say = (message: object) => process.stdout.write(encodeLspMessage(message));
  return { connection, process, clock, sent, say };
}

describe('a request', () => {
  it('takes only its own answer, or its error', async () => {
    const { connection, say } = connect();
    // Ids count from 1, so the first request has id 1 and the second id 2. The text "1" matches
    // neither, and the error for 2 may come before the answer for 1.
    const [first, second] = [connection.request('a'), connection.request('b')];
    say({ id: '1', result: 'text id' });
    say({ id: 9, result: 'unknown id' });
    say({ id: 2, error: { code: -5, message: 'no', data: 1 } });
    say({ id: 1, result: 'mine' });
    await expect(second.promise).rejects.toMatchObject({ message: 'b: no', code: -5, data: 1 });
    expect(await first.promise).toBe('mine');
  });

  it('is given up once, by time or by its caller', async () => {
    const { connection, clock, sent, say } = connect();
    // The handler is attached at once, since this promise rejects while the test is busy with the
    // other request.
    const late = connection.request('a').promise.catch((error: Error) => error.message);
    const { id, promise } = connection.request('b', { x: 1 });
    connection.cancel(id);
    // The second cancel finds no pending request, so `sent` holds just one cancel message for id
    // 2.
    connection.cancel(id);
    await expect(promise).rejects.toMatchObject({ message: 'Language server request cancelled: b', code: -32800 });
    await clock.advance(REQUEST_TIMEOUT_MS);
    // Request 1 was forgotten when its time ran out, so this answer changes nothing.
    say({ id: 1, result: 'late' });
    expect(await late).toBe('Language server request timed out: a');
    expect(sent).toEqual([
      { jsonrpc: '2.0', id: 1, method: 'a' },
      { jsonrpc: '2.0', id: 2, method: 'b', params: { x: 1 } },
      { jsonrpc: '2.0', method: '$/cancelRequest', params: { id: 2 } },
      { jsonrpc: '2.0', method: '$/cancelRequest', params: { id: 1 } },
    ]);
    expect(connection.isClosed).toBe(false);
  });

  type Ends = ReturnType<typeof connect>;
  const stopReading = ({ process, connection }: Ends): void => {
    process.stdin.pause();
    // Ten texts of an eighth of the limit make 10/8 of it. Even if the stream takes the first one,
    // 9/8 remain for the queue, which is too much. Calls after the overflow do nothing.
    for (let index = 0; index < 10; index++) connection.notify('big', 'x'.repeat(MAX_QUEUED_BYTES / 8));
  };

  it.each<[string, (ends: Ends) => unknown]>([
    [
      'Language server exited (SIGKILL)',
      ({ process }) => [process.emit('exit', null, 'SIGKILL'), process.emit('close')],
    ],
    ['Language server output closed', ({ process }) => process.stdout.destroy()],
    ['LSP header must hold', ({ process }) => process.stdout.write('hello\r\n\r\n')],
    ['Language server stopped reading its input', stopReading],
  ])('fails with its connection: %s', async (message, breakIt) => {
    let closes = 0;
    const ends = connect({ onClose: () => closes++ });
    const { promise } = ends.connection.request('a');
    breakIt(ends);
    await expect(promise).rejects.toThrow(message);
    await expect(ends.connection.request('b').promise).rejects.toThrow('Language server is closed');
    await ends.connection.shutdown();
    // The close hook ran once although both the failure and `shutdown` lead to it, and no request
    // left its timer behind.
    expect([closes, ends.clock.pendingTimers]).toEqual([1, 0]);
  });
});

const refuse = (): never => {
  throw new Error('refused');
};
const declined = (failureReason: string) => ({ result: { applied: false, failureReason } });

// Each row holds a method, its parameters, the hooks and the expected reply. In the second row the
// hook gives one value for two items, so the server gets an empty object for each item instead.
it.each<[string, object, ConnectionHooks, object]>([
  ['workspace/configuration', { items: [1, 2] }, { configuration: (items) => items }, { result: [1, 2] }],
  ['workspace/configuration', { items: [1, 2] }, { configuration: () => [1] }, { result: [{}, {}] }],
  ['workspace/workspaceFolders', {}, {}, { result: [{ uri: 'file:///w/a%20b', name: 'a b' }] }],
  ['workspace/semanticTokens/refresh', {}, {}, { result: null }],
  ['other', {}, {}, { error: { code: -32601, message: 'Unsupported server request: other' } }],
  ['other', {}, { onRequest: () => ({ handled: true }) }, { result: null }],
  ['other', {}, { onRequest: refuse }, { error: { code: -32603, message: 'Server request handler failed: other' } }],
  [
    'other',
    {},
    { onRequest: () => ({ handled: true, result: Promise.try(refuse) }) },
    { error: { code: -32603, message: 'refused' } },
  ],
  ['workspace/applyEdit', {}, { applyEdit: async () => true }, declined('Workspace edits are unavailable')],
  ['workspace/applyEdit', { edit: {} }, { applyEdit: async () => true }, { result: { applied: true } }],
  [
    'workspace/applyEdit',
    { edit: {} },
    { applyEdit: async () => false },
    declined('The editor declined the workspace edit'),
  ],
  ['workspace/applyEdit', { edit: {} }, { applyEdit: refuse }, declined('refused')],
])('answers a server that asks %s (%#)', async (method, params, hooks, reply) => {
  const { sent, say } = connect(hooks);
  say({ id: 'x', method, params });
  await expect.poll(() => sent).toEqual([{ jsonrpc: '2.0', id: 'x', ...reply }]);
});

describe.skipIf(process.platform === 'win32')('shutting down', () => {
  // Ignores SIGTERM, and the interval keeps it alive, so only a signal that cannot be caught ends
  // it.
  const stubborn = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);`;
  // The server starts a stubborn child and says "ready" only after that child has printed. The
  // child prints after it has installed its SIGTERM handler, so the test cannot signal it too
  // early. `message.length` serves as the byte count because the messages are plain ASCII.
  const withChild = (script: string) => `
    const child = require('child_process').spawn(process.execPath, ['-e', ${JSON.stringify(`${stubborn} console.log()`)}]);
    const say = (message) => process.stdout.write('Content-Length: ' + message.length + '\\r\\n\\r\\n' + message);
    child.stdout.once('data', () => say('{"method":"ready"}'));
    ${script}`;
  // The only request this server gets is "shutdown", which has id 1, so a fixed answer is enough.
  const polite = `process.stdin.on('data', (text) => text.includes('"exit"') ? process.exit() : say('{"id":1}'));`;

  it.each([
    ['a polite server', polite],
    ['a server that ignores everything', stubborn],
  ])('leaves nothing of %s, nor its child', async (_name, script) => {
    // Detached, the server leads a process group of its own on POSIX. Its pid is then also the
    // group id, which the last check uses to find a surviving child.
    const child = spawn(process.execPath, ['-e', withChild(script)], { detached: true });
    const ready = Promise.withResolvers<void>();
    const connection = new JsonRpcConnection(pool, child, [], { onNotification: () => ready.resolve() });
    await ready.promise;
    await connection.shutdown();
    if (script === stubborn) expect(child.signalCode).toBe('SIGKILL');
    await expect.poll(() => posixProcessGroupExists(child.pid!)).toBe(false);
  });
});

it('reports a failed close hook when it shuts down', async () => {
  const { connection, process } = connect({ onClose: refuse });
  // The exit closes the connection and runs the hook, long before `shutdown` is called. The hook's
  // error must be kept until then.
  process.emit('exit', 0, null);
  process.emit('close');
  await expect(connection.shutdown()).rejects.toMatchObject({
    message: 'Language server cleanup failed',
    errors: [{ message: 'refused' }],
  });
});

it('waits for a close, and retires once while keeping failures', async () => {
  const source = new EventEmitter();
  const barrier = new CloseBarrier(source);
  // A wait that runs out answers false and leaves the barrier usable for the next one.
  expect(await barrier.wait(0)).toBe(false);
  const wait = barrier.wait(50_000);
  source.emit('close');
  expect([await wait, await barrier.wait(0)]).toEqual([true, true]);

  const good = { closes: 0, close: () => good.closes++ };
  const cohort = new RetirementCohort<{ close(): unknown }>((resource) => resource.close());
  const failed = cohort.retire({ close: refuse });
  await Promise.allSettled([cohort.retire(good), cohort.retire(good), failed]);
  // A resource stays known after it has been closed, so this call does not close it again.
  await cohort.retire(good);
  expect(good.closes).toBe(1);
  // The finished retirement has left the cohort and the failed one has stayed, so a later disposal
  // can still report it.
  expect(cohort.snapshot()).toEqual([failed]);
});
