import type { ChangeSpec, Text } from '@codemirror/state';
import { lineWithoutEndBlanks, type SaveRules } from '#core/shared/text/save-rules.ts';
import type { EditorHandle } from '../../workbench/editor/contract.ts';

/**
 * Changes an editor's text by the rules for saving, so that editor and file agree. Lines with a cursor stay as they are
 * on request: whoever still types there would lose the blank just typed.
 */
export function applySaveRulesToEditor(
  editor: EditorHandle,
  { trimTrailingWhitespace, insertFinalNewline }: Omit<SaveRules, 'eol'>,
  keepCursorLines: boolean,
): void {
  const { view } = editor;
  const { doc, selection, readOnly } = view.state;
  if (readOnly) return;
  const kept = new Set(keepCursorLines ? selection.ranges.map(({ head }) => doc.lineAt(head).number) : []);
  const changes = trimTrailingWhitespace ? blanksAtLineEnds(doc, kept) : [];
  const last = doc.line(doc.lines).text;
  const endsOpen = (trimTrailingWhitespace ? lineWithoutEndBlanks(last) : last) !== '';
  if (insertFinalNewline && endsOpen) changes.push({ from: doc.length, insert: '\n' });
  if (changes.length > 0) view.dispatch({ changes, userEvent: 'format.save' });
}

/** Goes line by line: a long document never stands here as one string. */
function blanksAtLineEnds(doc: Text, kept: ReadonlySet<number>): ChangeSpec[] {
  const changes: ChangeSpec[] = [];
  let [from, number] = [0, 1];
  for (const line of doc.iterLines()) {
    const ruled = lineWithoutEndBlanks(line);
    if (ruled.length < line.length && !kept.has(number)) {
      changes.push({ from: from + ruled.length, to: from + line.length });
    }
    from += line.length + 1;
    number += 1;
  }
  return changes;
}
