import { isolateHistory } from '@codemirror/commands';
import type { TransactionSpec } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { normalizeEol } from '#core/shared/text/line-endings.ts';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import { editorTextOf } from '../base/text/file-content.ts';
import { fileTextOf, setOddBreaks } from '../base/text/line-breaks.ts';
import { changeInPlaces, textChanges } from '../base/text/text-changes.ts';
import type { TextMark } from '../contract.ts';
import { currentFileBaseline, diskIdentity, isSavedAs } from './baselines.ts';
import { carriedEdits } from './carried-edits.ts';
import type { FileBaseline, FileSnapshot, WorkspaceReviewWriter } from './contract.ts';
import { textEditsToChanges } from './text-edits.ts';

/** A file is not what the person saw any more: it is left alone. */
export class ChangedFileError extends Error {
  override readonly name = 'ChangedFileError';

  constructor() {
    super(t('refactorPreview.refusedChanged'));
  }
}

/** Whether a file, on disk and in every editor, still is what the person saw. */
export function isUnchanged(
  writer: WorkspaceReviewWriter,
  path: string,
  seen: FileBaseline | null,
  now: FileBaseline | null,
): boolean {
  if (!seen || !now) return seen === now;
  const isSameFile = seen.disk.revision === now.disk.revision || isSavedAs(now, seen.disk);
  return isSameFile && isShown(writer, path, seen.content) && now.content === seen.content;
}

/** Whether every editor of a file shows this text; true for a file without an editor. */
function isShown(writer: WorkspaceReviewWriter, path: string, text: string): boolean {
  return writer.editorsForPath(path).every((editor) => editor.getDoc() === text);
}

export interface FileEdits {
  readonly filePath: string;
  readonly edits: readonly TextEdit[];
  readonly baseline: FileBaseline;
  /** What the edits were made for, where they may be carried over what was typed since. */
  readonly text?: TextMark | undefined;
}

/**
 * Makes the edits in one file: in its editors, where the person saves them, or on disk where it has none. Rejects, with
 * nothing changed, when the file is not as the baseline has it.
 */
export async function writeFileEdits(
  writer: WorkspaceReviewWriter,
  { filePath, edits, baseline, text }: FileEdits,
  publishBefore?: number,
): Promise<FileSnapshot> {
  const { disk } = baseline;
  if (writer.editorsForPath(filePath).length > 0) {
    const present = await currentFileBaseline(writer, filePath);
    const editors = writer.editorsForPath(filePath);
    const content = text && editors[0] ? editors[0].getDoc() : baseline.content;
    if (!present || !isUnchanged(writer, filePath, { ...baseline, content }, present)) throw new ChangedFileError();
    if (editors[0]) {
      const carried = text ? carriedEdits(edits, text, editors[0].view.state.doc) : edits;
      if (!carried) throw new ChangedFileError();
      const before = editors[0].getFileText(disk.eol);
      for (const { view } of editors) {
        dispatchStep(view, { changes: textEditsToChanges(view.state.doc, carried), userEvent: 'input.workspaceEdit' });
      }
      const identity = diskIdentity(present.disk);
      const after = editors[0].getFileText(disk.eol);
      return { filePath, before, after, diskBefore: identity, diskAfter: identity };
    }
  }
  // The edits were made for unsaved text that somebody discarded meanwhile.
  if (baseline.content !== normalizeEol(disk.content, 'lf')) throw new ChangedFileError();
  const { text: onDisk, oddBreaks } = editorTextOf(disk.content, disk.eol);
  const changes = textEditsToChanges(onDisk, edits);
  const after = fileTextOf(changes.apply(onDisk), oddBreaks.map(changes), disk.eol);
  const { contentRevision } = await writer.writeFile(filePath, after, {
    expectedRevision: disk.revision,
    encoding: disk.encoding,
    ...(publishBefore === undefined ? {} : { publishBefore }),
  });
  const diskBefore = diskIdentity(disk);
  return {
    filePath,
    before: disk.content,
    after,
    diskBefore,
    diskAfter: { ...diskBefore, revision: contentRevision },
  };
}

/** Whether a file can be put back: it holds what the edit left there, or its earlier text already. */
export function canRestore(
  writer: WorkspaceReviewWriter,
  { filePath, before, after, diskAfter }: FileSnapshot,
  now: FileBaseline | null,
): boolean {
  if (!now || now.disk.encoding !== diskAfter.encoding) return false;
  return [after, before].some((text) => holds(writer, filePath, text, now));
}

function holds(writer: WorkspaceReviewWriter, filePath: string, text: string, { content }: FileBaseline): boolean {
  const shown = normalizeEol(text, 'lf');
  return content === shown && isShown(writer, filePath, shown);
}

/**
 * Puts back a file's text from before an edit. Rejects, with nothing changed, when somebody changed it since. For a file
 * that was just seen to be restorable, its revision spares reading it again.
 */
export async function restoreSnapshot(
  writer: WorkspaceReviewWriter,
  snapshot: FileSnapshot,
  seenRevision?: string,
): Promise<void> {
  const { filePath, before, diskBefore } = snapshot;
  if (seenRevision !== undefined && writer.editorsForPath(filePath).length === 0) {
    await writer.writeFile(filePath, before, { expectedRevision: seenRevision, encoding: diskBefore.encoding });
    return;
  }
  const present = await currentFileBaseline(writer, filePath);
  if (!present || !canRestore(writer, snapshot, present)) throw new ChangedFileError();
  if (holds(writer, filePath, before, present)) return;
  const editors = writer.editorsForPath(filePath);
  if (editors.length === 0) {
    const { revision } = present.disk;
    await writer.writeFile(filePath, before, { expectedRevision: revision, encoding: diskBefore.encoding });
    return;
  }
  const { text, oddBreaks } = editorTextOf(before, diskBefore.eol);
  for (const { view } of editors) {
    dispatchStep(view, {
      ...changeInPlaces(view.state, textChanges(view.state.doc, text)),
      effects: setOddBreaks.of(oddBreaks),
      userEvent: 'input.undoRefactoring',
    });
  }
  if (before === present.disk.content) writer.savedTextShown(filePath, present.disk);
}

/** One step of the editor's undo, apart from what the person typed before and after. */
function dispatchStep(view: EditorView, spec: TransactionSpec): void {
  view.dispatch({ ...spec, annotations: isolateHistory.of('full') });
}
