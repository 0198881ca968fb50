/*
 * Sets up a real debug controller and breakpoint store on a scripted host, so that tests can drive
 * sessions without a debug adapter. A test plays the host's part by emitting events, and shapes
 * its answers through one mutable object that the mocks read when they are called. Commands go
 * through the controller and end in mocks, whose calls can be checked. The state helpers differ in
 * timing: announcing a stop also waits for the requests that follow it, while announcing a running
 * session only emits.
 */
import { onTestFinished, vi } from 'vitest';
import type { DebugCapabilities } from '#contracts/shared/debug/features.ts';
import type {
  DebugSessionEvent,
  DebugSessionState,
  DebugStartAnswer,
  DebugVariable,
} from '#contracts/shared/debug/records.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { InstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { BreakpointStore } from './breakpoints/breakpoint-store.ts';
import type { DebugHost, DebugUiPorts } from './contract.ts';
import { DebugController } from './debug-controller.ts';

export const ROOT = '/project';
export const MAIN = '/project/main.js';

/**
 * In the Debug Adapter Protocol a reference of 0 marks a value without children; a positive one
 * can be passed to debugVariables to fetch them.
 */
export function variable(name: string, value: string, variablesReference = 0): DebugVariable {
  return { name, value, variablesReference };
}

/** Lets every answer arrive that is on its way. */
export function settled(): Promise<void> {
  // A timer fires only after the pending promise callbacks have run, including those they queue in
  // turn. With fake timers it would wait until the test advances them.
  return new Promise((resolve) => setTimeout(resolve));
}

/** A debugger on a host that a test speaks for. A session's id is its configuration's name. */
export function openTestDebugger(capabilities: DebugCapabilities = {}) {
  // Fixes the language, so that tests can compare translated texts.
  setLanguage('en');
  const listeners = new Set<(events: readonly DebugSessionEvent[]) => void>();
  const progressListeners = new Set<(progress: InstallProgress) => void>();
  // Delivers synchronously, as a batch of one event. The controller's listeners have run when this
  // returns, but the promises they started may still be open.
  const emit = (event: DebugSessionEvent): void => listeners.forEach((listener) => listener([event]));
  const stateOf = (sessionId: string, more: Partial<DebugSessionState> = {}): DebugSessionState => ({
    sessionId,
    configurationName: sessionId,
    adapterId: 'scripted',
    status: 'running',
    capabilities,
    ...more,
  });
  const world = {
    files: {} as Record<string, string>,
    folders: [ROOT],
    activeFile: MAIN as string | undefined,
    /** By reference: 1 is the local scope, 2 the outer one, 3 an expensive one. */
    variables: { 1: [variable('total', '1')] } as Record<number, DebugVariable[]>,
    line: 3,
    multiSession: false,
    notices: [] as string[],
  };
  let admissions = 0;
  // Each call makes a fresh mock, so that the calls of continue, pause and the steps are counted
  // apart.
  const done = () => vi.fn(async (..._values: unknown[]) => undefined);
  // Holds just the members listed here, hence the cast where it is handed to the controller.
  // Starting answers with a running state but emits no event, while stopping emits the end of the
  // session before its promise resolves.
  const host = {
    platform: 'linux',
    onDebugEvent(listener: (events: readonly DebugSessionEvent[]) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    debugEventsSeen: vi.fn(),
    onPackageInstallProgress(listener: (progress: InstallProgress) => void) {
      progressListeners.add(listener);
      return () => void progressListeners.delete(listener);
    },
    debugStartAdmission: vi.fn(async () => `admission-${++admissions}`),
    debugStart: vi.fn<DebugHost['debugStart']>(async ({ name }): Promise<DebugStartAnswer> => ({
      ok: true,
      state: stateOf(name),
    })),
    debugStop: vi.fn(async (sessionId: string) => emit({ kind: 'ended', sessionId })),
    debugCancelStart: done(),
    debugSetBreakpoints: vi.fn<DebugHost['debugSetBreakpoints']>(async () => undefined),
    debugContinue: done(),
    debugPause: done(),
    debugStepOver: done(),
    debugStepInto: done(),
    debugStepOut: done(),
    debugThreads: vi.fn<DebugHost['debugThreads']>(async () => [{ id: 0, name: 'main' }]),
    debugStackTrace: vi.fn<DebugHost['debugStackTrace']>(async () => [
      { id: 0, name: 'add', filePath: MAIN, line: world.line, column: 1 },
      { id: 1, name: 'load', source: '<runtime>', line: 9, column: 1, instructionPointerReference: '0x10' },
    ]),
    debugScopes: vi.fn<DebugHost['debugScopes']>(async () =>
      ['Local', 'Module', 'Global'].map((name, index) => ({
        name,
        variablesReference: index + 1,
        expensive: index === 2,
      })),
    ),
    debugVariables: vi.fn<DebugHost['debugVariables']>(async (_session, reference) => world.variables[reference] ?? []),
    debugEvaluate: vi.fn<DebugHost['debugEvaluate']>(async (_session, text) => ({
      result: `=${text}`,
      truncated: false,
    })),
    debugFeatureRequest: vi.fn<DebugHost['debugFeatureRequest']>(async () => ({})),
  };
  // Unless a test replaces the mock, the picker chooses the last configuration offered, or none
  // from an empty list.
  const ui = {
    host: host as unknown as DebugHost,
    workspaceFolders: () => world.folders,
    // The revision is the number of folders, so a test changes it by adding or removing one.
    workspaceRevision: () => world.folders.length,
    activeFilePath: () => world.activeFile,
    readFileIfExists: async (path) => world.files[path],
    // The function it returns takes the notice back by its text, so equal notices disappear
    // together.
    notify(message) {
      world.notices.push(message);
      return () => (world.notices = world.notices.filter((each) => each !== message));
    },
    onChange: vi.fn(),
    onConsoleChange: vi.fn(),
    refreshEditors: vi.fn(),
    revealFrame: vi.fn(),
    pickConfiguration: vi.fn<DebugUiPorts['pickConfiguration']>(async (items) => items.at(-1)?.id),
    multiSessionEnabled: () => world.multiSession,
  } satisfies DebugUiPorts;
  // Paths are used as they are, without any normalising.
  const store = new BreakpointStore((path) => path);
  const controller = new DebugController(ui, store);
  // Vitest accepts this hook only while a test runs, so the debugger must be opened inside a test,
  // not at the top of a module.
  onTestFinished(() => controller.dispose());
  return {
    controller,
    store,
    host,
    ui,
    world,
    emit,
    stateOf,
    progress: (progress: InstallProgress) => progressListeners.forEach((listener) => listener(progress)),
    // The extra fields come last and may override the defaults. A name among them also changes the
    // session id.
    start: (name = 'a', more = {}) =>
      controller.startSessionForRoot({ name, type: 'node', request: 'launch', ...more }),
    run: (sessionId = 'a') => emit({ kind: 'state', state: stateOf(sessionId) }),
    async stop(sessionId = 'a', stoppedReason = 'breakpoint') {
      // Thread 0 is the one that debugThreads lists. Its falsy id also checks that 0 is not
      // mistaken for a missing thread.
      emit({ kind: 'state', state: stateOf(sessionId, { status: 'stopped', stoppedReason, stoppedThreadId: 0 }) });
      await settled();
    },
    consoleText: () => controller.consoleLines.map(({ text }) => text).join(''),
  };
}
