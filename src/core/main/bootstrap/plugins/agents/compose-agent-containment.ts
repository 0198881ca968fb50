/*
 * Wires the sandbox for agents: one store directory, one shared count of capacity, a finder and a
 * maker of Git, and the containment backend of the platform. The backend port goes to the manager
 * first, then the composition is built around it. Recovery of earlier attempts starts at once, and
 * the composition is attached to the manager without waiting for it. `findGit` and `createGit` go
 * both into the composition and out to the caller, so that both use the same Git. Shutdown waits
 * for the recovery promise.
 */
import path from 'node:path';
import { containmentBackendFor } from '../../../agents/containment/backends/backend.ts';
import { createContainmentProbes } from '../../../agents/containment/backends/probes.ts';
import type { CapacityStore } from '../../../agents/containment/capacity/held.ts';
import { AgentWorkspaceSharedCapacity } from '../../../agents/containment/capacity/shared-capacity.ts';
import { PLUGIN_CONTAINMENT_POLICY } from '../../../agents/containment/launch/policy.ts';
import { createContainedAgentComposition } from '../../../agents/containment/route/composition.ts';
import type { ContainedAgents } from '../../../agents/containment/route/contract.ts';
import { queryGlobalExcludesFile } from '../../../agents/containment/snapshot/excludes-file.ts';
import { createSnapshotGit, type SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import { findExecutableSync } from '../../../platform/process/tools/executable.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** What runs agents in a sandbox, and what the leases of their copies share with it. */
export interface AgentContainment extends HostFeature {
  /** Counts the copies and unfinished applies of all agents, whoever runs them. */
  readonly sharedCapacity: AgentWorkspaceSharedCapacity;
  readonly containedAgents: ContainedAgents;
  /** Never rejects. */
  readonly recovery: Promise<unknown>;
  readonly findGit: () => string | null;
  /** Git with a home of its own: nothing that the person has set up runs while a project is copied. */
  readonly createGit: (executable: string, home: string) => Promise<SnapshotGit>;
}

export function agentWorkspaceStore(userDataDirectory: string): string {
  return path.join(userDataDirectory, 'agent-workspaces');
}

export function agentContainmentStore(userDataDirectory: string): string {
  return path.join(userDataDirectory, 'agent-containment');
}

/** All that holds copies of projects for agents. */
export function agentCapacityStores(userDataDirectory: string): readonly CapacityStore[] {
  // Both directories count towards one capacity, each with its own kind of record. For `/data`
  // these are `/data/agent-workspaces` with leases and `/data/agent-containment` with attempts. A
  // new place for copies has to be added here to be counted.
  return [
    { root: agentWorkspaceStore(userDataDirectory), records: 'leases' },
    { root: agentContainmentStore(userDataDirectory), records: 'attempts' },
  ];
}

export function composeAgentContainment(host: PluginHostServices): AgentContainment {
  const { manager, person, processes, userDataDirectory } = host;
  const root = agentContainmentStore(userDataDirectory);
  const sharedCapacity = new AgentWorkspaceSharedCapacity(agentCapacityStores(userDataDirectory));
  // PATH is put together anew on each call, so a later change of the variables takes effect. The
  // `cwd` is the root of the file system, `/` for `/data/agent-containment`, which keeps the
  // lookup independent of the directory in which the process runs.
  const findGit = (): string | null => {
    const searchPath = person.user.pathWithUserToolDirectories(person.variables['PATH']);
    return findExecutableSync('git', { cwd: path.parse(root).root, env: { PATH: searchPath } });
  };
  const createGit = async (executable: string, home: string): Promise<SnapshotGit> => {
    // The order matters: the excludes file is queried once the login shell has been asked, and it
    // has to be known before the Git is made, because it is passed in as an option. If either step
    // rejects, no Git is made.
    await person.loginShellAsked();
    const excludesFile = await queryGlobalExcludesFile(executable, processes.executeProcess);
    return createSnapshotGit({ executable, home, excludesFile, spawn: processes.spawnSupervisedProcess });
  };
  const probes = createContainmentProbes();
  // The same `probes` object serves every call of the port, while the backend itself is chosen
  // when someone asks for it.
  manager.usePorts({ containmentBackend: () => containmentBackendFor(process.platform, probes) });
  const containedAgents = createContainedAgentComposition({
    root,
    // Goes through the manager, and so through the port set above, instead of holding on to one
    // backend.
    backend: () => manager.containmentBackend(),
    policy: PLUGIN_CONTAINMENT_POLICY,
    sharedCapacity,
    findGit,
    createGit,
  });
  // Both outcomes are handled here, since shutdown and callers wait for this promise. A failed
  // recovery is logged and then counts as settled.
  const recovery = containedAgents.recover().then(
    (report) => {
      // A missing report counts as zero and ends quietly. With two uncertain cleanups there is a
      // single failure report whose message starts with "2", not one report for each.
      const count = report?.cleanupUncertain.length ?? 0;
      if (count === 0) return;
      const code = 'agent_generation_cleanup_uncertain';
      host.reportFailure({
        ownerId: 'main:agents:containment',
        operationId: 'agent.containment.recover',
        code,
        message: `${count} contained agent generation(s) have no matching receipt`,
        error: new Error(code),
      });
    },
    (error: unknown) => console.error('[agents] contained attempt recovery failed:', error),
  );
  manager.attachContainedAgents(containedAgents);
  return {
    sharedCapacity,
    containedAgents,
    recovery,
    findGit,
    createGit,
    shutdown: { lifecycle: () => recovery },
  };
}
