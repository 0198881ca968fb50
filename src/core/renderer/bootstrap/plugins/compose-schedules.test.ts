/*
 * Checks that two deliveries for a plugin that is not running share one reload, whether or not
 * that reload helps. The fakes hold only what `composeSchedules` reads, and `ownerReady` rejects
 * until `runtime.active` is set.
 */
import { expect, test } from 'vitest';
import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import { composeSchedules } from './compose-schedules.ts';

test.each([
  { what: 'starts at the second try', mends: true, outcome: 'succeeded' },
  { what: 'does not start at all', mends: false, outcome: 'not_started' },
])('the tasks of a plugin that had failed, and $what, end as "$outcome"', async ({ mends, outcome }) => {
  let reloads = 0;
  const runtime = { active: false, invokeSchedule: async () => {} };
  const host = {
    passes: { ownerReady: () => (runtime.active ? Promise.resolve() : Promise.reject(new Error('failed'))) },
    runtimes: { workers: new Map([['p', { runtime }]]) },
    async reload() {
      reloads += 1;
      // The reload stays pending for a moment, so the second delivery asks for a restart while the
      // first is under way and must join it.
      await Promise.resolve();
      runtime.active = mends;
    },
  };
  const services = { hostApi: { scheduleCandidacy: async () => {} } };
  const feature = composeSchedules(services as never, host as never);
  // Until this call the `schedules` port returns undefined, and `run` would deliver nothing.
  feature.afterFirstFrame?.(undefined as never);
  const token = { runId: 'run', taskId: 'task', expiresAtMs: Date.now() + 60_000 };
  const delivery = { pluginId: 'p', token, descriptor: {} } as unknown as PluginScheduleDelivery;
  const run = () => feature.ports?.schedules?.()?.run(delivery);
  const report = { runId: 'run', outcome };
  expect(await Promise.all([run(), run()])).toMatchObject([report, report]);
  expect(reloads).toBe(1);
});
