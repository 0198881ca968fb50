export interface TraceEvent {
  readonly name: string;
  readonly ph: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  /** Processor time in microseconds, which other programs on the machine hardly lengthen. */
  readonly tdur?: number;
}

export const TRACE_CATEGORIES = ['toplevel', 'blink.user_timing'];

/**
 * The processor time of each task that a page's main thread ran between its marks "action-begin" and "action-end", in
 * milliseconds.
 */
export function tasksOf(events: readonly TraceEvent[]): readonly number[] {
  const begin = events.find((event) => event.name === 'action-begin');
  const end = events.find((event) => event.name === 'action-end');
  if (!begin || !end) throw new Error('The trace does not show the action');
  return events
    .filter(
      ({ name, ph, pid, tid, ts }) =>
        name.endsWith('RunTask') &&
        ph === 'X' &&
        pid === begin.pid &&
        tid === begin.tid &&
        ts > begin.ts &&
        ts < end.ts,
    )
    .map(({ tdur = 0 }) => tdur / 1000);
}
