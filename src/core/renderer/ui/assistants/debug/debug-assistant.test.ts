/*
 * Runs the debug assistant, the team's knowledge and the questions about recordings against fake
 * ports, with no debugger or agent behind them. Before each test a new assistant is built over
 * ports that read the shared `stop` and `result` at the time of the call, so a test moves the
 * debugger or ends the task by assigning to them. Order matters in most of the cases: a test
 * starts work, changes the stop or settles a promise in between, and then looks at what was kept,
 * refused or cleaned up.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { enrichDebugRegressionReport } from '../../../model/assistants/debug-regression.ts';
import type { DebugStopIdentity } from '../../../model/developer/debug/stop/stop-context.ts';
import { IdeDebugAssistant, type DebugAssistantPorts } from './debug-assistant.ts';
import { IdeDebugKnowledge } from './debug-knowledge.ts';
import { IdeRecordingQuestions, validateDebugRecording } from './recording-questions.ts';

/**
 * Tests make another stop by spreading this one with a single changed field, such as
 * `stopRevision: 2`.
 */
const STOP: DebugStopIdentity = { projectId: '/p', sessionId: 's', stopRevision: 1, frameId: 2, documentRevision: 'd' };
const digest = `sha256:${'a'.repeat(64)}`;

/**
 * The receipt repeats these fields, so it names the same hypothesis and test path as the
 * `regression` of the investigated report.
 */
const proof = {
  hypothesisId: 'h',
  testPath: 'a.test.ts',
  beforeRunId: '1',
  afterRunId: '2',
  before: 'failed',
  after: 'passed',
  fixArtifactId: digest,
} as const;
const generation = (subject: 'baseline' | 'candidate') => ({
  generationId: subject,
  digest,
  treeDigest: digest,
  subject,
});
const receipt = {
  ...proof,
  fixFiles: ['a.ts'],
  changeSetDigest: digest,
  generationProofs: [generation('baseline'), generation('candidate')],
};
const explained = { identity: STOP, summary: 'It is null', hypotheses: [], nextSteps: [] };
/**
 * Both hypotheses start as checking, and only `h` is named by `regression`, so the tests can see
 * that confirmation touches one and leaves the other alone.
 */
const investigated = {
  ...explained,
  hypotheses: [
    { id: 'h', title: 'Never set', status: 'checking', evidence: [{ kind: 'source', label: 'a.ts' }] },
    { id: 'other', title: 'Late', status: 'checking', evidence: [] },
  ],
  regression: { hypothesisId: 'h', testPath: 'a.test.ts' },
  nextSteps: ['Set it'],
};

/**
 * Read through closures in the ports, so assigning a new value takes effect at the assistant's
 * next call.
 */
let stop: DebugStopIdentity | null;
let result: PromiseWithResolvers<unknown>;
let ports: { -readonly [Name in keyof DebugAssistantPorts<string>]: DebugAssistantPorts<string>[Name] };
let assistant: IdeDebugAssistant<string>;

beforeEach(() => {
  stop = STOP;
  result = Promise.withResolvers();
  ports = {
    supported: () => true,
    identity: () => stop,
    // An empty object will do, because the assistant hands the context to `launch` without looking
    // into it.
    capture: async () => ({}) as IdeRuntimeSource,
    launch: vi.fn(async () => ({ taskId: 't', result: result.promise, cancel: vi.fn(async () => undefined) })),
    evaluate: vi.fn(async () => undefined),
    saveCondition: vi.fn(),
    setTemporary: vi.fn(async () => undefined),
    clearTemporary: vi.fn(async () => undefined),
    restart: vi.fn(async () => undefined),
    verifyProof: async () => true,
    // The real enrichment runs here, so the confirmed status and added evidence seen in the tests
    // come from the model's code and not from a fixture.
    completeReport: async (_taskId, report) => enrichDebugRegressionReport(report, receipt),
    // Calls back before it answers, as the assistant decides on the receipt inside `afterApply`
    // and uses it only once this has returned true.
    reviewFix: async (_taskId, _report, afterApply) => {
      await afterApply({ complete: true, verified: true });
      return true;
    },
    memoryBinding: () => ({ signature: '{}', scope: 'project' }),
    memoryCurrent: (scope) => scope === 'project',
    captureMemoryProof: async () => async () => true,
    reveal: vi.fn(async () => undefined),
    changed: () => undefined,
  };
  assistant = new IdeDebugAssistant(ports);
});

test('an explanation belongs to its stop, and to no other', async () => {
  // Not awaited. The call runs as far as the capture before it yields, so the second call already
  // finds the assistant busy, and it is refused before it can outdate the first.
  const running = assistant.run('debug.explain-stop');
  await expect(assistant.run('debug.explain-stop')).rejects.toThrow('already active');
  // Capture and launch each take a turn of the event loop, so the task has to be waited for before
  // the stop is moved.
  await expect.poll(() => assistant.activeTaskId).toBe('t');
  // The report still names the stop it was asked about, so it is accepted; its card is stale
  // because another stop is now selected.
  stop = { ...STOP, stopRevision: 2 };
  result.resolve(explained);
  await running;
  expect(assistant.card).toMatchObject({ taskId: 't', stale: true });
  expect(ports.clearTemporary).toHaveBeenCalledWith('t');
  expect(assistant.isInvestigating).toBe(false);
  await expect(assistant.reveal({ frameId: 1 })).rejects.toThrow('belongs to a previous stop');
  // Staleness is worked out again at each reveal, so returning to the first stop makes the same
  // card usable.
  stop = STOP;
  await assistant.reveal({ frameId: 1 });
  // The explanation carries no proof, and a fix needs one.
  await expect(assistant.prepareFix()).rejects.toThrow('A confirmed cause');
});

test('a report of another stop is refused, and a declined context starts nothing', async () => {
  result.resolve({ ...explained, identity: { ...STOP, sessionId: 'other' } });
  await expect(assistant.run('debug.explain-stop')).rejects.toThrow('Invalid debug assistant report');
  expect(assistant.activeTaskId).toBeNull();
  // A declined context ends `run` quietly but makes `proposeCondition` reject, since that caller
  // waits for a value. The one launch counted below is from the refused report above.
  ports.capture = async () => null;
  await assistant.run('debug.explain-stop');
  await expect(assistant.proposeCondition('x')).rejects.toThrow('Runtime context was not approved');
  expect(ports.launch).toHaveBeenCalledTimes(1);
});

test('a cause counts once the host has proved it, and its applied fix can be given to the team', async () => {
  result.resolve(investigated);
  await assistant.run('debug.investigate', 'It crashes');
  const { report } = assistant.card!;
  // `h` came with one piece of evidence and has three after the receipt is added, while `other`
  // keeps its status and its empty list.
  expect(report.hypotheses.map(({ status, evidence }) => [status, evidence.length])).toEqual([
    ['confirmed', 3],
    ['checking', 0],
  ]);
  // A confirmed cause is not enough; the fix has to be applied first.
  expect(assistant.completedMemory()).toBeNull();
  await assistant.prepareFix();
  expect(assistant.completedMemory()?.draft).toMatchObject({ cause: 'Never set', fix: 'Set it', taskId: 't' });
  // No task is running, yet cancelling still moves the generation on, which ends the claim to the
  // applied fix.
  await assistant.cancel();
  expect(assistant.completedMemory()).toBeNull();
});

// Each row turns off one of the two flags, to show that neither is enough without the other.
test.each([
  ['that was not verified', { complete: true, verified: false }],
  ['that was applied in part', { complete: false, verified: true }],
])('a fix %s is nothing for the team', async (_name, applied) => {
  ports.reviewFix = async (_taskId, _report, afterApply) => {
    await afterApply(applied);
    return true;
  };
  result.resolve(investigated);
  await assistant.run('debug.investigate');
  await assistant.prepareFix();
  expect(assistant.completedMemory()).toBeNull();
});

test('a condition is tried in the program before it is offered, and again before it is set', async () => {
  result.resolve({ expression: 'a < 0' });
  const proposal = await assistant.proposeCondition('when a is negative');
  await assistant.acceptCondition('/p/a.ts', 3, proposal);
  // Once while proposing and once while accepting.
  expect(ports.evaluate).toHaveBeenCalledTimes(2);
  expect(ports.saveCondition).toHaveBeenCalledWith('/p/a.ts', 3, 'a < 0');
  // A promise settles once, so a second answer needs a new one. `launch` picks it up because it
  // reads `result` when called.
  result = Promise.withResolvers();
  result.resolve({ expression: '  ' });
  await expect(assistant.proposeCondition('x')).rejects.toThrow('Invalid breakpoint expression');
  // Another frame is another stop, so the earlier proposal is refused before it is evaluated
  // again.
  stop = { ...STOP, frameId: 9 };
  await expect(assistant.acceptCondition('/p/a.ts', 3, proposal)).rejects.toThrow('revision changed');
});

test('an investigation sets breakpoints of its own, which go with it', async () => {
  await expect(assistant.investigateAt('/p/a.ts', [])).rejects.toThrow('No active investigation');
  // `result` is never settled in this test, so the task stays active until it is cancelled.
  void assistant.run('debug.investigate');
  await expect.poll(() => assistant.activeTaskId).toBe('t');
  expect(assistant.isInvestigating).toBe(true);
  await assistant.investigateAt('/p/a.ts', [{ line: 1 }]);
  expect(ports.restart).toHaveBeenCalledOnce();
  const first = assistant.cancel();
  // The second call gets the very same promise, so the cleanup runs once for both.
  expect(assistant.cancel()).toBe(first);
  await first;
  expect(ports.clearTemporary).toHaveBeenCalledWith('t');
});

test("the team's knowledge is asked about a stop once, and a late answer for another one is dropped", async () => {
  // Holds each answer by signature, so that the test can settle them in the opposite order of the
  // questions.
  const answers = new Map<string, PromiseWithResolvers<unknown>>();
  const recall = vi.fn(async ({ signature }: { readonly signature: string }) => {
    const answer = Promise.withResolvers<unknown>();
    answers.set(signature, answer);
    return answer.promise;
  });
  const capture = vi.fn(async () => ({}));
  const service = { recall, capture };
  const preview = vi.fn(async () => null);
  const knowledge = new IdeDebugKnowledge({ service: () => service, projectId: () => '/p', preview });
  const citation = (id: string) => ({ id, revision: '1', title: id, cause: '', fix: '' });
  const first = knowledge.presentStop('1', 'A');
  const second = knowledge.presentStop('2', 'B');
  // The same stop again answers false at once, while the first question about it is still open.
  expect(await knowledge.presentStop('2', 'B')).toBe(false);
  answers.get('B')!.resolve([citation('b')]);
  // Arrives after the stop has moved on to `B`, so its citation must not replace the one already
  // shown.
  answers.get('A')!.resolve([citation('a')]);
  expect([await first, await second]).toEqual([false, true]);
  expect(knowledge.citations).toMatchObject([{ id: 'b' }]);
  const texts = { signature: 'A', symptom: '', cause: '', fix: '', taskId: 't' };
  // The preview answers null, so nothing reaches the service's own `capture`.
  expect(await knowledge.capture({ schemaVersion: 1, projectId: '/p', ...texts })).toBeNull();
  expect(preview).toHaveBeenCalledOnce();
  expect(capture).not.toHaveBeenCalled();
});

const step = (index: number, value = '1') => ({
  index,
  filePath: '/p/a.js',
  line: index + 1,
  stack: [],
  variables: [{ name: 'left', value }],
});
/**
 * Takes loose objects and casts them, so that tests can build recordings which the types would
 * forbid.
 */
const recording = (...steps: object[]) => ({
  schemaVersion: 1 as const,
  id: 'r',
  projectId: '/p',
  revision: '1',
  provider: 'js-debug' as const,
  truncated: false,
  steps: steps as ReturnType<typeof step>[],
});

test('a recording is held to its form', () => {
  expect(validateDebugRecording(recording(step(0), step(1)))).toBe(true);
  // Two steps with index 0 are refused.
  expect(validateDebugRecording(recording(step(0), step(0)))).toBe(false);
  expect(validateDebugRecording({ ...recording(), more: 1 })).toBe(false);
  // An array with a property of its own is refused too, even though its elements are in order.
  expect(validateDebugRecording({ ...recording(), steps: Object.assign([step(0)], { more: 1 }) })).toBe(false);
});

test('an answer about a recording names a step that was sent', async () => {
  // Step 45 is the only one where `left` is -2; in the other 49 it is 0.
  const steps = Array.from({ length: 50 }, (_, index) => step(index, index === 45 ? '-2' : '0'));
  const sent: number[] = [];
  let stepIndex = 45;
  const questions = new IdeRecordingQuestions({
    current: () => true,
    ask: async (_question, { data }) => {
      sent.push((data as unknown as { readonly steps: readonly unknown[] }).steps.length);
      return { stepIndex };
    },
    reveal: () => undefined,
  });
  expect(await questions.ask(recording(...steps), 'Where?', 'left')).toMatchObject({ index: 45 });
  // A valid index of the recording, but not one among the 32 steps sent for this question, so the
  // answer is refused.
  stepIndex = 40;
  await expect(questions.ask(recording(...steps), 'Where?', 'other')).rejects.toThrow('uncaptured recording step');
  expect(sent).toEqual([1, 32]);
});
