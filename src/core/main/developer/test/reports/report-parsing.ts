/** Has reports parsed in a worker thread, one at a time in the whole host. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { runParserWorker } from '#core/shared/lifecycle/parser-worker.ts';
import type { ReadControl } from '../../../filesystem/reads/read-control.ts';
import { isReportBudget } from '../adapters/plan-parts.ts';
import type { CreateWorker } from '../contract.ts';
import { TEST_REPORT_PARSER_LIMITS } from '../limits.ts';
import type { ParsedReport, ReportMetadata, ReportParserAnswer, TestReportParseTask } from '../parsers/parse-task.ts';
import type { ReportRead } from './report-sources.ts';

/** The first holds the slot; each of the others is told when it has become the first. */
const requests: (() => void)[] = [];

/**
 * Waits in a queue shared by this whole module and resolves with the function that gives the slot
 * back. The holder counts against the limit too: with a limit of 3, one parses, two wait and the
 * fourth is refused at once.
 */
function takeParserSlot(signal: AbortSignal): Promise<() => void> {
  if (signal.aborted || requests.length >= TEST_REPORT_PARSER_LIMITS.requests) {
    return Promise.reject(new Error('test_report_parser_unavailable'));
  }
  return new Promise((resolve, reject) => {
    // Runs only for a request that still waits, because admit takes the listener away. A holder
    // that is aborted therefore keeps its place until it releases it, and two parsers never
    // overlap.
    const leave = (): void => {
      requests.splice(requests.indexOf(admit), 1);
      reject(new Error('test_report_parser_cancelled'));
    };
    const admit = (): void => {
      signal.removeEventListener('abort', leave);
      resolve(() => {
        // A second call of the same release finds another request in front and does nothing.
        // Without this it would push out the next holder.
        if (requests[0] !== admit) return;
        requests.shift();
        requests[0]?.();
      });
    };
    signal.addEventListener('abort', leave, { once: true });
    if (requests.push(admit) === 1) admit();
  });
}

/** The same bytes in a buffer of their own, which can be handed to a worker. */
export function standalone(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  // A transfer detaches the whole buffer, so a view on part of one must be copied first. A 10-byte
  // view on an 8192-byte pool is copied; a view as long as its buffer is passed on without a copy.
  const { buffer } = bytes;
  return buffer instanceof ArrayBuffer && buffer.byteLength === bytes.byteLength
    ? new Uint8Array(buffer)
    : new Uint8Array(bytes);
}

/**
 * Checks the outer shape alone: a success needs a result and a list of attachments, while a
 * refusal needs nothing but ok being false.
 */
function isAnswer(reply: unknown): reply is ReportParserAnswer {
  if (!isPlainRecord(reply)) return false;
  const { ok, data } = reply;
  return ok === false || (ok === true && isPlainRecord(data) && !!data['result'] && Array.isArray(data['attachments']));
}

async function runTestReportParser(
  task: TestReportParseTask,
  signal: AbortSignal,
  deadlineAt: number,
  create: CreateWorker,
): Promise<ReportParserAnswer> {
  const { payload, maxBytes } = task;
  const inputs = payload.kind === 'bytes' ? [payload.bytes] : payload.fragments;
  const total = inputs.reduce((sum, input) => sum + input.byteLength, 0);
  // The sum of all fragments must fit the budget, and a sum equal to it still passes. This comes
  // before the copying below, so an oversized input costs no second buffer.
  if (inputs.length > TEST_REPORT_PARSER_LIMITS.inputs || !isReportBudget(maxBytes) || total > maxBytes) {
    throw new Error('test_report_parser_limited');
  }
  const owned = inputs.map(standalone);
  return await runParserWorker({
    create,
    task: {
      ...task,
      payload: { ...payload, ...(payload.kind === 'bytes' ? { bytes: owned[0] } : { fragments: owned }) },
    },
    transfer: owned.map(({ buffer }) => buffer),
    signal,
    deadlineAt,
    accepts: isAnswer,
  });
}

export class TestReportParsing {
  readonly #createWorker: CreateWorker;
  readonly #closing = new AbortController();
  #running: Promise<void> | null = null;

  constructor(createWorker: CreateWorker) {
    this.#createWorker = createWorker;
  }

  async run(
    read: (control: ReadControl) => Promise<ReportRead>,
    metadata: ReportMetadata,
    current: () => boolean,
  ): Promise<ParsedReport> {
    // One instance takes one run at a time and refuses a second one. Waiting happens between
    // instances, in takeParserSlot.
    if (this.#closing.signal.aborted || this.#running) throw new Error('test_report_parser_unavailable');
    const settled = Promise.withResolvers<void>();
    this.#running = settled.promise;
    const deadline = new AbortController();
    // The time starts before the slot is taken, so waiting, reading and parsing all share it.
    const deadlineAt = Date.now() + TEST_REPORT_PARSER_LIMITS.deadlineMs;
    const timer = setTimeout(() => deadline.abort(), TEST_REPORT_PARSER_LIMITS.deadlineMs);
    const signal = AbortSignal.any([deadline.signal, this.#closing.signal]);
    const assertCurrent = (): void => {
      // Looks at the clock as well, since a busy event loop can hold back the timer. It is called
      // after each await, when the run may have lost its right to go on.
      if (Date.now() >= deadlineAt) deadline.abort();
      if (signal.aborted || !current()) throw new Error('test_report_parser_cancelled');
    };
    let release: (() => void) | undefined;
    try {
      assertCurrent();
      release = await takeParserSlot(signal);
      assertCurrent();
      const report = await read({ signal, assertCurrent });
      assertCurrent();
      if (report.kind === 'limited') throw new Error('test_report_parser_limited');
      const payload = report.kind === 'xml' ? report : ({ kind: 'bytes', bytes: report.bytes } as const);
      const answer = await runTestReportParser({ ...metadata, payload }, signal, deadlineAt, this.#createWorker);
      assertCurrent();
      if (!answer.ok) throw new Error('test_report_parser_invalid');
      return answer.data;
    } finally {
      clearTimeout(timer);
      // Still undefined when the run failed before it got the slot.
      release?.();
      this.#running = null;
      settled.resolve();
    }
  }

  async dispose(): Promise<void> {
    // The abort comes first, so that no new run can start during the wait. The awaited promise
    // only resolves, so a failed parse does not make the disposal fail.
    this.#closing.abort();
    await this.#running;
  }
}
