/** Something that outlived its test, and where it was made. */
export interface Leak {
  readonly what: string;
  readonly origin: string;
}

/** Watches one kind of thing from the start of a test. */
export interface LeakWatch {
  leaks(): readonly Leak[];
  stop(): void;
}

/** Closing handles takes the system a moment: nothing that a test closed needs longer than this. */
const GRACE_MS = 500;

const wait = setTimeout;

export async function assertNoLeaks(watches: readonly LeakWatch[]): Promise<void> {
  const find = (): readonly Leak[] => watches.flatMap((watch) => watch.leaks());
  const until = performance.now() + GRACE_MS;
  while (find().length > 0 && performance.now() < until) {
    await new Promise((resolve) => wait(resolve, 10));
  }
  const leaks = find();
  if (leaks.length === 0) return;
  const list = leaks.map((leak) => `- ${leak.what}\n${leak.origin}`).join('\n');
  throw new Error(`The test left behind:\n${list}`);
}

/**
 * The calls that led here, nearest first, or nothing when foreign code called: the test runner and
 * libraries have timers and listeners of their own.
 */
export function ownOrigin(): string | undefined {
  const frames = (new Error().stack ?? '').split('\n').slice(1);
  const callers = frames.filter((frame) => !frame.includes('/lifecycle/testing/'));
  const nearest = callers.find((frame) => !frame.includes('node:'));
  if (!nearest || !/\/(?:src|test)\//.test(nearest) || nearest.includes('/node_modules/')) return undefined;
  return callers.slice(0, 6).join('\n');
}
