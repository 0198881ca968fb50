/*
 * Creates the store of agent ledgers and opens it to the windows over IPC. A change in the store
 * travels back as an event to the windows that have the same project open. Requests from a page
 * pass through `authorizeOwner`, which turns the principal into a plugin id. The watch for foreign
 * changes begins last, and what stops it is handed to shutdown.
 */
import path from 'node:path';
import { agentTaskChannels } from '#contracts/shared/channels/agent-tasks.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { AgentLedgerStore } from '../../agents/ledger/store.ts';
import { registerAgentLedgerIpc } from '../../ipc/agents/register-agent-ledger-ipc.ts';
import { stateKey } from '../../workspace/store/state-directory.ts';
import type { HostFeature, LazyFeature } from '../feature.ts';
import type { ServiceProcesses } from './compose-service-processes.ts';
import type { PluginHostServices } from './feature.ts';

/** Sessions, reviews and agents' workspaces take `ledgers` from here. */
export interface AgentLedgers extends HostFeature {
  readonly ledgers: AgentLedgerStore;
  /** The key of the project that the running call belongs to. */
  readonly projectKey: () => string;
  /** The plugin that a principal stands for; throws unless it is the product's own plugin that runs agents. */
  readonly authorizeOwner: (page: Page, principal: PluginPrincipal) => string;
}

export function composeAgentLedgers(
  host: PluginHostServices,
  serviceProcesses: Pick<LazyFeature<ServiceProcesses>, 'load'>,
): AgentLedgers {
  const { channels, contexts, manager, plugins, registry } = host;
  const pages = (): readonly Page[] => registry.list().map(({ page }) => page);
  // Depends on the running call: outside a context, or in one without a folder, the key is the one
  // that `stateKey` gives for null.
  const projectKey = (): string => stateKey(contexts.current()?.folder ?? null);
  const ledgers = new AgentLedgerStore(path.join(host.userDataDirectory, 'agent-ledgers'), {
    projectKey,
    // One key for each open window, without removing doubles: two windows on one project list its
    // key twice.
    projects: () => pages().map((page) => contexts.projectKey(page)),
    changed(pluginId, digest, project) {
      for (const page of pages()) {
        // Windows on other projects are left out, so a page hears of a new digest just for the
        // ledger that it shows.
        if (contexts.projectKey(page) === project) {
          sendEvent(page, agentTaskChannels.onAgentLedgerChanged, { pluginId, digest });
        }
      }
    },
    onDispatchedEffect: (owner) => plugins.onDispatchedEffect(owner),
  });
  const authorizeOwner: AgentLedgers['authorizeOwner'] = (page, principal) => {
    const pluginId = plugins.resolvePluginPrincipal(page, principal);
    // The principal is resolved first, because admission is decided by plugin id. A refusal
    // throws, so a caller never gets an id that was not admitted.
    if (!manager.agentLedgerOwnerAdmitted(pluginId)) throw new Error('agent_ledger_owner_refused');
    return pluginId;
  };
  registerAgentLedgerIpc(channels, {
    ledgers,
    authorize: authorizeOwner,
    // The service processes are loaded when the attempts are first asked for, not while this
    // feature is composed.
    gatewayAttempts: async () => (await serviceProcesses.load()).services.gatewayAttempts,
  });
  const stopWatching = ledgers.watchForeign();
  return { ledgers, projectKey, authorizeOwner, shutdown: { lifecycle: stopWatching } };
}
