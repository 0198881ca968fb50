/*
 * Turns a formatter's raw edits, typed as unknown, into editor changes measured in offsets of the
 * given text. One loop checks shape, bounds, direction and size; what remains is sorted and
 * compared neighbour by neighbour for overlaps. The first fault ends the work with its reason, so
 * a caller gets either a complete list in ascending order or nothing to apply.
 */
import { lineStartsOf, offsetOf } from '#contracts/plugin-api/views/documents/edits.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { type EditorChange, withLineFeeds } from '../text-edit-changes.ts';

/** Some servers answer an edit for every gap between two tokens. */
export const FORMAT_MAX_EDITS = 200_000;
/** As much as Prettier may answer. */
export const FORMAT_MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

export type EditFault =
  | 'edit-count-exceeded'
  | 'edit-shape-invalid'
  | 'range-out-of-bounds'
  | 'range-inverted'
  | 'output-too-large'
  | 'range-overlap';

export type NormalizedEdits =
  | { readonly ok: true; readonly changes: readonly EditorChange[] }
  | { readonly ok: false; readonly reason: EditFault };

/** A formatter's edits as changes in order: all of them or none, since half a formatting may be another program. */
export function normalizeEdits(edits: readonly unknown[], text: string): NormalizedEdits {
  const invalid = (reason: EditFault): NormalizedEdits => ({ ok: false, reason });
  if (edits.length > FORMAT_MAX_EDITS) return invalid('edit-count-exceeded');
  const starts = lineStartsOf(text);
  const changes: EditorChange[] = [];
  let bytes = 0;
  for (const edit of edits) {
    const { newText, range } = isPlainRecord(edit) ? edit : {};
    if (typeof newText !== 'string' || !isPlainRecord(range)) return invalid('edit-shape-invalid');
    const from = offsetOf(text, starts, range['start']);
    const to = offsetOf(text, starts, range['end']);
    if (from === null || to === null) return invalid('range-out-of-bounds');
    if (from > to) return invalid('range-inverted');
    // Counted before unchanged edits are dropped, so the limit covers all that the server sent.
    bytes += utf8Length(newText);
    if (bytes > FORMAT_MAX_OUTPUT_BYTES) return invalid('output-too-large');
    const insert = withLineFeeds(newText);
    if (insert !== text.slice(from, to)) changes.push({ from, to, insert });
  }
  // Overlaps show between neighbours only once the list is in order. At the same start an
  // insertion, being empty, comes before a replacement.
  changes.sort((left, right) => left.from - right.from || left.to - right.to);
  // Touching is allowed: 0 to 2 followed by 2 to 3 passes, while 1 to 3 after 0 to 2 fails since 1
  // < 2.
  const overlaps = changes.some(({ from }, index) => from < (changes[index - 1]?.to ?? 0));
  return overlaps ? invalid('range-overlap') : { ok: true, changes };
}
