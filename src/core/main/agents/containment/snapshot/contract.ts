/** What the copies of a project are made of, in which agents work. */
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import type { AgentFileImage } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';

export interface CaptureLimits {
  /** Files of one capture. */
  readonly entries: number;
  readonly fileBytes: number;
  /** Of all files together. */
  readonly totalBytes: number;
  /** Tries of a capture under which the project changes. */
  readonly captureAttempts: number;
}

/** Names the form of the snapshots. A stored one of another form is not trusted. */
export type SnapshotBackend = Readonly<Record<string, string | number>>;

export interface ManifestEntry extends AgentFileImage {
  /** Portable, and relative to the project's root. */
  readonly path: string;
}

export interface SnapshotManifest {
  /** In ascending code-unit order of their paths. */
  readonly entries: readonly ManifestEntry[];
  readonly repositoryState: { readonly head: string } & Readonly<Record<string, unknown>>;
  /** Differs once HEAD, the index, untracked or deleted entries, or what Git ignores, differ. */
  readonly repositoryStateDigest: string;
  /** Differs once a file that the capture admits differs. */
  readonly readScopeDigest: string;
  readonly backendCatalogue: SnapshotBackend;
  /** Differs once a file differs whose name not every system can have. Those stay out of the entries. */
  readonly unnamed?: string;
}

/** The absolute paths of one private copy with all that belongs to it. */
export interface GenerationLayout {
  readonly id: string;
  readonly root: string;
  /** The copy itself, with a repository of its own. */
  readonly workspace: string;
  /** The home and temporary directory of what runs in it. */
  readonly home: string;
  readonly temp: string;
  /** Files by their digest: as the project had them, and as the agent left them. */
  readonly baseline: string;
  readonly staged: string;
  readonly gitDir: string;
}

export interface GenerationReceipt {
  readonly format: string;
  readonly id: string;
  readonly kind: 'snapshot' | 'verification';
  /** The lease, attempt or session that it was made for. */
  readonly attemptId: string;
  readonly createdAt: string;
  /** The very directory that the receipt was written for, as decimal texts. */
  readonly dev: string;
  readonly ino: string;
}

export interface WorkspaceSnapshot {
  readonly layout: GenerationLayout;
  readonly receipt: GenerationReceipt;
  readonly manifest: SnapshotManifest;
  /** The commit of the private repository that holds exactly the manifest. */
  readonly baselineCommit: string;
  /** `origin` is the device and inode of the captured directory. Empty in a snapshot that was measured again. */
  readonly identities: Readonly<Record<string, string>>;
}

export interface CaptureOptions {
  /** Absolute. Also the workspace of a generation, to measure that. */
  readonly originRoot: string;
  readonly baseCommit: string;
  readonly readScope: readonly string[];
  readonly changePolicy: AgentChangePolicy | null;
  readonly git: SnapshotGit;
  /** Also symbolic links, as where they lead. Never for a copy: none may reach an agent there. */
  readonly hasLinks?: boolean;
  readonly limits?: CaptureLimits;
  readonly signal?: AbortSignal;
}

/** A capture into a new generation. */
export interface SnapshotAdmission extends CaptureOptions {
  /** The directory "generations" of a store. */
  readonly storeRoot: string;
  readonly attemptId: string;
  /** Answers an ISO time. */
  readonly now: () => string;
  /** Nothing in the copy may be written. */
  readonly isReadOnly?: boolean;
}
