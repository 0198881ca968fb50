/*
 * Checks two orders of the same regressions, by relative growth and by own growth.
 */
import { expect, test } from 'vitest';
import { byOwnGrowth, performanceRegressions } from './profile-facts.ts';

test('the function that became slower is told before its callers', () => {
  const profile = (...rows: readonly [string, number, number][]) => ({
    projectId: 'p',
    configurationId: 'c',
    unit: 'ms',
    functions: rows.map(([name, self, total]) => ({ name, file: 'a.js', line: 1, self, total, share: 0 })),
  });
  const before = profile(['start', 1, 4], ['main', 0, 300], ['crunch', 290, 290]);
  const after = profile(['start', 1, 44], ['main', 0, 1250], ['crunch', 1190, 1190]);
  // Totals grow by 1000, about 317 and about 310 percent, but own time grows by 0, 0 and 900 ms.
  const regressions = performanceRegressions(before, after);
  expect(regressions.map((each) => each.after.name)).toEqual(['start', 'main', 'crunch']);
  expect(byOwnGrowth(regressions)[0]?.after.name).toBe('crunch');
});
