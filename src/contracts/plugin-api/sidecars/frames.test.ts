/*
 * Checks what a sidecar's frames look like once they are classified, and the helpers around that
 * step. Most cases hand a line of JSON and some rows to `classifyPluginSidecarFrame` and compare
 * the forwarded text, where null means a dropped frame. The others call the scrubbing, projection,
 * frame limit, quarantine and declaration functions directly, with small limits passed in where a
 * boundary matters. Rows, events and responses are built for one operation or stream called "it",
 * so that any other name stands for one without rows.
 */
import { expect, test } from 'vitest';
import { NATIVE_MANIFEST } from '../native/testing.ts';
import type { PluginSidecarClassificationRow as Row } from './classification.ts';
import { admittedPluginSidecarCallById, admittedPluginSidecarTransferById, pluginSidecars } from './declarations.ts';
import { classifyPluginSidecarEvent, classifyPluginSidecarFrame, pluginSidecarFrameIssue } from './frames.ts';
import { pluginSidecarNativeText } from './native-text.ts';
import { isPrivateSidecarControl, S3_PRIVATE_TRANSFER_CONTROLS } from './private-controls.ts';
import { projectedValue } from './projections.ts';
import { pluginSidecarQuarantine } from './quarantine.ts';
import { sidecarRequestEffect } from './read-calls.ts';

/**
 * These rows don't pass through `pluginSidecarClassificationIssue`: a "sensitive-text" row made
 * here lacks the `sensitiveClass` that it would demand, which classifying a frame never reads.
 */
const row = (position: Row['position'], pointer: string, kind: Row['class']): Row => ({
  operation: 'it',
  position,
  pointer,
  class: kind,
});
/**
 * The payload is spliced in as raw text, so its spacing and the spelling of its numbers reach the
 * classifier. Without `sequence` the frame would not count as an event.
 */
const event = (payload: string) => `{"stream":"it","sequence":1,"payload":${payload}}`;
const response = (members: string) => `{"ok":true,"operation":"it",${members}}`;
const PROJECTED: Row[] = [{ ...row('value', '', 'projected-data'), projector: 'closed@1' }, row('error', '', 'drop')];
/**
 * Deep enough that `rewritten` ends in a RangeError, which it answers with null; forwarding the
 * line instead would let the token out.
 */
const DEEP = `${'['.repeat(100_000)}${']'.repeat(100_000)}`;

// Each case is a name, the rows, the line and the text forwarded. In "rows in order" the first row
// removes "/a", so "/1" then means the nested array that began at index 2; "/length" names no
// element and changes nothing. In "a member, with numbers kept", "/a~1b" names the member "a/b",
// and 9007199254740993 is one more than 2 to the 53rd, which a plain JSON.parse would round.
test.each<[string, Row[], string, string | null]>([
  ['no rows: byte for byte', [], event(' ["error", 1.10] '), event(' ["error", 1.10] ')],
  ['a loose error', [], '{"error":"/home/ana"}', null],
  ['a marked line that is no JSON', [], '{"sensitive"', null],
  ['a whole event', [row('event', '', 'drop')], event('1'), null],
  [
    'a member, with numbers kept',
    [row('event', '/a~1b', 'drop')],
    event('{"a/b":1,"at":9007199254740993}'),
    event('{"at":9007199254740993}'),
  ],
  [
    'rows in order',
    [row('event', '/0', 'drop'), row('event', '/1', 'native-text'), row('event', '/length', 'drop')],
    event('["/a","/b",["/c",1.10]]'),
    event('["/b",["[redacted path]",1.10]]'),
  ],
  ['an event too deep to judge', [row('event', '/token', 'drop')], event(`{"token":1,"deep":${DEEP}}`), null],
  ['an event of a projecting sidecar', PROJECTED, event('1'), null],
  [
    'a projection',
    PROJECTED,
    response('"correlationId":"c","raw":"key","value":{"closed":true}'),
    response('"correlationId":"c","value":{"closed":true}'),
  ],
  ['a refused projection', PROJECTED, response('"value":{"closed":true,"key":1}'), null],
  ['the error of a projection', PROJECTED, response('"error":"key"'), null],
  ['another operation of a projecting sidecar', PROJECTED, '{"ok":true,"operation":"other","value":"key"}', null],
  [
    'a value',
    [row('value', '/token', 'drop'), row('value', '/url', 'sensitive-text')],
    response('"value":{"token":1,"url":"/a"}'),
    response('"value":{"url":"/a"}'),
  ],
  [
    'an error without a row',
    [],
    response('"error":{"code":1,"message":"no /etc/x","stack":"s","token":"t"}'),
    response('"error":{"code":1,"message":"no [redacted path]","token":"[redacted]"}'),
  ],
  ['a sensitive response', [], response('"sensitive":1'), null],
])('frames: %s', (_name, rows, line, forwarded) => {
  // Texts are compared, not parsed values, so 1.10 turned into 1.1 or a changed order of members
  // would fail.
  expect(classifyPluginSidecarFrame(line, rows)).toBe(forwarded);
});

test('a sensitive text is hidden in a frame of which no window makes refs', () => {
  const rows = ['/url', '/pins/0', '/none', '/absent'].map((pointer) => row('value', pointer, 'sensitive-text'));
  const line = response('"value":{"url":"/a","pins":[4711,1],"none":null}');
  expect(classifyPluginSidecarFrame(line, rows)).toBe(line);
  // With the option even the number 4711 becomes the redaction text, while null stays null and the
  // pointer "/absent" adds no member.
  expect(classifyPluginSidecarFrame(line, rows, { hidesSensitiveText: true })).toBe(
    response('"value":{"url":"[redacted]","pins":["[redacted]",1],"none":null}'),
  );
});

test("an event's payload is never changed in place", () => {
  const payload = Object.freeze({ id: 'a', token: 't' });
  expect(classifyPluginSidecarEvent('it', payload, [row('event', '/token', 'drop')])).toEqual({ id: 'a' });
  // No row fits this stream, so the very same object comes back, not a copy.
  expect(classifyPluginSidecarEvent('other', payload, [row('event', '', 'drop')])).toBe(payload);
});

test.each([
  ['/home/ana/src/x and/or /home/anabel', '~/src/x and/or [redacted path]'],
  ['Error: no\n    at run (/app/a.js:1:2)\nnext', 'Error: no\nnext'],
  ['refused 127.0.0.1:5432, https://u:p@host/a', 'refused [redacted endpoint], [redacted endpoint]'],
  ['open "C:\\Users\\ana\\x"', 'open "[redacted path]"'],
])('native text %j', (text, scrubbed) => {
  // The home directory is given with a trailing slash and still matches. "/home/anabel" only
  // shares its first letters, so it is redacted as a foreign path instead of being shortened to
  // "~".
  expect(pluginSidecarNativeText(text, { homeDir: '/home/ana/' })).toBe(scrubbed);
});

test('usage reports pass only in their exact shape', () => {
  const quota = {
    id: 'chat',
    unlimited: false,
    remainingPercent: 5,
    usedRequests: 1.5,
    entitlementRequests: null,
    resetsAt: 1,
  };
  const copilot = (...windows: object[]) => projectedValue('copilot-usage@1', { state: 'ready', windows });
  expect(copilot(quota)).toEqual({ state: 'ready', windows: [quota] });
  // Each report departs from the accepted one in a single point: no window, the same window twice,
  // unlimited beside figures, or a reset time of 0.
  expect([
    copilot(),
    copilot(quota, quota),
    copilot({ ...quota, unlimited: true }),
    copilot({ ...quota, resetsAt: 0 }),
  ]).toEqual([null, null, null, null]);
  // This projector takes what the other refuses, a reset time of 0, and also a percentage above
  // 100.
  const windows = [{ bucket: 'codex', slot: 'primary', usedPercent: 250, windowDurationMins: null, resetsAt: 0 }];
  expect(['ready', 'failed'].map((state) => projectedValue('codex-usage@2', { state, windows }))).toEqual([
    { state: 'ready', windows },
    null,
  ]);
});

test('a frame is one JSON object within its bytes', () => {
  // With its two-byte letter the first line is 7 characters but exactly 8 bytes, so it passes. The
  // second is 8 characters and 10 bytes, so only the count of bytes catches it.
  expect(['{"я":1}', '{"яя":1}', '{', '[]'].map((line) => pluginSidecarFrameIssue(line, { frameBytes: 8 }))).toEqual([
    null,
    'a frame is at most 8 bytes',
    'a frame is one line of JSON',
    'a frame is a JSON object',
  ]);
});

test('a burst of exits within the window quarantines', () => {
  const limits = { restartWindowMs: 10, restartBurst: 3 };
  // At time 100 with a window of 10, the exit at 90 is just inside and the one at 89 is out, as is
  // NaN. Two exits are left, below the burst of 3.
  expect(pluginSidecarQuarantine([89, NaN, 90, 100], 100, limits)).toEqual({ exits: [90, 100], quarantined: false });
  // Three exits reach the burst; the one at 101 counts although it lies after the current time.
  expect(pluginSidecarQuarantine([90, 100, 101], 100, limits).quarantined).toBe(true);
});

test('declarations are read as frozen copies, and requests are held against them', () => {
  const manifest = structuredClone(NATIVE_MANIFEST);
  const [sidecar] = pluginSidecars(manifest);
  // Must come after `pluginSidecars` has read the manifest: "list" still being a read below, and
  // "delete" not, shows that the copy didn't follow the change.
  Object.assign(manifest.sidecars![0]!.readCalls![0]!, { operation: 'delete' });
  expect(Object.isFrozen(sidecar!.readCalls![0])).toBe(true);
  const effects = ['{"operation":"list"}', '{"operation":"delete"}', 'list'].map((body) =>
    sidecarRequestEffect(sidecar!.readCalls, '/rpc', { method: 'POST', body }),
  );
  // A body that isn't JSON can't be matched to a declared read, so it counts as external.
  expect(effects).toEqual(['read', 'external', 'external']);
  // Both ids are looked up in the same list of operations, but each look-up answers only for its
  // own kind: "open" is a call and "put" a transfer.
  expect(['open', 'put'].map((id) => admittedPluginSidecarCallById(manifest, 'bridge', id)?.id)).toEqual([
    'open',
    undefined,
  ]);
  expect(['open', 'put'].map((id) => admittedPluginSidecarTransferById(manifest, 'bridge', id)?.id)).toEqual([
    undefined,
    'put',
  ]);
  expect(
    [S3_PRIVATE_TRANSFER_CONTROLS.abortRecorded, 'open'].map((operation) =>
      isPrivateSidecarControl(JSON.stringify({ operation })),
    ),
  ).toEqual([true, false]);
});
