/*
 * These tests run the encoders and decoders of the three task modules against each other. Valid
 * tasks have to survive the round trip unchanged, and then single bytes or fields are altered to
 * see that each check answers with its own message. The rest covers the codec's results and the
 * plain-data rule for what is handed to a codec. The tests share only constants and small
 * builders, so they don't depend on their order.
 */
import { expect, test } from 'vitest';
import {
  decodeConfigMaterializationResult,
  encodeConfigMaterialization,
  encodeConfigMaterializationTask,
  snapshotTask,
} from './materialization.ts';
import {
  decodePluginConfigCstPlanTask,
  decodePluginConfigInspectionTask,
  encodePluginConfigCstPlanTask,
  encodePluginConfigInspectionTask,
} from './parser-tasks.ts';
import {
  decodePluginConfigProductInspectionTask,
  decodePluginConfigProductPlanTask,
  encodePluginConfigProductInspectionTask,
  encodePluginConfigProductPlanTask,
} from './product-tasks.ts';

/**
 * The byte-order mark and the CRLF would be lost if a decoder stripped or normalised anything.
 */
const TEXT = '\uFEFFа: 1\r\n';
/**
 * Each call builds new bytes. The segment lengths are at 8 and 9, the owner at 10 to 16, the
 * segments at 17 and 18, and the text starts at 19.
 */
const inspection = () => encodePluginConfigInspectionTask(TEXT, 'yaml', ['a', 'b'], 'my.tool');
/**
 * Encodes without any checks, so a decoder can be given what the real encoders would refuse.
 */
const bytesOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));

test('what is encoded comes out again', () => {
  const task = { format: 'yaml', path: ['a', 'b'], owner: 'my.tool', text: TEXT };
  expect(decodePluginConfigInspectionTask(inspection())).toEqual(task);
  const plan = encodePluginConfigCstPlanTask(TEXT, 'yaml', task.path, task.owner, 'remove-owned');
  // The omitted value and secret come back as undefined and false.
  const decoded = { ...task, operation: 'remove-owned', value: undefined, secret: false };
  expect(decodePluginConfigCstPlanTask(plan)).toEqual(decoded);
  // The endpoint has 8 characters but 9 bytes, so a length counted in characters would fail here.
  const product = encodePluginConfigProductPlanTask(TEXT, 'rc', 'my.tool', 'replace-owned', 'http://я', 'token');
  expect(decodePluginConfigProductPlanTask(product)).toEqual({
    owner: 'my.tool',
    text: TEXT,
    operation: 'replace-owned',
    endpoint: 'http://я',
    token: 'token',
  });
  const look = encodePluginConfigProductInspectionTask(TEXT, 'rc', 'my.tool');
  expect(decodePluginConfigProductInspectionTask(look)).toEqual({ owner: 'my.tool', text: TEXT });
});

test('a text of the largest size fits a plan, however JSON spells it', () => {
  // U+0001 is one byte in UTF-8 and six in JSON, so this text takes 6,291,456 of the 6,365,184
  // bytes that a plan may have.
  const text = '\u0001'.repeat(1024 * 1024);
  const task = encodePluginConfigCstPlanTask(text, 'json', ['a'], 'ssh', 'remove-owned');
  // Comparing first means that a failure reports a boolean and not a megabyte of text.
  expect(decodePluginConfigCstPlanTask(task).text === text).toBe(true);
  expect(() => encodePluginConfigInspectionTask(`${text}a`, 'json', ['a'], 'ssh')).toThrow('too large');
});

// Each row breaks one thing and leaves the earlier checks satisfied. Format 9 is beyond the list
// of five. Cutting at 12 keeps the header and both lengths, but the text should start at 19. Byte
// 10 is the owner's first letter, which 65 turns into a capital A.
test.each<[string, (bytes: Uint8Array) => Uint8Array, string]>([
  ['too few bytes', (bytes) => bytes.subarray(0, 7), 'config parser task is malformed'],
  ['another version', (bytes) => bytes.with(7, 1), 'config parser task version is unsupported'],
  ['no such format', (bytes) => bytes.with(4, 9), 'config parser task header is invalid'],
  ['an empty segment', (bytes) => bytes.with(8, 0), 'config selector length is invalid'],
  ['a cut payload', (bytes) => bytes.subarray(0, 12), 'config parser task payload is truncated'],
  ['an owner that is no plugin', (bytes) => bytes.with(10, 65), 'config parser task identity is invalid'],
])('an inspection task with %s is refused', (_, change, message) => {
  expect(() => decodePluginConfigInspectionTask(change(inspection()))).toThrow(message);
});

// The row with the unknown format gets its message from the inspection encoder, which the plan
// decoder calls for those fields.
test.each([
  [{ extra: 1 }, 'config CST plan task fields are invalid'],
  [{ operation: 'merge' }, 'config CST plan operation is invalid'],
  [{ value: [] }, 'config CST plan value is invalid'],
  [{ format: 'ini' }, 'config format is unsupported'],
])('a plan task with %j is refused', (change, message) => {
  // Valid as it stands, so only the change from the row can cause the error.
  const task = {
    text: '',
    format: 'json',
    path: ['a'],
    owner: 'ssh',
    operation: 'remove-owned',
    value: null,
    secret: true,
  };
  expect(() => decodePluginConfigCstPlanTask(bytesOf({ ...task, ...change }))).toThrow(message);
});

const gateway = { endpoint: 'http://127.0.0.1:1', readToken: 't' };

// The gateway row expects `secret: true` although the codec didn't send it. The input of 2048
// characters is the longest accepted; the next test refuses 2049.
test.each<[object | null, object | null]>([
  [null, null],
  [{ gateway }, { operation: 'put', gateway, secret: true }],
  [{ adapterInput: 'x'.repeat(2048) }, { operation: 'put', adapterInput: 'x'.repeat(2048) }],
  [
    { adapterInput: 'x', secret: true },
    { operation: 'put', adapterInput: 'x', secret: true },
  ],
])('a codec answers %j', (result, expected) => {
  // For the null row `&&` keeps null itself, so the codec's answer is a bare JSON null.
  const bytes = bytesOf(result && { operation: 'put', ...result });
  expect(decodeConfigMaterializationResult(bytes, 'put')).toEqual(expected);
});

test.each<object>([
  { adapterInput: 'x'.repeat(2049) },
  { adapterInput: 'x', gateway },
  {},
  { adapterInput: 'x', secret: false },
  { adapterInput: 'x', operation: 'drop' },
  { gateway: { ...gateway, port: 1 } },
  { gateway: { ...gateway, readToken: '' } },
])('a codec that answers %j is not believed', (result) => {
  // The row is spread last, so its own `operation` replaces "put" and no longer matches the
  // expected one.
  const bytes = bytesOf({ operation: 'put', ...result });
  expect(() => decodeConfigMaterializationResult(bytes, 'put')).toThrow('Config materialization result is invalid');
});

test('only plain data is handed to a codec, as a copy of its own', () => {
  const params = { scope: 'machine' };
  const task = snapshotTask('put', params, { registry: [1] });
  // Changed after the snapshot: the task below still has to say "machine".
  params.scope = 'project';
  expect(task).toEqual({ operation: 'put', params: { scope: 'machine' }, hostSources: { registry: [1] } });
  // The freeze has to reach nested values, not just the task itself.
  expect(Object.isFrozen(task.hostSources['registry'])).toBe(true);
  // Each value sits inside an object, so the walk has to descend to find it. The last one is too
  // large only because the object and the array count as well: 16,384 + 2.
  for (const [value, message] of [
    [new Date(0), 'not plain data'],
    [() => {}, 'non-data value'],
    [Number.NaN, 'non-data value'],
    [Array(2), 'array is invalid'],
    [Object.defineProperty({}, 'a', { enumerable: true, get: () => 1 }), 'accessor'],
    [Array(16_384).fill(0), 'too large'],
  ] as const) {
    expect(() => encodeConfigMaterialization({ value })).toThrow(message);
  }
  // Without `hostSources` the data is still plain JSON, so only the decoding inside the encoder
  // can refuse it.
  expect(() => encodeConfigMaterializationTask({ operation: 'put', params } as never)).toThrow('task is invalid');
});
