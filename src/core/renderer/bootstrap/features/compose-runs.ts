/*
 * Joins the menu's run commands, a `TaskPort` and a file runner to one bundle of code,
 * `tasksAndRuns`, which is loaded at first need. A menu command fixes its folder and file, then
 * awaits the bundle and passes them on; `runFile` works out the folder from the path that it is
 * given. Calls that start or await something load the bundle, while stopping a task and asking for
 * its errors only look at what is already loaded.
 */
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { lazy, type Lazy } from '#core/shared/lifecycle/lazy.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import type { RunEnvironment } from '../../application/runs/run-commands.ts';
import type { AppRunWorkflow } from '../../application/runs/run-workflow.ts';
import type { TaskPort } from '../../model/developer/task-port.ts';
import type { Code } from './compose-code.ts';
import type { Environment } from './compose-environment.ts';
import type { Terminals } from './compose-terminals.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';
import type { TasksAndRuns } from './workbenches/tasks-and-runs.ts';

export interface Runs extends WindowFeature {
  /** Its `tasks` also serve assistants, with a run's output and for a command that they propose. */
  readonly tasksAndRuns: Lazy<TasksAndRuns>;
  /** For a configuration's tasks. It loads the code of tasks with the first that it runs. */
  readonly taskPort: TaskPort;
  readonly ensureRunWorkflow: () => Promise<AppRunWorkflow>;
  /** Runs a file as its language does. */
  readonly runFile: (filePath: string | undefined) => Promise<void>;
}

/** Tasks, run configurations, package scripts and the active file, each in a terminal. */
export function composeRuns(
  services: WorkbenchServices,
  { terminalTabs }: Terminals,
  { hub }: Code,
  toolchains: Environment,
): Runs {
  const { hostApi, lifecycle, tabs, runBackground, workspaceRootForActiveFile } = services;
  const environment: RunEnvironment = {
    // Reads `toolchains.environment` anew with each call, whereas `pick` is taken once, here.
    snapshotFor: (root) => toolchains.environment.snapshotFor(root),
    pick: toolchains.pickEnvironmentCandidate,
  };
  const tasksAndRuns = lazy(
    () => import('./workbenches/tasks-and-runs.ts'),
    ({ createTasksAndRuns }) => createTasksAndRuns(services, { terminalTabs, problems: hub.diagnostics, environment }),
    lifecycle.signal,
  );
  // Undefined for a tab of another kind, such as a terminal, so that commands get no file instead
  // of a wrong one.
  const activePath = (): string | undefined =>
    tabs.groups.activeTab?.kind === 'file' ? tabs.groups.activeTab.filePath : undefined;
  const hasRoot = (): boolean => tabs.workspace.primary !== null;

  /** The folder and the file are those of the moment of the command, whatever is active once its code has come. */
  const inRoot =
    (label: string, act: (loaded: TasksAndRuns, root: string, file?: string) => Promise<void>) => (): void => {
      // The active file's folder goes before the primary one, so with several folders open a
      // command runs where the person is working. With neither, the command does nothing and loads
      // nothing.
      const [root, file] = [workspaceRootForActiveFile() ?? tabs.workspace.primary, activePath()];
      if (root !== null) runBackground(label, async () => act(await tasksAndRuns.load(), root, file));
    };
  const inProject = {
    'run-task': inRoot('run task', ({ taskCommands }, root, file) => taskCommands.pickAndRun(root, file)),
    'run-build-task': inRoot('run build task', ({ taskCommands }, root, file) => taskCommands.runBuild(root, file)),
    'configure-task': inRoot('configure task', ({ taskCommands }, root) => taskCommands.configure(root)),
    'run-npm-script': inRoot('run script', ({ runCommands }, root) => runCommands.pickScript(root)),
    'run-configuration': inRoot('run configuration', ({ runCommands }, root) => runCommands.pickConfiguration(root)),
  };
  async function runFile(filePath: string | undefined): Promise<void> {
    const selection = selectRootForPath(tabs.workspace.folders, filePath, hostApi.platform);
    const root = selection.state === 'selected' ? selection.root.path : undefined;
    // `null` covers both a path in no selected folder and no path at all. `runCommands.runFile` is
    // called even then, and has to deal with a missing root or file.
    const relative = root === undefined || filePath === undefined ? null : relativeWithin(root, filePath);
    await (await tasksAndRuns.load()).runCommands.runFile(root, relative);
  }
  const port = async (): Promise<TaskPort> => (await tasksAndRuns.load()).taskCommands.port;

  // The conditions are made from the keys of `inProject`, so a route added there gets `hasRoot` by
  // itself. `run-without-debug` stands outside and has no condition, since `runFile` accepts a
  // missing path.
  return {
    tasksAndRuns,
    runFile,
    ensureRunWorkflow: async () => (await tasksAndRuns.load()).workflow,
    taskPort: {
      runTask: async (root, label, options) => (await port()).runTask(root, label, options),
      waitForReady: async (runId) => (await port()).waitForReady(runId),
      // Stopping must not load the code: while `current` is undefined no task was started through
      // it, and the promise simply resolves.
      stopTask: async (runId) => tasksAndRuns.current?.tasks.stopTask(runId),
      // The answer is synchronous, so it cannot wait for a load; before one it is `false`.
      hasErrors: (runId) => tasksAndRuns.current?.tasks.hasErrors(runId) ?? false,
      chooseAfterErrors: async (label) => (await port()).chooseAfterErrors(label),
    },
    routes: { ...inProject, 'run-without-debug': () => runBackground('run file', () => runFile(activePath())) },
    conditions: Object.fromEntries(Object.keys(inProject).map((action) => [action, hasRoot])),
  };
}
