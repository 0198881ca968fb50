/*
 * Tests the history from the store up to the running host, with real files in temporary folders.
 * The first tests drive the store directly for limits, order, retention and moves. The middle ones
 * cover the image format and the preview and confirmation of a restoration, and the last ones go
 * through the page's API. Expected lists run from the newest version to the oldest, as the store
 * answers them.
 */
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import { apiOf, startTestHost } from '../../bootstrap/testing.ts';
import { FileAccess } from '../../filesystem/access/file-access.ts';
import { encodedPieces } from '../../filesystem/codec/encode-text.ts';
import { writeTextFile } from '../../filesystem/codec/write-text.ts';
import { controlOf, type PathFileActor } from '../../filesystem/effects/actor.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { isCredentialFile } from './credential-files.ts';
import { decodeLocalHistoryImage, encodeLocalHistoryImage } from './history-image.ts';
import { HistoryImageRestoration } from './image-restoration.ts';
import { LocalHistoryStore } from './local-history-store.ts';
import { SavedVersions } from './saved-versions.ts';

const DAY = 86_400_000;

test('a save is kept once, and only so many versions of a file', async () => {
  const root = path.join(temporaryFolder(), 'history');
  const store = new LocalHistoryStore(root, () => 3);
  // The second '1' equals the newest version and adds nothing. The '4' makes four versions against
  // a limit of three, so '1' goes.
  for (const text of ['1', '1', '2', '3', '4']) await store.push('/p/a.txt', text);
  const entries = await store.list('/p/a.txt');
  const texts = await Promise.all(entries.map(({ id }) => store.read('/p/a.txt', id)));
  expect(texts).toEqual(['4', '3', '2']);
  // Three texts of one byte each: the source.json beside them is not counted.
  expect(await store.usage()).toEqual({ files: 1, bytes: 3 });
  const [directory = ''] = readdirSync(root);
  expect(statSync(path.join(root, directory)).mode & 0o777).toBe(0o700);
  await store.clear();
  expect(await store.list('/p/a.txt')).toEqual([]);
});

test('a listing has the version of a text that is being saved', async () => {
  const store = new LocalHistoryStore(path.join(temporaryFolder(), 'history'), () => 3);
  // Neither push is awaited. Each joins the store's queue as it is called, so the listing, which
  // waits for the end of that queue, must see both.
  const pushed = [store.push('/p/a.txt', '1'), store.push('/p/a.txt', '2')];
  expect(await store.list('/p/a.txt')).toHaveLength(2);
  await Promise.all(pushed);
});

test('a save keeps what it replaces, in its own encoding and at its own time', async () => {
  const folder = temporaryFolder();
  const file = path.join(folder, 'a.txt');
  const access = new FileAccess({ userData: path.join(folder, 'data'), tempDir: path.join(folder, 'temp') });
  access.grant(folder);
  const store = new LocalHistoryStore(path.join(folder, 'history'), () => 9);
  let enabled = true;
  const versions = new SavedVersions({ store, access, enabled: () => enabled });
  const actor: PathFileActor = { signal: new AbortController().signal, assertCurrent: vi.fn() };
  const save = (text: string, encoding: FileEncoding): Promise<unknown> =>
    versions.keep({ actor, path: file, text, encoding }, () =>
      writeTextFile(file, text, { encoding }, { maxBytes: 100, control: controlOf(actor) }),
    );
  const kept = async (): Promise<(string | null)[]> =>
    Promise.all((await store.list(file)).map(({ id }) => store.read(file, id)));

  // The file starts in KOI8-R, yet the store reads versions as UTF-8. The old text can come back
  // intact below only if it was decoded before it was kept.
  writeFileSync(file, Buffer.concat([...encodedPieces('было\r\n', { encoding: 'koi8r' })]));
  const written = new Date(Date.now() - DAY);
  utimesSync(file, written, written);
  await save('стало', 'koi8r');
  expect(await kept()).toEqual(['стало', 'было\r\n']);
  // The replaced text carries the modification time of its file, a day ago, and not the time of
  // the save.
  expect((await store.list(file)).at(-1)?.time).toBe(written.getTime());

  await save('дальше', 'utf8');
  // The file held 'стало', which was the newest version already, so the save adds one entry and
  // not two.
  expect(await kept()).toEqual(['дальше', 'стало', 'было\r\n']);
  writeFileSync(file, 'from elsewhere');
  // The foreign text claims to be a day old, older than versions already kept. It still lands
  // after 'дальше', since a new version gets at least the newest time plus one millisecond.
  utimesSync(file, written, written);
  await save('mine', 'utf8');
  expect((await kept()).slice(0, 3)).toEqual(['mine', 'from elsewhere', 'дальше']);
  // A write that fails passes its own error on, and the text 'x' that never reached the disk is
  // not kept, as the count at the end shows.
  await expect(
    versions.keep({ actor, path: file, text: 'x', encoding: 'utf8' }, () => Promise.reject(new Error('full'))),
  ).rejects.toThrow('full');
  const gone = path.join(folder, 'gone.txt');
  writeFileSync(gone, 'all that is left');
  utimesSync(gone, written, written);
  // The action deletes the file, so its content has to be read before the action runs.
  await versions.keepReplaced({ actor, path: gone }, async () => rmSync(gone));
  const [left] = await store.list(gone);
  expect(await store.read(gone, left!.id)).toBe('all that is left');
  expect(left!.time).toBe(written.getTime());
  enabled = false;
  await save('unkept', 'utf8');
  // Two texts from the first save, one from the second and two from the third make five. The
  // failed write and the save with history off added none.
  expect(await kept()).toHaveLength(5);
});

test('nothing is kept of credential files and of very large ones, and no id leaves the directory', async () => {
  const store = new LocalHistoryStore(path.join(temporaryFolder(), 'history'), () => 3);
  for (const name of ['.env.local', 'server.pem']) await store.push(`/p/${name}`, 'secret');
  // One byte over the limit of 4 MiB. Like the credential files, it is turned away before a
  // directory is made.
  await store.push('/p/big.log', 'x'.repeat(4 * 1024 * 1024 + 1));
  expect(await store.usage()).toEqual({ files: 0, bytes: 0 });
  // A text of such a file is skipped silently, but an image throws, because its caller relies on
  // the checkpoint being there.
  await expect(store.pushImage('/p/.env.x', { kind: 'absent' })).rejects.toThrow('local_history_image_refused');
  // Slashes and dots don't match the pattern for ids, and the empty id fails because the pattern
  // wants at least one character.
  for (const id of ['../x', 'a/b', 'a.b', '']) expect(await store.read('/p/a', id)).toBeNull();
  // The dot of '.bashrc' is its first character, so it starts no extension, and 'key' has no dot
  // at all. The last name matches after the split at backslashes and the change to lower case.
  expect(['a.key', '.bashrc', 'key', 'C:\\x\\ID_RSA'].map(isCredentialFile)).toEqual([true, false, false, true]);
});

test('a file that is gone keeps its versions for the whole retention period', async () => {
  const store = new LocalHistoryStore(path.join(temporaryFolder(), 'history'), () => 5);
  await store.push('/gone/a.txt', 'all that is left');
  // The cut-off lies 30 days before the given time, here one day before the push, so the 16 bytes
  // stay. Two days later it lies one day after the push, and the directory goes.
  expect(await store.sweep(Date.now() + 29 * DAY, 30)).toEqual({ removed: 0, keptBytes: 16 });
  expect(await store.sweep(Date.now() + 31 * DAY, 30)).toEqual({ removed: 1, keptBytes: 0 });
});

test('the retention period of a text begins anew when the text is kept again', async () => {
  const root = path.join(temporaryFolder(), 'history');
  const store = new LocalHistoryStore(root, () => 5);
  const longAgo = new Date(Date.now() - 29 * DAY);
  await store.push('/gone/a.txt', 'all that is left', longAgo.getTime());
  // The sweep takes the later of the newest version's time and the directory's modification time,
  // so both must be old for this test to prove anything.
  utimesSync(path.join(root, readdirSync(root)[0]!), longAgo, longAgo);
  await store.push('/gone/a.txt', 'all that is left');
  // By then the version's own time is 58 days back. It survives because the repeated push renewed
  // the directory's time without adding a version.
  expect(await store.sweep(Date.now() + 29 * DAY, 30)).toEqual({ removed: 0, keptBytes: 16 });
  expect(await store.list('/gone/a.txt')).toHaveLength(1);
});

test('versions stand in the order in which they were kept, whatever the clocks said', async () => {
  const store = new LocalHistoryStore(path.join(temporaryFolder(), 'history'), () => 3);
  // Only Date is faked, so file operations and promises run as usual while '0' gets a time one day
  // ahead.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + DAY });
  onTestFinished(() => void vi.useRealTimers());
  await store.push('/p/a.txt', '0');
  vi.useRealTimers();
  for (const text of ['1', '2', '3', '4', '5', '6']) {
    // Each text claims yesterday, but gets the time of the newest version plus one millisecond.
    // Sorted by the claimed time, it would be the oldest and fall to the limit of three at once.
    await store.push('/p/a.txt', text, Date.now() - DAY);
    // A second file in between changes the last time and the sequence number that the store shares
    // among files, so the order of the first must not depend on them.
    await store.push('/p/b.txt', text);
  }
  const entries = await store.list('/p/a.txt');
  expect(await Promise.all(entries.map(({ id }) => store.read('/p/a.txt', id)))).toEqual(['6', '5', '4']);
  const checkpoint = await store.pushImage('/p/a.txt', { kind: 'absent' });
  // The checkpoint is a fourth version, so the oldest of the three texts, '4', makes room for it.
  expect((await store.list('/p/a.txt')).map(({ id }) => id)).toEqual([checkpoint, entries[0]?.id, entries[1]?.id]);
});

test('an image that is kept while the versions of its file move on is not lost', async () => {
  const store = new LocalHistoryStore(path.join(temporaryFolder(), 'history'), () => 9);
  for (const text of ['1', '2', '3']) await store.push('/p/a.txt', text);
  // The move is not awaited and ends by removing the old directory. The image has to wait its turn
  // and make a new one, or it would vanish with the old.
  const moved = store.moved('/p/a.txt', '/p/b.txt', false);
  await Promise.all([moved, store.pushImage('/p/a.txt', { kind: 'absent' })]);
  expect(await store.list('/p/a.txt')).toHaveLength(1);
  expect(await store.list('/p/b.txt')).toHaveLength(3);
});

test('an image is read as it was written, and nothing else is', () => {
  const bytes = { kind: 'bytes', executable: true, bytes: Buffer.from([0, 255]) } as const;
  const text = encodeLocalHistoryImage(bytes);
  expect(decodeLocalHistoryImage(text)).toEqual(bytes);
  expect(decodeLocalHistoryImage(encodeLocalHistoryImage({ kind: 'absent' }))).toEqual({ kind: 'absent' });
  // In turn: missing padding, two members instead of three, four members, and no prefix.
  const damaged = [text.replace('=', ''), text.replace('"executable":true,', ''), text.replace('}', ',"x":1}'), 'x'];
  // 'AP9=' decodes to the same bytes 0 and 255 as 'AP8=', because the spare bits are dropped, but
  // encoding them again gives 'AP8='.
  for (const each of [...damaged, text.replace('AP8=', 'AP9=')]) expect(decodeLocalHistoryImage(each)).toBeNull();
});

/**
 * Gives each restoration test its own folder, with write access granted there, and an actor whose
 * assertCurrent never objects.
 */
function restoring() {
  const folder = temporaryFolder();
  const file = path.join(folder, 'a.bin');
  const access = new FileAccess({ userData: path.join(folder, 'data'), tempDir: path.join(folder, 'temp') });
  access.grant(folder);
  const store = new LocalHistoryStore(path.join(folder, 'history'), () => 9);
  const restoration = new HistoryImageRestoration(store, access);
  const actor: PathFileActor = { signal: new AbortController().signal, assertCurrent: vi.fn() };
  return { file, store, restoration, actor };
}

test('a checkpoint is restored over what was previewed, and over nothing else', async () => {
  const { file, store, restoration, actor } = restoring();
  const old = await store.pushImage(file, { kind: 'bytes', executable: false, bytes: Buffer.from('old') });
  const none = await store.pushImage(file, { kind: 'absent' });

  writeFileSync(file, 'new');
  const late = await restoration.preview(actor, file, old);
  // The file changes between preview and confirmation, so the token must fail and 'newer' must
  // stay.
  writeFileSync(file, 'newer');
  await expect(restoration.restore(actor, late!.token)).rejects.toMatchObject({ code: 'ESTALE' });
  expect(readFileSync(file, 'utf8')).toBe('newer');

  const preview = await restoration.preview(actor, file, old);
  expect(preview).toMatchObject({ historyId: old, restores: 'bytes' });
  await restoration.restore(actor, preview!.token);
  expect(readFileSync(file, 'utf8')).toBe('old');
  // The restoration succeeded, and still its token can't be used twice.
  await expect(restoration.restore(actor, preview!.token)).rejects.toMatchObject({ code: 'ESTALE' });
  await restoration.restore(actor, (await restoration.preview(actor, file, none))!.token);
  expect(existsSync(file)).toBe(false);
  const kept = await Promise.all((await store.list(file)).map(({ id }) => store.read(file, id)));
  // Restoring 'old' first stored what it replaced.
  expect(kept).toContain('newer');
});

// The columns are the mode before, the image's executable flag and the mode after; null means that
// no file stood there, which starts from 0o600. Windows is left out because no mode is set there.
test.skipIf(process.platform === 'win32').each([
  [0o755, true, 0o755],
  [0o644, true, 0o744],
  [0o775, false, 0o664],
  [null, true, 0o700],
  [null, false, 0o600],
])('the mode %s restored as executable: %s becomes %s', async (before, executable, after) => {
  const { file, store, restoration, actor } = restoring();
  if (before !== null) {
    writeFileSync(file, 'new');
    // Set apart from the write, since the process's umask would trim a mode given on creation.
    chmodSync(file, before);
  }
  const id = await store.pushImage(file, { kind: 'bytes', executable, bytes: Buffer.from('old') });
  await restoration.restore(actor, (await restoration.preview(actor, file, id))!.token);
  expect(statSync(file).mode & 0o777).toBe(after);
});

test('a link that took the place of the previewed file is not followed, though it leads to the same bytes', async () => {
  const { file, store, restoration, actor } = restoring();
  for (const name of [file, `${file}.other`]) writeFileSync(name, 'same');
  const preview = await restoration.preview(actor, file, await store.pushImage(file, { kind: 'absent' }));
  rmSync(file);
  // Reading through the link would give the same digest, so the refusal must come from looking at
  // the entry itself, which is no longer a regular file.
  symlinkSync(`${file}.other`, file);
  await expect(restoration.restore(actor, preview!.token)).rejects.toMatchObject({ code: 'ESTALE' });
  expect(readFileSync(file, 'utf8')).toBe('same');
});

test('a window has a text kept where it may write, unless the person keeps no history', async () => {
  const { page, folder } = await startTestHost();
  const api = apiOf(page);
  const file = path.join(folder, 'a.txt');
  await api.historyPush(file, 'one');
  const [entry] = await api.historyList(file);
  expect(await api.historyRead(file, entry!.id)).toBe('one');
  await api.patchSettings({ localHistory: false });
  await api.historyPush(file, 'two');
  expect(await api.historyList(file)).toHaveLength(1);
  // History is still off here, so a path outside the folder is rejected even when nothing would be
  // kept.
  await expect(api.historyPush('/etc/hosts', 'three')).rejects.toBeDefined();
});

test('versions go along with a file, with its folder, and with an edit that moves it', async () => {
  const { page, folder } = await startTestHost();
  const api = apiOf(page);
  const at = (name: string): string => path.join(folder, name);
  const textsOf = async (name: string): Promise<unknown[]> =>
    Promise.all((await api.historyList(at(name))).map(({ id }) => api.historyRead(at(name), id)));
  await api.createDir(at('src'));
  writeFileSync(at('src/a.txt'), 'one');
  const { revision } = (await api.readFileSnapshot(at('src/a.txt')))!;
  await api.historyPush(at('src/a.txt'), 'one');
  // No such file is on the disk: its versions alone wait at the path that a later rename takes.
  await api.historyPush(at('src/b.txt'), 'of a file that is gone');

  writeFileSync(at('taken.txt'), '');
  const taken = {
    kind: 'rename',
    path: at('src/a.txt'),
    newPath: at('taken.txt'),
    expectedRevision: revision,
  } as const;
  // The target exists, so the rename is skipped, and the versions must stay with the old path.
  await api.mutateFileResource({ ...taken, expectedTargetRevision: null, ignoreIfExists: true });
  expect(await textsOf('src/a.txt')).toEqual(['one']);

  await api.rename(at('src/a.txt'), at('src/b.txt'));
  // The versions keep their ids when they move, so both histories merge by time: 'one' was pushed
  // first and comes last.
  expect([await textsOf('src/a.txt'), await textsOf('src/b.txt')]).toEqual([[], ['of a file that is gone', 'one']]);
  // A folder move finds the versions by the path noted in each directory, not by the files on the
  // disk.
  await api.rename(at('src'), at('lib'));
  expect(await textsOf('lib/b.txt')).toHaveLength(2);
  await api.mutateFileResource({
    kind: 'rename',
    path: at('lib/b.txt'),
    newPath: at('c.txt'),
    expectedRevision: revision,
    expectedTargetRevision: null,
  });
  expect(await textsOf('c.txt')).toHaveLength(2);
  expect(await textsOf('lib/b.txt')).toEqual([]);
});
