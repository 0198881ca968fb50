/*
 * Drives the content host against the store that `testContent` supplies, with mocks in place of
 * the two callbacks that close a window's resource and report an effect. Requests come from one
 * helper whose defaults are valid, so a test states just what it changes. The cases follow content
 * from staging through resolving and opening to release, and then to recovery from ledgers.
 * Outcomes are read from the error codes, the mocks' calls and the store's index. The last test
 * stands apart and checks which paths a project scope holds.
 */
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { ALWAYS_CURRENT as current } from './currency.ts';
import { AgentTaskContentHost, type ContentReadBack, type ContentStageRequest } from './host.ts';
import { createAgentProjectScope } from './project-scope.ts';
import { testContent } from './testing.ts';

const caller = { owner: 'acme.agents', installationId: 'installation', project: 'project' };
const digestOf = (text: string): string => `sha256:${createHash('sha256').update(text).digest('hex')}`;

/**
 * The expected digest follows `text`, not a source given in `changed`. A test that replaces the
 * source must therefore pass the matching text, or it gets a refusal.
 */
function textRequest(text: string, changed: Partial<ContentStageRequest> = {}): ContentStageRequest {
  return {
    taskId: 'task',
    slot: 'attachment',
    trust: 'user',
    mediaType: 'text/plain',
    expectedDigest: digestOf(text),
    source: { kind: 'text', text },
    ...changed,
  };
}

function testHost() {
  const content = testContent();
  const closeReadBack = vi.fn();
  const onDispatchedEffect = vi.fn();
  const host = new AgentTaskContentHost({ store: content.store, closeReadBack, onDispatchedEffect });
  // The publish callback makes nothing but a read-back that names its window, which is all that
  // `forgetWindow` and the closing mock need.
  const open = (row: Parameters<typeof host.resolve>[2], windowOwnerId = 'window') =>
    host.openAsync(caller, 'task', row, () => ({ value: 'ref', readBack: { windowOwnerId } }), current);
  return { ...content, host, closeReadBack, onDispatchedEffect, open };
}

test('what one owner stages, no other owner, task or project reaches', async () => {
  const { host, folder, onDispatchedEffect } = testHost();
  const row = await host.stage(caller, textRequest('hello'), current);
  expect(row).toMatchObject({ slot: 'attachment', trust: 'user', bytes: 5, displayName: null });
  // The owner is told once for the whole staging, however often the store runs the notice.
  expect(onDispatchedEffect.mock.calls).toEqual([['acme.agents']]);
  expect(host.resolve(caller, 'task', row)).toMatchObject({ name: 'attachment', bytes: 5 });
  // Each case changes one of the three parts of the namespace and keeps the other two.
  for (const [who, taskId] of [
    [{ ...caller, owner: 'acme.other' }, 'task'],
    [{ ...caller, project: 'another' }, 'task'],
    [caller, 'another'],
  ] as const) {
    expect(() => host.resolve(who, taskId, row)).toThrow('task_content_not_found');
  }
  const file = path.join(folder, 'notes.txt');
  writeFileSync(file, 'notes');
  // The digest equals the request's expected one, as the host demands of a snapshot. The folder in
  // `name` is there to be cut off.
  const source = { kind: 'snapshot', path: file, bytes: 5, digest: digestOf('notes'), name: 'a/notes.txt' } as const;
  const staged = await host.stage(caller, textRequest('notes', { source }), current);
  expect(staged.displayName).toBe('notes.txt');
});

// A well-formed digest that does not match is stale; the malformed requests are invalid.
test.each([
  ['another digest', { expectedDigest: digestOf('other') }, 'task_content_stale'],
  ['an image for a text', { mediaType: 'image/png' }, 'task_content_invalid'],
  ['half a character', { source: { kind: 'text', text: '\ud800' } }, 'task_content_invalid'],
  ['a path for a task', { taskId: '../task' }, 'task_content_invalid'],
] as const)('%s is refused before anything is written', async (_fault, changed, code) => {
  const { host, store } = testHost();
  await expect(host.stage(caller, textRequest('hello', changed), current)).rejects.toThrow(code);
  expect(store.readIndex().tasks).toEqual({});
});

// The window "gone" is forgotten before the release, so its read-back must not be closed, and the
// mock sees the other window's alone.
test('a released task closes what was opened, and what is being opened', async () => {
  const { host, open, closeReadBack, store } = testHost();
  const row = await host.stage(caller, textRequest('hello'), current);
  await open(row, 'gone');
  await open(row);
  host.forgetWindow('gone');
  // Deliberately not awaited yet. The opening registers itself before its first wait, so the
  // release on the next line finds it and retires it.
  const opening = expect(open(row)).rejects.toThrow('task_content_stale');
  await host.release(caller, 'task', null, current);
  await opening;
  expect(closeReadBack.mock.calls).toEqual([[{ windowOwnerId: 'window' }]]);
  expect(store.readIndex().tasks).toEqual({});
  // The release is over, so the refusal now comes from the missing blob and no longer from a
  // retired opening.
  await expect(open(row)).rejects.toThrow('task_content_not_found');
});

test('a failed release tells of the deletion alone, or of all that failed', async () => {
  const { host, open, closeReadBack, store } = testHost();
  const row = await host.stage(caller, textRequest('hello'), current);
  const failure = new Error('the disk has gone');
  vi.spyOn(store, 'deleteTask').mockRejectedValue(failure);
  // Nothing was opened, so the deletion is the single failure and arrives as the same error
  // object.
  await expect(host.release(caller, 'task', null, current)).rejects.toBe(failure);
  // A failed release does not block later openings, and the content is still there.
  await open(row);
  closeReadBack.mockImplementation((_readBack: ContentReadBack) => {
    throw new Error('it is busy');
  });
  await expect(host.release(caller, 'task', null, current)).rejects.toThrow('Task content release cleanup failed');
});

test('content stays while any ledger is unreadable', async () => {
  const { host, store, later } = testHost();
  const row = await host.stage(caller, textRequest('kept'), current);
  await host.stage(caller, textRequest('gone', { taskId: 'other' }), current);
  later();
  const { owner, project } = caller;
  // Names the blob of "task" but not that of "other", which is therefore the one to be dropped.
  const ledgers = [{ owner, project, references: [{ taskId: 'task', blobId: row.blobId, digest: row.digest }] }];
  const none = { removed: 0, dropped: 0, recounted: 0 };
  // One null ledger keeps even the blob that the readable ledgers do not name.
  expect(await host.recover([...ledgers, { owner, project: 'two', references: null }], current)).toEqual(none);
  expect(await host.recover(ledgers, current)).toEqual({ ...none, dropped: 1 });
  expect(Object.keys(store.readIndex().tasks)).toHaveLength(1);
});

test('the project holds its folder and the roots of all windows', () => {
  let folder: string | null = '/project';
  const scope = createAgentProjectScope({
    platform: 'linux',
    projectKey: () => 'key',
    activeFolder: () => folder,
    windowOwners: () => ['one', 'two'],
    rootsOf: (owner) => [`/roots/${owner}`],
  });
  // "/projects" merely shares a prefix with the folder, and "/roots" is the parent of the roots,
  // not inside one.
  const paths = ['/project/a', '/project', '/projects', '/roots/two/b', '/roots', ''];
  expect(paths.map((each) => scope.holdsOrigin(each))).toEqual([true, true, false, true, false, false]);
  // The scope asks for the folder at each call, so closing the project takes effect at once.
  folder = null;
  expect(scope.holdsOrigin('/project')).toBe(false);
});
