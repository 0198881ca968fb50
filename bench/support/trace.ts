export interface TraceEvent {
  readonly name: string;
  readonly ph: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  /** Processor time in microseconds, which other programs on the machine hardly lengthen. */
  readonly tdur?: number;
  readonly dur?: number;
  readonly args?: { readonly data?: { readonly type?: string } };
}

export const TRACE_CATEGORIES = ['toplevel', 'blink.user_timing'];
export const KEY_TRACE_CATEGORIES = ['toplevel', 'devtools.timeline', 'disabled-by-default-devtools.timeline'];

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

/**
 * For each key press, the processor time that the page's main thread took from there until the next frame was handed
 * over, in milliseconds: also for what was none of the key's business.
 */
export function keyCostsOf(events: readonly TraceEvent[]): readonly number[] {
  const presses = events.filter(({ name, args }) => name === 'EventDispatch' && args?.data?.type === 'keydown');
  const { pid, tid } = presses[0] ?? { pid: 0, tid: 0 };
  const own = events.filter((event) => event.ph === 'X' && event.pid === pid && event.tid === tid);
  const tasks = own.filter(({ name }) => name === 'RunTask');
  const frames = own.filter(({ name }) => name === 'Commit').toSorted((one, other) => one.ts - other.ts);
  return presses.flatMap(({ ts }) => {
    const frame = frames.find((each) => each.ts > ts);
    const between = tasks.filter((task) => frame && task.ts + (task.dur ?? 0) > ts && task.ts < frame.ts);
    return frame ? [between.reduce((sum, { tdur = 0 }) => sum + tdur, 0) / 1000] : [];
  });
}
