/*
 * Decodes JSON frames for many consumers on a fixed set of worker threads, with at most one job on
 * each. A decode call puts a job in a shared queue, `#pump` moves it to an idle slot, `#post`
 * hands its memory to the thread, and `#receive` settles it from the reply. A posted job that
 * fails, times out or is aborted goes through `#retire` instead, which ends the thread before the
 * slot is used again. Both paths meet in `#finish`, which also gives back the job's place in the
 * count that `vacancy` looks at.
 */
import { Worker } from 'node:worker_threads';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { joinParserWorkerTermination, type ParserWorker } from '#core/shared/lifecycle/parser-worker.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import type { ProtocolFrame } from './frames.ts';
import {
  DECODER_RESOURCE_LIMITS,
  DECODER_SLOTS,
  MAX_DECODER_ERROR_CHARS,
  MAX_DECODER_JOBS,
  PROTOCOL_FRAME_BYTES,
} from './limits.ts';

/** One consumer's hold on the pool. */
export interface ProtocolJsonHandle {
  /** The frame's memory belongs to the pool from then on. The deadline counts from the epoch. */
  decode(frame: ProtocolFrame, signal: AbortSignal, deadline: number): Promise<unknown>;
  /** Nothing while the pool takes another job; else a promise that resolves when one has ended. */
  vacancy(): Promise<void> | undefined;
  release(): Promise<void>;
}

interface Job {
  readonly id: number;
  readonly bytes: number;
  readonly signal: AbortSignal;
  readonly deadline: number;
  readonly outcome: PromiseWithResolvers<unknown>;
  readonly cleanUp: () => void;
  /** Null once the job is done. */
  frame: ProtocolFrame | null;
}

/**
 * A slot takes a job only while `closing` and `job` are both null. A null `thread` just means that
 * the next job has to start one.
 */
interface Slot {
  thread: { readonly worker: ParserWorker; readonly exited: Promise<void> } | null;
  closing: Promise<void> | null;
  job: Job | null;
}

const CLOSED = 'Protocol decoder is closed';
const TIMED_OUT = 'Protocol JSON decode timed out';
const INVALID_REPLY = 'Invalid protocol decoder reply';
const CLEANUP_FAILED = 'Protocol decoder cleanup failed';

/**
 * Parses the large messages of all language servers and debug adapters on two threads, which start
 * with their first job and end with the last consumer. A thread never goes on after a failure.
 */
export class ProtocolJsonPool {
  readonly #startWorker: () => ParserWorker;
  readonly #clock: Clock;
  readonly #slots = Array.from({ length: DECODER_SLOTS }, (): Slot => ({ thread: null, closing: null, job: null }));
  readonly #queued: Job[] = [];
  /**
   * Shared by all who wait. The first job to end wakes them together for one free place, so each
   * must ask for a vacancy again before it decodes.
   */
  #vacancy: PromiseWithResolvers<void> | null = null;
  #consumers = 0;
  /** With this many frames of limited size, their bytes are limited too. */
  #accepted = 0;
  #nextId = 1;

  /** Takes the address of the "protocol-json" worker script. */
  constructor(worker: URL | (() => ParserWorker), clock: Clock = systemClock) {
    this.#startWorker =
      worker instanceof URL ? () => new Worker(worker, { resourceLimits: DECODER_RESOURCE_LIMITS }) : worker;
    this.#clock = clock;
  }

  /**
   * Releasing twice gives the same promise and lowers the count once, so one handle can't take
   * away another consumer's threads.
   */
  retain(): ProtocolJsonHandle {
    let released: Promise<void> | undefined;
    this.#consumers += 1;
    return {
      decode: (frame, signal, deadline) =>
        released ? Promise.reject(new Error(CLOSED)) : this.#decode(frame, signal, deadline),
      vacancy: () =>
        this.#accepted < MAX_DECODER_JOBS ? undefined : (this.#vacancy ??= Promise.withResolvers()).promise,
      release: () => (released ??= this.#release()),
    };
  }

  async #decode(frame: ProtocolFrame, signal: AbortSignal, deadline: number): Promise<unknown> {
    // Refused before anything is counted or armed, so there is nothing to undo.
    const refusal = this.#overdue({ signal, deadline });
    if (refusal) throw refusal.error;
    // Eight frames of at most 64 MiB make 512 MiB the ceiling. With 7 accepted another job fits;
    // with 8 it is refused, not queued.
    if (frame.bytes > PROTOCOL_FRAME_BYTES || this.#accepted >= MAX_DECODER_JOBS)
      throw new Error('Protocol JSON decoder backlog exceeds its byte budget');
    // This callback and the next use `job` before its declaration, so neither may run until the
    // job below exists.
    const abort = (): void => this.#cancel(job, signal.reason);
    const disarm = this.#clock.after(deadline - this.#clock.now(), () => this.#cancel(job, new Error(TIMED_OUT)));
    signal.addEventListener('abort', abort, { once: true });
    const job: Job = {
      id: this.#nextId++,
      frame,
      bytes: frame.bytes,
      signal,
      deadline,
      outcome: Promise.withResolvers(),
      cleanUp() {
        disarm();
        signal.removeEventListener('abort', abort);
      },
    };
    this.#accepted += 1;
    this.#queued.push(job);
    this.#pump();
    return await job.outcome.promise;
  }

  /**
   * The error is wrapped because an abort reason can be any value, even null, which would
   * otherwise look like "not overdue". Reaching the deadline exactly counts as missing it.
   */
  #overdue({ signal, deadline }: Pick<Job, 'signal' | 'deadline'>): { error: unknown } | null {
    if (signal.aborted) return { error: signal.reason };
    return this.#clock.now() >= deadline ? { error: new Error(TIMED_OUT) } : null;
  }

  /**
   * Settles a job once: a null frame marks it as done, so a later call changes nothing and the
   * count can't drop twice.
   */
  #finish(job: Job | null, outcome: { value: unknown } | { error: unknown }): void {
    if (job === null || job.frame === null) return;
    job.frame = null;
    job.cleanUp();
    this.#accepted -= 1;
    this.#vacancy?.resolve();
    this.#vacancy = null;
    if ('error' in outcome) job.outcome.reject(outcome.error);
    else job.outcome.resolve(outcome.value);
  }

  /**
   * A job in a slot can't be taken back from its thread, so it rejects only after that thread has
   * ended. A queued job rejects at once.
   */
  #cancel(job: Job, error: unknown): void {
    const slot = this.#slots.find((each) => each.job === job);
    if (slot) return this.#retireUnwatched(slot, error);
    if (this.#queued.includes(job)) this.#queued.splice(this.#queued.indexOf(job), 1);
    this.#finish(job, { error });
  }

  /**
   * One slot may go through several jobs here: with an overdue job ahead of a live one, the first
   * is finished and the second posted to the same slot.
   */
  #pump(): void {
    for (const slot of this.#slots) {
      while (this.#consumers > 0 && slot.closing === null && slot.job === null) {
        const job = this.#queued.shift();
        if (job === undefined) return;
        const overdue = this.#overdue(job);
        if (overdue) this.#finish(job, overdue);
        else this.#post(slot, job);
      }
    }
  }

  #post(slot: Slot, job: Job): void {
    slot.job = job;
    try {
      slot.thread ??= this.#create(slot);
      // The buffers are moved, not copied, and can't be read here afterwards.
      const chunks = job.frame!.chunks.map(withOwnMemory);
      const memory = chunks.map(({ buffer }) => buffer as ArrayBuffer);
      slot.thread.worker.postMessage({ id: job.id, chunks, bytes: job.bytes }, memory);
    } catch (error) {
      // A thread that exists is ended after a failed post. If none could be started, only the job
      // fails and the slot stays usable.
      if (slot.thread) return this.#retireUnwatched(slot, error);
      slot.job = null;
      this.#finish(job, { error });
    }
  }

  #create(slot: Slot): NonNullable<Slot['thread']> {
    const worker = this.#startWorker();
    const exit = Promise.withResolvers<void>();
    worker.on('message', (reply) => this.#receive(slot, reply));
    worker.on('error', (error) => this.#retireUnwatched(slot, error));
    worker.on('exit', (code) => {
      exit.resolve();
      this.#retireUnwatched(slot, new Error(`Protocol decoder exited (${code})`));
    });
    return { worker, exited: exit.promise };
  }

  #receive(slot: Slot, reply: unknown): void {
    const { job } = slot;
    if (slot.closing || job === null) return;
    if (!isPlainRecord(reply) || reply['id'] !== job.id || typeof reply['ok'] !== 'boolean')
      return this.#retireUnwatched(slot, new Error(INVALID_REPLY));
    // A reply can arrive before a late timer fires, so the deadline is checked again. Even a plain
    // syntax error costs the thread.
    const failure = this.#overdue(job) ?? (reply['ok'] ? null : { error: reportedError(reply['error']) });
    if (failure) return this.#retireUnwatched(slot, failure.error);
    slot.job = null;
    this.#finish(job, { value: reply['value'] });
    this.#pump();
  }

  #retireUnwatched(slot: Slot, error: unknown): void {
    if (slot.closing) return;
    this.#retire(slot, error).catch((failure) => console.error('[protocol-json] decoder cleanup failed', failure));
  }

  #retire(slot: Slot, error: unknown): Promise<void> {
    const { thread } = slot;
    if (slot.closing || thread === null) return slot.closing ?? Promise.resolve();
    const empty = (jobError: unknown): void => {
      const { job } = slot;
      // The slot must be free before `#pump` runs, or a waiting job would not get it.
      Object.assign(slot, { thread: null, closing: null, job: null });
      this.#finish(job, { error: jobError });
      this.#pump();
    };
    // Starting in a later microtask sets `closing` before any termination code runs, and turns a
    // synchronous throw into a rejection.
    slot.closing = Promise.resolve()
      .then(() => joinParserWorkerTermination(thread.worker, thread.exited))
      .then(
        () => empty(error),
        (failure: unknown) => {
          empty(new AggregateError([error, failure], CLEANUP_FAILED));
          throw failure;
        },
      );
    return slot.closing;
  }

  async #release(): Promise<void> {
    // While other consumers remain, jobs of this one still run to their end. Only the last release
    // empties the queue and waits for the threads.
    this.#consumers -= 1;
    if (this.#consumers > 0) return;
    const error = new Error(CLOSED);
    for (const job of this.#queued.splice(0)) this.#finish(job, { error });
    await settleAll(
      CLEANUP_FAILED,
      this.#slots.map((slot) => this.#retire(slot, error)),
    );
  }
}

/** Moving a chunk takes all of its memory along, also what belongs to the next frame. */
function withOwnMemory(chunk: Uint8Array): Uint8Array {
  // A view of 100 bytes on a buffer of 65536 is copied into a buffer of 100; a view that fills its
  // buffer moves as it is.
  return chunk.byteLength === chunk.buffer.byteLength ? chunk : new Uint8Array(chunk);
}

function reportedError(report: unknown): Error {
  const { name, message } = isPlainRecord(report) ? report : {};
  if (typeof message !== 'string' || message.length > MAX_DECODER_ERROR_CHARS) return new Error(INVALID_REPLY);
  return name === 'SyntaxError' ? new SyntaxError(message) : new Error(message);
}
