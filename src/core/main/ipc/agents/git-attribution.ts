/** Attributes a commit that the person makes in the open project to the agents' turns whose files it contains. */
import { delimiter, isAbsolute } from 'node:path';
import { createSnapshotGit } from '../../platform/process/tools/snapshot-git.ts';
import { AgentSessionLedgerBridge } from '../../agents/ledger/bridge/bridge.ts';
import type { CommitImageSource, LedgerOwner } from '../../agents/ledger/bridge/contract.ts';
import { headCommit, reviewCommit, type CommitRepository } from '../../agents/ledger/bridge/git-commit.ts';
import type { AgentLedgerStore } from '../../agents/ledger/store.ts';
import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import { resolveProcessExecutable } from '../../platform/process/tools/executable.ts';
import type { SpawnProcess } from '../../platform/process/supervised-child.ts';
import type { WindowWorkspaceContexts } from '../../workspace/contexts.ts';
import type { AttributeGitCommit } from '../terminal/native-contract.ts';

/**
 * The functions among these ports are asked again at each use, so that a change of project, plugin
 * or search path between two checks is noticed.
 */
export interface GitAttributionPorts {
  readonly ledgers: AgentLedgerStore;
  readonly contexts: Pick<WindowWorkspaceContexts, 'capture'>;
  readonly plugins: {
    readonly locations: { readonly projectKey: () => string };
    readonly agentLedgerOwners: () => readonly string[];
    readonly agentLedgerOwnerAdmitted: (pluginId: string) => boolean;
    readonly admittedManifest: (pluginId: string) => object | null;
    readonly knownInstallationIdentity: (pluginId: string) => string | null;
  };
  readonly images: CommitImageSource;
  readonly searchPath: () => string;
  readonly homeDirectory: string;
  readonly spawn?: SpawnProcess;
  readonly report: (error: unknown) => void;
}

/**
 * A new error for each throw, so that its stack shows the check that failed.
 */
const stale = (): Error => new Error('agent_commit_attribution_stale');

/**
 * Gives the path of Git or null. On a POSIX system a search path of "/usr/bin:.:bin" is cut down
 * to "/usr/bin"; empty entries go as well, since isAbsolute is false for them.
 */
async function findGit({ searchPath, homeDirectory }: GitAttributionPorts): Promise<string | null> {
  // A relative entry would find a program of the repository's own.
  const PATH = searchPath().split(delimiter).filter(isAbsolute).join(delimiter);
  // With no absolute entry left there is nothing to search, so the lookup is skipped. Otherwise it
  // runs from the home directory, not from the repository.
  return PATH === ''
    ? null
    : await resolveProcessExecutable('git', { cwd: homeDirectory, env: { ...process.env, PATH } });
}

/**
 * The function it returns is to be called before the commit, when it notes the current head. What
 * that call resolves to is called after the commit with its outcome, and compares the new head
 * with the noted one.
 */
export function createGitAttributionRootPorts(ports: GitAttributionPorts): AttributeGitCommit {
  const { ledgers, contexts, plugins, images, report } = ports;
  const bridge = new AgentSessionLedgerBridge(ledgers, images);

  const prepare: AttributeGitCommit = async (page, rootPath, signal, assertCurrent) => {
    const frame = contexts.capture(page);
    // Runs inside the captured frame, because the port takes no page and would otherwise depend on
    // whichever context is current after an await.
    const projectKeyNow = (): string => frame.run(() => plugins.locations.projectKey());
    const projectKey = projectKeyNow();
    const isStored = (ownerId: string): boolean => ledgers.readProject(ownerId, projectKey).text !== null;
    // Only owners with a stored ledger for this project count. Two names are enough to tell none,
    // one and several apart.
    const [ownerId, another] = frame.run(() => plugins.agentLedgerOwners().filter(isStored));
    // With two candidates nothing says whose turns the commit belongs to, so neither gets it.
    if (ownerId === undefined || another !== undefined) return null;
    // A pair that pins the plugin: the manifest object and the installation's identity. The values
    // taken now are the ones that every later check compares against.
    const identityOf = () =>
      frame.run(() => [plugins.admittedManifest(ownerId), plugins.knownInstallationIdentity(ownerId)] as const);
    const [manifest, installation] = identityOf();
    if (manifest === null || installation === null) return null;

    // Repeated after the awaits, since the window, project or plugin may have changed meanwhile.
    // It throws instead of returning false, so no step after it can run on stale facts.
    const check = (): void => {
      frame.assertCurrent();
      assertCurrent();
      const [manifestNow, installationNow] = identityOf();
      const isSame = manifestNow === manifest && installationNow === installation && projectKeyNow() === projectKey;
      const isAdmitted = frame.run(() => plugins.agentLedgerOwnerAdmitted(ownerId));
      if (signal.aborted || page.destroyed || !isSame || !isAdmitted) throw stale();
    };
    check();
    // The commit must be made in the folder that the window shows; a window without a folder has
    // nothing to attribute.
    if (frame.folder === null || !isSameFsPath(rootPath, frame.folder)) return null;
    const executable = await findGit(ports);
    if (executable === null) return null;
    const { homeDirectory: home, spawn } = ports;
    const git = createSnapshotGit({ executable, home, ...(spawn && { spawn }) });
    const repository: CommitRepository = { git, root: rootPath, signal };
    // The head before the commit. It must be read here, since afterwards it could not be told
    // whether a new commit was made.
    const before = await headCommit(repository);
    check();
    // A failed commit resolves without touching the ledger.
    return (succeeded) => (succeeded ? record({ ownerId, projectKey }, repository, before, check) : Promise.resolve());
  };

  // Compares the head with the earlier one, narrows the new commit to paths that the agents'
  // reviews name, and writes the matching rows. A check follows each read, so the last one stands
  // directly before the write.
  async function record(
    owner: LedgerOwner,
    repository: CommitRepository,
    before: string | null,
    check: () => void,
  ): Promise<void> {
    const sha = await headCommit(repository);
    check();
    // Success alone is not proof of a new commit: the head may be missing or unchanged.
    if (sha === null || sha === before) return;
    const groups = bridge.reviews.list(owner.ownerId, owner.projectKey);
    // The paths of all review groups are merged into one set, so a file named by several turns is
    // looked at once.
    const paths = new Set(groups.flatMap(({ files }) => files.map(({ path }) => path)));
    const review = await reviewCommit(repository, before, sha, (path) => paths.has(path));
    check();
    const rows = await bridge.captureReviewed(owner, review);
    check();
    await bridge.recordCommit(owner, sha, rows);
  }

  // Attribution must not make the commit itself fail. An error while preparing is reported and
  // becomes null, like the cases with nothing to attribute; an error while recording is reported
  // by the catch on the returned function.
  return async (...commit) => {
    try {
      const finish = await prepare(...commit);
      return finish && ((succeeded) => finish(succeeded).catch(report));
    } catch (error) {
      report(error);
      return null;
    }
  };
}
