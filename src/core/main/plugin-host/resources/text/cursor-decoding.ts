import { PLUGIN_LANE_TERMINAL_BYTES } from '#contracts/plugin-api/workers/lanes/calls.ts';

/** Left of the frame for the envelope around a piece. */
const ENVELOPE_BYTES = 1024;

/** How many bytes at the end begin a character that is not complete. */
export function incompleteUtf8Tail(bytes: Uint8Array): number {
  for (let back = 1; back <= Math.min(3, bytes.length); back += 1) {
    const byte = bytes[bytes.length - back] ?? 0;
    if ((byte & 0xc0) === 0x80) continue;
    if (byte < 0x80) return 0;
    const width = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2;
    return width > back ? back : 0;
  }
  return 0;
}

/** The next piece of a cursor: whole characters, and as JSON no more than one frame carries. */
export function decodeResourceStreamChunk(
  pending: Uint8Array,
  read: Uint8Array,
  isEnd: boolean,
): { text: string; advance: number; pending: Uint8Array } {
  const joined = Buffer.concat([pending, read]);
  const wholeUpTo = (length: number): number => length - incompleteUtf8Tail(joined.subarray(0, length));
  const frameBytes = (PLUGIN_LANE_TERMINAL_BYTES['broker-call'] ?? 0) - ENVELOPE_BYTES;
  const whole = isEnd ? joined.length : wholeUpTo(joined.length);
  let delivered = whole;
  let text = joined.toString('utf8', 0, delivered);
  // What overflows a frame has thousands of characters, so half of it is never less than one.
  while (Buffer.byteLength(JSON.stringify(text)) > frameBytes) {
    delivered = wholeUpTo(Math.floor(delivered / 2));
    text = joined.toString('utf8', 0, delivered);
  }
  if (delivered < whole) return { text, advance: delivered - pending.length, pending: new Uint8Array() };
  return { text, advance: read.length, pending: Uint8Array.from(joined.subarray(whole)) };
}
