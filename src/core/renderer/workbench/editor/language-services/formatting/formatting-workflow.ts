import { Text } from '@codemirror/state';
import { LSP_DOCUMENT_MAX_CHARS } from '#contracts/shared/lsp/limits.ts';
import { normalizeTextEdits } from '#contracts/shared/lsp/protocol.ts';
import { documentEdit } from '#core/shared/lsp/document-edit.ts';
import { lineChanges } from '../../base/text-changes.ts';
import { MAX_FORMAT_EDITS } from '../limits.ts';
import { serverEditsToChanges, withLineFeeds, type EditorChange } from '../text-edit-changes.ts';

export const FORMAT_FAILURE_CODES = [
  'format_provider_unavailable',
  'format_edits_invalid',
  'format_timeout',
  'format_cancelled',
  'format_document_stale',
] as const;

export interface FormatFailure {
  readonly code: (typeof FORMAT_FAILURE_CODES)[number];
  readonly reason: string;
}

/** What one run formats. */
export interface FormatSnapshot {
  readonly documentId: string;
  readonly filePath: string;
  readonly languageId: string;
  readonly revision: number;
  readonly text: string;
}

export type FormatResult =
  | { readonly kind: 'none' }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'edits'; readonly edits: readonly unknown[] }
  | ({ readonly kind: 'failure' } & FormatFailure);

export interface FormatProvider {
  readonly id: 'prettier' | 'lsp';
  readonly generation: number;
  format(snapshot: FormatSnapshot): Promise<FormatResult>;
}

export type FormatAnswer =
  | { readonly ok: true; readonly transaction: { readonly changed: boolean; readonly changes: EditorChange[] } }
  | ({ readonly ok: false } & FormatFailure);

export const STALE_FORMAT: FormatFailure = { code: 'format_document_stale', reason: 'stale' };
const INVALID_EDITS: FormatAnswer = { ok: false, code: 'format_edits_invalid', reason: 'invalid-edits' };

/** Runs a formatter on a snapshot, and lets through only what can be applied to it whole. The newest run counts. */
export class DocumentFormattingWorkflow {
  readonly #running = new Map<string, FormatSnapshot>();

  async run(snapshot: FormatSnapshot, provider: FormatProvider): Promise<FormatAnswer> {
    this.#running.set(snapshot.documentId, snapshot);
    const result = await provider.format(snapshot).catch((error: unknown): FormatResult => {
      console.warn(`[lsp] the formatter ${provider.id} failed:`, error);
      return { kind: 'failure', code: 'format_provider_unavailable', reason: 'provider-failed' };
    });
    if (this.#running.get(snapshot.documentId) !== snapshot) return { ok: false, ...STALE_FORMAT };
    this.#running.delete(snapshot.documentId);
    if (result.kind === 'failure') return { ok: false, code: result.code, reason: result.reason };
    if (result.kind === 'none') return transactionOf([]);
    const doc = Text.of(snapshot.text.split('\n'));
    if (result.kind === 'text') return transactionOf(changesToText(doc, result.text));
    const edits = normalizeTextEdits(result.edits, MAX_FORMAT_EDITS);
    // An end beyond the text is a usual way to say "all of it".
    const changes = serverEditsToChanges(
      doc,
      edits.filter(({ range }) => range.start.line <= doc.lines),
    );
    if (changes.length < result.edits.length) return INVALID_EDITS;
    if (changes.reduce((sum, { insert }) => sum + insert.length, 0) > 2 * LSP_DOCUMENT_MAX_CHARS) return INVALID_EDITS;
    if (changes.length > 1) return transactionOf(narrowed(doc, changes));
    const { from, to, insert } = changes[0] ?? { from: 0, to: 0, insert: '' };
    return transactionOf(changesToText(doc, snapshot.text.slice(0, from) + insert + snapshot.text.slice(to)));
  }

  /** The document's run ends as stale. */
  invalidate(documentId: string): void {
    this.#running.delete(documentId);
  }

  dispose(): void {
    this.#running.clear();
  }
}

function transactionOf(changes: EditorChange[]): FormatAnswer {
  return { ok: true, transaction: { changed: changes.length > 0, changes } };
}

/** Line by line, so that cursors, folds and breakpoints stay where they are. */
function changesToText(doc: Text, text: string): EditorChange[] {
  const changes = lineChanges(doc, Text.of(withLineFeeds(text).split('\n')));
  return narrowed(
    doc,
    changes.map(({ from, to, insert }) => ({ from, to, insert: insert.toString() })),
  );
}

function narrowed(doc: Text, changes: readonly EditorChange[]): EditorChange[] {
  return changes.flatMap(({ from, to, insert }) => {
    const { start, end, text } = documentEdit(doc.sliceString(from, to), insert);
    return start === end && text === '' ? [] : [{ from: from + start, to: from + end, insert: text }];
  });
}
