/*
 * Lets an agent tool give a long answer and measures two things: the time until the host has
 * stored it, relative to reading the same tool directly, and how far the event loop falls behind
 * meanwhile. A child process plays the model. The tool's events go through one session into the
 * host, which records them by way of the ledger bridge and the content store. That session is
 * started once and serves both comparisons, so each answer is a further turn in it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { ledgerRecord, LEDGER_OWNER, LEDGER_PROJECT } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { AgentTaskContentStore } from '#core/main/agents/content/store.ts';
import { AgentSessionLedgerBridge } from '#core/main/agents/ledger/bridge/bridge.ts';
import { serializeTaskLedger } from '#core/main/agents/ledger/format.ts';
import { AgentLedgerStore } from '#core/main/agents/ledger/store.ts';
import { AgentSessionHost } from '#core/main/agents/sessions/host/agent-session-host.ts';
import { SessionTranscript } from '#core/main/agents/sessions/transcripts/transcript.ts';
import { trySession } from '#core/main/agents/sessions/transport/testing.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from '../support/harness.ts';

const TASKS = 100;
const SELECTION = { model: 'default', effort: null };
const NS_PER_MS = 1e6;

/**
 * Gives milliseconds; if the work fails, the error goes on to the caller and there is no time.
 */
async function timeOf(work: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** A long answer of an agent: how soon its last word is stored, and what the host's other work feels of it. */
const bench: Bench = async (compare) => {
  const folder = makeFolder();
  const model = spawn(process.execPath, [join(import.meta.dirname, '../programs/long-answers.ts')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The program's first output is the address at which it answers, so the session can be made only
  // after this.
  const [address] = (await once(model.stdout, 'data')) as [Buffer];
  const stores = join(folder, 'stores');
  mkdirSync(stores);
  const ledgers = new AgentLedgerStore(join(stores, 'ledgers'), {
    projectKey: () => LEDGER_PROJECT,
    projects: () => [LEDGER_PROJECT],
    changed() {},
  });
  // Only task-0 is ever run. The other 99 records are there to give the ledger the size of one in
  // use.
  const records = Array.from({ length: TASKS }, (_, index) => ledgerRecord(`task-${index}`));
  await ledgers.publish(
    LEDGER_OWNER,
    null,
    serializeTaskLedger({ schemaVersion: 8, ledgerRevision: 1, records, workstreams: [] }),
  );
  const ledger = new AgentSessionLedgerBridge(ledgers);
  // A fixed 2^40 bytes, free and in all, so the result does not hang on how full the real disk is.
  const space = { freeBytes: 2 ** 40, capacityBytes: 2 ** 40 };
  const content = new AgentTaskContentStore(join(stores, 'content'), () => space);
  const identity = {
    ownerId: LEDGER_OWNER,
    projectKey: LEDGER_PROJECT,
    taskId: 'task-0',
    attemptId: 'task-0-attempt',
    generation: 1,
  };
  // The session is made before the host, but its events must end in the host. Until
  // createTransport puts the host's emit here, they are dropped.
  let heard: (event: AgentSessionEvent) => void = () => {};
  const session = await trySession({
    tool: 'claude',
    folder,
    modelUrl: String(address).trim(),
    // The session's own task and attempt ids are taken off and those of the ledger record put in,
    // as the host was started for that record.
    heard({ taskId: _taskId, attemptId: _attemptId, ...event }) {
      heard({ ...event, taskId: identity.taskId, attemptId: identity.attemptId } as AgentSessionEvent);
    },
  });
  const host = new AgentSessionHost({
    ledger: ledger.sessions,
    record: (attempt, values) => ledger.record(attempt, values),
    transcript: new SessionTranscript(content),
    instanceId: 'instance',
    report: (code) => console.error(code),
    createTransport({ events }) {
      heard = events.emit;
      return session.transport;
    },
  });
  const tool = { providerId: 'claude', transportVersion: '2.1.358', models: ['default'], efforts: [] };
  const admitted = { ...identity, ...tool, windowId: 1, workspace: { kind: 'project' } as const };
  // Needs the published ledger and the finished session, for the host gets its transport from that
  // session.
  await host.start({ ...admitted, selection: SELECTION, resume: false }, new AbortController().signal);
  const loop = monitorEventLoopDelay({ resolution: 1 });

  /** Until every word can be read from the stores. */
  async function answer(): Promise<void> {
    await host.input(identity, 'Go', SELECTION);
    // Asks every 5 ms. This relies on input() having left the state 'awaiting-input' when it
    // resolves; otherwise the loop would end at once, before any answer.
    while (ledger.sessions.read(identity)?.state !== 'awaiting-input') await delay(5);
  }

  /** The same tool, read by nobody but this loop. */
  const bare = spawn(join(folder, 'tools/claude'), [], {
    cwd: session.cwd,
    env: session.environment,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  // One iterator serves all rounds, so each answer goes on reading where the last one stopped.
  const lines = createInterface({ input: bare.stdout })[Symbol.asyncIterator]();
  async function bareAnswer(): Promise<void> {
    // The tool takes one JSON object on a line; the line end completes the message.
    bare.stdin.write(`${JSON.stringify({ type: 'user', message: { role: 'user', content: 'Go' } })}\n`);
    for (;;) {
      const line = await lines.next();
      // The line of type 'result' closes an answer. The end of the output also ends the wait, so a
      // tool that has quit does not block the round.
      if (line.done || (JSON.parse(line.value) as { type: string }).type === 'result') return;
    }
  }

  try {
    await compare({
      name: 'store an answer of 2,000 pieces over 10 s, against reading it from the bare tool at the same time',
      unit: '×',
      async run() {
        // Both run side by side, so they share the model's pace and the machine's load. Stored
        // after 10.5 s and read after 10 s gives 1.05, within the limit of 1.1.
        const [stored, read] = await Promise.all([timeOf(answer), timeOf(bareAnswer)]);
        return stored / read;
      },
      atMost: { value: 1.1 },
    });
    await compare({
      name: 'delay of other work in the host meanwhile, with 100 tasks, 99th percentile',
      async run() {
        // Clears the delays of the round before, since the histogram keeps them while it is
        // disabled.
        loop.reset();
        loop.enable();
        await answer();
        loop.disable();
        // The histogram counts in nanoseconds: 50,000,000 of them are the 50 ms allowed below.
        return loop.percentile(99) / NS_PER_MS;
      },
      atMost: { value: 50 },
    });
  } finally {
    bare.kill();
    // An error in closing is swallowed so that the session and the model are still ended after it.
    await host.close().catch(() => null);
    await session.end();
    model.kill();
  }
};

export default bench;
