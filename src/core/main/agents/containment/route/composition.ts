/** Puts together what runs agents in a sandbox on this machine. */
import { mkdir, realpath } from 'node:fs/promises';
import { release } from 'node:os';
import path from 'node:path';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { type ContainedProbes, defaultContainedProbes } from '../backends/process-probes.ts';
import type { AgentWorkspaceSharedCapacity } from '../capacity/shared-capacity.ts';
import type { ContainmentBackend } from '../../../platform/containment/contract.ts';
import { ContainedAgentLauncher } from '../launch/launcher.ts';
import type { ContainmentPolicy } from '../launch/policy.ts';
import { ContainmentQuarantineStore } from '../launch/quarantine.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import type { ContainedAgents, ContainedRoute } from './contract.ts';
import { ContainedAgentRoute } from './route.ts';

/**
 * What the surrounding program supplies. The backend and Git come as functions, so neither is
 * looked up while the composition is being created.
 */
export interface ContainedAgentOptions {
  readonly root: string;
  /** Asked at every launch. */
  readonly backend: () => ContainmentBackend | null;
  readonly policy: ContainmentPolicy;
  readonly sharedCapacity: AgentWorkspaceSharedCapacity;
  readonly platform?: NodeJS.Platform;
  /** The path of the person's Git, or null. */
  readonly findGit: () => string | null;
  /** With this directory as its home. */
  readonly createGit: (executable: string, home: string) => Promise<SnapshotGit>;
  readonly probes?: ContainedProbes;
}

/**
 * Creates the quarantine and the launcher at once, but leaves the route until someone first asks
 * for it. The quarantine is therefore available even on a machine where no route can be built.
 */
export function createContainedAgentComposition(options: ContainedAgentOptions): ContainedAgents {
  const { root, backend, policy, sharedCapacity, platform = process.platform } = options;
  const quarantine = new ContainmentQuarantineStore(path.join(root, 'quarantine.json'));
  const { tree, descriptors } = options.probes ?? defaultContainedProbes(platform);
  // The backend is handed over as the function itself, not its result, so a change of backend
  // reaches later launches.
  const launcher = new ContainedAgentLauncher({ policy, backend, quarantine, tree, descriptors, platform });

  // Without Git this ends before anything is created on the disk.
  async function build(): Promise<ContainedRoute | null> {
    const found = options.findGit();
    if (found === null) return null;
    const home = path.join(root, 'git-home');
    // The directory must be there before Git is set up with it as its home.
    await mkdir(home, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    // Links are resolved first, so Git is created with the real path of the program. A path that
    // doesn't exist throws here.
    const git = await options.createGit(await realpath(found), home);
    // Shares the launcher's process probe, so both look at process trees in the same way.
    return new ContainedAgentRoute({ root, git, launcher, tree, platform, osBuild: release, sharedCapacity });
  }

  let built: Promise<ContainedRoute | null> | undefined;
  // The promise is stored, not its result, so calls that arrive during the build share it and only
  // one route comes into being. A failed build turns into null and is kept as well: later calls
  // get the same null without another attempt.
  const route = (): Promise<ContainedRoute | null> => (built ??= build().catch(() => null));
  return Object.freeze({
    route,
    quarantine,
    // Builds the route if nobody has yet, and answers null when there is none.
    recover: async () => (await route())?.recover() ?? null,
  });
}
