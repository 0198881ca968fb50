/*
 * Runs the git session against a fake `exec` that records each call and answers from a callback.
 * One test covers the command, its environment and how failures come back as results; the other
 * covers how a run ends, by its id or with the session. An answer of undefined leaves a run open
 * until its signal aborts, which is what the second test relies on.
 */
import { expect, test } from 'vitest';
import type { NativeExecResult } from '#contracts/plugin-api/native/results.ts';
import type { PluginCallActor } from '../broker/contract.ts';
import { createPluginMainGitSession } from './git-session.ts';

/**
 * Its signal never aborts and its check never throws, so each cancellation seen in these tests
 * comes from the session itself.
 */
const actor = { signal: new AbortController().signal, assertCurrent() {} } as unknown as PluginCallActor;

function start(answer: (args: readonly string[]) => Partial<NativeExecResult> | undefined) {
  const ran: unknown[] = [];
  const session = createPluginMainGitSession({
    currentFolder: () => '/project',
    async exec({ signal }, command, args, cwd, options) {
      // Drops the fixed configuration arguments that the session puts before the plugin's own. It
      // counts on there being six, so a change in their number shifts what the tests see.
      const own = args.slice(6);
      ran.push([command, own, cwd, options]);
      const result = answer(own);
      if (result) return { code: 0, stdout: '', stderr: '', ...result };
      // Rejects with the signal's own reason, so the messages expected below are those that the
      // session gave to `abort`.
      return await new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
    },
  });
  const call = (method: string, ...args: unknown[]) => Promise.resolve(session.bind(method)!(actor, args));
  return { session, ran, call };
}

test('git runs in the folder with a fixed environment, and a failure to run is an answer', async () => {
  const { ran, call } = start(([verb]) => {
    if (verb === 'broken') throw new Error('no git');
    return verb === 'remote' ? { stdout: 'https://a.test/b\n' } : { code: 1, stderr: 'odd' };
  });
  expect(await call('git.run', ['status'], { timeoutMs: 5 })).toEqual({ code: 1, stdout: '', stderr: 'odd' });
  expect(ran[0]).toEqual([
    'git',
    ['status'],
    '/project',
    { timeoutMs: 5, env: { GIT_TERMINAL_PROMPT: '0', GIT_OPTIONAL_LOCKS: '0', LC_ALL: 'C' } },
  ]);
  expect(await call('git.remoteUrl')).toBe('https://a.test/b');
  expect(await call('git.run', ['broken'], null)).toMatchObject({ code: -1, stderr: 'no git' });
});

test('a run ends by its id and with its plugin; the same id runs once', async () => {
  const { session, call } = start(() => undefined);
  const first = call('git.run', ['fetch'], null, 'a');
  // The first run is still open, so its id is taken.
  await expect(call('git.run', ['fetch'], null, 'a')).rejects.toThrow('plugin_lane_queue_exhausted');
  await call('git.cancel', 'a');
  await expect(first).rejects.toThrow('Git command was cancelled');
  const second = call('git.run', ['fetch'], null);
  session.dispose();
  await expect(second).rejects.toThrow('The plugin was deactivated');
  // Disposal is final: a run asked for afterwards fails as well.
  await expect(call('git.run', ['fetch'], null)).rejects.toThrow('The plugin was deactivated');
});
