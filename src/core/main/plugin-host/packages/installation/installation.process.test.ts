/*
 * Drives whole installations through the plugin API of a test host, with real package folders,
 * zips and journals on disk. A shared helper answers the file picker and the message boxes, and
 * reads back the plugins folder, so each test can compare files, listing and leftover working
 * folders. The tests go from plain installs over refusals and failures in the middle of an update
 * to other instances, going back and health. Many of them check the state after a refusal as well
 * as the error, because a failed change must leave the old package usable.
 */
import fs, {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { MessageBoxOptions } from '#contracts/shared/shell/index.ts';
import { canMount, SmallDisk } from '#test/driver/small-disk.ts';
import { apiOf } from '../../../bootstrap/testing.ts';
import { holdCrossProcessFilesSync } from '../../../filesystem/durable/file-lease.ts';
import { tryTakeLease } from '../../../filesystem/durable/lease-file.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { startPluginTestHost } from '../../manager/testing.ts';
import { QUOTA_LEASE } from '../admission/cache/storage/layout.ts';
import { put } from '../removal/testing.ts';
import { pluginInstallJournalPath } from './journal/document.ts';
import { filesOf, versionOf, zipOf } from './testing.ts';

/**
 * Makes the installer show its permission question; packages without it are installed here
 * unasked.
 */
const ASKS = { capabilities: ['secrets'] };
/**
 * Raises the storage schema from 1 to 2, which makes an update migrate data and therefore warn
 * first.
 */
const SCHEMA_2 = {
  dataSchema: { versions: { storage: 2 }, migrations: [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }] },
};

/**
 * Starts a host and adds shortcuts. Packages passed in are in place from the start, at version
 * 1.0.0.
 */
async function start(packages: Parameters<typeof startPluginTestHost>[0] = {}, commandLine?: string[]) {
  const started = await startPluginTestHost(packages, commandLine);
  const { shell, api, host } = started;
  const asked: MessageBoxOptions[] = [];
  const answer = (button: number): void => {
    // Records the question and returns the index of the button: 0 agrees, 1 declines. The choice
    // stands until answer is called again.
    shell.answers.messageBox = (options) => (asked.push(options), button);
  };
  answer(0);
  const plugins = path.join(host.userDataDirectory, 'plugins');
  // Null stands for a person who closes the picker without choosing.
  const pick = (picked: string | null): void => void (shell.answers.openDialog = () => (picked ? [picked] : null));
  return {
    ...started,
    asked,
    answer,
    // The picker's answer has to be set before the call, since the API opens the dialog itself.
    zip: (file: string | null) => (pick(file), api.pluginsInstallZip()),
    folder: (folder: string | null) => (pick(folder), api.pluginsInstallFolder()),
    /** A working folder shows as its ending. */
    folders: () => (existsSync(plugins) ? readdirSync(plugins) : []).map((name) => path.extname(name) || name).sort(),
    installed: (id: string) => filesOf(path.join(plugins, id)),
    // A package with an error shows that error in place of its version, so comparing with 'notes
    // 1.0.0' also rules out errors.
    listed: async () => (await api.pluginsList()).map((one) => `${one.id} ${one.error ?? one.manifest?.version}`),
    plugins,
  };
}

it('installs and updates while something else keeps changing the package cache', async () => {
  const host = await start();
  const cacheRoot = path.join(host.host.userDataDirectory, 'plugin-package-cache');
  mkdirSync(cacheRoot, { recursive: true, mode: 0o700 });
  // Every 35 ms this tries to take the cache's quota lease and, if it gets it, keeps it for 25 ms.
  // The installer therefore often finds it taken and has to wait its turn.
  const others = setInterval(() => {
    const lease = tryTakeLease(path.join(cacheRoot, QUOTA_LEASE));
    if (lease) setTimeout(() => lease.release(), 25);
  }, 35);
  onTestFinished(() => clearInterval(others));
  // One install and three updates, as a single one might slip through between two leases.
  for (const version of ['1.0.0', '2.0.0', '3.0.0', '4.0.0']) {
    expect(await host.folder(versionOf('notes', version))).toMatchObject({ manifest: { version } });
  }
});

it.each(['zip', 'folder'] as const)('installs and updates from a %s, and asks for the permissions', async (road) => {
  const host = await start();
  // The zip has its files under one folder, which the installer must see through. Two levels, as
  // in 'two/deep/', are refused in a later test.
  const install = (folder: string) => host[road](road === 'zip' ? zipOf(filesOf(folder), 'wrapped/') : folder);
  const generations: number[] = [];
  host.api.onPluginsChanged(({ generation }) => generations.push(generation));
  expect(await host[road](null)).toBeNull();

  // A new plugin starts switched off even after consent. The update below keeps it switched on.
  expect(await install(versionOf('notes', '1.0.0', ASKS))).toMatchObject({ id: 'notes', enabled: false });
  expect(host.asked).toHaveLength(1);
  await host.api.pluginsSetEnabled('notes', true);
  await host.api.pluginsRuntimeList();

  const next = versionOf('notes', '2.0.0', ASKS);
  // Forgets the phases so far, so that the list compared below belongs to the update alone.
  host.phases.length = 0;
  expect(await install(next)).toMatchObject({ enabled: true, manifest: { version: '2.0.0' } });
  expect(host.installed('notes')).toEqual(filesOf(next));
  expect(await host.listed()).toEqual(['notes 2.0.0']);
  expect(host.phases).toEqual(['presence notes', 'draining notes', 'released notes']);
  // The '.old' folder is the replaced version, kept so that a person can still go back.
  expect(host.folders()).toEqual(['.old', 'notes']);
  expect((await host.pluginHost()).manager.allows('notes', 'secrets')).toBe(true);
  // Several events may carry one generation, so only the distinct values and their order count.
  expect([...new Set(generations)]).toEqual([1, 2]);
  expect(host.events().filter(({ code }) => /^(?:plugin_install|package)_/.test(code))).toEqual([]);
});

it('looks at the many files of a package in many turns, so that the host goes on meanwhile', async () => {
  const host = await start();
  const names = Array.from({ length: 200 }, (_, index) => `data/${index}.txt`);
  // Kept to be called by the counting version and to be put back at the end.
  const { lstatSync } = fs;
  let [looks, most, isDone] = [0, 0, false];
  fs.lstatSync = ((...asked: Parameters<typeof lstatSync>) => ((looks += 1), lstatSync(...asked))) as typeof lstatSync;
  // Named imports of node:fs keep the old function until this call copies the changed one to them.
  // Without it, looks from modules that import lstatSync by name wouldn't be counted.
  syncBuiltinESMExports();
  onTestFinished(() => {
    isDone = true;
    fs.lstatSync = lstatSync;
    syncBuiltinESMExports();
  });
  // Notes how many looks fell between two turns of the event loop and starts again from zero. A
  // long stretch without a pause shows as one high number.
  async function countTurns(): Promise<void> {
    for (; !isDone; looks = 0) {
      await nextTurn();
      most = Math.max(most, looks);
    }
  }
  // Not awaited, because it runs beside the installs and ends only when the cleanup sets isDone.
  void countTurns();
  for (const version of ['1.0.0', '2.0.0', '3.0.0']) {
    const folder = versionOf('notes', version, { build: { packageData: ['data/note.txt', ...names] } });
    for (const name of names) put(path.join(folder, name), version);
    expect(await host.folder(folder)).toMatchObject({ manifest: { version } });
    await host.api.pluginsSetEnabled('notes', true);
    await host.api.pluginsRuntimeList();
  }
  // The version before the last goes, with its generation.
  await expect.poll(host.folders).toEqual(['.old', 'notes']);
  // Proves that the counter was really in the path; a count of zero would pass the next check for
  // nothing.
  expect(most).toBeGreaterThan(0);
  // With 200 extra files, fewer than 400 looks may fall into one turn.
  expect(most).toBeLessThan(2 * names.length);
});

it('refuses a bad package with one sentence, and changes nothing', async () => {
  const host = await start();
  const good = filesOf(versionOf('notes', '1.0.0'));
  const linked = versionOf('notes', '1.0.0');
  symlinkSync('/etc/passwd', path.join(linked, 'link'));
  const extra = versionOf('notes', '1.0.0');
  // Lies in the folder but isn't named by plugin.json, so the contents don't match.
  writeFileSync(path.join(extra, 'stray.txt'), '');
  // Each case pairs an install with the sentence it must fail with. The manifest that is too large
  // consists of 9 << 20, or 9,437,184, spaces, so size has to be reported and not bad JSON.
  const cases: [() => Promise<unknown>, RegExp][] = [
    [() => host.zip(zipOf(good, 'two/deep/')), /no plugin.json at its top/],
    [() => host.zip(zipOf({ ...good, '../out': '' })), /\.\.\/out/],
    [() => host.zip(zipOf({ ...good, 'plugin.json': '{' })), /plugin.json can’t be read/],
    [() => host.zip(zipOf({ ...good, 'plugin.json': ' '.repeat(9 << 20) })), /too large/],
    [() => host.zip(zipOf({ ...good, 'stray.txt': '' })), /don’t match its plugin.json/],
    [() => host.zip(zipOf({ ...good, 'main.js': 'import "fs"' })), /import/],
    [() => host.folder(path.join(extra, 'data')), /no plugin.json at its top/],
    [() => host.folder(extra), /don’t match its plugin.json/],
    [() => host.folder(linked), /link/],
  ];
  for (const [install, sentence] of cases) {
    await expect(install()).rejects.toThrow(sentence);
    // Empty also means that no working folder was left behind, as those would show by their
    // ending.
    expect(host.folders()).toEqual([]);
  }
  host.answer(1);
  // Declining a first install isn't an error: it answers null. Declining the migration of an
  // update throws, as the next test shows.
  expect([await host.folder(versionOf('notes', '1.0.0', ASKS)), host.folders()]).toEqual([null, []]);
  // An otherwise good package is refused here solely because its id counts as built in.
  vi.spyOn((await host.pluginHost()).manager, 'isBuiltin').mockReturnValue(true);
  await expect(host.zip(zipOf(good))).rejects.toThrow('comes with Vorn');
});

it('keeps the old version able to run when an update is declined, breaks a consumer or fails in place', async () => {
  const host = await start({ notes: {}, reader: {} });
  const { manager } = await host.pluginHost();
  const before = host.installed('notes');
  // Run after each failure. The folder list shows that neither a half-made package nor a retained
  // '.old' remains.
  const expectOld = async (): Promise<void> => {
    expect(host.installed('notes')).toEqual(before);
    expect(host.folders()).toEqual(['notes', 'reader']);
    expect(await host.listed()).toEqual(['notes 1.0.0', 'reader 1.0.0']);
  };

  // Gives the plugin some data in this window's project, so that there is something to migrate.
  put(
    path.join(
      host.host.contexts.run(host.page, () => manager.pluginDataDir('notes')),
      'note.txt',
    ),
    'to be migrated',
  );
  host.answer(1);
  await expect(host.folder(versionOf('notes', '2.0.0', SCHEMA_2))).rejects.toThrow('was cancelled');
  expect(host.asked.at(-1)).toMatchObject({ type: 'warning', detail: expect.stringContaining('• The data of notes') });
  await expectOld();

  // No installed package may declare services, so the manifests only say so here.
  const declared = vi.spyOn(manager, 'declarationManifest').mockImplementation((id) => {
    const services = { [id === 'notes' ? 'provides' : 'requires']: [{ name: 'notes.search', version: 1 }] };
    return { ...manager.readManifest(id)!, services };
  });
  await expect(host.folder(versionOf('notes', '2.0.0'))).rejects.toThrow('require: reader');
  // Taken back first, so that the checks and the next case see the real manifests.
  declared.mockRestore();
  await expectOld();

  // Throws when the reviewed permissions are to be recorded, which is late in the update. The old
  // package has to come back from there, and the last phase must say that nothing was committed.
  const commit = (): never => expect.unreachable('not recorded');
  vi.spyOn(manager, 'reviewPermissions').mockResolvedValueOnce({ validate: async () => 'new', commit });
  await expect(host.folder(versionOf('notes', '2.0.0'))).rejects.toThrow('not recorded');
  expect(host.phases.at(-1)).toContain('(not committed)');
  await expectOld();
});

it('asks before it migrates the data of a project in another window', async () => {
  const host = await start({ notes: {} });
  const { manager } = await host.pluginHost();
  // The data lies only in this second window's project, while the update is started from the
  // first.
  const other = host.openWindow(temporaryFolder());
  const data = host.host.contexts.run(other, () => manager.pluginDataDir('notes'));
  put(path.join(data, 'note.txt'), 'to be migrated');
  host.answer(1);
  await expect(host.folder(versionOf('notes', '2.0.0', SCHEMA_2))).rejects.toThrow('was cancelled');
  expect(host.asked.at(-1)).toMatchObject({ detail: expect.stringContaining('• The data of notes') });
});

it('brings the old version back by itself when the new one fails to start', async () => {
  const host = await start();
  const old = versionOf('notes', '1.0.0');
  await host.folder(old);
  await host.api.pluginsSetEnabled('notes', true);
  const page = host.openWindow();
  const window = apiOf(page);
  // This window plays a plugin runtime. On release it reports notes as ready only if the files in
  // place are those of 1.0.0, so version 2.0.0 always fails and the restored one passes.
  window.onPluginsQuiesce(({ opId, phase }) => {
    const resumed = host.installed('notes')['data/note.txt'] === '1.0.0' ? 'ready' : 'failed';
    // Phases other than 'released' are acknowledged without results. A rejected acknowledgement is
    // ignored, as it would otherwise end the test as an unhandled rejection.
    void window.pluginsQuiesceAck(opId, phase, phase === 'released' ? { notes: resumed } : {}).catch(() => {});
  });
  await window.pluginsRuntimeList();

  // The install itself succeeds; the failed start becomes known later, so the return to 1.0.0 has
  // to be waited for.
  await host.folder(versionOf('notes', '2.0.0'));
  await vi.waitFor(() => expect([host.installed('notes'), host.folders()]).toEqual([filesOf(old), ['notes']]), 20_000);
  expect(await host.listed()).toEqual(['notes 1.0.0']);
});

it('mends a package that was changed on disk by an update', async () => {
  const host = await start();
  await host.folder(versionOf('notes', '1.0.0'));
  // One brace too many makes the manifest invalid JSON.
  appendFileSync(path.join(host.plugins, 'notes/plugin.json'), '}');
  // Drops what the manager remembers of the package, so that it meets the changed file and not its
  // cached state.
  (await host.pluginHost()).manager.packageRuntimeCache.forget('notes');
  await host.folder(versionOf('notes', '1.0.1'));
  expect(await host.listed()).toEqual(['notes 1.0.1']);
});

it.skipIf(!canMount())('keeps the old version when the disk is full', async () => {
  const host = await start();
  const disk = new SmallDisk(host.plugins, 256);
  const old = versionOf('notes', '1.0.0');
  await host.folder(old);
  // The old version is in place before the room runs out; both roads must then fail.
  disk.fill();
  const next = versionOf('notes', '2.0.0');
  await expect(host.zip(zipOf(filesOf(next)))).rejects.toThrow('not enough room');
  await expect(host.folder(next)).rejects.toThrow('not enough room');
  // Besides the filler file only the old package is there, so the failed attempts removed their
  // working folders.
  expect([host.folders(), host.installed('notes')]).toEqual([['fill', 'notes'], filesOf(old)]);
  expect(await host.listed()).toEqual(['notes 1.0.0']);
});

it('never writes over a damaged journal: changes stop, listing and switching go on', async () => {
  const host = await start({ notes: {} });
  const journal = pluginInstallJournalPath(host.host.userDataDirectory);
  // Cut off before its closing brace, so it can't be parsed.
  writeFileSync(journal, '{"schemaVersion": 1');
  await expect(host.folder(versionOf('other', '1.0.0'))).rejects.toThrow('plugin-install-journal.json');
  await host.api.pluginsSetEnabled('notes', true);
  expect(await host.listed()).toEqual(['notes 1.0.0']);
  // Compared as text: neither the refused install nor the switching may have repaired or replaced
  // the file.
  expect(readFileSync(journal, 'utf8')).toBe('{"schemaVersion": 1');
});

it('lets go of a package that another instance has replaced, without being asked anything', async () => {
  const host = await start({ notes: {} });
  await host.api.pluginsSetEnabled('notes', true);
  const { manager } = await host.pluginHost();
  await host.api.pluginsRuntimeList();
  // Subscribed before the package is touched, so that the event can't be missed.
  const changed = new Promise((heard) => host.api.onPluginsChanged(heard));

  // Overwrites the package directly, as another process would, without this host being told.
  cpSync(versionOf('notes', '2.0.0'), path.join(host.plugins, 'notes'), { recursive: true });
  // The digest is still there, so the files alone don't make the host let go; the journal has to
  // change.
  expect(manager.packageDigest('notes')).not.toBeNull();
  const journal = pluginInstallJournalPath(host.host.userDataDirectory);
  // Written beside the journal and then renamed over it, so that a reader meets either the old or
  // the new document, never half of one.
  writeFileSync(`${journal}.new`, JSON.stringify({ schemaVersion: 1, epoch: 1, open: [], tombstones: {} }));
  renameSync(`${journal}.new`, journal);
  await changed;
  expect(manager.packageDigest('notes')).toBeNull();
});

it("leaves another instance's staging alone, and sweeps it once that instance is gone", async () => {
  const host = await start({ notes: {} });
  writeFileSync(path.join(host.plugins, '.notes-abc.tmp'), '');
  // Holds the journal's lease as a running second instance would.
  const other = holdCrossProcessFilesSync([pluginInstallJournalPath(host.host.userDataDirectory)]);
  expect(await host.listed()).toEqual(['notes 1.0.0']);
  // Listing goes on while the lease is held, but the staging file stays, because its owner may
  // still be using it.
  expect(host.folders()).toEqual(['.tmp', 'notes']);
  await expect(host.folder(versionOf('other', '1.0.0'))).rejects.toThrow('Another Vorn');
  other.release();
  // Called for its side effect: with the lease free, listing sweeps the leftover.
  await host.listed();
  expect(host.folders()).toEqual(['notes']);
}, 30_000);

it('lets a person keep an update or go back, and the application be updated meanwhile', async () => {
  const host = await start();
  await host.folder(versionOf('notes', '1.0.0'));
  await host.folder(versionOf('notes', '2.0.0'));
  const standing = async () => (await host.api.pluginUpdateStandings())[0];
  const first = (await standing())!;
  expect(first).toMatchObject({ pluginId: 'notes', state: 'watched', canReturn: true });
  const gate = host.host.plugins.applicationReleaseGate()!;
  // An update that is still being watched doesn't keep a newer application version from being
  // admitted.
  expect(await gate.admit('9.0.0', () => Promise.resolve(null))).toBe(true);

  expect(await host.api.pluginUpdateDecide(first.opId, 'rollback')).toBe(true);
  // The decision is answered before the standing has gone, hence the poll.
  await expect.poll(standing).toBeUndefined();
  expect(await host.listed()).toEqual(['notes 1.0.0']);
  // The operation has ended with the rollback, so a second decision on it is answered with false.
  expect(await host.api.pluginUpdateDecide(first.opId, 'keep')).toBe(false);

  await host.folder(versionOf('notes', '3.0.0'));
  expect(await host.api.pluginUpdateDecide((await standing())!.opId, 'keep')).toBe(true);
  // Keeping the update gives up the way back: the '.old' folder goes as well.
  expect([await standing(), await host.listed(), host.folders()]).toEqual([undefined, ['notes 3.0.0'], ['notes']]);
});

it('asks again for the permissions of the version that a person goes back to', async () => {
  const host = await start();
  await host.folder(versionOf('notes', '1.0.0', ASKS));
  await host.api.pluginsSetEnabled('notes', true);
  await host.api.pluginsRuntimeList();
  await host.folder(versionOf('notes', '2.0.0', ASKS));
  const { opId } = (await host.api.pluginUpdateStandings())[0]!;
  const mayUseSecrets = async () => (await host.pluginHost()).manager.allows('notes', 'secrets');

  host.answer(1);
  expect(await host.api.pluginUpdateDecide(opId, 'rollback')).toBe(false);
  // Declining leaves everything as it was: the newer version stays and keeps its permission.
  expect([await host.listed(), await mayUseSecrets()]).toEqual([['notes 2.0.0'], true]);

  host.answer(0);
  // The refusal didn't use up the operation, so the same id can still be decided.
  expect(await host.api.pluginUpdateDecide(opId, 'rollback')).toBe(true);
  await expect.poll(() => host.api.pluginUpdateStandings()).toEqual([]);
  expect([await host.listed(), await mayUseSecrets()]).toEqual([['notes 1.0.0'], true]);
});

it('installs nothing with plugins disabled', async () => {
  const host = await start({}, ['--disable-plugins']);
  await expect(host.folder(versionOf('notes', '1.0.0'))).rejects.toThrow();
  // Refused before anything is written to the plugins folder.
  expect(host.folders()).toEqual([]);
});

it("counts a plugin's work for the health of its update", async () => {
  const host = await start({ notes: {} });
  await host.api.pluginsSetEnabled('notes', true);
  await host.folder(versionOf('notes', '2.0.0'));
  // An empty list fails the test here, and not later through a missing principal.
  const [{ principal } = expect.unreachable()] = await host.api.pluginsRuntimeList();
  const journal = path.join(host.host.userDataDirectory, 'plugin-update-journal.json');
  // Searches the raw text of the journal, with or without a space after the colon.
  const hasWorked = () => /"work": ?true/.test(readFileSync(journal, 'utf8'));
  // Work that the plugin began by itself isn't evidence; the same report with 'user' as its origin
  // is.
  await host.api.reportPluginWorkSucceeded(principal!, 'action', 'plugin');
  expect(hasWorked()).toBe(false);
  await host.api.reportPluginWorkSucceeded(principal!, 'action', 'user');
  // Polled, since the journal may be written after the report has been answered.
  await expect.poll(hasWorked).toBe(true);
});
