/*
 * Drives the registered file channels over real folders on disk, with a fake page standing where a
 * window would be. `beforeEach` builds the handlers anew on an in-memory port, `call` invokes a
 * listener as that page, and whatever the handlers send back lands in `sent`. `eventsOf` picks one
 * channel out of `sent`, and `streamed` puts the pieces of a large read together again. Watch
 * events arrive in their own time, so tests poll for them, and wait a fixed while where nothing
 * may come.
 */
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';

import { wholeText } from '#contracts/shared/channels/long-text.ts';
import { fileChannels } from '#contracts/shared/channels/files.ts';
import type { FileRead, FileSnapshot, WrittenFile } from '#contracts/shared/files/file-records.ts';
import { DEFAULT_LANGUAGE } from '#contracts/shared/i18n/languages.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { BulkText, type MessageEvent, type Page, type ShellWindow } from '#contracts/shared/shell/index.ts';

import { FileAccess } from '../../filesystem/access/file-access.ts';
import type { SentChunk } from '../../filesystem/streams/file-stream.ts';
import { INLINE_READ_BYTES } from '../../filesystem/streams/limits.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { LOST_FOLDER_RETRY_MS } from '../../filesystem/watch/limits.ts';
import { WindowWorkspaceContexts } from '../../workspace/contexts.ts';
import { ChannelHandlers } from '../typed/channel-handlers.ts';
import type { ChannelPort } from '../typed/port.ts';
import { createWindowWorkspaceIpc } from '../typed/window-port.ts';
import type { FileRooms } from './file-rooms.ts';
import { registerFileChannels } from './register-file-channels.ts';

let folder: string;
let rooms: FileRooms;
let page: Page;
/**
 * `Answer` is just what the caller claims, and the arguments are unchecked, so a test has to pass
 * them in the channel's own order.
 */
let call: <Answer>(channel: { name: string }, ...args: unknown[]) => Promise<Answer>;
/**
 * In order of sending. Tests put a new array here to forget what came before; `send` reads the
 * variable each time, so later events go to the new one.
 */
let sent: [channel: string, value: unknown][];
/**
 * Made once for all tests, answering "no" unless a test queues another answer for a single
 * question.
 */
const ask = vi.fn(async () => 'no');

const at = (...names: string[]): string => path.join(folder, ...names);

beforeEach(() => {
  const top = temporaryFolder();
  // One level down, so that `data`, `temp` and a file beside the project lie outside it.
  folder = path.join(top, 'project');
  mkdirSync(folder);
  sent = [];
  page = {
    id: 1,
    destroyed: false,
    documentId: 'd1',
    // Records a value as it is, but turns the data of a piece into a string at once. A piece
    // without data is recorded and not acknowledged.
    send(channel: string, value: unknown) {
      const { requestId, data } = value as Partial<SentChunk>;
      // The piece's memory serves a later one.
      sent.push([channel, data === undefined ? value : { ...(value as SentChunk), data: wholeText(data) }]);
      // Plays the window's part of the stream by reporting the piece as received. `send` returns
      // nothing, so the promise is dropped.
      if (data !== undefined) void call(fileChannels.fileReadReceived, requestId);
    },
  } as unknown as Page;
  // Both `handle` and `on` register here, so `call` reaches requests and one-way messages alike.
  const listeners = new Map<string, Parameters<ChannelPort['handle']>[1]>();
  const connect: ChannelPort['handle'] = (channel, listener) => listeners.set(channel, listener);
  const contexts = new WindowWorkspaceContexts({ initialFolder: () => folder, projectKey: () => '' });
  const window = { page, destroyed: false } as ShellWindow;
  const port = createWindowWorkspaceIpc(
    { handle: connect, on: connect },
    () => window,
    contexts,
    () => {},
  );
  // This signal is aborted by nobody. The file channels pass an owner of their own to `handle`,
  // which ties their calls to the page's room instead.
  const handlers = new ChannelHandlers(port, (_event, run) =>
    run({ signal: new AbortController().signal, assertCurrent() {} }),
  );
  const access = new FileAccess({ userData: path.join(top, 'data'), tempDir: path.join(top, 'temp') });
  access.useWorkspaceContext(contexts, () => {});
  rooms = registerFileChannels(handlers, {
    access,
    contexts,
    shell: {
      // Deletes for good, where a real shell would keep the entry.
      trash: async (target) => rmSync(target, { recursive: true }),
      reveal: async () => {},
      openPath: async () => '',
    },
    questions: { ask },
    externalFiles: { alwaysAllowed: () => false, rememberAlways: () => {} },
    versions: {
      // Each of these just runs the action it is given, so no history is kept here.
      keep: (_save, write) => write(),
      keepReplaced: (_replaced, act) => act(),
      keepMoved: (_actor, _from, _to, act) => act(),
    },
    // Makes a call with a principal fail as soon as the plugin is looked up.
    pluginOf: () => {
      throw new Error('no such plugin');
    },
  });
  const event: MessageEvent = { sender: page, documentId: 'd1' };
  // Being async, it turns a listener's synchronous throw into a rejection, which `rejects` needs.
  // A channel nobody registered answers undefined instead of failing.
  call = async (channel, ...args) => listeners.get(channel.name)?.(event, ...args) as never;
});

// Some tests release the page themselves, so releasing it a second time has to work.
afterEach(async () => rooms.release(page));

function eventsOf(channel: { name: string }): unknown[] {
  return sent.filter(([name]) => name === channel.name).map(([, value]) => value);
}

/** Starts a streamed read and answers what the window gets of it. */
async function streamed(requestId: string, meanwhile = (): void => {}): Promise<{ text: string; error?: string }> {
  await call(fileChannels.fileReadStart, requestId);
  // Runs once the start is answered and before the wait for the last piece, so a test can touch
  // the file while it is being sent.
  meanwhile();
  const chunks = (): SentChunk[] => eventsOf(fileChannels.onFileChunk) as SentChunk[];
  // The end is known by a piece marked `done`, whether the read succeeded or failed.
  await vi.waitFor(() => expect(chunks().some(({ done }) => done)).toBe(true), 10_000);
  // A failure is looked for in the last recorded piece, while the text before it is still joined
  // and returned.
  const { error } = chunks().at(-1) ?? {};
  const text = chunks()
    .flatMap(({ data }) => (data === undefined ? [] : wholeText(data)))
    .join('');
  return { text, ...(error === undefined ? {} : { error }) };
}

it('opens and saves a small file with its encoding, line ending and revision', async () => {
  // Three one-byte letters and CR LF, which makes the size 5 below. The bytes are not valid UTF-8,
  // so the encoding has to be detected.
  const original = Buffer.from([0xef, 0xf0, 0xe8, 0x0d, 0x0a]);
  writeFileSync(at('a.txt'), original);
  const read = await call<FileRead>(fileChannels.readFile, at('a.txt'));
  expect(read).toMatchObject({ content: 'при\r\n', encoding: 'windows1251', eol: 'crlf', external: false, size: 5 });
  const { encoding, eol, revision: expectedRevision } = read;
  // The text goes in with a bare LF; `eol: 'crlf'` has to bring the CR back for the bytes to match
  // the original.
  const written = await call<WrittenFile>(fileChannels.writeFile, at('a.txt'), 'при\n', {
    encoding,
    eol,
    expectedRevision,
  });
  expect(readFileSync(at('a.txt')).equals(original)).toBe(true);
  // Same bytes, same revision: a save that changes nothing leaves the revision usable.
  expect(written.contentRevision).toBe(expectedRevision);
  // One byte written behind the window's back makes the old revision stale, so the next save must
  // be refused instead of overwriting it.
  appendFileSync(at('a.txt'), 'x');
  const stale = call(fileChannels.writeFile, at('a.txt'), 'при\n', { encoding, eol, expectedRevision });
  await expect(stale).rejects.toMatchObject({ code: 'ESTALE' });
});

it("tells the size limit in the person's language when a text fits no file", async () => {
  setLanguage('ru');
  onTestFinished(() => setLanguage(DEFAULT_LANGUAGE));
  // One buffer of 1 MiB fills all 769 places, so the text counts as 769 MiB while taking the
  // memory of one piece.
  const piece = Buffer.alloc(1024 ** 2, 'a');
  const save = call(fileChannels.writeFile, at('a.txt'), new BulkText(Array<Uint8Array>(3 * 256 + 1).fill(piece)));
  const message = 'Файл слишком большой: открыть или сохранить можно не более 256 МБ';
  await expect(save).rejects.toMatchObject({ code: 'EFBIG', message });
  // The refusal must not leave an empty or partial file behind.
  expect(existsSync(at('a.txt'))).toBe(false);
});

it('streams a large file in any encoding and saves its pieces back unchanged', async () => {
  // A line is 18 UTF-16 units, the emoji taking two, so 36 bytes. 60,000 lines and the two-byte
  // mark make 2,160,002 bytes. The emoji's two units could be split between pieces and must still
  // come out whole.
  const text = 'Строка 🙂 of text\n'.repeat(60_000);
  const bytes = Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from(text, 'utf16le')]);
  expect(bytes.length).toBeGreaterThan(INLINE_READ_BYTES);
  writeFileSync(at('large'), bytes);
  const read = await call<FileRead & { requestId: string }>(fileChannels.readFile, at('large'));
  expect(read).toMatchObject({ streamed: true, encoding: 'utf16le', eol: 'lf', lossy: false });
  // Compared to a boolean, so that a failure does not print two texts of a million characters.
  expect((await streamed(read.requestId)).text === text).toBe(true);
  const snapshot = await call<FileSnapshot>(fileChannels.readFileSnapshot, at('large'));
  expect(snapshot.content).toBeInstanceOf(BulkText);
  // Only the encoding is passed along, and the byte order mark must come back too, since the files
  // are compared byte for byte.
  await call(fileChannels.writeFile, at('large'), snapshot.content, { encoding: read.encoding });
  expect(readFileSync(at('large')).equals(bytes)).toBe(true);
});

it('opens logs that grow meanwhile, as they were', async () => {
  const log = 'line\n'.repeat(1_000_000);
  writeFileSync(at('large'), log);
  writeFileSync(at('small'), 'line\n');
  // Both files grow every 20 ms, so appends fall between the steps of a read as well as before it.
  const grow = setInterval(() => ['large', 'small'].forEach((name) => appendFileSync(at(name), 'more\n')), 20);
  onTestFinished(() => clearInterval(grow));
  const small = await call<FileRead & { content: string }>(fileChannels.readFile, at('small'));
  // However many lines were added by then, the read must end on a whole append.
  expect(small.content).toMatch(/^line\n(more\n)*$/);
  const large = await call<FileRead & { requestId: string }>(fileChannels.readFile, at('large'));
  const { text, error } = await streamed(large.requestId);
  expect(error).toBeUndefined();
  // `size` was settled when the read was opened. The text is ASCII, so its length equals its
  // bytes, and lines appended later are neither sent nor taken for an error.
  expect(text.length).toBe(large.size);
  expect(text.startsWith(log)).toBe(true);

  await call(fileChannels.watchDocuments, [at('small')]);
  await vi.waitFor(() => expect(eventsOf(fileChannels.onDocumentsChanged)).not.toEqual([]), 5000);
});

it('tells the window when a large file changed while it was sent, and drops what nobody wants', async () => {
  writeFileSync(at('large'), 'x'.repeat(5_000_000));
  const first = await call<FileRead & { requestId: string }>(fileChannels.readFile, at('large'));
  // The new content has the same length as the old, so the size alone does not give the change
  // away.
  const { error } = await streamed(first.requestId, () => writeFileSync(at('large'), 'y'.repeat(5_000_000)));
  expect(error).toContain(at('large'));
  sent = [];
  const second = await call<FileRead & { requestId: string }>(fileChannels.readFile, at('large'));
  // Cancelled before it was started: the start that follows must not fail, yet must send nothing.
  await call(fileChannels.fileReadCancel, second.requestId);
  await call(fileChannels.fileReadStart, second.requestId);
  await delay(20);
  expect(sent).toEqual([]);
});

it('says in the person’s words what the system refused, and to which file', async () => {
  setLanguage('en');
  onTestFinished(() => setLanguage(DEFAULT_LANGUAGE));
  writeFileSync(at('a'), '');
  // The calls run at once, so each has to fail without changing what the others see. One that
  // succeeded would show up as a text in the list instead of being lost.
  const refusals = await Promise.all(
    [
      call(fileChannels.readFile, at('gone')),
      call(fileChannels.readFile, folder),
      call(fileChannels.createFile, at('a')),
      call(fileChannels.createDir, at('a', 'b')),
      call(fileChannels.rename, at('gone'), at('b')),
      call(fileChannels.createFile, at('x'.repeat(300))),
      call(fileChannels.writeFile, at('gone', 'a'), ''),
    ].map((refused) => refused.then(String, (error: NodeJS.ErrnoException) => `${error.code} ${error.message}`)),
  );
  // In the order of the calls. `a` is a file, so making `b` in it gives ENOTDIR, and the write
  // into a missing folder names the folder, not the file.
  expect(refusals).toEqual([
    `ENOENT ${at('gone')} does not exist any more`,
    `EISDIR ${folder} is no ordinary file`,
    `EEXIST ${at('a')} exists already, so nothing was written over it`,
    `ENOTDIR There is no folder at ${at('a', 'b')}`,
    `ENOENT ${at('gone')} does not exist any more`,
    `ENAMETOOLONG The name is too long: ${at('x'.repeat(300))}`,
    `ENOENT ${at('gone')} does not exist any more`,
  ]);
});

it('asks before it reads outside the project', async () => {
  // `join` resolves the "..", which gives a sibling of the project folder.
  const outside = path.join(folder, '..', 'outside.txt');
  writeFileSync(outside, 'x');
  await expect(call(fileChannels.readFile, outside)).rejects.toMatchObject({ code: 'EACCES' });
  // A write asks nothing by itself; it is refused until a read has brought the permission.
  await expect(call(fileChannels.writeFile, outside, 'x')).rejects.toMatchObject({ code: 'EACCES' });
  // One "once" is enough for the read and for the write after it, because the permission stays
  // with the path.
  ask.mockResolvedValueOnce('once');
  expect(await call(fileChannels.readFile, outside)).toMatchObject({ content: 'x', external: true });
  await call(fileChannels.writeFile, outside, 'y');
  // With a principal nobody is asked, and the plugin lookup fails before the file, which does not
  // exist, is touched.
  await expect(call(fileChannels.readFile, at('a'), {}, 'plugin')).rejects.toThrow('no such plugin');
});

it('follows folders and open documents until told otherwise', async () => {
  mkdirSync(at('sub'));
  writeFileSync(at('sub', 'open.txt'), '1');
  // An old modification time makes sure that the next write differs in time as well as in size.
  utimesSync(at('sub', 'open.txt'), 1, 1);
  await call(fileChannels.watchFolders, [folder, at('missing')]);
  // The second path is outside the project, so it is dropped without an error or a question.
  await call(fileChannels.watchDocuments, [at('sub', 'open.txt'), '/etc/hostname']);
  // A folder that cannot be followed is told by an event; the call itself succeeds and the other
  // folder is still followed.
  expect(eventsOf(fileChannels.onWatchUnavailable)).toEqual([{ path: at('missing'), reason: 'unsupported' }]);

  writeFileSync(at('sub', 'open.txt'), '22');
  const documents = (): unknown[] => eventsOf(fileChannels.onDocumentsChanged);
  const changed = { path: at('sub', 'open.txt'), kind: 'changed' };
  // The whole list is compared, so one write must give exactly one event.
  await vi.waitFor(() => expect(documents()).toEqual([changed]), 5000);
  const folders = (): string => JSON.stringify(eventsOf(fileChannels.onFoldersChanged));
  await vi.waitFor(() => expect(folders()).toContain(at('sub', 'open.txt')), 5000);

  // Saved as other editors do it: the document never seems removed.
  unlinkSync(at('sub', 'open.txt'));
  // The document is absent for these 80 ms, which must not be reported as a removal.
  await delay(80);
  writeFileSync(at('sub', 'new'), '333');
  renameSync(at('sub', 'new'), at('sub', 'open.txt'));
  await vi.waitFor(() => expect(documents()).toEqual([changed, changed]), 5000);
  // Now the document goes together with its folder and stays away, so the removal has to be told.
  rmSync(at('sub'), { recursive: true });
  await vi.waitFor(() => expect(documents().at(-1)).toEqual({ ...changed, kind: 'removed' }), 5000);
  mkdirSync(at('sub'));
  writeFileSync(at('sub', 'open.txt'), '4');
  // Following goes on after a removal: the document counts as changed once it is back in a folder
  // made anew.
  await vi.waitFor(() => expect(documents().at(-1)).toEqual(changed), 5000);

  // Each call replaces the previous list, so an empty one ends the following.
  await call(fileChannels.watchFolders, []);
  await call(fileChannels.watchDocuments, []);
  sent = [];
  writeFileSync(at('sub', 'open.txt'), '55');
  // Long enough for a late event to show up if something were still being followed.
  await delay(300);
  expect(sent).toEqual([]);
});

/**
 * Puts the file two folders deep, so that what gets replaced is not its direct parent, and dates
 * it back so that any later write differs in time.
 */
function oldFileInDist(): string {
  const file = at('dist', 'out', 'open.txt');
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, '1');
  utimesSync(file, 1, 1);
  return file;
}

/**
 * The old tree lives on as `dist.old` with its file unchanged, so a watch that clung to the
 * renamed folder would hear nothing of the new file.
 */
function replaceDist(file: string): void {
  renameSync(at('dist'), at('dist.old'));
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, '22');
}

it('follows an open document into the new folder that takes the place of one above it', async () => {
  const file = oldFileInDist();
  await call(fileChannels.watchFolders, [folder]);
  await call(fileChannels.watchDocuments, [file]);
  const told = (): number => eventsOf(fileChannels.onDocumentsChanged).length;

  replaceDist(file);
  await vi.waitFor(() => expect(told()).toBe(1), 5000);
  // Waits past the retry for lost folders, so that the second write tests the watch in the new
  // folder and not the check that noticed the swap.
  await delay(LOST_FOLDER_RETRY_MS + 500);
  writeFileSync(file, '333');
  await vi.waitFor(() => expect(told()).toBe(2), 5000);
  // Exactly two changes and no removal, although the path was gone for a moment.
  expect(eventsOf(fileChannels.onDocumentsChanged)).toEqual(Array(2).fill({ path: file, kind: 'changed' }));
});

it('follows an open document whose folder was replaced before anyone followed the project', async () => {
  const file = oldFileInDist();
  await call(fileChannels.watchDocuments, [file]);
  replaceDist(file);
  // Following the project is what makes the handler look again at open documents below it; the
  // swap itself came before that.
  await call(fileChannels.watchFolders, [folder]);
  const changed = [{ path: file, kind: 'changed' }];
  await vi.waitFor(() => expect(eventsOf(fileChannels.onDocumentsChanged)).toEqual(changed), 20_000);
});

it('tells of a change that came between the reading of a document and its watch', async () => {
  writeFileSync(at('a'), '1');
  await call(fileChannels.readFile, at('a'));
  // Still one byte long, so the size does not tell the two contents apart.
  writeFileSync(at('a'), '2');
  await call(fileChannels.watchDocuments, [at('a')]);
  const changed = [{ path: at('a'), kind: 'changed' }];
  await vi.waitFor(() => expect(eventsOf(fileChannels.onDocumentsChanged)).toEqual(changed), 5000);
});

it('ends everything of a page that goes', async () => {
  // Big enough for the stream to be still under way when the page is released.
  writeFileSync(at('large'), 'x'.repeat(30_000_000));
  const read = await call<FileRead & { requestId: string }>(fileChannels.readFile, at('large'));
  await call(fileChannels.fileReadStart, read.requestId);
  await rooms.release(page);
  sent = [];
  await delay(50);
  expect(sent).toEqual([]);
  expect(rooms.of(page).scope.diagnostics().operationCount).toBe(0);
});

it('brings back what was removed, with everything in it, where nothing else stands by then', async () => {
  mkdirSync(at('folder', 'deep'), { recursive: true });
  // A mode unlike the usual default, so that the check below shows it was restored and not just
  // created.
  chmodSync(at('folder'), 0o750);
  // Not valid UTF-8, so a way back through text would damage it.
  writeFileSync(at('folder', 'deep', 'logo'), Buffer.from([0xff, 0x00]));
  await expect(call(fileChannels.removeEntry, at('folder'), false)).rejects.toMatchObject({ code: 'ENOTEMPTY' });
  const id = await call<string>(fileChannels.removeEntry, at('folder'), true);
  expect(existsSync(at('folder'))).toBe(false);
  writeFileSync(at('folder'), 'newer');
  // The refused restore must not use up the id: the same one works once the place is free.
  await expect(call(fileChannels.restoreEntry, id)).rejects.toMatchObject({ code: 'EEXIST' });
  unlinkSync(at('folder'));
  await call(fileChannels.restoreEntry, id);
  expect(readFileSync(at('folder', 'deep', 'logo'))).toEqual(Buffer.from([0xff, 0x00]));
  // Windows does not keep these permission bits.
  if (process.platform !== 'win32') expect(statSync(at('folder')).mode & 0o777).toBe(0o750);
  // The project folder itself may be neither removed, trashed nor renamed.
  for (const change of [
    call(fileChannels.removeEntry, folder, true),
    call(fileChannels.trash, folder),
    call(fileChannels.rename, folder, `${folder}2`),
  ]) {
    await expect(change).rejects.toMatchObject({ code: expect.stringMatching('EPERM|EACCES') as string });
  }
  const deep = await call<string>(fileChannels.removeEntry, at('folder', 'deep'), true);
  // The parent is gone too by now, so the restore has to make it again.
  rmSync(at('folder'), { recursive: true });
  await call(fileChannels.restoreEntry, deep);
  expect(existsSync(at('folder', 'deep', 'logo'))).toBe(true);
  await rooms.release(page);
  await expect(call(fileChannels.restoreEntry, id)).rejects.toMatchObject({ code: 'ENOENT' });
});
