/**
 * An agent's own workspace for one attempt, as plugins and windows know it: a lease that the host keeps, of which they
 * hold a ref, and never a path.
 */
import type { RejectedChange } from './changes/rejected-change.ts';
import {
  listOf,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '../records/shapes.ts';
import type { AgentChangePolicy } from './changes/policy.ts';
import type { RenderedReview } from './changes/rendered-review.ts';

/** The host bounds the bytes. */
const MAX_LEASE_FILE_CHARS = 4 * 1024 * 1024;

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

const isLine = text(1, 1024);

export const isLeaseFile = shape({
  path: text(1, 4096),
  content: text(0, MAX_LEASE_FILE_CHARS),
});
export type LeaseFile = Tested<typeof isLeaseFile>;

/** What a refactoring does to files beside their text. */
export type LeaseResourceEdit =
  | { readonly kind: 'create' | 'delete'; readonly path: string }
  | { readonly kind: 'rename'; readonly path: string; readonly newPath: string };

/** The review that an apply carries out. The same key again answers what the first call did. */
export const isLeaseApplyRequest = shape({
  revision: wholeNumber(1),
  reviewedDigest: isLine,
  idempotencyKey: isLine,
});
export type LeaseApplyRequest = Tested<typeof isLeaseApplyRequest>;

const DELIVERY = {
  /** The same proposal again answers what the first one made. */
  proposalDigest: isLine,
  /** Of the reviewed change set. */
  artifactDigest: isLine,
  branch: isLine,
  refMode: oneOf('create-branch', 'update-remote-branch'),
};

/** A reviewed change set as a commit on a branch, and as a push of it. */
export const isLeaseCommitProposal = shape({
  ...DELIVERY,
  message: text(0, 64 * 1024),
  workstreamId: optional(isLine),
});
export type LeaseCommitProposal = Tested<typeof isLeaseCommitProposal>;

export const isLeasePushProposal = shape({
  ...DELIVERY,
  commit: isLine,
  remote: isLine,
  remoteRef: isLine,
  /** What the remote branch held at the review, when that branch is to move. */
  expectedRemoteCommit: optional(isLine),
});
export type LeasePushProposal = Tested<typeof isLeasePushProposal>;

export interface LeasePushOutcome {
  readonly outcome: 'succeeded' | 'not_found' | 'unknown';
  readonly remoteCommit: string | null;
}

/** An agent's tool in a terminal of its workspace, which the person sees. */
export const isLeaseTerminalLaunch = shape({
  /** Absolute. */
  command: text(1, 4096),
  args: listOf(text(0, 32 * 1024), 0, 256),
  /** Below the workspace, which is also the default. */
  relativeCwd: optional(text(1, 4096)),
  env: optional(recordOf(textLike(/^[A-Za-z_][A-Za-z0-9_]*$/, 128), text(0, 32 * 1024), 64)),
});
export type LeaseTerminalLaunch = Tested<typeof isLeaseTerminalLaunch>;

export const isLeaseRecoveryAction = oneOf('finish-cleanup', 'continue-apply', 'rollback-apply', 'discard');
