/*
 * Keeps the window's breakpoints from the start and loads the rest of the debugger on first use.
 * Commands and panels go through `loaded` or `workbench.load`, which bring the code in, while
 * conditions and editor callbacks use `present` and take a missing controller as "not debugging".
 * The `breakpoints` store is shared by the gutters, the debugger, the saved session and
 * `closedFiles`, which follows files that no editor shows. A change in the store therefore reaches
 * the closed files, the session and the panels through one subscription.
 */
import { retargetPath } from '#core/shared/files/moved-path.ts';
import { lazy, type Lazy } from '#core/shared/lifecycle/lazy.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { createTestDebugLaunch } from '../../application/developer/test-debug-launch.ts';
import { BreakpointStore } from '../../model/developer/debug/breakpoints/breakpoint-store.ts';
import type { DebugController } from '../../model/developer/debug/debug-controller.ts';
import type { DebugPanelAdditions } from '../../ui/developer/debug/contract.ts';
import { showContextMenu } from '../../ui/menus/context-menu.ts';
import { LazyView } from '../../ui/panels/lazy-view.ts';
import { breakpointGutterFor, pushBreakpoints } from '../../workbench/editor/debugging/breakpoint-gutter.ts';
import { ClosedFileBreakpoints } from '../../workbench/editor/debugging/closed-file-breakpoints.ts';
import { debugHoverExtension } from '../../workbench/editor/debugging/debug-hover.ts';
import {
  debugPresentationExtension,
  pushDebugPresentation,
} from '../../workbench/editor/debugging/debug-presentation.ts';
import type { TerminalLaunchHandle } from '../../workbench/terminal/contract.ts';
import type { Code } from './compose-code.ts';
import type { Runs } from './compose-runs.ts';
import type { Environment } from './compose-environment.ts';
import type { Insights } from './compose-insights.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';
import type { DebugWorkbench } from './workbenches/debug-workbench.ts';

export interface Debugging extends WindowFeature {
  /**
   * One store for the whole window. It exists before the debugger's code is loaded, so breakpoints
   * can be set and restored without it.
   */
  readonly breakpoints: BreakpointStore;
  /** Has the `controller`. It is loaded with the first start, or the first look at a view. */
  readonly workbench: Lazy<DebugWorkbench>;
  /** Debugs a prepared test. */
  launchTest(token: string, label: string, root: string): TerminalLaunchHandle;
  /** Gives the panels an assistant, a recorder or notes on values. Call it again whenever they have more to draw. */
  connectAssistant(additions: DebugPanelAdditions): void;
}

/** Breakpoints in a longer file keep their lines while no editor shows it. */
const MAX_FOLLOWED_FILE_BYTES = 5_000_000;

/** Breakpoints are there from the start. All else of the debugger comes with its first use. */
export function composeDebug(
  services: WorkbenchServices,
  { hub }: Code,
  { taskPort, runFile }: Runs,
  toolchains: Environment,
  insights: Pick<Insights, 'workbench'>,
): Debugging {
  const { hostApi, docks, settings, tabs, runBackground } = services;
  const paths = pathComparison(hostApi.platform);
  // The store compares paths by the platform's rules, the same ones that `closedFiles` is given.
  // Different rules would make one file look like two.
  const breakpoints = new BreakpointStore(paths.comparable);
  // Aborted in `dispose`; its signal goes to the lazy debugger below.
  const ended = new AbortController();
  let additions: DebugPanelAdditions = {};
  const workbench = lazy(
    () => import('./workbenches/debug-workbench.ts'),
    (code) =>
      new code.DebugWorkbench(services, {
        hub,
        taskPort,
        toolchains,
        breakpoints,
        // A function, because `connectAssistant` replaces the object. A panel that held the object
        // itself would miss whatever is added later.
        additions: () => additions,
        // Profiles are shown by the insights' workbench, which is loaded when the first one is to
        // be opened.
        showProfile: async (...profile) => (await insights.workbench.load()).profiles.openBytes(...profile),
      }),
    ended.signal,
  );
  // The controller if it is there, without loading it. For conditions, drawing and events; a
  // command that must have its effect takes `loaded` instead.
  const present = (): DebugController | undefined => workbench.current?.controller;
  const loaded = async (): Promise<DebugController> => (await workbench.load()).controller;
  // Wraps a controller action as a command that loads the debugger first. Thus `debug-start` works
  // as the very first use, whereas the conditions for stepping stay false until a controller
  // reports a stop.
  const route = (act: (controller: DebugController) => Promise<unknown>) => (): void =>
    runBackground('debug', async () => act(await loaded()));
  // The same for profiles, which belong to the workbench and not to the controller.
  const profiling = (act: (profiles: DebugWorkbench['profiles']) => Promise<unknown>) => (): void =>
    runBackground('live profile', async () => act((await workbench.load()).profiles));
  const canProfile = (): boolean => workbench.current?.profiles.canStart === true;
  const isStopped = (): boolean => present()?.isStopped === true;
  const editBreakpoint = (filePath: string, line: number): void =>
    runBackground('edit breakpoint', async () => (await workbench.load()).editBreakpoint(filePath, line));

  // Created once and shared by all editors. Both functions are asked at the time of use, so the
  // hover finds a debugger that was loaded later and follows a changed delay.
  const hover = debugHoverExtension(
    () => workbench.current?.hover,
    () => settings.current.hoverDelay,
  );
  // Gives the code hub its side of debugging. Most of these callbacks run while editors draw, so
  // they make do with what is loaded.
  hub.connect({
    runActiveFile: async (debug) =>
      debug ? (await loaded()).startSessionForRoot() : runFile(hub.context.activeTab()?.filePath),
    debugging: {
      toggleBreakpoint: (filePath, line) => void breakpoints.toggle(filePath, line),
      onBreakpointsChanged: (listener) => breakpoints.onChange(listener),
      // The call inside means the imported function and not this property, as an object's key is
      // no name in scope.
      breakpointGutterFor: (filePath) =>
        breakpointGutterFor({ store: breakpoints, filePath, showContextMenu, editBreakpoint }),
      debugPresentationExtension: () => [debugPresentationExtension(), hover],
      pushBreakpoints: (view, filePath, activeLine) => pushBreakpoints(view, breakpoints.for(filePath), activeLine),
      // Passes undefined while there is no controller, so the editor is still told that there is
      // nothing to present.
      pushDebugPresentation: (view, filePath) => pushDebugPresentation(view, present()?.debugPresentation(filePath)),
      // Without a controller the answer is 0, which matches no line, because the editor's lines
      // count from one.
      activeDebugLine: (filePath) => present()?.activeLineIn(filePath) ?? 0,
      // Does nothing without a controller: a debugger that has never been loaded has no session
      // that could run on.
      runToCursor: async (filePath, line) => present()?.features.runToCursor(filePath, line),
      canJumpToCursor: () => present()?.features.supports('goto') === true,
      jumpToCursor: async (filePath, line) => present()?.features.jumpTo(filePath, line),
      invalidateHover: () => workbench.current?.hover.invalidate(),
    },
  });
  // Follows the lines of breakpoints in files without an editor. The file's text is read up to the
  // limit above, and null stands for a file that cannot or must not be read.
  const closedFiles = new ClosedFileBreakpoints({
    store: breakpoints,
    comparablePath: paths.comparable,
    isOpen: (filePath) => hub.context.editorsForFile(filePath).length > 0,
    // The host would ask about each file of a project that the window leaves or has left.
    readText: async (filePath) =>
      !tabs.session.isLeaving && tabs.workspace.folders.some((folder) => paths.isInside(filePath, folder))
        ? await hub.context.readText(filePath, MAX_FOLLOWED_FILE_BYTES)
        : null,
    // Waits until the window is idle, but asks for its turn after a second at the latest, so a
    // busy window does not put the work off without end.
    rest: () => new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1_000 })),
  });
  // Runs for every change in the store. An edit comes from an open document, so the closed files
  // need no look; the session is still scheduled and loaded panels are redrawn, since lines may
  // have moved.
  const unsubscribe = breakpoints.onChange((filePath, isEdit) => {
    if (!isEdit) closedFiles.look(filePath);
    tabs.session.schedule();
    workbench.current?.refreshPanels();
  });

  return {
    breakpoints,
    workbench,
    // Lets a test run like a terminal launch while the debugger does the work. The functions below
    // are all that the launch knows of the debugger.
    launchTest: (token, label, root) =>
      createTestDebugLaunch(token, label, root, {
        async start(configuration) {
          const controller = await loaded();
          // Undefined means that no session was started, as another start is still under way. The
          // check comes after the load, so it sees the state of that moment.
          return controller.isStarting ? undefined : controller.startSessionForRoot(configuration, root);
        },
        // Before a session has an id there is nothing to stop, so the start itself is cancelled.
        stop: async (sessionId) =>
          sessionId === undefined ? present()?.cancelStart() : present()?.stopSession(sessionId),
        reveal: (sessionId) => workbench.current?.reveal(sessionId),
        // Events arrive from the host in batches. The listener gets them singly and in their
        // order.
        subscribe: (listener) => hostApi.onDebugEvent((events) => events.forEach(listener)),
      }),
    connectAssistant(more) {
      // Later additions join earlier ones: an `assistant` followed by a `recording` leaves both,
      // and a second `assistant` takes the place of the first.
      additions = { ...additions, ...more };
      workbench.current?.refreshPanels();
    },
    routes: {
      'debug-start': route((controller) => controller.startOrContinue()),
      'debug-stop': route((controller) => controller.stopSession()),
      'debug-restart': route((controller) => controller.restartSession()),
      'debug-pause': route((controller) => controller.pause()),
      'debug-step-over': route((controller) => controller.stepOver()),
      'debug-step-into': route((controller) => controller.stepInto()),
      'debug-step-out': route((controller) => controller.stepOut()),
      'debug-profile-cpu': profiling((profiles) => profiles.start('cpu')),
      'debug-profile-heap': profiling((profiles) => profiles.start('heap')),
      'debug-profile-finish': profiling((profiles) => profiles.finish()),
      'debug-record-statements': () => runBackground('record', async () => additions.recording?.recordStatements?.()),
      'debug-investigate-here': () =>
        hub.withActiveCodeTab((tabId, offset) => {
          const target = hub.context.resolve(tabId);
          // Counts from one, unlike the lines in the assistants' menu. Undefined when the tab does
          // not resolve to code, and then nothing is started.
          const line = target?.handle.view.state.doc.lineAt(offset).number;
          if (target && line)
            runBackground('debug', async () => additions.assistant?.investigateAt?.(target.filePath, line));
        }),
      'debug-toggle-breakpoint': () => hub.toggleBreakpointAtCursor(),
      'create-launch-file': () => runBackground('launch file', async () => (await workbench.load()).createLaunchFile()),
      'toggle-debug-panel': () => docks.panels.sideViewOf('run-and-debug').toggle(),
    },
    conditions: {
      'debug-stop': () => present()?.isActive === true || present()?.isStarting === true,
      'debug-restart': () => present()?.canRestart === true,
      'debug-pause': () => present()?.isActive === true && !isStopped(),
      'debug-step-over': isStopped,
      'debug-step-into': isStopped,
      'debug-step-out': isStopped,
      'debug-profile-cpu': canProfile,
      'debug-profile-heap': canProfile,
      'debug-profile-finish': () => workbench.current?.profiles.canFinish === true,
      'debug-record-statements': () => additions.recording?.recordStatements !== undefined,
      'debug-investigate-here': () => additions.assistant?.investigateAt !== undefined,
      'create-launch-file': () => tabs.workspace.primary !== null,
    },
    sideViews: [
      {
        id: 'run-and-debug',
        titleKey: 'debug.runAndDebug',
        icon: 'bug-play',
        view: new LazyView(async () => (await workbench.load()).createPanel('compact')),
      },
    ],
    bottomViews: [
      {
        id: 'debug',
        titleKey: 'debug.title',
        view: new LazyView(async () => (await workbench.load()).createPanel('panel')),
      },
      {
        id: 'debug-console',
        titleKey: 'debug.console',
        view: new LazyView(async () => (await workbench.load()).createConsole()),
      },
    ],
    code: {
      // A document with unsaved changes is passed as null, because its text is not that of the
      // file for which the breakpoints' lines were kept.
      documentOpened(tabId) {
        const target = hub.context.resolve(tabId);
        const isDirty = hub.context.findTab(tabId)?.dirty === true;
        if (target) closedFiles.opened(target.filePath, isDirty ? null : target.handle.view.state.doc);
      },
      documentSaved(tabId) {
        const filePath = hub.context.resolve(tabId)?.filePath;
        if (filePath !== undefined) breakpoints.saved(filePath);
      },
      // With two editors on a file the count is 2 while one closes, and nothing happens. With the
      // last one it is 1: what the breakpoints took from unsaved text is discarded first, then
      // `closedFiles` takes over the file.
      documentClosed(_tabId, filePath) {
        // The editor that closes is still among them.
        if (filePath === undefined || hub.context.editorsForFile(filePath).length > 1) return;
        breakpoints.discarded(filePath);
        closedFiles.look(filePath);
      },
    },
    ports: {
      breakpoints: {
        breakpoints: () => breakpoints.persist(),
        restoreBreakpoints: (document) => void breakpoints.restore(document),
      },
    },
    runningWork: {
      // Empty until the debugger is loaded, since no session can be running before.
      rows: () => workbench.current?.runningRows() ?? [],
      restart: (sessionId) => present()?.restartSessionById(sessionId),
      reveal: (sessionId) => workbench.current?.reveal(sessionId),
    },
    projectChanged: () => void present()?.workspaceChanged(),
    // Looks again at files with breakpoints that the change touches, or at all of them when `bulk`
    // is set and the paths alone do not tell.
    folderChanged({ paths: changed, bulk }) {
      for (const file of breakpoints.files())
        if (bulk || changed.some((path) => paths.isInside(file, path))) closedFiles.look(file);
    },
    // Moves breakpoints along with their file or folder. If `/p/src` becomes `/p/lib`, those of
    // `/p/src/a.ts` go to `/p/lib/a.ts`, and files outside the moved path keep theirs.
    pathMoved(oldPath, newPath) {
      for (const file of breakpoints.files())
        if (paths.isInside(file, oldPath)) breakpoints.retarget(file, retargetPath(file, oldPath, newPath));
    },
    // Aborts first, so that a load still on its way learns of the end too. A debugger that was
    // never loaded has nothing more to dispose of.
    dispose() {
      ended.abort();
      unsubscribe();
      workbench.current?.dispose();
    },
  };
}
