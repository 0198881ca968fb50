/*
 * Builds the host of the agents' workspace leases and ties it to git, containment, file history,
 * IPC, terminals and the hooks of process rights. A request from a window becomes an actor through
 * `authorizeLeaseOwner`, its ref is looked up in `refs`, and the lease found there is what the
 * host works on. Recovery of earlier leases starts during composition without holding it up, and
 * shutdown waits for it before it settles and disposes of the host.
 */
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { LeaseAnswer } from '#contracts/shared/ai-tasks/leases.ts';
import type { Call } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { AgentWorkspaceSharedCapacity } from '../../../agents/containment/capacity/shared-capacity.ts';
import { resolveReviewPublication } from '../../../agents/sessions/review/publication.ts';
import { personGit } from '../../../agents/workspace/delivery/person-git.ts';
import { AgentWorkspaceLeaseHost } from '../../../agents/workspace/host.ts';
import { agentWorkspaceIdentity } from '../../../agents/workspace/identity.ts';
import { identityOf, resolveAgentWorkspaceRoot } from '../../../agents/workspace/project/workspace-root.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { AgentLeaseRefs } from '../../../ipc/agents/lease-refs.ts';
import { LeaseTerminals } from '../../../ipc/agents/lease-terminals.ts';
import { registerAgentWorkspaceIpc } from '../../../ipc/agents/register-agent-workspace-ipc.ts';
import { confirmAgentWorkspaceReview } from '../../../ipc/agents/review-question.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { pluginLabel } from '../../../plugin-host/permissions/disclosure.ts';
import type { PluginFileActor } from '../../../plugin-host/resources/contract.ts';
import { PluginNativeRunError } from '../../../plugin-host/runtime/native/contract.ts';
import type { HostFeature } from '../../feature.ts';
import { type AgentContainment, agentWorkspaceStore } from './compose-agent-containment.ts';
import type { AgentContent } from './compose-agent-content.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';
import type { PluginProcessRights } from '../compose-process-rights.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginHostServices } from '../feature.ts';

/** Sessions' reviews, the tools of the IDE and what runs in a sandbox take these from here. */
export interface AgentWorkspaces extends HostFeature {
  readonly leases: AgentWorkspaceLeaseHost;
  /** Counts the copies and unfinished applies of all agents, whoever runs them. */
  readonly capacity: AgentWorkspaceSharedCapacity;
  readonly refs: AgentLeaseRefs;
  readonly confirmReview: ReturnType<typeof confirmAgentWorkspaceReview>;
  /** Throws, now or at any later check of the actor, for a plugin that may run no agents. */
  readonly authorizeLeaseOwner: (call: Call, principal: PluginPrincipal) => PluginFileActor;
}

/**
 * Besides returning the feature, this writes two functions into the `hooks` object it was given.
 * Process rights must therefore pass the very object they call later; a copy would stay without
 * them.
 */
export function composeAgentWorkspaces(
  host: PluginHostServices,
  { projectScope }: Pick<AgentContent, 'projectScope'>,
  { bridge }: Pick<AgentLedgers, 'bridge'>,
  { pluginRoots: roots, actors }: PluginResources,
  { hooks }: Pick<PluginProcessRights, 'hooks'>,
  containment: AgentContainment,
): AgentWorkspaces {
  const { contexts, history, manager, person, plugins, processes, registry, userDataDirectory } = host;
  const { sharedCapacity: capacity, containedAgents, createGit, findGit } = containment;
  const storeRoot = agentWorkspaceStore(userDataDirectory);
  // A function, not a value, so that each git run for the person gets the PATH of that moment.
  const searchPath = (): string => person.user.pathWithUserToolDirectories(person.variables['PATH']);
  // For `originInProject`, a call made within a window's context asks that window alone. Without
  // one, the open windows are asked in turn, each inside its own context, until the first says
  // yes; with no window open the answer is false.
  const leases = new AgentWorkspaceLeaseHost({
    storeRoot,
    // Answers null when no git is found, before a directory is made. Otherwise git gets a home
    // inside the store. Recursive creation makes repeated calls harmless, but the mode applies
    // only when the directory is created and does not tighten an existing one.
    async git() {
      const executable = findGit();
      if (executable === null) return null;
      const home = path.join(storeRoot, 'git-home');
      await mkdir(home, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
      return await createGit(executable, home);
    },
    // Containment has to finish its own recovery first, so a lease asking for a route early waits
    // here.
    async route() {
      await containment.recovery;
      return await containedAgents.route();
    },
    person: personGit(findGit, () => ({ ...person.variables, PATH: searchPath() }), processes.spawnSupervisedProcess),
    onDispatchedEffect: (pluginId) => plugins.onDispatchedEffect(pluginId),
    // A failure to carry the history over is logged and swallowed, so it does not fail the move
    // that has led here.
    onMoved: (from, to) =>
      history
        .moved(from, to, false)
        .catch((error: unknown) => console.error(`[history] the versions of ${from} stay behind:`, error)),
    sharedCapacity: capacity,
    publicationOutcome: (receipt) => resolveReviewPublication(receipt, bridge.reviews),
    // Work that belongs to no window may concern any of them.
    originInProject: (originRoot) =>
      contexts.current()
        ? projectScope.holdsOrigin(originRoot)
        : registry.list().some(({ page }) => contexts.run(page, () => projectScope.holdsOrigin(originRoot))),
    reportFailure(leaseId, error) {
      host.reportFailure({
        ownerId: 'main:agents:workspaces',
        operationId: 'agent.workspaces.recover',
        code: 'agent_workspace_recovery_failed',
        message: `An agent's workspace could not be settled: ${leaseId}`,
        error,
      });
    },
  });

  const refs = new AgentLeaseRefs();
  const terminals = new LeaseTerminals(leases);
  const confirmReview = confirmAgentWorkspaceReview({
    shell: host.shell,
    windowFor: (page) => registry.windowFor(page),
    labelOf: (pluginId) => pluginLabel(pluginId, host.confirmations.packageName(pluginId)),
  });
  // The owner must be a built-in plugin and hold the `agent-orchestration` right; failing either
  // gives the same denial.
  const authorizeLeaseOwner = (call: Call, principal: PluginPrincipal): PluginFileActor => {
    const actor = actors.running(call, principal);
    // Asks the manager anew at each check, so a right withdrawn during long work is noticed the
    // next time the actor is checked.
    const assertOwner = (): void => {
      const { pluginId } = actor;
      if (!manager.isBuiltin(pluginId) || !manager.allows(pluginId, 'agent-orchestration')) {
        throw host.principals.principalDenied();
      }
    };
    assertOwner();
    const assertCurrent = (): void => {
      actor.assertCurrent();
      assertOwner();
    };
    // Returns a copy with the stricter check. Writing it onto `actor` itself would make
    // `assertCurrent` call itself without end, since it starts with the actor's own.
    return { ...actor, assertCurrent };
  };
  registerAgentWorkspaceIpc(host.channels, {
    leases,
    refs,
    authorizeLeaseOwner,
    confirmReview,
    // Turns a root's ref into the folder it stands for and the workspace id that tasks use for it.
    originOf({ ownerId }, ref) {
      // The handle must be among the roots listed for this owner before its path is asked for, so
      // an unknown handle ends in the error below.
      const originRoot = roots.list(ownerId).some(({ handle }) => handle === ref.handle)
        ? roots.pathOf(ownerId, ref)
        : null;
      if (originRoot === null) throw new Error('agent_session_root_invalid');
      // A task names the folder as the window spells it, which may be through a link.
      const folder = contexts.current()?.folder ?? null;
      // Suppose the window has `/link` open and this resolves to `/work/app`. If the origin is
      // `/work/app` as well, the id is the one of `/link`, which the tasks carry. For another root
      // of the same owner the id is derived from the origin.
      const named = folder === null ? null : identityOf(folder);
      const namedRoot = named === null ? null : resolveAgentWorkspaceRoot(roots, ownerId, named, folder);
      const isNamed = namedRoot !== null && isSameFsPath(namedRoot, originRoot);
      // The assertion on `named` holds because `namedRoot` is null whenever `named` is, and then
      // `isNamed` is false.
      return { originRoot, workspaceId: isNamed ? named! : agentWorkspaceIdentity(originRoot) };
    },
    // The runtime is looked up at each request, since it may be absent now and there later.
    bindLeaseDirectory({ ownerId, pluginId }, leaseId, directory) {
      const runtime = plugins.managedAgentRuntime();
      if (!runtime) throw new Error('managed_runtime_unavailable');
      return runtime.host.bindLeaseDirectory({ ownerId, pluginId }, leaseId, directory);
    },
    openLeaseTerminal: (...request) => terminals.open(...request),
  });
  const stopTerminals = host.terminalLaunches.register((request) => terminals.redeem(request));
  // The lease host answers failures as values, while the hooks below are expected to throw. This
  // keeps the code and detail across that change.
  const valueOf = <Value>(answer: LeaseAnswer<Value>): Value => {
    if (!answer.ok) throw new PluginNativeRunError(answer.code, answer.detail);
    return answer.value;
  };
  // Refs are looked up with `ownerId` included, whereas the lease host is given the plugin and
  // installation alone.
  hooks.verifyLease = async ({ ownerId, pluginId, installationId }, ref) => {
    const owner = { pluginId, installationId };
    return valueOf(await leases.verificationCopy(owner, refs.leaseOf({ ownerId, ...owner }, ref)));
  };
  hooks.openLeaseSession = async ({ ownerId, pluginId, installationId }, ref) => {
    const owner = { pluginId, installationId };
    return valueOf(await leases.openSession(owner, refs.leaseOf({ ownerId, ...owner }, ref)));
  };

  // Not awaited, so the feature is usable while recovery runs. The catch also means that this
  // promise resolves after a failure, and shutdown can await it without failing in turn.
  const recovery = leases.recover().catch((error: unknown) => {
    console.error('[agents] recovery of workspaces failed:', error);
  });
  return {
    leases,
    capacity,
    refs,
    confirmReview,
    authorizeLeaseOwner,
    release: {
      // The refs go first, so that idle leases are looked for with those of the closed window
      // already gone. Revoking a plugin drops its refs alone and leaves idle leases for a later
      // pass.
      agentTaskContent({ ownerId }) {
        refs.forget(ownerId);
        leases.releaseIdle();
      },
    },
    revoke: { resources: ({ ownerId, pluginId }) => refs.forget(ownerId, pluginId) },
    project: { onProjectActivated: () => leases.releaseIdle() },
    shutdown: {
      // The order matters: no terminal can be redeemed any more, then recovery ends, then the
      // leases settle, and the host is disposed of when nothing above still uses it.
      async lifecycle() {
        stopTerminals();
        await recovery;
        await leases.settle();
        leases.dispose();
      },
    },
  };
}
