/*
 * Creates the ledger store and what surrounds it: authorization of owners, import of older data,
 * opening, the session bridge and attribution of Git commits. The store, the imports and the
 * source of commit images are shared by these parts, so each is made once and passed on. A change
 * in the store runs the listeners and then reaches the windows of the same project. Image sources
 * arrive later through `useCommitImages`. Watching for foreign changes begins once the rest is
 * wired, and shutdown stops it.
 */
import path from 'node:path';
import { agentTaskChannels } from '#contracts/shared/channels/agents/tasks.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { CommitImageSource } from '../../../agents/ledger/bridge/contract.ts';
import { AgentSessionLedgerBridge } from '../../../agents/ledger/bridge/bridge.ts';
import { lateCommitImages } from '../../../agents/ledger/bridge/commit-images.ts';
import { LegacyLedgerImports } from '../../../agents/ledger/import/runner.ts';
import { LedgerOpenings } from '../../../agents/ledger/openings.ts';
import { AgentLedgerStore } from '../../../agents/ledger/store.ts';
import { createGitAttributionRootPorts } from '../../../ipc/agents/git-attribution.ts';
import { registerAgentLedgerIpc } from '../../../ipc/agents/register-agent-ledger-ipc.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import { stateKey } from '../../../workspace/store/state-directory.ts';
import type { HostFeature, LazyFeature } from '../../feature.ts';
import type { PluginCollaborators } from '../../plugin-collaborators.ts';
import type { ServiceProcesses } from '../services/compose-service-processes.ts';
import type { PluginHostServices } from '../feature.ts';

/** Sessions, reviews and agents' workspaces take `ledgers` from here. */
export interface AgentLedgers extends HostFeature {
  readonly ledgers: AgentLedgerStore;
  /** The key of the project that the running call belongs to. */
  readonly projectKey: () => string;
  /** The plugin that a principal stands for; throws unless it is the product's own plugin that runs agents. */
  readonly authorizeOwner: (page: Page, principal: PluginPrincipal) => string;
  readonly bridge: AgentSessionLedgerBridge;
  /** Puts an owner's ledger of the current project in order before its first use. It never fails. */
  readonly opening: (owner: string) => Promise<void>;
  /** Told of every change of a ledger in an open project, whoever made it. */
  readonly onChanged: (listener: () => void) => void;
  /** The plugins that may have ledgers. */
  readonly agentLedgerOwners: () => readonly string[];
  readonly attributeGitCommit: PluginCollaborators['attributeGitCommit'];
  /** The source of reviewed images, by which commits are attributed. */
  readonly useCommitImages: (images: CommitImageSource) => void;
}

export function composeAgentLedgers(
  host: PluginHostServices,
  installation: Pick<PluginInstallation, 'usePorts' | 'installs'>,
  serviceProcesses: Pick<LazyFeature<ServiceProcesses>, 'load'>,
  sessions: { readonly load: () => Promise<unknown> },
): AgentLedgers {
  const { channels, contexts, manager, plugins, registry } = host;
  const pages = (): readonly Page[] => registry.list().map(({ page }) => page);
  // Evaluated on each call from the current context. Without an open folder the key is that of
  // null, so there is still a key to work with.
  const projectKey = (): string => stateKey(contexts.current()?.folder ?? null);
  // Being a set, it calls a function once for each change even if it was added twice. There is no
  // way to take a listener out again.
  const listeners = new Set<() => void>();
  const ledgers = new AgentLedgerStore(path.join(host.userDataDirectory, 'agent-ledgers'), {
    projectKey,
    // Gives one key for each window, so two windows on the same project yield the same key twice.
    projects: () => pages().map((page) => contexts.projectKey(page)),
    // Listeners run for a change in whichever project, windows only hear of their own. With
    // windows on projects A, B and A, a change in A sends two events. Listeners run first and
    // synchronously, so one that throws would keep the events from being sent.
    changed(pluginId, digest, project) {
      for (const listener of listeners) listener();
      for (const page of pages()) {
        if (contexts.projectKey(page) === project) {
          sendEvent(page, agentTaskChannels.onAgentLedgerChanged, { pluginId, digest });
        }
      }
    },
    onDispatchedEffect: (owner) => plugins.onDispatchedEffect(owner),
  });
  // The principal is resolved to a plugin first, and that plugin must then be admitted as an owner
  // of ledgers. The id returned is the resolved one, so callers should use it and not an id taken
  // from the request.
  const authorizeOwner: AgentLedgers['authorizeOwner'] = (page, principal) => {
    const pluginId = plugins.resolvePluginPrincipal(page, principal);
    if (!manager.agentLedgerOwnerAdmitted(pluginId)) throw new Error('agent_ledger_owner_refused');
    return pluginId;
  };
  const imports = new LegacyLedgerImports({
    ledgers,
    // Null means that there is no private data to import from, which is the case for an owner
    // without the `agent-orchestration` right.
    privateData: (owner) => (manager.allows(owner, 'agent-orchestration') ? manager.pluginDataDir(owner) : null),
    // Without a pending update there is nothing to register and the import may go on. During one,
    // the digests are recorded under its `opId` and `revision`, and the result of that decides.
    // Example: state `pending` with revision 3 registers the digests for revision 3.
    registerImport(owner, ...digests) {
      const { health } = installation.installs;
      const update = health.candidateSet(owner);
      if (update?.state !== 'pending') return true;
      return health.registerCandidateImport(owner, update.opId, update.revision, ...digests);
    },
  });
  // `images` can be handed to the bridge and to attribution at once, although its source is
  // supplied later through `useCommitImages`. The callback gives it a way to load the sessions.
  const { images, use: useCommitImages } = lateCommitImages(() => sessions.load());
  const bridge = new AgentSessionLedgerBridge(ledgers, images);
  // Opening brings the store, the bridge and the imports together. `isAlive` lets it tell records
  // of a running instance from those of one that has ended. Failures go to the failure report.
  const openings = new LedgerOpenings({
    ledgers,
    bridge,
    imports,
    isAlive: (instanceId) => host.instances.isAlive(instanceId),
    failed: (error) =>
      host.reportFailure({
        ownerId: 'main:agent-ledger',
        operationId: 'agent-ledger.open',
        code: 'agent_ledger_open_failed',
        message: 'What an earlier run left of an agent ledger could not be put in order',
        error,
      }),
  });
  // Installation asks the same `imports` object that the openings use, so both judge an update by
  // the same state.
  installation.usePorts({ candidateOpened: (pluginId) => imports.hasOpened(pluginId) });
  registerAgentLedgerIpc(channels, {
    ledgers,
    opening: (owner) => openings.open(owner),
    authorize: authorizeOwner,
    gatewayAttempts: async () => (await serviceProcesses.load()).services.gatewayAttempts,
  });
  const agentLedgerOwners = (): readonly string[] => manager.agentLedgerOwners();
  // Attribution reads the same ledgers and images as the bridge. The plugin questions are passed
  // as functions, so admission is judged when a commit is made and not as it stood at startup.
  const attributeGitCommit = createGitAttributionRootPorts({
    ledgers,
    contexts,
    plugins: {
      locations: manager.locations,
      agentLedgerOwners,
      agentLedgerOwnerAdmitted: (id) => manager.agentLedgerOwnerAdmitted(id),
      admittedManifest: (id) => manager.admittedManifest(id),
      knownInstallationIdentity: (id) => manager.knownInstallationIdentity(id),
    },
    images,
    searchPath: () => host.person.user.pathWithUserToolDirectories(host.person.variables['PATH']),
    homeDirectory: host.homeDirectory,
    spawn: host.processes.spawnSupervisedProcess,
    report: (error) =>
      host.reportFailure({
        ownerId: 'main:agent-ledger',
        operationId: 'agent-ledger.attribute-commit',
        code: 'agent_commit_attribution_failed',
        message: 'A commit could not be attributed to the agents whose changes it contains',
        error,
      }),
  });
  // The function returned here ends the watching and is what shutdown calls. Dropping it would
  // leave the watcher running.
  const stopWatching = ledgers.watchForeign();
  return {
    ledgers,
    projectKey,
    authorizeOwner,
    bridge,
    opening: (owner) => openings.open(owner),
    // `void` discards the set that `add` returns, so that it does not leak out to callers.
    onChanged: (listener) => void listeners.add(listener),
    agentLedgerOwners,
    attributeGitCommit,
    useCommitImages,
    shutdown: { lifecycle: stopWatching },
  };
}
