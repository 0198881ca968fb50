/*
 * Runs the plugin side in a real module worker and checks that it and the host's code agree. One
 * test walks a session in order: init, activation, a command, the broker call that follows, and
 * its result sent back in chunks. The other has the worker judge a list of messages and compares
 * the verdicts with the expected ones.
 */
import { expect, onTestFinished, test } from 'vitest';
import { pluginLaneRequestKey, pluginLaneTerminalKey } from './lanes/calls.ts';
import { BrokerResultJob } from './lanes/result-job.ts';
import { isPluginWorkerClientMessage } from './messages/table.ts';
import { isPluginWorkerBrokerCall, pluginWorkerMethodRefusal } from './methods/table.ts';
import { INIT, MESSAGE_CASES } from './testing/message-cases.ts';

/**
 * The first message picks the worker's part: null for a session, a list of messages for verdicts.
 * The port travels with it and carries everything after.
 */
function startWorker(first: unknown) {
  const worker = new Worker(new URL('./testing/plugin-side.ts', import.meta.url), { type: 'module' });
  const { port1: port, port2 } = new MessageChannel();
  onTestFinished(() => {
    worker.terminate();
    port.close();
  });
  worker.postMessage(first, [port2]);
  const next = () =>
    new Promise<any>((resolve, reject) => {
      // Setting onmessage also starts the port, so what came before the first call was queued.
      // Each call replaces the handler, so await one answer before asking for the next.
      port.onmessage = ({ data }) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message));
    });
  return { port, next };
}

test('a worker is started, calls the broker, and gets 5 MB in chunks as they were', async () => {
  const { port, next } = startWorker(null);
  const init = { protocol: 3, type: 'init', ...INIT };
  port.postMessage(init);
  const activated = await next();
  expect(activated).toEqual({ protocol: 3, type: 'activated' });
  expect(pluginLaneTerminalKey('worker', activated)).toBe(pluginLaneRequestKey('host', init));

  port.postMessage({
    protocol: 3,
    type: 'invoke-command',
    requestId: 'h:1',
    command: 'sample.hello',
    deadlineMs: 60_000,
  });
  const call = await next();
  expect(isPluginWorkerClientMessage(call)).toBe(true);
  expect(pluginWorkerMethodRefusal(call.method, 'standard', [])).toBeNull();
  expect(isPluginWorkerBrokerCall(call.method, call.args)).toBe(true);

  // These are values that a plain JSON or UTF-8 trip would change: a negative zero and half a
  // surrogate pair. The text repeats 7 UTF-8 bytes (1 + 4 + 2) 750,000 times, which makes
  // 5,250,000.
  const value = { zeros: [-0, 0], halfAPair: '\ud83d', text: 'a😀ж'.repeat(750_000) };
  const job = new BrokerResultJob(call.requestId, value);
  const types: string[] = [];
  for (let done = false; !done; job.advance()) {
    const { message, terminal } = job.prepare({ sessionId: crypto.randomUUID(), generation: '0'.repeat(32) });
    port.postMessage(message);
    types.push(message.type);
    done = terminal;
  }
  expect(job.bytes).toBeGreaterThan(5_000_000);
  expect(types.length).toBeGreaterThan(100);
  expect(new Set(types)).toEqual(new Set(['broker-result-chunk', 'broker-result-complete']));

  const result = await next();
  expect(isPluginWorkerClientMessage(result)).toBe(true);
  // Compared as a boolean, so that a failure doesn't print millions of characters. The rest is
  // compared with the text blanked, and toStrictEqual tells -0 from 0.
  expect(result.value.text === value.text).toBe(true);
  expect({ ...result.value, text: '' }).toStrictEqual({ ...value, text: '' });
});

test('a worker gives every message the verdict that the host gives it', async () => {
  const verdicts = await startWorker(MESSAGE_CASES.map(({ message }) => message)).next();
  expect(MESSAGE_CASES.map(({ name }, index) => `${name}: ${verdicts[index]}`)).toEqual(
    MESSAGE_CASES.map(({ name, verdict }) => `${name}: ${verdict}`),
  );
});
