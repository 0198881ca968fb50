/*
 * Runs one coverage import at a time across all owners in the process, and parses reports in a
 * worker. An admitted import claims the shared promise and gets a control whose checks throw once
 * its deadline passes, its root stops being current or its owner aborts it. When it ends, in
 * whatever way, the claim is released and those waiting for a turn or for the end of a closed root
 * go on. The class receives its parser through the constructor and knows nothing of workers.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { runParserWorker } from '#core/shared/lifecycle/parser-worker.ts';
import type { ReadControl } from '../../../filesystem/reads/read-control.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import type { CreateWorker } from '../contract.ts';
import { COVERAGE_IMPORT_DEADLINE_MS, MAX_COVERAGE_REPORT_BYTES } from '../limits.ts';
import { standalone } from '../reports/report-parsing.ts';
import type { CoverageParserAnswer, CoverageParseTask } from './coverage-parser.ts';

export interface CoverageControl extends ReadControl {
  parse(task: CoverageParseTask): Promise<CoverageParserAnswer>;
}

type Parse = (task: CoverageParseTask, signal: AbortSignal) => Promise<CoverageParserAnswer>;
type Admission<Value> = { readonly accepted: false } | { readonly accepted: true; readonly value: Value };

const CANCELLED = 'coverage_import_cancelled';
const INVALID_REPLY = 'coverage_parser_invalid_reply';
const PARSER_FAILURES = new Map([
  ['parser_cancelled', CANCELLED],
  ['parser_timed_out', 'coverage_import_timed_out'],
  ['parser_invalid_reply', INVALID_REPLY],
]);

/** The import of any owner: a report and its records can take some hundred megabytes. Resolves with its end. */
let running: Promise<void> | null = null;

function isAnswer(reply: unknown): reply is CoverageParserAnswer {
  if (!isPlainRecord(reply)) return false;
  const { ok, report, code } = reply;
  return ok === true ? !!report : ok === false && (code === 'invalid-utf8' || code === 'invalid-report');
}

export async function parseCoverageOffThread(
  task: CoverageParseTask,
  signal: AbortSignal,
  create: CreateWorker,
): Promise<CoverageParserAnswer> {
  if (signal.aborted) throw new Error(CANCELLED);
  if (task.bytes.byteLength > MAX_COVERAGE_REPORT_BYTES) throw new Error(INVALID_REPLY);
  // Transferring detaches the whole buffer from this thread, so the bytes need one that they share
  // with nothing else.
  const bytes = standalone(task.bytes);
  const deadlineAt = Date.now() + COVERAGE_IMPORT_DEADLINE_MS;
  try {
    return await runParserWorker({
      create,
      task: { ...task, bytes },
      transfer: [bytes.buffer],
      signal,
      deadlineAt,
      accepts: isAnswer,
    });
  } catch (error) {
    // Known worker failures get the import's own codes; anything else is thrown on unchanged.
    const message = error instanceof Error && PARSER_FAILURES.get(error.message);
    throw message ? new Error(message) : error;
  }
}

/** Admits an import while no other runs in the host, and ends it with its root or its owner. */
export class CoverageImportOwner {
  readonly #parse: Parse;
  /**
   * Only this owner's import, while the shared promise may belong to another owner.
   */
  #active: { root: string; controller: AbortController; settled: Promise<void> } | null = null;
  #disposed = false;

  constructor(parse: Parse) {
    this.#parse = parse;
  }

  async run<Value>(
    root: string,
    current: () => boolean,
    operation: (control: CoverageControl) => Promise<Value>,
  ): Promise<Admission<Value>> {
    // No await stands between this check and the claim below, so two calls can't both be admitted.
    if (this.#disposed || running) return { accepted: false };
    const controller = new AbortController();
    const { signal } = controller;
    const settlement = Promise.withResolvers<void>();
    running = settlement.promise;
    this.#active = { root, controller, settled: settlement.promise };
    const deadlineAt = Date.now() + COVERAGE_IMPORT_DEADLINE_MS;
    const timer = setTimeout(() => controller.abort(), COVERAGE_IMPORT_DEADLINE_MS);
    const assertCurrent = (): void => {
      // The timer can't fire while synchronous work holds the thread, so the clock is read here
      // too.
      if (Date.now() >= deadlineAt) controller.abort();
      if (signal.aborted || !current()) throw new Error(CANCELLED);
    };
    const parse = async (task: CoverageParseTask): Promise<CoverageParserAnswer> => {
      assertCurrent();
      return await this.#parse(task, signal);
    };
    try {
      assertCurrent();
      const value = await operation({ signal, assertCurrent, parse });
      // A value that was finished after the root closed is thrown away.
      assertCurrent();
      return { accepted: true, value };
    } finally {
      // Everything is cleared before the promise resolves, so those it wakes find the lock free.
      clearTimeout(timer);
      this.#active = null;
      running = null;
      settlement.resolve();
    }
  }

  /** Waits for the import under way: nobody can ask again for what a test run has measured. */
  async runInTurn<Value>(...asked: Parameters<typeof this.run<Value>>): Promise<Admission<Value>> {
    const [, current] = asked;
    const deadlineAt = Date.now() + COVERAGE_IMPORT_DEADLINE_MS;
    // Several waiters wake together: the first claims the lock and the others wait again, which
    // makes this a loop. After the deadline run decides, and refuses if an import is still under
    // way.
    while (running && !this.#disposed && current() && Date.now() < deadlineAt) await running;
    return await this.run(...asked);
  }

  /** Ends an import of any other root. */
  async retain(roots: readonly string[]): Promise<void> {
    // Kept in a local because the field is null again once the import ends. Waiting for that end
    // means that no work on the root goes on after this resolves.
    const active = this.#active;
    if (!active || roots.some((root) => isSameFsPath(root, active.root))) return;
    active.controller.abort();
    await active.settled;
  }

  dispose(): Promise<void> {
    // Set first so that no new import starts during the wait. The empty list matches no root, so
    // an active import of this owner is ended.
    this.#disposed = true;
    return this.retain([]);
  }
}
