/*
 * Builds one set of IDE tools for agents' tasks out of debugging, tests, runs, profiling,
 * languages and the workflow, and offers it over the window channels. Nearly all of these are
 * reached through `load()` inside a callback, so composing starts none of them. Ledgers, leases
 * and plugin roots come from neighbours that exist already. Calls are authorized by the owner of a
 * lease, and disposing of the tools at shutdown ends the feature.
 */
import { agentTools } from '#contracts/shared/i18n/messages/agents/tools.ts';
import { createIdePreparedDebugExecution } from '../../../agents/ide/debug/execution.ts';
import { IdeWorkspaceComposition } from '../../../agents/ide/workspace.ts';
import { resolveAgentWorkspaceRoot } from '../../../agents/workspace/project/workspace-root.ts';
import { registerAgentIdeIpc } from '../../../ipc/agents/register-agent-ide-ipc.ts';
import type { HostFeature, LazyFeature } from '../../feature.ts';
import { runtimeConsentOf } from '../../project-consents.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';
import type { AgentWorkspaces } from './compose-agent-workspaces.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { ServiceProcesses } from '../services/compose-service-processes.ts';
import type { PluginHostServices, PluginNeighbours } from '../feature.ts';

interface IdeNeighbours extends PluginNeighbours {
  readonly agentLedgers: AgentLedgers;
  readonly agentWorkspaces: AgentWorkspaces;
  readonly resources: PluginResources;
  readonly serviceProcesses: LazyFeature<ServiceProcesses>;
}

/**
 * Turns a stored consent into a decision: `always` gives true, `never` gives false, and `ask`
 * gives null, which is neither yes nor no. Callers must tell null from false, or an open question
 * would count as a refusal.
 */
const SHARED_CONTEXT = { always: true, never: false, ask: null } as const;

/** The IDE's tools for agents' tasks. What they build on loads with the first call that needs it. */
export function composeAgentIde(host: PluginHostServices, neighbours: IdeNeighbours): HostFeature {
  const { contexts, processes, questions } = host;
  const { debugging, languages, runs, tests, profiling, workflow, agentLedgers, agentWorkspaces, resources } =
    neighbours;
  // Made before the tools, because its `prepare` and `dispose` are passed to them as a pair. Both
  // of its own ports load debugging at the time of the call.
  const debug = createIdePreparedDebugExecution({
    debugFor: async (page) => (await debugging.load()).debugFor(page),
    prepareLaunch: async (...launch) => (await debugging.load()).prepareLaunch(...launch),
  });
  const tools = new IdeWorkspaceComposition({
    tests: async (page) => (await tests.load()).testsFor(page),
    tasks: async (page) => (await runs.load()).servicesFor(page).tasks,
    execute: processes.executeProcess,
    profileOwner: async (page, root) => (await profiling.load()).profilesFor(page, root),
    environment: async (page, root) =>
      (await workflow.load()).workflowFor(page).composeEnvironment({ workspaceRoot: root }),
    prepareDebug: debug.prepare,
    disposeDebug: debug.dispose,
    attempts: async () => (await neighbours.serviceProcesses.load()).services.gatewayAttempts,
    leases: agentWorkspaces.leases,
    readLedger: (pluginId) => agentLedgers.ledgers.read(pluginId),
    // The folder is that of the context in which the call runs, or null when there is none. It is
    // read on each call, so a change of project is noticed.
    projectRoot: (ownerId, workspaceId) =>
      resolveAgentWorkspaceRoot(resources.pluginRoots, ownerId, workspaceId, contexts.current()?.folder ?? null),
    languagesFor: async (page) => (await languages.load()).managerFor(page),
    createCopyServers: async (page, origin, directory) =>
      (await languages.load()).createCopyManager(page, { origin, directory }),
    confirmShell: async (page, preview) => (await runs.load()).confirmShell(page, preview),
    // Looks the consent up for each request by its root, so a changed consent applies from the
    // next request on.
    runtimeContextAllowed: (root) => SHARED_CONTEXT[runtimeConsentOf(host, root)],
    async approveRuntimeContext(_page, text, signal) {
      const question = {
        title: agentTools.shareTitle,
        hint: agentTools.shareHint,
        detail: text,
        options: [{ id: 'share', label: agentTools.share, primary: true }],
        dismissId: 'withhold',
        dismissLabel: agentTools.withhold,
      };
      // Only the answer `share` approves. Dismissing gives `withhold` and therefore false, and an
      // error while asking is passed on to the caller instead of being taken for an answer.
      return (await questions.ask(question, signal)) === 'share';
    },
  });
  registerAgentIdeIpc(host.channels, { tools, authorizeLeaseOwner: agentWorkspaces.authorizeLeaseOwner });
  // The callback returns what `dispose` returns, so shutdown can wait for it.
  return { shutdown: { lifecycle: () => tools.dispose() } };
}
