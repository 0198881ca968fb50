/*
 * Runs the workspace store against a real temporary directory and checks what comes back after
 * restarts, crashes, renames and moves between projects. The answers that the store asks of its
 * surroundings (rights, living windows, repository, adoption) come from module variables, which a
 * test sets and `beforeEach` resets. A second store on the same directory plays a restart or
 * another process: it shares the files and those answers, but no memory of its own. The tests near
 * the end call the address and session sanitizers directly, without a store.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, open, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { layoutEntry } from '#contracts/plugin-api/views/testing.ts';
import { wholeText } from '#contracts/shared/channels/long-text.ts';
import type { PersistedBreakpoints } from '#contracts/shared/debug/persisted-breakpoints.ts';
import type { KeptDraftPieces, SessionSnapshot, SessionTab } from '#contracts/shared/workspace/session.ts';
import { canMount } from '#test/driver/small-disk.ts';
import { useFileLeaseDirectory } from '../../filesystem/durable/lease-file.ts';
import { canonicalRepositoryUrl } from './repository-url.ts';
import { sanitizeSession } from './sanitize-session.ts';
import { WorkspaceStore } from './workspace-store.ts';

let directory = '';
/**
 * Owner ids of windows that count as running. It starts empty, so a text's owner counts as gone,
 * and its text is free for the next reader, unless a test adds the id here.
 */
const alive = new Set<string>();
let adopts: { folder: string; from: string }[] = [];
const adopted = vi.fn(async (_from: string, _folder: string) => undefined);
let repository: string | null = null;
/** What a person let the windows use since the last start. */
const openable = new Set<string>();
const picked = new Set<string>();

beforeEach(async () => {
  directory = await mkdtemp(path.join(tmpdir(), 'vorn-store-'));
  useFileLeaseDirectory(path.join(directory, 'leases'));
  for (const each of [alive, openable, picked]) each.clear();
  adopts = [];
  // Clears the recorded calls only. The mock is made once for the whole run, so calls from an
  // earlier test would otherwise show up in the exact comparison of the settings test.
  adopted.mockClear();
  repository = null;
  // Setting an unreadable session aside logs an error, which the tests of damaged files cause on
  // purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(directory, { recursive: true, force: true });
});

const newStore = (): WorkspaceStore =>
  new WorkspaceStore(directory, {
    // Granting writes into the same sets that the checks read, so a test can clear them, read a
    // session and see exactly which rights the store gave back.
    rights: () => ({
      mayOpenFolder: (folder) => openable.has(folder),
      allowFolder: (folder) => openable.add(folder),
      isPicked: (file) => picked.has(file),
      pick: (file) => picked.add(file),
    }),
    isOwnerAlive: (owner) => alive.has(owner),
    repositoryOf: async () => repository,
    // `push` returns the new length, which is at least 1, so this records the question and always
    // answers yes.
    confirmAdoption: async (question) => adopts.push(question) > 0,
    adopted,
  });

const tab = (title: string, draft?: string): SessionTab => ({
  kind: 'untitled',
  title,
  group: 0,
  active: false,
  ...(draft ? { draft: { id: draft, baseRevision: null, encoding: 'utf8', eol: 'lf' } } : {}),
});
const session = (folder: string | null, ...tabs: SessionTab[]): SessionSnapshot => ({
  version: 1,
  savedAt: 1,
  folders: folder === null ? [] : [folder],
  tabs,
  activeGroup: 0,
});
const titles = (snapshot: SessionSnapshot | null): string[] => (snapshot?.tabs ?? []).map(({ title }) => title);
const bytes = (text: string): Uint8Array[] => [new TextEncoder().encode(text)];

test('a draft keeps pieces of the last one, unless its file has changed', async () => {
  const id = randomUUID();
  const store = newStore();
  const encoder = new TextEncoder();
  // A string is sent as new bytes; a range names pieces of the draft as last stored, with `to`
  // exclusive.
  const write = (...parts: (string | KeptDraftPieces)[]) => {
    const sent = parts.map((part) => (typeof part === 'string' ? encoder.encode(part) : part));
    return store.writeDraft('/p', id, sent, 'one');
  };
  const text = async () => wholeText((await store.readDraft('/p', id))!);
  await write('one ', '✓ ', 'three');
  // Pieces 0 and 1 are "one " and "✓ ", then comes the new text, then old piece 2, "three". The
  // draft now has four pieces, and the next range counts in those.
  await write({ from: 0, to: 2 }, 'two, ', { from: 2, to: 3 });
  expect(await text()).toBe('one ✓ two, three');
  await write({ from: 2, to: 4 });
  expect(await text()).toBe('two, three');
  // Only two pieces are left after the last write, so a range up to 3 reaches past the end. The
  // refusal also ends the reuse of pieces: the next line names a piece that exists and is refused
  // too, until a whole text is written.
  await expect(write({ from: 1, to: 3 })).rejects.toThrow('no such pieces');
  await expect(write({ from: 0, to: 1 })).rejects.toThrow('another one');
  await write('new');
  // Another store replaces the draft, so the pieces that the first one remembers no longer
  // describe the file. Joining them would mix two texts; the write must fail and leave "old" in
  // place.
  await newStore().writeDraft('/p', id, bytes('old'), 'two');
  await expect(write({ from: 0, to: 1 })).rejects.toThrow('another one');
  expect(await text()).toBe('old');
});

test('a session comes back with its unsaved text, and a discarded draft does not', async () => {
  const id = randomUUID();
  const store = newStore();
  // The text goes to disk before the session that names it. A tab whose draft has no stored text
  // is reported in `lostDrafts`.
  await store.writeDraft('/p', id, bytes('unsaved ✓'), 'one');
  expect(await store.saveSession(session('/p', tab('a', id), tab('b')), 'one')).toEqual({
    lostDrafts: [],
    droppedTabs: 0,
  });
  const next = newStore();
  expect(titles(await next.readSession('/p', 'two'))).toEqual(['a', 'b']);
  expect(wholeText((await next.readDraft('/p', id))!)).toBe('unsaved ✓');
  // A window's save is its full list of tabs. Leaving out "a", which this window got when it read
  // the session, discards that tab and deletes its draft.
  await next.saveSession(session('/p', tab('b')), 'two');
  expect(titles(await newStore().readSession('/p', 'three'))).toEqual(['b']);
  expect(await next.readDraft('/p', id)).toBeNull();
  expect(next.lastFolderSync()).toBe('/p');
});

test('a session brings back the rights that a person gave its window, and no others', async () => {
  const file = (name: string): SessionTab => ({ ...tab(name), kind: 'file', path: name });
  openable.add('/beside');
  picked.add('/picked.txt');
  // "/etc" was never allowed, so it must not come back. "/p" needs no entry in `openable`, being
  // the session's own folder.
  const snapshot = { ...session('/p', file('/picked.txt'), file('/other.txt')), folders: ['/p', '/beside', '/etc'] };
  // The window itself claims that "/other.txt" was picked. That claim is not believed: the tab
  // returns, but the right to the file does not.
  await newStore().saveSession({ ...snapshot, pickedFiles: ['/other.txt'] } as SessionSnapshot, 'one');
  for (const each of [openable, picked]) each.clear();
  const restored = await newStore().readSession('/p', 'two');
  expect(restored).toMatchObject({ folders: ['/p', '/beside'], tabs: snapshot.tabs });
  expect([...openable, ...picked]).toEqual(['/beside', '/picked.txt']);
});

test('two windows on one project never drop each other’s unsaved text', async () => {
  const [first, second] = [randomUUID(), randomUUID()];
  const store = newStore();
  for (const owner of ['one', 'two']) alive.add(owner);
  await store.writeDraft(null, first, bytes('1'), 'one');
  await store.writeDraft(null, second, bytes('2'), 'two');
  await store.saveSession(session(null, tab('first', first)), 'one');
  // "one" is alive and holds the text, so "two" sees nothing. Its later save and clear, which know
  // nothing of "first", must therefore leave that tab stored.
  expect(titles(await store.readSession(null, 'two'))).toEqual([]);
  await store.saveSession(session(null, tab('second', second)), 'two');
  await store.clearSession(null, 'two');
  await store.writeDraft(null, second, bytes('2'), 'two');
  await store.saveSession(session(null, tab('second', second)), 'two');
  // With both owners gone their texts are free, and one new window gets both. The titles are
  // sorted because their order is not part of the promise.
  alive.clear();
  expect(titles(await newStore().readSession(null, 'three')).sort()).toEqual(['first', 'second']);
});

test('an unsaved text comes back in one window, also before that has stored anything, and goes free with its project', async () => {
  const draft = randomUUID();
  const store = newStore();
  await store.writeDraft('/p', draft, bytes('text'), 'dead');
  await store.saveSession(session('/p', tab('mine', draft)), 'dead');
  for (const owner of ['one', 'two']) alive.add(owner);
  const found = async (owner: string) => titles(await newStore().readSession('/p', owner));
  // Reading alone claims the text: "one" saves nothing here, and yet a separate store must already
  // find it taken for "two".
  expect(titles(await store.readSession('/p', 'one'))).toEqual(['mine']);
  expect(await found('two')).toEqual([]);
  // The second time to see the end of the first.
  for (let visit = 0; visit < 2; visit += 1) await store.readSession(null, 'one');
  expect(await found('two')).toEqual(['mine']);
  expect(titles(await store.readSession('/p', 'one'))).toEqual([]);
  // "one" saves a list without "mine", which would discard a text of its own. By now the text
  // belongs to "two", so its draft has to survive.
  await store.saveSession(session('/p', tab('new')), 'one');
  expect(wholeText((await store.readDraft('/p', draft))!)).toBe('text');
  alive.clear();
  expect(await found('three')).toEqual(['new', 'mine']);
});

test('what was typed without a project comes along to the one that opens, unless another window has it', async () => {
  const [note, file, others] = [randomUUID(), randomUUID(), randomUUID()];
  const store = newStore();
  for (const owner of ['one', 'two']) alive.add(owner);
  picked.add('/picked.txt');
  for (const [id, owner] of [
    [note, 'one'],
    [file, 'dead'],
    [others, 'two'],
  ] as const)
    await store.writeDraft(null, id, bytes(`text of ${owner}`), owner);
  await store.saveSession(session(null, tab('others', others)), 'two');
  await store.saveSession(session(null, { ...tab('file', file), kind: 'file', path: '/picked.txt' }), 'dead');
  await store.saveSession(session(null, tab('note', note), tab('empty')), 'one');
  picked.clear();
  // "note" is the window's own and "file" belonged to a dead one, so both come along. "others"
  // stays with the living "two", and "empty" holds no unsaved text.
  expect(titles(await store.readSession('/p', 'one')).toSorted()).toEqual(['file', 'note']);
  // The right to a picked file moves with its tab, through the `pickedFiles` of the stored
  // session.
  expect([...picked]).toEqual(['/picked.txt']);
  expect(wholeText((await store.readDraft('/p', note))!)).toBe('text of one');
  await store.saveSession(session('/p', tab('note', note)), 'one');
  alive.clear();
  expect(titles(await newStore().readSession(null, 'three'))).not.toContain('note');
  // "two" is no longer alive, so its text now follows the next project that opens. "file" is
  // absent from "/p" below because the save above left it out.
  expect(titles(await newStore().readSession('/q', 'three'))).toEqual(['others']);
  expect(titles(await newStore().readSession('/p', 'three'))).toEqual(['note']);
});

test('a window takes texts along from the project that it leaves, and only those', async () => {
  const [old, begun] = [randomUUID(), randomUUID()];
  const store = newStore();
  alive.add('one');
  for (const id of [old, begun]) await store.writeDraft('/p', id, bytes(id), 'one');
  await store.saveSession(session('/p', tab('old', old), tab('begun', begun)), 'one');
  // The last argument names the project being left and the drafts to bring. "old" is not named, so
  // it stays behind, although the same window owns it.
  expect(titles(await store.readSession('/q', 'one', { folder: '/p', drafts: [begun] }))).toEqual(['begun']);
  expect(wholeText((await store.readDraft('/q', begun))!)).toBe(begun);
  // "one" still counts as alive; "old" is free for "two" because its owner has moved on to "/q".
  expect(titles(await newStore().readSession('/p', 'two'))).toEqual(['old']);
  expect(await newStore().readDraft('/p', begun)).toBeNull();
});

test('two windows that change places at the same moment both take their texts along', async () => {
  const windows = ['/p', '/q'].map((folder) => ({ folder, text: randomUUID(), store: newStore() }));
  for (const { folder, text, store } of windows) {
    alive.add(folder);
    await store.writeDraft(folder, text, bytes(text), folder);
    await store.saveSession(session(folder, tab(`begun in ${folder}`, text)), folder);
  }
  // Both reads start before either is awaited. Taking texts holds the lease of the receiving
  // session while it asks for that of the origin, and here the two windows need the same pair in
  // opposite order. If each simply waited for the other, neither would finish.
  const taken = windows.map(({ folder, text, store }, index) =>
    store.readSession(windows[1 - index]!.folder, folder, { folder, drafts: [text] }),
  );
  expect((await Promise.all(taken)).map(titles)).toEqual([['begun in /p'], ['begun in /q']]);
});

test('a save tells whose unsaved text it could not keep', async () => {
  // The 230 plain tabs exceed the cap of 200 by 30, which gives `droppedTabs`. The last tab lies
  // beyond the cap too, but it names a draft, so it is not cut; it is reported as lost because no
  // text was ever written under its id.
  const many = Array.from({ length: 230 }, (_, index) => tab(`t${index}`));
  const result = await newStore().saveSession(session('/p', ...many, tab('lost', randomUUID())), 'one');
  expect(result).toEqual({ lostDrafts: ['lost'], droppedTabs: 30 });
});

test.each([
  ['damaged', '{"version":1,'],
  ['future', '{"version":9,"tabs":[]}'],
])('a %s session is kept aside and new work is stored', async (status, text) => {
  const store = newStore();
  await store.saveSession(session('/p', tab('old')), 'one');
  const state = store.directoryFor('/p');
  await writeFile(path.join(state, 'session.json'), text);
  await store.saveSession(session('/p', tab('new')), 'one');
  expect(titles(await store.readSession('/p', 'one'))).toEqual(['new']);
  // The file is renamed, with its status and the time in the new name, so its content must be
  // unchanged down to the last character.
  const aside = (await readdir(state)).find((name) => name.startsWith(`session.json.${status}-`));
  expect(await readFile(path.join(state, aside!), 'utf8')).toBe(text);
});

test('the unsaved texts of a damaged session come back, also when nobody stored the new one', async () => {
  const draft = randomUUID();
  const store = newStore();
  await store.writeDraft('/p', draft, bytes('text'), 'one');
  await store.saveSession(session('/p', tab('mine', draft)), 'one');
  await writeFile(path.join(store.directoryFor('/p'), 'session.json'), '');
  alive.clear();
  // `entries` pairs each start with its expected flag: 0 with true, 1 with undefined. The first
  // read rebuilds the session from the draft files and publishes it; the second reads that as an
  // ordinary session, without the flag. The original title is gone, so only the number at the end
  // of the new one is checked, whatever the language.
  for (const [start, isRescued] of [true, undefined].entries()) {
    const found = await newStore().readSession('/p', `start ${start}`);
    expect(found).toMatchObject({
      tabs: [{ kind: 'untitled', title: expect.stringMatching(/ 1$/), draft: { id: draft } }],
    });
    expect(found?.isRescued).toBe(isRescued);
  }
});

test('a renamed folder keeps its state; a new folder never takes over another one’s unasked', async () => {
  const project = path.join(directory, 'project');
  await mkdir(project);
  await new Promise((resolve) => setTimeout(resolve, 20));
  const store = newStore();
  const inside: SessionTab = { ...tab('mine'), kind: 'file', path: path.join(project, 'src/mine') };
  const breakpointsIn = (file: string): PersistedBreakpoints => ({
    version: 1,
    files: [{ filePath: file, breakpoints: [{ line: 1, enabled: true }] }],
  });
  await store.saveSession(
    {
      ...session(project, inside),
      panels: { openFolders: [project], bottom: null },
      breakpoints: breakpointsIn(path.join(project, 'src/mine')),
    },
    'one',
  );
  const moved = path.join(directory, 'moved');
  await rename(project, moved);
  // Activation brings the old folder's state over to the new path, so it has to come before the
  // read. The paths in tabs, panels and breakpoints must then all point into the new folder.
  await store.activate(moved, () => {});
  expect(await store.readSession(moved, 'one')).toMatchObject({
    folders: [moved],
    tabs: [{ path: path.join(moved, 'src/mine') }],
    panels: { openFolders: [moved] },
    breakpoints: breakpointsIn(path.join(moved, 'src/mine')),
  });
  expect(adopts).toEqual([]);

  const meta = path.join(store.directoryFor(moved), 'meta.json');
  const recorded = JSON.parse(await readFile(meta, 'utf8')) as Record<string, unknown>;
  const reused = path.join(directory, 'reused');
  await rename(moved, reused);
  // The number is another folder's now; then the system can't tell.
  for (const born of ['1', undefined]) {
    // At the start of the second round this proves that the first, with a `born` that doesn't
    // match, asked nothing.
    expect(adopts).toEqual([]);
    // `JSON.stringify` leaves out a member that is undefined, so the second round stores a record
    // without `born`. Only then is the person asked.
    await writeFile(meta, JSON.stringify({ ...recorded, born }));
    await store.activate(reused, () => {});
    // The first round gave the folder a state directory of its own. It is removed so that the
    // second round again meets a folder without state.
    if (born) await rm(store.directoryFor(reused), { recursive: true });
  }
  expect(adopts).toEqual([{ folder: reused, from: moved }]);
});

/**
 * Needs loop devices, the ext4 tools and the right to mount; elsewhere the test is skipped.
 */
const hasDisks = ['/dev/loop-control', '/sbin/mkfs.ext4'].every((each) => existsSync(each)) && canMount();

test.runIf(hasDisks)('a project on a new disk takes over nothing of one on another disk unasked', async () => {
  const store = newStore();
  // The root folder of an ext4 file system has inode number 2, so the two projects share that
  // number although they are different folders.
  const disks = ['first', 'second'].map((name) => {
    const image = path.join(directory, `${name}.image`);
    execFileSync('truncate', ['-s', '4M', image]);
    execFileSync('mkfs.ext4', ['-q', image]);
    return { image, folder: path.join(directory, name) };
  });
  for (const { image, folder } of disks) {
    await mkdir(folder);
    execFileSync('mount', ['-o', 'loop', image, folder]);
    try {
      await store.activate(folder, () => {});
    } finally {
      // Unmounts even when activation throws, since `afterEach` could not remove a folder that is
      // still a mount point.
      execFileSync('umount', [folder]);
    }
    // The first project has to be gone before the second is activated, as if its disk had been
    // replaced.
    await rm(folder, { recursive: true });
  }
  const [first, second] = disks.map(({ folder }) => folder) as [string, string];
  expect(adopts).toEqual([{ folder: second, from: first }]);
});

test('a project’s settings follow its renamed folder also when sessions are not kept', async () => {
  const [before, after] = [path.join(directory, 'before'), path.join(directory, 'after')];
  await mkdir(before);
  await new Promise((resolve) => setTimeout(resolve, 20));
  const store = newStore();
  // No session is saved in this test: activation alone has to record enough to recognise the
  // folder after its rename.
  await store.activate(before, () => {});
  await writeFile(store.settingsFileFor(before), '{}');
  await rename(before, after);
  await store.activate(after, () => {});
  expect(await readFile(store.settingsFileFor(after), 'utf8')).toBe('{}');
  expect(adopted.mock.calls).toEqual([[before, after]]);
});

test('a fresh clone is asked about, and only under the same name', async () => {
  repository = 'host/team/app';
  const old = path.join(directory, 'a', 'app');
  await mkdir(old, { recursive: true });
  const store = newStore();
  await store.saveSession(session(old, tab('mine')), 'one');
  // While the folder is held open, no new one can get its number.
  await using _held = await open(old);
  await rm(old, { recursive: true });
  // Both clones report the same repository, so the folder name is what tells them apart: "app"
  // equals the name of the removed folder, "other" does not.
  for (const name of ['other', 'app']) {
    const clone = path.join(directory, 'b', name);
    await mkdir(clone, { recursive: true });
    await store.activate(clone, () => {});
  }
  expect(adopts.map(({ folder }) => path.basename(folder))).toContain('app');
});

// In the second address the port is no part of the host name, and the trailing slash goes before
// ".git" is cut, so it equals the first. "/srv/app.git" has neither a scheme nor a colon and
// counts as local; a host without a path names no repository.
test.each([
  ['git@Host.example:Team/App.git', 'host.example/team/app'],
  ['ssh://git@host.example:22/Team/App.git/', 'host.example/team/app'],
  ['https://[::1]/x', '::1/x'],
  ['/srv/app.git', null],
  ['https://host.example/', null],
  ['', null],
])('the repository %s', (raw, expected) => expect(canonicalRepositoryUrl(raw)).toBe(expected));

test('a division of the editor area is kept as it was dragged, with its empty groups', () => {
  const layout = { direction: 'row', parts: [0, 1], sizes: [1.6, 0.4] };
  const session = { version: 1, tabs: [], folders: [], activeGroup: 1, savedAt: 1 };
  expect(sanitizeSession({ ...session, layout, emptyGroups: [1, 'x'] })).toEqual({
    ...session,
    layout,
    emptyGroups: [1],
  });
  // Each size breaks the rule for weights: above 0, at most 1000, and a number. One bad weight
  // drops the whole layout, and `emptyGroups` goes with it, as it means nothing without one.
  for (const size of [0, -1, 1e308, null]) {
    expect(sanitizeSession({ ...session, layout: { ...layout, sizes: [1, size] }, emptyGroups: [1] })).toEqual(session);
  }
});

test('what is no session or tab is dropped, the rest stays', () => {
  const afterCursor = { length: 4, start: 'text' };
  const draft = { id: randomUUID(), baseRevision: null, encoding: 'utf8', eol: 'lf', afterCursor };
  // The first tab is a file without a path and the second no record, so both go. In the third,
  // group -2 becomes 0, while cursor line -3 stays, since any integer passes there.
  const tabs = [
    { kind: 'file', title: 'x' },
    null,
    { kind: 'untitled', title: 'a', group: -2, cursorLine: -3, cursorColumn: 2, draft, junk: 1 },
  ];
  const panels = { openFolders: ['/p', null, '/p/src'], bottom: 7, junk: 1 };
  expect(
    sanitizeSession({ version: 1, tabs, folders: ['/p', 1], activeGroup: 1.5, layout: { direction: 'row' }, panels }),
  ).toEqual({
    version: 1,
    savedAt: 0,
    folders: ['/p'],
    tabs: [{ kind: 'untitled', title: 'a', group: 0, active: false, cursorLine: -3, cursorColumn: 2, draft }],
    activeGroup: 0,
    panels: { openFolders: ['/p', '/p/src'], bottom: null },
  });
  for (const value of [null, [], { version: 2, tabs: [] }, { version: 1, tabs: {} }])
    expect(sanitizeSession(value)).toBeNull();
});

test('a list stays stored while windows lack its owner, and goes when the owner has nothing', async () => {
  const store = newStore();
  const owned = {
    breakpoints: { version: 1, files: [{ filePath: '/a', breakpoints: [{ line: 1, enabled: true }] }] },
    pluginViews: [layoutEntry()],
  } as const;
  // The damaged entry is dropped without taking the sound one beside it along.
  await store.saveSession(
    { ...session(null), ...owned, pluginViews: ['damaged', ...owned.pluginViews], pluginDocumentRemoved: [] },
    'first',
  );
  // This window sends neither list. A missing list means "not mine" and leaves the stored one
  // alone, even when the window then clears its session.
  await store.saveSession(session(null, tab('note')), 'without plugins');
  await store.clearSession(null, 'without plugins');
  expect(await store.readSession(null, 'next')).toEqual({ ...session(null), ...owned, savedAt: expect.any(Number) });

  // An empty list, unlike a missing one, says that the owner has nothing left, so both stored
  // lists go.
  await store.saveSession({ ...session(null), pluginViews: [], breakpoints: { version: 1, files: [] } }, 'next');
  expect(await store.readSession(null, 'next')).toEqual(session(null));
});
