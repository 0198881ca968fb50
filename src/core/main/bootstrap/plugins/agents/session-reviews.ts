/*
 * Builds the ports through which sessions reach their project, and from them the orchestration of
 * workstreams and reviews. The project ports are made at once, while the orchestration waits for
 * the caller to hand in the session core. Both work on the same leases and the same ledger bridge,
 * and the orchestration in turn gives the ledgers its commit images.
 */
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { SessionCore, SessionOrchestration } from '../../../agents/sessions/service/contract.ts';
import type { AgentSessionRootPorts } from '../../../agents/sessions/service/root-ports.ts';
import { createAgentSessionOrchestrationComposition } from '../../../agents/sessions/workstreams/composition.ts';
import {
  createSessionProjectPorts,
  type SessionProjectPorts,
} from '../../../agents/workspace/project/session-ports.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import type { AgentContent } from './compose-agent-content.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';
import { agentWorkspaceStore } from './compose-agent-containment.ts';
import type { AgentWorkspaces } from './compose-agent-workspaces.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginHostServices } from '../feature.ts';

interface ReviewNeighbours {
  readonly ledgers: AgentLedgers;
  readonly content: AgentContent;
  readonly resources: PluginResources;
  readonly workspaces: AgentWorkspaces;
  readonly root: Pick<AgentSessionRootPorts, 'latest'>;
  readonly environment: SessionProjectPorts['environment'];
  readonly report: (code: string, error: unknown) => void;
}

/** The review of what sessions change, and the copies of the project in which they may work. */
export function composeSessionReviews(
  host: PluginHostServices,
  { ledgers, content, resources, workspaces, root, environment, report }: ReviewNeighbours,
) {
  const { contexts, history, manager, processes, userDataDirectory } = host;
  const { leases, capacity, refs, confirmReview } = workspaces;
  const journals = path.join(agentWorkspaceStore(userDataDirectory), 'reviews');
  // The directory must be there before a journal is written. An existing one is accepted, and the
  // private mode then applies just to directories that this call creates.
  mkdirSync(journals, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  const project = createSessionProjectPorts({
    ledger: ledgers.bridge,
    leases: async () => leases,
    plugins: manager,
    roots: resources.pluginRoots,
    // Asked anew at each call, so the answer follows the context of the running call; without a
    // context or a folder it is null.
    folder: () => contexts.current()?.folder ?? null,
    execute: processes.executeProcess,
    environment,
    // Without a sender the lookup goes by -1, and a caller that is not found becomes null.
    focusedCaller: () => root.latest(contexts.sender()?.id ?? -1) ?? null,
  });
  return {
    joinNativeWorkstream: project.joinNativeWorkstream,
    orchestration(core: SessionCore): SessionOrchestration {
      const orchestration = createAgentSessionOrchestrationComposition({
        core,
        ledger: ledgers.bridge,
        content: content.store,
        leases,
        capacity,
        history,
        // The key becomes the file name: key `abc` gives `abc.json` in the reviews directory.
        journalFile: (_group, key) => path.join(journals, `${key}.json`),
        project: project.project,
        resolveFileScope: project.resolveFileScope,
        actionWorkstreamIdentity: project.actionWorkstreamIdentity,
        // The names shift here: the lease's `windowOwnerId` is the `ownerId` of the published
        // reference, and the lease's `ownerId` is its `pluginId`. Swapping them would publish the
        // reference under the wrong owner.
        publishLease: ({ windowOwnerId: ownerId, ownerId: pluginId, installationId }, leaseId) => {
          const { handle, revision } = refs.publish({ ownerId, pluginId, installationId }, leaseId);
          return { handle, revision };
        },
        confirmReview,
        report,
      });
      // The images exist once the orchestration does, so the ledgers receive them here, before the
      // orchestration is handed out.
      ledgers.useCommitImages(orchestration.commitImages);
      return orchestration;
    },
  };
}
