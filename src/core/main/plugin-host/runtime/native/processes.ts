/** The long-running native processes of all plugins. Each answers only to the window and installation that started it. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_NATIVE_LIMITS } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type {
  NativeProcessNotice,
  NativeStartAnswer,
  NativeTerminationCode,
} from '#contracts/plugin-api/native/results.ts';
import type { NativeProcessSnapshot } from '#contracts/plugin-api/workers/messages/processes.ts';
import { resolveProcessLaunch } from '../../../platform/process/launch.ts';
import { spawnDirectly, type SpawnProcess } from '../../../platform/process/supervised-child.ts';
import { mintRef, refOf, RefTable } from '../../resources/ref-table.ts';
import { OUTPUT_STREAMS } from '../sidecars/output/redaction.ts';
import { PluginNativeRunError, type OutputName, type PreparedNativeOperation } from './contract.ts';
import { MAX_ENDED_PROCESSES, PLUGIN_NATIVE_PROCESS_WATCH_MS, WRITE_DEADLINE_MS } from './limits.ts';
import { DISCARDING_SINK, textStreamSink, type OutputSink } from './output/sinks.ts';
import { NativeSupervision, spoilsOutput } from './supervision.ts';

export type NativeNoticeListener = (notice: NativeProcessNotice) => void;

/**
 * One started process, kept after it ends until it is stopped, forgotten or pushed out by later
 * ones. The fields that change are written only by this table.
 */
interface ProcessRecord extends PluginRef {
  readonly ownerId: string;
  readonly installationId: string;
  readonly run: NativeSupervision;
  readonly isInteractive: boolean;
  /**
   * Called after each change of the snapshot, both for callers in `watch` and for an input change
   * that must notice the end of the process.
   */
  readonly watchers: Set<() => void>;
  /**
   * Frozen and replaced as a whole by `#change`, so a snapshot already handed out never alters.
   */
  snapshot: NativeProcessSnapshot;
  /** A write or the close is on its way. One at a time also bounds the input that is pending. */
  isInputBusy: boolean;
  notice: NativeNoticeListener | undefined;
  /** When it is gone, and all that it held is given back. */
  joined?: Promise<void>;
}

/**
 * `exit` and `signal` are the process's own end. Of the other codes, those that spoil the output
 * count as failed, and the rest as stopped.
 */
function stateAfter(code: NativeTerminationCode): NativeProcessSnapshot['state'] {
  if (code === 'exit' || code === 'signal') return 'exited';
  return spoilsOutput(code) ? 'failed' : 'stopped';
}

export class PluginNativeProcesses {
  readonly #spawn: SpawnProcess;
  readonly #records = new RefTable<ProcessRecord>();

  constructor(spawn: SpawnProcess = spawnDirectly) {
    this.#spawn = spawn;
  }

  /** The prepared launch is the table's from here on, also when this fails. */
  async start(
    ownerId: string,
    installationId: string,
    prepared: PreparedNativeOperation,
    notice?: NativeNoticeListener,
  ): Promise<NativeStartAnswer> {
    const { command, argv, operation, producers } = prepared;
    // An output without a producer still gets a sink, so `#follow` can treat both names alike.
    const sinkOf = (name: OutputName): OutputSink =>
      producers[name] ? textStreamSink(name, producers[name]) : DISCARDING_SINK;
    const sinks = { stdout: sinkOf('stdout'), stderr: sinkOf('stderr') };
    let run: NativeSupervision;
    // Until the record exists nothing else would clean up, so a failure to resolve or spawn has to
    // do it here.
    try {
      const launch = resolveProcessLaunch(command, argv, { env: prepared.launch.env });
      run = new NativeSupervision({ spawn: this.#spawn, launch, prepared, sinks, isLong: true });
    } catch (error) {
      await prepared.cleanup();
      throw error;
    }
    const streams = { stdout: producers.stdout?.ref ?? null, stderr: producers.stderr?.ref ?? null };
    const isInteractive = operation.stdin === 'interactive-text';
    const inputState = isInteractive ? 'open' : 'closed';
    const record: ProcessRecord = {
      ...mintRef(),
      ownerId,
      installationId,
      run,
      isInteractive,
      watchers: new Set(),
      snapshot: Object.freeze({ revision: 0, state: 'running', inputState, inputRevision: 0, ...streams }),
      isInputBusy: false,
      notice: undefined,
    };
    // Added before the first wait, so that `stop`, `forget` and `usage` already see a process that
    // is still starting.
    this.#records.add(ownerId, record);
    // Set in the same turn as the add, so `#end` finds a promise to wait for however early it is
    // called.
    record.joined = this.#follow(record, prepared, sinks);
    await run.child.started;
    // Without a pid nothing was started. `stop` waits until the cleanup is done and drops the
    // record, so a failed start leaves no entry behind.
    if (run.child.pid === undefined) {
      await this.stop(ownerId, installationId, record);
      throw new PluginNativeRunError('spawn_failed');
    }
    // Attached only now: a failed start sends no notices, and its caller learns of it from the
    // error alone.
    record.notice = notice;
    // Must follow a successful spawn. From here on the cleanup leaves the output streams open for
    // their reader.
    prepared.publish();
    return { process: refOf(record), inputRevision: 0, ...streams };
  }

  snapshot(ownerId: string, installationId: string, ref: unknown): NativeProcessSnapshot {
    return this.#recordOf(ownerId, installationId, ref).snapshot;
  }

  /** At once when it has changed since that revision, or has ended; else at its next change, or after a while. */
  async watch(
    ownerId: string,
    installationId: string,
    ref: unknown,
    seenRevision: number,
  ): Promise<NativeProcessSnapshot> {
    const record = this.#recordOf(ownerId, installationId, ref);
    // With revision 4 held, a caller that saw 3 is answered at once and one that saw 4 waits. An
    // ended process never makes a caller wait.
    if (record.snapshot.revision > seenRevision || record.snapshot.state !== 'running') return record.snapshot;
    const { promise, resolve } = Promise.withResolvers<void>();
    // The timer settles the same promise as a change does, so after a quiet wait the caller gets
    // the snapshot with the revision it already knows.
    const timer = setTimeout(resolve, PLUGIN_NATIVE_PROCESS_WATCH_MS);
    record.watchers.add(resolve);
    await promise;
    clearTimeout(timer);
    record.watchers.delete(resolve);
    return record.snapshot;
  }

  /** Answers when the pipe has taken all of it, so that a slow reader holds the plugin back. */
  async write(ownerId: string, installationId: string, ref: unknown, expected: number, text: string): Promise<number> {
    const record = this.#inputOf(ownerId, installationId, ref, expected);
    const bytes = Buffer.from(text);
    // The limit counts bytes, not characters: "é" counts as 2. Encoding turns half a surrogate
    // pair into U+FFFD, so looking for that character refuses broken text, and also text that
    // really contains it.
    if (bytes.length === 0 || bytes.length > PLUGIN_NATIVE_LIMITS.writeBytes || bytes.includes('\uFFFD')) {
      throw new PluginNativeRunError('native_stdin_invalid', 'a write is 1…64 KiB of UTF-8');
    }
    const input = record.run.child.stdin;
    return await this.#changeInput(record, 'open', (done) => {
      if (!input?.writable)
        return done(new PluginNativeRunError('outcome_unknown', 'the process is not accepting input'));
      // Not sooner: after a time-out the pipe may still be reading these bytes.
      input.write(bytes, (error) => {
        // This also runs after a time-out. The promise is settled by then, so `done` changes
        // nothing, but the bytes are still wiped.
        bytes.fill(0);
        done(error);
      });
    });
  }

  async closeInput(ownerId: string, installationId: string, ref: unknown, expected: number): Promise<number> {
    const record = this.#inputOf(ownerId, installationId, ref, expected);
    const input = record.run.child.stdin;
    return await this.#changeInput(record, 'closed', (done) => {
      // Either the end callback or the close event may come first; the later one has no effect. An
      // input that can't be written any more counts as closed.
      if (input?.writable) input.once('close', () => done()).end(() => done());
      else done();
    });
  }

  /** Does nothing for a process that is another's. */
  async stop(ownerId: string, installationId: string, ref: unknown): Promise<void> {
    const record = this.#records.find(ownerId, ref);
    if (record?.installationId === installationId) await this.#end(record, 'stopped');
  }

  /** Those of a window, or of one installation in it; without an owner, all. They get no grace. */
  async forget(ownerId?: string, installationId?: string): Promise<void> {
    // A missing argument is replaced by the record's own value, so that comparison always holds.
    const isMeant = (record: ProcessRecord): boolean =>
      record.ownerId === (ownerId ?? record.ownerId) &&
      record.installationId === (installationId ?? record.installationId);
    const records = this.#records.all().map(([, record]) => record);
    // All are stopped side by side, and one that fails neither hides nor delays the others.
    await Promise.allSettled(records.filter(isMeant).map((record) => this.#end(record, 'revoked')));
  }

  /**
   * Counts ended processes too, as long as their records are kept.
   */
  usage(ownerId: string): number {
    return this.#records.of(ownerId).length;
  }

  async #follow(
    record: ProcessRecord,
    prepared: PreparedNativeOperation,
    sinks: Record<OutputName, OutputSink>,
  ): Promise<void> {
    // The order from here on matters: first the outputs are settled, then the launch is cleaned
    // up, and only then is the end made visible. Whoever sees an ended state can rely on that work
    // being over.
    const end = await record.run.ended;
    for (const name of OUTPUT_STREAMS) {
      if (spoilsOutput(end.terminationCode)) sinks[name].discard(end.terminationCode);
      // A stream that can't end well tells its reader so itself.
      else await sinks[name].finish().catch(() => undefined);
    }
    await prepared.cleanup();
    this.#change(record, { ...end, state: stateAfter(end.terminationCode) });
    const ended = this.#records.of(
      record.ownerId,
      ({ installationId, snapshot }) => installationId === record.installationId && snapshot.state !== 'running',
    );
    // Keeps the last `MAX_ENDED_PROCESSES` of this installation in the table's order. With two
    // more than that, the first two go; with as many or fewer, the slice is empty.
    for (const old of ended.slice(0, -MAX_ENDED_PROCESSES)) this.#records.remove(old.ownerId, old);
  }

  async #end(record: ProcessRecord, code: 'stopped' | 'revoked'): Promise<void> {
    record.run.stop(code, { immediate: code === 'revoked' });
    // For a process that has already ended this is settled or about to be, so stopping it merely
    // removes its record.
    await record.joined;
    this.#records.remove(record.ownerId, record);
    record.notice = undefined;
  }

  /**
   * Runs one input change and settles on whichever comes first: the answer of `act`, the deadline
   * or the end of the process. Later answers are ignored.
   */
  async #changeInput(
    record: ProcessRecord,
    inputState: 'open' | 'closed',
    act: (done: (error?: Error | null) => void) => void,
  ): Promise<number> {
    const { promise, resolve } = Promise.withResolvers<Error | null | undefined>();
    const timer = setTimeout(
      () => resolve(new PluginNativeRunError('timeout', 'the input was not accepted in time')),
      WRITE_DEADLINE_MS,
    );
    // If the process ends during a write, nobody knows how much it read, so that is an error.
    // During a close it is a success, because the input is gone either way.
    const onChange = (): unknown =>
      record.snapshot.state === 'running' || resolve(inputState === 'open' ? new Error('ended') : null);
    // No wait lies between the check in `#inputOf` and this line, so two callers can't both pass
    // it.
    record.isInputBusy = true;
    record.watchers.add(onChange);
    act(resolve);
    const error = await promise;
    clearTimeout(timer);
    record.watchers.delete(onChange);
    record.isInputBusy = false;
    // After success at revision 4 the next caller must expect 5. After an error the revision
    // stays, but `uncertain` is final: `#inputOf` accepts only `open`, so nothing can be sent
    // after text that may be half written.
    this.#change(
      record,
      error ? { inputState: 'uncertain' } : { inputState, inputRevision: record.snapshot.inputRevision + 1 },
    );
    if (!error) return record.snapshot.inputRevision;
    throw error instanceof PluginNativeRunError
      ? error
      : new PluginNativeRunError('outcome_unknown', 'the input may have been partly written');
  }

  /**
   * The only place that replaces a snapshot. Each call raises the revision by one, which `watch`
   * relies on, then tells the listener and wakes the watchers.
   */
  #change(record: ProcessRecord, changes: Partial<NativeProcessSnapshot>): void {
    record.snapshot = Object.freeze({ ...record.snapshot, ...changes, revision: record.snapshot.revision + 1 });
    record.notice?.({ process: refOf(record), snapshot: record.snapshot });
    for (const wake of record.watchers) wake();
  }

  /**
   * A process of another installation gives the same error as an unknown one, so the answer
   * doesn't reveal that it exists.
   */
  #recordOf(ownerId: string, installationId: string, ref: unknown): ProcessRecord {
    const record = this.#records.find(ownerId, ref);
    if (record?.installationId === installationId) return record;
    throw new PluginNativeRunError('invalid_process_ref', 'that process is not held here');
  }

  /**
   * Admits an input change only from a caller that knows the latest input revision. Two writers
   * that both expect 2 can't both succeed: the second meets a busy input or revision 3.
   */
  #inputOf(ownerId: string, installationId: string, ref: unknown, expected: number): ProcessRecord {
    const record = this.#recordOf(ownerId, installationId, ref);
    const { state, inputState, inputRevision } = record.snapshot;
    if (!record.isInteractive) throw new PluginNativeRunError('native_stdin_invalid', 'this process takes no input');
    if (record.isInputBusy || inputState !== 'open' || inputRevision !== expected) {
      throw new PluginNativeRunError('process_input_revision_conflict');
    }
    if (state !== 'running') throw new PluginNativeRunError('outcome_unknown', 'the process has ended');
    return record;
  }
}
