/*
 * Tests the configuration parser at two levels. The first test bundles the real worker script,
 * forks it and sends texts through it. The others replace the pool or a product codec with a stub
 * that gives one prepared answer, which shows what answers are believed and that buffers are
 * zeroed. Reading an answer wipes its bytes, so a prepared answer serves for one successful plan.
 */
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import type { UtilityTask } from '#contracts/plugin-api/utility/protocol.ts';
import { forkUtilityProcess } from '#shell/services/utility-process.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { forkUtilityWorker } from '../../runtime/workers/pools.ts';
import type { HostCodecResult } from '../../services/contract.ts';
import type { CapturedConfigDescriptor } from './contract.ts';
import { createPluginConfigParserProcess } from './parser-process.ts';

/**
 * A byte order mark and a Cyrillic key, both of which an edit has to keep; they also make the text
 * longer in bytes than in characters.
 */
const TEXT = '\uFEFF{"ключ": 1}';
const PLACE = { format: 'json', path: ['mcp'], owner: 'ssh' } as const;
const EDIT = { ...PLACE, operation: 'replace-owned', value: 'v' } as const;

test('texts are read and edited in restricted processes', async () => {
  const script = join(makeFolder({}), 'parser.mjs');
  const entryPoints = ['src/runtime/config-parser/process/main.ts'];
  await build({ entryPoints, outfile: script, bundle: true, format: 'esm' });
  const parser = createPluginConfigParserProcess({ script, spawn: forkUtilityWorker({ fork: forkUtilityProcess }) });
  const plan = await parser.planCst({ ...EDIT, text: TEXT, secret: true });
  // The process reports its own word for the change; planCst has already translated it, here from
  // insert to add.
  expect(plan).toMatchObject({ ok: true, outcome: 'edited', change: 'add', secret: true });
  const text = plan.ok ? plan.text : '';
  expect(text.startsWith('\uFEFF{"ключ": 1,')).toBe(true);
  // The four calls overlap, but Promise.all keeps their order, so each state lines up with its
  // text.
  const states = await Promise.all(
    [TEXT, text, '{', 'x'.repeat(1024 * 1024 + 1)].map((one) => parser.inspect({ ...PLACE, text: one })),
  );
  expect(states).toEqual(['different', 'configured', 'malformed', 'too-large']);
  // mcp holds a number here, so there is no object at the path to put ssh into.
  expect(await parser.planCst({ ...EDIT, text: '{"mcp": 1}' })).toEqual({ ok: false, state: 'unsupported' });
  parser.stop();
  // A stopped pool no longer answers, and the parser reports that as a state instead of rejecting.
  expect(await parser.inspect({ ...PLACE, text })).toBe('unavailable');
});

/**
 * Facts as a product codec states them. In a CST answer the word add is unknown, which the first
 * row of the table below relies on.
 */
const PLANNED = { state: 'planned', outcome: 'edited', change: 'add', secret: true };
const bytesOf = (text: string) => new TextEncoder().encode(text);

/**
 * Hands the same result object to each run and records the tasks, so their byte buffers can be
 * looked at after wiping.
 */
function answering(result: HostCodecResult) {
  const tasks: UtilityTask[] = [];
  const run = async (task: UtilityTask): Promise<any> => {
    tasks.push(task);
    return result;
  };
  const parser = createPluginConfigParserProcess({ pool: { run, stop() {} } });
  return { parser, tasks, run };
}

test.each<[string, object, Uint8Array]>([
  ['an unknown change', { ...PLANNED, change: 'add' }, bytesOf('{}')],
  ['a fifth fact', { ...PLANNED, change: 'insert', path: '/' }, bytesOf('{}')],
  ['a text that is not UTF-8', { ...PLANNED, change: 'insert' }, Uint8Array.of(0xe9)],
  ['bytes beside a refusal', { state: 'unsupported' }, bytesOf('{}')],
])('a plan with %s is no answer, and its bytes are wiped', async (_, facts, bytes) => {
  // One fault per row: add where insert is expected, an extra key, 0xe9 opening a UTF-8 sequence
  // that is not finished, and bytes where a refusal must have none.
  const { parser, tasks } = answering({ ok: true, facts: facts as never, bytes });
  expect(await parser.planCst({ ...EDIT, text: '{}' })).toEqual({ ok: false, state: 'unavailable' });
  // Looks at the answer's buffer and at the encoded task's, as either may carry configuration
  // text.
  expect([...bytes, ...tasks[0]!.bytes].every((byte) => byte === 0)).toBe(true);
});

const PRODUCT = { text: '', adapterId: 'toolrc', owner: 'ssh', endpoint: 'http://localhost', token: 't' } as const;

function withProduct(result: HostCodecResult, isRetired = () => false) {
  const { parser, tasks, run } = answering(result);
  const assertCurrent = () => {
    if (isRetired()) throw new Error('config_descriptor_retired');
  };
  const descriptor = { pluginId: 'tool', codecId: 'codec', assertCurrent } as CapturedConfigDescriptor;
  parser.bindProductCodecFor(
    (pluginId, codecId) => (pluginId === 'tool' && codecId === 'codec' ? { run } : null),
    (adapterId) => (adapterId === 'toolrc' ? descriptor : null),
  );
  return { parser, tasks };
}

test("a product's own format is left to its codec, whose answer is always secret", async () => {
  const bytes = bytesOf('new');
  const { parser, tasks } = withProduct({ ok: true, facts: PLANNED, bytes });
  const edit = { ...PRODUCT, operation: 'replace-owned' } as const;
  expect(await parser.planProduct(edit)).toEqual({
    ok: true,
    outcome: 'edited',
    change: 'add',
    secret: true,
    text: 'new',
  });
  expect(tasks[0]).toMatchObject({ operation: 'config-target.plan', options: { adapterId: 'toolrc' } });
  // No descriptor is bound for this adapter, so the codec is not asked.
  expect(await parser.planProduct({ ...edit, adapterId: 'other' })).toEqual({ ok: false, state: 'unavailable' });

  // The same answer with secret false is refused, because planProduct accepts nothing but true.
  const open = withProduct({ ok: true, facts: { ...PLANNED, secret: false }, bytes: bytesOf('new') });
  expect(await open.parser.planProduct(edit)).toEqual({ ok: false, state: 'unavailable' });
  expect(() =>
    open.parser.bindProductCodecFor(
      () => null,
      () => null,
    ),
  ).toThrow('config_product_codec_already_bound');
});

test('an answer is withheld and wiped when its package was retired meanwhile', async () => {
  // assertCurrent runs before and after the codec. The count is 1 at the first check and 2 at the
  // second, so just the second one throws.
  let checks = 0;
  const bytes = Uint8Array.of(1);
  const { parser } = withProduct({ ok: true, facts: PLANNED, bytes }, () => (checks += 1) > 1);
  // Called on the codec directly, so the zeroed byte is the work of productCodec and not of the
  // parser's own wiping.
  const result = await parser.productCodec('toolrc')!.run({ operation: 'x', bytes, deadlineMs: 1 });
  expect(result).toMatchObject({ ok: false, code: 'utility_task_rejected' });
  expect(bytes).toEqual(Uint8Array.of(0));
});
