import { ChangeSet, Text } from '@codemirror/state';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import { offsetOf } from '../contract.ts';

/** The changes that edits make in an editor's text. The edits must not overlap, as those of a plan never do. */
export function textEditsToChanges(doc: Text, edits: readonly TextEdit[]): ChangeSet {
  const changes = edits.map(({ range, newText }) => ({
    from: offsetOf(doc, range.start),
    to: offsetOf(doc, range.end),
    // As an editor's text, whatever line breaks the edit was written with.
    insert: Text.of(newText.split(/\r\n?|\n/)),
  }));
  return ChangeSet.of(changes, doc.length);
}

export function applyTextEditsToText(text: string, edits: readonly TextEdit[]): string {
  const doc = Text.of(text.split('\n'));
  return textEditsToChanges(doc, edits).apply(doc).toString();
}
