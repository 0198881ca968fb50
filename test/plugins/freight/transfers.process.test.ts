/*
 * Drives real uploads and downloads between a test host, the sidecar of a plugin package and a
 * store on loopback, and compares three records of each: the transfer's state, the store's
 * contents and the host's journal of staged uploads. `startFreight` builds a separate world for
 * each test and returns helpers that share its host, store and folder. A test connects a sidecar,
 * picks a file or a target, begins a transfer and then waits for its end or interrupts it.
 * Interruptions follow one order: hold a chosen request at the store, wait until the state to be
 * tested is reached, stop or cancel, and only then release.
 */
import { randomBytes } from 'node:crypto';
import { cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import type { PluginSidecarTransferWireSlots } from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import { startPluginTestHost } from '#core/main/plugin-host/manager/testing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { canMount, SmallDisk } from '../../driver/small-disk.ts';
import { bearerOf, placeExecutionThread } from '../processes/host.ts';
import { HANDSHAKE } from '../processes/package.ts';
import { PATIENT } from '../processes/waiting.ts';
import { bundleFreight } from './package.ts';
import { startStore } from './store.ts';

vi.setConfig({ testTimeout: 90_000 });

const KEY = 'sesame-depot-key';
const PLACE = { connId: 'main', bucket: 'yard', key: 'crate.bin' };
const CONTENT = randomBytes(900_001);
/**
 * The states at which `end` stops watching. A final state that is not listed here would keep it
 * waiting until the test times out.
 */
const FINAL = ['succeeded', 'failed', 'cancelled', 'outcome-unknown'];

/** The whole host with the package switched on, its sidecar connected to a store, and a file to send. */
async function startFreight() {
  // The store comes first because the package is bundled for it, and the host in turn needs the
  // manifest of that bundle.
  const store = await startStore(KEY);
  const { folder: sample, manifest } = await bundleFreight(store);
  const started = await startPluginTestHost({ freight: manifest });
  const { api, host, shell } = started;
  // The package must lie in the user data folder before it is switched on below.
  cpSync(sample, path.join(host.userDataDirectory, 'plugins/freight'), { recursive: true });
  shell.answers.messageBox = () => 0;
  placeExecutionThread(host);
  await api.pluginsSetEnabled('freight', true);
  // The rows to grant come from one reading, but the digest and the generation are read afresh for
  // each decision, so that a grant which changes them cannot leave the next one with old values.
  for (const { capability } of (await api.pluginsPermissions('freight'))!.rows.filter(({ permitted }) => !permitted)) {
    const { packageDigest, generation } = (await api.pluginsPermissions('freight'))!;
    await api.pluginsPermissionDecide('freight', capability, 'grant', packageDigest, generation);
  }
  // The name ends in `main`, the same connection id that `connect` and `PLACE` use, and the value
  // is the key the store demands.
  await host.secrets.set('freight:depot:main', KEY, 'project');
  const bearer = await bearerOf(api, 'freight');
  const folder = makeFolder({});
  const source = path.join(folder, 'crate.bin');
  writeFileSync(source, CONTENT);

  // Sends one operation to the sidecar as JSON and returns its parsed answer. Starting transfers
  // does not go through here but through `begin`.
  const call = async (id: string, operation: string, payload: object) => {
    const request = { method: 'POST', timeoutMs: 30_000, body: JSON.stringify({ operation, payload }) } as const;
    return JSON.parse((await api.serviceSidecarCall(id, '/rpc', request, operation, bearer)).body);
  };
  // Starts a new sidecar on each call and opens the connection `main` in it. The check inside
  // makes a test fail here, and not later in a transfer, when the store cannot be reached. The id
  // returned is needed to begin transfers and to stop the sidecar.
  const connect = async (): Promise<string> => {
    const launch = { sidecar: 'carrier', sidecarHandshake: HANDSHAKE };
    const { id } = (await api.serviceStart('', [], launch, bearer)) as { id: string };
    const config = { endpoint: store.origin, secretKey: KEY };
    expect(await call(id, 'connect', { connId: 'main', config })).toEqual({ ok: true, value: { open: 'main' } });
    return id;
  };
  // The dialog's answer has to be set before the pick that opens it. What comes back is a slot
  // named `file` which holds what the host gave for the pick, not the path.
  const picked = async () => {
    shell.answers.openDialog = () => [source];
    return { file: { source: (await api.pickFileTarget(bearer))! } };
  };
  const target = async (destination: string) => {
    shell.answers.saveDialog = () => destination;
    return { file: { target: (await api.pickSaveTarget('crate.bin', bearer))! } };
  };
  // Returns as soon as the transfer has been started, without waiting for its end, so that a test
  // can step in while it runs.
  const begin = async (id: string, operation: string, slots: PluginSidecarTransferWireSlots) => {
    const { transfer } = await api.serviceSidecarTransferCreate(id, 'carrier', operation, PLACE, slots, bearer);
    await api.serviceSidecarTransferStart(transfer, 0, bearer);
    return transfer;
  };
  // Follows a transfer by handing back the revision last seen, until its state is final, and
  // returns that last snapshot.
  const end = async (transfer: string) => {
    let seen = await api.serviceSidecarTransferSnapshot(transfer, bearer);
    while (!FINAL.includes(seen.state)) {
      seen = await api.serviceSidecarTransferWatch(transfer, seen.revision, bearer);
    }
    return seen;
  };
  const journal = path.join(host.userDataDirectory, 'plugin-remote-staging.json');
  // Read from the disk each time, so the tests judge what the next start would find and not what
  // the host has in memory.
  const rows = (): { state: string; instance: string }[] => JSON.parse(readFileSync(journal, 'utf8')).rows;
  /** As if the application had ended instead: its next start finds another instance's rows. */
  const dieBehind = (): void => {
    const text = readFileSync(journal, 'utf8');
    // Only the owner of each row changes: `"instance":"x"` becomes `"instance":"ended"`, and the
    // rest of the text stays as the host wrote it.
    writeFileSync(journal, text.replaceAll(/"instance":"[^"]+"/g, '"instance":"ended"'));
  };
  // Names of unfinished downloads in the folder the files are saved to. An empty list means that
  // nothing was left beside the target.
  const left = () => readdirSync(folder).filter((name) => name.endsWith('.vorn-transfer'));
  return {
    ...started,
    store,
    bearer,
    folder,
    call,
    connect,
    picked,
    target,
    begin,
    end,
    rows,
    dieBehind,
    left,
    sample,
  };
}

it('a sidecar uploads a picked file in parts, and downloads it over another', async () => {
  const { api, bearer, store, folder, connect, picked, target, begin, end, rows, left } = await startFreight();
  const id = await connect();
  const sent = await end(await begin(id, 'put', await picked()));
  expect(sent).toMatchObject({ state: 'succeeded', transferredBytes: CONTENT.length, totalBytes: CONTENT.length });
  // The content went up in four parts, as the number at the end of the store's tag shows.
  expect(sent.result).toEqual({ etag: expect.stringMatching(/-4$/) });
  expect(store.objects.get('/yard/crate.bin')?.equals(CONTENT)).toBe(true);
  // A finished upload keeps neither a journal row nor an open upload at the store.
  expect([rows(), store.uploads.size]).toEqual([[], 0]);

  const destination = path.join(folder, 'old.bin');
  // The target exists with other content, so the download has to replace a file and not merely
  // create one.
  writeFileSync(destination, 'old');
  const transfer = await begin(id, 'get', await target(destination));
  const got = await end(transfer);
  expect(got).toMatchObject({ state: 'succeeded', achievedDurability: 'fsynced', transferredBytes: CONTENT.length });
  expect([readFileSync(destination).equals(CONTENT), left()]).toEqual([true, []]);
  await api.serviceSidecarTransferClose(transfer, bearer);
  await expect(api.serviceSidecarTransferSnapshot(transfer, bearer)).rejects.toThrow('transfer_ref_unknown');

  // With the object gone the store answers 404. The target still holds the content of the first
  // download, and the failed one must not touch it.
  store.objects.clear();
  const missing = await end(await begin(id, 'get', await target(destination)));
  expect([missing.state, missing.errorCode, left()]).toEqual(['failed', 'transfer_failed', []]);
  expect(readFileSync(destination).equals(CONTENT)).toBe(true);
});

it.runIf(canMount())('a full disk ends a download by a code, and keeps the old file', async () => {
  const { store, connect, target, begin, end } = await startFreight();
  const disk = new SmallDisk(path.join(makeFolder({}), 'disk'), 512);
  const destination = path.join(disk.folder, 'old.bin');
  writeFileSync(destination, 'old');
  // Put straight into the store, so that no upload is needed before the download.
  store.objects.set('/yard/crate.bin', CONTENT);
  const got = await end(await begin(await connect(), 'get', await target(destination)));
  expect([got.state, got.errorCode]).toEqual(['failed', 'transfer_disk_space']);
  // The listing proves that no partial file stays on the disk, and the text that the old file was
  // not cut short.
  expect([readdirSync(disk.folder), readFileSync(destination, 'utf8')]).toEqual([['old.bin'], 'old']);
});

it('a plain call reads a file by an address that its plugin never learns, and sends no private control', async () => {
  const { api, bearer, connect, picked } = await startFreight();
  const id = await connect();
  // Each question picks the file anew, so the three calls do not share one pick.
  const ask = async (operation: string, payload: object) => {
    const request = { method: 'POST', timeoutMs: 30_000, body: JSON.stringify({ operation, payload }) } as const;
    return api.serviceSidecarTransferCall(id, '/rpc', request, 'r', await picked(), bearer);
  };
  // The sidecar counted all 900,001 bytes, so it could read the file, yet the address in its
  // answer reaches the caller blotted out.
  expect(JSON.parse((await ask('count', {})).body).value).toEqual({ bytes: CONTENT.length, file: '[redacted]' });
  // The slot is called `file` too. A payload that brings its own `file` is refused instead of one
  // replacing the other.
  await expect(ask('count', { file: 1 })).rejects.toThrow('the payload already has file');
  await expect(ask('vorn.host.abort-recorded', {})).rejects.toThrow('sidecar_control_private');
});

it('what an ended application left staged forbids the removal until the kept sidecar has cleaned up', async () => {
  const { api, bearer, store, connect, picked, begin, rows, dieBehind } = await startFreight();
  const id = await connect();
  // Holding the third of four parts keeps the upload open at a known point, with two parts stored
  // and the completion not yet asked for.
  const release = store.hold((method, query) => method === 'PUT' && query.get('partNumber') === '3');
  await begin(id, 'put', await picked());
  await vi.waitFor(() => expect(store.uploads.get('upload-1')?.parts.size).toBe(2), PATIENT);
  // The sidecar is stopped before the release, or it could go on and finish the upload.
  await api.serviceStop(id, bearer);
  release();
  await vi.waitFor(() => expect(rows()).toMatchObject([{ state: 'cleanup-pending' }]), PATIENT);
  // A row of the running instance is not offered for cleaning up. The same row appears once
  // `dieBehind` has given it to an ended one.
  expect(await api.remoteStagingList()).toEqual([]);
  dieBehind();
  const [row] = await api.remoteStagingList();
  expect(row).toMatchObject({
    displayTarget: 'yard/crate.bin',
    state: 'cleanup-pending',
    retryStatus: 'recovery-launch',
    reconcileStatus: 'recovery-launch',
  });
  // The store's id for the upload must not stand in the journal as readable text.
  expect(JSON.stringify(rows())).not.toContain('upload-1');
  await expect(api.pluginsUninstall('freight', 'discard', 'discard')).rejects.toThrow('staging_cleanup_pending');
  // Reconciling only finds out how things stand, here that the upload is still staged. It is the
  // retry after it that aborts the upload and clears the row.
  expect(await api.remoteStagingReconcile(row!.transfer)).toBe('staged');
  expect(await api.remoteStagingRetry(row!.transfer)).toBe('aborted');
  expect([store.uploads.size, rows(), await api.remoteStagingList()]).toEqual([0, [], []]);
  expect(await api.pluginsUninstall('freight', 'discard', 'discard')).toBe(true);
});

it('an upload that was cut off while it was completed is proven whole later', async () => {
  const { api, bearer, store, connect, picked, begin, rows, dieBehind } = await startFreight();
  const id = await connect();
  // Holds the completion alone: the request that begins an upload carries `uploads` and no
  // `uploadId`.
  const release = store.hold((method, query) => method === 'POST' && query.has('uploadId'));
  await begin(id, 'put', await picked());
  await vi.waitFor(() => expect(rows()).toMatchObject([{ state: 'commit-pending' }]), PATIENT);
  // The journal says `commit-pending` before the request need have arrived. Stopping the sidecar
  // earlier could mean that the store never gets it.
  await vi.waitFor(() => expect(store.held()).toBe(true), PATIENT);
  await api.serviceStop(id, bearer);
  release();
  // The store already has the whole request, so it completes the upload although the sidecar that
  // asked is gone.
  await vi.waitFor(() => expect(store.objects.size).toBe(1), PATIENT);
  dieBehind();
  const [row] = await api.remoteStagingList();
  // An upload whose completion was asked for may already be whole, so it is not aborted.
  // Reconciling finds the object and settles the row as committed.
  expect(await api.remoteStagingRetry(row!.transfer)).toBe('not-abortable');
  expect(await api.remoteStagingReconcile(row!.transfer)).toBe('committed');
  expect(rows()).toEqual([]);
});

it('a package with a staged upload may be updated: the sidecar that staged it still cleans up', async () => {
  const { api, bearer, store, shell, connect, picked, begin, rows, dieBehind, sample } = await startFreight();
  const id = await connect();
  const release = store.hold((method) => method === 'PUT');
  await begin(id, 'put', await picked());
  await vi.waitFor(() => expect(rows()).toMatchObject([{ state: 'cleanup-pending' }]), PATIENT);
  await api.serviceStop(id, bearer);
  release();
  const next = path.join(makeFolder({}), 'freight');
  cpSync(sample, next, { recursive: true });
  const manifest = readFileSync(path.join(next, 'plugin.json'), 'utf8').replace('"1.0.0"', '"1.1.0"');
  writeFileSync(path.join(next, 'plugin.json'), manifest);
  // The new version's sidecar ends at once, so a cleanup that succeeds after the update can only
  // be the work of the older one that was kept.
  writeFileSync(path.join(next, 'sidecar.mjs'), 'process.exit(1);');
  shell.answers.openDialog = () => [next];
  // The update is refused while the staged row belongs to the running instance. After `dieBehind`
  // the same folder installs.
  await expect(api.pluginsInstallFolder()).rejects.toThrow('staging_cleanup_pending');
  dieBehind();
  await api.pluginsInstallFolder();
  const [row] = await api.remoteStagingList();
  expect(row?.retryStatus).toBe('recovery-launch');
  expect(await api.remoteStagingRetry(row!.transfer)).toBe('aborted');
  expect([store.uploads.size, rows()]).toEqual([0, []]);
});

it('a fresh sidecar that opens the same connection cleans up by itself', async () => {
  const { api, bearer, store, connect, picked, begin, rows, dieBehind } = await startFreight();
  const id = await connect();
  const release = store.hold((method) => method === 'PUT');
  await begin(id, 'put', await picked());
  await vi.waitFor(() => expect(rows()).toMatchObject([{ state: 'cleanup-pending' }]), PATIENT);
  await api.serviceStop(id, bearer);
  release();
  dieBehind();
  // Nothing asks for a retry here. Opening the connection `main` again is enough to abort the
  // upload and clear the row.
  await connect();
  await vi.waitFor(() => expect([store.uploads.size, rows()]).toEqual([0, []]), PATIENT);
});

it('a cancelled upload leaves neither a stage nor a row', async () => {
  const { api, bearer, store, connect, picked, begin, end, rows } = await startFreight();
  const id = await connect();
  const release = store.hold((method, query) => method === 'PUT' && query.get('partNumber') === '2');
  const transfer = await begin(id, 'put', await picked());
  await vi.waitFor(() => expect(store.uploads.get('upload-1')?.parts.size).toBe(1), PATIENT);
  // The cancel is answered before the second part is released, so the upload cannot run to its end
  // first.
  await api.serviceSidecarTransferCancel(transfer, bearer);
  release();
  expect((await end(transfer)).state).toBe('cancelled');
  expect([store.uploads.size, rows()]).toEqual([0, []]);
});
