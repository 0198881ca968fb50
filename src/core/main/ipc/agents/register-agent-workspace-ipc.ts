/*
 * Serves the channels by which a plugin opens, uses and gives up workspace leases for its agents.
 * Every call authorizes an actor first. Opening and reattaching publish the new lease to the
 * plugin as a ref; apart from release, later calls turn that ref back into a lease id through
 * `held`. The id then goes with the owner to `leases`, or with the actor to the terminal port.
 * Where a wait lies before a further effect, the actor is checked again.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { LeaseAnswer, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { agentWorkspaceChannels as rows, type HeldLease } from '#contracts/shared/channels/agents/workspaces.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { wholeText } from '#contracts/shared/channels/long-text.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ReviewFacts } from '../../agents/containment/review/change-review.ts';
import { leaseSuccess } from '../../agents/workspace/answers.ts';
import type { AgentWorkspaceLeases, LeaseOrigin, LeaseOwner } from '../../agents/workspace/contract.ts';
import type { PluginFileActor } from '../../plugin-host/resources/contract.ts';
import type { AgentLeaseRefs } from './lease-refs.ts';

export interface AgentWorkspaceIpcPorts {
  readonly leases: AgentWorkspaceLeases;
  readonly refs: AgentLeaseRefs;
  /** Throws, now or at any later check of the actor, for a plugin that may run no agents. */
  readonly authorizeLeaseOwner: (call: Call, principal: PluginPrincipal) => PluginFileActor;
  /** Throws for a ref that is none of the window's open folders. */
  readonly originOf: (actor: PluginFileActor, root: PluginRef) => LeaseOrigin;
  readonly confirmReview: (page: Page, facts: ReviewFacts) => Promise<boolean>;
  /** Answers what stands for the directory in the requests to the agents' runtime. */
  readonly bindLeaseDirectory: (actor: PluginFileActor, leaseId: string, directory: string) => string;
  /**
   * After page and actor come exactly the parameters of `openInteractive`, so a change to that
   * method shows up here when types are checked.
   */
  readonly openLeaseTerminal: (
    page: Page,
    actor: PluginFileActor,
    ...rest: Parameters<AgentWorkspaceLeases['openInteractive']>
  ) => Promise<string>;
}

/** A plugin reaches the leases that it holds in the calling window, under the name of its installation. */
export function registerAgentWorkspaceIpc(channels: ChannelRegistrar, ports: AgentWorkspaceIpcPorts): void {
  const { leases, refs, authorizeLeaseOwner } = ports;

  // What a call on a lease works with: the actor for later checks, the owner and the lease id for
  // `leases`.
  interface Held {
    readonly actor: PluginFileActor;
    readonly owner: LeaseOwner;
    readonly leaseId: string;
  }
  // Narrows the actor to plugin and installation, so the owner says nothing of the window. `refs`
  // gets the whole actor instead.
  const ownerOf = ({ pluginId, installationId }: PluginFileActor): LeaseOwner => ({ pluginId, installationId });
  // Nothing is awaited here: a plugin that is refused throws before its ref is looked up and
  // before `leases` is reached.
  const held = (call: Call, principal: PluginPrincipal, lease: PluginRef): Held => {
    const actor = authorizeLeaseOwner(call, principal);
    return { actor, owner: ownerOf(actor), leaseId: refs.leaseOf(actor, lease) };
  };
  // Turns an answer about a lease into one that the plugin can use. A failure passes through
  // unchanged and publishes no ref; a success gains the ref beside the view.
  const publish = (actor: PluginFileActor, answer: LeaseAnswer<LeaseView>): LeaseAnswer<HeldLease> => {
    if (!answer.ok) return answer;
    // The lease was awaited since the actor was authorized. Without this check a ref could be
    // published for an actor that has lapsed meanwhile.
    actor.assertCurrent();
    return leaseSuccess({ lease: refs.publish(actor, answer.value.leaseId), view: answer.value });
  };

  channels.handle(rows.agentWorkspaceOpen, async (call, principal, root, request) => {
    const actor = authorizeLeaseOwner(call, principal);
    // `originOf` is evaluated before `leases.open` is called, so a root that is none of the
    // window's folders throws while no lease exists yet.
    return publish(actor, await leases.open(ownerOf(actor), ports.originOf(actor, root), request));
  });
  channels.handle(rows.agentWorkspaceReattach, async (call, principal, identity) => {
    const actor = authorizeLeaseOwner(call, principal);
    return publish(actor, await leases.reattach(ownerOf(actor), identity));
  });
  // Hands the ref to `refs` as it came, without looking up its lease id here. Closing and
  // discarding are separate calls.
  channels.handle(rows.agentWorkspaceRelease, (call, principal, lease) =>
    refs.release(authorizeLeaseOwner(call, principal), lease),
  );
  // `named` holds the principal and the lease ref, in the order in which `held` takes them.
  // Handlers without further arguments use this form.
  channels.handle(rows.agentWorkspaceStatus, (call, ...named) => {
    const { owner, leaseId } = held(call, ...named);
    return leases.status(owner, leaseId);
  });
  channels.handle(rows.agentWorkspaceReadFile, (call, principal, lease, path) => {
    const { owner, leaseId } = held(call, principal, lease);
    return leases.readFile(owner, leaseId, path);
  });
  channels.handle(rows.agentWorkspaceWriteFile, (call, principal, lease, path, content) => {
    const { owner, leaseId } = held(call, principal, lease);
    // The content crosses the channel as a `LongText` and has to be made one string before it is
    // written.
    return leases.writeFile(owner, leaseId, { path, content: wholeText(content) });
  });
  channels.handle(rows.agentWorkspaceScan, (call, ...named) => {
    const { owner, leaseId } = held(call, ...named);
    return leases.scan(owner, leaseId);
  });
  channels.handle(rows.agentWorkspacePreparedEdit, (call, principal, lease, digest) => {
    const { owner, leaseId } = held(call, principal, lease);
    return leases.preparedEdit(owner, leaseId, digest);
  });
  channels.handle(rows.agentWorkspaceApply, (call, principal, lease, reviewed) => {
    const { actor, owner, leaseId } = held(call, principal, lease);
    // Given to `apply` as its way to ask the person, bound to the page that called. A refusal
    // comes back as false, whereas an actor that lapsed during the question throws, even if the
    // person confirmed.
    const confirmVisibleReview = async (facts: ReviewFacts): Promise<boolean> => {
      const isConfirmed = await ports.confirmReview(call.page, facts);
      // The window may have left the project while the person read.
      actor.assertCurrent();
      return isConfirmed;
    };
    return leases.apply(owner, leaseId, reviewed, { confirmVisibleReview });
  });
  channels.handle(rows.agentWorkspaceResolveRecovery, (call, principal, lease, action) => {
    const { owner, leaseId } = held(call, principal, lease);
    return leases.resolveRecovery(owner, leaseId, action);
  });
  channels.handle(rows.agentWorkspaceDiscard, (call, ...named) => {
    const { owner, leaseId } = held(call, ...named);
    return leases.discard(owner, leaseId);
  });
  channels.handle(rows.agentWorkspaceClose, (call, ...named) => {
    const { owner, leaseId } = held(call, ...named);
    return leases.close(owner, leaseId);
  });
  channels.handle(rows.agentWorkspaceCommit, (call, principal, lease, proposal) => {
    const { owner, leaseId } = held(call, principal, lease);
    return leases.commit(owner, leaseId, proposal);
  });
  channels.handle(rows.agentWorkspacePush, (call, principal, lease, proposal) => {
    const { owner, leaseId } = held(call, principal, lease);
    return leases.push(owner, leaseId, proposal);
  });
  channels.handle(rows.agentWorkspaceReconcilePush, (call, principal, lease, proposal) => {
    const { owner, leaseId } = held(call, principal, lease);
    return leases.reconcilePush(owner, leaseId, proposal);
  });
  channels.handle(rows.agentWorkspaceBindRuntime, async (call, ...named) => {
    const { actor, owner, leaseId } = held(call, ...named);
    // Only a successful answer carries a directory; a failure is returned as it is, and nothing is
    // bound.
    const answer = await leases.runtimeDirectory(owner, leaseId);
    if (!answer.ok) return answer;
    // Comes between the wait and the binding, so no token is made for an actor that lapsed while
    // the directory was looked up.
    actor.assertCurrent();
    // The answer holds the token alone; the directory goes to the port and not into the reply.
    return leaseSuccess({ token: ports.bindLeaseDirectory(actor, leaseId, answer.value.directory) });
  });
  channels.handle(rows.agentWorkspaceOpenTerminal, (call, principal, lease, launch) => {
    const { actor, leaseId } = held(call, principal, lease);
    // The port is given the actor rather than the narrowed owner, so it can check again whether
    // the caller is still current.
    return ports.openLeaseTerminal(call.page, actor, leaseId, launch);
  });
}
