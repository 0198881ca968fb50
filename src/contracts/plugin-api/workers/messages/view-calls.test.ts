/*
 * Tests two view checks apart from the view contracts, whose own checks are replaced by ones that
 * take only the string 'good'. Each table starts from a message that passes and changes a few
 * members, so a verdict follows from the change alone.
 */
import { expect, test, vi } from 'vitest';
import { isPluginViewEventMessage, isPluginViewOpsMessage } from './view-calls.ts';

// Vitest lifts this call above the imports, which matters because view-calls.ts takes these checks
// out of `viewContent` as it loads.
vi.mock('./view-content.ts', () => {
  const isGood = (value: unknown) => value === 'good';
  const names = ['isViewId', 'isMountId', 'isViewNodeId', 'isPluginViewOpBatch', 'isPluginViewEventData'];
  return { viewContent: Object.fromEntries(names.map((name) => [name, isGood])) };
});

test.each([
  [{}, true],
  [{ mountId: 'good', batchId: 'b1', batchEnd: false }, true],
  [{ batchId: 'b1' }, false],
  [{ batchEnd: true }, false],
  [{ ops: 'bad' }, false],
  [{ mountId: 'bad' }, false],
])('view operations with %j: %s', (change, verdict) => {
  expect(isPluginViewOpsMessage({ viewId: 'good', ops: 'good', ...change })).toBe(verdict);
});

test.each([
  [{ deadlineMs: 120_000, event: 'x'.repeat(32) }, true],
  [{ deadlineMs: 120_001 }, false],
  [{ deadlineMs: 0 }, false],
  [{ event: 'x'.repeat(33) }, false],
  [{ data: 'bad' }, false],
  [{ nodeId: 'bad' }, false],
])('a view event with %j: %s', (change, verdict) => {
  const event = { requestId: 'e:1', viewId: 'good', nodeId: 'good', event: 'click', data: 'good', deadlineMs: 1 };
  expect(isPluginViewEventMessage({ ...event, ...change })).toBe(verdict);
});
