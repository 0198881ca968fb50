/** Ties the current artifact to the configuration and the commit that produced it. */
import type {
  PerformanceGitChange,
  PerformanceProfileFact,
  ProfileEvidenceAnswer,
  ProfileEvidenceRequest,
  ProfileMetadata,
} from '#contracts/shared/developer/profiling/evidence.ts';
import type { SnapshotGit } from '../../../../platform/process/tools/snapshot-git.ts';
import type { ProfileArtifact } from '../contract.ts';
import type { ProfileRunOwner } from '../runs/run-owner.ts';
import type { PerformanceBaselineStore } from './baseline-store.ts';
import { performanceGitChanges } from './git-changes.ts';
import type { ProfileFactTask } from './profile-fact.ts';

type EvidenceOwner = Pick<ProfileRunOwner, 'configurationId' | 'gitRevision' | 'read'>;
/** Throws once the request is no longer current. */
type Current = () => void;
type FactOf = (task: ProfileFactTask) => Promise<PerformanceProfileFact>;

export interface ProfileEvidencePorts {
  readonly workspaceRoot: (requested: string) => string | null;
  readonly workspaceAttachment: (root: string) => object | null;
  readonly profilesFor: (root: string) => ProfileRunOwner;
  readonly profileGit: () => Pick<SnapshotGit, 'run'>;
  readonly baselines: PerformanceBaselineStore;
  readonly factOf: FactOf;
  /** Aborts with this life of the page. */
  readonly signal: AbortSignal;
}

/**
 * Built by `#answer` only after the request has passed its checks, so the work never sees a
 * project that is not open or a digest that does not match.
 */
interface Subject {
  readonly root: string;
  readonly owner: ProfileRunOwner;
  readonly current: Current;
  readonly metadata: ProfileMetadata;
}

const STALE = 'The profile is no longer the current one';

/**
 * Reads the artifact along with the two ids that describe it. The ids are taken before the read
 * and compared after it, so the bytes of one run are not paired with the configuration or commit
 * of another. `current` is asked again after each await, because the request may have gone stale
 * in the meantime.
 */
async function readEvidence(owner: EvidenceOwner, current: Current): Promise<[ProfileMetadata, ProfileArtifact]> {
  current();
  const { configurationId, gitRevision } = owner;
  const artifact = await owner.read();
  current();
  // With revision r1 before the read and r2 after it this is false, and the bytes just read are
  // dropped.
  const isOfOneRun = owner.configurationId === configurationId && owner.gitRevision === gitRevision;
  if (!artifact || !configurationId || !gitRevision || !isOfOneRun) {
    throw new Error('Profile configuration/revision evidence is unavailable');
  }
  // The revision is the SHA-256 of the content, as 64 hex digits, so equal bytes have an equal
  // revision whichever run left them.
  const digest = await crypto.subtle.digest('SHA-256', artifact.bytes as Uint8Array<ArrayBuffer>);
  current();
  return [{ configurationId, gitRevision, artifactRevision: Buffer.from(digest).toString('hex') }, artifact];
}

export async function currentProfileMetadata(owner: EvidenceOwner, current: Current): Promise<ProfileMetadata> {
  return (await readEvidence(owner, current))[0];
}

/**
 * Reads and hashes the artifact itself instead of taking metadata from the caller, so the origin
 * in the fact describes the very bytes the fact was made from.
 */
export async function currentProfileEvidence(
  root: string,
  owner: EvidenceOwner,
  current: Current,
  factOf: FactOf,
): Promise<PerformanceProfileFact> {
  const [metadata, artifact] = await readEvidence(owner, current);
  const fact = await factOf({ ...artifact, origin: { projectId: root, ...metadata } });
  // Making the fact may take long; one whose profile was replaced meanwhile is dropped here.
  current();
  return fact;
}

/** Answers a window's performance assistant, and only about the very bytes that the window shows. */
export class ProfileEvidence {
  readonly #ports: ProfileEvidencePorts;

  constructor(ports: ProfileEvidencePorts) {
    this.#ports = ports;
  }

  metadata(request: ProfileEvidenceRequest) {
    return this.#answer(request, ({ metadata: { configurationId, gitRevision } }) => ({
      configurationId,
      gitRevision,
    }));
  }

  readBaseline(request: ProfileEvidenceRequest) {
    // Looked up by project and configuration, not by commit, so a run at a later commit still
    // finds the baseline of an earlier one.
    return this.#answer(request, ({ root, metadata }) => ({
      baseline: this.#ports.baselines.read(root, metadata.configurationId),
    }));
  }

  saveBaseline(request: ProfileEvidenceRequest) {
    return this.#answer(request, async ({ root, owner, current }) => {
      // This is a second read of the artifact, after the one in `#answer`. If the owner's identity
      // has changed in between, `current` throws and nothing is saved.
      await this.#ports.baselines.save(await currentProfileEvidence(root, owner, current, this.#ports.factOf), current);
      return {};
    });
  }

  /** Since the baseline; none without one. */
  gitChanges(request: ProfileEvidenceRequest) {
    return this.#answer<{ changes: PerformanceGitChange[] }>(request, async ({ root, metadata, current }) => {
      const baseline = this.#ports.baselines.read(root, metadata.configurationId);
      // Without a baseline there is no commit to start from, so the answer is a successful empty
      // list and git is not run.
      if (baseline === null) return { changes: [] };
      const git = this.#ports.profileGit();
      // The baseline's own commit is excluded. If both revisions are the same commit, the range is
      // empty and so is the list.
      return { changes: await performanceGitChanges(git, root, baseline.gitRevision, metadata.gitRevision, current) };
    });
  }

  /**
   * The one way into all four requests: it finds the project, pins what counts as current,
   * compares the digest and then runs the work. Whatever throws on the way becomes an answer with
   * a reason, so callers get no rejected promise.
   */
  async #answer<Members extends object>(
    request: ProfileEvidenceRequest,
    work: (subject: Subject) => Members | Promise<Members>,
  ): Promise<ProfileEvidenceAnswer<Members>> {
    const { workspaceRoot, workspaceAttachment, profilesFor, signal } = this.#ports;
    try {
      const root = workspaceRoot(request.workspaceRoot);
      if (root === null) throw new Error('The requested project is not open');
      const owner = profilesFor(root);
      // Both are taken before the first await and compared by identity afterwards. Another
      // attachment object for the same root counts as stale, even if the path has not changed.
      const [attachment, identity] = [workspaceAttachment(root), owner.evidenceIdentity];
      const current = (): void => {
        const isSame = !signal.aborted && workspaceAttachment(root) === attachment;
        if (!isSame || owner.evidenceIdentity !== identity) throw new Error(STALE);
      };
      const metadata = await currentProfileMetadata(owner, current);
      // The request names the digest of the bytes that its window shows. After a newer run with
      // other bytes the two differ, and the window is told so instead of getting an answer about a
      // profile it does not show.
      if (metadata.artifactRevision !== request.artifactRevision) throw new Error(STALE);
      return { ok: true, ...(await work({ root, owner, current, metadata })) };
    } catch (error) {
      return { ok: false, reason: (error as Error).message };
    }
  }
}
