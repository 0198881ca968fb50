/*
 * Joins the insights workflow, which holds the coverage report and the profile runs, to the
 * editors and dialogs of the window. Open documents come in through the ports and are given a path
 * below the workspace and a revision, by which the coverage controller tells current lines from
 * stale ones. The constructor builds the workflow before the actions, because the actions work on
 * that same workflow. Changes of the report, repaints and a newly connected assistant all end in
 * one private step that keeps at most one assistant binding per tab. Profile runs go the other
 * way, from the workflow's snapshots into status sections and running rows.
 */
import type { EditorView } from '@codemirror/view';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import {
  type PreparedProfilePreset,
  PROFILER_NAMES,
  type ProfilerId,
} from '#contracts/shared/developer/profiling/plans.ts';
import type { CoverageReport } from '#contracts/shared/developer/test/coverage-report.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { confirmDialog } from '../../../ui/dialogs/confirm-dialog.ts';
import { yieldBrowserTask } from '../../../ui/kit/yield-browser-task.ts';
import { showQuickPick } from '../../../ui/quick-pick/quick-pick.ts';
import type { StatusBarSection } from '../../../ui/statusbar/status-bar.ts';
import type { RunningWorkRow } from '../../../ui/views/running/running-work.ts';
import { bindCoverageAi, redrawCoverageGutter } from '../../../workbench/editor/insights/coverage-gutter.ts';
import type { CoverageSnapshot, DocumentCoverage } from './coverage-controller.ts';
import type { HotLinePorts, SourceDocument } from './hot-lines.ts';
import { type InsightsActionPorts, InsightsActions, type ProfileConfirmation } from './insights-actions.ts';
import { localizedInsightsMessage } from './insights-messages.ts';
import {
  buildInsightsWorkflow,
  type CoverageDocument,
  type InsightsHost,
  type InsightsWorkflow,
} from './insights-workflow.ts';

export interface DeveloperWorkflowUiPorts
  extends
    Pick<HotLinePorts, 'documents' | 'document'>,
    Pick<
      InsightsActionPorts,
      'workspaceId' | 'workspaceGeneration' | 'openProfileViewer' | 'pickToolchain' | 'notify'
    > {
  readonly host: InsightsHost & Pick<HostApi, 'chooseFile' | 'devProfilerSelect' | 'platform'>;
  /**
   * Closes the profile confirmation's wait from outside and, once aborted, keeps test coverage
   * that is still loading from being adopted.
   */
  readonly signal: AbortSignal;
  readonly activeFile: () => string | undefined;
  /** Status sections and running rows are to be asked again. */
  readonly statusChanged: () => void;
  /**
   * Takes over work that begins with a click, since nothing here awaits its promise.
   */
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

/** What a test run measured, and which of its files have not changed since. */
export interface TestCoverage {
  readonly report: CoverageReport;
  /**
   * Indexes into `report.files`, neither paths nor line numbers. One index out of range refuses
   * the whole report: with three files, [0, 2] is accepted and [3] is not.
   */
  readonly currentFiles: readonly number[];
}

/** The testing assistant, as far as it writes tests for lines that none reaches. */
export interface CoverageAssistant {
  enabled(): boolean;
  cover(path: string, line: number): Promise<unknown>;
}

/**
 * Resolves to the person's answer. An empty `cwd` is shown as a dot, so that the line is not left
 * blank.
 */
function confirmProfile(
  { commandPreview, cwd, outputPath }: ProfileConfirmation,
  signal: AbortSignal,
): Promise<boolean> {
  const details = [
    `${t('insights.profileCommand')}: ${commandPreview}`,
    `${t('insights.profileCwd')}: ${cwd || '.'}`,
    `${t('insights.profileOutput')}: ${outputPath}`,
  ].join('\n');
  // Hint and button text are handed over as functions, which leaves the lookup of the translation
  // to the dialog, while `details` is finished text.
  const [hint, ok] = [() => t('insights.profileConfirmHint'), () => t('insights.profileConfirmOk')];
  return confirmDialog(() => t('insights.profileConfirmTitle'), { hint, ok, details, signal });
}

/**
 * Lists unavailable presets too, with the reason as their description, because picking one can
 * lead on to choosing its missing tool or toolchain. A pick without a result becomes null.
 */
async function pickProfiler(presets: readonly PreparedProfilePreset[]): Promise<ProfilerId | null> {
  const items = presets.map((preset) => ({
    id: preset.profiler,
    label: PROFILER_NAMES[preset.profiler],
    description: t(preset.state === 'available' ? 'profiles.available' : `profiles.reason.${preset.reason}`),
  }));
  return (await showQuickPick({ placeholder: t('profiles.pick'), items }))?.id ?? null;
}

/** Binds coverage and profiling to the workbench: its dialogs, its editors, its status bar and its running work. */
export class AppDeveloperWorkflowUi {
  readonly insights: InsightsWorkflow;
  readonly actions: InsightsActions;
  readonly #ports: DeveloperWorkflowUiPorts;
  /**
   * Keyed by tab id. The view is kept beside its release function so that a tab whose editor was
   * replaced can be told from one that is still bound.
   */
  readonly #coverageAiViews = new Map<string, { readonly view: EditorView; readonly release: () => void }>();
  #testingAi: CoverageAssistant | undefined;
  /**
   * Number of the latest call to `acceptTestCoverage`; an earlier call sees that it no longer
   * matches and gives up.
   */
  #coverageRequest = 0;

  constructor(ports: DeveloperWorkflowUiPorts) {
    const { host, notify, signal } = ports;
    this.#ports = ports;
    this.insights = buildInsightsWorkflow({
      host,
      workspaceId: ports.workspaceId,
      // A function, not a list, so that the workflow gets the documents that are open when it
      // asks.
      documents: () => this.coverageDocuments(),
      notify: (code, isError) => notify(localizedInsightsMessage(code), isError),
      yieldControl: yieldBrowserTask,
    });
    this.insights.profiling.onChange(ports.statusChanged);
    // Goes through all open documents, since a new or cleared report concerns every tab and not
    // just the active one.
    this.insights.coverage.onChange(() => this.#rebindCoverageAi(this.coverageDocuments()));
    // The ports are spread first, so the entries written out below win over any of the same name.
    // A spread copies own properties only: a port supplied as a prototype method would not arrive.
    this.actions = new InsightsActions({
      ...ports,
      insights: this.insights,
      pickCoverageReport: () => host.chooseFile(),
      relativePath: (root, path) => workspaceRelativeDocumentPath(root, path, host.platform),
      activeTarget: () => this.activeTarget(),
      confirmProfile: (details) => confirmProfile(details, signal),
      selectProfilerTool: async (profiler) => (await host.devProfilerSelect(profiler)).ok,
      pickProfiler,
    });
  }

  /**
   * Null both without an active file and for a file that has no path below the workspace.
   */
  activeTarget(): string | null {
    const file = this.#ports.activeFile();
    return file === undefined ? null : this.#relativePath(file);
  }

  coverageDocuments(): CoverageDocument[] {
    // A document without a path below the workspace yields an empty list here and so drops out.
    return this.#ports.documents().flatMap((document) => this.#coverageDocumentOf(document) ?? []);
  }

  coverageDocument(tabId: string): CoverageDocument | undefined {
    const document = this.#ports.document(tabId);
    return document && this.#coverageDocumentOf(document);
  }

  coverageSnapshot(): CoverageSnapshot | null {
    return this.insights.coverage.snapshot(this.#ports.workspaceId());
  }

  /** Only of a file that is open. The path is relative to the workspace. */
  coverageForDocument(path: string): DocumentCoverage | null {
    // Compares the spelling exactly, so the path must be written as `#relativePath` writes it; the
    // controller's own normalizing comes only after this match.
    const document = this.coverageDocuments().find(({ identity }) => identity.path === path);
    return document ? this.insights.coverage.forDocument(document.identity) : null;
  }

  /** Repaints one tab, or all. */
  refreshCoverageDecorations(tabId?: string): void {
    // For a tab without a coverage document, `[[]].flat()` is an empty list, so nothing is
    // repainted. Only a missing tab id means all.
    const documents = tabId === undefined ? this.coverageDocuments() : [this.coverageDocument(tabId) ?? []].flat();
    for (const document of documents) this.insights.refreshCoverageDocument(document);
    this.#rebindCoverageAi(documents);
  }

  documentChanged(tabId: string): void {
    // Without a report for this workspace there is nothing to mark as stale, and the document need
    // not be looked up on each edit.
    const document = this.coverageSnapshot() && this.coverageDocument(tabId);
    if (!document) return;
    // Must come before the repaint, which reads the state anew. The recorded revision is gone
    // after this, so the document stays stale until another report is adopted, even if its
    // revision number comes round again.
    this.insights.coverage.sourceChanged(document.identity);
    this.refreshCoverageDecorations(tabId);
  }

  /** Call it again when the assistant was switched on or off. */
  connectTestingAssistant(assistant: CoverageAssistant | undefined): void {
    // Set before the refresh, because new bindings are made only while an assistant is present.
    // Bindings that exist already stay when it is taken away; their `enabled` then answers false.
    this.#testingAi = assistant;
    this.refreshCoverageDecorations();
    this.refreshCoverageOffers();
  }

  /** What agents can be asked for may be other now. */
  refreshCoverageOffers(): void {
    for (const { view } of this.#coverageAiViews.values()) redrawCoverageGutter(view);
  }

  /** A report that is refused, or overtaken, changes and says nothing. */
  async acceptTestCoverage(root: string, coverage: TestCoverage, runCurrent = (): boolean => true): Promise<void> {
    const { signal, workspaceId, workspaceGeneration } = this.#ports;
    // Advancing the counter makes earlier calls obsolete at once. The generation is noted too, so
    // that a change of it stops the load even under the same root.
    const [request, generation] = [++this.#coverageRequest, workspaceGeneration()];
    const isCurrent = (): boolean =>
      !signal.aborted &&
      request === this.#coverageRequest &&
      root === workspaceId() &&
      generation === workspaceGeneration() &&
      runCurrent();
    // Taken before the load, so revisions are those from its start. If a document goes from
    // revision 7 to 8 while the report is being checked, 7 is recorded and the document shows as
    // stale.
    const identities = this.coverageDocuments().map(({ identity }) => identity);
    await this.insights.coverage.loadAsync(
      root,
      coverage.report,
      identities,
      coverage.currentFiles,
      isCurrent,
      yieldBrowserTask,
    );
  }

  runningRows(): RunningWorkRow[] {
    // The non-null marks rest on `runningSnapshots` giving only snapshots that have a running
    // profile.
    return this.insights.profiling.runningSnapshots().map(({ workspaceId, running }) => ({
      id: `profile:${workspaceId}`,
      label: running!.commandPreview,
      kind: 'profile',
      state: 'running',
      startedAt: running!.startedAt,
      endedAt: null,
      exitCode: null,
      urls: [],
      canRestart: false,
      canReveal: false,
      // Stops the profile of the row's own workspace, which need not be the one that is open now.
      stop: () => this.insights.stopProfile(workspaceId),
    }));
  }

  statusSections(): StatusBarSection[] {
    const root = this.#ports.workspaceId();
    const running = this.insights.profiling.snapshot(root)?.running;
    if (!running) return [];
    return [
      {
        id: 'developer-profile-running',
        text: `◉ ${t('insights.profileRunningStatus')}`,
        title: `${t('insights.profileStopHint')}\n${running.commandPreview}`,
        // Uses the root that the section was made for, so a click after a switch of workspace does
        // not stop another run.
        action: () => this.#ports.runBackground('stop profiling', () => this.insights.stopProfile(root)),
      },
    ];
  }

  dispose(): void {
    // Bindings are released first, as their callbacks read from the workflow that is disposed
    // last.
    for (const { release } of this.#coverageAiViews.values()) release();
    this.#coverageAiViews.clear();
    this.insights.dispose();
  }

  #relativePath(file: string): string | null {
    return workspaceRelativeDocumentPath(this.#ports.workspaceId(), file, this.#ports.host.platform);
  }

  #coverageDocumentOf({ id, file, view, dirty, revision }: SourceDocument): CoverageDocument | undefined {
    const path = this.#relativePath(file);
    if (path === null) return undefined;
    // The controller compares revisions strictly and as strings, so the number 7 has to become '7'
    // here, in the one place where identities are made.
    return {
      tabId: id,
      view,
      identity: { workspaceId: this.#ports.workspaceId(), path, revision: String(revision), dirty },
    };
  }

  /**
   * First drops bindings whose tab is gone or has another view, then binds the given documents
   * that have none.
   */
  #rebindCoverageAi(documents: readonly CoverageDocument[]): void {
    for (const [tabId, { view, release }] of this.#coverageAiViews) {
      // Asks the ports rather than the given list, which may hold a single tab; otherwise
      // repainting one tab would release all the others. Deleting from a map during its iteration
      // is allowed.
      if (this.#ports.document(tabId)?.view === view) continue;
      release();
      this.#coverageAiViews.delete(tabId);
    }
    for (const { tabId, view } of this.#testingAi ? documents : []) {
      // What is still in the map was just found to have its view unchanged, and a second binding
      // would leave the first without anyone to release it.
      if (this.#coverageAiViews.has(tabId)) continue;
      // Evaluated on every call, so it follows later edits and reports. It gives the path only
      // while this view is still the tab's and its coverage is current, as line numbers of a stale
      // report may point at other code.
      const measured = (): string | undefined => {
        const now = this.coverageDocument(tabId);
        const isCurrent = now?.view === view && this.insights.coverage.forDocument(now.identity)?.state === 'current';
        return isCurrent ? now.identity.path : undefined;
      };
      const release = bindCoverageAi(view, {
        enabled: () => this.#testingAi?.enabled() === true && measured() !== undefined,
        offer: (line) =>
          this.#ports.runBackground('cover uncovered line', async () => {
            // Asked again when the work starts, because the document can have been edited since
            // the offer was drawn.
            const path = measured();
            if (path !== undefined) await this.#testingAi?.cover(path, line);
          }),
      });
      this.#coverageAiViews.set(tabId, { view, release });
    }
  }
}
