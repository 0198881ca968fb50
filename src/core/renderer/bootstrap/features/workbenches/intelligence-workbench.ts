/*
 * Keeps facts about open files and an index of the project up to date, and answers searches and
 * settings from them. An event names a file or tab, a timer per file gathers bursts, and `collect`
 * then writes coverage, CPU, failure and churn facts into the foundation's store. Churn reads are
 * remembered on the foundation, so a save has to forget them before it collects again. The index
 * has a slower timer of its own. Disposal cancels timers and subscriptions before the foundation
 * itself goes.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { fileUriOf } from '#core/shared/files/file-uri.ts';
import { type CancelTimer, delay, systemClock } from '#core/shared/lifecycle/clock.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import { createIdeIntelligenceComposition } from '../../../application/intelligence/composition.ts';
import { churnFacts, coverageFacts, cpuFacts, failureFacts } from '../../../application/intelligence/fact-sources.ts';
import { AppIdeIntelligenceFoundation } from '../../../application/intelligence/foundation.ts';
import { semanticIndexReason } from '../../../ui/intelligence/index-state.ts';
import { semanticIndexSettings } from '../../../ui/intelligence/semantic-index-settings.ts';
import type { IntentAnswer } from '../../../ui/palette/contract.ts';
import { showQuickPick } from '../../../ui/quick-pick/quick-pick.ts';
import type { SettingsSection } from '../../../ui/settings/contract.ts';
import type { CodeServices } from '../../../workbench/editor/code/code-services.ts';
import type { IntelligenceNeighbours } from '../compose-intelligence.ts';
import type { WorkbenchServices } from '../contract.ts';

/** Long enough for a small project, so that its first search finds something at once. */
const FIRST_INDEX_WAIT_MS = 1500;
/** A pause in typing, or in a burst of events. */
const COLLECT_DELAY_MS = 300;
/** Files go on changing for a while once they begin. */
const REFRESH_DELAY_MS = 15_000;

export interface IntelligenceWorkbench {
  readonly foundation: AppIdeIntelligenceFoundation;
  readonly renderSemanticIndex: SettingsSection['render'];
  intent(query: string): Promise<IntentAnswer>;
  /** Keeps a file's facts current for as long as somebody shows them. */
  follow(file: string, listener: () => void): () => void;
  documentChanged(tabId: string): void;
  documentSaved(tabId: string): void;
  filesChanged(): void;
  dispose(): void;
}

/** Joins code intelligence with the window's documents, tests, profiles and assistants. */
export function buildIntelligence(
  services: WorkbenchServices,
  { code, insights, tests, terminals, assistants: { assistants } }: IntelligenceNeighbours,
): IntelligenceWorkbench {
  const { hostApi, tabs, lifecycle, notify, runBackground, settings, openCoreView, refreshEditorExtensions } = services;
  const { groups, sessions, persistence, workspace, editorTabs } = tabs;
  const { comparable } = pathComparison(hostApi.platform);
  // Filled by the hub's callback. Until then `symbolsOf` gives undefined instead of waiting, while
  // `prepareSymbols` awaits the services.
  let codeServices: CodeServices | undefined;
  code.hub.run((loaded) => {
    codeServices = loaded;
  });

  const tabOf = (file: string) => groups.findFileTab(file)?.tab;
  // Undefined if no tab shows the file or its tab has no editor. A document without a recorded
  // revision counts as '0', so "no editor" and "never changed" stay apart.
  const revisionOf = (file: string): string | undefined => {
    const tab = tabOf(file);
    return tab && sessions.getEditor(tab.id) && String(persistence.getRevision(tab.id) ?? 0);
  };
  // Any selection state but 'selected' becomes null, and `collect` then leaves the file alone.
  const rootOf = (file: string): string | null => {
    const selection = selectRootForPath(workspace.folders, file, hostApi.platform);
    return selection.state === 'selected' ? selection.root.path : null;
  };
  const openFile = (path: string, line?: number): Promise<unknown> => editorTabs.openFilePath(path, { line });
  const root = (): string | null => workspace.primary;
  const activateProviders = async (ids: readonly string[]): Promise<void> =>
    services.pluginHost()?.activateServiceProviders(ids);

  const engine = createIdeIntelligenceComposition({
    host: hostApi,
    // Passed as a function, like the root and the generation, so that a changed workspace is seen
    // without building the engine again.
    folders: () => workspace.folders,
    root,
    rootOf,
    generation: () => workspace.current.revision,
    revisionOf,
    // Gives text only for a dirty tab. A clean or closed file yields undefined, as the editor then
    // holds nothing that is unsaved.
    unsavedText(file) {
      const tab = tabOf(file);
      return tab?.dirty ? sessions.getEditor(tab.id)?.view.state.doc.toString() : undefined;
    },
    symbolsOf(file) {
      const tab = tabOf(file);
      return tab && codeServices?.symbols.cache.snapshot(tab.id);
    },
    coverageRunId: () => insights.workbench.current?.ui.coverageSnapshot()?.runId,
    testHistory: () => tests.workbench.current?.workflow.history() ?? [],
    assistants,
    activateProviders,
    openCoreView,
    reportBackgroundError: services.reportBackgroundError,
  });
  // The type is written out because `reviewText` refers to `foundation` within its own
  // initializer. For the same reason `reviewText` must not run before the constructor has
  // returned.
  const foundation: AppIdeIntelligenceFoundation = new AppIdeIntelligenceFoundation({
    host: hostApi,
    engine,
    comparable,
    root,
    revisionOf,
    editorOf(file) {
      const tab = tabOf(file);
      return tab && sessions.getEditor(tab.id)?.view;
    },
    // The code services are awaited only for a file that is open, so asking about a closed one
    // does not wait for them.
    async prepareSymbols(file) {
      const tab = tabOf(file);
      if (tab) await (await code.hub.services()).symbols.cache.refresh(tab.id);
    },
    openFile,
    openTask: (taskId) => assistants.openTask(taskId),
    openCoreView,
    pick: showQuickPick,
    notify,
    background: runBackground,
    launch: ({ label, cwd, runToken }) =>
      terminals.terminalTabs.open({ cwd, launch: { runToken }, title: t('tasks.terminalTitle', { label }) }),
    // Offers the new text as one edit that replaces the whole document. The file is opened first,
    // because the range is measured on its editor. Without a primary folder, a resolved file or an
    // editor it ends quietly.
    async reviewText(relative, text) {
      const folder = root();
      if (folder === null) return;
      const file = engine.resolveReviewFile(folder, relative);
      if (!file) return;
      await openFile(file);
      const view = foundation.ports.editorOf(file);
      if (!view) return;
      const end = view.state.doc.lineAt(view.state.doc.length);
      const range = { start: { line: 0, character: 0 }, end: { line: end.number - 1, character: end.length } };
      const edit = { changes: { [fileUriOf(file)]: [{ range, newText: text }] } };
      await code.hub.context.reviewWorkspaceEdit(edit, { label: t('ai.intelligence.reviewFix'), forcePreview: true });
    },
  });

  /** The files whose lenses are shown, and how often. */
  const followed = new Map<string, number>();
  // One enabled layer makes every file wanted. Otherwise only followed files are worth the work.
  const isWanted = (file: string): boolean => foundation.facts.enabled.size > 0 || followed.has(comparable(file));
  const openFiles = (): string[] =>
    groups.allTabs().flatMap(({ tab }) => (tab.kind === 'file' && tab.filePath !== undefined ? [tab.filePath] : []));

  // Needs a tab with an editor and a path inside a workspace folder, and asks `isWanted` again
  // because the last follower may have left while the timer ran.
  function collect(file: string): void {
    const tab = tabOf(file);
    const view = tab && sessions.getEditor(tab.id)?.view;
    const folder = rootOf(file);
    const relative = folder && workspaceRelativeDocumentPath(folder, file, hostApi.platform);
    if (!tab || !view || !folder || !relative || !isWanted(file)) return;
    // The revision is fixed here, before the churn read starts, so that its answer can be compared
    // with the text of that moment.
    const document = { filePath: file, revision: revisionOf(file) ?? '0' };
    const measured = insights.workbench.current;
    // Coverage is asked for by relative path. A second folder may have its own src/a.ts, which
    // would otherwise be given the lines of the primary folder's file.
    const coverage = folder === root() ? measured?.ui.coverageForDocument(relative) : null;
    const hot = measured?.profiles.hotLines.linesOf({
      id: tab.id,
      file,
      dirty: tab.dirty,
      revision: persistence.getRevision(tab.id) ?? 0,
    });
    const { facts } = foundation;
    // Coverage that is no longer current is replaced by an empty list, which clears the earlier
    // marks instead of leaving them on shifted lines.
    facts.replace(file, 'coverage', coverage?.state === 'current' ? coverageFacts(document, coverage.lines) : []);
    facts.replace(file, 'cpu', cpuFacts(document, hot ?? []));
    facts.replace(file, 'failure', failureFacts(document, relative, engineTests()));
    if (folder === root() && (facts.enabled.has('owner') || facts.enabled.has('review')))
      foundation.readKnowledge(file);
    // What git tells is about the text on disk.
    if (tab.dirty || foundation.churnReads.has(comparable(file))) return;
    // The promise is its own token. If a save forgets this read and another begins, the late
    // answer finds a different entry and is dropped. If the text changed while git was being read,
    // the facts are emptied, since their lines may no longer fit.
    const read = hostApi.ideIntelligenceChurn(folder, file).then(
      (churn) => {
        if (foundation.churnReads.get(comparable(file)) !== read) return;
        facts.replace(
          file,
          'churn',
          churn && revisionOf(file) === document.revision ? churnFacts(document, churn) : [],
        );
      },
      (error: unknown) => services.reportBackgroundError('churn', error),
    );
    foundation.churnReads.set(comparable(file), read);
  }
  const engineTests = () => tests.workbench.current?.workflow.history() ?? [];

  const waiting = new Map<string, CancelTimer>();
  // Each call cancels the file's pending timer and starts a new one: calls at 0, 100 and 200 ms
  // lead to one collection at 500 ms. The comparable path is the key, so two spellings of a path
  // share a timer.
  function collectSoon(file: string): void {
    if (!isWanted(file)) return;
    const key = comparable(file);
    waiting.get(key)?.();
    waiting.set(
      key,
      systemClock.after(COLLECT_DELAY_MS, () => {
        waiting.delete(key);
        collect(file);
      }),
    );
  }
  const collectAll = (): void => openFiles().forEach(collectSoon);

  const subscriptions: (() => unknown)[] = [];
  // Both come with their first use, which may be after this one's.
  void insights.workbench.built.then(({ ui, profiles }) => {
    // The build may end after disposal. Subscribing then would leave listeners that `dispose` has
    // already passed by.
    if (foundation.disposed) return;
    subscriptions.push(ui.insights.coverage.onChange(collectAll), profiles.hotLines.onPainted(collectAll));
    collectAll();
  });
  void tests.workbench.built.then(({ workflow }) => {
    if (foundation.disposed) return;
    const subscription = workflow.onDidChange(collectAll);
    subscriptions.push(() => subscription.dispose());
    collectAll();
  });

  // Remembers whether any layer was on, so that the editor extensions are refreshed only when
  // going from none to some or back, not from one layer to two.
  let hadLayers = false;
  subscriptions.push(
    foundation.facts.onChange((file) => {
      // Only a change that names no file goes on. `collectAll` leads to single files being
      // replaced, so answering those too could go round in a circle.
      if (file !== null) return;
      const hasLayers = foundation.facts.enabled.size > 0;
      if (hasLayers !== hadLayers) refreshEditorExtensions();
      hadLayers = hasLayers;
      collectAll();
    }),
  );
  // Set only while a refresh is pending, so it serves both to cancel it and to tell that one is
  // due.
  let refresh: CancelTimer | undefined;

  return {
    foundation,
    renderSemanticIndex: semanticIndexSettings({
      // The machine's key is written or deleted first. If that fails, the project's own key has
      // not been touched yet.
      async storeSecret(key, value) {
        if (value === null) await hostApi.secretDelete(key, undefined, 'machine');
        else await hostApi.secretSet(key, value, undefined, 'machine');
        // The service is that of all projects. One of this project alone would still go before it.
        await hostApi.secretDelete(key, undefined, 'project');
        // The setting names the key, and stays the same when only its value is another.
        if (settings.current['ai.semanticIndex']?.secretKey === key) {
          runBackground('refresh the index', () => foundation.refreshIndex());
        }
      },
      // The index is ensured first, and the state is then read off a search whose matches are not
      // used.
      async state() {
        await foundation.ensureIndex();
        return (await engine.search('')).state;
      },
      // The primary folder is asked for at each event, so the listener follows a change of folder
      // and hears nothing of the others.
      onState: (listener) =>
        hostApi.onIdeIntelligenceState(({ root: of, state }) => {
          if (of === root()) listener(state);
        }),
    }),
    // Searches as soon as the index is ready or the wait is over, whichever comes first. If
    // indexing takes 4 s, the search goes ahead after 1.5 s while indexing continues. If indexing
    // fails within the wait, the answer is rejected as well.
    async intent(query) {
      const indexing = foundation.ensureIndex();
      await Promise.race([indexing, delay(systemClock, FIRST_INDEX_WAIT_MS, lifecycle.signal)]);
      const { state, matches, fallback } = await foundation.intent(query);
      // Only a state that carries a reason has it put into words. A score of 0.874 is explained as
      // 87 percent.
      return {
        state: 'reason' in state ? { ...state, reason: semanticIndexReason(state.reason) } : state,
        matches: matches.map(({ symbol, score }) => ({
          symbol,
          explanation: t('ai.index.match', { percent: Math.round(score * 100) }),
        })),
        fallback,
      };
    },
    // Counts followers per file: with two of them, the first to stop leaves 1 and the second
    // removes the entry. The returned function must be called once only, as each call takes one
    // off. The count is raised before `collectSoon`, which would otherwise turn the file away.
    follow(file, listener) {
      const key = comparable(file);
      followed.set(key, (followed.get(key) ?? 0) + 1);
      const stop = foundation.onFacts(file, listener);
      collectSoon(file);
      return () => {
        stop();
        const left = (followed.get(key) ?? 1) - 1;
        if (left > 0) followed.set(key, left);
        else followed.delete(key);
      };
    },
    documentChanged(tabId) {
      const file = groups.findTab(tabId)?.tab.filePath;
      if (file !== undefined) collectSoon(file);
    },
    // The text on disk is another now, so both remembered reads are dropped before collecting.
    // With the churn entry left in place, `collect` would stop before reading git again.
    documentSaved(tabId) {
      const file = groups.findTab(tabId)?.tab.filePath;
      if (file === undefined) return;
      foundation.churnReads.delete(comparable(file));
      foundation.knowledgeReads.delete(comparable(file));
      collectSoon(file);
    },
    // Later changes do not push the timer back, unlike in `collectSoon`: changes at 0, 5 and 14 s
    // lead to one refresh at 15 s. A steady stream of changes therefore cannot put it off for
    // ever.
    filesChanged() {
      if (foundation.refreshRoot === null || refresh) return;
      refresh = systemClock.after(REFRESH_DELAY_MS, () => {
        refresh = undefined;
        runBackground('refresh the index', () => foundation.refreshIndex());
      });
    },
    // Timers are cancelled first, so that no pending collection or refresh reaches a foundation
    // that is gone.
    dispose() {
      refresh?.();
      for (const cancel of waiting.values()) cancel();
      for (const stop of subscriptions) stop();
      foundation.dispose();
    },
  };
}
