/*
 * Checks who pays for a terminal launched from a spec: an authorized task or an action slot. The
 * helper builds a fake host and api, runs the handler once and returns a log of what happened, in
 * order. The assertions compare whole logs, so an extra close or a missing preparation fails them
 * too.
 */
import { expect, test } from 'vitest';
import type { BrokerCall } from '../contract.ts';
import { terminals } from './terminals.ts';

const REF = { handle: 'lease', revision: 1 };
const TASK = { handle: 'task', aclRevision: 'acl' };
const CLAUDE = { tool: 'claude', operation: 'start' };

/** An agent's task that the person let start "claude/start", and no gesture beyond those given. */
async function launch(spec: object, gestures = 0): Promise<readonly unknown[]> {
  const told: unknown[] = [];
  let left = gestures;
  const host = {
    refs: {
      mint: () => ({ dto: REF }),
      close: () => told.push('closed'),
    },
    actions: {
      // The task is compared by identity, so the handler must pass on the very object from the
      // spec.
      authorizeTerminalLaunchLease: (task: unknown, target: string) => task === TASK && target === 'claude/start',
      consume() {
        // With one gesture the first call passes and brings the count to 0, and a second call
        // would throw. With none, the first call throws.
        if (left-- === 0) throw new Error('action_context_required');
      },
    },
    terminalLaunches: { start: async () => 'started' },
  };
  const api = {
    // The skipped third argument is the operation's params.
    nativePrepareTerminal: async (...[tool, operation, , options]: unknown[]) => {
      told.push([tool, operation, options]);
      return { runToken: 'token', backgroundOnClose: true };
    },
  };
  const call = { method: 'terminal.launchSpec', host, api, principal: 'bearer' } as unknown as BrokerCall;
  // The refusal is logged as it leaves the handler, so "closed" ahead of it shows that the ref was
  // closed before the caller learned of the failure.
  await Promise.resolve(terminals['terminal.launchSpec']!(call, [spec as never])).catch((error: Error) =>
    told.push(error.message),
  );
  return told;
}

test('a task that may start pays for its own terminal, which runs in its lease; any other needs a gesture', async () => {
  expect(await launch({ ...CLAUDE, task: TASK, lease: REF })).toEqual([['claude', 'start', { lease: REF }]]);
  // The task covers claude/start, so claude/login falls back to a gesture, and there is none.
  expect(await launch({ ...CLAUDE, operation: 'login', task: TASK })).toEqual(['closed', 'action_context_required']);
  expect(await launch(CLAUDE)).toEqual(['closed', 'action_context_required']);
  expect(await launch(CLAUDE, 1)).toEqual([['claude', 'start', {}]]);
});
