/*
 * Runs the native projector as a real bundled script in forked processes, and checks separately
 * that a malformed answer is refused. The first test builds the script, sends good, broken and
 * oversized outputs through one client and then stops it. The second needs no process: it takes a
 * sound projection made in this process, spoils one member and hands it to `checkedProjection`.
 */
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { DOCKER_CONTAINER_DETAILS_PROJECTOR as DETAILS } from '#core/shared/plugin-api/native/projectors/docker.ts';
import { projectNativeOutput } from '#runtime/native-projector/projection.ts';
import { forkUtilityProcess } from '#shell/services/utility-process.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { forkUtilityWorker } from './pools.ts';
import { checkedProjection, createPluginNativeProjectorProcess } from './projector-process.ts';

const OUTPUT = '[{"Id":"abc","Config":{"Env":["A=b"]}}]';

test('each projection runs in a restricted process of its own', async () => {
  const script = join(makeFolder({}), 'projector.mjs');
  await build({ entryPoints: ['src/product/main/native-projector.ts'], outfile: script, bundle: true, format: 'esm' });
  const client = createPluginNativeProjectorProcess({ script, spawn: forkUtilityWorker({ fork: forkUtilityProcess }) });
  // Four good outputs are more than two processes with one task each can hold at once, so some
  // have to wait. The last is 16,777,217 one-byte spaces, one byte over 16 MiB, and the client
  // refuses it by size before it reaches the pool.
  const outputs = [OUTPUT, OUTPUT, OUTPUT, OUTPUT, '[', ' '.repeat(16 * 1024 * 1024 + 1)];
  const results = await Promise.all(outputs.map((output) => client.project(DETAILS, output)));
  // `Promise.all` keeps the order of the outputs, so index 3 is the last of the four good ones. It
  // must equal what the same projection gives in this process.
  expect(results.slice(3)).toEqual([
    projectNativeOutput(DETAILS, OUTPUT),
    { ok: false, code: 'projection_malformed' },
    { ok: false, code: 'projection_too_large' },
  ]);
  // Only the projector's id is sent to the worker. This code appears nowhere in the client, so the
  // test also shows that a refusal from the worker passes through with its own code.
  expect(await client.project({ ...DETAILS, id: 'other.tool@1' }, OUTPUT)).toEqual({
    ok: false,
    code: 'projection_unknown',
  });
  // After the stop even a good output must resolve to a refusal, since `project` never rejects.
  client.stop();
  expect(await client.project(DETAILS, OUTPUT)).toEqual({ ok: false, code: 'projection_unavailable' });
});

// Each row's members are spread over a sound answer, so a row spoils one thing only. The overfull
// set holds 16,385 letters that take 32,770 bytes in UTF-8, so a check that counted characters
// would see half its size.
test.each<[string, (sound: any) => object]>([
  ['a further member', () => ({ raw: OUTPUT })],
  ['sets in another order', ({ sets }) => ({ sets: sets.toReversed() })],
  ['an overfull set', ({ sets }) => ({ sets: [{ ...sets[0], values: ['é'.repeat(16_385)] }, sets[1]] })],
  ['an entity with a number', () => ({ entities: [{ kind: 'a', displayName: 'a', hidden: { a: 1 } }] })],
  ['a missing count', () => ({ truncated: { ports: 0 } })],
])('an answer with %s is invalid', (_fault, change) => {
  const sound = projectNativeOutput(DETAILS, OUTPUT);
  expect(checkedProjection(DETAILS, { ...sound, ...change(sound) })).toEqual({
    ok: false,
    code: 'projection_reply_invalid',
  });
});
