/*
 * Drives coverage and profiling through the developer workflow UI with a real editor in the page
 * and a host made of stubs. `openWindow` builds one window around state that a test may change,
 * and hands back readers for the marks, the notices and the viewer's calls. The coverage tests
 * feed reports in and read the gutter; the profiling tests answer `devProfileRun` and its
 * neighbours and read what the person was told. Notices are compared as whole lists, so an extra
 * message fails a test just as a missing one does.
 */
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ProfileRunAnswer } from '#contracts/shared/developer/profiling/answers.ts';
import type { PreparedProfilePreset, RunnableProfilePreset } from '#contracts/shared/developer/profiling/plans.ts';
import type { CoverageImportAnswer } from '#contracts/shared/developer/test/requests.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { coverageGutterExtension } from '../../../workbench/editor/insights/gutter-slots.ts';
import { AppDeveloperWorkflowUi, type DeveloperWorkflowUiPorts, type TestCoverage } from './developer-workflow-ui.ts';
import { InsightsActions } from './insights-actions.ts';

function coverage(hits: readonly number[], currentFiles = [0]): TestCoverage {
  const lines = hits.map((count, index) => ({ line: index + 1, hits: count }));
  const summary = { files: 1, instrumentedLines: hits.length, coveredLines: hits.filter(Boolean).length };
  const head = { contractVersion: 1, format: 'lcov', runId: 'run', revision: 'r', truncated: false } as const;
  // The path has a backslash, yet it has to match the open '/p/src/a.js'.
  return { report: { ...head, files: [{ path: 'src\\a.js', lines }], summary }, currentFiles };
}

const PRESET: PreparedProfilePreset = {
  profiler: 'node-cpu-prof',
  state: 'available',
  runToken: 'token',
  plan: {
    contractVersion: 1,
    profiler: 'node-cpu-prof',
    label: 'node',
    command: 'node',
    args: ['src/a.js'],
    cwd: '',
    outputPath: 'a.cpuprofile',
    format: 'cpuprofile',
  },
};
/**
 * The base of the run answers; tests spread it and change single fields.
 */
const FINISHED = {
  ok: true,
  runId: '1',
  presetId: 'node-cpu-prof',
  outcome: 'completed',
  exitCode: 0,
  artifactPath: 'a.cpuprofile',
  artifactBytes: 10,
  cleanupFailed: false,
} as const;

const UNREAD = { reason: 'no symbols', recording: 'a.perf.data' };

function openWindow(host: Partial<DeveloperWorkflowUiPorts['host']> = {}) {
  // The document has three lines, so a fourth count in a report has no line to mark.
  const view = new EditorView({ doc: 'a\nb\nc', extensions: coverageGutterExtension(), parent: document.body });
  // Read through functions at each call, so a change to it takes effect in the window that is
  // already open.
  const state = { root: '/p', generation: 0 };
  // `documents` and `document` hand out this same object. A test plays an edit by changing `dirty`
  // or `revision` and then calling `documentChanged`.
  const source = { id: 'tab', file: '/p/src/a.js', view, dirty: false, revision: 0 };
  const notices: string[] = [];
  const shared = {
    workspaceId: () => state.root,
    workspaceGeneration: () => state.generation,
    notify: (text: string) => void notices.push(text),
    openProfileViewer: vi.fn(async () => undefined),
    pickToolchain: async () => undefined,
  };
  // The test's own host functions are spread after the defaults and win over them.
  const ui = new AppDeveloperWorkflowUi({
    ...shared,
    host: {
      platform: 'linux',
      devProfilePresets: async () => ({ workspaceId: '/p', presets: [PRESET] }),
      ...host,
    } as DeveloperWorkflowUiPorts['host'],
    signal: new AbortController().signal,
    documents: () => [source],
    document: () => source,
    activeFile: () => source.file,
    statusChanged: () => undefined,
    runBackground: (_, work) => void work(),
  });
  // Opens the project for the workflow; without it there is no epoch that closing and reopening
  // could change.
  ui.insights.retainWorkspaces(['/p']);
  onTestFinished(() => view.destroy());
  // Goes the whole way from planning through the question to the run, with a person who agrees
  // unless the test says otherwise.
  const profile = (confirmProfile: () => Promise<boolean> = async () => true): Promise<boolean> =>
    new InsightsActions({
      ...shared,
      insights: ui.insights,
      confirmProfile,
      activeTarget: () => ui.activeTarget(),
      pickCoverageReport: async () => null,
      relativePath: () => null,
      selectProfilerTool: async () => true,
      pickProfiler: async () => null,
    }).profileCurrentFile();
  // Reads the state as what follows the last hyphen of the class, so a class ending in '-covered'
  // gives 'covered'.
  const marks = (): string =>
    Array.from(view.dom.querySelectorAll('.cm-coverage-status'), ({ className }) => className.split('-').at(-1)).join(
      ' ',
    );
  return { ui, view, state, source, notices, marks, profile, opened: shared.openProfileViewer };
}

test('marks turn stale with an edit, and stay so when the file is opened anew', async () => {
  const { ui, source, marks } = openWindow();
  // Four counts on three lines: the last falls outside the document, and three marks are expected.
  await ui.acceptTestCoverage('/p', coverage([1, 0, 2, 1]));
  expect(marks()).toBe('covered uncovered covered');
  source.revision = 1;
  ui.documentChanged('tab');
  expect(marks()).toBe('stale stale stale');
  // Going back to the old revision does not revive the marks, so staleness has to be remembered
  // and not worked out again from the number.
  source.revision = 0;
  ui.refreshCoverageDecorations('tab');
  expect(marks()).toBe('stale stale stale');
  ui.insights.retainWorkspaces([]);
  expect(marks()).toBe('');
});

test('stale marks stay with their lines', async () => {
  const { ui, view, source } = openWindow();
  await ui.acceptTestCoverage('/p', coverage([1, 0, 1]));
  // Finds the line by the middle of each mark on the screen, so it tests where marks are drawn and
  // not merely which exist.
  const marked = (): string[] =>
    Array.from(view.dom.querySelectorAll('.cm-coverage-status'), (mark) => {
      const { top, height } = mark.getBoundingClientRect();
      return view.state.doc.lineAt(view.lineBlockAtHeight(top + height / 2 - view.documentTop).from).text;
    });
  expect(marked()).toEqual(['a', 'b', 'c']);
  // A new first line pushes the others down. The marks are expected beside the same texts, and
  // 'new' gets none.
  view.dispatch({ changes: { from: 0, insert: 'new\n' } });
  source.revision = 1;
  ui.documentChanged('tab');
  await vi.waitFor(() => expect(marked()).toEqual(['a', 'b', 'c']));
  // Six characters are 'new\n' and 'a\n', so line 'a' goes and has to take its mark with it.
  view.dispatch({ changes: { from: 0, to: 6 } });
  ui.refreshCoverageDecorations('tab');
  await vi.waitFor(() => expect(marked()).toEqual(['b', 'c']));
});

// Either cause is enough alone: an unsaved buffer with a current report, or a saved one whose file
// the report does not list as current.
test.each([
  ['unsaved', true, [0]],
  ['newer than the report', false, []],
])('a file that is %s is stale from the start', async (_, dirty, currentFiles) => {
  const { ui, source, marks } = openWindow();
  source.dirty = dirty;
  await ui.acceptTestCoverage('/p', coverage([1], currentFiles));
  // Saving afterwards must not make the coverage fresh, because the report was taken while the
  // buffer differed.
  source.dirty = false;
  ui.refreshCoverageDecorations();
  expect(marks()).toBe('stale');
});

test('a report that is invalid or overtaken leaves the marks as they are', async () => {
  const { ui, marks } = openWindow();
  const long = ui.acceptTestCoverage('/p', coverage(Array<number>(5000).fill(0)));
  await Promise.all([long, ui.acceptTestCoverage('/p', coverage([1]))]);
  // Three reports that must be turned away: a negative count, an index 3 into a list of one file,
  // and a caller that says it is no longer current.
  await ui.acceptTestCoverage('/p', coverage([0, -1]));
  await ui.acceptTestCoverage('/p', coverage([0], [3]));
  await ui.acceptTestCoverage('/p', coverage([0]), () => false);
  expect(marks()).toBe('covered');
});

test('an assistant is offered only the uncovered lines of current coverage', async () => {
  const { ui, view, source } = openWindow();
  const cover = vi.fn(async () => undefined);
  await ui.acceptTestCoverage('/p', coverage([1, 0]));
  ui.connectTestingAssistant({ enabled: () => true, cover });
  const rightClickAll = (): void => {
    for (const mark of view.dom.querySelectorAll('.cm-coverage-status')) {
      // The event has to bubble to reach a handler on an element around the mark, and `clientY`
      // lies just inside the mark so that the line can be found from it.
      mark.dispatchEvent(
        new MouseEvent('contextmenu', { bubbles: true, clientY: mark.getBoundingClientRect().top + 2 }),
      );
    }
  };
  rightClickAll();
  // The unsaved edit makes both marks stale, so the second round of clicks must offer nothing.
  source.dirty = true;
  ui.documentChanged('tab');
  rightClickAll();
  expect(cover.mock.calls).toEqual([['src/a.js', 2]]);
});

test('a line becomes an offer when an agent can be asked, and no longer is one without', async () => {
  const { ui, view } = openWindow();
  let isEnabled = false;
  await ui.acceptTestCoverage('/p', coverage([1, 0]));
  // `enabled` reads the variable at each call, but the gutter follows only after
  // `refreshCoverageOffers`.
  ui.connectTestingAssistant({ enabled: () => isEnabled, cover: async () => undefined });
  const offers = (): number => view.dom.querySelectorAll('.cm-coverage-status[data-offer] svg').length;
  for (const enabled of [true, false]) {
    isEnabled = enabled;
    ui.refreshCoverageOffers();
    expect(offers()).toBe(Number(enabled));
  }
});

// The name decides before the host is asked: capitals still count as lcov, '.json' is not
// supported, and '/q' lies outside the project. 'cover.out' gets as far as the host, whose refusal
// is put into words. The notices are functions so that `t` runs inside the test.
test.each([
  ['/p/LCOV.INFO', () => t('insights.coverageImported', { covered: 1, instrumented: 2, files: 1 })],
  ['/p/coverage.json', () => t('insights.coverageFormatUnsupported')],
  ['/q/lcov.info', () => t('insights.coverageOutsideWorkspace')],
  ['/p/cover.out', () => t('insights.coverageTooLarge')],
])('importing %s ends in one notice', async (path, notice) => {
  const { ui, notices } = openWindow({
    chooseFile: async () => path,
    devCoverageImport: async ({ format }) =>
      format === 'lcov'
        ? { ok: true, ...coverage([1, 0]) }
        : { ok: false, failureCode: 'coverage_report_too_large', message: '' },
  });
  await ui.actions.importCoverage();
  expect(notices).toEqual([notice()]);
});

test('an answer for a folder that was closed and opened again is dropped in silence', async () => {
  const answer = Promise.withResolvers<CoverageImportAnswer>();
  const { ui, notices, marks } = openWindow({ devCoverageImport: () => answer.promise });
  const imported = ui.insights.importCoverage('/p', 'lcov.info', 'lcov');
  // Closing and opening leaves the id the same, so only the new epoch can tell that the answer
  // belongs to the earlier opening.
  ui.insights.retainWorkspaces([]);
  ui.insights.retainWorkspaces(['/p']);
  answer.resolve({ ok: true, ...coverage([1]) });
  expect([await imported, notices, marks()]).toEqual([false, [], '']);
});

/**
 * A null exit code stands for a run that ended without one, so the text depends on whether an
 * artifact was left.
 */
const CRASHED = { ...FINISHED, outcome: 'failed', exitCode: null } as const;

// Each row gives the host's answer, the notices and how often the viewer opens. The number matters
// apart from the notices: an exit with 3 is reported and its profile is shown as well, while a
// completed run with 0 bytes counts as invalid and opens nothing.
test.each<[ProfileRunAnswer, () => string[], number]>([
  [FINISHED, () => [], 1],
  [{ ...FINISHED, artifactBytes: 0 }, () => [t('insights.profileArtifactInvalid')], 0],
  [{ ...CRASHED, exitCode: 3 }, () => [t('insights.profileExited', { code: 3 })], 1],
  [CRASHED, () => [t('insights.profileCrashed')], 1],
  [{ ...CRASHED, artifactPath: null }, () => [t('insights.profileFailed')], 0],
  [{ ...CRASHED, artifactPath: null, unread: UNREAD }, () => [t('insights.profileUnread', UNREAD)], 0],
  [{ ok: false, failureCode: 'profile_plan_stale', reason: '' }, () => [t('insights.profilePlanStale')], 0],
  [
    { ok: false, failureCode: 'profile_unavailable', reason: 'tool-missing' },
    () => [t('insights.profileToolMissing')],
    0,
  ],
])('only a run that left a profile opens the viewer: %#', async (answer, expected, shown) => {
  const { profile, notices, opened } = openWindow({ devProfileRun: async () => answer });
  await profile();
  expect(notices).toEqual(expected());
  expect(opened).toHaveBeenCalledTimes(shown);
});

test('nothing runs that was declined, or planned anew behind the question', async () => {
  const devProfileRun = vi.fn();
  const { ui, profile, notices } = openWindow({ devProfileRun });
  await profile(async () => false);
  // The plan is replaced while the question is open: the confirmation itself stores a preset with
  // another token. The run that was agreed to is then no longer the one on offer.
  await profile(async () => ui.insights.profiling.setPresets('/p', 'src/a.js', [{ ...PRESET, runToken: 'other' }]));
  expect(devProfileRun).not.toHaveBeenCalled();
  // The declined run before it adds no notice.
  expect(notices).toEqual([t('insights.profilePlanStale')]);
});

test('a run shows in the status bar, admits no second one, and stops from there', async () => {
  const run = Promise.withResolvers<ProfileRunAnswer>();
  const { ui, profile, notices } = openWindow({
    devProfileRun: () => run.promise,
    async devProfileStop() {
      // Stopping settles the pending run as cancelled, so the first `profile` call can finish.
      run.resolve({ ...FINISHED, outcome: 'cancelled', artifactPath: null });
      return { ok: true };
    },
  });
  const first = profile();
  // Polls because planning and the question come before the run, each with an await.
  await expect.poll(() => ui.runningRows().map(({ label }) => label)).toEqual(['node src/a.js']);
  expect(await profile()).toBe(false);
  ui.statusSections()[0]!.action!();
  expect(await first).toBe(false);
  // The order counts: the second attempt is refused as busy while the first still runs, and the
  // cancellation is told after the stop.
  expect([ui.statusSections(), notices]).toEqual([[], [t('insights.profileBusy'), t('insights.profileCancelled')]]);
});

test.each([
  ['profile_selection_cancelled', () => []],
  ['profile_selection_invalid', () => [t('insights.pySpySelectionInvalid')]],
])('a choice of py-spy that ends in %s is told once at most', async (failureCode, expected) => {
  // The missing tool leads to `devPySpySelect`, whose refusal the workflow tells by itself; the
  // caller must not add a second notice.
  const { profile, source, notices } = openWindow({
    devProfilePresets: async () => ({
      workspaceId: '/p',
      presets: [{ profiler: 'py-spy', state: 'unavailable', reason: 'tool-missing' }],
    }),
    devPySpySelect: async () => ({ ok: false, failureCode, reason: '' }),
  });
  source.file = '/p/a.py';
  expect(await profile()).toBe(false);
  expect(notices).toEqual(expected());
});

test('the interpreter is asked for before py-spy, which may stand beside it', async () => {
  const plan = { ...(PRESET as RunnableProfilePreset).plan, profiler: 'py-spy', format: 'speedscope' } as const;
  // Three plans in the order they are asked for: choosing an interpreter answers the first,
  // choosing py-spy the second, and the third can run.
  const answers: PreparedProfilePreset[] = [
    { profiler: 'py-spy', state: 'unavailable', reason: 'runtime-not-selected' },
    { profiler: 'py-spy', state: 'unavailable', reason: 'tool-missing' },
    { profiler: 'py-spy', state: 'available', runToken: 'token', plan },
  ];
  const { profile, source, notices } = openWindow({
    // `splice` takes one preset off the list at each request, so each new planning sees the next
    // state.
    devProfilePresets: async () => ({ workspaceId: '/p', presets: answers.splice(0, 1) }),
    devPySpySelect: async () => ({ ok: true, executablePath: '/py-spy', version: '1.0.0' }),
    devProfileRun: async () => ({ ...FINISHED, presetId: 'py-spy' }),
  });
  source.file = '/p/a.py';
  expect(await profile()).toBe(true);
  // Only the saved choice is told; the good run that follows says nothing.
  expect(notices).toEqual([t('insights.pySpySelectionSaved')]);
});
