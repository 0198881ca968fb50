/*
 * Runs the checks on visuals against one contract, compiled once at the top and shared by the
 * tests below. Most tests are tables: each row spreads a small change over a sound fixture and
 * names the refusal expected, shortened by `told` to its code and detail. Since a check returns
 * its first fault, the expected texts also pin the order of the checks. The last test feeds
 * hostile values to the same functions and asks only that none of them throws.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import { nested, SAMPLE_DIGEST } from '../testing.ts';
import { compilePluginVisualContract, isCompiledPluginVisualContract } from './contract.ts';
import { pluginVisualEventIssue, pluginVisualGestureSlots } from './events.ts';
import { PLUGIN_VISUAL_LIMITS as LIMITS } from './limits.ts';
import { pluginVisualModelStep, pluginVisualNodeIssue } from './model.ts';
import { pluginVisualRenderOutcomeIssue, pluginVisualRenderRequestIssue } from './renders.ts';
import { isPluginVisualEventEnvelope } from './value-shape.ts';

const ROW = { id: 'chart', entry: 'chart.html', contract: 'chart.json', contractDigest: SAMPLE_DIGEST };
const POINT = { type: 'object', properties: { x: { type: 'number' } } };
const SLOT = { mediaTypes: ['image/png'], maxBytes: 100 };
/**
 * The order of the slots matters: the gesture test expects its answer in this order.
 */
const CLICK = { payload: POINT, latencyClass: 'commit', allowedActionSlots: ['picker', 'dialog', 'terminal-launch'] };
/**
 * With a pixel limit here and none in `SVG`, the two outputs cover both branches of the outcome
 * check.
 */
const PNG = { mediaType: 'image/png', maxBytes: 100, maxPixels: 50, deadlineMs: 1000 };
const SVG = { mediaType: 'image/svg+xml', maxBytes: 100, deadlineMs: 1000 };
/**
 * `move` leaves out its action slots and `svg` its resources, so that the defaults can be tested.
 * No operation lists `photo`, which makes it a slot that the contract knows but a render may not
 * use.
 */
const ASSET = {
  model: { type: 'string' },
  resources: { logo: SLOT, photo: SLOT },
  events: { click: CLICK, move: { payload: POINT, latencyClass: 'continuous' } },
  render: { png: { input: POINT, resources: ['logo'], output: PNG }, svg: { input: POINT, output: SVG } },
};
const REF = { handle: 'h', revision: 'r' };

const compile = (asset: unknown) => compilePluginVisualContract(ROW, asset, { capabilities: ['exec'] });
const compiled = compile(ASSET);
// Stops the whole file if the fixture is refused, and narrows the union so that `contract` can be
// read below.
if (!('contract' in compiled)) throw new Error(compiled.code);
const { contract } = compiled;

/** "event_stale: 3" for a refusal, else null. */
function told(answer: object | null): string | null {
  // A null code gives null, so a gesture that was accepted and a check that found nothing read
  // alike.
  const { code, detail } = (answer ?? {}) as { code?: string | null; detail?: string };
  return code ? `${code.replace('visual_', '')}: ${detail}` : null;
}

test('a compiled contract is a frozen copy with its defaults, and nothing else passes for one', () => {
  expect(contract).toMatchObject({ maxInstances: 1, events: { move: { allowedActionSlots: [] } } });
  expect(contract.render['svg']?.resources).toEqual([]);
  // `PNG` must stay unfrozen: the compiler freezes its own copy, not the caller's object.
  expect([Object.isFrozen(contract.render['png']?.output), Object.isFrozen(PNG)]).toEqual([true, false]);
  // The spread copy has the same content and still fails, so recognition can't rest on the fields
  // alone.
  expect([contract, { ...contract }].map(isCompiledPluginVisualContract)).toEqual([true, false]);
});

// A change replaces a whole top-level field. Emptying `resources` thus leaves `png` naming a slot
// that is gone, and the fault is reported at the operation. The last two rows are a pair: a pixel
// limit is refused on SVG output and required on PNG output.
test.each([
  [{ script: '' }, 'contract_malformed: script'],
  [{ model: { 'x-vorn-ref': 'RootRef' } }, 'model_schema_invalid: model'],
  [{ resources: { logo: { ...SLOT, mediaTypes: ['image/png', 'image/png'] } } }, 'resource_slot_invalid: logo'],
  [{ events: { e: { ...CLICK, payload: {} } } }, 'event_invalid: e.payload'],
  [{ events: { e: { ...CLICK, latencyClass: 'continuous' } } }, 'event_slots_invalid: e.rate'],
  [{ events: { e: { ...CLICK, allowedActionSlots: ['service-gesture'] } } }, 'event_slots_invalid: e.service-gesture'],
  [{ resources: {} }, 'render_operation_invalid: png.resources'],
  [
    { render: { r: { input: POINT, output: { ...SVG, maxPixels: 1 } } } },
    'render_operation_invalid: r.output.maxPixels',
  ],
  [
    { render: { r: { input: POINT, output: { ...SVG, mediaType: 'image/png' } } } },
    'render_operation_invalid: r.output.maxPixels',
  ],
])('a contract file is refused at its first fault (%#)', (change, refusal) => {
  expect(told(compile({ ...ASSET, ...change }))).toBe(refusal);
});

/**
 * Revision 4 leaves room for a lower and a higher one in the step tests, which reuse this node as
 * the current state.
 */
const NODE = { visualId: 'chart', model: 'a', modelRevision: 4, resources: { logo: REF }, accessibleLabel: 'Chart' };

// The first two rows sit on either side of the size limit: the two quotes of the JSON text bring
// the first to exactly 1 MiB. The nested row, 100,000 levels deep, must end in a refusal at depth
// 32 and not in a stack overflow.
test.each([
  [{ model: 'x'.repeat(LIMITS.modelBytes - 2) }, null],
  [{ model: 'x'.repeat(LIMITS.modelBytes - 1) }, 'model_too_large: 1048577'],
  [{ model: [Number.NaN] }, 'model_not_data: number'],
  [{ model: { a: undefined } }, 'model_not_data: a'],
  [{ model: new Date() }, 'model_not_data: prototype'],
  [{ model: nested(100_000, (inner) => [inner]) }, 'model_not_data: depth>32'],
  [{ model: 1 }, 'model_mismatch: model'],
  [{ visualId: 'other' }, 'node_invalid: other'],
  [{ accessibleLabel: 'a\nb' }, 'node_invalid: accessibleLabel'],
  [{ resources: { constructor: REF } }, 'resource_undeclared: constructor'],
  [{ resources: { logo: { handle: 'h' } } }, 'resource_malformed: logo'],
])('a node carries a model and resources of its contract (%#)', (change, refusal) => {
  expect(told(pluginVisualNodeIssue(contract, { ...NODE, ...change }))).toBe(refusal);
});

// Each row holds the current state, the change that makes the next one, and the outcome. The first
// two share revision 4, so only the model's content separates a noop from a stale revision.
test.each([
  [NODE, {}, 'noop'],
  [NODE, { model: 'b' }, 'model_revision_stale: 4'],
  [NODE, { modelRevision: 3 }, 'model_revision_stale: 3'],
  [NODE, { modelRevision: 5 }, 'update'],
  [NODE, { visualId: 'other', modelRevision: 1 }, 'restart'],
  [undefined, {}, 'start'],
  [undefined, { modelRevision: LIMITS.maxRevision }, `model_revision_exhausted: ${LIMITS.maxRevision}`],
])('a model follows another only at a higher revision (%#)', (current, change, outcome) => {
  const step = pluginVisualModelStep(current, { ...NODE, ...change });
  // Only a step has `status`; a refusal is told by its code and detail.
  expect('status' in step ? step.status : told(step)).toBe(outcome);
});

const EVENT = { eventId: 'click', baseModelRevision: 4, payload: { x: 1 } };

// The last column is the envelope's answer, which knows no contract: an unknown id or a stale
// revision still passes there. In the last row the two refuse for different reasons. The event
// check sets no size limit and finds a string where the schema wants a number, while the envelope
// is over its byte limit.
test.each([
  [{}, null, true],
  [{ nonce: 'n' }, 'event_malformed: event', false],
  [{ eventId: 'constructor' }, 'event_unknown: constructor', true],
  [{ baseModelRevision: 3 }, 'event_stale: 3', true],
  [{ payload: { x: Infinity } }, 'event_payload_invalid: number', false],
  [{ payload: { x: 'x'.repeat(LIMITS.modelBytes) } }, 'event_payload_invalid: click', false],
])('an event is declared, current and of its schema (%#)', (change, refusal, isEnvelope) => {
  expect(told(pluginVisualEventIssue(contract, { ...EVENT, ...change }, { modelRevision: 4 }))).toBe(refusal);
  expect(isPluginVisualEventEnvelope({ ...EVENT, ...change })).toBe(isEnvelope);
});

/**
 * Marker and session are built from the same place, so they agree until a row changes one of them.
 */
const PLACE = { sessionId: 's', viewKey: 'v', modelRevision: 4 };
const MARKER = { ...PLACE, nonce: 'n', kind: 'pointer', spent: false };
const SESSION = { ...PLACE, visible: true, active: true };
const GESTURE = { marker: MARKER, session: SESSION, appliedSlots: ['clipboard', 'dialog', 'picker'] };

// `clipboard` is applied but not allowed by the event, and `terminal-launch` is allowed but not
// applied, so both drop out. The other two come back in the order of `CLICK`, not in that of
// `appliedSlots`.
test('a gesture unlocks the slots that its event allows and the view applied, in their declared order', () => {
  expect(pluginVisualGestureSlots(contract, 'click', GESTURE).actionSlots).toEqual(['picker', 'dialog']);
});

// The null marker is the one row without a refusal, yet it unlocks no more than the others.
test.each([
  [{ marker: null }, null],
  [{ marker: { ...MARKER, kind: 'script' } }, 'marker_malformed: kind'],
  [{ marker: { ...MARKER, spent: true } }, 'marker_spent: n'],
  [{ marker: { ...MARKER, viewKey: 'w' } }, 'marker_foreign: n'],
  [{ marker: { ...MARKER, modelRevision: 3 } }, 'marker_stale: 3'],
  [{ session: { ...SESSION, visible: false } }, 'marker_not_visible: n'],
])('an event without a good marker unlocks nothing (%#)', (change, refusal) => {
  // The spread is shallow, so a row must give a whole marker or session, not just the field it
  // changes.
  const answer = pluginVisualGestureSlots(contract, 'click', { ...GESTURE, ...change });
  expect([told(answer), answer.actionSlots]).toEqual([refusal, []]);
});

test('a render is given only the input and the slots of its operation', () => {
  const ask = (id: string, input: unknown, resources = {}) =>
    told(pluginVisualRenderRequestIssue(contract, id, input, { resources }));
  // An empty input passes because `x` isn't required, while the undeclared `y` below is refused.
  expect(ask('png', {}, { logo: REF })).toBeNull();
  expect(ask('png', {}, { photo: REF })).toBe('resource_undeclared: photo');
  expect(ask('png', { y: 1 })).toBe('render_input_invalid: png');
  expect(ask('pdf', {})).toBe('render_unknown: pdf');
});

/**
 * Bytes, pixels and time sit exactly on the limits of `PNG`, so adding one to any of them must be
 * refused.
 */
const OUTCOME = { complete: true, mediaType: 'image/png', bytes: 100, pixels: 50, elapsedMs: 1000 };

// The `svg` rows reuse the PNG outcome. The first fails on its media type; the second corrects
// that and then fails on the 50 pixels still reported, as `SVG` has no pixel limit.
test.each([
  ['png', {}, null],
  ['png', { complete: 1 }, 'render_incomplete: png'],
  ['png', { bytes: 101 }, 'render_too_large: 101'],
  ['png', { pixels: undefined }, 'render_incomplete: pixels'],
  ['png', { pixels: 51 }, 'render_too_many_pixels: 51'],
  ['png', { elapsedMs: 1001 }, 'render_deadline_exceeded: 1001'],
  ['svg', {}, 'render_media_mismatch: image/png'],
  ['svg', { mediaType: SVG.mediaType }, 'render_media_mismatch: pixels'],
])('the outcome of a render fits its envelope (%#)', (id, change, refusal) => {
  expect(told(pluginVisualRenderOutcomeIssue(contract, id, { ...OUTCOME, ...change }))).toBe(refusal);
});

// The answers are ignored here, since a refusal and an acceptance are equally fine. A check that
// loops without end would never let the test finish.
test('no check throws or hangs', () => {
  const hostile = hostileValues();
  // Each check is paired with a sound value of the kind it takes, from which the hostile variants
  // are made. `PLACE` can serve as the event options because only its `modelRevision` is read.
  const cases: [(value: any) => unknown, unknown][] = [
    [compile, ASSET],
    [(props) => pluginVisualNodeIssue(contract, props), NODE],
    [(next) => pluginVisualModelStep(NODE, next), NODE],
    [(event) => [pluginVisualEventIssue(contract, event, PLACE), isPluginVisualEventEnvelope(event)], EVENT],
    [(options) => pluginVisualGestureSlots(contract, 'click', options), GESTURE],
    [(input) => pluginVisualRenderRequestIssue(contract, 'png', input), {}],
    [(outcome) => pluginVisualRenderOutcomeIssue(contract, 'png', outcome), OUTCOME],
  ];
  for (const [check, sound] of cases) {
    for (const value of withHostileMembers(sound, hostile, 5)) expect(() => check(value)).not.toThrow();
  }
});
