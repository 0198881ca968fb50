/*
 * Drives the test view and the results panel in a browser page, with the real project model and
 * hand-made workflow objects. `show` puts either of them into a frame of fixed size, clears it
 * away when the test ends and returns a function that reads texts by selector. The view presents
 * its tree with a delay, so its tests poll for the outcome, while the panel's texts are mostly
 * read straight after `setState`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import type { TestControllerSnapshot, TestWorkflow } from '../../../model/developer/test/contract.ts';
import { TestProjectModel } from '../../../model/developer/test/project-model.ts';
import { runResult, testNode } from '../../../model/developer/test/testing.ts';
import { element } from '../../kit/element.ts';
import '../../kit/styles.ts';
import { TestResultsPanel } from './test-results-panel.ts';
import { TestingView } from './testing-view.ts';

// The expectations below compare English texts, so the language is fixed before anything is drawn.
setLanguage('en');

/**
 * The only failure is number 7000, far below the rows that fit into the frame.
 */
const MANY = Array.from({ length: 10_000 }, (_, index) => testNode(`t${index}`, index === 7000 ? 'errored' : 'passed'));
const STATE = { generation: 1, status: 'exited', failureCode: null, cleanupFailureCode: null, result: null };

/**
 * The fixed height matters: the number of mounted rows follows from the height that the tree
 * measures.
 */
function show(view: TestingView | TestResultsPanel): (selector: string) => string[] {
  const frame = element('div', {}, view.el);
  frame.style.cssText = 'display: flex; width: 400px; height: 500px';
  document.body.append(frame);
  onTestFinished(() => {
    view.dispose();
    frame.remove();
  });
  return (selector) => Array.from(frame.querySelectorAll(selector), (each) => each.textContent);
}

// Goes through one view in sequence, so each step relies on the focus, the collapsed file and the
// filters that the former step left.
test('ten thousand tests: few rows in the page, the keyboard reaches all, and a filter leaves branches as they were', async () => {
  const model = new TestProjectModel();
  model.setProject('/p', [{ path: 'a', runner: 'vitest' }]);
  model.accept(runResult('a', MANY));
  // Holds just what this test needs of a workflow. The model is real, so `accept` reaches the view
  // through its own change event.
  const workflow = {
    model,
    snapshot: () => STATE,
    onDidChange: () => ({ dispose: () => undefined }),
    refreshDiscovery: async () => undefined,
    coverageAvailability: async () => ({ available: true }),
  } as unknown as TestWorkflow;
  const view = new TestingView();
  const texts = show(view);
  const names = () => texts('.testing-node-name');
  // Matches only while the row itself has the focus, not the name button inside it.
  const focused = () => texts('.testing-node:focus > .testing-node-name');
  view.connect(workflow, { peekFailure: vi.fn(), openLocation: vi.fn(), activePath: () => null, failure: vi.fn() });
  await expect.poll(() => texts('h3')).toEqual(['10000 tests in 1 file']);
  expect(names().length).toBeLessThan(40);

  view.el.querySelector<HTMLElement>('.testing-node')!.focus();
  // The project and the file come before the tests, so there are 10002 rows. End reaches t9999,
  // and ArrowUp the one before it.
  await userEvent.keyboard('{End}{ArrowUp}');
  expect(focused()).toEqual(['t9998']);
  // The new result leaves four rows: p, a, t6999 and t7000. The focused t9998 stood at index
  // 10000, so the last row takes over the focus.
  model.accept(runResult('a', MANY.slice(6999, 7001)));
  await expect.poll(focused).toEqual(['t7000']);
  // Home goes to the project, ArrowDown to the file, and ArrowLeft closes the file with all its
  // tests.
  await userEvent.keyboard('{Home}{ArrowDown}{ArrowLeft}');
  await expect.poll(names).toEqual(['p', 'a']);
  // The filter shows the failure although its file is collapsed.
  await userEvent.selectOptions(view.el.querySelector('select')!, 'failed');
  await expect.poll(names).toEqual(['p', 'a', 't7000']);
  await userEvent.fill(view.el.querySelector('input')!, 'nothing');
  await expect.poll(names).toEqual([]);
  // Clears both filters, and the file is still collapsed as it was before them.
  await userEvent.click(view.el.querySelector('.testing-no-matches button')!);
  await expect.poll(names).toEqual(['p', 'a']);
});

test('a click is not lost while tests are found, and the rows that stay are the same elements', async () => {
  const model = new TestProjectModel();
  // Twelve files, from 10.test.ts to 21.test.ts. With the project that makes 13 rows.
  const files = Array.from({ length: 12 }, (_, index) => ({
    path: `${index + 10}.test.ts`,
    runner: 'vitest' as const,
  }));
  model.setProject('/p', files);
  const openLocation = vi.fn(async () => undefined);
  const workflow = {
    model,
    snapshot: () => STATE,
    onDidChange: () => ({ dispose: () => undefined }),
    refreshDiscovery: async () => undefined,
    coverageAvailability: async () => ({ available: true }),
  } as unknown as TestWorkflow;
  const view = new TestingView();
  const texts = show(view);
  view.connect(workflow, { peekFailure: vi.fn(), openLocation, activePath: () => null, failure: vi.fn() });
  await expect.poll(() => texts('.testing-node-name')).toHaveLength(13);
  const rowOf = (path: string) => view.el.querySelector<HTMLElement>(`[data-id="${path}"]`)!;
  // Adds one test to a file and gives the view time to take it up.
  const find = async (path: string) => {
    const before = model.dataVersion;
    model.discovered(path, [{ name: 'finds', selector: 'finds', startLine: 1, endLine: 1 }]);
    expect(model.dataVersion).toBeGreaterThan(before);
    // A fixed wait, because some expectations below say that an element stays the same, and
    // polling for that would succeed before anything was redrawn.
    await new Promise((resolve) => setTimeout(resolve, 50));
  };

  // Its file isn't touched by the next step, so its element must survive the new projection.
  const kept = rowOf('10.test.ts');
  await find('21.test.ts');
  expect(rowOf('10.test.ts')).toBe(kept);
  expect(texts('.testing-node-name')).toHaveLength(14);

  // The pressed row's own tests are found before the release.
  const pressed = rowOf('12.test.ts');
  pressed.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await find('12.test.ts');
  // The file has a new child by now, but its row must not be replaced while it is pressed.
  expect(rowOf('12.test.ts')).toBe(pressed);
  pressed.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
  // Pointer events dispatched by a script cause no click, so it is sent separately.
  pressed.click();
  expect(openLocation).toHaveBeenCalledWith({ path: '12.test.ts', line: null });
  // The row held back during the press has arrived: 13 rows and the two tests found.
  await expect.poll(() => texts('.testing-node-name')).toHaveLength(15);
});

test('the panel shows a failure behind thousands of passed tests, and hands it on once', async () => {
  // Left open, so that the second click and the new state arrive while the first handing on is
  // still under way.
  const staged = Promise.withResolvers<{ ok: true; staged: number }>();
  const stageFailures = vi.fn(() => staged.promise);
  const hasAgent = vi.fn(() => true);
  const panel = new TestResultsPanel({ stageFailures, hasAgent });
  const texts = show(panel);
  const state = { ...STATE, result: runResult('a', MANY) } as TestControllerSnapshot;
  const button = () => panel.el.querySelector<HTMLButtonElement>('.test-results-actions button')!;
  panel.setState(state);
  expect(texts('[data-test-state=errored] > .test-result-name')).toEqual(['t7000']);
  // Passed tests are drawn only up to some limit, yet the failure at 7000 is shown above.
  expect(texts('.test-result-row').length).toBeLessThan(1000);
  button().click();
  button().click();
  expect(stageFailures).toHaveBeenCalledOnce();
  // Another state object with the same result must not lead to a second handing on.
  panel.setState({ ...state });
  staged.resolve({ ok: true, staged: 1 });
  await expect.poll(() => button().disabled).toBe(false);
  // Without an agent the button is gone after a refresh, not just disabled.
  hasAgent.mockReturnValue(false);
  panel.refresh();
  expect(button()).toBeNull();
});

test('a failure can be read while its file is edited, and is no longer handed on', () => {
  const panel = new TestResultsPanel({ stageFailures: vi.fn() });
  const texts = show(panel);
  const result = runResult('a', [testNode('t', 'failed')]);
  // The history still knows the failed run while the current state has no result.
  panel.connectHistory(() => [result]);
  panel.setState({ ...STATE, result: null } as TestControllerSnapshot);
  expect(texts('.test-result-name')).toEqual(['t']);
  expect(texts('.test-results-summary')).toEqual([expect.stringContaining('edited since this run')]);
  expect(texts('.test-results-actions button')).toEqual([]);
  // A new run clears the old failure even before it has a result.
  panel.setState({ ...STATE, generation: 2, status: 'running', result: null } as TestControllerSnapshot);
  expect(texts('.test-result-name')).toEqual([]);
});

test('a run without a terminal says so, once', () => {
  const panel = new TestResultsPanel({ revealTerminal: () => false });
  const texts = show(panel);
  panel.setState({ ...STATE } as TestControllerSnapshot);
  // Two clicks, and still a single alert.
  for (const _ of [1, 2]) panel.el.querySelector<HTMLElement>('.test-results-actions button')!.click();
  expect(texts('[role=alert]')).toEqual([t('tests.noTerminal')]);
});

test('above the file that ran last stands what all files of the run came to', () => {
  const batch = new Map<string, TestRunResult | null>();
  const panel = new TestResultsPanel({ batch: () => batch });
  const texts = show(panel);
  const passed = runResult('b', [testNode('t', 'passed')]);
  // Returns the labels from top to bottom: with several files the first is that of the whole batch
  // and the last that of the file shown.
  const verdicts = (status = 'exited') => {
    panel.setState({ ...STATE, status, result: passed } as TestControllerSnapshot);
    return texts('.test-results-label');
  };
  batch.set('b', passed);
  expect(verdicts()).toEqual(['Passed']);
  batch.set('a', passed);
  expect(verdicts()).toEqual(['Passed', 'Passed']);
  // A file without a result makes the batch incomplete, though the other one has passed.
  batch.set('a', null);
  expect(verdicts()).toEqual(['Incomplete', 'Passed']);
  // While the run goes on, that comes before the incomplete file.
  expect(verdicts('running')).toEqual(['Running', 'Passed']);
  batch.set('a', runResult('a', [testNode('t', 'failed')]));
  expect(verdicts()).toEqual(['Failed', 'Passed']);
  // The counts add up both files: the test of b passed and that of a failed. Label and counts run
  // together because the text of the whole element is read.
  expect(texts('.test-results-summary > div')).toEqual(['Failed1 passed, 1 failed, 0 skipped · 2 files']);
});
