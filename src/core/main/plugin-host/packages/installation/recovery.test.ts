/*
 * Drives installs, updates, rollback sets and uninstalls on real folders in temporary profiles,
 * stops them part way, and checks what the next start makes of the journal and folders left
 * behind. A test fills a profile through `place`, acts through one `run` of the host, and usually
 * looks at the result through `restarted`, which is a second `run` on the same profile. The two
 * share nothing but the disk, so whatever recovery knows it must have read from there. The
 * installs' `generation` tells which state is expected: 0 before a change has taken effect, 1
 * after it. The last table checks the journal's admission rules without any disk.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { validateManifest } from '../admission/manifests/package-manifest.ts';
import { pluginUpdateCandidate } from '../updates/rules/candidates.ts';
import { PluginInstallCoordinator } from './coordinator.ts';
import { PluginPackageInstaller } from './installer.ts';
import { admitPluginInstallJournal } from './journal/document.ts';
import { PluginInstallJournal } from './journal/install-journal.ts';
import { restorePluginRollbackSet } from './rollback-set.ts';
import { updateCandidateAt } from './sources/manifest.ts';
import { filesOf, versionOf, zipOf } from './testing.ts';

/** One run of a host on a profile. */
function run(userDataDir: string, validate = (): void => {}) {
  // `validate` stands in for the check that follows the permission review. One that throws makes
  // the installer's operation reject, which is how a test gets an update that is taken back.
  const pluginsDir = path.join(userDataDir, 'plugins');
  const lines: string[] = [];
  const report = (line: string): void => void lines.push(line);
  // Before the first install there is no plugins folder, and that counts as no packages.
  const names = (): string[] => (existsSync(pluginsDir) ? readdirSync(pluginsDir) : []);
  const installs = new PluginInstallCoordinator({
    pluginsDir,
    userDataDir,
    ownedPaths: (id) => ['cache', 'data'].map((name) => path.join(userDataDir, name, id)),
    report,
    announce() {},
    update: {
      // Read from disk at each call, so the coordinator sees the packages as the last step or
      // crash left them. A folder that yields no candidate is left out.
      installations: () =>
        names().flatMap((id) => {
          const candidate = updateCandidateAt(path.join(pluginsDir, id), id);
          return candidate ? [{ ...candidate, installationId: id }] : [];
        }),
    },
  });
  onTestFinished(() => installs.dispose());
  const installer = new PluginPackageInstaller({
    dir: pluginsDir,
    installs,
    shell: { messageBox: () => Promise.resolve(0), openDialog: () => Promise.resolve(null) },
    validateManifest,
    isBuiltin: () => false,
    updateCandidate: pluginUpdateCandidate,
    reviewPermissions: () => Promise.resolve({ validate: async () => (validate(), ''), commit() {} }),
    forgetCachedPackage() {},
    entry: () => null as never,
    report,
  });
  return { installs, installer, pluginsDir, lines, names };
}

const window = () => ({}) as never;

/**
 * The keys are destinations relative to the profile, the values the folders to copy from. Copying
 * merges into a folder that exists, which lets `plugins` receive further entries later, and the
 * key `.` copies a whole profile.
 */
function place(profile: string, packages: Readonly<Record<string, string>>): string {
  for (const [name, from] of Object.entries(packages)) cpSync(from, path.join(profile, name), { recursive: true });
  return profile;
}

/** The next start. Only what a health window retains may be left beside the packages. */
async function restarted(profile: string) {
  const next = run(profile);
  await next.installs.recover();
  // No record may stay open: an operation that recovery could not settle would pass unnoticed if
  // only the folders were compared.
  expect(await next.installs.exclusive(async () => next.installs.open().pending())).toEqual([]);
  const retained = [...next.installs.health.retainedPaths()].map((folder) => path.basename(folder));
  // Working folders start with a dot and installed packages do not, so this finds both a leftover
  // that was not swept and a retained package that was swept by mistake.
  expect(next.names().filter((name) => name.startsWith('.'))).toEqual(retained);
  return next;
}

/**
 * Storage goes from 1 to 2 with a forward migration only, so the manifest offers no way back to
 * the old data.
 */
const IRREVERSIBLE = {
  dataSchema: { versions: { storage: 2 }, migrations: [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }] },
};

it.each([
  { road: 'zip', what: 'install' },
  { road: 'folder', what: 'install' },
  { road: 'zip', what: 'update' },
  { road: 'folder', what: 'update' },
  { road: 'zip', what: 'acknowledged update', manifest: IRREVERSIBLE },
  { road: 'zip', what: 'update that is taken back', manifest: IRREVERSIBLE, fails: true },
])(
  'leaves the old or the new package whole after a crash at each step of an $what from a $road',
  async ({ road, what, manifest, fails }) => {
    const [old, next] = [versionOf('notes', '1.0.0'), versionOf('notes', '2.0.0', manifest)];
    const archive = zipOf(filesOf(next));
    // Indexed by generation: 0 is the state before the operation, which for an install is no files
    // at all, and 1 is the new package.
    const states = [what === 'install' ? {} : filesOf(old), filesOf(next)];
    const seen = new Set<number>();
    await crashBeforeEachStep({
      prepare: (folder) => place(folder, what === 'install' ? {} : { 'plugins/notes': old }),
      async operate(profile) {
        // Only the last row sets `fails`, so only there does this expectation throw inside the
        // validation and turn the operation back.
        const { installer } = run(profile, () => expect(fails).toBeUndefined());
        const done = road === 'zip' ? installer.installZip(window, archive) : installer.installFolder(window, next);
        await (fails ? expect(done).rejects.toThrow() : done);
      },
      async verify(profile, crashed) {
        const { installs, pluginsDir } = await restarted(profile);
        // The epoch has moved exactly when the package has.
        expect(filesOf(path.join(pluginsDir, 'notes'))).toEqual(states[installs.generation]);
        // Without a crash the outcome is certain: 1, or 0 for the update that is taken back. After
        // a crash either is right, so it is only collected.
        if (crashed) seen.add(installs.generation);
        else expect(installs.generation).toBe(fails ? 0 : 1);
      },
    });
    // Both outcomes must have occurred among the crashes. If each of them rolled back, the road
    // forward would never have been tried, though every single check had passed.
    expect(seen).toEqual(new Set([0, 1]));
  },
  120_000,
);

// The installed packages are 2.0.0 and the retained ones 1.0.0, so the files alone tell whether a
// plugin was restored.
it('restores all of a rollback set or none, after a crash at each step', async () => {
  const ids = ['one', 'two'];
  const packages = Object.fromEntries(
    ids.flatMap((id) => [
      [`plugins/${id}`, versionOf(id, '2.0.0')],
      [`kept/.${id}-abc.old`, versionOf(id, '1.0.0')],
    ]),
  );
  await crashBeforeEachStep({
    async prepare(folder) {
      const started = run(place(folder, packages));
      await started.installs.recover();
      // The old packages come in after recovery, because its sweep looks at working folders and no
      // health window of this profile names these.
      place(folder, { plugins: path.join(folder, 'kept') });
      return { folder, ...started };
    },
    operate({ installs, pluginsDir }) {
      const retained = ids.map((pluginId) => ({ pluginId, path: path.join(pluginsDir, `.${pluginId}-abc.old`) }));
      const ports = { installs, pluginsDir: () => pluginsDir, candidateAt: updateCandidateAt };
      return restorePluginRollbackSet({ pluginIds: ids, retained, deadlineAt: Infinity }, ports);
    },
    async verify({ folder }, crashed) {
      const { installs, pluginsDir } = await restarted(folder);
      if (!crashed) expect(installs.generation).toBe(1);
      for (const id of ids) {
        // One generation decides for both plugins. With 1, `one` and `two` must both be 1.0.0,
        // with 0 both 2.0.0, so a half-restored set fails on one of them.
        const expected = packages[installs.generation === 1 ? `kept/.${id}-abc.old` : `plugins/${id}`];
        expect(filesOf(path.join(pluginsDir, id))).toEqual(filesOf(expected!));
      }
    },
  });
}, 120_000);

/**
 * Opens the uninstall's record and does nothing more, as if the host had stopped before the first
 * file was moved or deleted. `retention` adds fields to that record.
 */
async function interruptedUninstall(retention: object = {}): Promise<string> {
  const notes = versionOf('notes', '1.0.0');
  const profile = place(temporaryFolder(), { 'plugins/notes': notes, 'cache/notes': notes, 'data/notes': notes });
  const { installs, pluginsDir } = run(profile);
  const kept = [{ from: path.join(profile, 'data/notes'), to: path.join(profile, 'tombstones/notes') }];
  const target = path.join(pluginsDir, 'notes');
  await installs.exclusive(async () =>
    installs.begin({ kind: 'uninstall', pluginId: 'notes', target, kept, ...retention }),
  );
  return profile;
}

it('finishes an interrupted uninstall, and keeps what was to be kept', async () => {
  const profile = await interruptedUninstall();
  const { installs, lines } = await restarted(profile);
  // Three copies of the package were placed. Those in `plugins` and `cache` must be gone, and the
  // one in `data` must have been moved, not copied.
  expect(Object.keys(filesOf(profile)).filter((file) => file.endsWith('main.js'))).toEqual([
    'tombstones/notes/main.js',
  ]);
  expect(await installs.exclusive(async () => installs.open().tombstoneFor('notes'))).toMatchObject({ epoch: 1 });
  // The uninstall deletes its own folders, which do not count as swept.
  expect(lines).toEqual(['0 completed, 0 rolled back, 1 removed, 0 staging swept']);
});

it('removes nothing and stops all changes when retained texts are not settled, or a path leads through a link', async () => {
  // The record itself is sound, since the table below admits the same shape. What stops recovery
  // is that the texts are not settled.
  const bufferRetention = { installationId: 'i', imagePath: '/image', imageDigest: 'a'.repeat(64), entries: [] };
  const linked = await interruptedUninstall();
  // The kept data would move to `tombstones/notes`. Its parent is now a link, which the check of
  // parent folders refuses before anything is moved.
  symlinkSync(temporaryFolder(), path.join(linked, 'tombstones'));
  for (const profile of [await interruptedUninstall({ bufferRetention }), linked]) {
    const { installs, installer, names } = run(profile);
    await expect(installs.recover()).rejects.toThrow('plugin_uninstall_retention_recovery_pending');
    await expect(installer.installFolder(window, versionOf('other', '1.0.0'))).rejects.toThrow('recovery_pending');
    // The package is still there, and the refused install has left neither `other` nor a working
    // folder.
    expect(names()).toEqual(['notes']);
  }
});

it('refuses a journal that names a folder outside the profile', async () => {
  const profile = temporaryFolder();
  const outside = temporaryFolder();
  mkdirSync(path.join(outside, 'mine'));
  // Written past the coordinator, which works out the owned paths itself. The file name must be
  // the one the coordinator reads, or it would find no journal and have nothing to refuse.
  const journal = new PluginInstallJournal({
    read: () => null,
    write: (document) => writeFileSync(path.join(profile, 'plugin-install-journal.json'), JSON.stringify(document)),
  });
  // The target lies within the profile, so the owned folder is the only reason to refuse.
  journal.begin({ kind: 'uninstall', pluginId: 'a1', target: path.join(profile, 'plugins/a1'), owned: [outside] });
  await expect(run(profile).installs.recover()).rejects.toThrow('plugin_install_journal_invalid');
  expect(readdirSync(outside)).toEqual(['mine']);
});

it('an update in a copied profile leaves the original’s old package alone', async () => {
  const original = place(temporaryFolder(), { 'plugins/notes': versionOf('notes', '1.0.0') });
  const first = run(original);
  await first.installer.installFolder(window, versionOf('notes', '2.0.0'));
  const retained = [...first.installs.health.retainedPaths()];
  expect(retained).toHaveLength(1);
  // The copy takes along the original's documents as well as its packages, while the original
  // stays in use.
  const copy = place(temporaryFolder(), { '.': original });

  const { installs, installer } = run(copy);
  await installer.installFolder(window, versionOf('notes', '3.0.0'));
  // Exactly one path is expected, and it lies in the copy: the 2.0.0 that this update set aside.
  expect([...installs.health.retainedPaths()].map((folder) => path.dirname(folder))).toEqual([
    path.join(copy, 'plugins'),
  ]);
  expect(retained.filter(existsSync)).toEqual(retained);
  await first.installer.installFolder(window, versionOf('notes', '3.0.0'));
  // The original's own next update does let go of the 1.0.0 it had retained. This is polled, as
  // the folder need not be gone when the install answers.
  await expect.poll(() => retained.filter(existsSync)).toEqual([]);
});

/**
 * A sound base for the rows below, each of which overrides or adds a few fields.
 */
const RECORD = {
  opId: crypto.randomUUID(),
  pluginId: 'notes',
  target: '/t',
  staging: null,
  retired: null,
  startedAt: 1,
};
/**
 * Shares plugin and target with `RECORD`. The row that changes the target to `/other` is refused
 * for that difference.
 */
const MEMBER = { pluginId: 'notes', target: '/t', staging: '/s', retired: '/r' };
const BUFFERS = { installationId: 'i', imagePath: '/i', imageDigest: 'a'.repeat(64), entries: [] };

// Every refusal carries the same code, so a row should break one rule only. With two faults it
// would still pass after the rule it was written for had gone.
it.each([
  [true, { kind: 'uninstall', bufferRetention: BUFFERS }],
  [false, { kind: 'uninstall', bufferRetention: { ...BUFFERS, exportPath: '/e' } }],
  [false, { kind: 'uninstall', secretRetention: { ...BUFFERS, pluginId: 'notes', machineFile: '/m' } }],
  [false, { kind: 'uninstall', staging: '/s' }],
  [false, { kind: 'uninstall', owned: ['/a'], kept: [{ from: '/a', to: '/b' }] }],
  [false, { kind: 'install', owned: ['/a'] }],
  [true, { kind: 'update-set', members: [MEMBER] }],
  [false, { kind: 'update-set', members: [{ ...MEMBER, target: '/other' }] }],
  [false, { kind: 'rollback-set' }],
])('takes a record as sound: %s for %j', (isSound, record) => {
  const open = [{ ...RECORD, owned: [], ...record }];
  const admit = () => admitPluginInstallJournal({ schemaVersion: 1, epoch: 0, open, tombstones: {} });
  // An admitted record must come back unchanged, with no field dropped or filled in.
  if (isSound) expect(admit().open).toEqual(open);
  else expect(admit).toThrow('plugin_install_journal_invalid');
});
