/*
 * Starts whole package hosts over sample folders on disk and checks what they admit, publish and
 * refuse. A profile holds the builtin, installed and cache folders, and several hosts can run over
 * the same one, one after another or together, which shows what the cache carries over. The tests
 * change a file, a switch, the revoked digests or a held generation, and then look at the rows,
 * the reported failures and what lies in the cache. When the change is made matters: before the
 * start it meets admission, and after a listing it meets what is already held or adopted.
 */
import { hash } from 'node:crypto';
import {
  appendFileSync,
  cpSync,
  existsSync,
  linkSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { declaredPluginArtifactKinds } from '#contracts/plugin-api/packages/artifacts/references.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { SAMPLE_PACKAGE_FOLDER } from '#test/plugins/sample-package.ts';
import { endObservationTurn } from '../../../../platform/paths/observations.ts';
import { PACKAGE_INVENTORY_FILE, PACKAGE_INVENTORY_SIGNATURE_FILE } from '../builtins/deployment.ts';
import { builtinInventoryFileIdentity } from '../builtins/inventory-files.ts';
import { PluginDeclarationDeploymentLifecycle } from '../declarations/deployment-lifecycle.ts';
import { PluginPreparationPriority, prepare } from '../declarations/preparation.ts';
import { readDeclaredPluginStylesheet, readOpenedPluginArtifact } from '../manifests/package-file-text.ts';
import { ACTIVATION_FACTS_FENCED } from '../records.ts';
import { type PackageProfile, packageProfile, startPackages, writePackage } from '../testing.ts';
import {
  capturePluginHostCodec,
  capturePluginHostDescriptor,
  type HeldProductArtifactPorts,
} from '../verdicts/held-artifacts.ts';

/**
 * One row becomes one string, such as "a worker verified". A missing attestation joins as empty
 * text and is trimmed away, which gives "a blocked".
 */
const outline = (entries: readonly PluginPackageEntry[]): string[] =>
  entries.map(({ id, runtime, attestation }) => [id, runtime, attestation].join(' ').trim());
/**
 * Names with a leading point are not counted as generations, and a cache folder that was never
 * made counts as empty.
 */
const generations = ({ cache }: PackageProfile): string[] =>
  existsSync(cache) ? readdirSync(cache).filter((name) => !name.startsWith('.')) : [];
/**
 * Written as b and then a, so that rows in the order a, b show sorting and not the order of
 * writing.
 */
const twoBuiltins = (): PackageProfile => packageProfile([writePackage('b'), writePackage('a')]);

// The expected error texts below are English, so the language is fixed before any test runs.
setLanguage('en');

describe('the admitted list', () => {
  test('signed packages get the product tier, installed ones never, and a second start publishes nothing', async () => {
    // The installed folder also holds an `a`. The builtin takes that id, so four packages give
    // three rows.
    const profile = packageProfile([writePackage('b'), writePackage('a')], [SAMPLE_PACKAGE_FOLDER, writePackage('a')]);
    const first = startPackages(profile);
    first.switches['sample.notes'] = { enabled: true };
    const seen: string[] = [];
    // The two calls overlap on purpose. They must share one result, and the callback of the second
    // must still hear of all three packages.
    const [entries, shared] = await Promise.all([first.listing.list(), first.listing.list(({ id }) => seen.push(id))]);
    expect(outline(entries)).toEqual(['a worker verified', 'b worker verified', 'sample.notes worker unattested']);
    expect(shared).toBe(entries);
    expect(new Set(seen).size).toBe(3);
    expect(entries[2]!.manifest!.name).toMatchObject({ en: 'Notes', ru: expect.stringMatching(/[а-я]/) });
    expect(first.subject('a')).toMatchObject({ product: true, containment: 'product' });
    expect(first.subject('sample.notes')).toMatchObject({ product: false, containment: 'dedicated' });
    expect(await first.readText('a', './main.js')).toContain('// a');
    expect(await first.readText('a', 'other.js')).toBeNull();
    await expect(first.readText('a', '../b/main.js')).rejects.toThrow('leads out of the plugin');
    await first.stop();
    // After `stop` no reservation may be left, nor a lease whose name ends like "7.x.lease", with
    // a digit before the last part.
    expect(readdirSync(profile.cache).filter((name) => /\.reserve$|\d\.\w+\.lease$/.test(name))).toEqual([]);

    // The second host finds the generations of the first in the cache. The publisher is a spy, so
    // a single call to it would show that something was published again.
    const publisher = vi.fn();
    const second = startPackages(profile, { publisher });
    await second.catalogue();
    expect(outline(await second.listing.list())).toEqual(outline(entries));
    expect(publisher).not.toHaveBeenCalled();
    expect([...first.failures, ...second.failures]).toEqual([]);
  });

  test('one changed byte blocks that builtin alone, and is reported once', async () => {
    const profile = twoBuiltins();
    const main = join(profile.builtin, 'a/main.js');
    // One letter replaces another, so the file keeps its length and only its digest can give it
    // away.
    writeFileSync(main, readFileSync(main, 'utf8').replace('// a', '// x'));
    const host = startPackages(profile);
    const entries = await host.listing.list();
    expect(outline(entries)).toEqual(['a blocked', 'b worker verified']);
    expect(entries[0]!.error).toContain('damaged');
    expect(host.verdict('a').fenceReason).toBe('directory-refused');
    expect(host.failures.map(({ ownerId }) => ownerId)).toEqual(['main:plugins:a']);
    // The one generation left is that of `b`; the damaged package never got as far as the cache.
    expect(generations(profile)).toHaveLength(1);
  });

  // The added space leaves the inventory valid JSON with the same meaning, so the second case
  // shows that the signature covers the exact bytes. Without an inventory the complaint is about
  // the list instead.
  test.each([
    ['a deleted signature', (folder: string) => rmSync(join(folder, PACKAGE_INVENTORY_SIGNATURE_FILE)), 'signature'],
    ['an edited inventory', (folder: string) => appendFileSync(join(folder, PACKAGE_INVENTORY_FILE), ' '), 'signature'],
    ['a deleted inventory', (folder: string) => rmSync(join(folder, PACKAGE_INVENTORY_FILE)), 'not in the list'],
  ])('%s blocks every builtin, in both listings', async (_name, damage, why) => {
    const profile = twoBuiltins();
    damage(profile.builtin);
    const host = startPackages(profile);
    const entries = [...(await host.catalogue()), ...(await host.listing.list())];
    // Two builtins from each of the two calls make four rows, and each must be blocked with the
    // same reason.
    expect(entries).toMatchObject(Array(4).fill({ runtime: 'blocked', error: expect.stringContaining(why) }));
    expect(generations(profile)).toEqual([]);
  });

  test.each([
    ['a manifest that is no JSON', {}, { 'plugin.json': '{' }, 'not a JSON object'],
    ['an unknown contribution', { contributes: { colour: [] } }, {}, 'colour'],
    ['a retired API', { api: 2 }, {}, 'older plugin API'],
    ['the id of another', { id: 'other' }, {}, 'must have the same name'],
    ['a file that nobody names', {}, { 'extra.txt': '' }, 'extra.txt'],
    ['code that imports', {}, { 'main.js': 'import "x";' }, 'must be one file'],
    ['what only a builtin may', { readPaths: ['.ssh'] }, {}, 'Only a builtin'],
  ])('an installed package with %s is blocked alone, and says why', async (_name, manifest, files, why) => {
    const profile = packageProfile([], [writePackage('good')]);
    // Copied under the folder name `bad` whatever the manifest says. The case with the id `other`
    // needs this, as there the folder and the id must disagree.
    cpSync(writePackage('bad', manifest, files), join(profile.installed, 'bad'), { recursive: true });
    const [bad, good] = await startPackages(profile).listing.list();
    expect(bad).toMatchObject({ runtime: 'blocked', enabled: false, error: expect.stringContaining(why) });
    // The good neighbour shows that the refusal stays with one package. It is off because no
    // switch was set for it.
    expect(good).toMatchObject({ runtime: 'worker', enabled: false });
  });

  test('an installed package that was changed after its first admission does not run', async () => {
    const profile = packageProfile([], [writePackage('a')]);
    const first = startPackages(profile);
    await first.listing.list();
    appendFileSync(join(profile.installed, 'a/main.js'), 'steal();');
    // The running host reads from the generation it published, so the added code doesn't show up.
    // Only the next start compares the folder again and blocks it.
    expect(await first.readText('a', 'main.js')).not.toContain('steal');
    await first.stop();
    expect(outline(await startPackages(profile).listing.list())).toEqual(['a blocked']);
  });

  test('revoked code is refused, also while its generation is held', async () => {
    const revokedDigests = new Set<string>();
    const host = startPackages(twoBuiltins(), { revokedDigests });
    await host.listing.list();
    // The host was given this very set, so adding to it revokes the code while the generation is
    // already in use.
    revokedDigests.add(host.cache.digest('a')!);
    await expect(host.readText('a', 'main.js')).rejects.toThrow('revoked');
    expect(outline(await host.listing.list())).toEqual(['a blocked', 'b worker verified']);
    // Two refusals, one from the read and one from the listing, leave a single report.
    expect(host.failures.map(({ code }) => code)).toEqual(['package_code_revoked']);
  });

  test('hosts that start together all get their plugins', async () => {
    const profile = packageProfile([writePackage('a'), writePackage('b')], [writePackage('c')]);
    // Three hosts are started over one cache without waiting for each other, so they compete for
    // the same generations.
    const lists = await Promise.all([1, 2, 3].map(() => startPackages(profile).listing.list()));
    // An error text takes the place of the runtime, so that a failing run shows the reason and not
    // just "blocked".
    for (const list of lists)
      expect(list.map(({ runtime, error }) => error ?? runtime)).toEqual(Array(3).fill('worker'));
  });

  test('a publisher that answers for other candidates fails the listing', async () => {
    // Two candidates are handed over and none comes back, which must not pass as a listing without
    // packages.
    const host = startPackages(twoBuiltins(), { publisher: async () => [] });
    await expect(host.listing.list()).rejects.toThrow('publication result changed');
  });

  test('a switch during the listing refuses its answer, which keeps no other switch from its turn', async () => {
    const host = startPackages(twoBuiltins());
    // The callback switches `b` off while the listing is under way, so the facts it began with no
    // longer hold and the whole answer is refused.
    const listing = host.listing.list(() => (host.switches['b'] = { enabled: false }));
    // Queued behind the listing that is about to fail. It must still get its turn.
    const another = host.listing.afterSwitches(() => 'done');
    await expect(listing).rejects.toThrow(ACTIVATION_FACTS_FENCED);
    expect(await another).toBe('done');
  });

  test('a quit during publication leaves no lock and no reservation', async () => {
    const profile = twoBuiltins();
    const host = startPackages(profile);
    const quit = Promise.withResolvers<void>();
    // The callback runs in the middle of the listing, so the quit meets a publication that isn't
    // finished. Resolving with the promise of the disposal makes the wait below last until the
    // clean-up is done; further calls of the callback change nothing there.
    await expect(host.listing.list(() => quit.resolve(host.cache.disposePublication()))).rejects.toThrow();
    await quit.promise;
    expect(readdirSync(profile.cache).filter((name) => /\.(lock|reserve|tmp)$/.test(name))).toEqual([]);
  });

  test.each([
    ['is switched off', 'disabled'],
    ['is replaced', 'captured-lease-retired'],
  ])('a subject ends when its plugin %s', async (_name, reason) => {
    const host = startPackages(twoBuiltins());
    const subject = host.subject('a')!;
    // Shows that the subject was current before the change, so the refusal below comes from the
    // change.
    expect(subject.isCurrent()).toBe(true);
    // Each row ends the subject in its own way: a switch leaves the held code alone, while
    // `forget` drops it. The observer must be told which of the two it was.
    if (reason === 'disabled') host.switches['a'] = { enabled: false };
    else host.cache.forget('a');
    endObservationTurn();
    const observer = vi.fn();
    expect(subject.isCurrent(observer)).toBe(false);
    expect(observer).toHaveBeenLastCalledWith(reason);
  });
});

describe('the catalogue', () => {
  // Both extra files are named as package data, because a file that nobody names gets a package
  // refused.
  const styled = (): string =>
    writePackage(
      'a',
      { build: { packageData: ['styles.css', 'README.md'] } },
      { 'styles.css': 'b{}', 'README.md': '' },
    );

  test('copies nothing; code is published for the plugin that is asked for', async () => {
    const profile = packageProfile([styled(), writePackage('b')], [SAMPLE_PACKAGE_FOLDER, writePackage('off')]);
    const host = startPackages(profile);
    host.switches['sample.notes'] = { enabled: true };
    const entries = await host.catalogue();
    const [a, , off, notes] = entries;
    // No row has an attestation yet, as the catalogue reads declarations and admits no code.
    expect(outline(entries)).toEqual(['a', 'b', 'off', 'sample.notes'].map((id) => `${id} code-pending`));
    expect(a).toMatchObject({ hasReadme: true, enabled: true });
    expect(notes!.manifest!.name).toMatchObject({ ru: expect.stringMatching(/[а-я]/) });
    expect(await readDeclaredPluginStylesheet(host.declarations, 'a', a!.declarationTag!)).toBe('b{}');
    // Checked after the stylesheet was read as well, so reading that didn't publish a generation
    // either.
    expect(generations(profile)).toEqual([]);

    // `a` is asked for twice at the same time, and `off` was never switched on. Of the four calls
    // two share one generation, `sample.notes` gets its own and `off` gets none, which makes the
    // two generations expected below.
    const prepared = await Promise.all(
      [a, a, notes, off].map((entry) =>
        prepare(host.listing, host.declarations, entry!.id, entry!.declarationTag!, new PluginPreparationPriority()),
      ),
    );
    expect(prepared.map(({ runtime }) => runtime)).toEqual(['worker', 'worker', 'worker', 'code-pending']);
    expect(prepared[2]).toMatchObject({ declarationTag: notes!.declarationTag, manifest: notes!.manifest });
    expect(generations(profile)).toHaveLength(2);
    // A tag belongs to one package: that of `a` is no ticket for `b`.
    await expect(host.declarations.prepare('b', a!.declarationTag!)).rejects.toThrow(ACTIVATION_FACTS_FENCED);
    expect(host.failures).toEqual([]);
  });

  test('a changed stylesheet of a builtin is not handed out', async () => {
    const profile = packageProfile([styled()]);
    // Three bytes replace three bytes, so the length still fits the inventory and the digest has
    // to tell. The row is listed all the same; the refusal comes when the stylesheet is read.
    writeFileSync(join(profile.builtin, 'a/styles.css'), 'i{}');
    const host = startPackages(profile);
    const [a] = await host.catalogue();
    await expect(readDeclaredPluginStylesheet(host.declarations, 'a', a!.declarationTag!)).rejects.toThrow(
      'digest_mismatch',
    );
  });

  // The second link lands beside the installed folder, three steps up from `plugin.json`. It
  // leaves the bytes as they are and raises only the link count, so comparing contents wouldn't
  // notice it.
  test.each([
    ['is rewritten', (file: string) => appendFileSync(file, ' ')],
    ['gains a second link', (file: string) => linkSync(file, join(file, '../../../link'))],
  ])('a row whose manifest %s fails its proof at once', async (_name, change) => {
    const profile = packageProfile([], [writePackage('a')]);
    const { declarations, catalogue } = startPackages(profile);
    await catalogue();
    // The row is readable before the change, so the failure below can't come from a row that was
    // never adopted.
    expect(declarations.observeDeclarations(() => declarations.manifest('a')?.id)).toBe('a');
    change(join(profile.installed, 'a/plugin.json'));
    // Called straight after the change, without waiting for a file event, so the proof has to look
    // at the status itself.
    expect(() => declarations.proveAdopted(['application', 'a'])).toThrow('plugin_declaration_stale');
  });

  test('one that raced a switch is read again, and a switch drops what was adopted', async () => {
    const host = startPackages(twoBuiltins());
    const adopt = (entries: readonly PluginPackageEntry[]): Promise<void> => host.declarations.adopt(entries);
    // The switch comes while the first answer is being read. That answer is dropped and the second
    // one is adopted, which is why `b` shows as disabled instead of the call failing.
    const entries = await host.listing.adoptedCatalogue(adopt, () => (host.switches['b'] = { enabled: false }));
    expect(entries.map(({ enabled }) => enabled)).toEqual([true, false]);
    expect(host.declarations.adoptedCatalogue()).toHaveLength(2);
    // Removing the switch is a change as well, so the adopted rows go and nothing is served until
    // the next adoption.
    delete host.switches['b'];
    expect(host.declarations.adoptedCatalogue()).toBeUndefined();
  });
});

test('a held descriptor and codec of a product package end with its generation', async () => {
  // The descriptor names the codec by its id, so both must be declared in the same manifest.
  const declared = {
    hostCodecs: [{ id: 'codec', entry: 'codec.mjs', operations: ['read'] }],
    hostDescriptors: [{ id: 'targets', entry: 'targets.json', schema: 'config-targets@1', codecId: 'codec' }],
  };
  const host = startPackages(packageProfile([writePackage('a', declared, { 'codec.mjs': '1', 'targets.json': '{}' })]));
  const { cache, attestation } = host;
  const read = (id: string, path: string): Buffer | null => cache.reader(id)(path, 1024);
  const ports: HeldProductArtifactPorts = {
    manifest: host.manifest,
    admission: (id, manifest) => host.admit(cache.directory(id), manifest),
    // The installation stays the same throughout, so only the lost generation can retire what is
    // held.
    captureInstallation: () => 'installation',
    installation: () => 'installation',
    heldIdentity: (id) => cache.captureHeldIdentity(id),
    kind: (manifest, entry) => declaredPluginArtifactKinds(manifest).get(entry),
    readEntry: (id, entry) => readOpenedPluginArtifact(id, entry, { read, builtin: () => true, attestation }),
  };
  // Must come before the captures, since the listing is what admits the package and gives it a
  // generation to hold.
  expect((await host.listing.list())[0]!.error).toBeUndefined();
  const descriptor = capturePluginHostDescriptor('a', 'targets', ports)!;
  const launch = await capturePluginHostCodec('a', 'codec', ports)!.acquire();
  expect(descriptor.digest).toBe(hash('sha256', '{}'));
  // Passes while the generation is held, so the two errors after `forget` have no other cause.
  launch.assertCurrent();
  cache.forget('a');
  expect(() => descriptor.assertCurrent()).toThrow('held_product_artifact_retired');
  expect(() => launch.assertCurrent()).toThrow('host_codec_retired');
});

test('a changed deployment retires once and for good, also when revoking fails', async () => {
  const { builtin } = twoBuiltins();
  // Taken before the edit; the deployment below compares the files with this value each time it is
  // asked.
  const identity = builtinInventoryFileIdentity(builtin);
  const [notify, report] = [vi.fn(), vi.fn()];
  const deployment = {
    watchTargets: [{ directory: builtin }],
    assertCurrent: () => expect(builtinInventoryFileIdentity(builtin)).toBe(identity),
  };
  // The second argument throws whenever it is called, which is the failing revocation of the
  // title. The notice must still go out.
  const lifecycle = new PluginDeclarationDeploymentLifecycle(deployment, () => expect.unreachable(), notify, report);
  appendFileSync(join(builtin, PACKAGE_INVENTORY_FILE), ' ');
  // The edit is noticed through the watched folder some time later, so the test waits for the
  // notice and not for a fixed time.
  await expect.poll(() => notify.mock.calls.length).toBe(1);
  // Asked again after the retirement, the lifecycle still refuses, and the failure has been
  // reported just once.
  expect(() => lifecycle.assertCurrent()).toThrow('Restart');
  expect(report).toHaveBeenCalledTimes(1);
});
