/*
 * Runs the search for agent sessions against real processes and a real ledger store, with a test
 * clock in place of waiting. Shell processes hold session files open, and the ledger has one task
 * for each of them plus one whose terminal is gone. The first half checks that an early look binds
 * sessions to attempts by start time. The second half ends the attempts and checks that the final
 * figures replace the early ones. Both go through `follow`, which needs the ledger as it stands
 * after the change.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import {
  ledgerAttempt,
  ledgerRecord,
  LEDGER_OWNER,
  LEDGER_PROJECT,
} from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { makeProject } from '#test/driver/fixture.ts';
import { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import { ledgerText, testLedgers } from '../../ledger/testing.ts';
import { dayFolders } from '../usage/codex-rollouts.ts';
import { createFileHolderProbe } from '../usage/holders/probe.ts';
import { openSessions } from '../usage/open-sessions.ts';
import { readNativeSessionUsage } from '../usage/reader.ts';
import type { CapturedSessionCaller } from './contract.ts';
import { createNativeSessions } from './native-sessions.ts';

/**
 * Taken once, so that folder names, start times and usage rows are all offsets from the same
 * instant.
 */
const START = Date.now();
const A_MINUTE = 60_000;

/** A terminal in which a tool goes on writing its record of a session. */
async function terminalWith(file: string, startedAt: number) {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, '');
  // The inner shell opens the file for appending as descriptor 3 and then becomes `sleep`, which
  // keeps it open. The pid handed back is that of the outer shell, so the file is held by a child
  // of the known process and not by that process itself.
  const child = spawn('sh', ['-c', 'sh -c "exec 3>>\\"$0\\"; echo ready; exec sleep 60" "$0" & wait', file], {
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  });
  // `detached` makes the shell the leader of its own process group, and the negative pid kills
  // that whole group. Killing the shell alone would leave `sleep` holding the file.
  onTestFinished(() => void process.kill(-child.pid!, 'SIGKILL'));
  // "ready" is printed after the file was opened, so from here on the probe can find the holder.
  await once(child.stdout, 'data');
  return { pid: child.pid!, startedAt };
}

/**
 * A row tells the running total of the session, not an increment: 10 and later 30 input tokens,
 * with 1 output token, count as 11 and then 31.
 */
function codexTotals(input: number, at: number): string {
  const info = { total_token_usage: { input_tokens: input, output_tokens: 1 } };
  const row = { type: 'event_msg', timestamp: new Date(at).toISOString(), payload: { type: 'token_count', info } };
  return `${JSON.stringify(row)}\n`;
}

it.runIf(process.platform === 'linux')('what Codex and Zuzu use in terminals is counted for their tasks', async () => {
  const home = makeProject();
  const rollout = (id: string): string => join(dayFolders(home, START, START)[0]!, `rollout-2026-01-01T00-00-00-${id}`);
  const [first, second] = ['a', 'b'].map(
    (letter) => `${rollout(`${letter.repeat(8)}-1111-4111-8111-111111111111`)}.jsonl`,
  );
  const wire = join(home, '.zuzu-code/sessions/wd_x/Ses-1/agents/main/wire.jsonl');
  // Listed in another order than the tasks, so that a match by position would fail and only the
  // start times can bring them together.
  const terminals = [
    await terminalWith(second!, START + A_MINUTE),
    await terminalWith(first!, START + 100),
    await terminalWith(wire, START + 200),
  ];

  const task = (id: string, provider: string, startedAt: number) => {
    const record = ledgerRecord(id);
    const goalRef = { kind: 'native-session', id: `${provider}:native-session:${id}` };
    const attempts = [ledgerAttempt(id, { startedAt: new Date(startedAt).toISOString() })];
    return { ...record, task: { ...record.task, kind: 'native-session', goalRef }, attempts };
  };
  const records = [
    task('one', 'codex', START),
    task('two', 'codex', START + A_MINUTE),
    task('three', 'zuzu', START),
    // Its terminal has gone.
    task('old', 'codex', START - 60 * A_MINUTE),
  ];
  const { store } = testLedgers();
  await store.publish(LEDGER_OWNER, null, ledgerText([], { records }));
  const ledger = new AgentSessionLedgerBridge(store);

  const clock = createTestClock(START + 2 * A_MINUTE);
  const failed = vi.fn();
  const owner = { ownerId: LEDGER_OWNER, projectKey: LEDGER_PROJECT };
  const caller = { ...owner, signal: AbortSignal.any([]), assertCurrent() {} } as unknown as CapturedSessionCaller;
  const probe = createFileHolderProbe(vi.fn());
  const sessions = createNativeSessions({
    terminals: () => terminals,
    // `now` is the instant from which the rollout's day folder was made, so that a run around
    // midnight still looks in that folder.
    openSessions: (provider, pids) => openSessions(provider, pids, { probe, home, now: START }),
    ledger: () => ledger.readOptional(owner),
    read: (identity, window) => readNativeSessionUsage(identity, window, { home }),
    record: (identity, values) => ledger.recordNativeMetrics(identity, values),
    failed,
    clock,
  });
  onTestFinished(() => sessions.dispose());
  // A source id reads `native-session:provider:session:hash`, so its third part is the session;
  // five letters of it tell the sessions apart.
  const figures = () =>
    Object.fromEntries(
      ledger
        .readOptional(owner)!
        .records.map(({ task: { id }, measurements }) => [
          id,
          measurements.map(({ sourceId, value }) => `${sourceId.split(':')[2]!.slice(0, 5)} ${value}`).join(),
        ]),
    );

  appendFileSync(first!, codexTotals(10, START + 500));
  sessions.follow(caller, ledger.readOptional(owner)!);
  // Exactly the wait before the first look.
  await clock.advance(1000);
  // Empty files give a zero that is recorded all the same, and this binds the session to its
  // attempt. "old" began an hour before, far beyond the five minutes allowed between an attempt
  // and its terminal.
  await expect.poll(figures).toEqual({ one: 'aaaaa 11', two: 'bbbbb 0', three: 'ses-1 0', old: '' });

  // The end of an attempt tells the whole.
  appendFileSync(first!, codexTotals(30, START + A_MINUTE));
  appendFileSync(
    wire,
    `${JSON.stringify({ type: 'usage.record', time: START + 600, usage: { inputOther: 3, output: 2 } })}\n`,
  );
  await ledger.mutate(owner, (document) => ({
    ...document,
    records: document.records.map((entry) => ({
      ...entry,
      attempts: entry.attempts.map((attempt) => ({
        ...attempt,
        endedAt: new Date(START + 2 * A_MINUTE).toISOString(),
      })),
    })),
  }));
  // All attempts have ended now, so this call measures through the usage recorder and plans no
  // further look.
  sessions.follow(caller, ledger.readOptional(owner)!);
  await expect.poll(figures).toEqual({ one: 'aaaaa 31', two: 'bbbbb 0', three: 'ses-1 5', old: '' });
  expect(failed).not.toHaveBeenCalled();
});
