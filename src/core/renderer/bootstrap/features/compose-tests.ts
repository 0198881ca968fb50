/*
 * Connects tests with the editor, the menu and the panels, while the test workbench itself is
 * loaded late. Runs, views and opened test files go through `workbench.load()`; notices of edits,
 * saves and file changes use `workbench.current` and are dropped while nothing has loaded. The
 * gutter column is built here and given both to the hub and to the workbench, so the two draw the
 * same one. `holdsTests` decides which files get the column and the menu rows, and which cause a
 * load when opened.
 */
import type { Extension } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { isNamedLikeTests } from '#core/shared/developer/test/file-names.ts';
import { lazy, type Lazy } from '#core/shared/lifecycle/lazy.ts';
import type { TestCoverageAcceptor } from '../../application/developer/test/contract.ts';
import { showContextMenu } from '../../ui/menus/context-menu.ts';
import { LazyView } from '../../ui/panels/lazy-view.ts';
import { testGutterExtension, testGutterLines, testRunMenuItems } from '../../workbench/editor/tests/test-gutter.ts';
import type { Code } from './compose-code.ts';
import type { Debugging } from './compose-debug.ts';
import type { Environment } from './compose-environment.ts';
import type { Terminals } from './compose-terminals.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';
import type { TestWorkbench } from './workbenches/test-workbench.ts';

export interface Tests extends WindowFeature {
  /** Has the `workflow`, and `surfaces` for an assistant. It is loaded with the first test file, run or view. */
  readonly workbench: Lazy<TestWorkbench>;
}

/**
 * What tests need of other features, cut down to the members in use. The whole record is passed on
 * to `TestWorkbench`, together with the gutter column.
 */
export interface TestNeighbours {
  readonly code: Pick<Code, 'hub'>;
  readonly environment: Environment;
  readonly terminals: Pick<Terminals, 'terminalTabs'>;
  readonly debugging: Pick<Debugging, 'launchTest'>;
  readonly insights: { readonly acceptTestCoverage: TestCoverageAcceptor };
}

/** Runs and debugs tests. Only the editors' column is there from the start. */
export function composeTests(services: WorkbenchServices, neighbours: TestNeighbours): Tests {
  const { hostApi, tabs, lifecycle, runBackground } = services;
  const { hub } = neighbours.code;
  const workbench = lazy(
    () => import('./workbenches/test-workbench.ts'),
    (code) => new code.TestWorkbench(services, { ...neighbours, column }),
    lifecycle.signal,
  );
  // Passes on what `act` returns, so that the failure of a promise reaches `runBackground` and is
  // told to the person.
  const withWorkflow = (act: (workflow: TestWorkbench['workflow']) => unknown): void =>
    runBackground('tests', async () => act((await workbench.load()).workflow));
  const runFile = (filePath: string): void => withWorkflow((workflow) => workflow.runFile(filePath));
  const runCursor = (filePath: string, line: number): void =>
    withWorkflow((workflow) => workflow.runCursor(filePath, line));
  const debugCursor = (filePath: string, line: number): void =>
    withWorkflow((workflow) => workflow.runCursor(filePath, line, null, { debug: true }));

  const fileOf = (tabId: string): string | undefined => tabs.groups.findTab(tabId)?.tab.filePath;
  // Does nothing for a tab that has gone or that has no file.
  const withFile = (tabId: string, act: (filePath: string) => void): void => {
    const filePath = fileOf(tabId);
    if (filePath !== undefined) act(filePath);
  };
  // A file counts by its name, or because the loaded model knows it. Looking at `current` keeps
  // the question cheap: it never loads the workbench, so before that only the name decides.
  // Without a primary folder or a relative path the answer is `false`.
  function holdsTests(filePath: string | undefined): boolean {
    const root = tabs.workspace.primary;
    const path = root && filePath && workspaceRelativeDocumentPath(root, filePath, hostApi.platform);
    return Boolean(path && (isNamedLikeTests(path) || workbench.current?.workflow.model.file(path)));
  }
  const menuItems = (filePath: string, line: number) => [
    ...testRunMenuItems({ runFile, runCursor, filePath, line }),
    { label: t('menu.debugTestAtCursor'), action: () => debugCursor(filePath, line) },
  ];
  // Holds the tab's id and not its path. The path is looked up at the click, so a tab whose file
  // was renamed runs the new one.
  function column(tabId: string): Extension {
    return testGutterExtension({
      runCursor: (line) => withFile(tabId, (filePath) => runCursor(filePath, line)),
      showMenu: (line, x, y) => withFile(tabId, (filePath) => showContextMenu(x, y, menuItems(filePath, line))),
    });
  }
  hub.connect({
    runTestAtCursor: runCursor,
    debugTestAtCursor: debugCursor,
    tests: {
      extension: (tabId) => (holdsTests(fileOf(tabId)) ? column(tabId) : []),
      // The editor's menu counts lines from 0, the test commands from 1: the first line arrives as
      // 0 and is passed on as 1.
      menuItems: (filePath, line) => (holdsTests(filePath) ? menuItems(filePath, line + 1) : []),
      testGutterLines,
      dispose: () => workbench.current?.gutter.dispose(),
    },
  });

  // Turns an action on a file and line into a menu route. CodeMirror's `lineAt(offset).number`
  // already starts at 1, so nothing is added here. `runFile` fits as well, since it ignores the
  // line.
  const atCursor = (act: (filePath: string, line: number) => void) => (): void =>
    hub.withActiveCodeTab((tabId, offset) => {
      const target = hub.context.resolve(tabId);
      if (target) act(target.filePath, target.handle.view.state.doc.lineAt(offset).number);
    });
  const routes = {
    'run-tests-in-file': atCursor(runFile),
    'run-test-at-cursor': atCursor(runCursor),
    'debug-test-at-cursor': atCursor(debugCursor),
  };
  // Asks the same `resolve` that `atCursor` depends on, so a command is not offered for a tab
  // where it would do nothing.
  const hasProjectFile = (): boolean =>
    tabs.workspace.primary !== null && hub.context.resolve(tabs.groups.activeTab?.id ?? '') !== null;
  // Opening a file that holds no tests must not load the workbench, hence the check before
  // `withWorkflow`.
  const documentOpened = (tabId: string): void =>
    withFile(tabId, (filePath) => {
      if (holdsTests(filePath)) withWorkflow((workflow) => workflow.documentOpened(filePath));
    });

  return {
    workbench,
    routes: {
      ...routes,
      'repeat-failed-test': () => runBackground('repeat a test', async () => (await workbench.load()).repeatFailed()),
    },
    conditions: {
      ...Object.fromEntries(Object.keys(routes).map((action) => [action, hasProjectFile])),
      'repeat-failed-test': () => Boolean(workbench.current?.repeatable.length),
    },
    sideViews: [
      {
        id: 'testing',
        titleKey: 'tests.title',
        icon: 'flask',
        view: new LazyView(async () => (await workbench.load()).createView()),
      },
    ],
    bottomViews: [
      { id: 'tests', titleKey: 'tests.panelTitle', view: new LazyView(async () => (await workbench.load()).panel) },
    ],
    code: {
      documentOpened,
      documentChanged: (tabId) => withFile(tabId, (filePath) => workbench.current?.workflow.documentChanged(filePath)),
      documentSaved: (tabId) => withFile(tabId, (filePath) => workbench.current?.workflow.documentSaved(filePath)),
      // Takes the path from the call and not from `withFile`, which finds nothing once the tab has
      // left its group.
      documentClosed: (tabId, filePath) => workbench.current?.documentClosed(tabId, filePath),
    },
    // Only a new primary folder matters, because `holdsTests` measures paths against it. A loaded
    // workflow is told of the change first; then each tab with an editor is treated as newly
    // opened, as files that did not count before may do so now.
    projectChanged(_roots, primaryChanged) {
      if (!primaryChanged) return;
      const workflow = workbench.current?.workflow;
      if (workflow) runBackground('tests', () => workflow.projectChanged());
      for (const { tab } of tabs.groups.allTabs()) if (tabs.sessions.getEditor(tab.id)) documentOpened(tab.id);
    },
    folderChanged: (changes) => workbench.current?.workflow.filesChanged(changes),
    cleanups: { testWorkbench: () => workbench.current?.dispose() },
    dispose: () => workbench.current?.dispose(),
  };
}
