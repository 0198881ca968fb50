/** What the agents' plugin gets around its sessions: the library of old ones, and automations that start new ones. */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import {
  createSessionProductivityComposition,
  type SessionProductivityPorts,
} from '../../agents/productivity/session-library.ts';
import type { AgentSessionComposition } from '../../agents/sessions/service/composition.ts';
import type { WindowWorkspaceContexts } from '../../workspace/contexts.ts';
import { AutomationFolders } from './automation-folders.ts';
import { createAgentAutomationsIpcComposition, type AgentAutomationsPorts } from './automations-composition.ts';
import { registerAgentAutomationsIpc } from './register-agent-automations-ipc.ts';

/**
 * The two settings are asked for separately, so the library can be on while automations are off.
 */
type ProductivitySwitch = 'ai.sessionLibrary' | 'ai.automations';

export interface AgentProductivityRootPorts {
  readonly sessions: Pick<
    AgentSessionComposition,
    'ledger' | 'setProductivity' | 'setLaunchGuard' | 'setPermissionPolicy'
  >;
  readonly search: SessionProductivityPorts['search'];
  readonly contexts: WindowWorkspaceContexts;
  readonly enabled: (page: Page, ownerId: string, key: ProductivitySwitch) => boolean;
  /** The plugins that have ledgers of agents' tasks. */
  readonly taskOwners: () => readonly string[];
  readonly windows: () => readonly Page[];
  /**
   * The omitted ports are supplied by the composition below, so a caller cannot pass its own.
   */
  readonly automation: Omit<AgentAutomationsPorts, 'contexts' | 'windows' | 'enabled' | 'log' | 'ledger'>;
  readonly reportFailure: (failure: FailureInput) => void;
  readonly ipc: ChannelRegistrar;
}

export function createAgentProductivityRootComposition(ports: AgentProductivityRootPorts) {
  const { sessions, contexts, enabled, taskOwners, reportFailure } = ports;
  const { ledger } = sessions;
  // Read anew on each use, because windows open and close during the life of the composition.
  const windows = (): readonly Page[] => ports.windows().filter((page) => !page.destroyed);
  const report = (operationId: string, code: string, message: string, error: unknown): void =>
    reportFailure({ ownerId: 'main:agents:automations', operationId, code, message, error });

  const library = createSessionProductivityComposition({
    search: ports.search,
    ledger,
    contexts,
    // The switch belongs to a page, but the library knows only ids. The page is taken from the
    // current sender and must be the window that is asked about.
    enabled({ windowId, ownerId }) {
      const page = contexts.sender();
      return page?.id === windowId && enabled(page, ownerId, 'ai.sessionLibrary');
    },
  });
  sessions.setProductivity(library.call, library.resumeGuard);

  /** Nobody can tell before the plugins are known, and while no window shows the project. */
  function projectEnabled(projectKey: string): boolean | undefined {
    // No owner leaves the answer open, one is asked for its setting, and two or more give false,
    // since no single plugin's setting could decide.
    const [owner, ...others] = taskOwners();
    if (owner === undefined) return undefined;
    if (others.length > 0) return false;
    // The first window that shows the project decides. Reading a closing window's key may throw,
    // and the catch lets the search go on with the next one.
    for (const page of windows()) {
      try {
        if (contexts.projectKey(page) === projectKey) return enabled(page, owner, 'ai.automations');
      } catch {
        // The window is closing.
      }
    }
    return undefined;
  }

  const automations = createAgentAutomationsIpcComposition({
    ...ports.automation,
    contexts,
    ledger,
    windows,
    enabled: projectEnabled,
    // Some callers give only a code, so an error is made from it and the report has one either
    // way.
    log: (code, error = new Error(code)) =>
      report('automation.dispatch', code, 'Agent automation operation failed', error),
  });
  // Both hooks come from the automations, so they can be set only once these exist.
  sessions.setLaunchGuard(automations.authorizeLaunch);
  sessions.setPermissionPolicy(automations.permissionPolicy);
  registerAgentAutomationsIpc(ports.ipc, automations.ipc);

  const folderOf = (page: Page): string | null => contexts.capture(page).folder;
  // The watcher calls back with a project folder or with null. Null refreshes every open window, a
  // folder only those that show it: with windows on /a, /b and /a, the folder /a refreshes the
  // first and third.
  const folders = new AutomationFolders(automations.personalDirectory, (project) => {
    // The promise can be dropped because reconcile catches its own errors.
    for (const page of windows()) if (project === null || folderOf(page) === project) void reconcile(page);
  });
  // Windows without a folder add nothing and duplicates collapse: /a, null and /a give one entry,
  // /a. The whole list is passed each time, not just what changed.
  const follow = (): Promise<void> => folders.follow([...new Set(windows().flatMap((page) => folderOf(page) ?? []))]);

  /** Never fails: what goes wrong is reported. */
  async function reconcile(page: Page): Promise<void> {
    try {
      // The window may have closed between being listed and this call.
      if (page.destroyed) return;
      const { folder, run } = contexts.capture(page);
      if (folder === null) return;
      const { host, personalDirectory } = automations;
      // The project key is read inside run, so it belongs to the captured window and not to
      // whichever one is current.
      await run(() => host.reconcile(contexts.projectKey(page), folder, personalDirectory));
      // Comes after the refresh, so that the watched folders match the windows open at that
      // moment.
      await follow();
    } catch (error) {
      const message = 'Automation declarations could not be refreshed';
      report('automation.reconcile', 'automation_reconcile_failed', message, error);
    }
  }
  /** A run that is due at once must find its project. */
  const reconciled = Promise.all(windows().map(reconcile));

  // The spread comes first, so the dispose below replaces the one from automations and calls it
  // itself.
  return Object.freeze({
    ...automations,
    reconcile,
    reconciled,
    // The folder watcher's callback reconciles through the automations' host, so the watcher is
    // closed before the automations are.
    async dispose() {
      library.dispose();
      await folders.dispose();
      await automations.dispose();
    },
  });
}
