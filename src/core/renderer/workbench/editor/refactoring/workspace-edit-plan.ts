/*
 * Checks a workspace edit of unknown shape and turns it into files with their changes and a list
 * of steps in order. The planner walks through the edit once and keeps track of which file stands
 * at which path at that point, so that later parts find the right file after renames. Text edits
 * of a file gather in one step, and an operation on the file after them closes it to further text.
 * Sorting and the search for overlaps wait until everything is read. Any refusal is thrown from
 * deep inside and becomes the answer at the entry point.
 */
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import { retargetPath } from '#core/shared/files/moved-path.ts';
import type { TextEdit, TextPosition } from '#core/shared/text/text-edits.ts';
import type { PlannedChange, PlannedFile, PlanStep, ResourceOperation, WorkspaceEditPlan } from './contract.ts';
import { MAX_WORKSPACE_EDIT_CHANGES, MAX_WORKSPACE_EDIT_FILES } from './limits.ts';
import { isWithin } from './touched-paths.ts';

export type PlanRefusal = 'invalid' | 'too-large';

export interface PlanPorts {
  /** The path that a document's URI names; null for one that is no file. */
  toPath(uri: string): string | null;
  comparablePath(path: string): string;
}

type Fields = Readonly<Record<string, unknown>>;

class RefusedEdit extends Error {
  readonly refusal: PlanRefusal;

  constructor(refusal: PlanRefusal) {
    super(refusal);
    this.refusal = refusal;
  }
}

/**
 * Turns a workspace edit in the form of the language server protocol into a plan. The edit may come from anywhere: a
 * malformed one, or one that contradicts itself, is refused whole.
 */
export function planWorkspaceEdit(edit: unknown, ports: PlanPorts): WorkspaceEditPlan | PlanRefusal {
  try {
    // The constructor belongs inside the try as well, since it refuses an edit that is no record.
    return new Planner(edit, ports).plan();
  } catch (error) {
    if (error instanceof RefusedEdit) return error.refusal;
    // Anything but a refusal is an error of the program and goes on to the caller.
    throw error;
  }
}

interface OpenFile {
  filePath: string;
  initialPath?: string | undefined;
  mayCreate: boolean;
  readonly changes: PlannedChange[];
  /** Its text edits have their step. Those that come after a later operation would mean another text. */
  text: 'none' | 'open' | 'closed';
}

class Planner {
  readonly #edit: Fields;
  readonly #ports: PlanPorts;
  readonly #annotations: Fields;
  readonly #files: OpenFile[] = [];
  readonly #steps: PlanStep[] = [];
  /** The files by the path that each has at this point of the edit. */
  readonly #standing = new Map<string, OpenFile>();
  /** So far, the latest first. What is renamed may be a folder. */
  readonly #renames: { readonly path: string; readonly newPath: string; readonly newKey: string }[] = [];
  /**
   * Counts text edits and operations together, and gives them their ids.
   */
  #changes = 0;
  #needsConfirmation = false;
  #resourceOperations = 0;

  constructor(edit: unknown, ports: PlanPorts) {
    this.#edit = fields(edit);
    this.#ports = ports;
    this.#annotations = fields(this.#edit['changeAnnotations'] ?? {});
  }

  plan(): WorkspaceEditPlan {
    const { changes, documentChanges } = this.#edit;
    // Where both forms are present, documentChanges counts and changes is not looked at.
    if (documentChanges !== undefined)
      for (const change of list(documentChanges)) this.#addDocumentChange(fields(change));
    else for (const [uri, edits] of Object.entries(fields(changes ?? {}))) this.#addTextEdits(uri, list(edits));
    return {
      files: this.#files.map(finishFile),
      steps: this.#steps,
      needsConfirmation: this.#needsConfirmation,
      resourceOperations: this.#resourceOperations,
    };
  }

  #addDocumentChange(change: Fields): void {
    if (change['kind'] === undefined) {
      this.#addTextEdits(fields(change['textDocument'])['uri'], list(change['edits']));
    } else this.#addOperation(change);
  }

  #addTextEdits(uri: unknown, edits: readonly unknown[]): void {
    const file = this.#fileAt(this.#path(uri));
    if (file.text === 'closed') throw new RefusedEdit('invalid');
    // The step takes its place at the first edit of the file. Further edits before an operation
    // join it without a step of their own.
    if (file.text === 'none') this.#steps.push({ kind: 'text', file: this.#files.indexOf(file) });
    file.text = 'open';
    for (const edit of edits) {
      if (!isTextEdit(edit)) throw new RefusedEdit('invalid');
      this.#noteAnnotation(edit);
      this.#addChange(file, { range: edit.range, newText: edit.newText });
    }
  }

  #addOperation(change: Fields): void {
    const { kind } = change;
    const { overwrite, ignoreIfExists, ignoreIfNotExists, recursive } = fields(change['options'] ?? {});
    const flags = {
      overwrite: overwrite === true,
      ignoreIfExists: ignoreIfExists === true,
      ignoreIfNotExists: ignoreIfNotExists === true,
      recursive: recursive === true,
    };
    this.#noteAnnotation(change);
    this.#resourceOperations++;
    if (kind === 'rename') {
      const [path, newPath] = [this.#path(change['oldUri']), this.#path(change['newUri'])];
      // Looked up under the old path before the files move, so that the operation belongs to the
      // file that travels.
      const file = this.#fileAt(path);
      this.#moveFiles(path, newPath);
      this.#addOperationStep(file, { kind, path, newPath, ...flags });
    } else if (kind === 'create' || kind === 'delete') {
      const path = this.#path(change['uri']);
      const file = this.#fileAt(path);
      if (kind === 'create') {
        // A file is created with its text, which edits of an earlier one at its path would spoil.
        if (file.text !== 'none' && !flags.ignoreIfExists) throw new RefusedEdit('invalid');
        file.mayCreate = true;
      }
      this.#addOperationStep(file, { kind, path, ...flags });
    } else throw new RefusedEdit('invalid');
  }

  #moveFiles(path: string, newPath: string): void {
    const from = this.#key(path);
    const newKey = this.#key(newPath);
    // Collected and removed before anything is set again. Otherwise a rename of /p/a to /p/a/b
    // could delete an entry that it had just placed.
    const moved = [...this.#standing].filter(([key]) => isWithin(key, from));
    for (const [key] of moved) this.#standing.delete(key);
    for (const [key, file] of moved) {
      // Renaming /p/b to /p/c takes the key /p/b/x to /p/c/x.
      this.#standing.set(newKey + key.slice(from.length), file);
      // Without text so far, the file is planned at its new path, and the first path it had is
      // kept through further renames. With text, its step comes before the rename, so the path
      // stays where those edits apply, and later ones are refused.
      if (file.text === 'none') {
        file.initialPath ??= file.filePath;
        file.filePath = retargetPath(file.filePath, path, newPath);
      } else file.text = 'closed';
    }
    this.#renames.unshift({ path, newPath, newKey });
  }

  /** Where a file stood before the renames so far. */
  #originOf(filePath: string): string {
    let origin = filePath;
    let key = this.#key(filePath);
    // Goes back from the latest rename. After a became b and b became c, /p/c/x leads to /p/b/x
    // and then to /p/a/x. This serves files first named after a folder above them was renamed.
    for (const { path, newPath, newKey } of this.#renames) {
      if (!isWithin(key, newKey)) continue;
      origin = retargetPath(origin, newPath, path);
      key = this.#key(origin);
    }
    return origin;
  }

  #addOperationStep(file: OpenFile, resource: ResourceOperation): void {
    // A file that has no text yet stays open to it, so edits may follow its creation or rename.
    if (file.text === 'open') file.text = 'closed';
    // An operation is a change too, with an empty edit at the start of the file. That gives it an
    // id and counts it against the limit.
    const changeId = this.#addChange(file, { range: { start: FILE_START, end: FILE_START }, newText: '' }, resource);
    this.#steps.push({ kind: 'resource', file: this.#files.indexOf(file), changeId, resource });
  }

  #addChange(file: OpenFile, edit: TextEdit, resource?: ResourceOperation): string {
    // The change that reaches the limit still passes; the next one refuses the whole edit.
    if (++this.#changes > MAX_WORKSPACE_EDIT_CHANGES) throw new RefusedEdit('too-large');
    const id = String(this.#changes);
    file.changes.push({ id, edit, resource });
    return id;
  }

  #fileAt(path: string): OpenFile {
    const key = this.#key(path);
    let file = this.#standing.get(key);
    if (file) return file;
    if (this.#files.length === MAX_WORKSPACE_EDIT_FILES) throw new RefusedEdit('too-large');
    const origin = this.#originOf(path);
    // Left undefined for a file that no rename has moved.
    const initialPath = origin === path ? undefined : origin;
    file = { filePath: path, initialPath, mayCreate: false, changes: [], text: 'none' };
    this.#files.push(file);
    this.#standing.set(key, file);
    return file;
  }

  #noteAnnotation({ annotationId }: { readonly annotationId?: unknown }): void {
    if (typeof annotationId !== 'string') return;
    // An id without a valid annotation is passed over and doesn't refuse the edit.
    if (annotationOf(this.#annotations[annotationId])?.needsConfirmation) this.#needsConfirmation = true;
  }

  #path(uri: unknown): string {
    const path = typeof uri === 'string' ? this.#ports.toPath(uri) : null;
    if (path === null) throw new RefusedEdit('invalid');
    return path;
  }

  #key(path: string): string {
    return this.#ports.comparablePath(path);
  }
}

const FILE_START: TextPosition = { line: 0, character: 0 };

/**
 * Puts operations first in their given order, then the text edits by position. Once sorted,
 * comparing neighbours is enough to find any overlap: 0:0 to 0:5 followed by 0:3 to 0:8 is
 * refused, while a second edit that starts at 0:5 passes.
 */
function finishFile({ filePath, initialPath, mayCreate, changes }: OpenFile): PlannedFile {
  const operations = changes.filter(({ resource }) => resource);
  const edits = changes.filter(({ resource }) => !resource).toSorted(byPlace);
  for (const [index, { edit }] of edits.entries()) {
    const before = edits[index - 1]?.edit.range.end;
    if (before && comparePositions(edit.range.start, before) < 0) throw new RefusedEdit('invalid');
  }
  return { filePath, initialPath, mayCreate, changes: [...operations, ...edits] };
}

/** Text inserted where another edit begins comes before it. */
function byPlace({ edit: one }: PlannedChange, { edit: other }: PlannedChange): number {
  // An insertion at 0:4 must precede a replacement of 0:4 to 0:6. The other way round, it would
  // start before the end at 0:6 and be refused as an overlap. Two insertions at one place keep
  // their order, as the sort is stable.
  return comparePositions(one.range.start, other.range.start) || Number(isInsertion(other)) - Number(isInsertion(one));
}

function isInsertion({ range }: TextEdit): boolean {
  return comparePositions(range.start, range.end) === 0;
}

function comparePositions(one: TextPosition, other: TextPosition): number {
  // Lines decide first: 1:0 comes after 0:9. Characters count when the lines are equal.
  return one.line - other.line || one.character - other.character;
}

function isTextEdit(value: unknown): value is TextEdit & { readonly annotationId?: unknown } {
  if (!isRecord(value) || typeof value['newText'] !== 'string' || !isRecord(value['range'])) return false;
  const { start, end } = value['range'];
  // An empty range is allowed, as an insertion; one that ends before it starts is not.
  return isPosition(start) && isPosition(end) && comparePositions(start, end) <= 0;
}

interface ChangeAnnotation {
  readonly label: string;
  readonly needsConfirmation: boolean;
  readonly description?: string;
}

function annotationOf(value: unknown): ChangeAnnotation | null {
  // Without a label it is no annotation, and its wish for confirmation doesn't count.
  if (!isRecord(value) || typeof value['label'] !== 'string') return null;
  const { label, needsConfirmation, description } = value;
  return {
    label,
    needsConfirmation: needsConfirmation === true,
    ...(typeof description === 'string' ? { description } : {}),
  };
}

function isPosition(value: unknown): value is TextPosition {
  return isRecord(value) && isWholeNumber(value['line']) && isWholeNumber(value['character']);
}

/**
 * Refuses null as well, so callers put an empty record in place of an optional member that is
 * absent.
 */
function fields(value: unknown): Fields {
  if (!isRecord(value)) throw new RefusedEdit('invalid');
  return value;
}

function list(value: unknown): readonly unknown[] {
  if (!Array.isArray(value)) throw new RefusedEdit('invalid');
  return value;
}
