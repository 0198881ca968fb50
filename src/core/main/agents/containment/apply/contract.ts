/** The journal by which changes reach the person's project, so that a crash leaves nothing that can't be mended. */
import type { AgentChangeSet, AgentFileImage } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { CaptureOptions, WorkspaceSnapshot } from '../snapshot/contract.ts';
import type { ApplyPublication } from './publication.ts';

/** The content that a target is expected to have; null where there may be no file. */
export type ApplyImage = Pick<AgentFileImage, 'digest' | 'executable' | 'link'> | null;

/** The directory that holds a target, as decimal texts. */
export interface ParentReceipt {
  readonly dev: string;
  readonly ino: string;
}

export interface ApplyOperation {
  readonly action: 'write' | 'remove';
  readonly path: string;
  readonly before: ApplyImage;
  readonly after: ApplyImage;
  readonly index: number;
  /** Names beside the target, for the step and for its reversal. */
  readonly temporary?: { readonly forward: string; readonly rollback: string };
  /** Written before the target is first touched. */
  readonly parent?: ParentReceipt;
  /** Another step removes the file or makes the file that stands in the place of the target's directory. */
  readonly isParentMade?: true;
  /** Of the file that the step replaces, removes or moves: what writes it again keeps them. */
  readonly access?: FileOwnership;
}

export interface FileOwnership {
  /** Permission bits. */
  readonly mode: number;
  readonly uid: number;
  readonly gid: number;
}

export type ApplyState = 'intent' | 'applying' | 'publishing' | 'applied' | 'rolled-back';

export interface ApplyJournal {
  readonly format: string;
  readonly attemptId: string;
  readonly key: string;
  readonly changeSetDigest: string;
  readonly operations: readonly ApplyOperation[];
  /** Steps that the last run finished. It only informs: what holds is what lies on the disk. */
  readonly completed: number;
  readonly state: ApplyState;
  readonly publication?: ApplyPublication;
}

export type RecoveryAction = 'finish-cleanup' | 'continue-apply' | 'rollback-apply' | 'discard';

export interface ApplyClassification {
  /** One for each operation. */
  readonly statuses: readonly ('done' | 'pending' | 'conflict')[];
  /** What can be done exactly. */
  readonly allowed: readonly RecoveryAction[];
}

interface ApplyRequest {
  readonly originRoot: string;
  readonly snapshot: WorkspaceSnapshot;
  readonly changeSet: Pick<AgentChangeSet, 'digest' | 'entries'>;
  /** By which the project is measured again. */
  readonly capture: CaptureOptions;
  readonly journalFile: string;
  readonly attemptId: string;
  readonly key: string;
  /** Called once, just before the first change of the project. */
  readonly beforeMutation?: () => unknown;
  readonly afterStep?: (index: number) => unknown;
}

/** The changes of the task's ledger that belong to the apply, and what writes them. Both or neither. */
type WithPublication =
  | { readonly publication: ApplyPublication; readonly beforeCommit: () => unknown }
  | { readonly publication?: undefined; readonly beforeCommit?: undefined };

export type ApplyInput = ApplyRequest & WithPublication;

export type ApplyErrorCode = 'workspace_apply_failed' | 'workspace_apply_conflict' | 'workspace_input_stale';

/** Why an apply, or its recovery, can't go on. */
export class WorkspaceApplyError extends Error {
  readonly code: ApplyErrorCode;

  constructor(code: ApplyErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export function refuseApply(code: ApplyErrorCode, message: string): never {
  throw new WorkspaceApplyError(code, message);
}

/** The disk is not what the apply expects. */
export function refuseConflict(message: string): never {
  refuseApply('workspace_apply_conflict', message);
}
