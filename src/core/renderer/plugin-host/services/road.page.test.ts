import { afterEach, expect, test } from 'vitest';
import { roadSettled, SERVICE_ROAD_CASES } from '#core/shared/plugin-api/services/testing/road-cases.ts';
import { createWindowRoad } from './testing.ts';

let road: ReturnType<typeof createWindowRoad>;
afterEach(async () => {
  road.dispose();
  await roadSettled();
});

test.each(SERVICE_ROAD_CASES)('through the window, $name', async ({ run, expected }) => {
  road = createWindowRoad();
  expect(await run(road)).toEqual(expected);
});
