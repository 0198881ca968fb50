import type { Text } from '@codemirror/state';
import type { LspTextEdit } from '#contracts/shared/lsp/protocol.ts';
import { offsetOf } from '../base/text/positions.ts';

export interface EditorChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** An editor's text has line feeds only. */
export function withLineFeeds(text: string): string {
  return text.replaceAll(/\r\n?/g, '\n');
}

/**
 * A server's edits as changes that an editor takes: in order, and without those that are reversed or overlap an earlier
 * one. The edits of a reviewed plan need none of this: see `textEditsToChanges`.
 */
export function serverEditsToChanges(doc: Text, edits: readonly LspTextEdit[]): EditorChange[] {
  const sorted = edits
    .map(({ range, newText }) => ({
      from: offsetOf(doc, range.start),
      to: offsetOf(doc, range.end),
      insert: withLineFeeds(newText),
    }))
    .filter(({ from, to }) => from <= to)
    .sort((first, second) => first.from - second.from || first.to - second.to);
  const accepted: EditorChange[] = [];
  for (const change of sorted) if (change.from >= (accepted.at(-1)?.to ?? -1)) accepted.push(change);
  return accepted;
}
