/*
 * Follows one configuration target from a package in a built product to a finished edit of a
 * settings file. The host is composed from that build and started, the plugin list is requested,
 * and the catalogue is awaited before anything is resolved. The text then passes from the
 * operation's parameters through the planner into adapterInput, and is given to the parser as the
 * token to write. Host sources and parser share one codec lookup, so both steps depend on what the
 * package ships.
 */
import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { PLUGIN_CONFIG_ADAPTER_INPUT_ENDPOINT as endpoint } from '#contracts/plugin-api/configuration/product-tasks.ts';
import { pluginConfigTargetById } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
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
import { forkUtilityProcess } from '#shell/services/utility-process.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { buildWithPackages } from '#test/driver/plugin-packages.ts';
import { writeConfigSample } from '#test/plugins/configuration/package.ts';
import { withProductDeclarationDeployment } from './deploy.ts';

test('a shipped package’s target is found once plugins were listed, and its own codec plans the edit', async () => {
  const targets = { mcp: descriptorRow() };
  const built = buildWithPackages(process.cwd(), makeFolder({}), [await writeConfigSample({ targets })]);
  // The composition starts from an empty plugin host, and the empty command line keeps the test
  // runner's own arguments from being taken for switches.
  const { pluginHost } = withProductDeclarationDeployment({ pluginHost: {} }, built, []);
  const { shell, page, home, pluginFeatures, events } = await startTestHost([], { pluginHost: pluginHost! }, built);
  vi.spyOn(shell, 'fork').mockImplementation(forkUtilityProcess as never);
  let core: PluginHostServices | undefined;
  // The lazy feature serves to get hold of the host's services: its callback stores them and
  // returns an empty object. Until load has resolved, core is undefined, so the assertion below
  // depends on the awaits above it.
  const probe = pluginFeatures.lazy([], async (host) => ((core = host), {}));
  await apiOf(page).pluginsList();
  await probe.load();

  const { manager, plugins } = core!;
  const catalogue = manager.authority.configCatalogue() as PluginConfigTargetCatalogue;
  // The catalogue fills in the background, so its generation is polled for up to 20 seconds.
  // Resolving a target before it reaches 1 would race with that work.
  await vi.waitFor(() => expect(catalogue.generation()).toBe(1), 20_000);
  expect(events().filter(({ code }) => code.startsWith('config_'))).toEqual([]);
  const ports = createSignedConfigTargetPorts(catalogue, () => 1);
  const manifest = manager.admittedManifest('tool');
  const place = ports.resolve('tool', pluginConfigTargetById(manifest, 'mcp')!, 'replace-owned')!;
  // The home folder is resolved first, since a temporary folder may be reached through a link
  // while the handle holds the real path.
  expect(place.handle).toBe(join(realpathSync(home), '.tool/settings.json'));

  const codecFor = (pluginId: string, codecId: string) => plugins.hostSourceCodec(pluginId, codecId);
  const sources = new PluginConfigHostSourceRegistry([], {
    descriptorForCoordinate: (coordinate) => catalogue.descriptorForCoordinate(coordinate),
    hasSourceConsumer: () => false,
    codec: ({ pluginId, codecId }) => codecFor(pluginId, codecId),
  });
  const resolver = new PluginConfigOperationResolver(sources.resolverPorts);
  const planner = new PluginConfigOperationPlanner(ports, resolver, (request) => sources.materialize(request));
  const asked = { localId: 'mcp', operationId: 'replace-owned', params: { text: 'привет' }, bindings: {} };
  const prepared = await planner.prepare('installation', 'tool', manifest, asked);
  // The Cyrillic text has to arrive unchanged, which would show an encoding slip between the
  // processes.
  expect(prepared).toEqual({ ok: true, request: { operation: 'replace-owned', adapterInput: 'привет' } });

  // The pool's run is a bare mock that answers undefined, so the plan asserted below cannot be its
  // work. It has to come through the codec lookup bound on the next line.
  const parser = createPluginConfigParserProcess({ pool: { run: vi.fn(), stop() {} } });
  parser.bindProductCodecFor(codecFor, ports.providerForAdapter);
  const edit = { owner: 'tool', adapterId: place.adapterId!, endpoint, token: 'привет' };
  const plan = await parser.planProduct({ ...edit, text: '', operation: 'replace-owned' });
  expect(plan).toMatchObject({ ok: true, outcome: 'edited', change: 'add', secret: true });
  // The assertion above does not narrow the type for the compiler, so the text is taken out by a
  // check of ok.
  const text = plan.ok ? plan.text : '';
  expect(text).toContain('"vorn": "привет"');
  // Reading the planned text back with the same token closes the circle: what the codec wrote, it
  // also recognises.
  expect(await parser.inspect({ ...edit, text })).toBe('configured');
});
