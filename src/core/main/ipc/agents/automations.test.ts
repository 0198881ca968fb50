/*
 * Runs automations and wake-ups through the real composition, scheduler and stores in a temporary
 * folder, with a test clock and one made-up window. A test writes the document, enables it and
 * advances the clock; the scheduler then delivers to the host, whose relay sends the page an
 * invocation. The test plays the plugin: it claims that invocation, has the launch authorized and
 * answers with a result. State lies on disk under userData, so a second start with another
 * instance name acts as a restart of the program.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { AGENT_AUTOMATION_LIMITS } from '#contracts/plugin-api/agents/automations/limits.ts';
import type { AutomationTaskResult } from '#contracts/plugin-api/agents/automations/records.ts';
import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { createAutomationStore } from '../../agents/automations/store.ts';
import { createPluginScheduleJournalStore } from '../../scheduling/journal-store.ts';
import { PluginScheduleService } from '../../scheduling/service.ts';
import { createAgentAutomationsIpcComposition } from './automations-composition.ts';

const MINUTE = 60_000;
/**
 * Has letters outside ASCII, so that stores, journal and relay must cope with such a project key.
 */
const PROJECT = 'проект-1';
const OWNER = 'agents';
/**
 * The agent, model and workspace mode here must agree with what binding() gives by default, or the
 * relay refuses the launch.
 */
const DOCUMENT = `---
title: Daily report
schedule: every 5 minutes
agent: claude
model: opus
workspaceMode: isolated-worktree
tools: [Read, Grep]
output: reports/daily.md
---
Write the report.
`;

type Composition = ReturnType<typeof createAgentAutomationsIpcComposition>;
type Guard = Composition['authorizeLaunch'];

let folder: string;
let userData: string;
let clock: ReturnType<typeof createTestClock>;

beforeEach(() => {
  const root = mkdtempSync(path.join(tmpdir(), 'auto-automations-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  folder = path.join(root, 'project');
  userData = path.join(root, 'data');
  mkdirSync(path.join(folder, '.vorn', 'automations'), { recursive: true });
  mkdirSync(userData);
  clock = createTestClock();
});

/**
 * The file name becomes part of the automation's id: daily.md in the project is 'project:daily'.
 */
const write = (text: string): void => writeFileSync(path.join(folder, '.vorn', 'automations', 'daily.md'), text);

/** One window, and a plugin in it that does what `work` says with each invocation. */
function start(instance = 'one') {
  // Stands for the life of the page and its caller. Aborting it is how a test makes the window go
  // away.
  const life = new AbortController();
  // Read anew at each call, so a test can change the feature switch or the person's answer while
  // the app runs.
  const switches = { automations: true as boolean | undefined, answer: 'enable' };
  const sent: unknown[][] = [];
  const page = {
    id: 1,
    destroyed: false,
    send: (...event: unknown[]) => void sent.push(event),
  } as unknown as Page;
  const tasks = new Map<string, object>();
  const ask = vi.fn(async (_question: { detail?: string }) => switches.answer);
  const scheduler: PluginScheduleService = new PluginScheduleService(
    {
      clock,
      instance: { id: instance, isAlive: () => false },
      // Reports the delivery as taken at once and does not wait for the dispatch. The composition
      // is assigned further down, so this relies on nothing being delivered before
      // scheduler.start().
      deliver(ownerId, delivery: PluginScheduleDelivery) {
        void composition.host.dispatch(ownerId, delivery);
        return true;
      },
    },
    createPluginScheduleJournalStore(userData),
  );
  // Has the fields of a caller but did not come from the composition's capture, which is why
  // review must refuse it.
  const caller = { ownerId: OWNER, projectKey: PROJECT, signal: life.signal, assertCurrent() {} };
  const composition: Composition = createAgentAutomationsIpcComposition({
    userData,
    scheduler,
    capture: () => caller,
    contexts: {
      capture: () => ({ folder, window: { ownerId: 'w' }, run: (effect) => effect(), assertCurrent() {} }),
      projectKey: () => PROJECT,
    },
    questions: { ask: ask as never },
    ledger: { entry: ({ taskId }) => tasks.get(taskId) as never },
    windows: () => [page],
    windowOwnerId: () => 'w',
    terminated: () => life.signal,
    enabled: () => switches.automations,
    // Puts path and text into the reference, so that the recorded destination shows that both
    // arrived unchanged.
    reviewFile: async (_owner, { path: file, text }) => `lease:${file}:${text}`,
    // Throws, so that a logged error is not passed over in silence.
    log: (code) => {
      throw new Error(code);
    },
    now: () => clock.now(),
  });
  const { host, relay } = composition;
  scheduler.start();
  onTestFinished(async () => {
    scheduler.stop();
    await composition.dispose();
  });
  // Joins at once, then every 30 seconds of test time until the test ends. Without this call the
  // scheduler has no window to give work to, which the restart test makes use of.
  const openWindow = (): void => {
    scheduler.join('w', [], PROJECT);
    onTestFinished(clock.every(MINUTE / 2, () => scheduler.join('w', [], PROJECT)));
  };
  /** The work that was asked for last, as the plugin claims it. */
  async function claimed() {
    const asked = await vi.waitFor(() => {
      const event = sent.findLast(([name]) => name === 'agent-automations:invoke');
      if (!event) throw new Error('Nothing was asked for');
      return event;
    });
    // Taken out of the list so that a second claimed() finds another invocation instead of the
    // same ticket. Two calls in a row thus claim two pieces of work, the newest first.
    sent.splice(sent.indexOf(asked), 1);
    return relay.claim(page, OWNER, PROJECT, (asked[1] as { ticket: string }).ticket, () => undefined);
  }
  const request = { sender: page, ...caller } as unknown as Parameters<Guard>[1];
  // Plays the session service asking whether it may start. The change replaces single fields of
  // the default binding, so a test can alter one fact at a time.
  const launch = (automationRunId: string, change: object = {}) =>
    composition.authorizeLaunch({ automationRunId }, request, binding(change));
  // Succeeds unless told otherwise; the id is that of the claim, not of the run.
  const answer = (id: string, result: Partial<AutomationTaskResult>) =>
    relay.result(page, OWNER, PROJECT, id, {
      taskId: 'task',
      text: 'done',
      revision: 1,
      outcome: 'succeeded',
      ...result,
    });
  const reconcile = () => host.reconcile(PROJECT, folder, composition.personalDirectory);
  // Reads the documents first and passes on the digest it has just seen, as enabling with an older
  // digest is refused. It takes the first view, so a test should have a single document.
  async function enable() {
    const [view] = await reconcile();
    return await host.enable(PROJECT, view!.id, view!.digest!);
  }
  return {
    composition,
    host,
    relay,
    scheduler,
    page,
    life,
    switches,
    ask,
    sent,
    tasks,
    caller,
    openWindow,
    claimed,
    launch,
    answer,
    reconcile,
    enable,
  };
}

/**
 * Describes a first attempt that fits DOCUMENT: the workstream kind is what the composition turns
 * into isolated-worktree.
 */
function binding(change: object = {}) {
  return {
    ownerId: OWNER,
    projectKey: PROJECT,
    taskId: 'task',
    attemptId: 'first',
    generation: 1,
    providerId: 'claude',
    selection: { model: 'opus', effort: null },
    workspace: { kind: 'workstream', id: 's' },
    ...change,
  } as unknown as Parameters<Guard>[2];
}
/**
 * A ledger entry as authorizeLaunch wants it: the origin marks the task as an automation's, and
 * the goal names its run. The session matters only for a continuation.
 */
const ofRun = (runId: string, session: object | null = null) => ({
  task: { origin: { entrypoint: 'automation' }, goalRef: { id: runId } },
  session,
});

describe('an automation', () => {
  it('runs at its time as its document has it, with its tools alone, and leaves its text for review', async () => {
    write(DOCUMENT);
    const app = start();
    app.openWindow();
    expect(await app.enable()).toMatchObject({ status: 'scheduled', nextDueAt: clock.now() + 5 * MINUTE });
    await clock.advance(5 * MINUTE);
    const claim = await app.claimed();
    expect(claim).toMatchObject({ kind: 'start', automation: { agent: 'claude', prompt: 'Write the report.' } });

    // A result is not accepted before a launch has been authorized for the claim.
    expect(() => app.answer(claim.id, {})).toThrow('automation_launch_required');
    app.tasks.set('task', ofRun('another'));
    await expect(app.launch(claim.runId)).rejects.toThrow('automation_task_rights_mismatch');
    app.tasks.set('task', ofRun(claim.runId));
    // The goal is right by now, so these refusals come from the relay, which compares the launch
    // with the document. Each binding differs in one point: agent, workspace, or model.
    for (const other of [{ providerId: 'codex' }, { workspace: { kind: 'project' } }, { selection: { model: 'x' } }]) {
      await expect(app.launch(claim.runId, other)).rejects.toThrow('automation_task_rights_mismatch');
    }
    // Read is in the document's list and still denied, because the refused launches bound no
    // rights.
    expect(app.composition.permissionPolicy(binding(), 'Read')).toBe('deny');
    expect(await app.launch(claim.runId)).toBe(true);
    // Asking again for the same attempt is harmless, but another attempt cannot use the claim a
    // second time.
    expect(await app.launch(claim.runId)).toBe(true);
    await expect(app.launch(claim.runId, { attemptId: 'second' })).rejects.toThrow('automation_launch_consumed');
    const allowed = ['Read', 'Bash'].map((tool) => app.composition.permissionPolicy(binding(), tool));
    expect(allowed).toEqual(['allow', 'deny']);

    app.answer(claim.id, { text: 'All is well.' });
    // The finished text leads to a second invocation, which asks for the destinations that are
    // available. Its answer is a JSON list in the text field, and only after that is the file
    // handed over for review.
    const inventory = await app.claimed();
    expect(inventory).toMatchObject({ kind: 'output', operation: 'available' });
    app.answer(inventory.id, { taskId: 'destination-inventory', text: '["file"]' });
    const destination = { kind: 'file', reference: 'lease:reports/daily.md:All is well.' };
    await vi.waitFor(() =>
      expect(app.host.history(PROJECT)).toMatchObject([
        { automationId: 'project:daily', outcome: 'succeeded', taskId: 'task', destination },
      ]),
    );
    // The run is over, but the schedule goes on.
    expect(app.host.list(PROJECT)).toMatchObject([{ status: 'scheduled' }]);
  });

  it('whose document changes is disabled, shows the difference, and needs a new review', async () => {
    write(DOCUMENT);
    const app = start();
    app.openWindow();
    const { digest } = await app.enable();
    // The tools change on disk without a reconcile, so the host has to notice it by itself when
    // the automation falls due.
    write(DOCUMENT.replace('[Read, Grep]', '[Bash]'));
    // Before anybody has looked.
    await clock.advance(5 * MINUTE);
    await vi.waitFor(() =>
      expect(app.host.list(PROJECT)).toMatchObject([{ reason: 'automation_declaration_changed' }]),
    );
    const [view] = app.host.list(PROJECT);
    expect([view!.diff!.before.includes('Grep'), view!.diff!.after.includes('Bash')]).toEqual([true, true]);
    expect(view!.status).toBe('disabled');
    expect(app.sent.filter(([name]) => name === 'agent-automations:invoke')).toEqual([]);
    // The digest that was agreed to belongs to the old text and cannot enable the new one.
    await expect(app.host.enable(PROJECT, view!.id, digest!)).rejects.toThrow('automation_review_stale');

    // Only a caller from the composition's own capture gets as far as the question. The look-alike
    // at the end is refused, although it names the same owner and project.
    const captured = app.composition.capture(app.page, 'principal');
    expect(await app.composition.ipc.review(app.page, captured, view!)).toBe(true);
    expect(app.ask.mock.calls[0]![0].detail).toContain('Previous:');
    app.switches.answer = 'cancel';
    expect(await app.composition.ipc.review(app.page, captured, view!)).toBe(false);
    await expect(app.composition.ipc.review(app.page, app.caller, view!)).rejects.toThrow(
      'automation_invocation_stale',
    );
  });

  // A code given by the agent is recorded as it is. Without one, as in the second case,
  // automation_execution_failed takes its place.
  it.each([
    ['the agent failed', { outcome: 'failed', code: 'claude_authentication_failed' }, 'claude_authentication_failed'],
    ['nobody knows', { outcome: 'outcome_unknown' }, 'automation_execution_failed'],
  ] as const)('is recorded as it ended: %s', async (_name, result, code) => {
    write(DOCUMENT);
    const app = start();
    app.openWindow();
    await app.enable();
    await clock.advance(5 * MINUTE);
    const claim = await app.claimed();
    app.tasks.set('task', ofRun(claim.runId));
    await app.launch(claim.runId);
    app.answer(claim.id, result);
    await vi.waitFor(() => expect(app.host.history(PROJECT)).toMatchObject([{ outcome: result.outcome, code }]));
  });

  it('that a crash cut short does not go on for ever, and neither does a wake-up', async () => {
    write(DOCUMENT);
    const app = start('one');
    app.openWindow();
    await app.enable();
    const session = { ownerId: OWNER, projectKey: PROJECT, taskId: 'task', attemptId: 'first', generation: 1 };
    // The 300 seconds equal the automation's five minutes, so a single advance makes both due and
    // both are running when the program stops.
    const input = { delaySeconds: 300, reason: 'The build', prompt: 'Is it done?' };
    app.host.wakeups.schedule(PROJECT, 'task', input, session);
    await clock.advance(5 * MINUTE);
    await app.claimed();
    await app.claimed();
    const states = ({ host }: typeof app) => [host.history(PROJECT)[0]!.outcome, host.wakeups.list(PROJECT)[0]!.state];
    expect(states(app)).toEqual(['running', 'running']);
    app.scheduler.stop();
    // The second instance reads the same folder and takes the first for dead. Nobody can say how
    // the work ended, so it becomes outcome_unknown instead of staying at running.
    expect(states(start('two'))).toEqual(['outcome_unknown', 'outcome_unknown']);
  });

  it('ends with its window, when it is disabled, and with the project’s switch', async () => {
    write(DOCUMENT);
    const app = start();
    app.openWindow();
    await app.enable();
    await clock.advance(5 * MINUTE);
    const claim = await app.claimed();
    await app.host.disable(PROJECT, 'project:daily');
    // Disabling reaches the window too: the plugin is told to cancel the very invocation that it
    // has claimed.
    expect(app.sent).toContainEqual(['agent-automations:cancel', claim.id]);
    expect(app.host.history(PROJECT)).toMatchObject([{ outcome: 'failed', code: 'automation_cancelled' }]);
    expect(app.host.list(PROJECT)).toMatchObject([{ status: 'disabled' }]);

    await app.enable();
    app.switches.automations = false;
    // With the feature off, a reconcile disables what was enabled before, and enabling fails.
    // Switching it on again therefore needs a new enable, which follows below.
    expect(await app.reconcile()).toMatchObject([{ status: 'disabled' }]);
    await expect(app.enable()).rejects.toThrow('automation_feature_disabled');
    app.switches.automations = true;
    await app.enable();
    await clock.advance(5 * MINUTE);
    await app.claimed();
    // Ends the page in the middle of a run. The history already holds the run that was cancelled
    // above, so the last entry is the one to look at.
    app.life.abort();
    await vi.waitFor(() =>
      expect(app.host.history(PROJECT).at(-1)).toMatchObject({ outcome: 'failed', code: 'automation_cancelled' }),
    );
  });
});

describe('a wake-up', () => {
  const SESSION = { ownerId: OWNER, projectKey: PROJECT, taskId: 'task', attemptId: 'first', generation: 1 };
  const INPUT = { delaySeconds: 60, reason: 'The build', prompt: 'Is it done?' };

  it('comes after a restart, goes on with the session’s rights, and only as its next attempt', async () => {
    const before = start('one');
    const wakeup = before.host.wakeups.schedule(PROJECT, 'task', INPUT, SESSION);
    // Gives the first attempt its rights directly, as an accepted launch would have done. They
    // have to outlast the restart, since the second app reads them from disk.
    before.composition.permissions.bind(SESSION, ['Read'], 'sha256:a');
    before.scheduler.stop();

    // Nobody can tell yet whether the project has the feature.
    const app = start('two');
    app.switches.automations = undefined;
    expect(app.host.wakeups.list(PROJECT)).toMatchObject([{ id: wakeup.id, state: 'scheduled' }]);
    // The wake-up was due after 60 seconds, so it is overdue by now. It must neither be lost nor
    // run while there is no window and the switch is undefined.
    await clock.advance(2 * MINUTE);
    app.switches.automations = true;
    app.openWindow();
    // Moves no time; it only lets work that is already due run.
    await clock.advance(0);
    const claim = await app.claimed();
    expect(claim).toMatchObject({ kind: 'continue', prompt: 'Is it done?', session: SESSION });
    const session = { ...binding(), attemptId: 'first', generation: 1 };
    app.tasks.set('task', ofRun('an earlier run', session));
    // The ledger's session matches the claim, yet going on under the same attempt and generation
    // is refused: a continuation has to be a new attempt.
    await expect(app.launch(claim.runId, { generation: 1 })).rejects.toThrow('automation_session_stale');
    const next = { attemptId: 'second', generation: 2 };
    // Here the attempt is new but the provider is not that of the session, which the composition
    // itself notices.
    await expect(app.launch(claim.runId, { ...next, providerId: 'codex' })).rejects.toThrow('automation_session_stale');
    expect(await app.launch(claim.runId, next)).toBe(true);
    // The rights bound before the restart now hold for the second attempt, with neither more nor
    // fewer tools.
    expect(app.composition.permissionPolicy(binding(next), 'Read')).toBe('allow');
    expect(app.composition.permissionPolicy(binding(next), 'Bash')).toBe('deny');
    app.answer(claim.id, {});
    await vi.waitFor(() => expect(app.host.wakeups.list(PROJECT)).toMatchObject([{ state: 'completed' }]));
    // Once it is completed, nothing of the wake-up may stay in the journal, or it could be
    // delivered again.
    await vi.waitFor(() => expect(app.scheduler.journal.all()).toEqual([]));
  });

  it('is cancelled while it waits and while it runs, but not from another project', async () => {
    const app = start();
    app.openWindow();
    const { wakeups } = app.host;
    const [first, second] = [0, 1].map(() => wakeups.schedule(PROJECT, 'task', INPUT, SESSION));
    // The id exists, but in another project, and the answer is the same as for an unknown one.
    await expect(wakeups.cancel('other', first!.id)).rejects.toThrow('automation_wakeup_not_found');
    await wakeups.cancel(PROJECT, first!.id);
    // Both were due after this minute. The first is already cancelled, so only the second asks the
    // window for work.
    await clock.advance(MINUTE);
    await app.claimed();
    await wakeups.cancel(PROJECT, second!.id);
    // Only the wake-up that was running has a code to check, as its invocation had to be broken
    // off.
    expect(wakeups.list(PROJECT)).toMatchObject([
      { state: 'cancelled' },
      { state: 'cancelled', code: 'automation_cancelled' },
    ]);
    expect(app.scheduler.journal.all()).toEqual([]);
  });

  it('has a place only while there are not too many, of all projects together', () => {
    const app = start();
    const { wakeups } = app.host;
    const live = wakeups.schedule(PROJECT, 'task', INPUT, SESSION);
    // One less than the limit, because the live one is added to them: together they fill it
    // exactly.
    const many = Array.from({ length: AGENT_AUTOMATION_LIMITS.wakeups - 1 }, (_, at) => ({ ...live, id: `${at}` }));
    // Written through a second store on the same folder, so the running host must see the state on
    // disk and not a copy of its own.
    createAutomationStore(userData).change((state) => ({ ...state, wakeups: [...many, live] }));
    // The full places all belong to PROJECT, and still the other project gets none.
    expect(() => wakeups.schedule('other', 'task', INPUT)).toThrow('automation_wakeup_budget');
    const finished = many.map((wakeup) => ({ ...wakeup, state: 'completed' as const }));
    createAutomationStore(userData).change((state) => ({ ...state, wakeups: [...finished, live] }));
    const { id } = wakeups.schedule(PROJECT, 'task', INPUT);
    const list = wakeups.list(PROJECT);
    // The store held as many as the limit allows, and one was added. The list has not grown, so a
    // finished one has made room for the new one, which comes last.
    expect([list.length, list.at(-1)!.id]).toEqual([AGENT_AUTOMATION_LIMITS.wakeups, id]);
  });
});

it('only so much is asked of windows at one time, and a ticket works once', async () => {
  const { relay, page } = start();
  const request = () => relay.output(page, PROJECT, 't', 'tracker', {}, new AbortController().signal, () => undefined);
  // None of these is answered, so each keeps its place and the next request finds none free.
  const asked = Array.from({ length: AGENT_AUTOMATION_LIMITS.invocations }, request);
  await expect(request()).rejects.toThrow('automation_executor_unavailable');
  relay.dispose();
  // Waited for right after the dispose, so that no rejection is left without a handler. The set
  // shrinks to one message when all have ended in the same way.
  const ends = await Promise.allSettled(asked);
  expect(new Set(ends.map((end) => end.status === 'rejected' && end.reason.message))).toEqual(
    new Set(['automation_cancelled']),
  );
  expect(() => relay.claim(page, OWNER, PROJECT, '', () => undefined)).toThrow('automation_invocation_stale');
});
