/*
 * Builds the coverage and profile tools of a window and links them to its tabs. Both workflows see
 * open files through the same `sources`, and read root and generation through closures. Editor
 * events repaint coverage and hot lines, while a new primary folder raises the generation and
 * tells both.
 */
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { AppDeveloperWorkflowUi } from '../../../application/developer/insights/developer-workflow-ui.ts';
import type { SourceDocument } from '../../../application/developer/insights/hot-lines.ts';
import { AppProfileWorkflow } from '../../../application/developer/insights/profile-workflow.ts';
import { parseProfileInWorker } from '../../../workbench/profiling/parse-client.ts';
import { nextTabId, type Tab } from '../../../workbench/tabs/contract.ts';
import type { Environment } from '../compose-environment.ts';
import type { WindowFeature, WorkbenchServices } from '../contract.ts';

export interface InsightsWorkbench extends WindowFeature {
  readonly ui: AppDeveloperWorkflowUi;
  readonly profiles: AppProfileWorkflow;
}

/** Coverage and profiles, once something of either is asked for. */
export function buildAppInsights(
  services: WorkbenchServices,
  { pickEnvironmentCandidate }: Pick<Environment, 'pickEnvironmentCandidate'>,
): InsightsWorkbench {
  const { hostApi: host, tabs, status, runningWork, lifecycle, notify, runBackground } = services;
  const { groups, sessions, persistence, workspace } = tabs;
  // Rises by one with each new primary folder, so that work begun earlier can compare its number
  // with the present one.
  let workspaceGeneration = 0;
  const generation = (): number => workspaceGeneration;
  const root = (): string => workspace.primary ?? '';
  const documentOf = (tab: Tab | undefined): SourceDocument | undefined => {
    // Only a file tab whose editor exists has a document; a tab that is not loaded yet gives
    // undefined.
    const view = tab?.kind === 'file' ? sessions.getEditor(tab.id)?.view : undefined;
    if (!view || tab?.filePath === undefined) return undefined;
    // A tab without a recorded revision counts as revision 0.
    return { id: tab.id, file: tab.filePath, view, dirty: tab.dirty, revision: persistence.getRevision(tab.id) ?? 0 };
  };
  const sources = {
    // The empty list makes `flatMap` drop tabs that have no document.
    documents: () => groups.allTabs().flatMap(({ tab }) => documentOf(tab) ?? []),
    document: (id: string) => documentOf(groups.findTab(id)?.tab),
  };

  const profiles = new AppProfileWorkflow({
    ...sources,
    host,
    root,
    generation,
    notify,
    background: runBackground,
    parse: parseProfileInWorker,
    sourceKey: pathComparison(host.platform).comparable,
    tabs: {
      add(title, pane, { group = groups.active, activate = true, focus = true }, onClosed) {
        const id = nextTabId();
        const onActivate = (takesFocus: boolean): void => {
          // If the focus is already on a control inside the pane it stays there; moving it to the
          // pane would take it from that control.
          if (takesFocus && !pane.contains(document.activeElement)) pane.focus();
        };
        group.tabManager.addTab({ id, kind: 'core-view', title, dirty: false, pane, onActivate }, false);
        // Registered before the tab is activated, so the callback is in place from the moment the
        // tab can be seen and closed.
        sessions.setPluginDisposer(id, onClosed);
        if (activate) groups.activateTab(id, focus);
        return id;
      },
      activate: (id, takesFocus) => groups.activateTab(id, takesFocus),
      close: (id) => tabs.closeTab(id),
      openFilePath: (path, line) => tabs.editorTabs.openFilePath(path, { line }),
    },
  });
  const ui = new AppDeveloperWorkflowUi({
    ...sources,
    host,
    notify,
    runBackground,
    signal: lifecycle.signal,
    workspaceId: root,
    workspaceGeneration: generation,
    activeFile: () => documentOf(groups.activeTab)?.file,
    openProfileViewer: (...values) => profiles.openCurrent(...values),
    pickToolchain: pickEnvironmentCandidate,
    statusChanged() {
      status.update();
      runningWork.changed();
    },
  });
  // The folders open at the start come with no `projectChanged`, so they are passed on here once.
  ui.insights.retainWorkspaces(workspace.folders);

  const repaint = (tabId: string): void => {
    ui.refreshCoverageDecorations(tabId);
    profiles.hotLines.scheduleRefresh(tabId);
  };
  return {
    ui,
    profiles,
    statusSections: () => ui.statusSections(),
    runningWork: { rows: () => ui.runningRows() },
    code: {
      documentOpened: repaint,
      documentSaved: repaint,
      documentChanged(tabId) {
        // An editor takes no second change while it tells of the first.
        queueMicrotask(() => ui.documentChanged(tabId));
        profiles.hotLines.scheduleRefresh(tabId);
      },
    },
    // Adding a second folder updates the retained list and leaves the generation at 0; another
    // primary folder makes it 1. The number rises before the two calls that follow, so both
    // already read the new one.
    projectChanged({ folders }, primaryChanged) {
      ui.insights.retainWorkspaces(folders);
      if (!primaryChanged) return;
      workspaceGeneration += 1;
      ui.refreshCoverageDecorations();
      profiles.projectChanged();
    },
    refreshLabels: () => profiles.refreshLabels(),
    dispose() {
      profiles.dispose();
      ui.dispose();
    },
  };
}
