/*
 * Keeps text streams by window and lets a package reach only those of its own installation. Adding
 * a stream checks its declaration, reserves a slot in the room and files a record under a fresh
 * ref; forgetting it undoes this and closes the stream. The host writes through the producer
 * object that it gets on opening. A package writes by ref instead, and its appends and its end
 * pass through a queue of that stream, so they land in the order of the calls. Readers of both
 * kinds go through the same lookup, which answers a foreign ref just like an unknown one.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type {
  PluginTextStreamPage,
  PluginTextStreamState,
  PluginTextStreamStatus,
} from '#contracts/plugin-api/resources/records.ts';
import {
  pluginTextStreamDeclarationIssue,
  type PluginTextStreamDeclaration,
} from '#contracts/plugin-api/workers/argument-primitives/text-streams.ts';
import { PLUGIN_TEXT_STREAM_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { checkControl } from '../../../filesystem/reads/read-control.ts';
import type { PluginTransferBufferBudget } from '../buffer-budget.ts';
import type { CallControl, Release } from '../contract.ts';
import { PluginTextStreamError } from '../errors.ts';
import { mintRef, RefTable, refOf } from '../ref-table.ts';
import { PluginTextStreamMutationQueue } from './mutation-queue.ts';
import type { PluginTextStreamRoom } from './room.ts';
import { TextStream, type PluginTextStreamLimits, type PluginTextStreamProducer } from './text-stream.ts';

export interface PluginTextStreamRecord extends PluginRef {
  readonly installationId: string;
  readonly stream: TextStream;
  readonly release: Release;
  /** Only of a stream that the package itself writes. */
  readonly owned: PluginTextStreamMutationQueue | undefined;
}

/** The text streams that packages hold in each window: a process's output, or what the package itself appends. */
export class PluginTextStreamRegistry {
  readonly #room: PluginTextStreamRoom;
  readonly #limits: PluginTextStreamLimits;
  readonly #buffers: PluginTransferBufferBudget | undefined;
  readonly #records = new RefTable<PluginTextStreamRecord>();

  constructor(
    room: PluginTextStreamRoom,
    limits: PluginTextStreamLimits = PLUGIN_TEXT_STREAM_LIMITS,
    buffers?: PluginTransferBufferBudget,
  ) {
    this.#room = room;
    this.#limits = limits;
    this.#buffers = buffers;
  }

  /**
   * A stream that the host writes. An endless one may carry any amount, for a reader within the host: what was read is
   * forgotten, and with too much unread the producer waits.
   */
  open(
    ownerId: string,
    installationId: string,
    declaration: unknown,
    { isEndless = false }: { readonly isEndless?: boolean } = {},
  ): PluginTextStreamProducer {
    // Only the cap is lifted. The limit on pending text stays, and it is what makes the producer
    // of an endless stream wait.
    const limits = isEndless ? { ...this.#limits, maxCapBytes: Infinity } : this.#limits;
    const record = this.#add(ownerId, installationId, declaration, undefined, limits);
    const { stream } = record;
    // The producer holds the stream itself, not the ref, so its calls still reach the stream after
    // the registry has forgotten it; a write is then refused.
    return Object.freeze<PluginTextStreamProducer>({
      ref: refOf(record),
      mode: stream.mode,
      write: (bytes) => stream.write(bytes),
      end: () => stream.end(),
      fail: (code) => stream.fail(code),
      onDrain: (listener) => stream.onDrain(listener),
      onTerminal: (listener) => stream.onTerminal(listener),
      onText: (listener) => stream.onText(listener),
    });
  }

  /** A stream that the package writes. */
  create(ownerId: string, installationId: string, declaration: unknown): PluginRef {
    return refOf(this.#add(ownerId, installationId, declaration, new PluginTextStreamMutationQueue()));
  }

  /** Waits while the stream is paused. Text for a stream that has ended meanwhile is not kept: see the state. */
  async append(
    ownerId: string,
    installationId: string,
    ref: unknown,
    text: string,
    control?: CallControl,
  ): Promise<PluginTextStreamStatus> {
    checkControl(control);
    const { stream, owned } = this.#ownedRecord(ownerId, installationId, ref);
    const bytes = Buffer.from(text);
    // Asked for before the queue is entered and held until the append is over, so text that waits
    // for its turn or for the reader counts against the budget as well.
    const acquired = this.#buffers?.acquire(installationId, bytes.length, control?.signal);
    // If the signal takes the append out of the queue, nobody awaits the acquisition there. This
    // branch catches its failure, which would otherwise be an unhandled rejection, and gives the
    // cleanup below something to await that cannot throw.
    const releaseOrNothing = acquired?.catch(() => undefined);
    try {
      // Its place is taken before it waits for the budget, or a later end would overtake it.
      return await owned.run(async () => {
        await acquired;
        checkControl(control);
        await stream.waitForRoom(control?.signal);
        // Checked again after each wait, since the call may have lapsed meanwhile. Nothing is
        // awaited between this check and the write, so its answer still holds when the text lands.
        checkControl(control);
        stream.write(bytes);
        return stream.status;
      }, control?.signal);
    } finally {
      // Bytes may be granted even though the append was cancelled, so this waits for the outcome
      // and returns them.
      (await releaseOrNothing)?.();
    }
  }

  /** Lands after every append that came before. */
  async endOwned(
    ownerId: string,
    installationId: string,
    ref: unknown,
    control?: CallControl,
  ): Promise<PluginTextStreamState> {
    checkControl(control);
    const { stream, owned } = this.#ownedRecord(ownerId, installationId, ref);
    return owned.run(() => {
      checkControl(control);
      return stream.end();
    }, control?.signal);
  }

  /**
   * Does not queue, unlike an end: a failure takes effect at once, even while appends wait for a
   * reader who may never come.
   */
  failOwned(ownerId: string, installationId: string, ref: unknown): PluginTextStreamState {
    const { stream } = this.#ownedRecord(ownerId, installationId, ref);
    stream.fail('producer_failed');
    return stream.status.state;
  }

  read(ownerId: string, installationId: string, ref: unknown, cursor: number): PluginTextStreamPage {
    return this.#record(ownerId, installationId, ref).stream.read(cursor);
  }

  /** Whether there is text beyond the cursor, or will be none. It neither reads nor consumes. */
  async waitReady(
    ownerId: string,
    installationId: string,
    ref: unknown,
    cursor: number,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<boolean> {
    await this.#record(ownerId, installationId, ref).stream.waitForText(cursor, timeoutMs, signal);
    // Looked up anew, because the stream may have been closed during the wait; the caller then
    // gets "text_stream_unknown". A wait that ran out of time answers false here.
    return this.#record(ownerId, installationId, ref).stream.isReady(cursor);
  }

  /**
   * Synchronous, so a caller that goes through several refs in one pass sees them all at the same
   * moment.
   */
  snapshot(ownerId: string, installationId: string, ref: unknown): PluginTextStreamStatus {
    return this.#record(ownerId, installationId, ref).stream.status;
  }

  retainedText(ownerId: string, installationId: string, ref: unknown): TextStream['retainedText'] {
    return this.#record(ownerId, installationId, ref).stream.retainedText;
  }

  /**
   * Closing a stream that is gone, or that belongs to another installation, does nothing, where a
   * read would throw.
   */
  close(ownerId: string, installationId: string, ref: unknown): void {
    const record = this.find(ownerId, ref);
    if (record?.installationId === installationId) this.#forget(ownerId, [record]);
  }

  forget(ownerId: string): void {
    this.#forget(ownerId, this.#records.of(ownerId));
  }

  forgetPlugin(ownerId: string, installationId: string): void {
    this.#forget(
      ownerId,
      this.#records.of(ownerId, (record) => record.installationId === installationId),
    );
  }

  /**
   * Matches the window and the ref but not the installation, which is left to the caller to
   * compare.
   */
  find(ownerId: string, ref: unknown): PluginTextStreamRecord | undefined {
    return this.#records.find(ownerId, ref);
  }

  #add(
    ownerId: string,
    installationId: string,
    declaration: unknown,
    owned: PluginTextStreamRecord['owned'],
    limits = this.#limits,
  ): PluginTextStreamRecord {
    const issue = pluginTextStreamDeclarationIssue(declaration);
    if (issue !== null) {
      throw new PluginTextStreamError('text_stream_declaration_invalid', `the stream declaration is invalid: ${issue}`);
    }
    // Comes after the declaration check, so a refused declaration uses up no slot. The room
    // supplies the code and message when it is full, and they are thrown as a stream error.
    const release = this.#room.reserve(
      ownerId,
      installationId,
      ({ code, message }) => new PluginTextStreamError(code, message),
    );
    const stream = new TextStream(declaration as PluginTextStreamDeclaration, limits);
    const record = { ...mintRef(), installationId, stream, release, owned };
    this.#records.add(ownerId, record);
    return record;
  }

  #record(ownerId: string, installationId: string, ref: unknown): PluginTextStreamRecord {
    const record = this.find(ownerId, ref);
    if (record?.installationId === installationId) return record;
    throw new PluginTextStreamError('text_stream_unknown', 'this text stream is not held by this package');
  }

  #ownedRecord(ownerId: string, installationId: string, ref: unknown) {
    const { stream, owned } = this.#record(ownerId, installationId, ref);
    if (!owned) throw new PluginTextStreamError('text_stream_not_owner', 'only the stream that package created');
    return { stream, owned };
  }

  /** Every slot is free before a producer's listener runs, which may throw. */
  #forget(ownerId: string, records: readonly PluginTextStreamRecord[]): void {
    // The deferred closes run when the method is left, the last record's first. One that throws
    // does not keep the others from running; its error surfaces after them.
    using closing = new DisposableStack();
    for (const record of records) {
      this.#records.remove(ownerId, record);
      record.release();
      closing.defer(() => record.stream.close());
    }
  }
}
