/*
 * Turns the bytes of a profile file into one document. The size is checked first, then gzip is
 * unpacked, and only then does the filename choose the parser. Binary pprof goes on as bytes; the
 * other formats are decoded to text, and the JSON ones are parsed before their reader sees them.
 */
import { PROFILE_VIEW_LIMITS } from '../limits.ts';
import type { ProfileDocument } from '../profile-document.ts';
import { profileFormat } from '../profile-format.ts';
import { parseHeapSnapshot } from '../profile-heap/heap-snapshot.ts';
import { parseSamplingHeap } from '../profile-heap/sampling-heap.ts';
import { parseCollapsedStacks, perfCollapsed } from './collapsed.ts';
import { parseCpuProfile } from './cpu-profile.ts';
import { checkProfileInputSize, profileLimit } from './fields.ts';
import { parsePprof } from './pprof.ts';
import { parseSpeedscope } from './speedscope.ts';

/**
 * Holds the formats that `parseProfile` hasn't returned for earlier. A new format needs an entry
 * here or a return of its own before the lookup.
 */
const JSON_READERS = {
  cpu: parseCpuProfile,
  speedscope: parseSpeedscope,
  heap: parseHeapSnapshot,
  'heap-sampling': parseSamplingHeap,
};
/** A browser unpacks each piece whole, and a piece can grow a thousand times. */
const PACKED_PIECE_BYTES = 16 * 1024;

/**
 * Feeds the input in small pieces, so that the count of unpacked bytes can stop a file long before
 * it is unpacked whole.
 */
async function unpack(packed: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  let offset = 0;
  const pieces = new ReadableStream({
    pull(stream) {
      // `subarray` stops at the end of the input, so the last piece may be shorter.
      if (offset >= packed.length) stream.close();
      else stream.enqueue(packed.subarray(offset, (offset += PACKED_PIECE_BYTES)));
    },
  });
  const reader = pieces.pipeThrough(new DecompressionStream('gzip')).getReader();
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      const chunk: Uint8Array = next.value;
      total += chunk.length;
      // Checked before the chunk is kept, so the kept chunks never exceed the limit.
      profileLimit(total <= PROFILE_VIEW_LIMITS.bytes, `decompressed byte limit ${PROFILE_VIEW_LIMITS.bytes}`);
      chunks.push(chunk);
    }
  } finally {
    // A stream that has failed refuses to be cancelled; its own failure is on its way.
    await reader.cancel().catch(() => undefined);
  }
  const whole = new Uint8Array(total);
  let at = 0;
  for (const chunk of chunks) {
    whole.set(chunk, at);
    at += chunk.length;
  }
  return whole;
}

/** Takes seconds for a large profile: never on a window's own thread. Any fault fails the whole. */
export async function parseProfile(path: string, input: Uint8Array): Promise<ProfileDocument> {
  checkProfileInputSize(input.length);
  // Gzip data begins with these two bytes. Going by them lets a packed file keep a plain name, and
  // a `.gz` name hold unpacked bytes.
  const bytes = input[0] === 0x1f && input[1] === 0x8b ? await unpack(input as Uint8Array<ArrayBuffer>) : input;
  const format = profileFormat(path);
  profileLimit(format !== null, 'unsupported profile filename');
  if (format === 'pprof') return parsePprof(bytes);
  // With `fatal`, malformed UTF-8 throws instead of turning into replacement characters within
  // names.
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  if (format === 'collapsed') return parseCollapsedStacks(text);
  if (format === 'perf') return parseCollapsedStacks(perfCollapsed(text));
  return JSON_READERS[format](JSON.parse(text));
}
