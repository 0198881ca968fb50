/*
 * Puts slot maps through the worker's test and the window's test side by side, then checks what is
 * kept of a sidecar's answer. The two tests part on one row: a source with a minted `once` passes
 * as wire slots and fails as worker slots.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '../contracts/refs.ts';
import {
  isPluginSidecarTransferSlots,
  isPluginSidecarTransferWireSlots,
  pluginSidecarTransferJobOf,
} from './sidecar-transfer.ts';

const once = mintPluginRefHandle();
const ref = { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };
const [source, target] = [{ source: ref }, { target: ref }];

test.each([
  ['a target and sources', { a: source, b: source, c: source, d: target }, true, true],
  ['a source read once', { a: { ...source, once } }, false, true],
  ['no slot', {}, false, false],
  ['too many', { a: source, b: source, c: source, d: source, e: source }, false, false],
  ['two targets', { a: target, b: target }, false, false],
  ['both in one', { a: { ...source, ...target } }, false, false],
  ['`once` alone', { a: { once } }, false, false],
  ['a `once` that was not minted', { a: { ...source, once: 'x' } }, false, false],
  ['a name that every object has', { constructor: source }, false, false],
])('slots: %s', (_name, slots, fromWorker, fromWindow) => {
  expect([isPluginSidecarTransferSlots(slots), isPluginSidecarTransferWireSlots(slots)]).toEqual([
    fromWorker,
    fromWindow,
  ]);
});

test("a job is read from a sidecar's successful answer only", () => {
  const job = { id: 'j', status: 'running' };
  const jobOf = (change: object, ok: unknown = true) =>
    pluginSidecarTransferJobOf({ ok, value: { ...job, ...change } });
  // `path` must not come through: the job is rebuilt from three named members.
  expect(jobOf({ loaded: 7, path: '/secret' })).toEqual({ ...job, loaded: 7 });
  // A bad or missing count becomes 0 and doesn't cost the job.
  expect([1.5, -4, undefined].map((loaded) => jobOf({ loaded })?.loaded)).toEqual([0, 0, 0]);
  // The text 'true' isn't `true`, and 129 characters is one more than an id may have.
  expect([jobOf({}, 'true'), jobOf({ id: '' }), jobOf({ id: 'j'.repeat(129) }), jobOf({ status: 1 })]).toEqual([
    null,
    null,
    null,
    null,
  ]);
});
