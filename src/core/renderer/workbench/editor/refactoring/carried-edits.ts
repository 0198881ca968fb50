import type { Text } from '@codemirror/state';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import { markText, offsetOf, positionAtOffset, rangeSince, type TextMark } from '../contract.ts';
import { initialPathOf, type Baselines } from './baselines.ts';
import type { PlannedFile, ReviewOptions, WorkspaceEditPlan, WorkspaceReviewWriter } from './contract.ts';

/** The texts that an edit's places mean, of the files in editors, by comparable path. */
export type EditedTexts = ReadonlyMap<string, TextMark>;

/** The texts that the edit was made for, or else those of this moment. Null when one of them is not known any more. */
export function editedTexts(
  { files }: WorkspaceEditPlan,
  { madeFor, baselines, computedBaselines, idePlan }: ReviewOptions,
  writer: WorkspaceReviewWriter,
): EditedTexts | null {
  const texts = new Map<string, TextMark>();
  // An agent's edit is checked as a whole, and stands for its own texts alone.
  if (computedBaselines || idePlan) return texts;
  for (const file of files.filter(hasTextEdits)) {
    const path = initialPathOf(file);
    const key = writer.comparablePath(path);
    if (baselines?.has(key)) continue;
    const [editor] = writer.editorsForPath(path);
    const text = madeFor?.(path);
    // What was typed in an editor that is closed by now may have been saved.
    if (editor ? text === null : text?.changesSince().empty === false) return null;
    if (editor) texts.set(key, text ?? markText(editor.view));
  }
  return texts;
}

/** The edits where their places are now. Null when something was typed at one of them, or in another editor since. */
export function carriedEdits(edits: readonly TextEdit[], text: TextMark, now: Text): readonly TextEdit[] | null {
  const changes = text.changesSince();
  if (changes.newLength !== now.length) return null;
  if (changes.empty) return edits;
  const carried = edits.map(({ range, newText }) => {
    const place = rangeSince(text, now, { from: offsetOf(text.doc, range.start), to: offsetOf(text.doc, range.end) });
    if (!place) return null;
    return { range: { start: positionAtOffset(now, place.from), end: positionAtOffset(now, place.to) }, newText };
  });
  return carried.includes(null) ? null : (carried as TextEdit[]);
}

/**
 * The plan for what its files hold now, with these texts as baselines. Null when something was typed where it changes
 * them.
 */
export function carriedPlan(
  plan: WorkspaceEditPlan,
  texts: EditedTexts,
  baselines: Baselines,
  writer: WorkspaceReviewWriter,
): { readonly plan: WorkspaceEditPlan; readonly baselines: Baselines } | null {
  const present = new Map(baselines);
  const files: PlannedFile[] = [];
  for (const file of plan.files) {
    const path = initialPathOf(file);
    const key = writer.comparablePath(path);
    const text = texts.get(key);
    const baseline = present.get(key);
    const [editor] = text && baseline ? writer.editorsForPath(path) : [];
    if (!editor) {
      files.push(file);
      continue;
    }
    const edits = file.changes.filter(({ resource }) => !resource);
    const carried = carriedEdits(
      edits.map(({ edit }) => edit),
      text!,
      editor.view.state.doc,
    );
    if (!carried) return null;
    const operations = file.changes.filter(({ resource }) => resource);
    files.push({
      ...file,
      changes: [...operations, ...edits.map((change, index) => ({ ...change, edit: carried[index]! }))],
    });
    present.set(key, { ...baseline!, content: editor.getDoc() });
  }
  return { plan: { ...plan, files }, baselines: present };
}

function hasTextEdits({ changes }: PlannedFile): boolean {
  return changes.some(({ resource }) => !resource);
}
