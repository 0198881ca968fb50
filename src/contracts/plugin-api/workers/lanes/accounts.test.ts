/*
 * Checks the bookkeeping that limits traffic on a plugin's lanes: what a message costs, how much
 * each direction may hold, when sent bytes are settled and how fast control frames may come. The
 * measure is compared with Node's own UTF-8 count and with real copies of a value. The other parts
 * are driven through short sequences whose totals can be worked out by hand. Sizes are mostly
 * derived from the shared limits, so the cases move with them.
 */
import { describe, expect, test } from 'vitest';
import { packValue, unpackValue } from '#shell/wire/values.ts';
import { hostileValues } from '../testing/hostile-values.ts';
import { PluginControlMeter } from './control-meter.ts';
import { PluginLaneFlightQueue } from './flight-queue.ts';
import {
  isPluginLaneGrants,
  PluginLaneApplicationPool,
  pluginLaneBrokerCallCapacity,
  pluginLaneTargetBytes,
} from './grants.ts';
import { PLUGIN_LANE_LIMITS as LIMITS } from './limits.ts';
import { measurePluginContainerWire as measure, pluginLaneUtf8Bytes } from './measure.ts';

const { minimumGrantBytes: least, dataBytes: most } = LIMITS;

describe('the measure', () => {
  test.each(['', 'abc', 'é', '€', '😀', '\ud83d', '\ude00', '\ud83da', '\x7f\x80'])('counts %j as UTF-8', (text) => {
    expect(pluginLaneUtf8Bytes(text)).toBe(Buffer.byteLength(text));
    // Subtracting the same list with an empty text leaves the bytes of the text alone.
    expect(measure([text]).bytes - measure(['']).bytes).toBe(Buffer.byteLength(text));
  });

  test("gives one count on both sides of a port and of the shell's wire", () => {
    // Holds what JSON and a structured clone treat differently, such as -0, NaN, holes and
    // undefined. `JSON.parse` is needed for an own key named "__proto__"; in a literal it would
    // set the prototype.
    const value = {
      numbers: [-0, NaN, 1e21],
      holes: Object.assign([], { length: 2, extra: 'dropped on the wire' }),
      absent: undefined,
      bare: Object.assign(Object.create(null), { '\0': ['bytes', 0], '\ud800': '😀\udc00' }),
      parsed: JSON.parse('{"__proto__":{"a":1}}'),
    };
    const { json, bytes, texts } = packValue(value, () => false);
    const arrived = unpackValue(JSON.parse(JSON.stringify(json)), bytes, texts);
    expect(measure(value).ok).toBe(true);
    expect([measure(structuredClone(value)), measure(arrived)]).toEqual([measure(value), measure(value)]);
  });

  test('refuses what it cannot count, and lists buffers', () => {
    const shared = {};
    const { port1 } = new MessageChannel();
    // In order: one object reached twice, a port, two unsupported kinds, and text of five quarters
    // of the largest grant.
    const values = [[shared, shared], { port1 }, new Map(), new Uint8Array(1), Array(5).fill('x'.repeat(most / 4))];
    expect(values.map((value) => measure(value).reason)).toEqual(['shared', 'port', 'value', 'value', 'size']);
    port1.close();
    // Either verdict will do here; the point is that measuring returns one instead of throwing.
    for (const value of hostileValues()) expect(measure(value).ok).toBeTypeOf('boolean');
    const buffer = new ArrayBuffer(100);
    // A buffer costs its 100 bytes plus what null would cost in its place.
    expect(measure([buffer])).toEqual({ ok: true, bytes: measure([null]).bytes + 100, transfer: [buffer] });
  });
});

describe('grants', () => {
  test.each([
    [{ toHost: least, toWorker: most }, true],
    [{ toHost: least - 1, toWorker: most }, false],
    [{ toHost: least, toWorker: most + 1 }, false],
    [{ toHost: least + 0.5, toWorker: most }, false],
    [{ toHost: least }, false],
    [{ toHost: least, toWorker: most, grant: least }, false],
  ])('%j: %s', (grants, verdict) => expect(isPluginLaneGrants(grants)).toBe(verdict));

  test('carry as many calls as half of them has room for', () => {
    // Below the least grant there is no room at all, not 7 calls. From there a call takes an
    // eighth of `least`, so one byte short of double gives 15, and the reserve slots cap the rest.
    expect([least - 1, least, 2 * least - 1, most].map(pluginLaneBrokerCallCapacity)).toEqual([
      0,
      8,
      15,
      LIMITS.reserveSlots,
    ]);
  });

  test('a target lies between twice the reserve and the grant', () => {
    // The reserve is 4 slots of a quarter, so one `least`, and the floor is two; the ceiling is
    // eight.
    const limits = { bytes: 8 * least, reserveSlots: 4, reserveBytes: least / 4 };
    expect([least, 3 * least, most].map((bytes) => pluginLaneTargetBytes(limits, bytes) / least)).toEqual([2, 3, 8]);
    expect(() => pluginLaneTargetBytes(limits, 0)).toThrow('plugin_runtime_budget_invalid');
  });

  test('the pool is generous first and starves no later direction', () => {
    const unit = most / 8;
    const pool = new PluginLaneApplicationPool(4, 15 * unit, unit);
    // Each grant leaves one unit for every direction still to come: 15 - 3 is cut to the maximum
    // of 8, then 7 - 2 gives 5, then 1 and 1. The fifth finds no slot.
    expect([1, 2, 3, 4, 5].map(() => pool.acquire())).toEqual([8 * unit, 5 * unit, unit, unit, null]);
    pool.release(5 * unit);
    // The counters are read before `acquire` runs. As no further direction is to come, it gets all
    // 5 free units.
    expect([pool.grants, pool.grantedBytes, pool.acquire()]).toEqual([3, 10 * unit, 5 * unit]);
    const tight = new PluginLaneApplicationPool(2, unit, unit);
    // A release without a grant must not push the counters below zero or create room.
    tight.release(unit);
    expect([tight.acquire(), tight.grants, tight.grantedBytes]).toEqual([null, 0, 0]);
  });
});

describe('the flight queue', () => {
  test('settles in the order sent, also across compactions, and only what is in flight', () => {
    const queue = new PluginLaneFlightQueue<{ id: number; upstreamCredit: boolean }>();
    const released: number[] = [];
    let owed = 0;
    for (let id = 0; id < 6000; id += 1) {
      queue.push({ id, upstreamCredit: id % 2 === 0 });
      // Two of every three entries are settled, so 4000 go and 2000 stay. Half of those settled
      // owe credit. A refused settle would turn `owed` into NaN and fail the test.
      if (id % 3 === 2) owed += queue.settle(2, (entry) => released.push(entry.id)) ?? NaN;
    }
    // One more than is in flight is refused whole: no entry is released.
    for (const count of [0, 2001, 1.5, '1']) expect(queue.settle(count, () => expect.unreachable())).toBeNull();
    expect([queue.size, owed]).toEqual([2000, 2000]);
    expect(released).toEqual([...Array(4000).keys()]);
  });

  test('a release may clear it', () => {
    const queue = new PluginLaneFlightQueue<{ upstreamCredit: boolean }>();
    queue.push({ upstreamCredit: true });
    queue.push({ upstreamCredit: true });
    // The first release empties the queue, so the second entry is neither released nor counted,
    // though it owed credit too.
    expect([queue.settle(2, () => queue.clear()), queue.size]).toEqual([1, 0]);
  });
});

test('the control meter admits a burst, then what time has refilled', () => {
  let now = 0;
  const meter = new PluginControlMeter(() => now);
  // Counts frames until the first refusal, so it also drains the allowance for the next step.
  const burst = (bytes: number): number => (meter.admit(bytes) === 'ok' ? 1 + burst(bytes) : 0);
  // Frames of an impossible size use up nothing: the full burst is still there afterwards.
  expect([meter.admit(LIMITS.controlFrameBytes + 1), meter.admit(-1)]).toEqual(['frame-too-large', 'frame-too-large']);
  expect([burst(1), meter.admit(1)]).toEqual([LIMITS.controlFrames, 'flood']);
  // A clock that jumps back refills nothing. The second after it is counted from the new time,
  // although that is still before the start.
  now = -5000;
  expect(burst(1)).toBe(0);
  now += 1000;
  expect(burst(1)).toBe(LIMITS.controlFramesPerSecond);
  // An hour refills no more than a full burst. With the largest frames the byte allowance runs out
  // first.
  now += 3_600_000;
  expect(burst(LIMITS.controlFrameBytes)).toBe(LIMITS.controlBytes / LIMITS.controlFrameBytes);
});
