/*
 * Runs real worker threads from source strings and checks how each run ends: by a reply, a
 * refusal, an exit, an error, a deadline or an abort. `parse` supplies defaults that a test
 * overrides one by one. The leak checks apply to each test, so a thread left running would count
 * against it.
 */
import { Worker } from 'node:worker_threads';
import { expect, test } from 'vitest';
import { type ParserRun, runParserWorker } from './parser-worker.ts';
import { failOnHostLeaks } from './testing/host.ts';

failOnHostLeaks();

const never = new AbortController().signal;

function parse(body: string, options: Partial<ParserRun<string>> = {}): Promise<string> {
  return runParserWorker({
    create: () => new Worker(`const { parentPort } = require('node:worker_threads'); ${body}`, { eval: true }),
    task: 'task',
    signal: never,
    deadlineAt: Date.now() + 20_000,
    accepts: (reply) => typeof reply === 'string',
    ...options,
  });
}

test('the first reply decides, and the worker is gone before it is heard', async () => {
  // The second message, 7, would be refused as a reply, but the outcome is settled once and the
  // first message has already done that.
  const reply =
    "parentPort.on('message', (task) => { parentPort.postMessage(task + ' done'); parentPort.postMessage(7); })";
  expect(await parse(reply)).toBe('task done');
});

test.each([
  ['a refused reply', 'parentPort.postMessage(7)', 'parser_invalid_reply'],
  ['an early exit', 'process.exit(3)', 'parser_exit:3'],
  ['its own error', "throw new Error('broken input')", 'broken input'],
])('a run ends with %s', async (_, body, message) => {
  await expect(parse(body)).rejects.toThrow(message);
});

test('a busy worker is cut off by its deadline and by an abort', async () => {
  // An endless loop never returns to the worker's event loop, so no message could stop it; only
  // terminating the thread does.
  await expect(parse('for (;;);', { deadlineAt: Date.now() + 100 })).rejects.toThrow('parser_timed_out');
  const controller = new AbortController();
  const run = parse('for (;;);', { signal: controller.signal });
  // The run executes synchronously up to its first wait, so its abort listener is already in place
  // here.
  controller.abort();
  await expect(run).rejects.toThrow('parser_cancelled');
  // With a signal that has already aborted, the run must fail before it creates a worker.
  const create = (): never => expect.unreachable();
  await expect(parse('', { signal: controller.signal, create })).rejects.toThrow('parser_cancelled');
});

test('a failing clean-up is reported beside the failure that ended the run', async () => {
  const create = (): Worker => {
    const worker = new Worker('process.exit(1)', { eval: true });
    const terminate = worker.terminate.bind(worker);
    worker.terminate = async () => {
      // The real termination still happens, so the thread is gone although the clean-up reports a
      // failure.
      await terminate();
      throw new Error('stuck');
    };
    return worker;
  };
  await expect(parse('', { create })).rejects.toMatchObject({
    message: 'Parser cleanup failed',
    errors: [new Error('parser_exit:1'), new Error('stuck')],
  });
});
