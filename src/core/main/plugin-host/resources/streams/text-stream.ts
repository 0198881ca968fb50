/*
 * Decodes the bytes a producer writes into pages of text, and lets a reader fetch them by a cursor
 * that counts UTF-8 bytes from the start of the stream. Two modes differ in what happens when the
 * reader is slow: "log" evicts its oldest pages and reports the gap, while "data" keeps everything
 * unread, pauses the producer and forgets a page once it was read. A stream leaves "open" once, by
 * ending, failing or closing, and that wakes whoever waits on it. Reads never block; the two
 * waiting methods are built on the same listener sets that producers use.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type {
  PluginTextStreamPage,
  PluginTextStreamState,
  PluginTextStreamStatus,
} from '#contracts/plugin-api/resources/records.ts';
import {
  MAX_TEXT_STREAM_WAIT_MS,
  type PluginTextStreamDeclaration,
} from '#contracts/plugin-api/workers/argument-primitives/text-streams.ts';
import type { PLUGIN_TEXT_STREAM_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { Release } from '../contract.ts';
import { PluginTextStreamError } from '../errors.ts';
import { PLUGIN_TEXT_STREAM_READ_BYTES } from '../limits.ts';
import { pagesOf, PluginTextStreamChunks } from './chunks.ts';

export type PluginTextStreamLimits = Readonly<Record<keyof typeof PLUGIN_TEXT_STREAM_LIMITS, number>>;

/** After "paused" the text is kept, but the producer must wait for its drain listener. */
export type PluginTextStreamWrite = 'accepted' | 'paused' | 'refused';

type TerminalListener = (state: PluginTextStreamState, failure: string | null) => void;
type TextListener = (text: string, start: number) => void;

/** The writing end of a stream. Each `on…` answers how to stop listening. */
export interface PluginTextStreamProducer {
  readonly ref: PluginRef;
  readonly mode: PluginTextStreamDeclaration['mode'];
  write(bytes: Uint8Array): PluginTextStreamWrite;
  end(): PluginTextStreamState;
  fail(code: string): void;
  /** Once, when a paused stream resumes. */
  onDrain(listener: () => void): Release;
  /** Once, when the stream leaves "open"; at once if it has. */
  onTerminal(listener: TerminalListener): Release;
  onText(listener: TextListener): Release;
}

/** UTF-8 text that is only ever added to, and read by byte position. */
export class TextStream implements Omit<PluginTextStreamProducer, 'ref'> {
  readonly mode: PluginTextStreamDeclaration['mode'];
  readonly #limits: PluginTextStreamLimits;
  readonly #cap: number;
  /**
   * Malformed bytes throw instead of turning into replacement characters, and a byte order mark
   * stays in the text. So the byte length of the decoded text equals that of the input, which the
   * cursor arithmetic rests on.
   */
  readonly #decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  readonly #pages = new PluginTextStreamChunks();
  readonly #drainListeners = new Set<() => void>();
  readonly #terminalListeners = new Set<TerminalListener>();
  readonly #textListeners = new Set<TextListener>();
  #totalBytes = 0;
  #droppedBytes = 0;
  #isPaused = false;
  #state: PluginTextStreamState = 'open';
  #failure: string | null = null;

  constructor({ mode, capBytes }: PluginTextStreamDeclaration, limits: PluginTextStreamLimits) {
    this.mode = mode;
    this.#limits = limits;
    // A log has no cap, because eviction bounds what it keeps.
    this.#cap = mode === 'data' ? (capBytes ?? limits.maxCapBytes) : Infinity;
  }

  get status(): PluginTextStreamStatus {
    return Object.freeze({ state: this.#state, failure: this.#failure, totalBytes: this.#totalBytes });
  }

  get retainedText(): { readonly text: string; readonly droppedBytes: number } {
    return { text: this.#pages.text(), droppedBytes: this.#droppedBytes };
  }

  write(bytes: Uint8Array): PluginTextStreamWrite {
    if (this.#state !== 'open' || !(bytes instanceof Uint8Array)) return 'refused';
    // A character split over two writes is held back by the decoder: C3 alone yields an empty text
    // and moves no position, and the A9 that follows yields "é" and two bytes.
    return this.#accept(() => this.#decoder.decode(bytes, { stream: true }));
  }

  end(): PluginTextStreamState {
    // The last decode flushes the decoder. If a character was left incomplete it throws, the
    // stream fails, and the answer is "failed" rather than "ended".
    if (this.#state === 'open' && this.#accept(() => this.#decoder.decode()) !== 'refused') this.#terminate('ended');
    return this.#state;
  }

  fail(code: string): void {
    this.#terminate('failed', code);
  }

  close(): void {
    this.#terminate('closed');
    // Needed for a stream that had already ended or failed, where the call above does nothing. A
    // failure code stays readable in the status.
    this.#state = 'closed';
    this.#pages.clear();
    this.#textListeners.clear();
  }

  onDrain(listener: () => void): Release {
    return listen(this.#drainListeners, listener);
  }

  onTerminal(listener: TerminalListener): Release {
    if (this.#state === 'open') return listen(this.#terminalListeners, listener);
    listener(this.#state, this.#failure);
    return () => {};
  }

  onText(listener: TextListener): Release {
    return listen(this.#textListeners, listener);
  }

  /** Never waits. A "data" stream forgets what it answers. */
  read(cursor: number): PluginTextStreamPage {
    this.#assertReached(cursor);
    // Where the text at the cursor is gone, reading starts at the oldest page still kept.
    const from = Math.max(cursor, this.#oldest);
    // The retry of a read whose answer was lost must not pass for a read without a gap.
    if (from > cursor && this.mode === 'data' && this.#state !== 'failed') throw noPosition();
    let text = '';
    let next = from;
    for (const page of this.#pages.after(from)) {
      // Pages are answered whole, so a cursor that falls inside one is no position a read could
      // have handed out.
      if (page.start < from) throw noPosition();
      // The first page is taken whatever its size, so that a read makes progress. With a limit of
      // 100 bytes, pages of 60 and 50 come in two reads.
      if (next > from && next - from + page.bytes > PLUGIN_TEXT_STREAM_READ_BYTES) break;
      text += page.text;
      next += page.bytes;
    }
    // For a cursor of 0 and an oldest kept byte of 300, a log reports 300. This is the gap of this
    // read; `droppedBytes` is the sum over the stream's life.
    const dropped = this.mode === 'log' ? from - cursor : 0;
    const page = {
      text,
      cursor: next,
      dropped,
      droppedBytes: this.#droppedBytes,
      state: this.#state,
      failure: this.#failure,
    };
    // A producer that resumes may write and end within this call: the answer tells the state before that.
    if (this.mode === 'data') this.#consume(next);
    return Object.freeze(page);
  }

  isReady(cursor: number): boolean {
    this.#assertReached(cursor);
    // A stream that is no longer open counts as ready, since no more text will come to wait for.
    return this.#state !== 'open' || this.#totalBytes > cursor;
  }

  async waitForText(cursor: number, timeoutMs: number, signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    // Written as a negation so that NaN also returns at once.
    if (this.isReady(cursor) || !(timeoutMs > 0)) return;
    await this.#change((wake) => this.onText(wake), signal, Math.min(timeoutMs, MAX_TEXT_STREAM_WAIT_MS));
  }

  async waitForRoom(signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    // A loop, because another drain listener may write and pause the stream again before this one
    // continues. Termination lifts the pause, so the wait ends then too.
    while (this.#isPaused) await this.#change((wake) => this.onDrain(wake), signal);
  }

  get #oldest(): number {
    // With no page kept this is the end of the stream, which makes the retained size zero.
    return this.#pages.first?.start ?? this.#totalBytes;
  }

  get #retainedBytes(): number {
    return this.#totalBytes - this.#oldest;
  }

  #assertReached(cursor: number): void {
    if (!Number.isSafeInteger(cursor) || cursor < 0 || cursor > this.#totalBytes) throw noPosition();
  }

  #accept(decode: () => string): PluginTextStreamWrite {
    let text: string;
    try {
      text = decode();
    } catch {
      this.fail('output_decode_failed');
      return 'refused';
    }
    if (text !== '') {
      const start = this.#totalBytes;
      const end = start + Buffer.byteLength(text);
      // Checked before anything is stored: the text that would cross the cap is dropped whole, and
      // the failure also clears what a "data" stream still held.
      if (end > this.#cap) {
        this.fail('output_limit');
        return 'refused';
      }
      this.#pages.push(pagesOf(text, start, this.#limits.chunkBytes));
      this.#totalBytes = end;
      if (this.mode === 'log') this.#evict();
      else if (this.#retainedBytes > this.#limits.dataPendingBytes) this.#isPaused = true;
      // Runs after the page and the total are in place, so a listener may read at once. The copy
      // keeps the round steady when listeners come or go during it.
      for (const listener of Array.from(this.#textListeners)) listener(text, start);
    }
    // Looked up after the listeners ran, because one that reads may have lifted the pause already.
    return this.#isPaused ? 'paused' : 'accepted';
  }

  #evict(): void {
    // The newest page stays even if it alone exceeds the ring. With a ring of 100 and three pages
    // of 40, the first goes and 80 bytes remain.
    while (this.#retainedBytes > this.#limits.logRingBytes && this.#pages.length > 1) {
      this.#droppedBytes += this.#pages.shift()?.bytes ?? 0;
    }
  }

  #consume(cursor: number): void {
    while (this.#oldest < cursor) this.#pages.shift();
    // Resumes at half the limit, not just below it, so the producer doesn't flip between the two
    // at each page: with 1000 it pauses above 1000 and resumes at 500.
    if (!this.#isPaused || this.#retainedBytes > this.#limits.dataPendingBytes / 2) return;
    // Cleared before the listeners run, since one of them may write straight away and pause the
    // stream again.
    this.#isPaused = false;
    for (const listener of takeAll(this.#drainListeners)) listener();
  }

  #terminate(state: PluginTextStreamState, failure: string | null = null): void {
    // The first terminal state wins; a later end or failure changes nothing.
    if (this.#state !== 'open') return;
    this.#state = state;
    this.#failure = failure;
    // A failed "data" stream gives up its unread text. A read then answers an empty page that
    // carries the failure.
    if (state === 'failed' && this.mode === 'data') this.#pages.clear();
    this.#isPaused = false;
    // Drain listeners are dropped without a call. `waitForRoom` still wakes, because it listens
    // for the terminal state as well.
    this.#drainListeners.clear();
    for (const listener of takeAll(this.#terminalListeners)) listener(state, failure);
  }

  /** Ends with that change, with the open stream, or with the time. */
  async #change(subscribe: (wake: () => void) => Release, signal?: AbortSignal, timeoutMs?: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const wake = (): void => resolve();
    const stops = [subscribe(wake), this.onTerminal(wake)];
    const timer = timeoutMs === undefined ? undefined : setTimeout(wake, timeoutMs);
    signal?.addEventListener('abort', wake);
    await promise;
    for (const stop of stops) stop();
    clearTimeout(timer);
    signal?.removeEventListener('abort', wake);
    // An abort only wakes the wait; it is thrown here, after the listeners and the timer have been
    // removed.
    signal?.throwIfAborted();
  }
}

function noPosition(): PluginTextStreamError {
  return new PluginTextStreamError('text_stream_unknown', 'that is not a position of this stream');
}

function listen<Listener>(listeners: Set<Listener>, listener: Listener): Release {
  // A set holds the same function once, so two subscriptions of one function share an entry and
  // the first release ends both.
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function takeAll<Listener>(listeners: Set<Listener>): Listener[] {
  // Emptying the set before the calls makes each listener fire once, and one that subscribes again
  // meanwhile is kept for the next time.
  const taken = [...listeners];
  listeners.clear();
  return taken;
}
