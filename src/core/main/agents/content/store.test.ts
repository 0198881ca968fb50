import fs, { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import { crashBeforeEachStep } from '../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import type { ReachableContent } from './contract.ts';
import { ALWAYS_CURRENT as current } from './currency.ts';
import { TaskContentReader } from './reader.ts';
import { AgentTaskContentStore } from './store.ts';
import { testContent, TEXT_FACTS } from './testing.ts';

const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);

function stage(store: AgentTaskContentStore, namespace: string, text: string) {
  return store.stageTransferred(namespace, bytesOf(text), TEXT_FACTS, current);
}

const reachable = (...rows: readonly (readonly [namespace: string, blobId: string, count: number])[]) => {
  const content = new Map<string, Map<string, number>>();
  for (const [namespace, blobId, count] of rows) {
    content.set(namespace, (content.get(namespace) ?? new Map<string, number>()).set(blobId, count));
  }
  return content as ReachableContent;
};

test('staged bytes are read back proven, and go with their last reference', async () => {
  const { folder, store } = testContent();
  expect(store.readIndex().tasks).toEqual({});
  await store.release('task', `blob-${'0'.repeat(32)}`, current);
  const blob = await stage(store, 'task', 'hello');
  expect(await stage(store, 'task', 'hello')).toEqual(blob);
  const reader = new TaskContentReader(store);
  expect(String(await reader.readMany('task', [blob], current))).toBe('hello');
  expect(String(store.read('task', blob.blobId))).toBe('hello');
  await expect(reader.readMany('other', [blob], current)).rejects.toThrow('task_content_not_found');
  const stale = { blobId: blob.blobId, digest: `sha256:${'0'.repeat(64)}` };
  await expect(reader.readMany('task', [stale], current)).rejects.toThrow('task_content_stale');
  const file = store.blobPath('task', blob.blobId);
  await store.release('task', blob.blobId, current);
  expect(existsSync(file)).toBe(true);
  await store.release('task', blob.blobId, current);
  expect([existsSync(file), store.readIndex().tasks]).toEqual([false, {}]);
  expect(readdirSync(folder)).toEqual(['blobs', 'index.json']);
});

test('bytes that the disk changed are refused, and repaired by the next stage of the same', async () => {
  const { store } = testContent();
  const blob = await stage(store, 'task', 'hello');
  const file = store.blobPath('task', blob.blobId);
  for (const [bytes, code] of [
    ['hellO', 'task_content_integrity_failure'],
    ['hello!', 'task_content_integrity_failure'],
    ['hell', 'task_content_integrity_failure'],
    [null, 'task_content_not_found'],
  ] as const) {
    if (bytes === null) rmSync(file);
    else writeFileSync(file, bytes);
    expect(() => store.read('task', blob.blobId)).toThrow(code);
    await expect(store.readManyAsync('task', [blob], current)).rejects.toThrow(code);
  }
  await stage(store, 'task', 'hello');
  expect(readFileSync(file, 'utf8')).toBe('hello');
});

test.each([
  ['no json', '{'],
  ['an unknown member', '{"format":"agent-task-content@1","tasks":{},"more":1}'],
  ['a newer format', '{"format":"agent-task-content@2","tasks":{}}'],
  ['a bad quarantined entry', '{"format":"agent-task-content@1","tasks":{},"quarantined":["/blob"]}'],
  ['no references', 0],
  ['too many references', AI_TASK_CONTENT_LIMITS.referencesPerTask + 1],
])('an index with %s stops everything and is never written over', async (_fault, content) => {
  const { folder, store } = testContent();
  const blob = await stage(store, 'task', 'hello');
  const index = path.join(folder, 'index.json');
  const text =
    typeof content === 'string' ? content : readFileSync(index, 'utf8').replace('"refs":1', `"refs":${content}`);
  writeFileSync(index, text);
  const failure = 'task_content_integrity_failure';
  expect(() => store.readIndex()).toThrow(failure);
  await expect(stage(store, 'task', 'more')).rejects.toThrow(failure);
  await expect(store.release('task', blob.blobId, current)).rejects.toThrow(failure);
  await expect(store.recover(current)).rejects.toThrow(failure);
  await expect(store.retainReachable(new Map(), current)).rejects.toThrow(failure);
  expect(readFileSync(index, 'utf8')).toBe(text);
  expect(existsSync(store.blobPath('task', blob.blobId))).toBe(true);
});

test('a sweep drops only what no ledger names, and nothing that was staged a moment ago', async () => {
  const { store, later } = testContent();
  const [kept, gone, counted] = [
    await stage(store, 'one', 'kept'),
    await stage(store, 'two', 'gone'),
    await stage(store, 'one', 'counted'),
  ];
  for (let more = 0; more < 2; more += 1) await stage(store, 'one', 'counted');
  const rows = reachable(['one', kept.blobId, 5], ['one', counted.blobId, 1]);
  expect(await store.retainReachable(rows, current)).toEqual({ dropped: 0, recounted: 0 });
  later();
  expect(await store.retainReachable(null, current)).toEqual({ dropped: 0, recounted: 0 });
  const recent = await stage(store, 'three', 'recent');
  expect(await store.retainReachable(rows, current)).toEqual({ dropped: 1, recounted: 1 });
  expect(existsSync(store.blobPath('two', gone.blobId))).toBe(false);
  expect(Object.keys(store.readIndex().tasks)).toEqual(['one', 'three']);
  expect(store.readIndex().tasks['one']?.[counted.blobId]?.refs).toBe(1);
  expect(String(store.read('three', recent.blobId))).toBe('recent');
});

test('files that the index does not name are removed', async () => {
  const { folder, store } = testContent();
  const blob = await stage(store, 'task', 'kept');
  mkdirSync(path.join(folder, 'blobs', 'other'));
  for (const name of [`task/${blob.blobId}.1.abc.tmp`, `other/${blob.blobId}`]) {
    writeFileSync(path.join(folder, 'blobs', name), 'left');
  }
  expect(await store.recover(current)).toEqual({ removed: 2 });
  expect(String(store.read('task', blob.blobId))).toBe('kept');
});

test('a full volume, a stale caller and a wrong file stop a stage before anything is named', async () => {
  const folder = temporaryFolder();
  const full = new AgentTaskContentStore(folder, () => ({ freeBytes: 1024, capacityBytes: 2 ** 40 }));
  await expect(stage(full, 'task', 'x')).rejects.toThrow('task_content_quota_exceeded');
  const { store } = testContent(folder);
  const source = path.join(folder, 'source');
  writeFileSync(source, 'hello');
  const wrong = { bytes: 5, digest: `sha256:${'0'.repeat(64)}` };
  await expect(store.stageFile('task', source, wrong, TEXT_FACTS, current)).rejects.toThrow('task_content_stale');
  let checks = 0;
  const leaving = () => {
    checks += 1;
    if (checks > 6) throw new Error('the window has gone');
  };
  await expect(store.stageTransferred('task', bytesOf('hello'), TEXT_FACTS, leaving)).rejects.toThrow('has gone');
  expect(store.readIndex().tasks).toEqual({});
  await store.recover(current);
  expect(
    readdirSync(path.join(folder, 'blobs')).flatMap((name) => readdirSync(path.join(folder, 'blobs', name))),
  ).toEqual([]);
});

test.each([
  ['ENOSPC', 'task_content_quota_exceeded'],
  ['EDQUOT', 'task_content_quota_exceeded'],
  ['EIO', 'task_content_integrity_failure'],
])('a disk that fails with %s is told by a code, without its path', async (code, refusal) => {
  const { store } = testContent();
  const blob = await stage(store, 'task', 'kept');
  const failure = Object.assign(new Error(`${code}: it failed, mkdir '/home/person'`), { code, syscall: 'mkdir' });
  const mkdir = vi.spyOn(fs.promises, 'mkdir').mockRejectedValue(failure);
  syncBuiltinESMExports();
  try {
    const told = { message: refusal, code: refusal };
    await expect(stage(store, 'task', 'more')).rejects.toMatchObject(told);
    await expect(store.release('task', blob.blobId, current)).rejects.toMatchObject(told);
  } finally {
    mkdir.mockRestore();
    syncBuiltinESMExports();
  }
  expect(String(store.read('task', blob.blobId))).toBe('kept');
});

test('after a crash at any step, every blob that was staged whole is readable', async () => {
  await crashBeforeEachStep({
    async prepare(folder) {
      const { store } = testContent(folder);
      return { folder, named: [await stage(store, 'task', 'first'), await stage(store, 'task', 'second')] };
    },
    async operate({ folder, named }) {
      const { store } = testContent(folder);
      named.push(await stage(store, 'task', 'third'));
      // The ledger drops its row first.
      const dropped = named.shift()!;
      await store.release('task', dropped.blobId, current);
    },
    async verify({ folder, named }) {
      const { store } = testContent(folder);
      await store.recover(current);
      for (const blob of named) expect(store.readMany('task', [blob])[0]).toHaveLength(blob.bytes);
      for (const blobId of Object.keys(store.readIndex().tasks['task'] ?? {})) store.read('task', blobId);
    },
  });
});

test('two processes never lose each other’s content', async () => {
  await runRandomSteps({
    seeds: [1, 2],
    stepsPerRun: 60,
    start() {
      const first = testContent();
      const stores = [first.store, testContent(first.folder).store] as const;
      /** Each row that some ledger would have. */
      return { stores, rows: [] as { namespace: string; blobId: string; text: string }[] };
    },
    steps: {
      async stage({ stores, rows }, random) {
        await Promise.all(
          stores.map(async (store) => {
            const namespace = random.pick(['one', 'two']);
            const text = String(random.below(5));
            const { blobId } = await stage(store, namespace, text);
            rows.push({ namespace, blobId, text });
          }),
        );
      },
      async release({ stores, rows }, random) {
        const [row] = rows.splice(random.below(rows.length + 1), 1);
        if (row) await random.pick(stores).release(row.namespace, row.blobId, current);
      },
      async recover({ stores }, random) {
        await random.pick(stores).recover(current);
      },
      async 'delete a task'({ stores, rows }, random) {
        if (!random.chance(0.1)) return;
        await random.pick(stores).deleteTask('one', current);
        for (const row of rows.splice(0)) if (row.namespace !== 'one') rows.push(row);
      },
    },
    check({ stores: [store], rows }) {
      for (const { namespace, blobId, text } of rows) expect(String(store.read(namespace, blobId))).toBe(text);
      const refs = Object.values(store.readIndex().tasks).flatMap((blobs) =>
        Object.values(blobs).map((each) => each.refs),
      );
      expect(refs.reduce((sum, count) => sum + count, 0)).toBe(rows.length);
    },
  });
});

test('a read sees the index whole while others replace it', async () => {
  const { store } = testContent();
  const kept = await stage(store, 'one', 'kept');
  let isWriting = true;
  const write = async (): Promise<void> => {
    for (let index = 0; index < 60; index += 1) await stage(store, 'two', `text ${index}`);
    isWriting = false;
  };
  const read = async (): Promise<void> => {
    while (isWriting) {
      const [bytes] = await store.readManyAsync('one', [{ blobId: kept.blobId }], current);
      expect(String(bytes)).toBe('kept');
    }
  };
  await Promise.all([write(), ...Array.from({ length: 8 }, read)]);
});
