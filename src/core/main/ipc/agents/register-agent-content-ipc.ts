/*
 * Lets a plugin stage, open and release the content of its tasks over three channels. Each handler
 * first has the call admitted, which yields the actor, the caller's identity for the content host
 * and a check that the host can repeat. Staging turns the plugin's source into text or a file
 * snapshot, and opening turns stored content into a resource of the calling window. The content
 * host does the actual work in all three.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { agentContentChannels, type AgentContentSource } from '#contracts/shared/channels/agents/content.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { wholeText } from '#contracts/shared/channels/long-text.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { ContentCurrency } from '../../agents/content/currency.ts';
import type { AgentTaskContentHost, ContentCaller, ContentReadBack, ContentSource } from '../../agents/content/host.ts';
import type { PluginFileActor } from '../../plugin-host/resources/contract.ts';
import type { PluginResourceRegistry } from '../../plugin-host/resources/registry.ts';

/** A resource that shows a window's plugin the content of a task. */
export interface OpenedContent extends ContentReadBack {
  /**
   * The ref is kept with the window's owner id from ContentReadBack, because resources are looked
   * up per window.
   */
  readonly resource: PluginRef;
}

export interface AgentContentIpcPorts {
  readonly content: AgentTaskContentHost<OpenedContent>;
  readonly resources: PluginResourceRegistry;
  /** Throws, now or at any later check of the actor, for a plugin that may keep no agents' tasks. */
  readonly authorize: (call: Call, principal: PluginPrincipal) => PluginFileActor;
  /** The key of the project that the calling window shows. */
  readonly projectKey: () => string;
}

/** A plugin reaches the content of its own tasks in its window's project. What it stages it names by a ref. */
export function registerAgentContentIpc(channels: ChannelRegistrar, ports: AgentContentIpcPorts): void {
  const { content, resources, authorize, projectKey } = ports;

  // Common start of all handlers. Two kinds of owner meet here: the caller's owner is the plugin
  // id, while the actor's ownerId names the window and is used for resources.
  function admitted(call: Call, principal: PluginPrincipal) {
    const actor = authorize(call, principal);
    const { pluginId: owner, installationId, signal } = actor;
    // The project is read at each call, so content is reached in the project shown now, not the
    // one shown at registration.
    const caller: ContentCaller = { owner, installationId, project: projectKey() };
    // Builds a function that also carries the signal: the host can call it to check the actor or
    // listen for its end. The arrow keeps assertCurrent called on the actor.
    const current: ContentCurrency = Object.assign(() => actor.assertCurrent(), { signal });
    return { actor, caller, current };
  }

  function sourceFor({ ownerId, installationId }: PluginFileActor, source: AgentContentSource): ContentSource {
    if (source.kind === 'text') return { kind: 'text', text: wholeText(source.text) };
    // The installation is part of the lookup along with the window, so the plugin passes only a
    // ref and the path comes from the registry's record.
    const { spooled: path, bytes, digest, name } = resources.recordOf(ownerId, source.resource, installationId);
    return { kind: 'snapshot', path, bytes, digest, name };
  }

  channels.handle(agentContentChannels.agentContentStage, (call, principal, taskId, source, slot, facts) => {
    const { actor, caller, current } = admitted(call, principal);
    // The digest that the plugin claims is renamed, to keep it apart from the snapshot's own
    // digest inside the source.
    const { trust, mediaType, digest: expectedDigest } = facts;
    // The source is resolved while the request is built, so a ref that cannot be resolved throws
    // before anything is staged.
    const request = { taskId, slot, trust, mediaType, expectedDigest, source: sourceFor(actor, source) };
    return content.stage(caller, request, current);
  });
  channels.handle(agentContentChannels.agentContentOpen, (call, principal, taskId, row) => {
    const { actor, caller, current } = admitted(call, principal);
    const { ownerId: windowOwnerId, installationId } = actor;
    // Given to the host as a callback, so the resource is made only when the host has the blob.
    // The ref goes out twice: as the value for the plugin, and in the read-back together with its
    // window.
    const publish = (blob: Parameters<PluginResourceRegistry['adoptTaskContent']>[2]) => {
      const resource = resources.adoptTaskContent(windowOwnerId, installationId, blob);
      return { value: resource, readBack: { windowOwnerId, resource } };
    };
    return content.openAsync(caller, taskId, row, publish, current);
  });
  // Content is named here by task and blob id, not by a ref, so the actor's window owner id is not
  // needed.
  channels.handle(agentContentChannels.agentContentRelease, (call, principal, taskId, blobId) => {
    const { caller, current } = admitted(call, principal);
    return content.release(caller, taskId, blobId, current);
  });
}
