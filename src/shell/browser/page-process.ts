import { setTimeout as wait } from 'node:timers/promises';
import type { Browser } from './browser.ts';
import { ownTraceConfig } from './own-trace.ts';
import type { ProtocolSession, Result } from './protocol.ts';

/**
 * A trace takes less than a second, and many times that on a busy machine. Whoever starts a page has a limit of its own,
 * which must be the one that ends a slow start, so this is longer than any of those. Where one of the trace's processes
 * was stopped, the browser itself gives up waiting for it after 15 s, and the trace still names all frames.
 */
const TRACE_MS = 90_000;
/** A trace that its reader has left runs on for a while, and the browser refuses the next one until then. */
const RETRY_MS = 100;
const UNDER_WAY = 'already been started';

/** What a trace comes to that was not over in time. */
const TOO_LATE = 'too late';

const WHOLE_TRACE = { traceConfig: { includedCategories: ['disabled-by-default-devtools.timeline'] } };

let last: Promise<unknown> = Promise.resolve();

/** The operating-system process of one document, read when it is first asked for and kept. */
export class DocumentProcess {
  readonly #read: () => Promise<number | null>;
  #reading: Promise<number | null> | null = null;
  known: number | null = null;

  constructor(browser: Pick<Browser, 'protocol' | 'metrics'>, session: ProtocolSession, frame: string) {
    this.#read = async () => {
      const processId = await readProcessId(session, frame, browser.protocol.browser);
      if (processId === null) this.#reading = null;
      // Whoever learns the id may ask for the figures of the process.
      else await browser.metrics.refresh();
      return (this.known = processId);
    };
  }

  read(): Promise<number | null> {
    return (this.#reading ??= this.#read());
  }
}

/**
 * The operating-system process that draws a frame, or null when that can't be found out. Only a trace names it, and the
 * browser runs one trace at a time.
 */
export function readProcessId(
  session: ProtocolSession,
  frame: string,
  browser: ProtocolSession,
): Promise<number | null> {
  const reading = last.then(async () => {
    const own = await ownTrace(browser);
    const found = (own && (await trace(session, frame, own))) ?? (await trace(session, frame, WHOLE_TRACE));
    // A browser that is too busy for the small trace would be busy with the whole one for minutes.
    return found === TOO_LATE ? null : found;
  });
  last = reading;
  return reading;
}

/** Null where the browser doesn't tell its own process. */
async function ownTrace(browser: ProtocolSession): Promise<Result | null> {
  const answer = await browser.ask('SystemInfo.getProcessInfo').catch(() => null);
  const own = (answer?.['processInfo'] as readonly Result[] | undefined)?.find(({ type }) => type === 'browser');
  return own ? { perfettoConfig: ownTraceConfig(own['id']) } : null;
}

async function trace(
  session: ProtocolSession,
  frame: string,
  settings: Result,
): Promise<number | typeof TOO_LATE | null> {
  let frames: readonly Result[] = [];
  let isOver = false;
  let isLate = false;
  const over = Promise.withResolvers<void>();
  const end = (): void => {
    isOver = true;
    over.resolve();
  };
  const deadline = setTimeout(() => {
    isLate = true;
    end();
  }, TRACE_MS).unref();
  const stop = [
    session.on('Tracing.dataCollected', ({ value }) => {
      const events = (value as Result[]).flatMap((event) => (event['traceEvents'] as Result[] | undefined) ?? event);
      const started = events.findLast((event) => event['name'] === 'TracingStartedInBrowser');
      frames = started?.['args'].data.frames ?? frames;
    }),
    session.on('Tracing.tracingComplete', end),
    // The last event of a page that closes never comes.
    session.onEnd(end),
  ];
  const start = async (): Promise<void> => {
    while (!isOver) {
      const refusal = await session.ask('Tracing.start', { transferMode: 'ReportEvents', ...settings }).then(
        () => null,
        (error: Error) => error,
      );
      if (!refusal) {
        await session.ask('Tracing.end');
        return;
      }
      // A browser that doesn't know such settings will not learn them.
      if (!refusal.message.includes(UNDER_WAY)) throw refusal;
      await wait(RETRY_MS);
    }
  };
  start().catch(end);
  await over.promise;
  clearTimeout(deadline);
  for (const remove of stop) remove();
  return frames.find((one) => one['frame'] === frame)?.['processId'] || (isLate ? TOO_LATE : null);
}
