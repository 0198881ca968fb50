/*
 * Ties one test workflow to what shows it: marks in the gutter, a results panel, a testing view
 * and a peek under the failing line. The gutter is handed to the workflow, and the panel follows
 * the workflow's snapshots. The view comes only when it is asked for, so an assistant attached
 * earlier is kept and passed on to it. Locations are opened by one method, which resolves them
 * against the primary folder and returns the tab id the peek needs.
 */
import type { Extension } from '@codemirror/state';
import type { TestResultNode } from '#contracts/shared/developer/test/results.ts';
import type { TestSourceLocation } from '#contracts/shared/developer/test/runs.ts';
import { MAX_TEST_REPEAT_SEED } from '#contracts/shared/developer/test/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { OpenTestDocument } from '../../../application/developer/test/contract.ts';
import { TestFailureHandoff } from '../../../application/developer/test/failure-handoff.ts';
import { AppTestWorkflow } from '../../../application/developer/test/test-workflow.ts';
import { absolutePath, isFailure, type TestingAssistant } from '../../../model/developer/test/contract.ts';
import { mayShareRuntimeContext } from '../../../ui/assistants/runtime-consent.ts';
import { createTestArtifactViewer } from '../../../ui/developer/test/test-artifact-preview.ts';
import { testingFailureText } from '../../../ui/developer/test/test-labels.ts';
import { TestResultsPanel } from '../../../ui/developer/test/test-results-panel.ts';
import { TestingView } from '../../../ui/developer/test/testing-view.ts';
import { showQuickPick } from '../../../ui/quick-pick/quick-pick.ts';
import { promptDialog } from '../../../ui/dialogs/prompt-dialog.ts';
import { yieldBrowserTask } from '../../../ui/kit/yield-browser-task.ts';
import { TestFailurePeek } from '../../../workbench/editor/tests/test-failure-peek.ts';
import { TestWorkbenchGutterController } from '../../../workbench/editor/tests/test-workbench-gutter.ts';
import type { TestNeighbours } from '../compose-tests.ts';
import type { WorkbenchServices } from '../contract.ts';

interface Collaborators extends TestNeighbours {
  readonly column: (tabId: string) => Extension;
}

/** The window's test workflow with its marks, its peek and its views. */
export class TestWorkbench {
  readonly workflow: AppTestWorkflow;
  readonly gutter: TestWorkbenchGutterController;
  readonly panel: TestResultsPanel;
  readonly #services: WorkbenchServices;
  /**
   * Field initializers run before the constructor's body, when `#services` is still unset. The
   * callback may use it because it reads it only when a repeat is asked for.
   */
  readonly #peek = new TestFailurePeek((node) =>
    this.#services.runBackground('repeat a test', () => this.#repeat(node)),
  );
  /** The tab in whose editor the peek was shown last. */
  #peekTabId: string | undefined;
  #view: TestingView | undefined;
  /**
   * Kept here and not only in the view, since the assistant may come before the view does. Null
   * means there is none.
   */
  #ai: TestingAssistant | null = null;

  constructor(services: WorkbenchServices, collaborators: Collaborators) {
    const { hostApi, tabs, notify } = services;
    this.#services = services;
    this.gutter = new TestWorkbenchGutterController({
      comparablePath: pathComparison(hostApi.platform).comparable,
      column: collaborators.column,
      // A file can be shown in several tabs, and each one with an editor gives an entry. Tabs
      // without an editor fall out through the empty list.
      editorsForPath: (filePath) =>
        tabs.groups.allTabs().flatMap(({ tab }) => {
          const editor = tabs.groups.showsFile(tab, filePath) && tabs.sessions.getEditor(tab.id);
          return editor ? [{ tabId: tab.id, editor }] : [];
        }),
    });
    // The order matters: the workflow takes the gutter, and `#createPanel` further down reads
    // `this.workflow`.
    this.workflow = buildAppTestWorkflow(services, collaborators, this.gutter);
    const handoff = new TestFailureHandoff({
      // The callback decides whether the failures may be shared. Without a primary folder it says
      // no before consent is looked into.
      file: (context) =>
        services.pluginHost()?.fileForAgent('test-failures', context, async () => {
          const root = tabs.workspace.primary;
          return root !== null && (await mayShareRuntimeContext(hostApi, root, context.failures, notify));
        }),
    });
    this.panel = this.#createPanel(handoff);
    // What the peek says is about to be outdated.
    this.workflow.onDidChange(({ status }) => status === 'starting' && this.#peek.close());
  }

  /** Where an assistant's offers are drawn. The view may come later. */
  get surfaces() {
    const attachAi = (ai: TestingAssistant | null): void => {
      this.#ai = ai;
      this.#view?.attachAi(ai);
    };
    return { testing: { attachAi }, peek: this.#peek };
  }

  createView(): TestingView {
    const { hostApi, tabs, notify } = this.#services;
    // The newest view takes the place of the one before, and later calls of `attachAi` reach only
    // this one.
    const view = (this.#view = new TestingView());
    view.attachAi(this.#ai);
    view.connect(this.workflow, {
      peekFailure: (node, place) => this.#peekFailure(node, place),
      openLocation: (location) => this.#open(location),
      activePath() {
        const [root, filePath] = [tabs.workspace.primary, tabs.groups.activeTab?.filePath];
        return root && filePath ? workspaceRelativeDocumentPath(root, filePath, hostApi.platform) : null;
      },
      failure: (error) => notify(failureText(error), true),
    });
    return view;
  }

  documentClosed(tabId: string, filePath: string | undefined): void {
    // Closing another tab leaves the peek open. The workflow hears of every closed file, whether
    // it had a peek or not.
    if (tabId === this.#peekTabId) this.#peek.close();
    if (filePath !== undefined) this.workflow.documentClosed(filePath);
  }

  dispose(): Promise<void> {
    this.#peek.close();
    return this.workflow.dispose();
  }

  /** The failed tests of the last run whose order can be changed. */
  get repeatable(): readonly TestResultNode[] {
    // Lists a node before its descendants: a suite with tests a and b gives [suite, a, b]. The
    // filter below then drops the suite.
    const flat = (node: TestResultNode): TestResultNode[] => [node, ...node.children.flatMap(flat)];
    // The last entry of the history is taken as the last run. With no history the list is empty.
    const tests = this.workflow.history().at(-1)?.roots.flatMap(flat) ?? [];
    // Without an assistant `canRepeat` is never reached and the result is undefined, so no test is
    // offered.
    return tests.filter((node) => node.kind === 'test' && isFailure(node.status) && this.#ai?.canRepeat(node));
  }

  /** Asks which one, if there are several. */
  async repeatFailed(): Promise<void> {
    const items = this.repeatable.map((node) => ({ id: node.id, label: node.name, node }));
    // A single test is taken without asking. With none, `items[0]` is undefined and nothing is
    // repeated.
    const chosen = items.length > 1 ? await showQuickPick({ items, placeholder: t('tests.repeatInOrder') }) : items[0];
    // Looked up by id to get back the item with its node. A dismissed pick has no id, so nothing
    // is found.
    const found = items.find(({ id }) => id === chosen?.id);
    if (found) await this.#repeat(found.node);
  }

  async #repeat(node: TestResultNode): Promise<void> {
    // Suggests a seed from 1 to 9999: a random 0.5 gives 1 + 4999 = 5000. The user may enter a
    // larger one, up to the limit checked below.
    const value = String(1 + Math.floor(Math.random() * 9999));
    const hint = (): string => t('tests.seedHint');
    const answer = await promptDialog(() => t('tests.seed'), { value, hint, ok: () => t('tests.rerun') });
    if (answer === null) return;
    // An answer that is no number becomes NaN and fails the integer check, as 12.5 does. An empty
    // one becomes 0 and fails the lower bound.
    const seed = Number(answer);
    const { notify } = this.#services;
    if (!Number.isInteger(seed) || seed < 1 || seed > MAX_TEST_REPEAT_SEED)
      return void notify(t('tests.seedInvalid'), true);
    // One test at a time, because tests that run side by side have no single order to repeat.
    // Without an assistant there is no result and no notice.
    const result = await this.#ai?.repeat(node, { seed, parallelism: 1 });
    if (result) notify(t(`tests.repeated.${result.outcome}`, { name: node.name, seed }), result.outcome !== 'passed');
  }

  #createPanel(handoff: TestFailureHandoff): TestResultsPanel {
    const { hostApi, tabs, runBackground } = this.#services;
    const { workflow } = this;
    const panel = new TestResultsPanel({
      stop: () => workflow.stop(),
      rerun: () => workflow.rerun(),
      revealTerminal: () => workflow.reveal(),
      batch: () => workflow.batch(),
      stageFailures: (state) => handoff.stage(state),
      hasAgent: () => this.#services.pluginHost()?.hasAgentFor('test-failures') ?? false,
      openTest: (node, { scope }) => {
        // A node without a location falls back to the file its run was for. The null line tells
        // `#peekFailure` that the test's position is unknown.
        const place = node.location ?? { path: scope.path, line: null };
        runBackground('open test', () => (isFailure(node.status) ? this.#peekFailure(node, place) : this.#open(place)));
      },
    });
    const openArtifact = createTestArtifactViewer({
      host: hostApi,
      root: () => tabs.workspace.primary,
      // Opening a trace is a run of its own, of the one file the result belongs to and in trace
      // mode.
      trace: (root, { scope }, traceRef) =>
        workflow.runFile(absolutePath(root, scope.path), 'playwright', { playwright: { mode: 'trace', traceRef } }),
      // The draft goes into a new file's editor, and only if that tab has one.
      previewDraft: (text) => tabs.sessions.getEditor(tabs.editorTabs.newFile())?.setDoc(text, { undoable: true }),
    });
    panel.connectHistory(() => workflow.history());
    panel.setArtifactOpener((artifact, result) => runBackground('test artifact', () => openArtifact(artifact, result)));
    workflow.onDidChange((snapshot) => panel.setState(snapshot));
    return panel;
  }

  /** Under the line at which the test's own file failed, else under its first. */
  async #peekFailure(node: TestResultNode, place: TestSourceLocation): Promise<void> {
    // The first stack frame in the test's own file. Frames in helpers elsewhere are passed over,
    // as the peek belongs under the test.
    const frame = node.stack?.find(({ location }) => location?.path === place.path)?.location;
    // An edit may have moved the test since.
    const moved = (place.line ?? 0) - (node.location?.line ?? place.line ?? 0);
    const failing = frame?.line ? frame.line + (place.line === null ? 0 : moved) : place.line;
    const line = Math.max(1, failing ?? 1);
    const tabId = await this.#open({ path: place.path, line });
    const editor = tabId === undefined ? undefined : this.#services.tabs.sessions.getEditor(tabId);
    if (!editor) return;
    // Noted before showing, so that `documentClosed` can tell whether the closed tab held the
    // peek.
    this.#peekTabId = tabId;
    this.#peek.show(editor.view, line, node, (location) => this.#open(location));
  }

  /**
   * Gives undefined without a primary folder, since a relative path cannot be resolved then. A
   * null line is passed on as undefined, which names no line.
   */
  async #open({ path, line }: TestSourceLocation): Promise<string | undefined> {
    const { workspace, editorTabs } = this.#services.tabs;
    if (workspace.primary === null) return undefined;
    return editorTabs.openFilePath(absolutePath(workspace.primary, path), { line: line ?? undefined });
  }
}

/**
 * The ports are functions that read the tabs and the toolchain when called, so the workflow
 * outlives a change of folder or environment without being rebuilt.
 */
function buildAppTestWorkflow(
  { hostApi, tabs, docks, notify, runBackground }: WorkbenchServices,
  { environment: toolchains, terminals, debugging, insights }: TestNeighbours,
  gutter: TestWorkbenchGutterController,
): AppTestWorkflow {
  const workflow = new AppTestWorkflow({
    host: hostApi,
    clock: systemClock,
    workspaceRoot: () => tabs.workspace.primary,
    environment: () => toolchains.environment.snapshot(),
    onEnvironmentChanged: (listener) => toolchains.environment.onDidChange(listener),
    async openEnvironmentPicker(language) {
      if (tabs.workspace.primary !== null) await toolchains.pickEnvironmentCandidate(tabs.workspace.primary, language);
    },
    // Describes the file as the editor holds it, and gives undefined unless there is both an
    // editor and a revision.
    document(filePath): OpenTestDocument | undefined {
      const tab = tabs.groups.findFileTab(filePath)?.tab;
      const editor = tab && tabs.sessions.getEditor(tab.id);
      const revision = tab && tabs.persistence.getRevision(tab.id);
      if (!editor || revision === undefined) return undefined;
      return {
        filePath,
        // A getter, so the text is fetched only if somebody reads it. `revision` and `dirty` are
        // fixed at the call, so a reader who waits may get newer text than they describe.
        get source() {
          return editor.getDoc();
        },
        revision: `editor:${revision}`,
        dirty: tab.dirty,
      };
    },
    launchTerminal: (runToken, label, cwd) =>
      terminals.terminalTabs.open({
        cwd,
        launch: { runToken },
        title: t('tests.terminalTitle', { label }),
        quiet: true,
      }),
    gutter,
    showResults: () => docks.panels.bottom.show('tests'),
    warnUnsaved: (path) => notify(t('tests.unsaved', { path })),
    warnWithoutCoverage: (path) => notify(t('tests.withoutCoverage', { path }), true),
    // Only the first refusal is named, but all are counted: three refused files give the first
    // one's path and reason with a count of 3.
    warnRefused([first, ...others]) {
      const { path = '', failureCode = '' } = first ?? {};
      notify(t('tests.refused', { count: others.length + 1, path, reason: testingFailureText(failureCode) }), true);
    },
    yieldControl: yieldBrowserTask,
    runBackground,
  });
  workflow.connectDebug((token, label, root) => debugging.launchTest(token, label, root));
  workflow.connectCoverage((root, coverage, runCurrent) => insights.acceptTestCoverage(root, coverage, runCurrent));
  return workflow;
}
