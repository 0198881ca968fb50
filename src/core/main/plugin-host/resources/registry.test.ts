/*
 * Exercises the plugin resource registry on real temporary folders: generated resources, snapshots
 * of files, handing them to another installation, and reading them by cursor or by line. The
 * transfer buffer budget, the sweep of old spools and the bounded tree copy are tested beside it.
 * Each call of start gives a registry with a spool of its own and a clock whose timers run only by
 * hand. Refusals are compared by their code, and many tests then list the spool to show that
 * nothing was left behind.
 */
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { PLUGIN_RESOURCE_TEXT_LIMITS } from '#contracts/plugin-api/resources/records.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { copyTreeBounded } from '../../filesystem/effects/copy-tree.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { PluginTransferBufferBudget } from './buffer-budget.ts';
import { PluginResourceRegistry } from './registry.ts';
import { sweepAbandonedSpools } from './spool/directories.ts';
import { digestOfBytes, filesBelow, refusalOf } from './testing.ts';
import { PluginResourceTextIndexes } from './text/indexes.ts';
import { createPluginTransferResources } from './transfer-resources.ts';

const W = 'process/1';
/**
 * Installation "a" hands something to "b", whose running generation is "b1". Closing a child later
 * has to name that same generation.
 */
const TO_B = { sourceInstallation: 'a', receiverInstallation: 'b', receiverGeneration: 'b1' };
const BINARY = { mediaType: 'application/octet-stream', name: 'bytes' };

function start() {
  const spool = temporaryFolder();
  const timers: (() => void)[] = [];
  // Timers are only collected, so no time limit strikes unless a test calls its function.
  // Cancelling does nothing: a collected timer can still be run.
  const clock = { ...systemClock, after: (_delay: number, run: () => void) => (timers.push(run), () => {}) };
  const resources = new PluginResourceRegistry(() => spool, undefined, clock);
  // Asks for the next piece only once the last has come, until null marks the end.
  const readAll = async (cursor: unknown, holder = 'a'): Promise<string[]> => {
    const piece = await resources.readStream(W, cursor, holder);
    return piece === null ? [] : [piece, ...(await readAll(cursor, holder))];
  };
  return { spool, resources, timers, readAll, folder: temporaryFolder() };
}

describe('a generated resource', () => {
  // Every case reserves 2 bytes and seals with the digest of "ab", and each spoils one thing. "ba"
  // has the right length, so only the digest can tell it.
  it.each([
    ['a skipped chunk', [[1, 'ab']], 'spool_reservation_spent'],
    [
      'a repeated chunk',
      [
        [0, 'a'],
        [0, 'b'],
      ],
      'spool_reservation_spent',
    ],
    ['too many bytes', [[0, 'abc']], 'spool_seal_mismatch'],
    ['too few bytes', [[0, 'a']], 'spool_seal_mismatch'],
    ['other bytes', [[0, 'ba']], 'spool_seal_mismatch'],
    ['an empty chunk', [[0, '']], 'spool_bytes_malformed'],
  ] as const)('with %s mints nothing and leaves no file', async (_name, chunks, code) => {
    const { resources, spool } = start();
    const ticket = resources.beginGenerated(W, 'a', 2);
    const seal = () => resources.sealGenerated(W, 'a', ticket, digestOfBytes('ab'));
    const generate = () => {
      for (const [sequence, text] of chunks) resources.appendGenerated(W, 'a', ticket, sequence, Buffer.from(text));
      seal();
    };
    expect(await refusalOf(generate)).toBe(code);
    // Whatever went wrong first, the ticket is used up and cannot be sealed on a second try.
    expect(await refusalOf(seal)).toBe('spool_reservation_spent');
    expect(filesBelow(spool)).toEqual([]);
  });

  it('ends with its time, its window and its installation, and is nobody else’s', async () => {
    const { resources, timers, spool } = start();
    // Three tickets in three windows, each to be ended in another way: by its timer, with its
    // window, and with its installation.
    const [late, closed, revoked] = [W, 'process/2', 'process/3'].map((window) => {
      const ticket = resources.beginGenerated(window, 'a', 0);
      return (holder = 'a') => refusalOf(() => resources.sealGenerated(window, holder, ticket, digestOfBytes('')));
    });
    // An attempt by another installation does not use up the ticket: its own holder is later told
    // that it expired, not that it was spent.
    expect(await late!('b')).toBe('resource_unknown');
    timers[0]!();
    resources.forget('process/2');
    resources.forgetPlugin('process/3', 'a');
    expect([await late!(), await closed!(), await revoked!()]).toEqual([
      'spool_reservation_expired',
      'resource_unknown',
      'resource_unknown',
    ]);
    expect(filesBelow(spool)).toEqual([]);
  });

  it('counts what is reserved against the room, until it is aborted', async () => {
    const { resources } = start();
    // 255 reservations and one sealed text fill a room of 256, so the next text is refused.
    // Aborting a single reservation, though nothing was written to it, makes room again.
    const tickets = Array.from({ length: 255 }, () => resources.beginGenerated(W, 'a', 1));
    resources.sealText(W, 'a', 'x');
    expect(await refusalOf(() => resources.sealText(W, 'a', 'x'))).toBe('spool_count_quota');
    resources.abortGenerated(W, 'a', tickets[0]!);
    expect(await refusalOf(() => resources.sealText(W, 'a', 'x'))).toBeNull();
    resources.forget(W);
  });

  it('is published from a finished transfer only when it is whole', async () => {
    const { resources, folder, spool } = start();
    // More than two spool chunks of 1 MiB, which are 2,097,152 bytes, and no multiple of one, so a
    // copy in such chunks ends with a partial third.
    const bytes = Buffer.alloc(2_500_000, 'transfer');
    const file = path.join(folder, 'download');
    writeFileSync(file, bytes);
    const { publish } = createPluginTransferResources(resources, () => 'a');
    // Claims one byte more than the file has, with the right digest.
    expect(await refusalOf(() => publish(W, 'p', file, bytes.length + 1, digestOfBytes(bytes), BINARY))).toBe(
      'spool_seal_mismatch',
    );
    expect(filesBelow(spool)).toEqual([]);
    const ref = await publish(W, 'p', file, bytes.length, digestOfBytes(bytes), BINARY);
    expect((await resources.readOwned(W, 'a', ref, bytes.length)).equals(bytes)).toBe(true);
    // The ceiling is inclusive: the exact length was accepted above, and one byte less is refused.
    expect(await refusalOf(() => resources.readOwned(W, 'a', ref, bytes.length - 1))).toBe('resource_too_large');
    // With no limit on size, it is the media type that rules this out: the bytes are no PNG.
    expect(await refusalOf(() => resources.generatedPng(W, 'a', ref, Infinity))).toBe('resource_unknown');
  });
});

describe('a snapshot', () => {
  // "FIRST" is as long as "first" and the time is set back to the same value, so neither size nor
  // time shows the change. Only the content can.
  const rewrite = (file: string): void => {
    writeFileSync(file, 'FIRST');
    utimesSync(file, 1000, 1000);
  };
  it.each([
    ['grows', (file: string) => appendFileSync(file, '!')],
    ['shrinks', (file: string) => writeFileSync(file, '')],
    ['is removed', (file: string) => rmSync(file)],
    ['is rewritten with its size and time kept', rewrite],
  ])('of a file that %s between its two readings is refused', async (_name, change) => {
    const { resources, folder, spool } = start();
    const file = path.join(folder, 'log');
    writeFileSync(file, 'first');
    utimesSync(file, 1000, 1000);
    let isChanged = false;
    // A file in the spool is the sign that copying has begun, so the change falls after that and
    // not before. The flag keeps it to one time; a second removal would itself throw.
    const authorize = (asked: string): string => {
      if (!isChanged && filesBelow(spool).length > 0) change(file);
      isChanged = filesBelow(spool).length > 0;
      return asked;
    };
    expect(await refusalOf(() => resources.snapshot(W, file, authorize, 'a'))).toBe('resource_source_changed');
    expect(filesBelow(spool)).toEqual([]);
  });

  it('that is being taken when its plugin is revoked is not published', async () => {
    const { resources, folder, spool } = start();
    writeFileSync(path.join(folder, 'log'), 'text');
    // Revokes the plugin from inside the snapshot, once its copy is already in the spool. The
    // finished copy must then be dropped, not published.
    const authorize = (asked: string): string => {
      if (filesBelow(spool).length > 0) resources.forgetPlugin(W, 'a');
      return asked;
    };
    expect(await refusalOf(() => resources.snapshot(W, path.join(folder, 'log'), authorize, 'a'))).toBe(
      'resource_unknown',
    );
    expect(filesBelow(spool)).toEqual([]);
  });

  it('is written out by its policy, under a long name too, and a replaced file keeps its mode', async () => {
    const { resources, folder } = start();
    const ref = resources.sealText(W, 'a', 'echo new');
    // In UTF-8 this is 2 * 120 + 3 = 243 bytes, close to the 255 that common file systems allow
    // for a name. A temporary name made by adding more than 12 bytes to it would fail.
    const name = `${'я'.repeat(120)}.sh`;
    // Nothing here makes the folder "bin", so the write has to.
    const file = path.join(folder, 'bin', name);
    let notices = 0;
    const write = (policy: 'create' | 'replace' | 'upsert') =>
      resources.writeInto(W, 'a', ref, file, policy, () => (notices += 1));
    expect(await refusalOf(() => write('replace'))).toBe('resource_absent');
    expect(await write('upsert')).toEqual({ bytes: 8, digest: digestOfBytes('echo new'), created: true });
    expect(await refusalOf(() => write('create'))).toBe('resource_exists');
    chmodSync(file, 0o755);
    expect(await write('replace')).toMatchObject({ created: false });
    // Two notices for four attempts: the refused "replace" and "create" gave none. The mode is the
    // one set before the last write.
    expect([statSync(file).mode & 0o777, readFileSync(file, 'utf8'), notices]).toEqual([0o755, 'echo new', 2]);

    const raced = path.join(folder, 'raced');
    // The callback runs before the file is put in place, and here it lets a rival create the same
    // file first. "create" must still refuse, keep the rival's text and leave no temporary file.
    expect(
      await refusalOf(() => resources.writeInto(W, 'a', ref, raced, 'create', () => writeFileSync(raced, 'theirs'))),
    ).toBe('resource_exists');
    expect([readFileSync(raced, 'utf8'), filesBelow(folder).sort()]).toEqual(['theirs', ['raced', name]]);
  });

  it('whose copy is lost is forgotten; task content is checked, and never removed or kept', async () => {
    const { resources, folder } = start();
    const lost = resources.sealText(W, 'a', 'text');
    // The file is taken from under the registry. After the failed read the record is gone as well,
    // so even stat no longer knows it.
    rmSync(resources.spooledPath(W, lost));
    expect(await refusalOf(() => resources.read(W, lost, 'a'))).toBe('resource_unknown');
    expect(await refusalOf(() => resources.stat(W, lost, 'a'))).toBe('resource_unknown');

    const blob = { path: path.join(folder, 'blob'), bytes: 4, digest: digestOfBytes('blob'), name: 'blob' };
    writeFileSync(blob.path, 'blob');
    // Borrowed content stays where it is and belongs to the task: it can be read, but not written
    // out to a lasting file.
    const borrowed = resources.adoptTaskContent(W, 'a', blob);
    expect(await resources.readText(W, borrowed, 'a')).toBe('blob');
    expect(await refusalOf(() => resources.writeInto(W, 'a', borrowed, `${blob.path}2`, 'create'))).toBe(
      'resource_not_retainable',
    );
    // The same four bytes in length, so only a check of the digest on reading finds the change.
    writeFileSync(blob.path, 'BLOB');
    expect(await refusalOf(() => resources.readText(W, borrowed, 'a'))).toBe('resource_unknown');
    // Forgetting the window drops the ref but leaves the task's file alone.
    resources.forget(W);
    expect(existsSync(blob.path)).toBe(true);
  });

  it('travels once, for reading, and its children end with it', async () => {
    const { resources, spool } = start();
    const source = resources.sealText(W, 'a', 'text');
    const own = resources.sealText(W, 'b', 'own');
    const derive = (mode: 'read' | 'write' | 'identity-only', ref = source, parties = TO_B, kind = 'generated') =>
      resources.deriveResource(W, parties, ref, mode, 'call', [kind]);
    // Two children for reading and one that only names the resource. One of the readable ones is
    // closed below, the other stays to end with its source.
    const [child, named, kept] = [derive('read'), derive('identity-only'), derive('read')];
    // In order: a mode that is not allowed, a kind that the source is not, a child handed on
    // again, then four lookups that must look like an unknown ref. The last of them joins a right
    // handle to the revision of another record.
    const refusals = [
      () => derive('write'),
      () => derive('read', source, TO_B, 'file-snapshot'),
      () => derive('read', child, { ...TO_B, sourceInstallation: 'b' }),
      () => resources.stat(W, named, 'b'),
      () => resources.stat(W, source, 'b'),
      () => resources.stat('process/2', source, 'a'),
      () => resources.stat(W, { ...source, revision: own.revision }, 'a'),
    ];
    expect(await Promise.all(refusals.map(refusalOf))).toEqual([
      'service_ref_write_not_permitted',
      'service_ref_resource_kind',
      'service_ref_redelegation',
      ...Array<string>(4).fill('resource_unknown'),
    ]);
    const closed = [
      ['b0', child],
      ['b1', own],
      ['b1', child],
    ] as const;
    // A wrong generation closes nothing, and neither does a resource that "b" owns itself. Only
    // the child named with its own generation is closed.
    expect(closed.map(([generation, ref]) => resources.closeDelegated(W, 'b', generation, ref))).toEqual([
      false,
      false,
      true,
    ]);
    // Closing one child leaves its sibling from the same source readable.
    expect(await resources.readText(W, kept, 'b')).toBe('text');
    resources.openStream(W, kept, 'b');

    // The source goes with "a", and with it the remaining child and the cursor that "b" had opened
    // on it. The single file left in the spool is the one that "b" sealed itself.
    resources.forgetPlugin(W, 'a');
    expect(await refusalOf(() => resources.stat(W, kept, 'b'))).toBe('resource_unknown');
    expect([resources.textStreams.usage(), filesBelow(spool).length, await resources.readText(W, own, 'b')]).toEqual([
      0,
      1,
      'own',
    ]);
  });
});

describe('a cursor', () => {
  // The last case ends in an incomplete character, which has to come out as the same replacement
  // character that toString gives. Byte-order marks must survive wherever they stand.
  it.each([
    ['nothing', Buffer.alloc(0)],
    ['emoji and byte-order marks', Buffer.from(`\uFEFF${'😀\uFEFFя'.repeat(30_000)}`)],
    ['control characters between emoji', Buffer.from(`a${'\u0001\u0001"😀'.repeat(20_000)}`)],
    ['a character cut at the very end', Buffer.from('ab😀').subarray(0, -1)],
  ])('delivers %s whole, in pieces that fit a frame', async (_name, bytes) => {
    const { resources, readAll } = start();
    const pieces = await readAll(resources.openStream(W, resources.sealBytes(W, 'a', bytes, BINARY), 'a'));
    expect(pieces.join('') === bytes.toString()).toBe(true);
    // Measured as JSON, since escapes make a piece grow. One repeat of the control-character case
    // is 7 bytes of text but 18 in JSON, so 28 KiB of it would become 72 KiB. An empty piece is
    // not allowed either, as only null ends a stream.
    expect(pieces.filter((piece) => piece === '' || Buffer.byteLength(JSON.stringify(piece)) > 31 * 1024)).toEqual([]);
  });

  it('answers overlapping reads one after another, and a child goes on by itself from there', async () => {
    const { resources, readAll } = start();
    // About 185 KiB, so the two reads below leave much of it for the child and for the cursor.
    const text = Array.from({ length: 20_000 }, (_, line) => `${line}😀`).join('\n');
    const cursor = resources.openStream(W, resources.sealText(W, 'a', text), 'a');
    // Both reads start before either is answered, yet must give neighbouring pieces and not the
    // same one twice.
    const head = (await Promise.all([1, 2].map(() => resources.readStream(W, cursor, 'a')))).join('');
    // The child begins where its parent stands now. Reading it to the end does not move the
    // parent, which still delivers the same rest afterwards.
    const child = resources.deriveStream(W, TO_B, cursor, 'read', 'call');
    expect(head + (await readAll(child, 'b')).join('') === text).toBe(true);
    expect(head + (await readAll(cursor)).join('') === text).toBe(true);
    resources.closeStream(W, cursor, 'a');
    expect([await refusalOf(() => readAll(child, 'b')), resources.textStreams.usage()]).toEqual([
      'resource_unknown',
      0,
    ]);
  });
});

describe('a line reader', () => {
  // Small enough for a few characters to reach each limit. Steps of 3 bytes cut every emoji, which
  // takes 4. The line of two emoji is 8 bytes, just allowed, and is answered alone though it
  // exceeds the window of 6. Three line ends make the four lines allowed, and a fourth makes one
  // too many.
  const limits = { ...PLUGIN_RESOURCE_TEXT_LIMITS, scanChunkBytes: 3, maxLineBytes: 8, maxLines: 4, windowBytes: 6 };
  it.each([
    ['', ['']],
    ['\uFEFF\r\nb', ['\uFEFF\r', 'b']],
    ['a\nb\n', ['a', 'b', '']],
    ['😀😀\nb', ['😀😀']],
    ['\n\n\n', ['', '', '', '']],
    ['\n\n\n\n', 'resource_line_limit'],
    ['123456789\n', 'resource_line_limit'],
    ['a\n123456789', 'resource_line_limit'],
    [Buffer.from('😀').subarray(0, 3), 'resource_unreadable'],
  ])('of %j answers %j', async (text, expected) => {
    const { resources } = start();
    const indexes = new PluginResourceTextIndexes(resources, resources.textStreams, limits);
    const opening = indexes.open(W, 'a', resources.sealBytes(W, 'a', Buffer.from(text), BINARY));
    // A string stands for the expected refusal, a list for the lines. A failed opening must give
    // back its place among the text streams.
    if (typeof expected === 'string') {
      expect([await refusalOf(() => opening), resources.textStreams.usage()]).toEqual([expected, 0]);
    } else {
      expect(await indexes.lines(W, 'a', (await opening).stream, 0, 10)).toEqual(expected);
    }
  });

  it('shares its room with cursors, is its holder’s alone, and ends with its snapshot', async () => {
    const { resources } = start();
    const indexes = new PluginResourceTextIndexes(resources, resources.textStreams);
    const ref = resources.sealText(W, 'a', 'a\nb');
    const { stream } = await indexes.open(W, 'a', ref);
    // The index took one place and the loop takes 31, so all 32 are in use and the next cursor is
    // refused.
    for (let count = 1; count < 32; count += 1) resources.openStream(W, ref, 'a');
    expect(await refusalOf(() => resources.openStream(W, ref, 'a'))).toBe('resource_quota');
    for (const [holder, from, count] of [
      ['b', 0, 1],
      ['a', 2, 1],
      ['a', 0, 0],
      ['a', 0.5, 1],
    ] as const) {
      expect(await refusalOf(() => indexes.lines(W, holder, stream, from, count))).toBe('resource_unknown');
    }
    // Asking for more lines than are left gives what there is.
    expect(await indexes.lines(W, 'a', stream, 1, 5)).toEqual(['b']);
    // Closing the snapshot ends its index and all 31 cursors together.
    resources.close(W, ref, 'a');
    expect([await refusalOf(() => indexes.lines(W, 'a', stream, 0, 1)), resources.textStreams.usage()]).toEqual([
      'resource_unknown',
      0,
    ]);
  });
});

it('the budget serves in order, and one who leaves the queue lets the next in', async () => {
  const budget = new PluginTransferBufferBudget({ bytes: 10, waiting: 4 });
  const release = await budget.acquire('a', 6);
  const leaving = new AbortController();
  const served: string[] = [];
  // Only 4 of the 10 bytes are free, so this one waits. The small request after it would fit, but
  // must not overtake it.
  const large = refusalOf(() => budget.acquire('a', 6, leaving.signal));
  const small = budget.acquire('a', 4).then(() => served.push('small'));
  // Each installation has a budget of its own: "b" gets all 10 bytes while "a" has a queue. A
  // request for 11 could never be met, so it is refused instead of waiting.
  await budget.acquire('b', 10);
  expect([served, await refusalOf(() => budget.acquire('b', 11))]).toEqual([[], 'transfer_buffer_exhausted']);
  leaving.abort(new Error('left'));
  // The 1 is what push returns, the new length of the list: the small request was served once the
  // large one left.
  expect([await large, await small]).toEqual(['left', 1]);
  release();
  // The small request still holds 4 bytes, so 6 fit again only because the first 6 were released.
  await budget.acquire('a', 6);
});

it('the sweep removes the spools of dead processes only', async () => {
  const spools = temporaryFolder();
  for (const name of ['dead', 'alive']) {
    mkdirSync(path.join(spools, name));
    writeFileSync(path.join(spools, name, `of-${name}`), '');
  }
  // The name of each folder is handed to the callback, which tells whether that process still
  // lives.
  await sweepAbandonedSpools(spools, (instance) => instance === 'alive');
  expect(filesBelow(spools)).toEqual(['of-alive']);
});

it('a bounded copy takes a tree at its limits and refuses one entry or byte more', async () => {
  const [source, target] = [temporaryFolder(), temporaryFolder()];
  for (const name of ['a', 'b']) writeFileSync(path.join(source, name), 'xy');
  const copy = (maxEntries: number, maxBytes: number) =>
    copyTreeBounded(
      source,
      path.join(target, `${maxEntries}-${maxBytes}`),
      { tooLarge: () => 'too large' },
      { maxEntries, maxBytes, yieldEvery: 1 },
    );
  // The copied folder counts as an entry too, so two files make 3, and twice 2 bytes make 4.
  // Exactly these limits pass; lowering either by one gives EFBIG.
  expect([await copy(3, 4), await refusalOf(() => copy(2, 4)), await refusalOf(() => copy(3, 3))]).toEqual([
    { entries: 3, bytes: 4 },
    'EFBIG',
    'EFBIG',
  ]);
});
