/*
 * Checks how an agent's two-step plan passes through the review of edits and its preview panel,
 * down to what lands on a test disk. The helpers build a result for a selection of steps and a set
 * of ports that answers with such results, and each test replaces the port it is about. Opening a
 * review starts an asynchronous read of the files, so a test waits until the review is no longer
 * busy before it looks at boxes, counts or refusals. The cases about baselines compare what the
 * agent saw with the disk and with an open editor.
 */
import type { IdeRefactoringPlan } from '#contracts/shared/ai-tasks/refactoring/plan.ts';
import type { IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import type { IdeVerification } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { closeTestWindows, openTestWindow, TestDisk, type TestWindow } from '../../../../application/tabs/testing.ts';
import '../../../../ui/kit/styles.ts';
import type { WorkspaceEdits } from '../compose-workspace-edits.ts';
import type { ReviewOutcome } from '../contract.ts';
import { openTestEdits } from '../testing.ts';
import { IdeRefactoringReview, type IdeRefactoringReviewPorts } from './ide-refactoring-review.ts';

type Ports = IdeRefactoringReviewPorts;

let disk: TestDisk;
let window: TestWindow;
let edits: WorkspaceEdits;

beforeEach(() => {
  disk = new TestDisk();
  // One file ends its lines with CRLF and the other with LF, so the tests notice when a comparison
  // minds line endings or a write changes them.
  disk.files.set('/p/a.ts', 'a\r\n').set('/p/b.ts', 'b\n');
  window = openTestWindow({ disk });
  edits = openTestEdits(disk, window);
  edits.preview.el.style.cssText = 'width: 400px; height: 700px';
});
afterEach(async () => {
  edits.dispose();
  await closeTestWindows();
});

const graph = { nodes: [{ id: '1', label: 'run', path: 'a.ts' }], edges: [{ from: '1', to: '1', evidence: 'a.ts:1' }] };
const start = { line: 0, character: 0 };
/**
 * An empty range at the very start replaces nothing, so applying it turns "a\r\n" into "+a\r\n".
 */
const insertion = [{ range: { start, end: start }, newText: '+' }];
/**
 * The second graph differs in the label of its node, which lets a test tell which of the two
 * became the starting graph of the remaining plan.
 */
const plan: IdeRefactoringPlan = {
  id: 'plan',
  revision: '1',
  goal: 'Tidy up',
  graphBefore: graph,
  graphAfter: { ...graph, nodes: [{ id: '1', label: 'start', path: 'a.ts' }] },
  steps: ['a', 'b'].map((id) => ({
    id,
    label: `Step ${id}`,
    explanation: 'why',
    dependsOn: [],
    operation: { kind: 'textEdit', edits: insertion },
    target: { path: `${id}.ts`, symbol: id, range: { start, end: start } },
  })),
};

/**
 * Diagnostics and build pass in either case, so "failed" means that one check of three failed,
 * which is enough to fail the whole report.
 */
function report(status: 'passed' | 'failed'): IdeVerification {
  const passed = { status: 'passed', summary: 'fine' } as const;
  return {
    diagnostics: passed,
    build: passed,
    tests: { status, summary: `tests ${status}`, passed: 0, total: 1, reasons: [] },
  };
}

/** Each step changes the file of its name. The agent's answer comes as a tree of its own. */
function result(selected: readonly string[], status: 'passed' | 'failed' = 'passed'): IdeRefactoringResult {
  const edit = { changes: Object.fromEntries(selected.map((id) => [`file:///p/${id}.ts`, insertion])) };
  return structured({
    schema: 'ide.refactoring-result@1',
    plan,
    selectedSteps: selected,
    steps: selected.map((id) => ({ id, manual: true, edit, verification: report(status) })),
    edit,
    baselines: selected.map((id) => ({ path: `${id}.ts`, content: id === 'a' ? 'a\r\n' : 'b\n' })),
    verification: report(status),
  });
}

/**
 * The round trip through JSON cuts shared references: the insertion and the plan used in several
 * places become separate copies, so nothing can pass by being the same object.
 */
function structured<Value>(value: Value): Value {
  return JSON.parse(JSON.stringify(value)) as Value;
}

function provider(given: Partial<Ports> = {}): Ports {
  return {
    review: edits.review,
    resolvePath: (path) => `/p/${path}`,
    compute: vi.fn(async (_plan, selected) => result(selected)),
    // Differs from the plan's own revision "1", so the remaining plan shows whether it was given
    // the current one.
    revision: () => '2',
    recomputeRemaining: vi.fn(),
    ...given,
  };
}

/**
 * The outcome is wrapped in an object because an async function waits for a promise that it
 * returns. Returned bare, it would hold up the test until the review is over, before the test
 * could do anything to end it.
 */
async function open(ports: Ports, first = result(['a', 'b'])): Promise<{ outcome: Promise<ReviewOutcome> }> {
  const outcome = new IdeRefactoringReview(ports).open(first);
  await settled();
  return { outcome };
}

/**
 * Without a review the value is undefined, not false, so this also waits for the review to appear.
 */
const settled = (): Promise<void> => expect.poll(() => edits.review.current()?.busy).toBe(false);
const boxes = (): HTMLInputElement[] => [...edits.preview.el.querySelectorAll<HTMLInputElement>('.review-plan input')];
/**
 * Ticks of the steps beside the number of checked changes. With one change for each step the two
 * must agree, as in [[true, false], 1].
 */
const shown = (): unknown => [boxes().map(({ checked }) => checked), edits.review.counts()?.checkedChanges];

test('the person selects steps by keyboard, applies them, and the others go back to be planned anew', async () => {
  const ports = provider();
  const { outcome } = await open(ports);
  // The edit of a plan is selected by its steps, so unchecking a file directly must leave both
  // changes checked.
  edits.review.setChecked({ file: 0 }, false);
  expect(shown()).toEqual([[true, true], 2]);
  boxes()[1]!.focus();
  await userEvent.keyboard(' ');
  await expect.poll(shown).toEqual([[true, false], 1]);
  await settled();
  // The new computation has replaced the edit by now, and a person at the keyboard must still be
  // on the same step.
  expect(document.activeElement).toBe(boxes()[1]);

  // This leaves no step selected, so nothing is computed and the box just loses its tick. The
  // unknown step is ignored, and applying an empty selection must not end the review, which goes
  // on below.
  await edits.review.setPlanStepChecked('a', false);
  await edits.review.setPlanStepChecked('unknown', true);
  await edits.review.apply();
  expect(shown()).toEqual([[false, false], 0]);
  // The one call is that of the key press, which asked for step a alone.
  expect(ports.compute).toHaveBeenCalledOnce();

  await edits.review.setPlanStepChecked('a', true);
  await edits.review.apply();
  expect(await outcome).toBe('applied');
  expect([...disk.files.values()].sort()).toEqual(['+a\r\n', 'b\n']);
  // Step b was left out, so it alone is handed back, starting from the graph that the applied plan
  // led to.
  expect(ports.recomputeRemaining).toHaveBeenCalledExactlyOnceWith({
    ...plan,
    revision: '2',
    graphBefore: plan.graphAfter,
    steps: [plan.steps[1]],
  });
});

test.each<[string, Ports['compute']]>([
  ['The agent is gone', () => Promise.reject(new Error('The agent is gone'))],
  ['Unsupported or invalid IDE refactoring result', async () => ({})],
  ['', async () => ({ ...result(['a']), edit: { changes: 1 } })],
])('after a computation that fails, steps and edit are as they were %j', async (notice, compute) => {
  const ports = provider({ compute });
  const { outcome } = await open(ports);
  boxes()[1]!.click();
  await expect.poll(() => window.notices.at(-1)).toContain(notice);
  await settled();
  // A result replaces the latest one only when the review adopts it, so a failed computation
  // leaves both steps in force. Applying then covers the whole plan, and no steps remain to be
  // planned.
  expect(shown()).toEqual([[true, true], 2]);
  await edits.review.apply();
  expect(await outcome).toBe('applied');
  expect(ports.recomputeRemaining).not.toHaveBeenCalled();
});

test.each([
  [{}, 'failed', 'passed'],
  [{ unverified: 'Nobody checked this' }, 'unverified', 'unverified'],
])('a failed step is fixed by the agent, whose report counts unless it is doubted', async (given, before, after) => {
  await open(provider({ ...given, fixStep: async (_plan, _id, steps) => result(steps) }), result(['a'], 'failed'));
  expect(edits.review.current()).toMatchObject({ canApply: false, verification: { status: before } });
  // Diagnostics and build share the summary "fine", which is shown once. The text comes from the
  // step's own report, so it stays the same when the overall verification is replaced by a doubt.
  expect(edits.preview.el.querySelector('.review-plan-report')?.textContent).toBe('fine · tests failed');
  edits.preview.el.querySelector<HTMLElement>('.review-plan button')!.click();
  await settled();
  expect(edits.review.current()?.verification?.status).toBe(after);
  expect(edits.preview.el.querySelector('.review-plan button')).toBeNull();
});

test.each([
  [[{ filePath: '/p/a.ts', content: 'a\n' }], null],
  [[], 'Snapshot did not capture the target preimage'],
  [[{ filePath: '/p/a.ts', content: null }], 'File appeared after snapshot capture'],
  [[{ filePath: '/p/a.ts', content: 'older\n' }], 'File changed after snapshot capture'],
])('an edit made for %j is refused with %j', async (computedBaselines, refusal) => {
  // The promise is not awaited, because it settles when the review ends and these cases leave it
  // open. There is no verification here, so whether the edit can be applied depends on the refusal
  // alone.
  void edits.review.review({ changes: { 'file:///p/a.ts': insertion } }, { label: 'Edit', computedBaselines });
  await settled();
  expect(edits.review.current()).toMatchObject({ refusals: [refusal], canApply: refusal === null });
});

test('unsaved text that equals what the agent saw does not hide another text on disk, even without verification', async () => {
  const editor = window.sessions.getEditor(await window.editorTabs.openFilePath('/p/b.ts'))!;
  // The editor now holds "typed b\n" while the disk still has "b\n". The baseline below equals the
  // first, and both have to match.
  editor.view.dispatch({ changes: { from: 0, insert: 'typed ' } });
  const first = result(['a', 'b'], 'failed');
  await open(provider(), { ...first, baselines: [first.baselines[0]!, { path: 'b.ts', content: 'typed b\n' }] });
  expect(edits.review.current()?.refusals).toEqual([null, 'File changed after snapshot capture']);
  const choose = vi.fn(async () => 'apply');
  edits.review.attach({ reveal: vi.fn(), choose });
  await edits.review.applyWithoutVerification();
  // An outdated edit must be turned down before the person is even asked whether to apply it
  // unverified.
  expect(choose).not.toHaveBeenCalled();
});
