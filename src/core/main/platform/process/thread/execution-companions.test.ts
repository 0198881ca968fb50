/*
 * Checks what surrounds an execution: releasing its resources, deciding from its output that a
 * process is ready, and looking for secrets in its streams and texts. Promises are settled by
 * hand, so that a test decides whether an answer comes before or after the event that outdates it.
 * Size limits are read from `PLUGIN_SECRET_SINK_LIMITS`, so the refusal test follows them when
 * they change.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ProcessExitUnconfirmedError, releaseProcessResources } from './execution-release.ts';
import { ProcessInputReadiness } from '../input-readiness.ts';
import { PLUGIN_SECRET_SINK_LIMITS } from '../limits.ts';
import { PluginSecretSinkLease } from '../secret-sink.ts';

afterEach(() => vi.restoreAllMocks());

test('the failure of an execution stays the one to report', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const stuck = new Error('stuck');
  const release = (): never => {
    throw stuck;
  };
  await expect(releaseProcessResources(undefined, release)).rejects.toBe(stuck);
  // With a primary failure the call resolves, and the cleanup error goes only to the log.
  await releaseProcessResources(new Error('refused'), release);
  expect(log).toHaveBeenCalledWith('[process] execution cleanup failed after primary refusal', stuck);
});

test('what an unconfirmed process may still use is released when it is gone', async () => {
  const gone = Promise.withResolvers<void>();
  const released = vi.fn();
  await releaseProcessResources(new ProcessExitUnconfirmedError('no exit', gone.promise), released);
  expect(released).not.toHaveBeenCalled();
  // A rejected retirement counts as gone too: `releaseAfter` swallows the rejection and then
  // releases.
  gone.reject(new Error('killed'));
  await vi.waitFor(() => expect(released).toHaveBeenCalledOnce());
});

test('a process is ready only by its latest output', async () => {
  const answers: PromiseWithResolvers<boolean>[] = [];
  const asked: string[] = [];
  const ready = vi.fn();
  let current = true;
  const readiness = new ProcessInputReadiness({
    current: () => current,
    recognize: (output) => {
      asked.push(output);
      const answer = Promise.withResolvers<boolean>();
      answers.push(answer);
      return answer.promise;
    },
    ready,
  });
  readiness.changed('> ');
  readiness.changed('> working', true);
  // This answer is about '> ', which '> working' has already replaced, so it must not announce
  // readiness.
  answers[0]?.resolve(true);
  await vi.waitFor(() => expect(asked).toEqual(['> ', '> working']));
  expect(ready).not.toHaveBeenCalled();
  answers[1]?.resolve(true);
  await vi.waitFor(() => expect(ready).toHaveBeenCalledOnce());

  readiness.changed('quiet', false);
  expect(asked).toHaveLength(2);
  readiness.probe();
  // Passing false asks nothing new, yet it outdates the answer that the probe is still waiting
  // for.
  readiness.changed('changed silently', false);
  answers[2]?.resolve(true);
  await answers[2]?.promise;
  current = false;
  readiness.probe();
  await Promise.resolve();
  expect(asked).toHaveLength(3);
  expect(ready).toHaveBeenCalledOnce();
});

test('a secret is seen across two chunks of one stream, and in a text', () => {
  const lease = new PluginSecretSinkLease(['0123456789', 'short']);
  expect(lease.observe('stdout', Buffer.from('...012345'))).toBe(false);
  // Tails are kept per stream, so these digits do not complete the '012345' that stdout ended
  // with.
  expect(lease.observe('stderr', Buffer.from('6789'))).toBe(false);
  expect(lease.observe('stdout', Buffer.from('6789...'))).toBe(true);
  expect(lease.contains('it is 0123456789')).toBe(true);
  // A form shorter than `minMatchBytes` is held but never matched.
  expect(lease.contains('short')).toBe(false);
  lease.dispose();
  expect(lease.contains('it is 0123456789')).toBe(false);
  expect(lease.observe('stdout', Buffer.from('0123456789'))).toBe(false);
});

test('secrets that do not fit are refused', () => {
  const { secrets, secretBytes } = PLUGIN_SECRET_SINK_LIMITS;
  expect(() => new PluginSecretSinkLease(Array(secrets + 1).fill('x'))).toThrow('too many secrets for one process');
  for (const secret of ['', 'x'.repeat(secretBytes + 1)]) {
    expect(() => new PluginSecretSinkLease([secret])).toThrow(
      expect.objectContaining({ code: 'secret_binding_invalid' }),
    );
  }
});
