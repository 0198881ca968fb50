/** Packages that the application ships, beside installed ones. */
import { appendFileSync, globSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { PLUGIN_CONFIG_ADAPTER_INPUT_ENDPOINT as endpoint } from '#contracts/plugin-api/configuration/product-tasks.ts';
import { pluginConfigTargetById } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginHostServices } from '#core/main/bootstrap/plugins/feature.ts';
import { apiOf, startTestHost } from '#core/main/bootstrap/testing.ts';
import type { PluginConfigTargetCatalogue } from '#core/main/plugin-host/config/catalog/catalogue.ts';
import { PluginConfigHostSourceRegistry } from '#core/main/plugin-host/config/catalog/host-sources.ts';
import {
  PluginConfigOperationPlanner,
  PluginConfigOperationResolver,
} from '#core/main/plugin-host/config/catalog/operations.ts';
import { createPluginConfigParserProcess } from '#core/main/plugin-host/config/catalog/parser-process.ts';
import { createSignedConfigTargetPorts } from '#core/main/plugin-host/config/catalog/target-ports.ts';
import { descriptorRow } from '#core/main/plugin-host/config/catalog/testing.ts';
import { PLUGIN_PACKAGE_CACHE_DIRECTORY } from '#core/main/plugin-host/packages/admission/cache/storage/layout.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { withProductDeclarationDeployment } from '#product/main/declarations/deploy.ts';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { buildWithPackages, placeInstalledPackages } from '../../../driver/plugin-packages.ts';
import { cardOf, openPlugins, press } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { writeConfigSample } from '../../../plugins/configuration/package.ts';
import { SAMPLE_PACKAGE_FOLDER } from '../../../plugins/sample-package.ts';

const PATIENT = { timeout: 90_000 };
const LONG = { timeout: 300_000 };

/** Of a newer application, which this one may not change. */
const JOURNAL = '{"schemaVersion":99,"open":[]}';

/** Three instances that started together on one profile. They ship "one" and "two", two more are installed. */
const instances = startOnce(async () => {
  const home = makeFolder();
  const userData = join(home, '.config/Vorn');
  placeInstalledPackages(userData, [versionOf('notes', '1.0.0'), SAMPLE_PACKAGE_FOLDER]);
  // Placed before the first start, so that all three instances meet it from the beginning.
  const journal = put(join(userData, 'plugin-install-journal.json'), JOURNAL);

  const builtinPackages = [versionOf('one', '1.0.0'), versionOf('two', '1.0.0')];
  // Holds the home and the instances until all have started. It disposes in reverse order, so the
  // instances end before their home is removed.
  await using starting = new AsyncDisposableStack();
  starting.defer(() => removePrivateTree(home));
  // The starts are not awaited one by one, so the three instances compete for the same profile and
  // the same package cache.
  const starts = [1, 2, 3].map(async () =>
    starting.use(await startApplication({ home, folder: makeFolder(), builtinPackages })),
  );
  // Waits for all three, even if one fails. Otherwise the stack could be disposed while another
  // was still starting, and that one could no longer be registered for its end. The next line then
  // raises the failure.
  await Promise.allSettled(starts);
  const started = await Promise.all(starts);
  for (const { page } of started) page.setDefaultTimeout(PATIENT.timeout);
  // Moving empties the first stack, so leaving this function ends nothing. From here on, whoever
  // disposes the returned object ends the instances.
  const running = starting.move();
  return { started, journal, [Symbol.asyncDispose]: () => running.disposeAsync() };
});

test(
  'instances that start together all run their plugins, also under a journal that is too new to change',
  LONG,
  async () => {
    const { started, journal } = await instances();
    for (const one of started) {
      await openPlugins(one);
      for (const id of ['one', 'two']) await cardOf(one, id).getByText('Running').waitFor();
    }
    const first = started[0]!;
    const notes = cardOf(first, 'notes');
    await notes.getByRole('switch').check();
    await notes.getByText('Running').waitFor();
    await press(first, 'Install from folder');
    await first.choose(versionOf('notes', '2.0.0'));
    // The journal's version is unknown to this application, so the update is refused before it can
    // be recorded.
    await first.page.getByText('plugin_install_journal_invalid').filter({ visible: true }).first().waitFor();
    // Compared as text, so even a rewrite with the same meaning would fail.
    expect(readFileSync(journal, 'utf8')).toBe(JOURNAL);
    // The refused update leaves the old version in place, and running.
    await notes.filter({ hasText: '1.0.0' }).getByText('Running').waitFor();
  },
);

const IDS = ['one', 'two', 'sample.notes'];

/**
 * Gives rows such as "one: verified". An error takes the place of the attestation, and packages
 * outside IDS, such as notes, are left out.
 */
const admitted = (entries: readonly PluginPackageEntry[]): string[] =>
  entries.filter(({ id }) => IDS.includes(id)).map(({ id, attestation, error }) => `${id}: ${error ?? attestation}`);

/** The last one of these instances, since it changes what is shipped. */
test(
  'shipped and installed packages are admitted, published once, and blocked when they are changed',
  LONG,
  async () => {
    const { started, journal } = await instances();
    const application = started[0]!;
    const { dist, home, userData } = application;
    // Asks the manifest inside a folder which plugin it belongs to, so nothing depends on how the
    // cache names its folders.
    const idOf = (folder: string) =>
      (JSON.parse(readFileSync(join(folder, 'plugin.json'), 'utf8')) as PluginManifest).id;
    // Maps each published folder to the change time of its main file. Writing the file again or
    // replacing it gives a new time, so equal maps mean that nothing was published a second time.
    const published = () =>
      Object.fromEntries(
        globSync(join(userData, PLUGIN_PACKAGE_CACHE_DIRECTORY, '*/main.js'))
          .map((file) => dirname(file))
          .filter((folder) => IDS.includes(idOf(folder)))
          .map((folder) => [folder, statSync(join(folder, 'main.js')).ctimeMs]),
      );
    const entries = await application.page.evaluate<PluginPackageEntry[]>('vorn.pluginsList()');
    expect(admitted(entries)).toEqual(['one: verified', 'two: verified', 'sample.notes: unattested']);
    await openPlugins(application);
    for (const id of ['one', 'two']) await cardOf(application, id).getByText('Running').waitFor();
    const first = published();
    // Three instances started at once, yet there is one published copy for each of the three ids.
    expect(Object.keys(first)).toHaveLength(IDS.length);
    await application.kill();

    rmSync(journal);
    // Its published copy would hide the change.
    const entry = join(dist, 'builtin-plugins/two/main.js');
    // Has to be found before the copy is removed, because its id is read from the manifest inside
    // it.
    const changed = Object.keys(first).find((folder) => idOf(folder) === 'two')!;
    // The replacement has the same length, so the size of the file gives nothing away and just its
    // content differs.
    put(entry, readFileSync(entry, 'utf8').replace('// 1.0.0', '// 1.0.1'));
    removePrivateTree(changed);
    await application.start();
    application.page.setDefaultTimeout(PATIENT.timeout);
    await openPlugins(application);
    await cardOf(application, 'two').getByText('files are damaged').waitFor();
    await cardOf(application, 'one').getByText('Running').waitFor();
    await application.takePicture('plugin-changed');
    // The entry of the removed copy is put back from the first map, so this compares the other
    // two: same folders, same change times, and no additional folder.
    expect({ ...published(), [changed]: first[changed] }).toEqual(first);
    await application.kill();

    // Without the signature both shipped packages are refused, also "one", whose files were never
    // touched.
    rmSync(join(dist, 'builtin-plugins/package-inventory.signature.json'));
    // One added space is enough for an installed package to differ from what was installed.
    appendFileSync(join(userData, 'plugins/sample.notes/main.js'), ' ');
    const { pluginHost } = withProductDeclarationDeployment({ pluginHost: {} }, dist, []);
    // Runs the host in the test process on the same build and profile, so the errors can be read
    // from the list itself and not from the cards.
    const { page } = await startTestHost([], { pluginHost: pluginHost! }, dist, home);
    // The two sorts fail for different reasons: shipped packages for their signature, the
    // installed one for files that differ from its installation.
    expect(admitted(await apiOf(page).pluginsList())).toEqual([
      expect.stringMatching(/^one: The signature/),
      expect.stringMatching(/^two: The signature/),
      expect.stringMatching(/^sample.notes: .*not those that were installed/),
    ]);
  },
);

test('a shipped package’s target is found once plugins were listed, and its own codec plans the edit', async () => {
  const targets = { mcp: descriptorRow() };
  const built = buildWithPackages(process.cwd(), makeFolder({}), [await writeConfigSample({ targets })]);
  const { pluginHost } = withProductDeclarationDeployment({ pluginHost: {} }, built, []);
  const { page, home, pluginFeatures, events } = await startTestHost([], { pluginHost: pluginHost! }, built);
  let core: PluginHostServices | undefined;
  // A feature with no purpose but to catch the host's services. They are assigned when it loads,
  // so core is undefined until probe.load() has finished.
  const probe = pluginFeatures.lazy([], async (host) => ((core = host), {}));
  // The listing comes first, because the catalogue below is expected to be filled as a result of
  // it.
  await apiOf(page).pluginsList();
  await probe.load();

  const { manager, plugins } = core!;
  const catalogue = manager.authority.configCatalogue() as PluginConfigTargetCatalogue;
  // The catalogue is filled in the background, so its first generation is waited for. Resolving
  // the target earlier could miss it.
  await vi.waitFor(() => expect(catalogue.generation()).toBe(1), 20_000);
  expect(events().filter(({ code }) => code.startsWith('config_'))).toEqual([]);
  const ports = createSignedConfigTargetPorts(catalogue, () => 1);
  const manifest = manager.admittedManifest('tool');
  const place = ports.resolve('tool', pluginConfigTargetById(manifest, 'mcp')!, 'replace-owned')!;
  // The handle is a resolved path, so the home has to be resolved too, in case the temporary
  // folder is a link.
  expect(place.handle).toBe(join(realpathSync(home), '.tool/settings.json'));

  // The source registry and the parser both get their codec through this function, so planning and
  // editing use the plugin's same codec.
  const codecFor = (pluginId: string, codecId: string) => plugins.hostSourceCodec(pluginId, codecId);
  // The registry's own list is empty, so the descriptor can come from nowhere but the catalogue
  // that the package filled.
  const sources = new PluginConfigHostSourceRegistry([], {
    descriptorForCoordinate: (coordinate) => catalogue.descriptorForCoordinate(coordinate),
    hasSourceConsumer: () => false,
    codec: ({ pluginId, codecId }) => codecFor(pluginId, codecId),
  });
  const resolver = new PluginConfigOperationResolver(sources.resolverPorts);
  const planner = new PluginConfigOperationPlanner(ports, resolver, (request) => sources.materialize(request));
  // The text is followed to the end: the planner turns this parameter into the adapter input, and
  // the edit below writes it into the settings.
  const asked = { localId: 'mcp', operationId: 'replace-owned', params: { text: 'привет' }, bindings: {} };
  const prepared = await planner.prepare('installation', 'tool', manifest, asked);
  expect(prepared).toEqual({ ok: true, request: { operation: 'replace-owned', adapterInput: 'привет' } });

  // The pool's run is a bare mock that returns nothing, so an edit or inspection that was sent
  // there would yield no result. The plugin's codec has to do both.
  const parser = createPluginConfigParserProcess({ pool: { run: vi.fn(), stop() {} } });
  // Must come before the first plan, since it tells the parser where to find the codec and the
  // provider of an adapter.
  parser.bindProductCodecFor(codecFor, ports.providerForAdapter);
  const edit = { owner: 'tool', adapterId: place.adapterId!, endpoint, token: 'привет' };
  const plan = await parser.planProduct({ ...edit, text: '', operation: 'replace-owned' });
  expect(plan).toMatchObject({ ok: true, outcome: 'edited', change: 'add', secret: true });
  // The expectation above does not narrow the type for TypeScript, hence the second look at ok.
  const text = plan.ok ? plan.text : '';
  expect(text).toContain('"vorn": "привет"');
  // Closes the circle: the planned text goes back through inspection with the same owner, adapter
  // and token, and is recognised as configured.
  expect(await parser.inspect({ ...edit, text })).toBe('configured');
});
