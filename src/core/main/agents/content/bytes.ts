/** Work on content in memory and in blob files, in slices between which the host does other work. */
import { createHash, hash } from 'node:crypto';
import { open, type FileHandle } from 'node:fs/promises';
import { AgentTaskContentError, AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import { jsonStringBytes } from '#contracts/shared/ai-tasks/graph.ts';
import { withAuthorizedFileChunks } from '../../filesystem/reads/authorized-read.ts';
import { checkContent, pause, readControlOf, type ContentCurrency } from './currency.ts';
import { BYTES_BETWEEN_PAUSES, SMALL_CONTENT_BYTES as SLICE, STAGE_CHUNK_BYTES } from './limits.ts';

const { blobBytes } = AI_TASK_CONTENT_LIMITS;

/**
 * Yields half-open ranges of at most `SLICE` bytes, so a length of `SLICE + 1` gives [0, SLICE]
 * and [SLICE, SLICE + 1]. Empty content yields no range.
 */
async function* slicesOf(bytes: Uint8Array, current: ContentCurrency): AsyncGenerator<[from: number, to: number]> {
  for (let from = 0; from < bytes.length; from += SLICE) {
    checkContent(current);
    yield [from, Math.min(from + SLICE, bytes.length)];
    // Runs when the consumer asks for the next range, so after it has worked on this one. Since 0
    // % n is 0, the first slice is followed by a pause too.
    if (from % BYTES_BETWEEN_PAUSES === 0) await pause();
  }
  // Work that became unwanted during the last slice must not give a result. For empty content this
  // is the only check.
  checkContent(current);
}

/** "sha256:" and the digest; of any other algorithm the bare digest. */
export async function contentDigest(bytes: Uint8Array, algorithm: string, current: ContentCurrency): Promise<string> {
  const prefix = algorithm === 'sha256' ? 'sha256:' : '';
  // Small content is hashed in one call, without a pause. `hash` answers hex by default, as the
  // path below does.
  if (bytes.length <= SLICE) {
    checkContent(current);
    return prefix + hash(algorithm, bytes);
  }
  const digest = createHash(algorithm);
  for await (const [from, to] of slicesOf(bytes, current)) digest.update(bytes.subarray(from, to));
  return prefix + digest.digest('hex');
}

export async function contentEqual(left: Uint8Array, right: Uint8Array, current: ContentCurrency): Promise<boolean> {
  if (left.length !== right.length) return false;
  // Views on the same memory, not copies. The offset matters because an array may begin in the
  // middle of its buffer.
  const [one, other] = [left, right].map(({ buffer, byteOffset, length }) => Buffer.from(buffer, byteOffset, length));
  for await (const [from, to] of slicesOf(left, current)) {
    if (one!.compare(other!, from, to, from, to) !== 0) return false;
  }
  return true;
}

/** The bytes of a blob's file, which must be exactly the expected ones. */
export async function readContentBlob(
  file: string,
  expected: { readonly bytes: number; readonly digest: string },
  current: ContentCurrency,
): Promise<Buffer> {
  const { value } = await withAuthorizedFileChunks(
    file,
    (asked) => asked,
    expected.bytes,
    readControlOf(current),
    async (read) => {
      const bytes = Buffer.concat(await read());
      // The length is compared first, so content of another size is refused without being hashed.
      const isWhole = bytes.length === expected.bytes;
      if (isWhole && (await contentDigest(bytes, 'sha256', current)) === expected.digest) return bytes;
      throw new AgentTaskContentError('task_content_integrity_failure');
    },
  );
  return value;
}

/** Reads from a position until the buffer is full or the file ends. */
export async function fill(
  handle: FileHandle,
  buffer: Uint8Array,
  position: number,
  current: ContentCurrency,
): Promise<number> {
  let filled = 0;
  while (filled < buffer.length) {
    checkContent(current);
    // A read may give less than was asked. If 4 of 10 bytes arrive from position 100, the next
    // read asks for 6 from position 104. A result shorter than the buffer therefore means the end
    // of the file.
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, position + filled);
    checkContent(current);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return filled;
}

export interface HashedFile {
  /** More than a blob may have for a file that was not read to its end. */
  readonly bytes: number;
  /**
   * Carries the "sha256:" prefix, while `sha512` is bare hex.
   */
  readonly sha256: string;
  readonly sha512: string;
}

export async function hashFile(file: string, current: ContentCurrency): Promise<HashedFile> {
  await using handle = await open(file, 'r');
  const [sha256, sha512] = [createHash('sha256'), createHash('sha512')];
  const chunk = Buffer.allocUnsafe(STAGE_CHUNK_BYTES);
  let bytes = 0;
  // With `<=`, a file of exactly `blobBytes` gets one more read, which finds its end. A larger one
  // leaves the loop with `bytes` above the limit, and its digests cover just the part that was
  // read.
  while (bytes <= blobBytes) {
    const filled = await fill(handle, chunk, bytes, current);
    if (filled === 0) break;
    bytes += filled;
    // The chunk is reused, so after a short fill its tail still holds older bytes.
    for (const each of [sha256, sha512]) each.update(chunk.subarray(0, filled));
  }
  return { bytes, sha256: `sha256:${sha256.digest('hex')}`, sha512: sha512.digest('hex') };
}

/** Whether two files hold the same bytes. False for files that are larger than a blob. */
export async function sameBytes(left: string, right: string, current: ContentCurrency): Promise<boolean> {
  await using one = await open(left, 'r');
  await using other = await open(right, 'r');
  const chunks = [Buffer.allocUnsafe(STAGE_CHUNK_BYTES), Buffer.allocUnsafe(STAGE_CHUNK_BYTES)] as const;
  for (let compared = 0; compared <= blobBytes;) {
    // Waits for both reads even when one fails. Otherwise the handles would be closed on leaving
    // while the other read still runs.
    const [first, second] = await Promise.allSettled([
      fill(one, chunks[0], compared, current),
      fill(other, chunks[1], compared, current),
    ]);
    if (first.status === 'rejected') throw first.reason;
    if (second.status === 'rejected') throw second.reason;
    // `fill` comes back short only at the end of a file, so different counts mean different
    // lengths.
    if (first.value !== second.value) return false;
    if (first.value === 0) return true;
    if (!chunks[0].subarray(0, first.value).equals(chunks[1].subarray(0, first.value))) return false;
    compared += first.value;
  }
  return false;
}

/** The size of a value as one line of JSON, found without writing it. Refuses as soon as it passes `cap`. */
export function contentJsonBytes(value: unknown, cap: number): number {
  // A stack in place of recursion, so deep nesting cannot exhaust the call stack. The order of
  // visits does not matter to a sum. For [1,null] it adds 1 for the line end, 3 for brackets and
  // comma, 1 and 4, which makes 9.
  const values: unknown[] = [value];
  let bytes = 1;
  const add = (more: number): void => {
    bytes += more;
    if (bytes > cap) throw new AgentTaskContentError('task_content_limit_exceeded');
  };
  // Each character takes at least one byte, so a text longer than the cap is refused by its length
  // without being scanned.
  const addText = (text: string): void => add(text.length > cap ? text.length : jsonStringBytes(text));
  while (values.length > 0) {
    const next = values.pop();
    if (typeof next === 'string') addText(next);
    else if (Array.isArray(next)) {
      // Two brackets and a comma between neighbours; `Math.max` keeps an empty array at 2.
      add(2 + Math.max(0, next.length - 1));
      // JSON writes an undefined item of an array as null.
      for (const item of next) values.push(item ?? null);
    } else if (typeof next === 'object' && next !== null) {
      // JSON leaves out members that are undefined, so neither their names nor their commas count.
      const members = Object.entries(next).filter(([, member]) => member !== undefined);
      add(2 + Math.max(0, members.length - 1));
      for (const [name, member] of members) {
        addText(name);
        // The colon after the name.
        add(1);
        values.push(member);
      }
    } else add(String(next).length);
  }
  return bytes;
}
