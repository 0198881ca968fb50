/*
 * Runs `PluginHttpTransfers` and its journal against a local server and real files. The tests
 * follow transfers from their making to success, failure, cancelling or expiry, and look each time
 * at the destination and at what partial files are left. Time passes only through the test clock,
 * while network and disk are real, so some steps have to wait for those first. The last test
 * repeats a save and a resource download with a crash before each step.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PluginHttpTransferOptions } from '#contracts/plugin-api/http/request-options.ts';
import { crashBeforeEachStep } from '../../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { refusalOf } from '../../../resources/testing.ts';
import { HttpTransferTempJournal } from './temporary-files.ts';
import { CONTENT, holder, instances, MINUTE, startTransfers } from './testing.ts';
import { existingIdentity } from './waiting.ts';

test('a download replaces the chosen file whole, and the plugin gets its place with the first look', async () => {
  const { transfers, targets, destination, create, end, left, journal, control } = await startTransfers();
  writeFileSync(destination, 'old', { mode: 0o640 });
  const ref = create();
  // A new transfer stands at revision 0. The refusal changes nothing, so the next start with 0
  // still works.
  expect(await refusalOf(() => transfers.start(holder, ref, 1, control))).toBe('transfer_revision_conflict');
  expect(transfers.start(holder, ref, 0, control)).toEqual({ revision: 1, state: 'running', receivedBytes: 0 });
  // The same start once more, as after a lost answer, is no conflict and sends no second request.
  expect(transfers.start(holder, ref, 0, control).state).toBe('running');
  const view = await end(ref);
  expect(view).toMatchObject({
    state: 'succeeded',
    receivedBytes: CONTENT.length,
    totalBytes: CONTENT.length,
    achievedDurability: 'fsynced',
  });
  expect(readFileSync(destination).equals(CONTENT)).toBe(true);
  expect(targets.savedPath(holder.ownerId, holder.pluginId, view.location)).toBe(destination);
  expect([left(), journal.read()]).toEqual([[], []]);
  // This transfer has a file as its result and no resource that could be claimed.
  expect(await refusalOf(() => transfers.claim(holder, ref, view.revision))).toBe('transfer_claim_forbidden');
  // Another plugin gets the code of a malformed ref, so it can't tell that the transfer exists.
  expect(await refusalOf(() => transfers.snapshot({ ...holder, pluginId: 'other' }, ref))).toBe(
    'invalid_http_transfer_ref',
  );
});

test('one that is cancelled, refused, too large, silent or replaced leaves the old file and nothing else', async () => {
  const partly = Promise.withResolvers<void>();
  const { transfers, destination, create, end, left, origins, control, clock, server } = await startTransfers(
    ({ url }, response) => {
      // Announces nine bytes, sends four and never ends, so the download stays open until the host
      // ends it.
      if (url === '/data.bin') response.writeHead(200, { 'content-length': 9 }).write('part');
      partly.resolve();
    },
  );
  writeFileSync(destination, 'old');
  const begin = (options?: PluginHttpTransferOptions) => {
    const ref = create(options);
    transfers.start(holder, ref, 0, control);
    return ref;
  };
  const cancelled = begin();
  await partly.promise;
  // The server may be ahead of the host. Without this wait the cancel could come before there is a
  // partial file to remove.
  await vi.waitFor(() => expect(left()).toHaveLength(1));
  expect(await transfers.cancel(holder, cancelled)).toMatchObject({ state: 'cancelled', errorCode: 'cancelled' });
  expect(left()).toEqual([]);

  // The announced nine bytes exceed five, so this fails on the headers and opens no file.
  expect((await end(begin({ maxBytes: 5 }))).errorCode).toBe('transfer_byte_cap');
  const silent = begin({ idleTimeoutMs: 5000 });
  // What came last is told although nothing follows.
  await vi.waitFor(async () => {
    // Progress is told by a timer on the test clock that starts only when the piece has come, so
    // the clock moves in small steps until it shows.
    await clock.advance(200);
    expect(transfers.snapshot(holder, silent).receivedBytes).toBe(4);
  });
  // The limit of 5000 ms and one more period of 1000 ms, within which the check must have run.
  await clock.advance(6000);
  expect((await end(silent)).errorCode).toBe('transfer_idle_timeout');

  const replaced = create();
  writeFileSync(destination, 'newer');
  // The file no longer has the identity noted by `create`. `start` doesn't throw for this, but
  // answers with a failed transfer.
  expect(transfers.start(holder, replaced, 0, control).errorCode).toBe('transfer_target_invalid');
  const revoked = create();
  // The transfer was made under a grant, and `start` asks for the grant again.
  origins.granted = [];
  expect(transfers.start(holder, revoked, 0, control).errorCode).toBe('http_origin_not_granted');
  // The server heard the cancelled, the too large and the silent one. The last two failed before
  // any request.
  expect([readFileSync(destination, 'utf8'), left(), server.heard.length]).toEqual(['newer', [], 3]);
});

test('an answer that holds the key of its request is not saved', async () => {
  const { transfers, create, end, destination, left, control } = await startTransfers((_request, response) =>
    response.end('a sesame-key'),
  );
  // The server's answer repeats 'sesame-key', which the test world resolves for this slot in place
  // of the text given here.
  const ref = create({ bindings: { key: { text: 'unused' } } });
  transfers.start(holder, ref, 0, control);
  expect((await end(ref)).errorCode).toBe('secret_echo_detected');
  expect([existsSync(destination), left()]).toEqual([false, []]);
});

test('a resource is claimed within its time, again after a lost answer, and dropped when nobody wants it', async () => {
  const { transfers, registry, request, end, clock, control, left } = await startTransfers();
  const begin = async () => {
    const { transfer } = transfers.download(request());
    transfers.start(holder, transfer, 0, control);
    return { transfer, view: await end(transfer) };
  };
  const [wanted, unwanted] = [await begin(), await begin()];
  const resource = transfers.claim(holder, wanted.transfer, wanted.view.revision);
  // A repeated claim with the same revision gives the same ref, so a plugin that lost the answer
  // can ask again.
  expect(transfers.claim(holder, wanted.transfer, wanted.view.revision)).toBe(resource);
  expect((await registry.readOwned('window', 'notes', resource, CONTENT.length)).equals(CONTENT)).toBe(true);
  expect([registry.stat('window', resource).displayName, left()]).toEqual(['data.bin', []]);
  await clock.advance(10 * MINUTE + 1);
  // The code depends on whether the transfer is still held without its resource or has been
  // forgotten altogether.
  expect(await refusalOf(() => transfers.claim(holder, unwanted.transfer, unwanted.view.revision))).toMatch(
    /expired|invalid_http_transfer_ref/,
  );
  // The claimed resource belongs to the plugin and survives the time that ended the other.
  expect(registry.stat('window', resource).bytes).toBe(CONTENT.length);
});

test('a download that nobody starts is forgotten, and all of them end with the session', async () => {
  const { transfers, request, clock, session } = await startTransfers();
  const { transfer } = transfers.download(request());
  await clock.advance(10 * MINUTE + 1);
  // No timer ended it: the lookup itself sweeps first and then finds nothing.
  expect(await refusalOf(() => transfers.snapshot(holder, transfer))).toBe('invalid_http_transfer_ref');
  // Sixteen fit, so the one forgotten above no longer counts.
  for (let index = 0; index < 16; index += 1) transfers.download(request());
  expect(await refusalOf(() => transfers.download(request()))).toBe('ref_capacity_exhausted');
  session.abort();
  await vi.waitFor(() => expect(transfers.running(holder)).toBe(0));
  // The ended session is noticed before the capacity is counted.
  expect(await refusalOf(() => transfers.download(request()))).toBe('transfer_cancelled');
});

test('a start removes what dead processes left, and touches no other file', async () => {
  const { folder, journalFile, journal } = await startTransfers();
  // The 48 hex digits make these names fit the journal's pattern, which 'notes.txt' doesn't.
  const names = ['one', 'two'].map((name) => path.join(folder, `.${name}.${'a'.repeat(48)}.part`));
  const other = path.join(folder, 'notes.txt');
  for (const file of [...names, other]) writeFileSync(file, 'a');
  // A second journal on the same file, whose rows the first one takes for those of a dead process.
  const dead = new HttpTransferTempJournal(journalFile, instances('gone'));
  journal.add(names[0]!);
  dead.add(names[1]!);
  // Even a listed file is kept when its name doesn't fit. Only its row goes.
  dead.add(other);
  await journal.recover();
  expect([...names, other].map((file) => existsSync(file))).toEqual([true, false, true]);
  expect(journal.read()).toEqual([names[0]]);
  writeFileSync(journalFile, '{"version":2,"temps":[]}');
  expect(await refusalOf(() => journal.add('a'))).toBe('http_transfer_journal_unreadable');
  // A journal of another version is refused and left as it was, since writing over it would lose
  // its rows.
  expect(readFileSync(journalFile, 'utf8')).toBe('{"version":2,"temps":[]}');
});

test('a destination is a file or free', async () => {
  const folder = temporaryFolder();
  const link = path.join(folder, 'link');
  symlinkSync(folder, link);
  expect(existingIdentity(path.join(folder, 'free'))).toBe('absent');
  expect(await refusalOf(() => existingIdentity(link))).toBe('transfer_target_changed');
});

test('a crash before any step leaves the old file or the new one, and after the next start nothing else', async () => {
  const crashes = await crashBeforeEachStep({
    async prepare(folder) {
      const world = await startTransfers((_request, response) => response.end('new'), folder);
      writeFileSync(world.destination, 'old');
      mkdirSync(path.join(folder, 'unfinished'), { mode: 0o700 });
      return { ...world, folder };
    },
    async operate({ transfers, create, request, end, control }) {
      const saved = create();
      transfers.start(holder, saved, 0, control);
      await end(saved);
      const { transfer } = transfers.download(request());
      transfers.start(holder, transfer, 0, control);
      await end(transfer);
      // Without an owner this ends all transfers, and the resource that nobody claimed is closed
      // with them.
      await transfers.forget();
    },
    async verify({ journalFile, destination, left }, crashed) {
      // With nobody alive, the rows of 'me' count as abandoned too, as they do after a restart.
      await new HttpTransferTempJournal(journalFile, instances('next', [])).recover();
      // After a crash both contents are right, but a run that went through must have saved the new
      // one.
      expect(crashed ? ['old', 'new'] : ['new']).toContain(readFileSync(destination, 'utf8'));
      expect(left()).toEqual([]);
    },
  });
  // Proves that the steps included the rename onto the destination, without which the checks above
  // would say nothing about that moment.
  expect(crashes.some((step) => step.startsWith('rename') && step.includes('saved.bin'))).toBe(true);
});
