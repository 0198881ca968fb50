/** Positions in a buffer's text, and batches of edits against it. Only a line feed begins a line. */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import {
  isPluginDocumentBuffer,
  pluginDocumentConflict,
  pluginDocumentRefusal,
  pluginDocumentSuccess,
  type PLUGIN_DOCUMENT_CODES,
  type PluginDocumentBuffer,
  type PluginDocumentResult,
} from './buffer.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS } from './limits.ts';

/** `character` counts UTF-16 units from the start of the line. */
export interface PluginDocumentPosition {
  readonly line: number;
  readonly character: number;
}

export interface PluginDocumentRange {
  readonly start: PluginDocumentPosition;
  readonly end: PluginDocumentPosition;
}

export function lineStartsOf(text: string): number[] {
  const starts = [0];
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) starts.push(at + 1);
  return starts;
}

/** Null for a position that the text lacks, and for one inside a character or inside a line end. Nothing is clamped. */
export function offsetOf(text: string, starts: readonly number[], position: unknown): number | null {
  if (!isRecord(position)) return null;
  const { line, character } = position;
  if (!isWholeNumber(line) || !isWholeNumber(character)) return null;
  const start = starts[line];
  if (start === undefined) return null;
  const offset = start + character;
  if (offset >= (starts[line + 1] ?? text.length + 1)) return null;
  const splitsPair = (text.codePointAt(offset - 1) ?? 0) > 0xffff;
  return splitsPair || (text[offset - 1] === '\r' && text[offset] === '\n') ? null : offset;
}

/** The position of an offset that the text has. */
export function positionAt(starts: readonly number[], offset: number): PluginDocumentPosition {
  const line = starts.findLastIndex((start) => start <= offset);
  return { line, character: offset - starts[line]! };
}

/** Null when an end does not resolve or the range runs backwards. */
export function offsetsOfRange(
  text: string,
  starts: readonly number[],
  range: unknown,
): { readonly from: number; readonly to: number } | null {
  if (!isRecord(range)) return null;
  const from = offsetOf(text, starts, range['start']);
  const to = offsetOf(text, starts, range['end']);
  return from === null || to === null || to < from ? null : { from, to };
}

/** All edits address the unchanged text and come in its order. They may touch, but two insertions may not. */
export function applyPluginDocumentEdits(
  buffer: PluginDocumentBuffer,
  expectedRevision: unknown,
  edits: unknown,
): PluginDocumentResult {
  const refuse = (fault: keyof typeof PLUGIN_DOCUMENT_CODES, reason: string) =>
    pluginDocumentRefusal(fault, reason, buffer);
  if (!isPluginDocumentBuffer(buffer)) return refuse('bufferMalformed', 'only a declared own view buffer is edited');
  if (expectedRevision !== buffer.revision) return pluginDocumentConflict(buffer);
  if (!Array.isArray(edits)) return refuse('editBatchInvalid', 'a batch is a list of edits');
  if (edits.length === 0) return pluginDocumentSuccess(buffer);
  if (edits.length > LIMITS.editsPerBatch) return refuse('editBatchInvalid', 'that batch is too long');

  const starts = lineStartsOf(buffer.text);
  const pieces: string[] = [];
  let previous = { from: -1, to: 0 };
  let replacementBytes = 0;
  for (const edit of edits) {
    const { range, text } = isRecord(edit) ? edit : {};
    if (typeof text !== 'string') return refuse('editBatchInvalid', 'an edit replaces a range with text');
    const span = offsetsOfRange(buffer.text, starts, range);
    if (!span) return refuse('rangeInvalid', 'no such range here');
    if (span.from < previous.to) return refuse('editBatchInvalid', 'edits overlap; a batch is not a queue');
    if (span.to === previous.from) return refuse('editBatchInvalid', 'two insertions share a coordinate');
    if (replacementBytes <= LIMITS.replacementBytes) replacementBytes += utf8Length(text);
    pieces.push(buffer.text.slice(previous.to, span.from), text);
    previous = span;
  }
  if (replacementBytes > LIMITS.replacementBytes) return refuse('bufferTooLarge', 'too much replacement text');

  const text = pieces.join('') + buffer.text.slice(previous.to);
  const bytes = utf8Length(text);
  if (bytes > buffer.maxBytes) return refuse('bufferTooLarge', `the result exceeds ${buffer.maxBytes} bytes`);
  if (buffer.revision >= LIMITS.maxRevision) return refuse('revisionExhausted', 'this buffer has run out of revisions');
  return pluginDocumentSuccess({ ...buffer, text, bytes, revision: buffer.revision + 1, dirty: true });
}
