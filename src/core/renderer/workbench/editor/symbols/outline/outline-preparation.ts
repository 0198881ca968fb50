/*
 * Turns a document's symbols into a finished outline without holding up the window. A request
 * wraps the generator `outlineSteps` in a job, and the job's result is published only while that
 * job is still the current one and the caller still wants it. A new context replaces the running
 * job, whereas the same context lets it finish. Data that changed in the meantime is noticed
 * afterwards by comparing revisions, and the caller is then asked to catch up.
 */
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { SymbolTree } from '../../../../model/symbols/contract.ts';
import { CooperativePreparation, type ChannelConstructor } from '../../../../model/symbols/cooperative-preparation.ts';
import { symbolKeySteps } from '../../../../model/symbols/document-symbols.ts';
import { prepareSymbolLookupSteps } from '../../../../model/symbols/symbol-lookup.ts';
import {
  outlineDiagnosticSteps,
  outlineRowSteps,
  type DiagnosticIndex,
  type OutlineRow,
  type OutlineRowOptions,
  type SymbolKeys,
} from './outline-rows.ts';

export interface PreparedOutline {
  readonly keys: SymbolKeys;
  readonly rows: readonly OutlineRow[];
  /**
   * Both maps come from the same pass over `rows`, so an index found here fits that array and no
   * other.
   */
  readonly byKey: ReadonlyMap<string, OutlineRow>;
  readonly indexes: ReadonlyMap<string, number>;
  readonly diagnostics: DiagnosticIndex;
}

export interface OutlineInput extends OutlineRowOptions {
  /** What is being prepared. A request for the same as the running one is dropped. */
  readonly context: string;
  readonly nodes: SymbolTree;
  /** Is the result, unless following opened a branch. */
  readonly previous?: PreparedOutline | undefined;
  /**
   * The caller's count of changes when the request was made; `currentRevision` gives the count of
   * now.
   */
  readonly revision: number;
  /** Answers whether it opened a branch. */
  follow(keys: SymbolKeys): boolean;
  current(): boolean;
  currentRevision(): number;
  publish(prepared: PreparedOutline): void;
  failed(): void;
  /** Newer data came while the published rows were prepared. */
  catchUp(): void;
}

export const EMPTY_OUTLINE: PreparedOutline = {
  keys: new Map(),
  rows: [],
  byKey: new Map(),
  indexes: new Map(),
  diagnostics: { errors: [], warnings: [] },
};

interface Job {
  readonly context: string;
  readonly work: CooperativePreparation<PreparedOutline>;
  readonly done: Promise<void>;
}

/** Prepares the outline's rows in slices, one set at a time. */
export class OutlinePreparation {
  readonly #Channel: ChannelConstructor | undefined;
  #job: Job | undefined;
  #isDisposed = false;

  constructor(Channel?: ChannelConstructor) {
    this.#Channel = Channel;
  }

  get busy(): boolean {
    return this.#job !== undefined;
  }

  request(input: OutlineInput): void {
    // Under steady changes a restart each time might never show anything. The running job is left
    // to finish, and its older revision leads to `catchUp`.
    if (this.#isDisposed || this.#job?.context === input.context) return;
    this.cancel();
    // Names the job that is declared below, so a call before that declaration has ended would
    // throw.
    const isCurrent = (): boolean => this.#job === job && input.current();
    // `done` starts `#finish` in a microtask for the same reason: by then `job` is initialised and
    // stored.
    const job: Job = {
      context: input.context,
      work: new CooperativePreparation(outlineSteps(input), isCurrent, this.#Channel),
      done: Promise.resolve().then(() => this.#finish(job, input, isCurrent)),
    };
    this.#job = job;
  }

  cancel(): void {
    this.#job?.work.cancel();
    // Clearing the field makes `isCurrent` false for the old job, so a result that still arrives
    // is dropped.
    this.#job = undefined;
  }

  /** Also waits for those that begin meanwhile. */
  async whenReady(): Promise<void> {
    // `catchUp` can put a new job in the field before the awaited one settles, hence the loop.
    while (this.#job) await this.#job.done;
  }

  dispose(): void {
    this.#isDisposed = true;
    this.cancel();
  }

  async #finish(job: Job, input: OutlineInput, isCurrent: () => boolean): Promise<void> {
    let isPublished = false;
    try {
      const prepared = await job.work.done;
      if (prepared && isCurrent()) {
        input.publish(prepared.value);
        isPublished = true;
      }
    } catch (error) {
      if (isCurrent()) {
        console.error('[outline] preparation failed:', error);
        input.failed();
      }
    }
    // A newer job may have taken the field, and it must not be cleared from here.
    if (this.#job !== job) return;
    // Cleared before `catchUp`, or a request for the same context would be dropped as already
    // running.
    this.#job = undefined;
    if (isPublished && input.current() && input.currentRevision() !== input.revision) input.catchUp();
  }
}

function* outlineSteps(input: OutlineInput): Steps<PreparedOutline> {
  yield* prepareSymbolLookupSteps(input.nodes);
  const keys = input.keys ?? (yield* symbolKeySteps(input.nodes));
  // `follow` runs even without previous rows, since it also sets the selection. It comes before
  // the rows are made, so a branch that it opens is already open in them.
  if (!input.follow(keys) && input.previous) return input.previous;
  const diagnostics = input.diagnosticIndex ?? (yield* outlineDiagnosticSteps(input.diagnostics));
  const rows = yield* outlineRowSteps(input.nodes, { ...input, keys, diagnosticIndex: diagnostics });
  const byKey = new Map<string, OutlineRow>();
  const indexes = new Map<string, number>();
  for (const [index, row] of rows.entries()) {
    byKey.set(row.key, row);
    indexes.set(row.key, index);
    yield;
  }
  return { keys, rows, byKey, indexes, diagnostics };
}
