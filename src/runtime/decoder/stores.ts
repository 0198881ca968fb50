/** Inputs that are larger than one task, and answers that are larger than one reply. */
import { PLUGIN_DECODER_STORE_LIMITS as LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import { NO_BYTES, rejection, TaskFailure } from '#contracts/plugin-api/utility/program.ts';
import type { UtilityAnswer, UtilityFacts } from '#contracts/plugin-api/utility/protocol.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

export type TaskOptions = Readonly<Record<string, unknown>>;

export function randomToken(): string {
  return crypto.getRandomValues(new Uint8Array(16)).toHex();
}

/** Entries expire when the store is next used: it has no timer. */
class Store<Entry extends { readonly size: number; used: number }> {
  readonly entries = new Map<string, Entry>();
  readonly maxBytes: number;

  constructor(maxBytes: number) {
    this.maxBytes = maxBytes;
  }

  /**
   * An entry goes once it has been idle for longer than `ttlMs`; one idle for exactly that long
   * stays.
   */
  sweep(now: number): void {
    for (const [id, { used }] of this.entries) if (now - used > LIMITS.ttlMs) this.entries.delete(id);
  }

  bytes(): number {
    return this.entries.values().reduce((sum, { size }) => sum + size, 0);
  }

  /**
   * Each successful lookup renews the entry's time. The sweep comes first, so an expired id fails
   * in the same way as one that never existed.
   */
  get(id: unknown): Entry {
    this.sweep(Date.now());
    const entry = this.entries.get(String(id));
    if (!entry) throw new TaskFailure('decoder_token_unknown', 'That decoder token is unknown or expired');
    entry.used = Date.now();
    return entry;
  }

  /**
   * Expired entries are swept out first, so that they don't count against the limits. A size that
   * brings the sum to exactly `maxBytes` still fits. This only checks: the caller has to add the
   * entry itself.
   */
  admit(size: number): void {
    this.sweep(Date.now());
    if (this.entries.size < LIMITS.maxEntries && this.bytes() + size <= this.maxBytes) return;
    throw new TaskFailure('decoder_capacity_exceeded', 'The decoder holds as much as it may; try again');
  }
}

const staged = new Store<{ id: string; total: number; size: number; chunks: Uint8Array[]; used: number }>(
  LIMITS.storeBytes,
);
const results = new Store<{ output: Uint8Array; parts: number; size: number; used: number }>(LIMITS.storeBytes);

/**
 * The first chunk comes without a token and creates the entry; each later one brings the token
 * from the answer and the same `total`. With a total of 3, a chunk of two bytes answers `received:
 * 2`, and one more byte completes it. Chunks are kept by reference, so the caller must not change
 * them afterwards.
 */
export function stagePut(bytes: Uint8Array, options: TaskOptions): UtilityAnswer {
  const total = Number(options['total']);
  if (!isWholeNumber(total, 1, LIMITS.maxStagedBytes)) throw rejection('A staged source names its size');
  const isNew = options['token'] === undefined;
  if (isNew) staged.admit(total);
  const entry = isNew
    ? { id: randomToken(), total, size: 0, chunks: [], used: Date.now() }
    : staged.get(options['token']);
  if (entry.total !== total) throw rejection('A staged source changed its size');
  if (entry.size + bytes.length > total) throw rejection('Too many bytes');
  entry.chunks.push(bytes);
  entry.size += bytes.length;
  // Comes after the checks, so that a first chunk larger than its total leaves no entry behind.
  // For a later chunk it puts the same object back under its id.
  staged.entries.set(entry.id, entry);
  return { facts: { token: entry.id, received: entry.size }, bytes: NO_BYTES };
}

export function takeStaged(token: unknown): Uint8Array {
  const { id, total, size, chunks } = staged.get(token);
  // A source that is refused here stays in the store, so its missing chunks can still be added.
  if (size < total) throw rejection('The staged source is incomplete');
  staged.entries.delete(id);
  // The chunks fill this exactly: `stagePut` lets no size pass the total, and a smaller one was
  // refused above.
  const whole = new Uint8Array(total);
  let offset = 0;
  for (const chunk of chunks) {
    whole.set(chunk, offset);
    offset += chunk.length;
  }
  return whole;
}

/** Answers the first part, and keeps the output if it has more. */
export function keepResult(output: Uint8Array, facts: UtilityFacts): UtilityAnswer {
  // An empty output still counts as one part. One byte more than `partBytes` makes two, and the
  // second, of a single byte, waits for `blobPart`.
  const parts = Math.max(1, Math.ceil(output.length / LIMITS.partBytes));
  const token = parts > 1 ? randomToken() : '';
  if (parts > 1) {
    results.admit(output.length);
    results.entries.set(token, { output, parts, size: output.length, used: Date.now() });
  }
  return { facts: { ...facts, outputBytes: output.length, parts, token }, bytes: output.slice(0, LIMITS.partBytes) };
}

export function blobPart(options: TaskOptions): UtilityAnswer {
  const { output, parts } = results.get(options['token']);
  const index = Number(options['index']);
  // Index 0 is refused because `keepResult` has already answered that part. A kept result has at
  // least two parts, so index 1 exists.
  if (!isWholeNumber(index, 1, parts - 1)) throw rejection('No such part');
  // Reading the last part drops the result, whether or not the others were read, so a caller must
  // ask for it last.
  if (index === parts - 1) results.entries.delete(String(options['token']));
  return { facts: { index }, bytes: output.slice(index * LIMITS.partBytes, (index + 1) * LIMITS.partBytes) };
}
