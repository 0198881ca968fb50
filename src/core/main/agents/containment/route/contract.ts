/** Contained attempts: each is one run of an agent without a window, in a sandbox and a private copy of the project. */
import type { AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import type { RejectedChange } from '#contracts/shared/ai-tasks/changes/rejected-change.ts';
import type { RecoveryAction } from '../apply/contract.ts';
import type { AppliedAttempt } from '../apply/settlement.ts';
import type { ContainmentProfile } from '../launch/contract.ts';
import type { ContainedTermination } from '../launch/launcher.ts';
import type { ContainedDispatch } from '../launch/model-channel.ts';
import type { ContainmentQuarantine } from '../launch/quarantine.ts';
import type { ContainedReviewEntry } from '../review/change-review.ts';
import type { ContainedVerifier, VerificationResult } from './verification.ts';

export const CONTAINED_ATTEMPT_FORMAT = 'agent-contained-attempt@1';

export type ContainedAttemptState =
  | 'admitted'
  | 'running'
  | 'verifying'
  | 'awaiting-review'
  | 'scan-refused'
  | 'applying'
  | 'applied'
  | 'recovery-required'
  | 'interrupted'
  | 'discarded';

/** After these an attempt holds nothing. */
export const TERMINAL: readonly ContainedAttemptState[] = ['applied', 'interrupted', 'discarded'];

/** The program of an agent, and what it may reach. */
export interface ContainedRuntime {
  readonly profile: ContainmentProfile;
  readonly operationId: string;
  readonly runtimeId: string;
  /** Host folders that it is started from, read-only. On Linux the first one stands for "/usr". */
  readonly runtimeClosure: readonly string[];
  readonly executable: string;
  readonly argv: readonly string[];
  readonly operationEnv: Readonly<Record<string, string>>;
  readonly deadlineMs: number;
  /** How it reaches its model: "none", "host-model-gateway", or "ambient-cli-session", which no sandbox can have. */
  readonly auth: string;
}

export interface ContainedAdmission {
  readonly attemptId: string;
  readonly taskId: string;
  readonly mode: 'isolated' | 'read-only';
  readonly originRoot: string;
  readonly baseCommit: string;
  readonly readScope?: readonly string[];
  readonly changePolicy: AgentChangePolicy | null;
  /** Further host folders that the program may read. */
  readonly sealedInputs?: readonly string[];
  readonly runtime: ContainedRuntime;
}

export interface VerificationRow {
  readonly id: string;
  readonly result: VerificationResult | null;
}

/** One attempt, as it stands on the disk. */
export interface ContainedAttemptRecord extends AppliedAttempt, Required<ContainedAdmission> {
  readonly format: string;
  readonly state: ContainedAttemptState;
  readonly generationId: string;
  /** While a run is under way. The id is null until the system has given one. */
  readonly process: { readonly pid: number | null; readonly label: string } | null;
  readonly changeSet: AgentChangeSet | null;
  readonly rejected: {
    readonly code: string;
    readonly items: readonly RejectedChange[];
    readonly count: number;
  } | null;
  readonly verifications: readonly VerificationRow[];
}

export interface ContainedAgentView {
  readonly attemptId: string;
  readonly state: ContainedAttemptState;
  readonly code: string | null;
  readonly detail: string | null;
  readonly review: { readonly changeSetDigest: string; readonly entries: readonly ContainedReviewEntry[] } | null;
  readonly rejected: ContainedAttemptRecord['rejected'];
  readonly verifications: readonly VerificationResult[];
  readonly recovery: readonly RecoveryAction[] | null;
}

export interface ContainedRunOutput {
  readonly termination: ContainedTermination;
  readonly exitCode: number | null;
  readonly stdout: Uint8Array;
  readonly stderr: Uint8Array;
}

export type ContainedAnswer =
  | { readonly ok: true; readonly view: ContainedAgentView; readonly output?: ContainedRunOutput }
  | { readonly ok: false; readonly code: string; readonly detail: string; readonly view?: ContainedAgentView };

export interface ContainedRunOptions {
  /** For the agent's standard input. */
  readonly prompt?: string;
  readonly maxOutputBytes?: number;
  readonly signal?: AbortSignal;
  readonly dispatch?: ContainedDispatch;
  readonly beforeSpawn?: () => unknown;
}

export interface ContainedApplyOptions {
  /** The same key again answers what the first call did. */
  readonly key: string;
  readonly reviewedDigest: string;
  /** Called once, just before the first change of the project. */
  readonly beforeMutation?: () => unknown;
}

export interface ContainedRecoveryReport {
  readonly settled: number;
  /** Copies that nobody can prove to be ours, and that stay. */
  readonly cleanupUncertain: readonly string[];
}

/** What leases and whoever runs agents without a window take. */
export interface ContainedRoute {
  admit(request: ContainedAdmission): Promise<ContainedAnswer>;
  run(attemptId: string, options?: ContainedRunOptions): Promise<ContainedAnswer>;
  /** Runs a check of the reviewed tree, without network, in a copy that is thrown away. */
  verify(attemptId: string, verifier: ContainedVerifier, signal?: AbortSignal): Promise<ContainedAnswer>;
  apply(attemptId: string, options: ContainedApplyOptions): Promise<ContainedAnswer>;
  inspect(attemptId: string): Promise<ContainedAgentView | null>;
  discard(attemptId: string): Promise<ContainedAnswer>;
  resolveRecovery(attemptId: string, action: RecoveryAction): Promise<ContainedAnswer>;
  /** Settles what a crash left. What another running host works with is left alone. */
  recover(): Promise<ContainedRecoveryReport>;
}

/** What the composition of contained agents gives to others. */
export interface ContainedAgents {
  /** Null on a machine without Git. */
  route(): Promise<ContainedRoute | null>;
  readonly quarantine: ContainmentQuarantine;
  /** Settles what a crash left. */
  recover(): Promise<ContainedRecoveryReport | null>;
}
