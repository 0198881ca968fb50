/** A worker's way to its task ledger, which is far too large to cross in one message. */
import {
  AGENT_LEDGER_WIRE_MAX_CHARS,
  applyAgentLedgerPatch,
  isAgentLedgerWriteChunk,
} from '#contracts/plugin-api/agents/ledger-patches.ts';
import { isAgentLedgerDigest } from '#contracts/plugin-api/agents/refs.ts';
import type { AgentLedgerPublication, AgentLedgerRead } from '#contracts/shared/channels/agents/tasks.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginBridgePort } from '../../workers/request.ts';
import type { AgentLedgerPort } from './host-ports.ts';
import { AGENT_LEDGER_CHUNK_CHARS, MAX_LEDGER_READS } from './limits.ts';

/** Either the text, whole or up to a cursor, or that the caller has it already. */
export interface LedgerPiece {
  /**
   * Null either when the ledger holds no text or, together with `unchanged`, when the caller's
   * digest still matches.
   */
  readonly text: string | null;
  readonly digest: string | null;
  readonly unchanged?: true;
  /**
   * Present while more of the text is left; `ledgerReadNext` takes it for the rest.
   */
  readonly cursor?: string;
}

interface LedgerWrite {
  readonly id: string;
  readonly expected: string | null;
  readonly chunks: string[];
  bytes: number;
}

/** A piece of the text from an offset on, and where the next one begins. It never ends within a character. */
export function ledgerChunk(text: string, from: number): { readonly piece: string; readonly next: number } {
  let next = Math.min(from + AGENT_LEDGER_CHUNK_CHARS, text.length);
  const isWithin = next < text.length && next > from;
  // A surrogate pair takes two code units, and a cut between them would leave half a character in
  // each piece. With a chunk size of 4, three letters and one emoji have length 5: the cut at 4
  // falls inside the pair, so it moves to 3.
  const splitsPair = (text.charCodeAt(next - 1) & 0xfc00) === 0xd800 && (text.charCodeAt(next) & 0xfc00) === 0xdc00;
  if (isWithin && splitsPair) next -= 1;
  return { piece: text.slice(from, next), next };
}

export class WorkerAgentLedger implements PluginBridgePort {
  readonly #ledger: AgentLedgerPort;
  readonly #post: (message: { readonly type: string; readonly [member: string]: unknown }) => void;
  /**
   * Unfinished reads by cursor. Each keeps the text as it was at the first piece, so later pieces
   * never mix two versions of the ledger.
   */
  readonly #reads = new Map<string, { readonly text: string; offset: number }>();
  /**
   * Shared by reads and writes, so no number is given twice: a read may get `ledger-read:1` and
   * the next write `ledger-write:2`.
   */
  #sequence = 0;
  /** What was read last: patches are made against it. */
  #base: AgentLedgerRead | null = null;
  /**
   * There is one slot: a second start drops the unfinished write, and its id counts as expired
   * from then on.
   */
  #write: LedgerWrite | null = null;
  #watch: { dispose(): void } | null = null;
  #isDisposed = false;

  constructor(
    ledger: AgentLedgerPort,
    post: (message: { readonly type: string; readonly [member: string]: unknown }) => void,
  ) {
    this.#ledger = ledger;
    this.#post = post;
  }

  capacityHolds(): readonly string[] {
    return this.#write || this.#reads.size > 0 ? ['handle'] : [];
  }

  async ledgerRead(knownDigest?: unknown): Promise<LedgerPiece> {
    if (knownDigest != null && !isAgentLedgerDigest(knownDigest)) throw new Error('agent_ledger_digest_invalid');
    const { text, digest } = (this.#base = await this.#ledger.read());
    if (knownDigest != null && knownDigest === digest) return { text: null, digest, unchanged: true };
    if (text === null) return { text, digest };
    const { piece, next } = ledgerChunk(text, 0);
    if (next === text.length) return { text: piece, digest };
    const cursor = `ledger-read:${(this.#sequence += 1)}`;
    const [oldest] = this.#reads.keys();
    // A map keeps the order of insertion, and reading on doesn't change it, so the read that began
    // first gives way. Its cursor then fails as expired.
    if (this.#reads.size >= MAX_LEDGER_READS && oldest !== undefined) this.#reads.delete(oldest);
    this.#reads.set(cursor, { text, offset: next });
    return { text: piece, digest, cursor };
  }

  ledgerReadNext(cursor: string): { readonly text: string; readonly cursor: string | null } {
    const read = this.#reads.get(cursor);
    if (!read) throw new Error('agent_ledger_read_expired');
    const { piece, next } = ledgerChunk(read.text, read.offset);
    // The offset moves with each call under the same cursor, so a piece can't be asked for twice.
    read.offset = next;
    if (next < read.text.length) return { text: piece, cursor };
    this.#reads.delete(cursor);
    return { text: piece, cursor: null };
  }

  async ledgerPublishPatch(expected: string | null, patch: string): Promise<AgentLedgerPublication> {
    // A patch fits just the text it was made from. The last text read or published serves if its
    // digest is the expected one; otherwise the ledger is read once more.
    const base = this.#base?.digest === expected ? this.#base : (this.#base = await this.#ledger.read());
    if (base.digest !== expected || base.text === null) {
      return { ok: false, code: 'ledger_concurrent_owner', digest: base.digest };
    }
    return await this.#publish(expected, applyAgentLedgerPatch(base.text, patch));
  }

  ledgerPublishStart(expected: string | null): { readonly id: string } {
    const id = `ledger-write:${(this.#sequence += 1)}`;
    this.#write = { id, expected, chunks: [], bytes: 0 };
    return { id };
  }

  ledgerPublishAppend(id: string, chunk: unknown): void {
    const write = this.#write;
    if (write?.id !== id || !isAgentLedgerWriteChunk(chunk)) throw new Error('agent_ledger_write_expired');
    // Counted before the chunk is kept. Going over the limit drops the whole write, so a further
    // append or commit fails as expired.
    write.bytes += utf8Length(chunk);
    if (write.bytes > AGENT_LEDGER_WIRE_MAX_CHARS) {
      this.#write = null;
      throw new Error('ledger_limit_exceeded');
    }
    write.chunks.push(chunk);
  }

  async ledgerPublishCommit(id: string, finalChunk = ''): Promise<AgentLedgerPublication> {
    if (this.#write?.id !== id) throw new Error('agent_ledger_write_expired');
    if (finalChunk !== '') this.ledgerPublishAppend(id, finalChunk);
    const { expected, chunks } = this.#write;
    // Cleared before the wait: a second commit with this id fails, and a write started meanwhile
    // keeps the slot. After a refusal the text must be sent again.
    this.#write = null;
    return await this.#publish(expected, chunks.join(''));
  }

  ledgerPublishAbort(id: string): void {
    // An abort that comes late has another id and leaves the newer write alone.
    if (this.#write?.id === id) this.#write = null;
  }

  ledgerWatch(isWanted: boolean): void {
    if (!isWanted) {
      this.#watch?.dispose();
      this.#watch = null;
      return;
    }
    this.#watch ??= this.#ledger.onChanged(({ digest, openSession }) => {
      if (this.#isDisposed) return;
      this.#post({ type: 'agent-ledger-changed', digest, ...(openSession && { openSession }) });
    });
  }

  dispose(): void {
    this.#isDisposed = true;
    this.ledgerWatch(false);
    this.#reads.clear();
    this.#write = null;
    this.#base = null;
  }

  async #publish(expected: string | null, text: string): Promise<AgentLedgerPublication> {
    const answer = await this.#ledger.publish(expected, text);
    // The next patch can build on the text just published without reading it back. A refused
    // publication leaves the base as it was.
    if (answer.ok) this.#base = { text, digest: answer.digest };
    return answer;
  }
}
