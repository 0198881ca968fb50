import { afterEach, beforeEach } from 'vitest';
import { watchListeners } from './testing/listeners.ts';
import { assertNoLeaks, type LeakWatch } from './testing/leaks.ts';
import { watchScopes } from './testing/scopes.ts';
import { watchTimers } from './testing/timers.ts';

export { createTestClock, type TestClock } from './testing/clock.ts';

/**
 * Call it once at the top of a test file: a test then fails when it leaves a timer, a resource scope
 * or a listener on an abort signal, the window or the document behind. Host tests that start
 * processes or open files use `failOnHostLeaks` of `testing/host.ts`, which sees those too.
 */
export function failOnLeaks(...more: readonly (() => LeakWatch)[]): void {
  let watches: readonly LeakWatch[] = [];
  beforeEach(() => {
    watches = [watchScopes, watchTimers, watchListeners, ...more].map((watch) => watch());
  });
  afterEach(async () => {
    try {
      await assertNoLeaks(watches);
    } finally {
      for (const watch of watches) watch.stop();
    }
  });
}
