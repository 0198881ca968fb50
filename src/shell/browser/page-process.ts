import { setTimeout as wait } from 'node:timers/promises';
import type { ProtocolSession, Result } from './protocol.ts';

/**
 * A trace takes less than a second, and many times that on a busy machine. Where one of its processes was stopped, the
 * browser itself gives up waiting for it after 15 s, and the trace still names all frames.
 */
const TRACE_MS = 30_000;
/** A trace that its reader has left runs on for a while, and the browser refuses the next one until then. */
const RETRY_MS = 100;

let last: Promise<unknown> = Promise.resolve();

/** The operating-system process of one document, read when it is first asked for and kept. */
export class DocumentProcess {
  readonly #read: () => Promise<number | null>;
  #reading: Promise<number | null> | null = null;
  known: number | null = null;

  /** `found` is awaited before anybody learns the id. */
  constructor(session: ProtocolSession, frame: string, found: (processId: number) => Promise<void>) {
    this.#read = async () => {
      const processId = await readProcessId(session, frame);
      if (processId === null) this.#reading = null;
      else await found(processId);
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
export function readProcessId(session: ProtocolSession, frame: string): Promise<number | null> {
  const reading = last.then(() => trace(session, frame));
  last = reading;
  return reading;
}

async function trace(session: ProtocolSession, frame: string): Promise<number | null> {
  let frames: readonly Result[] = [];
  let isOver = false;
  const over = Promise.withResolvers<void>();
  const end = (): void => {
    isOver = true;
    over.resolve();
  };
  const deadline = setTimeout(end, TRACE_MS).unref();
  const stop = [
    session.on('Tracing.dataCollected', ({ value }) => {
      const started = (value as Result[]).findLast((event) => event['name'] === 'TracingStartedInBrowser');
      frames = started?.['args'].data.frames ?? frames;
    }),
    session.on('Tracing.tracingComplete', end),
    // The last event of a page that closes never comes.
    session.onEnd(end),
  ];
  const traceConfig = { includedCategories: ['disabled-by-default-devtools.timeline'] };
  const start = async (): Promise<void> => {
    while (!isOver) {
      const isStarted = session.ask('Tracing.start', { transferMode: 'ReportEvents', traceConfig }).then(
        () => true,
        () => false,
      );
      if (await isStarted) {
        await session.ask('Tracing.end');
        return;
      }
      await wait(RETRY_MS);
    }
  };
  start().catch(end);
  await over.promise;
  clearTimeout(deadline);
  for (const remove of stop) remove();
  return frames.find((one) => one['frame'] === frame)?.['processId'] || null;
}
