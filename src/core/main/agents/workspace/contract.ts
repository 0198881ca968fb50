/**
 * Agents' workspaces, as other features of the host use them. Each attempt of an agent's task gets a lease: a durable
 * record of what it may read and change, and in most modes a private copy of the project. `AgentWorkspaceLeases` is
 * what to take; the records are the leases' own.
 */
import type { AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import type { IdePreparedEdit } from '#contracts/shared/ai-tasks/changes/prepared-edit.ts';
import type { RejectedChange } from '#contracts/shared/ai-tasks/changes/rejected-change.ts';
import type {
  LeaseAnswer,
  LeaseApplyRequest,
  LeaseBackend,
  LeaseCommitProposal,
  LeaseFile,
  LeaseMode,
  LeaseOpenRequest,
  LeasePushOutcome,
  LeasePushProposal,
  LeaseRecoveryAction,
  LeaseResourceEdit,
  LeaseState,
  LeaseTerminalLaunch,
  LeaseView,
} from '#contracts/shared/ai-tasks/leases.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ProcessJoin } from '../../terminal/pty/contract.ts';
import type { ApplyClassification, ApplyInput } from '../containment/apply/contract.ts';
import type { ApplyPublication } from '../containment/apply/publication.ts';
import type { CapacityRefusal } from '../containment/capacity/footprint.ts';
import type { VisibleReviewPrompt } from '../containment/review/change-review.ts';
import type { CaptureOptions, SnapshotBackend, WorkspaceSnapshot } from '../containment/snapshot/contract.ts';

/** One installation of a plugin. No other sees its leases. */
export interface LeaseOwner {
  readonly pluginId: string;
  readonly installationId: string;
}

export interface LeaseOrigin {
  /** The top folder of a Git working tree. */
  readonly originRoot: string;
  /** From `agentWorkspaceIdentity`, as the task names it. */
  readonly workspaceId: string;
}

/** The task and the attempt that a lease serves, under the ids that it was opened with. */
export interface LeaseIdentity {
  readonly taskId: string;
  readonly attemptId: string;
}

export type LeaseOperation = 'scan' | 'apply' | 'discard' | 'finish-cleanup';

export interface LeaseOutcome {
  readonly code: string;
  readonly detail: string;
}

/** An apply within a session that a crash may have stopped, with all that its settlement needs. */
export interface SessionCheckpointRecord {
  readonly originRoot: string;
  readonly journalFile: string;
  /** Absolute: where the images lie that the way back needs. */
  readonly generationRoot: string;
  readonly publication: ApplyPublication | null;
}

/** One lease, as it stands on the disk. */
export interface LeaseRecord {
  readonly format: string;
  readonly leaseId: string;
  readonly owner: LeaseOwner;
  readonly taskId: string;
  readonly attemptId: string;
  readonly workspaceId: string;
  readonly mode: LeaseMode;
  readonly backend: LeaseBackend;
  readonly state: LeaseState;
  readonly revision: number;
  readonly updatedAt: string;
  readonly automation: boolean;
  /** Its real path. */
  readonly originRoot: string;
  /** The very directory, as decimal texts. */
  readonly originIdentity: { readonly dev: string; readonly ino: string };
  readonly baseCommit: string;
  readonly readScope: readonly string[];
  readonly changePolicy: AgentChangePolicy | null;
  readonly generationId: string | null;
  readonly backendCatalogue: SnapshotBackend;
  /** Writes through the host's tools. A terminal's are not counted. */
  readonly writes: number;
  readonly intent: { readonly operation: LeaseOperation; readonly key: string | null } | null;
  readonly resumeOperation: string | null;
  readonly failurePhase?: 'scanning' | 'applying';
  readonly outcome: LeaseOutcome | null;
  readonly changeSet: AgentChangeSet | null;
  readonly rejected: {
    readonly code: string;
    readonly detail: string;
    readonly items: readonly RejectedChange[];
    readonly count: number;
  } | null;
  readonly recovery: ApplyClassification | null;
  readonly apply: {
    readonly key: string;
    readonly reviewedDigest: string;
    readonly revision: number;
    readonly outcome: 'applied' | null;
  } | null;
  readonly delivery?: {
    readonly commits: Readonly<Record<string, string>>;
    readonly pushes: Readonly<Record<string, string>>;
    /** Commits whose ref was about to be made. Only the ref tells whether it was. */
    readonly prepared?: Readonly<Record<string, string>>;
  };
  readonly containedAttemptId?: string;
  readonly workstreamId?: string | null;
  readonly sessionCheckpoint?: SessionCheckpointRecord | null;
  readonly sessionBaseline?: boolean;
}

/** What a tool of the IDE may do in a lease. Ask `isCurrent` before every use: any change of the lease ends it. */
export interface LeaseAuthority {
  readonly originRoot: string;
  readonly workspaceId: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly baseRevision: string;
  readonly mode: LeaseMode;
  readonly readScope: readonly string[];
  readonly writePolicy: AgentChangePolicy | null;
  readonly revision: number;
  readonly isCurrent: () => boolean;
}

/** The workspace whose changes a session's turns are told from. */
export interface SessionWorkspace {
  readonly snapshot: WorkspaceSnapshot;
  readonly mode: 'isolated' | 'direct';
  readonly generationsRoot: string;
  /** Equal exactly for leases on the same directory. */
  readonly originIdentity: string;
  readonly capture: CaptureOptions;
}

export interface SessionAttemptBinding extends LeaseIdentity {
  readonly workstreamId: string | null;
}

export interface SessionLeaseExpectation extends LeaseOrigin, LeaseIdentity {
  readonly mode: LeaseMode;
}

export interface BaselineRetirement extends LeaseOrigin {
  readonly liveTaskIds: readonly string[];
  readonly reachableGenerations: readonly string[];
  readonly endedAttemptIds?: readonly string[];
}

export type VerificationSubject = 'candidate' | 'baseline';

/** Ties a verifier's copy to the review that it is of. `digest` is over all other members. */
export interface LeaseVerificationReport {
  readonly format: string;
  readonly leaseId: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly subject: VerificationSubject;
  readonly generationId: string;
  readonly baseCommit: string;
  readonly baselineCommit: string;
  readonly readScopeDigest: string;
  readonly repositoryStateDigest: string;
  readonly policyDigest: string | null;
  readonly changeSetDigest: string | null;
  readonly reviewRevision: number;
  readonly treeDigest: string;
  readonly digest: string;
}

export interface VerificationCopy {
  readonly directory: string;
  readonly report: LeaseVerificationReport;
  /** Removes the copy. A second call answers the first one's end. */
  readonly release: () => Promise<void>;
}

/** A process in a lease's terminal, which the host can end. */
export interface InteractiveJoin extends ProcessJoin {
  spawnFailed(error: unknown): void;
  /** Ends the process, and resolves once that is certain. */
  stopAndJoin(): Promise<void>;
}

export interface LeaseSession {
  readonly cwd: string;
  readonly processJoin: InteractiveJoin;
}

export interface RedeemedLeaseLaunch {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env?: Environment;
  readonly processJoin: InteractiveJoin;
}

export interface LeaseApplyOptions {
  /** Asks the person about changes that need a look. Without it such changes are refused. */
  readonly confirmVisibleReview?: VisibleReviewPrompt | null;
  readonly workstreamId?: string;
}

export interface LeaseRecoveryReport {
  readonly settled: number;
  /** Generations that nobody can prove to be ours, and that stay. */
  readonly cleanupUncertain: readonly string[];
}

type Answer<Value> = Promise<LeaseAnswer<Value>>;

/**
 * All operations on leases. Those of one lease run one after another, each on the lease as the last one left it. Where
 * an owner is named, leases of others answer like leases that don't exist.
 */
export interface AgentWorkspaceLeases {
  open(owner: LeaseOwner, origin: LeaseOrigin, request: LeaseOpenRequest): Answer<LeaseView>;
  status(owner: LeaseOwner, leaseId: string): Answer<LeaseView>;
  /** The live lease of an attempt, for a plugin that was started anew. */
  reattach(owner: LeaseOwner, identity: LeaseIdentity): Answer<LeaseView>;
  close(owner: LeaseOwner, leaseId: string): Answer<LeaseView>;
  discard(owner: LeaseOwner, leaseId: string): Answer<LeaseView>;

  readFile(owner: LeaseOwner, leaseId: string, path: string): Answer<LeaseFile>;
  writeFile(owner: LeaseOwner, leaseId: string, file: LeaseFile): Answer<{ readonly created: boolean }>;
  mutateSnapshotFile(owner: LeaseOwner, leaseId: string, edit: LeaseResourceEdit): Answer<{ readonly mutated: true }>;

  scan(owner: LeaseOwner, leaseId: string): Answer<LeaseView>;
  preparedEdit(owner: LeaseOwner, leaseId: string, changeSetDigest: string): Answer<IdePreparedEdit>;
  apply(
    owner: LeaseOwner,
    leaseId: string,
    reviewed: LeaseApplyRequest,
    options?: LeaseApplyOptions,
  ): Answer<LeaseView>;
  /** Does one of the things that the view offers for an apply that was cut short. */
  resolveRecovery(owner: LeaseOwner, leaseId: string, action: LeaseRecoveryAction): Answer<LeaseView>;
  commit(owner: LeaseOwner, leaseId: string, proposal: LeaseCommitProposal): Answer<{ readonly commit: string }>;
  push(owner: LeaseOwner, leaseId: string, proposal: LeasePushProposal): Answer<{ readonly remoteCommit: string }>;
  /** What the remote holds after a push whose answer was lost. It never pushes. */
  reconcilePush(owner: LeaseOwner, leaseId: string, proposal: LeasePushProposal): Answer<LeasePushOutcome>;

  /** A copy for a verifier, which counts against the capacity until it is released. */
  verificationCopy(owner: LeaseOwner, leaseId: string, subject?: VerificationSubject): Answer<VerificationCopy>;

  /** Keeps a lease for a workstream. Until it is released, only that workstream can end or deliver it. */
  retainWorkstream(owner: LeaseOwner, leaseId: string, workstreamId: string): Answer<LeaseView>;
  /** Also of a lease that is closed by now. */
  releaseWorkstream(owner: LeaseOwner, leaseId: string, workstreamId: string): Answer<LeaseView>;
  discardWorkstream(owner: LeaseOwner, leaseId: string, workstreamId: string): Answer<LeaseView>;
  /** Lets the agent work on after a scan. What was scanned is dropped. */
  continueWorkstream(owner: LeaseOwner, leaseId: string, workstreamId: string): Answer<LeaseView>;
  /** Makes another attempt the one that the lease serves. Null for a lease that no workstream keeps. */
  bindWorkstreamAttempt(
    owner: LeaseOwner,
    leaseId: string,
    workstreamId: string | null,
    identity: LeaseIdentity,
  ): Answer<LeaseView>;

  /** Opens no terminal yet: answers a token that starts one, once. */
  openInteractive(leaseId: string, launch: LeaseTerminalLaunch): Answer<{ readonly runToken: string }>;
  consumeRunToken(runToken: string, expectedLeaseId?: string): Promise<RedeemedLeaseLaunch | null>;
  ownsRunToken(runToken: string): boolean;
  /** Whether a terminal works in the copy. */
  hasRuns(leaseId: string): boolean;
  /** For a program that the host itself has made ready: its terminal must follow the join, or tell it of the failure. */
  openSession(owner: LeaseOwner, leaseId: string): Answer<LeaseSession>;
  /** For host code alone: no plugin may see the directory. */
  runtimeDirectory(owner: LeaseOwner, leaseId: string): Answer<{ readonly directory: string }>;

  // The rest throws what it refuses, with the code as the message.

  /** The one live lease that a workstream keeps. */
  reattachWorkstream(owner: LeaseOwner, workstreamId: string): Promise<{ readonly lease: LeaseView } & LeaseOrigin>;
  /** What became of a workstream's copy; null while it has one. */
  workstreamEnd(owner: LeaseOwner, workstreamId: string): Promise<'applied' | 'gone' | null>;
  /** Ends the terminals of the lease that a workstream keeps. */
  joinWorkstreamRuns(owner: LeaseOwner, workstreamId: string): Promise<void>;

  assertSessionLease(owner: LeaseOwner, leaseId: string, expected: SessionLeaseExpectation): Promise<LeaseView>;
  sessionWorkstreamHolder(owner: LeaseOwner, leaseId: string): Promise<string | null>;
  sessionAttemptBinding(owner: LeaseOwner, leaseId: string): Promise<SessionAttemptBinding>;
  /** `directPolicy` serves leases without a policy of their own. */
  sessionWorkspace(
    owner: LeaseOwner,
    leaseId: string,
    directPolicy?: AgentChangePolicy | null,
  ): Promise<SessionWorkspace>;
  registerSessionBaseline(owner: LeaseOwner, leaseId: string, generationId: string): Promise<void>;
  /** Frees baselines that no stored task reaches, and answers how many. */
  retireSessionBaselines(owner: LeaseOwner, scope: BaselineRetirement): Promise<number>;
  /** Runs an apply of a session's review while the lease stands still. A crash within it is settled at the next start. */
  runSessionCheckpoint(
    owner: LeaseOwner,
    leaseId: string,
    input: ApplyInput,
    mutation: () => Promise<void>,
  ): Promise<void>;

  ideAuthority(owner: LeaseOwner, leaseId: string): Promise<LeaseAuthority>;
  ideVerificationAuthority(owner: LeaseOwner, leaseId: string, artifactDigest: string): Promise<LeaseAuthority>;

  /** Settles what a crash left. It runs once at the start, and all operations wait for it. */
  recover(): Promise<LeaseRecoveryReport>;
  /** Why this owner may begin no apply now, or null. */
  recoveryIssue(owner: LeaseOwner): Promise<CapacityRefusal | null>;
  liveGenerations(): readonly {
    readonly generationId: string;
    readonly origin: string;
    readonly readOnly?: boolean;
  }[];
}
