/*
 * Hands out the text of a buffer without changing the buffer: whole, as a range, or as a sealed
 * snapshot. Each way first compares the expected revision with the buffer's own and answers a
 * conflict when they differ. The two reads are capped in UTF-8 bytes. The snapshot has no cap, and
 * its `sealed` mark is what `initializePluginDocumentBuffer` demands of a source.
 */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { pluginDocumentConflict, pluginDocumentRefusal } from './buffer.ts';
import type { PluginDocumentBuffer, PluginDocumentRefusal } from './buffer.ts';
import { lineStartsOf, offsetsOfRange, type PluginDocumentRange } from './edits.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS } from './limits.ts';

export interface PluginDocumentReading {
  readonly ok: true;
  readonly revision: number;
  readonly text: string;
  readonly range: PluginDocumentRange | null;
}

export interface SealedPluginDocument extends Pick<PluginDocumentBuffer, 'revision' | 'language' | 'bytes' | 'text'> {
  readonly sealed: true;
}

export function readPluginDocumentBuffer(
  buffer: PluginDocumentBuffer,
  expectedRevision: unknown,
  { range = null }: { readonly range?: PluginDocumentRange | null | undefined } = {},
): PluginDocumentReading | PluginDocumentRefusal {
  const { revision } = buffer;
  if (expectedRevision !== revision) return pluginDocumentConflict(buffer);
  if (range === null) {
    // Uses the size kept with the buffer, so nothing is measured again. Exactly 1 MiB still
    // passes.
    return buffer.bytes > LIMITS.readWholeBytes
      ? pluginDocumentRefusal('readTooLarge', 'ask for a range or a snapshot', buffer)
      : Object.freeze({ ok: true, revision, text: buffer.text, range });
  }
  const span = offsetsOfRange(buffer.text, lineStartsOf(buffer.text), range);
  if (!span) return pluginDocumentRefusal('rangeInvalid', 'no such range here', buffer);
  const text = buffer.text.slice(span.from, span.to);
  // The cap concerns the slice alone, so a small range of a 4 MiB text can be read.
  if (utf8Length(text) > LIMITS.readRangeBytes) {
    return pluginDocumentRefusal('readTooLarge', 'that range is too large', buffer);
  }
  // The positions are copied, so a caller that later changes its own range object does not alter
  // this answer.
  return Object.freeze({ ok: true, revision, text, range: { start: { ...range.start }, end: { ...range.end } } });
}

/** The way to a text that is too large to read whole. */
export function pluginDocumentBufferSnapshot(
  buffer: PluginDocumentBuffer,
  expectedRevision: unknown,
): { readonly ok: true; readonly snapshot: SealedPluginDocument } | PluginDocumentRefusal {
  const { revision, language, bytes, text } = buffer;
  if (expectedRevision !== revision) return pluginDocumentConflict(buffer);
  return Object.freeze({ ok: true, snapshot: Object.freeze({ sealed: true, revision, language, bytes, text }) });
}
