import { expect, test } from 'vitest';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { BROKER_RESULT_ENCODING_LIMITS as RESULT, BROKER_RESULT_MAX_CHUNKS } from '../broker-results.ts';
import { PLUGIN_CONTAINER_CAPACITY } from '../container.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { PLUGIN_WORKER_MESSAGES } from '../messages/table.ts';
import { PLUGIN_RUNTIME_PROFILES } from '../runtime-profiles.ts';
import { verdictOf } from '../testing/message-cases.ts';
import {
  PLUGIN_LANE_CALLS,
  PLUGIN_LANE_TERMINAL_BYTES,
  pluginLaneCancelKey,
  pluginLaneOf,
  pluginLaneRequestBytes,
  pluginLaneRequestFailure,
  pluginLaneRequestKey,
  pluginLaneTerminalFallback,
  pluginLaneTerminalKey,
} from './calls.ts';
import { PLUGIN_LANE_INIT_KEY, PLUGIN_LANE_LIMITS as LANE } from './limits.ts';
import { measurePluginContainerWire } from './measure.ts';
import { isWorkerControl, pluginWorkerLaneWire } from './wire.ts';

const requestId = 'h:1';
const error = 'plugin_lane_queue_exhausted';

test('the limits fit each other', () => {
  expect(LANE.minimumGrantBytes).toBeLessThanOrEqual(512 * 1024);
  // Else a quarter of the smallest grant's calls, the observers' share, is none.
  expect(PLUGIN_LANE_TERMINAL_BYTES['broker-call'] * 8).toBeLessThanOrEqual(LANE.minimumGrantBytes);
  // A cut that keeps UTF-8 characters whole can leave up to 3 bytes of a chunk unused, so the
  // largest result is divided by the smaller payload.
  expect(BROKER_RESULT_MAX_CHUNKS).toBeGreaterThanOrEqual(RESULT.bytes / (RESULT.chunkBytes - 3));
  // One UTF-16 unit takes at most 3 bytes in UTF-8, so the longest string fits in any script.
  expect(Math.min(RESULT.bytes, LANE.dataBytes)).toBeGreaterThan(3 * PLUGIN_WORKER_LIMITS.stringLength);
  expect(isIdentifier(PLUGIN_LANE_INIT_KEY)).toBe(false);
  for (const { laneBytes, minimumLaneBytes, applicationBytes } of Object.values(PLUGIN_RUNTIME_PROFILES)) {
    expect(Math.min(laneBytes, minimumLaneBytes)).toBeGreaterThanOrEqual(512 * 1024);
    expect(Math.max(laneBytes, minimumLaneBytes)).toBeLessThanOrEqual(LANE.dataBytes);
    expect(4 * PLUGIN_CONTAINER_CAPACITY.mainWorkers * minimumLaneBytes).toBeLessThanOrEqual(applicationBytes);
  }
  // The ids count toward the measured size too, so they are filled out here.
  const envelope = {
    protocol: 3,
    requestId: 'r'.repeat(256),
    sessionId: crypto.randomUUID(),
    generation: '0'.repeat(32),
  };
  const chunk = {
    ...envelope,
    type: 'broker-result-chunk',
    index: 0,
    text: 'x'.repeat(RESULT.chunkBytes),
    final: false,
  };
  // The room is reserved when the call starts, so a full chunk has to fit in it.
  expect(measurePluginContainerWire(chunk).bytes).toBeLessThanOrEqual(PLUGIN_LANE_TERMINAL_BYTES['broker-call']);
  // '€' is one unit of string length but 3 bytes in UTF-8, which makes this error text three times
  // its length on the wire.
  const failure = {
    ...envelope,
    type: 'schedule-result',
    ok: false,
    error: '€'.repeat(PLUGIN_WORKER_LIMITS.errorLength),
  };
  // Entries without a size are dropped: a 0 would become the minimum, and an undefined would make
  // it NaN.
  const smallestRoom = Math.min(...Object.values(PLUGIN_LANE_TERMINAL_BYTES).filter(Boolean));
  expect(measurePluginContainerWire(failure).bytes).toBeLessThanOrEqual(smallestRoom);
});

test.each(Object.entries(PLUGIN_LANE_CALLS))(
  '%s is ended by the other side, and its failure is a valid reply',
  (type, call) => {
    const other = call.from === 'host' ? 'worker' : 'host';
    const request = { protocol: 3, type, requestId };
    const key = pluginLaneRequestKey(call.from, request);
    // "init" gets its fixed key even though this request carries an id.
    expect(key).toBe(type === 'init' ? PLUGIN_LANE_INIT_KEY : requestId);
    // Asked for the wrong side, the same message starts no call and reserves nothing.
    expect([pluginLaneRequestKey(other, request), pluginLaneRequestBytes(other, request)]).toEqual([null, 0]);
    for (const terminal of call.terminals) {
      expect(pluginLaneTerminalKey(other, { type: terminal, requestId })).toBe(key);
      expect(pluginLaneTerminalKey(call.from, { type: terminal, requestId })).toBeNull();
    }
    if (call.cancel) {
      expect(PLUGIN_WORKER_MESSAGES[call.cancel]).toMatchObject({ from: 'host', lane: 'control' });
      expect(pluginLaneCancelKey({ type: call.cancel, requestId })).toBe(requestId);
    }
    if (call.from === 'worker') expect(pluginLaneRequestFailure(request)).toBeNull();
    const failure =
      pluginLaneRequestFailure(request) ?? pluginLaneTerminalFallback({ ...request, type: call.terminals[0] });
    expect(verdictOf(failure)).toBe(other);
  },
);

// The columns are host, then worker. Unknown types count as data, and 'constructor' shows that an
// inherited property name is treated no differently. The loader's two types are barred only from
// the host's column.
test.each([
  ['lane-credit', null, 'data'],
  ['compute-port', null, 'data'],
  ['heartbeat', 'control', null],
  ['cancel-callback', 'control', null],
  ['broker-cancel', null, 'control'],
  ['deactivate', null, null],
  ['view-event-result', null, null],
  ['broker-call', 'data', 'data'],
  ['constructor', 'data', 'data'],
  [7, null, null],
])('%s travels from the host on %s and from the worker on %s', (type, host, worker) => {
  expect([pluginLaneOf('host', type), pluginLaneOf('worker', type)]).toEqual([host, worker]);
});

test.each([
  ['activated', { type: 'activation-failed', error }],
  ['command-result', { requestId, ok: false, error }],
  ['fence-result', { requestId, error }],
  ['editor-complete-result', { requestId, from: 0, options: [] }],
])('the stand-in for %s', (type, members) => {
  // The strict comparison also rejects extra members set to undefined, so the init failure must
  // have no `requestId` at all.
  expect(pluginLaneTerminalFallback({ protocol: 3, type, requestId })).toStrictEqual({ protocol: 3, type, ...members });
});

test('no message takes the slot of another call or of the init by its id', () => {
  // '#init' is no identifier; if it passed as an id, a command's result would end the init call.
  expect(pluginLaneTerminalKey('worker', { type: 'command-result', requestId: PLUGIN_LANE_INIT_KEY })).toBeNull();
  // A chunk bears its call's id but doesn't end the call, so it must not free the slot.
  expect(pluginLaneTerminalKey('host', { type: 'broker-result-chunk', requestId })).toBeNull();
  expect(pluginLaneTerminalKey('worker', { type: 'constructor', requestId })).toBeNull();
  expect(pluginLaneCancelKey({ type: 'broker-cancel', requestId })).toBeNull();
  expect(pluginLaneTerminalFallback({ type: 'log', requestId })).toBeNull();
});

test("a worker's control port takes its housekeeping, but no credit and no data", () => {
  const verdicts = [
    { type: 'heartbeat-ack', seq: 1 },
    { type: 'lane-credit', messages: 1 },
    { type: 'heartbeat', seq: 1 },
    { type: 'activated' },
  ].map((members) => [pluginWorkerLaneWire.client, isWorkerControl].map((check) => check({ protocol: 3, ...members })));
  // Each pair is the wire's client check, then `isWorkerControl`. Credit passes the first alone;
  // the host's heartbeat and the data message 'activated' pass neither.
  expect(verdicts).toEqual([
    [true, true],
    [true, false],
    [false, false],
    [false, false],
  ]);
});
