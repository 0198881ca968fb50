/*
 * Feeds `Metrics` fixed program output for the platforms that are read through a program, and
 * checks the parsed rows.
 */
import { expect, test } from 'vitest';
import { Metrics } from './metrics.ts';

test.each([
  ['darwin', '  71  20480 Sat Dec  5 10:00:00 2026\n', new Date(2026, 11, 5, 10).getTime()],
  ['win32', '71 20480 2026-12-05T10:00:00.1234567+01:00\r\n', Date.UTC(2026, 11, 5, 9, 0, 0, 123)],
] as const)(
  'on %s a reading answers the last figures, and none after a failure',
  async (platform, output, createdAt) => {
    let isFailing = false;
    const metrics = new Metrics({
      platform,
      // Process 72 is listed but missing from the output, so it gets no row.
      listProcesses: async () => [71, 72].map((id) => ({ id, cpuTime: 1.5 })),
      // `expect.unreachable` throws, which makes the refresh fail and empties the mirror.
      run: async () => (isFailing ? expect.unreachable() : output),
    });
    await metrics.refresh();
    expect(metrics.read()).toEqual([{ pid: 71, workingSetKiB: 20_480, cpuSeconds: 1.5, createdAt }]);
    expect(metrics.read([72])).toEqual([]);
    isFailing = true;
    await metrics.refresh();
    expect(metrics.read()).toEqual([]);
  },
);
