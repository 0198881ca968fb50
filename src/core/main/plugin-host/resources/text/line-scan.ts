/*
 * Turns a file into a table of the byte offsets at which its lines begin, reading chunk by chunk
 * into one reused buffer. The same pass feeds a strict decoder, so bytes that are not UTF-8 give
 * no table. Too many lines, or too long a line, end the scan with an error.
 */
import { open } from 'node:fs/promises';
import type { PLUGIN_RESOURCE_TEXT_LIMITS } from '#contracts/plugin-api/resources/records.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { PluginResourceError, unreadableResource } from '../errors.ts';
import { fillFrom } from '../spool/read.ts';

export type ResourceTextLimits = Readonly<Record<keyof typeof PLUGIN_RESOURCE_TEXT_LIMITS, number>>;

const NEWLINE = 0x0a;
const FIRST_TABLE_ENTRIES = 1024;

/**
 * Shared with the budget, so what is charged is what is allocated. An empty file still gives 1.
 */
export function scanBufferBytes(size: number, { scanChunkBytes }: ResourceTextLimits): number {
  return Math.min(scanChunkBytes, Math.max(1, size));
}

/** Where each line starts, found in one pass that also proves the text to be UTF-8. */
export async function scanLineStarts(spooled: string, size: number, limits: ResourceTextLimits): Promise<Uint32Array> {
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  const buffer = Buffer.allocUnsafe(scanBufferBytes(size, limits));
  let starts = new Uint32Array(Math.min(FIRST_TABLE_ENTRIES, limits.maxLines));
  let lines = 1;
  let lineStart = 0;
  try {
    await using file = await open(spooled, 'r');
    for (let offset = 0; offset < size; offset += buffer.length) {
      // The last chunk is shorter: with size 10 and a buffer of 4, offset 8 leaves 2 bytes.
      const chunk = buffer.subarray(0, size - offset);
      await fillFrom(file, chunk, offset);
      decoder.decode(chunk, { stream: true });
      for (let at = chunk.indexOf(NEWLINE); at >= 0; at = chunk.indexOf(NEWLINE, at + 1)) {
        if (offset + at - lineStart > limits.maxLineBytes || lines >= limits.maxLines) throw lineLimit();
        // The check above keeps `lines` below the maximum, so the new table is always larger.
        if (lines === starts.length) {
          const larger = new Uint32Array(Math.min(lines * 2, limits.maxLines));
          larger.set(starts);
          starts = larger;
        }
        lineStart = offset + at + 1;
        starts[lines] = lineStart;
        lines += 1;
      }
    }
    // Throws when the file ends inside a character.
    decoder.decode();
  } catch (error) {
    if (error instanceof PluginResourceError) throw error;
    if (errorCode(error) !== 'ERR_ENCODING_INVALID_ENCODED_DATA') throw unreadableResource(error);
    throw new PluginResourceError('resource_unreadable', 'that snapshot is not UTF-8 text');
  }
  // The last line has no newline, so the loop never measured it.
  if (size - lineStart > limits.maxLineBytes) throw lineLimit();
  return starts.subarray(0, lines);
}

function lineLimit(): PluginResourceError {
  return new PluginResourceError('resource_line_limit', 'that text has too many lines, or too long a line');
}
