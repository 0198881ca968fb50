/*
 * Connects the window's assistants to the workbench: it launches their tasks, asks for consent to
 * share runtime data, shows progress and passes proposed edits to review. The tasks, the
 * composition, the debugging assistants and the external routes are built in the constructor and
 * refer to each other through callbacks that look up their fields when called. Plugins arrive
 * later through `connectPlugins`, as do debugging, tests and insights through their own connect
 * methods. A launched task stays in `#running` and in the progress display until its result
 * settles.
 */
import type { EditorView } from '@codemirror/view';
import type { IdeAssistantCommand } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { IdeRuntimeKind, IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { BoundaryCompatibilityError } from '#contracts/shared/boundary/compatibility.ts';
import { createBoundaryCorrelationId, createBoundaryError } from '#contracts/shared/boundary/envelope.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { workspaceIdentifier } from '#core/shared/platform/workspace-identifier.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import {
  createIdeAssistantComposition,
  type IdeAssistantComposition,
} from '../../../application/assistants/composition.ts';
import { createIdeExternalAgentRoutes } from '../../../application/assistants/external-agents.ts';
import { connectPerformanceAssistantFoundation } from '../../../application/assistants/performance-foundation.ts';
import {
  ASSISTANT_CONTEXT_DECLINED,
  type AssistantRequest,
  type AssistantTask,
  type IdeAssistants,
} from '../../../model/assistants/contract.ts';
import { CoreIdeActionTasks } from '../../../plugin-host/agents/ide-actions/core-tasks.ts';
import { coreIdeActionContribution } from '../../../plugin-host/agents/ide-actions/subject.ts';
import type { CoreIdeTaskPorts } from '../../../plugin-host/agents/window-agents.ts';
import { AssistantProgress } from '../../../ui/assistants/assistant-progress.ts';
import { openInlineChat } from '../../../ui/assistants/inline-chat/inline-chat.ts';
import { mayShareRuntimeContext } from '../../../ui/assistants/runtime-consent.ts';
import { buildIdeTestingAssistant } from '../../../ui/assistants/test/testing-assistant.ts';
import { TestingFoundation } from '../../../ui/assistants/test/testing-foundation.ts';
import { pickDialog } from '../../../ui/dialogs/pick-dialog.ts';
import { promptDialog } from '../../../ui/dialogs/prompt-dialog.ts';
import type { CodeServices } from '../../../workbench/editor/code/code-services.ts';
import { refreshCodeActionAvailability } from '../../../workbench/editor/language-services/code-action-lightbulb.ts';
import type { ReviewOptions, ReviewOutcome } from '../../../workbench/editor/refactoring/contract.ts';
import type { AssistantNeighbours } from '../compose-assistants.ts';
import type { WorkbenchServices } from '../contract.ts';
import { DebugAssistants } from './debug-assistants.ts';
import type { DebugWorkbench } from './debug-workbench.ts';
import { inlineChatOf } from './inline-chat.ts';
import type { InsightsWorkbench } from './insights-workbench.ts';
import { planRefactoring } from './refactoring.ts';
import type { TestWorkbench } from './test-workbench.ts';

/** What a program, a run or a profile has shown: it may hold what the person wants to keep. */
const RUNTIME_KINDS: readonly IdeRuntimeKind[] = ['debug.stop', 'task.output', 'test.result', 'profile.summary'];

/** A cancellation, of which the person is not told again. */
function declined(): Error {
  // The code doubles as the message, and the category 'cancelled' marks this as a refusal by the
  // person that is not worth retrying.
  const code = ASSISTANT_CONTEXT_DECLINED;
  const correlationId = createBoundaryCorrelationId();
  const envelope = { code, category: 'cancelled', message: code, retryable: false, correlationId } as const;
  return new BoundaryCompatibilityError(createBoundaryError({ ...envelope, operationId: 'assistants.launch' }, {}));
}

/** The window's assistants, once a part of the window is there to which they add something. */
export class AssistantWorkbench implements Omit<IdeAssistants, 'onAvailabilityChanged'> {
  readonly #services: WorkbenchServices;
  readonly #neighbours: AssistantNeighbours;
  readonly #tasks: CoreIdeActionTasks;
  readonly #composition: IdeAssistantComposition;
  /**
   * Field initializers run before the constructor body, so the neighbours are unset here; the
   * arrow function looks them up when a review starts.
   */
  readonly #review = {
    review: (edit: unknown, options: ReviewOptions): Promise<ReviewOutcome> =>
      this.#neighbours.edits.reviewEdit(edit, options),
  };
  readonly #progress: AssistantProgress;
  readonly #routes: ReturnType<typeof createIdeExternalAgentRoutes>;
  /**
   * Consent is tied to the source object, not to its content: an equal source in a new object is
   * asked about again. Being weak, the set does not keep sources alive.
   */
  readonly #approved = new WeakSet<IdeRuntimeSource>();
  /**
   * Filled by `launch` and emptied when a result settles; cancelling from the progress display
   * finds its task here.
   */
  readonly #running = new Map<string, AssistantTask>();
  /** The paths of the files that were saved since the tests were last run. */
  readonly #saved = new Set<string>();
  readonly #debugging: DebugAssistants;
  /**
   * Undefined until `connectPlugins` hands over a host, and possibly again afterwards, so readers
   * have to cope with its absence.
   */
  #plugins: CoreIdeTaskPorts | undefined;
  #code: CodeServices | undefined;

  constructor(services: WorkbenchServices, neighbours: AssistantNeighbours) {
    const { hostApi, tabs, notify, runBackground } = services;
    const { platform } = hostApi;
    this.#services = services;
    this.#neighbours = neighbours;
    // Keeps the code services once they are loaded, because `#cursorSymbol` has to answer
    // synchronously and cannot wait for them.
    neighbours.code.hub.run((loaded) => {
      this.#code = loaded;
    });
    // Built before the composition, which takes the tasks as an argument. The callbacks `current`
    // and `resolvePath` reach for `#composition`, so they must not be called while this
    // constructor is still running.
    this.#tasks = new CoreIdeActionTasks({
      hosts: () => this.#plugins?.hosts() ?? null,
      workspaceId: (projectId) => workspaceIdentifier(projectId, platform),
      actions: () => this.#plugins?.actions() ?? [],
      availabilityChanged: () => this.#availabilityChanged(),
      current: (origin) => this.#composition.liveOrigin(origin),
      resolvePath: (projectId, relative) => this.#composition.resolvePath(projectId, relative),
      report: (...report) => neighbours.reported(...report),
      starts: {
        // Issuing a start requires connected plugins, whereas revoking one tolerates that they are
        // gone.
        issue: (owner) => this.#plugins!.starts.issue('builtin', owner),
        revoke: (grant) => this.#plugins?.starts.revoke(grant),
      },
    });
    this.#composition = createIdeAssistantComposition({
      platform,
      // Folders, root and revision are read at each call, so the composition follows a workspace
      // that changes after construction.
      folders: () => tabs.workspace.folders,
      root: () => tabs.workspace.primary,
      generation: () => tabs.workspace.current.revision,
      documents: () =>
        tabs.groups.allTabs().flatMap(({ tab: { id, kind, filePath, dirty } }) => {
          // Tabs of other kinds and documents without a path are left out, as they have no file to
          // report.
          if (kind !== 'file' || filePath === undefined) return [];
          return { filePath, root: this.#rootOf(filePath), revision: tabs.persistence.getRevision(id), dirty };
        }),
      // The debug, insights and run workbenches may not be built yet; their optional lookups then
      // yield undefined instead of failing.
      debug: () => neighbours.debugging.workbench.current?.controller,
      recording: () => this.#debugging.recording,
      profileOrigin: (origin) =>
        neighbours.insights.workbench.current?.profiles.assistants.currentAssistantOrigin(origin),
      outputOrigin: (origin) => neighbours.runs.tasksAndRuns.current?.tasks.currentOutputOrigin(origin),
      cursorSymbol: (filePath) => this.#cursorSymbol(filePath),
      async readSymbols(filePath) {
        // Refreshes the symbol cache from which `#cursorSymbol` later takes its snapshot. A file
        // without an open tab is passed over without waiting for the code services.
        const tab = tabs.groups.findFileTab(filePath)?.tab;
        if (tab) await (await neighbours.code.hub.services()).symbols.cache.refresh(tab.id);
      },
      review: this.#review,
      tasks: this.#tasks,
    });
    // Receives `this` while `#routes` and `#progress` are still unset, so the debugging assistants
    // may keep the reference but must not launch anything from their constructor.
    this.#debugging = new DebugAssistants({
      services,
      debugging: neighbours.debugging,
      assistants: this,
      composition: this.#composition,
      tasks: this.#tasks,
    });
    this.#routes = createIdeExternalAgentRoutes({
      route: () => this.#plugins?.routes ?? null,
      notify,
      // The progress display is created after the routes, so a change may be reported only once
      // construction is over.
      changed: () => this.#progress.refresh(),
      origin: (taskId) => this.#tasks.originOf(taskId),
      resolvePath: (...given) => this.#composition.resolvePath(...given),
      review: this.#review,
    });
    this.#progress = new AssistantProgress({
      open: (taskId) => runBackground('open a task', () => this.openTask(taskId)),
      // A task that has just ended is already out of the map, and cancelling it does nothing.
      cancel: (taskId) => runBackground('cancel a task', async () => this.#running.get(taskId)?.cancel()),
      external: {
        available: () => this.#plugins !== undefined,
        routed: (taskId) => this.#routes.routed(taskId),
        connect: (taskId) => void this.#routes.connect(taskId),
        disconnect: (taskId) => void this.#routes.disconnect(taskId),
      },
    });
    services.page.app.append(this.#progress.el);
  }

  /** The plugins of the window, or what they offer to agents, may be others. */
  connectPlugins(plugins: CoreIdeTaskPorts | undefined): void {
    // Compared before the field is overwritten. Another host object invalidates availability,
    // while the same object, whose actions may have changed, asks for a refresh. The field is set
    // before either call because the tasks' callbacks read it.
    const isOther = plugins !== this.#plugins;
    this.#plugins = plugins;
    if (isOther) this.#tasks.invalidateAvailability();
    else this.#tasks.refreshAvailability();
    this.#debugging.bindKnowledge();
    this.#neighbours.changed();
  }

  supported(command: IdeAssistantCommand): boolean {
    return this.#tasks.supported(command);
  }

  async approve(source: IdeRuntimeSource): Promise<boolean> {
    // Sources of kinds outside `RUNTIME_KINDS` pass without a question, and so does a source
    // object that was approved before.
    if (!RUNTIME_KINDS.includes(source.kind) || this.#approved.has(source)) return true;
    const { hostApi, notify } = this.#services;
    const isApproved = await mayShareRuntimeContext(hostApi, source.origin.projectId, source.data, notify);
    // A refusal is not remembered, so the next launch with the same source asks again.
    if (isApproved) this.#approved.add(source);
    return isApproved;
  }

  async launch(command: IdeAssistantCommand, request: AssistantRequest): Promise<AssistantTask> {
    // Consent is asked for one source at a time and before anything is launched. The first refusal
    // ends the launch, while approvals already given in this loop stay remembered.
    for (const source of request.sources) {
      if (await this.approve(source)) continue;
      throw declined();
    }
    const task = await this.#tasks.launch(command, request);
    const { taskId } = task;
    this.#running.set(taskId, task);
    // A command without a contributed title is shown under its own identifier.
    const title = coreIdeActionContribution(command, this.#plugins?.actions() ?? [])?.title;
    this.#progress.add(taskId, title === undefined ? command : resolveLocalizedText(title));
    const ended = (): void => {
      this.#running.delete(taskId);
      this.#progress.remove(taskId);
    };
    // The same handler serves success and failure, so the entry disappears either way and this
    // chain leaves no unhandled rejection. The caller still sees the failure through
    // `task.result`.
    task.result.then(ended, ended);
    return task;
  }

  /**
   * An arrow function in a field keeps `this` when the method is passed around detached.
   */
  reviewAssistantEdit: IdeAssistants['reviewAssistantEdit'] = (...given) =>
    this.#composition.reviewAssistantEdit(...given);

  openTask(taskId: string): Promise<void> {
    return this.#tasks.open(taskId);
  }

  /** Of one file's editor. */
  inlineChat(tabId: string, filePath: string) {
    return inlineChatOf(tabId, filePath, {
      services: this.#services,
      assistants: this,
      composition: this.#composition,
      tasks: this.#tasks,
    });
  }

  openInlineChat(view: EditorView): void {
    openInlineChat(view);
  }

  /** Has an agent plan a refactoring of the symbol under the cursor, and shows the plan. */
  async refactor(filePath: string): Promise<void> {
    // Makes sure the code services are there before the capture, since `#cursorSymbol` answers
    // undefined without them.
    this.#code ??= await this.#neighbours.code.hub.services();
    // Started before the dialog and awaited after it, so reading goes on while the person types.
    // Without a capture no dialog opens and the notice at the end is shown.
    const capturing = this.#composition.captureWhenRead(filePath);
    const ok = (): string => t('ai.refactoring.title');
    // A server that has just started takes its time: the person says meanwhile what they want.
    const goal = capturing && (await promptDialog(() => t('ai.refactoring.goal'), { ok, multiline: true }));
    // The person closed the dialog, so the command ends without the notice that refactoring is
    // unavailable.
    if (capturing && goal === null) return;
    const captured = await capturing;
    if (captured && goal !== null) {
      await planRefactoring(filePath, goal, captured, {
        assistants: this,
        composition: this.#composition,
        tasks: this.#tasks,
        review: this.#review,
      });
    } else this.#services.notify(t('ai.refactoring.unavailable'), true);
  }

  connectDebugging(workbench: DebugWorkbench): void {
    this.#debugging.connect(workbench);
  }

  connectTests(tests: TestWorkbench): void {
    const { hostApi, tabs, lifecycle } = this.#services;
    const { insights } = this.#neighbours;
    const { workflow } = tests;
    const composition = this.#composition;
    const foundation = new TestingFoundation({
      origin: () => composition.testingOrigin(),
      // Compares the content, because the live origin need not be the same object. A missing one
      // does not match either: undefined serializes to undefined, not to a string. Equal origins
      // must list their keys in the same order.
      isLive: (origin) => JSON.stringify(composition.liveOrigin(origin)) === JSON.stringify(origin),
      tasks: this,
      preparedEdit: (taskId) => this.#tasks.preparedEdit(taskId),
      verification: (taskId) => this.#tasks.verification(taskId),
      review: (prepared, verification) => this.#composition.reviewPrepared(prepared, verification, 'refactor'),
      workflow,
      coverageForDocument: (path) => insights.workbench.current?.ui.coverageForDocument(path) ?? null,
      choose: pickDialog,
      signal: lifecycle.signal,
      platform: hostApi.platform,
    });
    const { assistant } = buildIdeTestingAssistant(
      {
        foundation,
        changedFiles: () => {
          const root = tabs.workspace.primary;
          // Saved files for which no path relative to the primary root is found become empty
          // lists, which `flatMap` drops.
          const saved = [...this.#saved].flatMap(
            (file) => (root && workspaceRelativeDocumentPath(root, file, hostApi.platform)) ?? [],
          );
          // A file that is both reported by the composition and saved, such as 'src/a.ts', appears
          // once.
          return [...new Set([...composition.changedFiles(), ...saved])];
        },
        history: () => workflow.history(),
        testFiles: () => workflow.model.paths(),
      },
      tests.surfaces,
      lifecycle.signal,
    );
    // The insights may be built later than the tests, so the assistant is handed over when they
    // are ready.
    void insights.workbench.built.then(({ ui }) => ui.connectTestingAssistant(assistant));
  }

  connectInsights({ profiles }: InsightsWorkbench): void {
    const { hostApi, lifecycle, notify } = this.#services;
    connectPerformanceAssistantFoundation({
      profiles: profiles.assistants,
      host: hostApi,
      tasks: this,
      benchmark: (taskId) => this.#tasks.benchmarkVerification(taskId),
      review: (taskId) => this.reviewAssistantEdit(taskId),
      // Ties the assistant's disposal to the lifecycle of the window; `dispose` below does not
      // handle it.
      own: (assistant) => lifecycle.own(() => assistant.dispose()),
      notify,
    });
  }

  documentSaved(filePath: string): void {
    // Repeated saves of a file count once, and the paths stay until `projectChanged` clears them.
    this.#saved.add(filePath);
  }

  projectChanged(): void {
    // Saved paths belong to the project that was open and would otherwise count as changed files
    // of the next one.
    this.#saved.clear();
    this.#debugging.projectChanged();
  }

  dispose(): void {
    this.#routes.dispose();
    this.#tasks.dispose();
    this.#progress.el.remove();
  }

  #availabilityChanged(): void {
    const { tabs, refreshEditorExtensions } = this.#services;
    // Editors, panels and labels offer assistant commands according to availability, so they are
    // all told to look again.
    refreshEditorExtensions();
    for (const { tabManager } of tabs.groups.groups) {
      // Just the active tab of a group is told; a group without one, or a tab without an editor,
      // is skipped.
      const editor = tabManager.active && tabs.sessions.getEditor(tabManager.active.id);
      editor?.view.dispatch({ effects: refreshCodeActionAvailability.of(null) });
    }
    const { debugging, insights, changed } = this.#neighbours;
    debugging.workbench.current?.refreshPanels();
    insights.workbench.current?.profiles.refreshLabels();
    insights.workbench.current?.ui.refreshCoverageOffers();
    changed();
  }

  #rootOf(filePath: string): string | null {
    const { hostApi, tabs } = this.#services;
    const selection = selectRootForPath(tabs.workspace.folders, filePath, hostApi.platform);
    // A file for which no single folder is selected has no root, and callers get null.
    return selection.state === 'selected' ? selection.root.path : null;
  }

  #cursorSymbol(filePath: string) {
    const { tabs } = this.#services;
    const tab = tabs.groups.findFileTab(filePath)?.tab;
    const view = tab && tabs.sessions.getEditor(tab.id)?.view;
    const snapshot = tab && this.#code?.symbols.cache.snapshot(tab.id);
    // Without an open tab, an editor or a cached snapshot there is no symbol to name.
    if (!view || !snapshot) return undefined;
    const { head } = view.state.selection.main;
    const line = view.state.doc.lineAt(head);
    return { snapshot, position: { line: line.number - 1, character: head - line.from } };
  }
}
