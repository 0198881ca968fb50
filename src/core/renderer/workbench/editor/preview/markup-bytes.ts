import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';

/** Bytes decoded at once: a millisecond's work. */
const PIECE_BYTES = 65_536;

/** Turns a worker's answer into text, letting the page do other work in between. */
export async function decodeMarkup(bytes: Uint8Array): Promise<string> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  const pieces: string[] = [];
  const task = new CooperativeTask(Number.POSITIVE_INFINITY, MessageChannel);
  try {
    for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
      pieces.push(decoder.decode(bytes.subarray(start, start + PIECE_BYTES), { stream: true }));
      await task.checkpoint();
    }
  } finally {
    task.close();
  }
  return pieces.join('') + decoder.decode();
}
