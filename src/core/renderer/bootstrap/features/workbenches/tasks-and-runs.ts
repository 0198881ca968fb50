/*
 * Builds a window's tasks and runs around one shared set of run terminals. Both open their tabs
 * through it and register each new tab with a way to run it again. The workflow learns of tasks
 * through the port of the task commands, connected once both exist. The result is then joined to
 * the window, which gets its running work, status sections, reaction to a changed project and
 * cleanup from here.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { RunCommands, type RunEnvironment } from '../../../application/runs/run-commands.ts';
import { launchPreparedRunTerminal, RunTerminals } from '../../../application/runs/run-terminals.ts';
import { AppRunWorkflow } from '../../../application/runs/run-workflow.ts';
import { askTaskInput, TaskCommands, taskFailureMessage } from '../../../application/runs/task-commands.ts';
import type { TerminalTabs } from '../../../application/terminals/terminal-tabs.ts';
import type { TaskServicePorts } from '../../../model/developer/tasks/contract.ts';
import { TaskService } from '../../../model/developer/tasks/task-service.ts';
import { grantKeyboard } from '../../../ui/kit/keyboard.ts';
import type { WorkbenchServices } from '../contract.ts';

export interface TasksAndRuns {
  readonly tasks: TaskService;
  readonly taskCommands: TaskCommands;
  readonly workflow: AppRunWorkflow;
  readonly runCommands: RunCommands;
}

interface Collaborators {
  readonly terminalTabs: TerminalTabs;
  readonly problems: { readonly replaceSource: TaskServicePorts['publishProblems'] };
  readonly environment: RunEnvironment;
}

/** Builds the window's tasks and runs, at their first use, and joins what they show. */
export function createTasksAndRuns(services: WorkbenchServices, collaborators: Collaborators): TasksAndRuns {
  const { hostApi: host, tabs, docks, status, runningWork, notify, runBackground } = services;
  const { terminalTabs, problems, environment } = collaborators;
  const { isSame } = pathComparison(host.platform);
  // Compares by the platform's path rules and reads the folders at each call, so a removed folder
  // stops counting at once.
  const hasRoot = (root: string): boolean => tabs.workspace.folders.some((folder) => isSame(folder, root));
  const workspaceGeneration = (): number => tabs.workspace.current.revision;
  const terminals = new RunTerminals({
    terminals: terminalTabs,
    isTabOpen: (tabId) => tabs.groups.findTab(tabId) !== undefined,
    closeTab: (tabId) => tabs.closeTab(tabId),
    now: () => systemClock.now(),
    changed: () => runningWork.changed(),
  });

  const tasks = new TaskService({
    host,
    clock: systemClock,
    questions: { ask: askTaskInput, unsupported: (id) => notify(t('tasks.inputUnsupported', { id }), true) },
    launch: ({ root, label, task: { presentation }, isAsked }, runToken, rerun) => {
      if (presentation.focus) grantKeyboard();
      // Only a task that neither reveals always nor wants focus is quiet. A quiet one never counts
      // as asked for, even if the user started it. One with focus always does, and one that is
      // merely revealed does so when `isAsked` says it.
      const isQuiet = presentation.reveal !== 'always' && !presentation.focus;
      return terminals.open({
        cwd: root,
        launch: { runToken },
        title: t('tasks.terminalTitle', { label }),
        quiet: isQuiet,
        isAsked: presentation.focus || (isAsked && !isQuiet),
        // The tab's id exists only once the terminal is created, so the way to rerun the task is
        // attached from this callback.
        created: (tabId) => terminals.configure(tabId, 'task', rerun, label),
      });
    },
    publishProblems: (source, findings) => problems.replaceSource(source, findings),
    failed: ({ label, failureCode, task }) => notify(taskFailureMessage(label, failureCode, task), true),
    matcherWarning: (label, warning) => notify(t('tasks.matcherWarning', { label, warning }), true),
  });
  const taskCommands = new TaskCommands({
    host,
    service: tasks,
    openFile: (path) => tabs.editorTabs.openFilePath(path),
    showProblems: () => docks.panels.bottom.show('problems'),
    notify,
  });

  // Refers to `workflow` before its declaration, which works because the body runs only when a
  // rerun is asked for. Calling it before the constructor below has returned would throw.
  const rerun = (): Promise<unknown> => workflow.rerun();
  const workflow: AppRunWorkflow = new AppRunWorkflow({
    host,
    hasRoot,
    workspaceGeneration,
    // The path is relative to the root that is passed in, not to the primary folder. Null if the
    // active tab is not a file.
    activeFile(root) {
      const tab = tabs.groups.activeTab;
      return tab?.kind === 'file' && tab.filePath !== undefined ? relativeWithin(root, tab.filePath) : null;
    },
    launch: (prepared) =>
      launchPreparedRunTerminal(terminals, prepared, (tabId) =>
        terminals.configure(tabId, 'run', rerun, prepared.label),
      ),
    notify,
    statusChanged: () => status.update(),
    runBackground,
  });
  workflow.connectTasks(taskCommands.port);

  // The cleanup starts both disposals at once and is done when both are.
  services.join({
    runningWork: terminals,
    statusSections: () => workflow.statusSections(),
    // Tasks of removed folders are dropped first, so that the status is drawn from what is left.
    projectChanged() {
      tasks.retainRoots(hasRoot);
      status.update();
    },
    cleanups: { runWorkflow: () => Promise.all([workflow.dispose(), tasks.dispose()]) },
  });
  const runCommands = new RunCommands({ host, workflow, environment, workspaceGeneration, notify });
  return { tasks, taskCommands, workflow, runCommands };
}
