import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { LineEnding } from '#core/shared/text/line-endings.ts';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import type { EditorHandle, TextMark } from '../contract.ts';
import type { IdePlanOptions } from './plan/contract.ts';

/** One create, rename or delete that an edit asks for. */
export interface ResourceOperation {
  readonly kind: 'create' | 'rename' | 'delete';
  readonly path: string;
  /** For a rename alone. */
  readonly newPath?: string | undefined;
  readonly overwrite: boolean;
  readonly ignoreIfExists: boolean;
  readonly ignoreIfNotExists: boolean;
  /** Deletes a folder that is not empty, too. */
  readonly recursive: boolean;
}

/** What a person can check or leave out: one replacement of text, or one operation on a file. */
export interface PlannedChange {
  /** Unique within the plan. */
  readonly id: string;
  readonly edit: TextEdit;
  /** Makes the row stand for an operation; its edit is empty. */
  readonly resource?: ResourceOperation | undefined;
}

export interface PlannedFile {
  /** The path that the text edits apply to. */
  readonly filePath: string;
  /** The path that the file has before the same edit renames it. */
  readonly initialPath?: string | undefined;
  /** The edit creates the file, so that it need not be there. */
  readonly mayCreate: boolean;
  /** In the order of the text. */
  readonly changes: readonly PlannedChange[];
}

/** What happens to the file of this index, in turn: all its text edits at once, or one operation. */
export type PlanStep =
  | { readonly kind: 'text'; readonly file: number }
  | {
      readonly kind: 'resource';
      readonly file: number;
      readonly changeId: string;
      readonly resource: ResourceOperation;
    };

export interface WorkspaceEditPlan {
  readonly files: readonly PlannedFile[];
  readonly steps: readonly PlanStep[];
  /** The edit itself asks for a person's consent. */
  readonly needsConfirmation: boolean;
  readonly resourceOperations: number;
}

/** A whole file as the host found it on disk. */
export type DiskFile = NonNullable<Awaited<ReturnType<HostApi['readFileSnapshot']>>>;

export type FileMutation = Parameters<HostApi['mutateFileResource']>[0];

export interface FileBaseline {
  /** The text that the person sees, with line feeds only: of an open editor, else of the disk. */
  readonly content: string;
  readonly disk: DiskFile;
}

export interface DiskIdentity {
  readonly revision: string;
  readonly encoding: FileEncoding;
  readonly eol: LineEnding;
}

/** A file whose text an edit changed. Both texts have the file's own line endings. */
export interface FileSnapshot {
  readonly filePath: string;
  readonly before: string;
  readonly after: string;
  /** For a file in an editor both are the file on disk, which the edit left alone. */
  readonly diskBefore: DiskIdentity;
  readonly diskAfter: DiskIdentity;
}

export interface TextEffect {
  readonly kind: 'text';
  readonly file: FileSnapshot;
}

export interface ResourceEffect {
  readonly kind: 'resource';
  readonly request: FileMutation;
  /** What stood at the path before. */
  readonly source: DiskFile | null;
  /** What a rename replaced. */
  readonly target: DiskFile | null;
  /** What the operation left at its destination. */
  readonly after: DiskFile | null;
  /** The folders that came with it, the innermost first. */
  readonly madeFolders: readonly string[];
}

/** A folder went to another place with everything in it. */
export interface MoveEffect {
  readonly kind: 'move';
  readonly path: string;
  readonly newPath: string;
  /** The folders that came with it, the innermost first. */
  readonly madeFolders: readonly string[];
}

/** A file or folder went to the trash. */
export interface RemovalEffect {
  readonly kind: 'removal';
  readonly path: string;
  /** By which the host brings it back. */
  readonly id: string;
}

/** A file or folder that an edit changed, where it is now. */
export interface TouchedFile {
  readonly filePath: string;
}

/** One thing that an edit did, in a form that can be taken back. */
export type WorkspaceEffect = TextEffect | ResourceEffect | MoveEffect | RemovalEffect;

/** How edits reach the files and editors of the window. */
export interface WorkspaceReviewWriter {
  editorsForPath(path: string): readonly EditorHandle[];
  /** Brings unsaved text of the file that waits in a tab nobody looked at into an editor. */
  loadUnsaved(path: string): Promise<void>;
  readFileSnapshot(path: string): Promise<DiskFile | null>;
  writeFile: HostApi['writeFile'];
  mutateFileResource(request: FileMutation): Promise<void>;
  entryAt(path: string): Promise<'file' | 'folder' | null>;
  /** Never replaces anything at the new path. */
  rename: HostApi['rename'];
  removeEntry: HostApi['removeEntry'];
  restoreEntry: HostApi['restoreEntry'];
  /** A file or folder was created, renamed or deleted: tabs follow. */
  fileResourceApplied(request: Pick<FileMutation, 'kind' | 'path' | 'newPath'>): void;
  /** Saves wait for the end of this. */
  whileFilesChange<Result>(change: () => Promise<Result>): Promise<Result>;
  /** The editors of a file show its saved text again: nothing is left to save. */
  savedTextShown(path: string, disk: DiskFile): void;
  /** The same text for every spelling of one path. */
  comparablePath(path: string): string;
  /** The line ending of new files. */
  defaultEol(): LineEnding;
  notify(message: string, isError?: boolean): void;
}

export interface ReviewOption {
  readonly id: string;
  readonly label: string;
  readonly primary?: boolean;
}

export interface ReviewQuestion {
  readonly title: string;
  readonly details: string;
  readonly options: readonly ReviewOption[];
  readonly dismissId: string;
  readonly dismissLabel: string;
}

/** Answers the id of the chosen option, or the dismiss id. */
export type Ask = (question: ReviewQuestion) => Promise<string>;

/**
 * How an edit ended: with all checked changes in place, with some of them because other files had changed, with none
 * because of a failure, or with none because the person or a newer edit ended the review.
 */
export type ReviewOutcome = 'applied' | 'conflict' | 'failed' | 'cancelled';

export type EditSource = 'refactor' | 'code-action' | 'server';

/** What was checked about an edit before it came here. */
export interface Verification {
  readonly status: 'passed' | 'failed' | 'unverified';
  readonly summary: string;
}

/** A file as an agent saw it when it made an edit; null for one that was not there. */
export interface ComputedBaseline {
  readonly filePath: string;
  readonly content: string | null;
}

export interface RenamedFile {
  readonly oldPath: string;
  readonly newPath: string;
}

/**
 * The text of a file in an editor that an edit was made for: null for one that is not known any more, and undefined for the
 * present one.
 */
export type MadeFor = (path: string) => TextMark | null | undefined;

/** An edit that was asked for again, while the person could type on. */
export interface ComputedEdit {
  readonly edit: unknown;
  readonly madeFor?: MadeFor | undefined;
}

export interface ReviewOptions {
  /** The title of the review, and of the record by which the edit can be taken back. */
  readonly label: string;
  readonly source?: EditSource | undefined;
  /** Shows the review even where the edit would be applied at once. */
  readonly forcePreview?: boolean | undefined;
  /** The person agreed beforehand to edits of this sort: it is applied at once, unless it asks for consent itself. */
  readonly consented?: boolean | undefined;
  readonly verification?: Verification | undefined;
  /** The texts that the edit was made for, by comparable path; the others are read. `recompute` may bring newer ones. */
  readonly baselines?: ReadonlyMap<string, FileBaseline | null> | undefined;
  /** The edit is carried over what was typed since. */
  readonly madeFor?: MadeFor | undefined;
  /** What an agent made the edit for. If one file is not that any more, nothing can be applied. */
  readonly computedBaselines?: readonly ComputedBaseline[] | undefined;
  /** Makes the review one of a plan: the person selects steps, not single changes. */
  readonly idePlan?: IdePlanOptions | undefined;
  /** The files whose renaming the edit follows. */
  readonly renamedFiles?: readonly RenamedFile[] | undefined;
  /** Computes the edit anew from the present files. */
  readonly recompute?: (() => Promise<ComputedEdit | null>) | undefined;
  /** Runs once everything is written; when it fails, the edit is taken back. */
  readonly afterApply?:
    | ((result: { readonly complete: boolean; readonly verified: boolean }) => Promise<void>)
    | undefined;
  /** Moves the file without the edit's other changes. */
  readonly moveOnly?: (() => Promise<boolean>) | undefined;
  /** A further step of the undo. */
  readonly undoOperation?: (() => Promise<void>) | undefined;
}

export interface ReviewPresenter {
  /** Brings the review into sight. */
  reveal(): void;
  choose: Ask;
}

/** The pending review or its state changed, or what can be taken back. */
export type ReviewTopic = 'review' | 'history';
