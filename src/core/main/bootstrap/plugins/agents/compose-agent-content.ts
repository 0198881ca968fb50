/*
 * Sets up the store for what agents' tasks produce and connects it to the window channels, to the
 * scope of the open project and to a worker thread. Each call over the channels is authorized
 * twice over, by the owner of the ledgers and by the running actor. On start, the references that
 * the ledgers still hold are read and handed to recovery. Content of a window is forgotten when
 * its owner is released, and the thread ends at shutdown.
 */
import { statfsSync } from 'node:fs';
import path from 'node:path';
import { ALWAYS_CURRENT } from '../../../agents/content/currency.ts';
import { AgentTaskContentHost } from '../../../agents/content/host.ts';
import { useTaskContentThread } from '../../../agents/content/programs/run.ts';
import { createAgentProjectScope, type AgentProjectScope } from '../../../agents/content/project-scope.ts';
import { AgentTaskContentStore } from '../../../agents/content/store.ts';
import { preparePrivateDirectory } from '../../../filesystem/private-directory.ts';
import { registerAgentContentIpc, type OpenedContent } from '../../../ipc/agents/register-agent-content-ipc.ts';
import type { HostFeature } from '../../feature.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginHostServices } from '../feature.ts';

/** Transcripts and reviews take `store` from here, with the namespace of their task. */
export interface AgentContent extends HostFeature {
  readonly store: AgentTaskContentStore;
  readonly content: AgentTaskContentHost<OpenedContent>;
  readonly projectScope: AgentProjectScope;
}

export function composeAgentContent(
  host: PluginHostServices,
  { ledgers, authorizeOwner, projectKey }: AgentLedgers,
  { pluginResources: resources, pluginRoots: roots, actors }: PluginResources,
): AgentContent {
  const root = preparePrivateDirectory(path.join(host.userDataDirectory, 'agent-content'));
  // The store calls this to measure the disk. Blocks are turned into bytes: with `bavail` 1000 and
  // `bsize` 4096 it reports 4,096,000 free bytes. `bavail` leaves out blocks reserved for
  // privileged users, so free space can be less than the disk's unused space.
  const store = new AgentTaskContentStore(root, (directory) => {
    const { bavail, blocks, bsize } = statfsSync(directory);
    return { freeBytes: bavail * bsize, capacityBytes: blocks * bsize };
  });
  const content = new AgentTaskContentHost<OpenedContent>({
    store,
    closeReadBack: ({ windowOwnerId, resource }) => resources.close(windowOwnerId, resource),
    onDispatchedEffect: (owner) => host.plugins.onDispatchedEffect(owner),
  });
  registerAgentContentIpc(host.channels, {
    content,
    resources,
    projectKey,
    authorize(call, principal) {
      authorizeOwner(call.page, principal);
      const actor = actors.running(call, principal);
      // Replaces the actor's own check, so it has to come after the spread in the returned object.
      // A later call of it repeats both checks, and either of them can throw.
      const assertCurrent = (): void => {
        actor.assertCurrent();
        authorizeOwner(call.page, principal);
      };
      return { ...actor, assertCurrent };
    },
  });
  const endThread = useTaskContentThread(host.worker('task-content'));
  return {
    store,
    content,
    projectScope: createAgentProjectScope({
      projectKey,
      activeFolder: () => host.contexts.current()?.folder ?? null,
      windowOwners: () => host.registry.list().map(({ page }) => host.windowOwnerId(page)),
      // A root whose path is null is dropped from the list instead of appearing as a gap.
      rootsOf: (ownerId) => roots.list(ownerId).flatMap((ref) => roots.pathOf(ownerId, ref) ?? []),
    }),
    async onStarted() {
      // The references have to be complete before recovery begins, as it works from them. A
      // failure to read them rejects the start and recovery is not run.
      await content.recover(await ledgers.storedContentReferences(), ALWAYS_CURRENT);
    },
    release: { agentTaskContent: ({ ownerId }) => content.forgetWindow(ownerId) },
    shutdown: { lifecycle: endThread },
  };
}
