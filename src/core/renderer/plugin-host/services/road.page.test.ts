/*
 * Runs the shared service road cases against a window built in memory, and afterwards reads the
 * counters shared by the whole application. `roadSettled` is awaited between dispose and the
 * check, because ending a plugin starts clean-up that `dispose` does not wait for.
 */
import { expect, test } from 'vitest';
import { serviceRefChildLedger } from '#core/shared/plugin-api/services/holdings/child-ledger.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { roadSettled, SERVICE_ROAD_CASES } from '#core/shared/plugin-api/services/testing/road-cases.ts';
import { createWindowRoad } from './testing.ts';

test.each(SERVICE_ROAD_CASES)('through the window, $name, and nothing is held afterwards', async (each) => {
  const road = createWindowRoad();
  expect(await each.run(road)).toEqual(each.expected);
  road.dispose();
  await roadSettled();
  // The handle and lent counts are global, so a leak in one case would also show in the cases
  // after it.
  expect({
    handles: [PluginServiceHandles.applicationCount, PluginServiceHandles.applicationReservations],
    lent: [serviceRefChildLedger.applicationHeld('ResourceRef'), road.refs.children.size],
    timers: road.clock.pendingTimers,
  }).toEqual({ handles: [0, 0], lent: [0, 0], timers: 0 });
});
