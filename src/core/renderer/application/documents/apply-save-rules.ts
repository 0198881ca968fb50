import type { ChangeSpec } from '@codemirror/state';
import { applySaveRules, type SaveRules } from '#core/shared/text/save-rules.ts';
import type { EditorHandle } from '../../workbench/editor/contract.ts';

/**
 * Changes an editor's text by the rules for saving, so that editor and file agree. Lines with a cursor stay as they are
 * on request: whoever still types there would lose the blank just typed.
 */
export function applySaveRulesToEditor(
  editor: EditorHandle,
  rules: Omit<SaveRules, 'eol'>,
  keepCursorLines: boolean,
): void {
  if (!rules.trimTrailingWhitespace && !rules.insertFinalNewline) return;
  const { view } = editor;
  const { doc, selection, readOnly } = view.state;
  if (readOnly) return;
  const before = editor.getDoc();
  const after = applySaveRules(before, { ...rules, eol: 'lf' });
  if (after === before) return;
  const kept = new Set(keepCursorLines ? selection.ranges.map(({ head }) => doc.lineAt(head).number) : []);
  const changes: ChangeSpec[] = [];
  let [from, number] = [0, 1];
  const lines = after.split('\n');
  for (const line of before.split('\n')) {
    const ruled = lines[number - 1]!;
    if (ruled.length < line.length && !kept.has(number)) {
      changes.push({ from: from + ruled.length, to: from + line.length });
    }
    from += line.length + 1;
    number += 1;
  }
  if (lines.length >= number) changes.push({ from: doc.length, insert: '\n' });
  if (changes.length > 0) view.dispatch({ changes, userEvent: 'format.save' });
}
