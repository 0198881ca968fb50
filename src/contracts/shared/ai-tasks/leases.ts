/**
 * An agent's own workspace for one attempt, as plugins and windows know it: a lease that the host keeps, of which they
 * hold a ref, and never a path.
 */
import type { RejectedChange } from './changes/rejected-change.ts';
import type { AgentChangePolicy } from './changes/policy.ts';
import type { RenderedReview } from './changes/rendered-review.ts';

/**
 * "isolated" is a private copy that the agent may change, "read-only" a copy that it may not, and "direct" the project
 * itself.
 */
export const AGENT_WORKSPACE_LEASE_MODES = Object.freeze(['isolated', 'read-only', 'direct'] as const);
export type LeaseMode = (typeof AGENT_WORKSPACE_LEASE_MODES)[number];

/** "contained" leases follow an attempt that the host runs in a sandbox, with a copy of its own. */
export type LeaseBackend = 'host' | 'contained';

export type LeaseState =
  | 'preparing'
  | 'ready'
  | 'running'
  | 'scanning'
  | 'awaiting-review'
  | 'applying'
  | 'applied'
  | 'discarding'
  | 'discarded'
  | 'recovery-required'
  | 'cleanup-uncertain'
  | 'closed';

/** What can be done about an apply that was cut short. */
export type LeaseRecoveryAction = 'finish-cleanup' | 'continue-apply' | 'rollback-apply' | 'discard';

export interface LeaseView {
  readonly leaseId: string;
  readonly mode: LeaseMode;
  readonly backend: LeaseBackend;
  readonly state: LeaseState;
  /** One more with every change of the lease. An apply names the one that was reviewed. */
  readonly revision: number;
  /** Why the lease stands as it does, after a failure or a refusal. */
  readonly code: string | null;
  readonly detail: string | null;
  readonly resumeOperation: string | null;
  readonly review: (RenderedReview & { readonly changeSetDigest: string }) | null;
  readonly rejected: {
    readonly code: string;
    readonly items: readonly RejectedChange[];
    readonly count: number;
  } | null;
  /** What the owner may do about an apply that was cut short. */
  readonly recovery: readonly LeaseRecoveryAction[] | null;
  readonly applied: boolean;
}

export interface LeaseFailure {
  readonly ok: false;
  readonly code: string;
  readonly detail: string;
}
export type LeaseAnswer<Value> = { readonly ok: true; readonly value: Value } | LeaseFailure;

export interface LeaseOpenRequest {
  readonly taskId: string;
  readonly attemptId: string;
  readonly mode: LeaseMode;
  /** "git:" and the full id of the commit that the project stands on. */
  readonly baseRevision: string;
  /** Nobody watches the attempt. */
  readonly automation: boolean;
  /** Patterns of what the agent may read; everything when absent. */
  readonly readScope?: readonly string[];
  readonly writePolicy?: AgentChangePolicy | null;
}

export interface LeaseFile {
  readonly path: string;
  readonly content: string;
}

/** What a refactoring does to files beside their text. */
export type LeaseResourceEdit =
  | { readonly kind: 'create' | 'delete'; readonly path: string }
  | { readonly kind: 'rename'; readonly path: string; readonly newPath: string };

/** The review that an apply carries out. The same key again answers what the first call did. */
export interface LeaseApplyRequest {
  readonly revision: number;
  readonly reviewedDigest: string;
  readonly idempotencyKey: string;
}

/** A reviewed change set as a commit on a branch, and as a push of it. */
export interface LeaseCommitProposal {
  /** The same proposal again answers what the first one made. */
  readonly proposalDigest: string;
  /** Of the reviewed change set. */
  readonly artifactDigest: string;
  readonly branch: string;
  readonly refMode: 'create-branch' | 'update-remote-branch';
  readonly message: string;
  readonly workstreamId?: string;
}

export interface LeasePushProposal {
  readonly proposalDigest: string;
  readonly artifactDigest: string;
  readonly branch: string;
  readonly refMode: 'create-branch' | 'update-remote-branch';
  readonly commit: string;
  readonly remote: string;
  readonly remoteRef: string;
  /** What the remote branch held at the review, when that branch is to move. */
  readonly expectedRemoteCommit?: string;
}

export interface LeasePushOutcome {
  readonly outcome: 'succeeded' | 'not_found' | 'unknown';
  readonly remoteCommit: string | null;
}

/** An agent's tool in a terminal of its workspace, which the person sees. */
export interface LeaseTerminalLaunch {
  /** Absolute. */
  readonly command: string;
  readonly args: readonly string[];
  /** Below the workspace, which is also the default. */
  readonly relativeCwd?: string;
  readonly env?: Readonly<Record<string, string>>;
}
