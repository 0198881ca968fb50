import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PluginHttpOriginScope } from '#contracts/plugin-api/http/scopes.ts';
import type { PluginHttpTransferOptions } from '#contracts/plugin-api/http/request-options.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { PluginResourceRegistry } from '../../../resources/registry.ts';
import { PluginTargetRegistry } from '../../../resources/targets/registry.ts';
import { refusalOf } from '../../../resources/testing.ts';
import { createPluginTransferResources } from '../../../resources/transfer-resources.ts';
import { createHttpSlots, PluginSecretLeases } from '../../../secrets/leases.ts';
import { startTestServer } from '../testing.ts';
import { HttpTransferTempJournal } from './temporary-files.ts';
import { PluginHttpTransfers } from './transfers.ts';
import { existingIdentity } from './waiting.ts';

const MINUTE = 60_000;
const holder = { ownerId: 'window', pluginId: 'notes' };
const CONTENT = randomBytes(3 * 1024 * 1024 + 7);
const alive = new Set(['me']);
const instances = (id: string) => ({
  claim: <Row extends object>(row: Row) => ({ ...row, instance: id }),
  abandoned: <Row extends { instance?: string }>(rows: readonly Row[]) =>
    rows.filter(({ instance = '' }) => !alive.has(instance)),
});

async function start(answer?: Parameters<typeof startTestServer>[0]) {
  const server = await startTestServer(answer ?? ((_request, response) => response.end(CONTENT)));
  const folder = temporaryFolder();
  const clock = createTestClock();
  const targets = new PluginTargetRegistry(() => clock.now());
  const registry = new PluginResourceRegistry(() => path.join(folder, 'spool'));
  const journalFile = path.join(folder, 'journal.json');
  const journal = new HttpTransferTempJournal(journalFile, instances('me'));
  const slots = createHttpSlots();
  const transfers = new PluginHttpTransfers({
    journal,
    directory: path.join(folder, 'unfinished'),
    leases: new PluginSecretLeases(),
    takeSlot: ({ ownerId }) => slots(ownerId),
    targets,
    resources: createPluginTransferResources(registry, (id) => id),
    clock,
  });
  const origins = { granted: [server.origin] as readonly string[] };
  const scope: PluginHttpOriginScope = {
    id: 'api',
    allowUserOrigins: true,
    largeDownload: { maxBytes: 2 ** 30, idleTimeoutMs: MINUTE, totalTimeoutMs: MINUTE },
    requestSecretSlots: [
      { id: 'key', kind: 'utf8-text', placement: { type: 'header', name: 'x-api-key', scheme: 'raw' } },
    ],
  };
  const session = new AbortController();
  const control = { signal: session.signal, assertCurrent() {} };
  const request = (options: PluginHttpTransferOptions = {}) => ({
    ...holder,
    scope,
    tier: 'standard' as const,
    grantedOrigins: () => origins.granted,
    url: `${server.origin}/data.bin`,
    options,
    policy: { privateHttp: [server.target] },
    resolve: () => 'sesame-key',
    control,
  });
  const destination = path.join(folder, 'saved.bin');
  const create = (options?: PluginHttpTransferOptions) => {
    const target = targets.mintSaveTargetUnchecked(holder.ownerId, holder.pluginId, destination);
    return transfers.create(request(options), target, (file) => file).transfer;
  };
  const end = async (ref: unknown) => {
    let view = transfers.snapshot(holder, ref);
    while (view.state === 'running') view = await transfers.watch(holder, ref, view.revision, control);
    return view;
  };
  const left = () =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.part'));
  return {
    server,
    folder,
    clock,
    targets,
    registry,
    journal,
    journalFile,
    transfers,
    origins,
    session,
    control,
    request,
    destination,
    create,
    end,
    left,
  };
}

test('a download replaces the chosen file whole, and the plugin gets its place with the first look', async () => {
  const { transfers, targets, destination, create, end, left, journal, control } = await start();
  writeFileSync(destination, 'old', { mode: 0o640 });
  const ref = create();
  expect(await refusalOf(() => transfers.start(holder, ref, 1, control))).toBe('transfer_revision_conflict');
  expect(transfers.start(holder, ref, 0, control)).toEqual({ revision: 1, state: 'running', receivedBytes: 0 });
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
  expect(await refusalOf(() => transfers.claim(holder, ref, view.revision))).toBe('transfer_claim_forbidden');
  expect(await refusalOf(() => transfers.snapshot({ ...holder, pluginId: 'other' }, ref))).toBe(
    'invalid_http_transfer_ref',
  );
});

test('one that is cancelled, refused, too large, silent or replaced leaves the old file and nothing else', async () => {
  const partly = Promise.withResolvers<void>();
  const { transfers, destination, create, end, left, origins, control, clock, server } = await start(
    ({ url }, response) => {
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
  await vi.waitFor(() => expect(left()).toHaveLength(1));
  expect(await transfers.cancel(holder, cancelled)).toMatchObject({ state: 'cancelled', errorCode: 'cancelled' });
  expect(left()).toEqual([]);

  expect((await end(begin({ maxBytes: 5 }))).errorCode).toBe('transfer_byte_cap');
  const silent = begin({ idleTimeoutMs: 5000 });
  await vi.waitFor(() => expect(left()).toHaveLength(1));
  await clock.advance(6000);
  expect((await end(silent)).errorCode).toBe('transfer_idle_timeout');

  const replaced = create();
  writeFileSync(destination, 'newer');
  expect(transfers.start(holder, replaced, 0, control).errorCode).toBe('transfer_target_invalid');
  const revoked = create();
  origins.granted = [];
  expect(transfers.start(holder, revoked, 0, control).errorCode).toBe('http_origin_not_granted');
  expect([readFileSync(destination, 'utf8'), left(), server.heard.length]).toEqual(['newer', [], 3]);
});

test('an answer that holds the key of its request is not saved', async () => {
  const { transfers, create, end, destination, left, control } = await start((_request, response) =>
    response.end('a sesame-key'),
  );
  const ref = create({ bindings: { key: { text: 'unused' } } });
  transfers.start(holder, ref, 0, control);
  expect((await end(ref)).errorCode).toBe('secret_echo_detected');
  expect([existsSync(destination), left()]).toEqual([false, []]);
});

test('a resource is claimed within its time, again after a lost answer, and dropped when nobody wants it', async () => {
  const { transfers, registry, request, end, clock, control, left } = await start();
  const begin = async () => {
    const { transfer } = transfers.download(request());
    transfers.start(holder, transfer, 0, control);
    return { transfer, view: await end(transfer) };
  };
  const [wanted, unwanted] = [await begin(), await begin()];
  const resource = transfers.claim(holder, wanted.transfer, wanted.view.revision);
  expect(transfers.claim(holder, wanted.transfer, wanted.view.revision)).toBe(resource);
  expect((await registry.readOwned('window', 'notes', resource, CONTENT.length)).equals(CONTENT)).toBe(true);
  expect([registry.stat('window', resource).displayName, left()]).toEqual(['data.bin', []]);
  await clock.advance(10 * MINUTE + 1);
  expect(await refusalOf(() => transfers.claim(holder, unwanted.transfer, unwanted.view.revision))).toMatch(
    /expired|invalid_http_transfer_ref/,
  );
  expect(registry.stat('window', resource).bytes).toBe(CONTENT.length);
});

test('a download that nobody starts is forgotten, and all of them end with the session', async () => {
  const { transfers, request, clock, session } = await start();
  const { transfer } = transfers.download(request());
  await clock.advance(10 * MINUTE + 1);
  expect(await refusalOf(() => transfers.snapshot(holder, transfer))).toBe('invalid_http_transfer_ref');
  for (let index = 0; index < 16; index += 1) transfers.download(request());
  expect(await refusalOf(() => transfers.download(request()))).toBe('ref_capacity_exhausted');
  session.abort();
  await vi.waitFor(() => expect(transfers.running(holder)).toBe(0));
  expect(await refusalOf(() => transfers.download(request()))).toBe('transfer_cancelled');
});

test('a start removes what dead processes left, and touches no other file', async () => {
  const { folder, journalFile, journal } = await start();
  const names = ['one', 'two'].map((name) => path.join(folder, `.${name}.${'a'.repeat(48)}.part`));
  const other = path.join(folder, 'notes.txt');
  for (const file of [...names, other]) writeFileSync(file, 'a');
  const dead = new HttpTransferTempJournal(journalFile, instances('gone'));
  journal.add(names[0]!);
  dead.add(names[1]!);
  dead.add(other);
  await journal.recover();
  expect([...names, other].map((file) => existsSync(file))).toEqual([true, false, true]);
  expect(journal.read()).toEqual([names[0]]);
  writeFileSync(journalFile, '{"version":2,"temps":[]}');
  expect(await refusalOf(() => journal.add('a'))).toBe('http_transfer_journal_unreadable');
  expect(readFileSync(journalFile, 'utf8')).toBe('{"version":2,"temps":[]}');
});

test('a destination is a file or free', async () => {
  const folder = temporaryFolder();
  const link = path.join(folder, 'link');
  symlinkSync(folder, link);
  expect(existingIdentity(path.join(folder, 'free'))).toBe('absent');
  expect(await refusalOf(() => existingIdentity(link))).toBe('transfer_target_changed');
});
