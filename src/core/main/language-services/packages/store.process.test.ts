/*
 * Drives package installation on real temporary folders, from a single chunk written to a file up
 * to a whole language host and killed child processes. Archives are built in memory, and a `fetch`
 * function answers in place of the network. The two archives hold the same files with different
 * text, so reading a file tells which installation is in place. Many tests then check that the
 * store's working folders are empty, since anything left there would outlive the installation that
 * made it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, globSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { InstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { bundled } from '#test/bundled.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { startLanguageHost } from '../testing/language-host.ts';
import type { Fetch, PackageCatalog, PackageTarget } from './contract.ts';
import { LspPackageDownloader, writeChunk } from './downloader.ts';
import { createDeveloperToolAcquirePort } from './hosts.ts';
import { type InstallationStoreOptions, LspPackageInstallationStore } from './installation-store.ts';
import { PackageAcquisitionLeaseStore } from './leases.ts';
import { LspPackageManager } from './manager.ts';
import { serving, tarFixture, targetOf } from './testing.ts';

/**
 * Both files carry the same text, so a tree mixed from two archives would show.
 */
const archiveOf = (content: string) => tarFixture(['run.js', 'lib/a.js'].map((name) => ({ name, content })));
const OLD = await archiveOf('old');
const NEW = await archiveOf('new');
const VERSION = { version: '1.0' };
/**
 * No catalogue here names this machine. It gets the `any` target, yet its own name `os-cpu`
 * becomes the folder.
 */
const MACHINE = { platform: 'os', arch: 'cpu' };
const SCOPE = { packageId: 'tool', ...VERSION, target: 'os-cpu' };

function catalogOf(target: PackageTarget): PackageCatalog {
  return { schemaVersion: 1, packages: { tool: { ...VERSION, targets: { any: target } } } };
}

/**
 * What is still in the store's working folders. A folder that was never made counts as empty, and
 * installed packages are not looked at.
 */
const leftovers = (storeRoot: string): string[] =>
  ['downloads', '.staging', '.acquisition-leases']
    .filter((name) => existsSync(join(storeRoot, name)))
    .flatMap((name) => readdirSync(join(storeRoot, name)));
const textIn = (root: string, name = 'run.js'): string => readFileSync(join(root, name), 'utf8');

test('a server installs behind its dependency, once for two instances, and again when its payload is damaged', async () => {
  const storeRoot = temporaryFolder();
  // The two depend on each other, so the closure has to end despite the circle. The package asked
  // for comes last, because the manager returns the last installation.
  const packages = {
    base: { ...VERSION, dependencies: ['tool'], targets: { any: targetOf(OLD) } },
    tool: { ...VERSION, dependencies: ['base'], targets: { any: targetOf(NEW, { requiredPaths: ['run.js'] }) } },
  };
  const catalog = { schemaVersion: 1, packages, servers: { server: { packageId: 'tool' } } } as const;
  const fetch = vi.fn<Fetch>(serving(OLD, NEW));
  const instance = () => new LspPackageManager({ catalog, storeRoot, fetch, ...MACHINE });
  // The two managers share no memory, just the store on disk. Two fetches in all, not four, show
  // that one waited and then used what the other had installed.
  const [installed, same] = await Promise.all([instance(), instance()].map((each) => each.ensureInstalled('server')));
  expect(same).toEqual(installed);
  expect(installed).toMatchObject({ ...SCOPE, root: join(storeRoot, 'packages/tool/1.0/os-cpu/payload') });
  expect(fetch.mock.calls.map(([url]) => url)).toEqual([targetOf(OLD).url, targetOf(NEW).url]);

  // This is a required path of `tool`, so its installation no longer counts as valid. `base` is
  // untouched and answers from the store.
  rmSync(join(installed!.root, 'run.js'));
  const told: InstallProgress[] = [];
  await instance().ensureInstalled('server', (progress) => told.push(progress));
  expect(told.map((progress) => Object.values(progress).join(' '))).toEqual([
    'server base checking',
    'server base ready cached',
    'server tool checking',
    `server tool downloading 0 ${NEW.length}`,
    `server tool downloading ${NEW.length} ${NEW.length}`,
    'server tool installing',
    'server tool ready',
  ]);
  expect(textIn(installed!.root)).toBe('new');
  expect([leftovers(storeRoot), readdirSync(join(storeRoot, 'packages/tool/1.0'))]).toEqual([[], ['os-cpu']]);
});

/**
 * Answers are made by functions because a response's body can be read just once, and a circle asks
 * again and again.
 */
const redirect = (location: string) => () => new Response(null, { status: 302, headers: { location } });
const body = (bytes: Uint8Array) => () => new Response(new Uint8Array(bytes));

// The changed byte keeps the length, so the digest has to catch it. The stream without end repeats
// the archive at each pull, so the download has to stop by itself once it has too much.
test.each([
  ['INTEGRITY_FAILED', 'a changed byte', body(NEW.with(4, 1))],
  ['INTEGRITY_FAILED', 'a byte less', body(NEW.subarray(0, -1))],
  ['INTEGRITY_FAILED', 'no end', () => new Response(new ReadableStream({ pull: (stream) => stream.enqueue(NEW) }))],
  ['DOWNLOAD_FAILED', 'silence', () => new Response(new ReadableStream())],
  ['DOWNLOAD_FAILED', 'a circle', redirect('/again')],
  ['INSECURE_URL', 'a way to plain HTTP', redirect('http://packages.invalid/')],
])('%s for %s, and nothing is unpacked', async (code, name, answer) => {
  const storeRoot = temporaryFolder();
  // The case of silence has to sit out the timeout, so it gets a short one.
  const downloadTimeoutMs = name === 'silence' ? 50 : undefined;
  const options = { catalog: catalogOf(targetOf(NEW)), storeRoot, fetch: async () => answer(), downloadTimeoutMs };
  const told: InstallProgress[] = [];
  const installing = new LspPackageManager(options).ensureInstalled('tool', (progress) => told.push(progress));
  await expect(installing).rejects.toMatchObject({ code: `VORN_LSP_${code}` });
  expect(told.at(-1)).toMatchObject({ state: 'error', detail: expect.stringContaining(code) as string });
  // Neither `packages` nor `.staging` was created, so the failure came before any unpacking.
  expect([readdirSync(storeRoot).toSorted(), leftovers(storeRoot)]).toEqual([['.acquisition-leases', 'downloads'], []]);
});

test('a download is shared, and ends with the last who waits for it', async () => {
  const storeRoot = temporaryFolder();
  const streams: TransformStream<Uint8Array, Uint8Array>[] = [];
  // `push` returns the new length, so the index is that of the stream just added. The test feeds
  // the body through its writable side, and the number of streams is the number of fetches.
  const fetch = async () => new Response(streams[streams.push(new TransformStream()) - 1]!.readable);
  const downloader = new LspPackageDownloader({ storeRoot, fetch });
  const ask = () => {
    const cancellation = new AbortController();
    return {
      cancel: () => cancellation.abort(),
      file: downloader.artifact(targetOf(NEW), undefined, cancellation.signal),
    };
  };
  const alone = ask();
  // Cancelling before the fetch has begun would not show that a running download is ended.
  await expect.poll(() => streams.length).toBe(1);
  alone.cancel();
  await expect(alone.file).rejects.toMatchObject({ name: 'AbortError' });
  expect(leftovers(storeRoot)).toEqual([]);

  // Both ask before one leaves. The second stream serves the two of them, and it must outlive the
  // one who cancels.
  const [leaving, staying] = [ask(), ask()];
  leaving.cancel();
  await expect(leaving.file).rejects.toMatchObject({ name: 'AbortError' });
  await expect.poll(() => streams.length).toBe(2);
  // `pipeTo` also closes the writable side, which ends the response's body.
  await new Blob([new Uint8Array(NEW)]).stream().pipeTo(streams[1]!.writable);
  expect(readFileSync(await staying.file)).toEqual(NEW);
});

test('a short write goes on behind itself, and an empty one fails', async () => {
  const positions: number[] = [];
  // `push` returns 1, 2 and 3, so the writes report 2, 1 and 0 bytes. From position 10 the next
  // ones start at 12 and 13, and the third, which wrote nothing, has to fail instead of being
  // repeated for ever.
  const write = async (_: Uint8Array, __: number, ___: number, at: number) => ({
    bytesWritten: 3 - positions.push(at),
  });
  await expect(writeChunk({ write }, new Uint8Array(9), 10)).rejects.toThrow('Could not write LSP package download');
  expect(positions).toEqual([10, 12, 13]);
});

/**
 * A store that holds the old archive, and a function to install another over it. Each call makes
 * its own store object and archive file, so calls share nothing but the disk. The version stays
 * the same, so a new archive replaces the old one in the same folder. The options given here apply
 * to the first installation alone.
 */
async function storeWithOld(options: Partial<InstallationStoreOptions> = {}) {
  const storeRoot = temporaryFolder();
  const install = (bytes: Buffer, given: typeof options = {}, signal?: AbortSignal, rest?: Partial<PackageTarget>) => {
    const archive = join(temporaryFolder(), 'archive');
    writeFileSync(archive, bytes);
    const store = new LspPackageInstallationStore({ storeRoot, target: 'os-cpu', ...given });
    return store.install('tool', VERSION, targetOf(bytes, rest), archive, { signal });
  };
  const { root } = await install(OLD, options);
  return { storeRoot, root, install };
}

test('a replacement that fails or is cancelled gives the former installation back', async () => {
  const { root, install, storeRoot } = await storeWithOld();
  // Refuses the renames whose source is meant, and does the others for real.
  const failing = (isMeant: (from: string) => boolean) => ({
    rename: (from: string, to: string) => (isMeant(from) ? Promise.reject(new Error('disk')) : rename(from, to)),
  });
  await expect(
    install(
      NEW,
      failing((from) => from.includes('.staging')),
    ),
  ).rejects.toThrow('disk');
  const late = new AbortController();
  // Aborts once the rename out of staging is done, so the new tree is already in place when the
  // cancellation is noticed and has to be taken back.
  const cancelling = (from: string, to: string) =>
    rename(from, to).then(() => (from.includes('.staging') ? late.abort() : undefined));
  await expect(install(NEW, { rename: cancelling }, late.signal)).rejects.toMatchObject({ name: 'AbortError' });
  await expect(install(NEW, {}, undefined, { requiredPaths: ['gone'] })).rejects.toThrow('path is missing: gone');
  // Checked once after all three failures: old text, empty working folders, and no set-aside copy
  // beside the target's folder.
  expect([textIn(root), leftovers(storeRoot), readdirSync(join(root, '../..'))]).toEqual(['old', [], ['os-cpu']]);

  // Here the way back is refused too, so the former installation can't be restored, and the error
  // has its own code. It comes last because the store is not intact afterwards.
  const hopeless = install(
    NEW,
    failing((from) => /\.staging|\.rollback/.test(from)),
  );
  await expect(hopeless).rejects.toMatchObject({ code: 'VORN_LSP_INSTALL_ROLLBACK_FAILED' });
});

test('of two publishers the loser answers the winner’s installation', async () => {
  const { root, install, storeRoot } = await storeWithOld();
  // Lets a complete installation of the same archive slip in just before the rename out of
  // staging, which then finds its destination taken. The inner call uses the real rename, so it
  // doesn't call itself again.
  const overtaken = async (from: string, to: string) => {
    if (from.includes('.staging')) await install(NEW);
    await rename(from, to);
  };
  expect((await install(NEW, { rename: overtaken })).root).toBe(root);
  expect([textIn(root), leftovers(storeRoot), readdirSync(join(root, '../..'))]).toEqual(['new', [], ['os-cpu']]);
});

test('the manifest template replaces a link of that name, and is not written through it', async () => {
  const { install } = await storeWithOld();
  // Had the manifest been written through this link, `run.js` would hold the JSON instead of its
  // own text.
  const link = { name: 'manifest.json', type: 'symlink', linkname: 'run.js' } as const;
  const bytes = await tarFixture([{ name: 'run.js', content: 'new' }, link]);
  const { root } = await install(bytes, {}, undefined, { optionalSymlinkPaths: [link.name] });
  expect([textIn(root), textIn(root, link.name)]).toEqual(['new', '{\n  "made": "here"\n}\n']);
});

test('a developer tool is installed with its manifest, and answers the digest of its marker', async () => {
  const acquire = createDeveloperToolAcquirePort({ storeRoot: temporaryFolder(), target: 'a-b', fetch: serving(NEW) });
  const limits = { maxEntries: 5, maxUnpackedSize: 99, requiredPaths: ['run.js'] };
  const { root, markerSha256 } = await acquire({ ...targetOf(NEW), ...limits, packageId: 'tool', ...VERSION });
  expect(markerSha256).toBe(targetOf(NEW).sha256);
  expect(JSON.parse(textIn(root, 'manifest.json'))).toEqual({ kind: 'developer-tool', packageId: 'tool', ...VERSION });
});

test('a lease is waited for while it beats, and taken from a silent holder, who then leaves it alone', async () => {
  // Time moves just when the test or a pause moves it, so minutes pass without any waiting.
  let time = 1_000_000;
  const pauses: number[] = [];
  const wait = async (milliseconds: number) => void (pauses.push(milliseconds), (time += milliseconds));
  const settings = { heartbeatMs: 400_000, staleMs: 900_000, pollMs: 40, maxWaitMs: 100, now: () => time, wait };
  const leases = new PackageAcquisitionLeaseStore({ storeRoot: temporaryFolder(), ...settings });
  const first = await leases.acquire(SCOPE);
  await expect(leases.acquire(SCOPE)).rejects.toThrow('Timed out waiting for package acquisition: tool@1.0 (os-cpu)');
  // The last pause is cut to what is left of the 100 ms: 40 + 40 + 20.
  expect(pauses).toEqual([40, 40, 20]);
  await first.heartbeat();
  time += settings.staleMs;
  // The holder last beat at 1,000,100, so its age is now exactly 900,000, which is not yet stale.
  // This fresh file bears another owner's name. If it counted as a beat, the takeover one
  // millisecond later would fail.
  writeFileSync(join(leases.leasePath(SCOPE), `heartbeat.other.${time}.id.json`), '');
  expect(await leases.takeOverIfStale(SCOPE)).toBe(false);
  time += 1;
  const heir = await leases.acquire(SCOPE);
  expect([first.recoveredStale, heir.recoveredStale]).toEqual([false, true]);
  // The former holder learns that it lost the lease and must not delete it, as the folder now
  // belongs to the heir, whose own release still has to work.
  await expect(first.release()).rejects.toMatchObject({ code: 'VORN_LSP_ACQUISITION_LOST' });
  await heir.release();
  expect(existsSync(leases.leasePath(SCOPE))).toBe(false);
});

test('a quit during a download leaves no lease for the next start to wait for', async () => {
  const file = join(temporaryFolder(), 'catalog.json');
  const ruff = { ...VERSION, targets: { any: targetOf(NEW) } };
  writeFileSync(file, JSON.stringify({ schemaVersion: 1, packages: { ruff } }));
  vi.stubEnv('VORN_LSP_CATALOG', file);
  onTestFinished(() => void vi.unstubAllEnvs());
  const server = { id: 'ruff', command: 'ruff', args: [], extensions: ['py'], enabled: true };
  const { api, documentOf, fetch, home, quit } = await startLanguageHost([server]);
  // The body never brings a byte, so the download is still open when the host quits.
  fetch.mockResolvedValue(new Response(new ReadableStream()));
  api.lspOpen(documentOf('a.py', '')).catch(() => {});
  const storeRoot = join(home, '.config/Vorn/LanguageServers/managed');
  // The unfinished download and its lease. Quitting before both exist would prove nothing.
  await expect.poll(() => leftovers(storeRoot)).toHaveLength(2);
  await quit();
  expect(leftovers(storeRoot)).toEqual([]);
});

/** Installs, and is killed before the step of that number that changes the disk. */
const DYING_INSTALLER = `
import files from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
const { options, bytes, step, manager } = JSON.parse(process.argv[1]);
let steps = 0;
for (const name of ['mkdtemp', 'open', 'writeFile', 'rename', 'rm']) {
  const real = files[name];
  files[name] = (...args) => (steps++ === step && process.kill(process.pid, 'SIGKILL'), real(...args));
}
syncBuiltinESMExports();
const { LspPackageManager } = await import(manager);
await new LspPackageManager({ ...options, fetch: async () => new Response(Buffer.from(bytes)) }).ensureInstalled('tool');
`;

// Each round starts from a fresh store with the old archive and kills a child one disk step later
// than the round before. The first child that runs out of steps exits normally, and that ends the
// loop, so the number of steps need not be known here.
test(
  'a kill at any step leaves a whole installation or none, and the next instance finishes',
  { timeout: 180_000 },
  async () => {
    const manager = bundled(new URL('manager.ts', import.meta.url)).href;
    const seen = new Set<string>();
    for (let step = 0, isKilled = true; isKilled; step += 1) {
      const { storeRoot, root } = await storeWithOld();
      const options = { storeRoot, catalog: catalogOf(targetOf(NEW)), ...MACHINE };
      // JSON has no binary form, so the archive travels as an array of numbers.
      const input = JSON.stringify({ options, bytes: [...NEW], step, manager });
      const child = spawn(process.execPath, ['--input-type=module', '-e', DYING_INSTALLER, input], {
        stdio: 'inherit',
      });
      const [code] = (await once(child, 'exit')) as [number | null];
      // Node gives a null code for a process that a signal ended. An installer that fails by
      // itself exits with another code than 0 and must fail the test, not end the loop as if it
      // had finished.
      isKilled = code === null;
      expect(code ?? 0).toBe(0);

      const store = new LspPackageInstallationStore({ storeRoot, target: 'os-cpu' });
      // Each target carries the digest of its own archive, so at most one of the two accepts what
      // is on disk.
      const valid = await Promise.all(
        [OLD, NEW].map((bytes) => store.readValidInstallation('tool', VERSION, targetOf(bytes))),
      );
      const state = valid[0] ? 'old' : valid[1] ? 'new' : 'none';
      seen.add(state);
      const texts = globSync('**/*.js', { cwd: root }).map((name) => textIn(root, name));
      // Both files must match the installation that was found valid. With none valid, not even a
      // part of one may lie at its place.
      expect(texts).toEqual(state === 'none' ? [] : [state, state]);

      // The killed child may have left a lease. A clock one minute ahead puts its last beat beyond
      // the 20 seconds after which a lease is stale, so it is taken over at once.
      const acquisitionLease = { now: () => Date.now() + 60_000 };
      await new LspPackageManager({ ...options, acquisitionLease, fetch: serving(NEW) }).ensureInstalled('tool');
      expect(textIn(root)).toBe('new');
      // A valid new installation is answered from the store. In the other two states the next
      // instance really installs, and has to clear away what the killed one left.
      if (state !== 'new') expect(leftovers(storeRoot)).toEqual([]);
    }
    // A set keeps the order of first appearance. All three states must occur, so some kill did
    // fall between moving the old tree away and putting the new one in place.
    expect([...seen]).toEqual(['old', 'none', 'new']);
  },
);
