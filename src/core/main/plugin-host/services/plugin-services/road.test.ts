/*
 * Runs every shared road case against a fresh host world and compares its outcome, disposing the
 * world after each one so none meets another's state.
 */
import { afterEach, expect, test } from 'vitest';
import { roadSettled, SERVICE_ROAD_CASES } from '#core/shared/plugin-api/services/testing/road-cases.ts';
import { createServiceWorld } from './testing.ts';

let world: ReturnType<typeof createServiceWorld>;
afterEach(async () => {
  world.root.dispose();
  await roadSettled();
});

test.each(SERVICE_ROAD_CASES)('through the host, $name', async ({ run, expected }) => {
  world = createServiceWorld();
  expect(await run(world)).toEqual(expected);
});
