/*
 * Finds the process of a page by running a short trace and looking up the frame in the event that
 * opens it. Calls are queued across all sessions through `last`.
 */
import type { ProtocolSession, Result } from '../browser/protocol.ts';

let last: Promise<unknown> = Promise.resolve();

/**
 * The operating-system process that draws a page. Only a trace names it, and the browser runs one trace
 * at a time.
 */
export function readProcessId(session: ProtocolSession, frame: string): Promise<number | null> {
  const reading = last.then(() => trace(session, frame));
  // The caller still gets a failure through `reading`; the queue drops it, or one failed trace
  // would fail all later ones.
  last = reading.catch(() => null);
  return reading;
}

async function trace(session: ProtocolSession, frame: string): Promise<number | null> {
  const events: Result[] = [];
  const complete = Promise.withResolvers<void>();
  // Listening starts before the trace does, so that no event is missed.
  const stop = [
    session.on('Tracing.dataCollected', ({ value }) => events.push(...value)),
    session.on('Tracing.tracingComplete', () => complete.resolve()),
  ];
  try {
    const traceConfig = { includedCategories: ['disabled-by-default-devtools.timeline'] };
    await session.ask('Tracing.start', { transferMode: 'ReportEvents', traceConfig });
    // Ended at once: the event read below is written at the start.
    await session.ask('Tracing.end');
    await complete.promise;
  } finally {
    for (const remove of stop) remove();
  }
  const started = events.findLast((event) => event['name'] === 'TracingStartedInBrowser');
  const frames: Result[] = started?.['args'].data.frames ?? [];
  return frames.find((one) => one['frame'] === frame)?.['processId'] ?? null;
}
