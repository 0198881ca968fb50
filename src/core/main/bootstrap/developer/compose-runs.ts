/*
 * Prepares runs and tasks for each window and hands them over when a terminal redeems a token.
 * `servicesFor` makes a window's two services on first use and forgets them when the page's
 * resources end. The channels, the host's own tools and the launch store all work with that same
 * pair, so a token prepared through one can be redeemed through another. Shell grants are kept in
 * one store for all windows, and the task service can ask the person through a message box of the
 * host.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { LaunchEnvironment } from '../../developer/run/contract.ts';
import { RunPrepareService } from '../../developer/run/run-prepare-service.ts';
import type { ProjectShell, ShellPreview } from '../../developer/run/tasks/contract.ts';
import { TaskShellGrants } from '../../developer/run/tasks/shell-grants.ts';
import { TaskPrepareService } from '../../developer/run/tasks/task-prepare-service.ts';
import { registerDeveloperRunIpc, registerDeveloperTasksIpc } from '../../ipc/developer/register-run-ipc.ts';
import { findExecutableSync } from '../../platform/process/tools/executable.ts';
import { defaultShellCandidates } from '../../terminal/pty/default-shells.ts';
import type { DeveloperWorkflowFeature } from './compose-developer-workflow.ts';
import type { HostFeature, HostServices } from '../feature.ts';

/**
 * Both are made together and forgotten together, and the tasks ask the runs for their base
 * environment.
 */
interface WindowRuns {
  readonly runs: RunPrepareService;
  readonly tasks: TaskPrepareService;
}

export interface RunsFeature extends HostFeature {
  /** Don't keep them: they end with that life of the page. */
  readonly servicesFor: (page: Page) => WindowRuns;
  /** Asks the person in that window. */
  readonly confirmShell: (page: Page, preview: ShellPreview) => Promise<boolean>;
}

/**
 * Searches with the folder and environment of the launch, not those of the host process, so the
 * command found is the one that the launch would see. Null means that none was found.
 */
const resolveCommand = (command: string, cwd: string, env: LaunchEnvironment): string | null =>
  findExecutableSync(command, { cwd, env });

/** Prepares the tasks and runs of each window, for that window's terminals. */
export function composeRuns(host: HostServices, { workflowFor }: DeveloperWorkflowFeature): RunsFeature {
  const grants = new TaskShellGrants(host.userDataDirectory);
  const windows = new Map<Page, WindowRuns>();

  // Runs without an `await` from lookup to `set`, so a page cannot get two pairs at once. A second
  // pair would not know the tokens of the first.
  function servicesFor(page: Page): WindowRuns {
    const known = windows.get(page);
    if (known) return known;
    const { workspaceRoot, workspaceAttachment, authorizeWithin, composeEnvironment, environment } = workflowFor(page);
    const runs = new RunPrepareService(page, {
      workspaceRoot,
      workspaceAttachment,
      authorizeWithin,
      composeEnvironment,
      resolveBinding: (bindingRef) => environment.resolveForStart(bindingRef),
      resolveCommand: ({ command, cwd, env }) => resolveCommand(command, cwd, env),
    });
    const tasks = new TaskPrepareService(page, {
      workspaceRoot,
      workspaceAttachment,
      authorizeRead: authorizeWithin,
      // Needs a check of its own, as `authorizeWithin` serves the reads here. It answers the
      // canonical path, so links are already resolved in what the task service gets.
      authorizeWrite: (target, root) => host.access.resolveWithin(target, root, 'write').canonicalPath,
      // Takes the base from this window's run service, so tasks and runs start from the same
      // environment.
      environment: (root) => runs.baseEnvironment(root),
      resolveCommand,
      shell: (root) => projectShell(host, root),
      hasGrant: (semantics) => grants.has(semantics),
      rememberGrant: (semantics) => grants.remember(semantics),
      confirmShell: (preview) => confirmShell(host, page, preview),
      platform: process.platform,
    });
    const services = { runs, tasks };
    windows.set(page, services);
    // The entry goes first, so a later call makes a new pair and cannot get task services that are
    // already disposed.
    const release = (): void => {
      windows.delete(page);
      tasks.dispose();
    };
    // The signal belongs to the page's present resources, so the pair ends with them even if the
    // page itself lives on, as after a reload.
    host.rooms.resourcesFor(page).signal.addEventListener('abort', release, { once: true });
    return services;
  }

  registerDeveloperRunIpc(host.channels, (page) => servicesFor(page).runs);
  registerDeveloperTasksIpc(host.channels, (page) => servicesFor(page).tasks);
  // Tokens that come with a plugin id are not redeemed here and answer null. The lookup uses
  // `windows` and not `servicesFor`, since a window without services has prepared nothing, and
  // redeeming should not create any.
  host.terminalLaunches.register(async ({ page, runToken, pluginId }) => {
    const services = pluginId === undefined ? windows.get(page) : undefined;
    // Runs are asked first, and tasks only if the runs do not know the token.
    return services ? ((await services.runs.consume(runToken)) ?? (await services.tasks.consume(runToken))) : null;
  });
  return { servicesFor, confirmShell: (page, preview) => confirmShell(host, page, preview) };
}

/**
 * Chooses the default profile's shell, or the first default candidate that can be found. The
 * profile's arguments and environment are kept in both cases.
 */
function projectShell({ settings, person }: HostServices, root: string): ProjectShell {
  const { terminalProfiles, defaultTerminalProfile } = settings.getFor(root);
  const profile = terminalProfiles.find(({ id }) => id === defaultTerminalProfile);
  const find = (command: string): string | null => findExecutableSync(command, { cwd: root, env: person.variables });
  // `||` also passes over an empty command, which `??` would keep. The last `find` answers the
  // candidate, not the path it resolves to: of `zsh` and `bash`, with only `bash` installed, it
  // answers `bash`.
  const command = profile?.command || defaultShellCandidates(process.platform, find, person.variables).find(find);
  return { command: command ?? '', args: profile?.args ?? [], env: profile?.env ?? {} };
}

/** The host asks, in a box that no page can draw or answer. */
async function confirmShell({ shell, registry }: HostServices, page: Page, preview: ShellPreview): Promise<boolean> {
  // A page that is gone or has no window cannot be asked, and that counts as a no.
  const window = page.destroyed ? null : registry.windowFor(page);
  if (!window) return false;
  // Arguments are shown as JSON so that their borders stay visible: `["a b"]` and `["a","b"]`
  // would look alike if joined by spaces.
  const detail = [
    t('tasks.shell.command', { command: preview.command }),
    t('tasks.shell.shell', { shell: preview.shell }),
    t('tasks.shell.arguments', { arguments: JSON.stringify(preview.args) }),
    t('tasks.shell.cwd', { cwd: preview.cwd }),
    '',
    t('tasks.shell.question'),
  ];
  // Buttons are numbered by their place: 0 runs and 1 cancels. Both `defaultId` and `cancelId` are
  // 1, so Enter or closing the box does not start anything. Changing the order of the buttons
  // means changing these numbers and the comparison below.
  const pressed = await shell.messageBox(
    {
      type: 'question',
      title: t('tasks.shell.title'),
      message: preview.label,
      detail: detail.join('\n'),
      buttons: [t('tasks.shell.run'), t('dialogs.cancel')],
      defaultId: 1,
      cancelId: 1,
      typedFor: window,
    },
    window,
  );
  return pressed === 0;
}
