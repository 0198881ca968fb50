/** What a refactoring works on: an agent's copy of a project, and the language servers that serve the copy alone. */
import type { LeaseAnswer, LeaseFile, LeaseResourceEdit } from '#contracts/shared/ai-tasks/leases.ts';
import type { IdeVerification } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import type { DocumentLoan } from '../../../language-services/document-loans.ts';
import type { ChangedText } from '../verification/copy-diagnostics.ts';
import type { LeaseOwner } from '../../workspace/contract.ts';

/** The files of a copy. An agent's lease has them, and so has a copy that the host made for a check. */
export interface SnapshotFiles {
  readFile(owner: LeaseOwner, leaseId: string, path: string): Promise<LeaseAnswer<LeaseFile>>;
  writeFile(owner: LeaseOwner, leaseId: string, file: LeaseFile): Promise<LeaseAnswer<unknown>>;
  mutateSnapshotFile(owner: LeaseOwner, leaseId: string, edit: LeaseResourceEdit): Promise<LeaseAnswer<unknown>>;
}

export interface RefactoringExecution {
  readonly files: SnapshotFiles;
  readonly owner: LeaseOwner;
  readonly leaseId: string;
  /** The copy, as the language servers see it. */
  readonly root: string;
  /** The person's own project, which the result speaks of. */
  readonly originRoot: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly revision: string;
  readonly signal: AbortSignal;
  readonly isCurrent: () => boolean;
  /** Called after each change of the copy that is the refactoring's own, which ends the right to the copy as it was. */
  readonly changed: () => Promise<void>;
  readonly languages: DocumentLoan;
  /** Checks the copy as it stands. The tests and the build run only for the whole. */
  readonly verify: (changed: readonly ChangedText[], whole: boolean) => Promise<IdeVerification>;
}
