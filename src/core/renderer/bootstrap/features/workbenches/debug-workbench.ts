/*
 * Holds a window's debugger together: the controller, the live profiles, the evaluation on hover,
 * and the panels and console that show them. Each change of the controller first brings views into
 * sight, then redraws the panels and tells the list of running work; console output takes a
 * separate path to the console view alone. Folders, revision, active file and settings reach the
 * controller as closures, so it reads the present state of the window at each call. The profiles
 * read the controller's state too, and are disposed before it.
 */
import { wholeText } from '#contracts/shared/channels/long-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import type { BreakpointStore } from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import type { DebugPick, LaunchEntry } from '../../../model/developer/debug/contract.ts';
import { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { createDebugConfiguration } from '../../../model/developer/debug/launch/launch-templates.ts';
import { DebugHoverEvaluateWorkflow } from '../../../model/developer/debug/stop/hover-evaluation.ts';
import { LiveProfiles } from '../../../model/developer/debug/features/live-profiles.ts';
import type { TaskPort } from '../../../model/developer/task-port.ts';
import { editBreakpoint } from '../../../ui/developer/debug/breakpoint-editor.ts';
import type { DebugPanelAdditions, DebugPanelPorts } from '../../../ui/developer/debug/contract.ts';
import { DebugConsoleView } from '../../../ui/developer/debug/debug-console.ts';
import { DebugPanelView } from '../../../ui/developer/debug/debug-panel.ts';
import { promptDialog } from '../../../ui/dialogs/prompt-dialog.ts';
import { relativeTo } from '../../../ui/palette/paths.ts';
import { showQuickPick } from '../../../ui/quick-pick/quick-pick.ts';
import type { RunningWorkRow } from '../../../ui/views/running/running-work.ts';
import type { CodeWorkbenchController } from '../../../workbench/editor/code/code-workbench.ts';
import type { Environment } from '../compose-environment.ts';
import type { WorkbenchServices } from '../contract.ts';

export interface DebugWorkbenchPorts {
  readonly hub: CodeWorkbenchController;
  readonly taskPort: TaskPort;
  readonly breakpoints: BreakpointStore;
  readonly toolchains: Pick<Environment, 'environment' | 'pickEnvironmentCandidate'>;
  readonly additions: () => DebugPanelAdditions;
  readonly showProfile: (path: string, bytes: Uint8Array, title: string) => Promise<unknown>;
}

/**
 * A project's own Python runs only once it is chosen, and any other would lack the project's packages. So the first
 * start asks. Answers false when the person chose none.
 */
async function chooseProjectPython(
  { environment, pickEnvironmentCandidate }: DebugWorkbenchPorts['toolchains'],
  { configuration, workspaceRoot }: LaunchEntry,
): Promise<boolean> {
  const { type, request, program, python, pythonPath } = configuration;
  // The program's ending decides where the type does not: `tool.pyw` counts as Python under any
  // type. A missing program becomes the text "undefined", which does not match.
  const isPython = type === 'python' || type === 'debugpy' || /\.pyw?$/i.test(String(program));
  // Attaching starts no interpreter, and a configuration that names one has already chosen; both
  // go on without a question.
  if (!isPython || request !== 'launch' || (python ?? pythonPath) !== undefined) return true;
  const isChosen = async (): Promise<boolean> => {
    const { languages } = await environment.snapshotFor(workspaceRoot);
    const found = languages.find(({ language }) => language === 'python');
    // Without a Python entry the left side is undefined, which is not null, so the answer is true
    // and `found.candidates` is never read. With an entry whose selection is null, a single
    // candidate from `project-venv` makes it false, while a list without one leaves it true.
    return found?.selectedCandidateId !== null || found.candidates.every(({ source }) => source !== 'project-venv');
  };
  if (await isChosen()) return true;
  await pickEnvironmentCandidate(workspaceRoot, 'python');
  // Reads a new snapshot instead of relying on the picker, so closing the picker without a choice
  // ends in false.
  return await isChosen();
}

/**
 * Gives the id of the chosen item, or undefined when the list is dismissed.
 */
const pick: DebugPick = async (items, placeholder) => (await showQuickPick({ items, placeholder }))?.id;

/** The debugger of a window with its views. The panels that show the views own them. */
export class DebugWorkbench {
  readonly controller: DebugController;
  readonly hover: DebugHoverEvaluateWorkflow;
  readonly profiles: LiveProfiles;
  readonly #services: WorkbenchServices;
  readonly #ports: DebugWorkbenchPorts;
  readonly #panels: DebugPanelView[] = [];
  /**
   * Undefined until `createConsole` runs; output that arrives earlier triggers no refresh.
   */
  #console: DebugConsoleView | undefined;
  /** The sessions for which the console, and the variables, were brought into sight already. */
  #shownConsole: ReadonlySet<string> = new Set();
  /**
   * Remembers one session only, the last whose stop was handled.
   */
  #shownStop: string | undefined;

  constructor(services: WorkbenchServices, ports: DebugWorkbenchPorts) {
    const { hostApi, settings, tabs, notify } = services;
    this.#services = services;
    this.#ports = ports;
    this.controller = new DebugController(
      {
        host: hostApi,
        workspaceFolders: () => tabs.workspace.folders,
        workspaceRevision: () => tabs.workspace.current.revision,
        activeFilePath: () => tabs.groups.activeTab?.filePath,
        async readFileIfExists(path) {
          const snapshot = await hostApi.readFileSnapshot(path);
          // A file without a snapshot gives undefined, so the controller can tell it from one that
          // has content.
          return snapshot ? wholeText(snapshot.content) : undefined;
        },
        notify,
        onChange: () => this.#changed(),
        onConsoleChange: () => this.#console?.refresh(),
        refreshEditors: () => ports.hub.refreshBreakpointGutters(),
        // Keys that were meant for the console or a terminal must not end up in the code.
        revealFrame: (filePath, line) =>
          this.#open(filePath, line, document.activeElement?.closest('.cm-editor') != null),
        pickConfiguration: pick,
        chooseToolchain: (entry) => chooseProjectPython(ports.toolchains, entry),
        // The dialog answers null when cancelled, and the controller's port takes undefined for
        // that.
        promptAttachPort: async (value) =>
          (await promptDialog(() => t('debug.attachPort'), { value, ok: () => t('debug.attach') })) ?? undefined,
        multiSessionEnabled: () => settings.current.debugMultiSession,
      },
      ports.breakpoints,
    );
    this.controller.configurationLifecycle.connect(ports.taskPort);
    this.profiles = new LiveProfiles({
      host: hostApi,
      // Offers a session only while the controller is active, so state left over from an ended
      // session is not profiled.
      session: () => (this.controller.isActive ? this.controller.state : undefined),
      show: ({ configurationName }, { path, bytes }) => ports.showProfile(path, bytes, configurationName),
      changed: () => this.refreshPanels(),
      failed: (error) => this.controller.reportError(error),
    });
    this.hover = new DebugHoverEvaluateWorkflow({
      clock: systemClock,
      current: () => this.controller.hoverContext(),
      evaluate: (sessionId, expression, frameId) => hostApi.debugEvaluate(sessionId, expression, frameId, 'hover'),
    });
  }

  dispose(): void {
    this.profiles.dispose();
    this.controller.dispose();
  }

  createPanel(form: 'panel' | 'compact'): DebugPanelView {
    const { docks, hostApi, runBackground, tabs } = this.#services;
    const ports: DebugPanelPorts = {
      // A click in the panel asks for the place, so the editor takes the focus; `revealFrame` does
      // so only if the focus was in an editor before.
      openFile: (path, line) => this.#open(path, line, true),
      displayPath: (path) => relativeTo(path, tabs.workspace.folders),
      editBreakpoint: (filePath, line) => runBackground('edit breakpoint', () => this.editBreakpoint(filePath, line)),
      copy: (text) => hostApi.clipboardWriteText(text),
      additions: this.#ports.additions,
      profiles: this.profiles,
    };
    const compact = {
      start: () => void this.controller.startSessionForRoot(),
      openConsole: () => docks.panels.bottom.toggle('debug-console'),
      createLaunchFile: () => runBackground('launch file', () => this.createLaunchFile()),
    };
    // The extra actions go to the compact form alone; the full panel receives undefined in their
    // place.
    const panel = new DebugPanelView(
      this.controller,
      this.#ports.breakpoints,
      ports,
      form === 'compact' ? compact : undefined,
    );
    // From here on `refreshPanels` reaches this panel too, so every panel has to be made through
    // this method to stay up to date.
    this.#panels.push(panel);
    return panel;
  }

  createConsole(): DebugConsoleView {
    return (this.#console = new DebugConsoleView(this.controller));
  }

  refreshPanels(): void {
    for (const panel of this.#panels) panel.refresh();
  }

  editBreakpoint(filePath: string, line: number): Promise<void> {
    return editBreakpoint(this.#ports.breakpoints, filePath, line, this.controller.state);
  }

  createLaunchFile(): Promise<void> {
    const { hostApi, tabs, workspaceRootForActiveFile } = this.#services;
    return createDebugConfiguration({
      // Prefers the folder of the active file, then the primary one. Without either, null is
      // turned into undefined.
      root: () => workspaceRootForActiveFile() ?? tabs.workspace.primary ?? undefined,
      generation: () => tabs.workspace.current.revision,
      host: hostApi,
      pick,
      open: (path) => tabs.editorTabs.openFilePath(path),
    });
  }

  /** Shows what a session writes. */
  reveal(sessionId: string): void {
    // The selection is not awaited, so the console comes up at once, even if the session takes a
    // while to be selected.
    void this.controller.selectSession(sessionId);
    this.#services.docks.panels.bottom.show('debug-console');
  }

  runningRows(): readonly RunningWorkRow[] {
    // The list of running work knows fewer states than the debugger: "starting" and "running" pass
    // through, and whatever else a listed session reports appears as "paused".
    return this.controller.sessions.map(({ id, configurationName, status, startedAt, canRestart }) => ({
      id,
      label: configurationName,
      kind: 'debug',
      state: status === 'starting' || status === 'running' ? status : 'paused',
      startedAt,
      urls: [],
      canRestart,
      canReveal: true,
      stop: () => this.controller.stopSession(id),
    }));
  }

  #open(path: string, line: number, focus: boolean): void {
    const { runBackground, tabs } = this.#services;
    runBackground('show frame', () => tabs.editorTabs.openFilePath(path, { line: line + 1, focus }));
  }

  #changed(): void {
    this.#bringViewsIntoSight();
    this.refreshPanels();
    this.#services.runningWork.changed();
  }

  /** Once for each session, so that what a person closes stays closed. The keyboard stays where it is. */
  #bringViewsIntoSight(): void {
    const { panels } = this.#services.docks;
    const { session, sessions, isStopped } = this.controller;
    // Whoever has the debug panel open at the bottom sees the session there already, so neither
    // the console nor the side view is opened on top.
    const hasPanel = panels.bottom.isShown && panels.bottom.activeTab === 'debug';
    // A failure gets an entry of its own next to the real sessions, so that it brings up the
    // console even when no new session is listed.
    const ids =
      session?.status === 'failed' ? ['failed', ...sessions.map(({ id }) => id)] : sessions.map(({ id }) => id);
    if (!hasPanel && ids.some((id) => !this.#shownConsole.has(id))) panels.bottom.show('debug-console');
    // Replaced, not extended, and also when nothing was shown. Session `a` opens the console once,
    // and `b` joining it opens it again. A failure then adds "failed"; when that is over the entry
    // drops out, so the next failure shows the console anew. A session first seen while the debug
    // panel was open will not open it later.
    this.#shownConsole = new Set(ids);
    // Stepping through one session stops it many times, yet only the first stop gets past this
    // line, until another session's stop takes its place.
    if (!isStopped || this.#shownStop === session?.sessionId) return;
    this.#shownStop = session?.sessionId;
    const sideView = panels.sideViewOf('run-and-debug');
    // A side view that is already visible is left alone; revealing is only for a hidden one.
    if (!hasPanel && !sideView.visible()) sideView.reveal();
  }
}
