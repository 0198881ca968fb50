/*
 * Checks the ports that plugin features get from the host, first against a plain object with
 * declared paths and then against a started test host whose collaborators are joined in mid-test.
 * The later tests cover when ledgers load, how a captured caller loses its rights, which folder an
 * automated run picks, and what a plugin start and an isolated environment contain.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { type DeclaredPaths, NO_PLUGINS } from './plugin-collaborators.ts';
import {
  authorizeWebPreviewConsumer,
  captureResourceCaller,
  managedRuntimeRegistry,
  managedRuntimeRoot,
  pickOpenFolder,
  productLocationFile,
  productRootDirectory,
  resolveSidecarPackage,
} from './plugin-ports.ts';
import {
  EMPTY_PLUGIN_HOST_COMPOSITION,
  initializePluginStartup,
  withPluginHost,
  isolatedHomeEnvironment,
} from './start/plugin-startup.ts';
import { apiOf, startTestHost } from './testing.ts';

/**
 * `homeLocation` answers for every name here, so a null result can only come from the port's own
 * check of the declarations.
 */
const declaring = (declared: DeclaredPaths) => ({
  plugins: { ...NO_PLUGINS, declaredPathsOf: () => declared, homeLocation: (_id: string, name: string) => `~/${name}` },
});
const directory = (name: string, scope = 'project') => ({ path: name, kind: 'directory', scope });

test.each([
  ['read', '~/read', '~/read'],
  ['both', '~/both', null],
  ['folder', '~/folder', null],
  ['file', null, null],
  ['undeclared', null, null],
])('the declared path "%s" is the root %s and the location %s', (name, root, location) => {
  // "both" is declared to read and to write: reading makes it a root, writing denies it a
  // location. "file" is only written and no directory, so it gets neither.
  const files = ['both', 'file'].map((file) => ({ path: file, kind: 'file' }));
  const host = declaring({ readPaths: ['read', 'both'], writePaths: [directory('folder'), ...files] });
  expect([productRootDirectory(host, 'a', name), productLocationFile(host, 'a', name)]).toEqual([root, location]);
});

test('the managed runtime needs exactly one project directory', () => {
  const rootOf = (...writePaths: DeclaredPaths['writePaths']) =>
    managedRuntimeRoot(declaring({ readPaths: [], writePaths }), 'a');
  // The machine-wide "cache" is filtered out, which leaves "state" as the single candidate. Two
  // project directories would be ambiguous, and a plugin without a manifest counts as having none.
  expect(rootOf(directory('cache', 'machine'), directory('state'))).toBe('~/state');
  expect(() => rootOf(directory('one'), directory('two'))).toThrow('runtime_root_undeclared');
  expect(() => managedRuntimeRoot({ plugins: NO_PLUGINS }, 'a')).toThrow('runtime_root_undeclared');
});

test('the ports refuse until their collaborators are there, and follow them then', async () => {
  const { features, host, page, openWindow } = await startTestHost();
  const owner = { ownerId: host.windowOwnerId(page), pluginId: 'agent' };
  // The port takes the asking page from the context and not from an argument, so each call runs
  // inside one. The owner stays that of the first page.
  const registry = (asking = page) => host.contexts.run(asking, () => managedRuntimeRegistry(host, owner));
  const authorize = () => authorizeWebPreviewConsumer(host, page, 'bearer');
  const sidecar = () => resolveSidecarPackage(host, page, 'agent', 'lease', {}, 'process');
  host.settings.set({ 'workbench.webPreview': true });
  expect(sidecar).toThrow('invalid_package_lease_ref');
  expect(authorize).toThrow();
  expect(registry()).toBeNull();

  // Kept by reference: the push further down changes what the joined collaborator answers.
  const operations: string[] = [];
  const recordPackageUser = vi.fn();
  features.join({
    provides: {
      resolvePluginPrincipal: () => 'agent',
      installationIdOf: () => 'installation',
      agentTaskOperations: () => operations,
      mcpRuntimeView: (_page, _id, consumer) => ({ consumer }) as never,
      // Answers its own arguments, which shows that the port passed on the window's owner and the
      // plugin's installation.
      resolveLeaseForSidecar: (ownerId, installationId) => [ownerId, installationId],
      recordPackageUser,
    },
  });
  // A name has one provider; a second one is refused instead of replacing the first.
  expect(() => features.join({ provides: { installationIdOf: () => null } })).toThrow('already');
  expect(sidecar()).toEqual([owner.ownerId, 'installation']);
  expect(recordPackageUser).toHaveBeenCalledOnce();
  expect(authorize).toThrow('web_preview_consumer_denied');
  operations.push('attach-context');
  expect(authorize()).toEqual({ ownerId: owner.ownerId, installationId: 'installation' });
  expect(registry()).toEqual({ consumer: 'vorn' });
  // The new window has another owner id than the one the registry is asked for.
  expect(() => registry(openWindow())).toThrow('mcp_registry_stale');

  host.settings.set({ 'ai.runtimeContext': 'never' });
  expect(authorize).toThrow('web_preview_not_shared');
  host.settings.set({ 'workbench.webPreview': false });
  // The collaborator would still answer; the plugin's setting for the project turns the registry
  // off before it is asked. Sharing is also still "never" by now, yet the preview's own switch is
  // checked first and decides the error.
  await apiOf(page).setPluginConfig('agent', 'ai.mcpRegistry', false, 'project');
  expect(authorize).toThrow('web_preview_disabled');
  expect(registry()).toBeNull();
});

test('the ledgers of agents load for the first commit after a start', async () => {
  const { host, page, folder, pluginFeatures } = await startTestHost();
  // A plugin's first call brings the plugin host, but not what only agents need.
  await pluginFeatures.lazy([], async () => ({})).load();
  // Capturing the page's context is the visible sign that a commit is really being attributed.
  const looks = vi.spyOn(host.contexts, 'capture');
  const commit = () => host.plugins.attributeGitCommit(page, folder, new AbortController().signal, () => {});
  await commit();
  expect(looks).not.toHaveBeenCalled();
  // The folder alone makes the difference: the same call, on the same host, now goes on to the
  // ledgers.
  mkdirSync(path.join(host.userDataDirectory, 'agent-ledgers'));
  await commit();
  expect(looks).toHaveBeenCalledWith(page);
});

test.each(['project', 'principal', 'installation', 'page'])(
  "a decoder's caller is fenced with its %s",
  async (ended) => {
    const { features, host, page } = await startTestHost();
    // Read anew at each call, so changing a field replaces the principal's plugin or the
    // installation under a caller that was captured before.
    const now = { principal: 'decoder', installation: 'one' };
    features.join({
      provides: { resolvePluginPrincipal: () => now.principal, installationIdOf: () => now.installation },
    });
    const caller = captureResourceCaller(host, page, 'bearer', 'decoder');
    caller.assertCurrent();
    if (ended === 'project') await apiOf(page).activateWorkspace(null);
    else if (ended === 'page') page.reload();
    else Object.assign(now, { [ended]: 'another' });
    expect(caller.assertCurrent).toThrow('invocation_generation_fenced');
    // The signal belongs to the page's room, so only the reload aborts it. The other three endings
    // are noticed when `assertCurrent` is called.
    expect(caller.signal.aborted).toBe(ended === 'page');
  },
);

test('only an end-to-end run picks a folder by itself', async () => {
  const { home, folder } = await startTestHost();
  const link = path.join(home, 'link');
  symlinkSync(folder, link);
  const pick = (named: string, automation = true) =>
    pickOpenFolder({ automation, environment: { VORN_E2E_OPEN_FOLDER_PICK: named } });
  // A named folder counts for nothing outside an automated run.
  expect(pick(link, false)).toBeNull();
  expect(await pick(link)!()).toBe(folder);
  // An existing file gets through the path lookup and fails at the directory check.
  await expect(pick(process.execPath)!()).rejects.toThrow('is not a directory');
});

test('"--disable-plugins" leaves the product and a development session out', () => {
  const start = (...argv: string[]) =>
    withPluginHost(
      initializePluginStartup(isolatedHomeEnvironment, argv, () => ({ session: 1 }) as never),
      { ideActionProviders: ['own'] },
    );
  expect(start()).toEqual({
    pluginsAvailable: true,
    pluginHost: { ideActionProviders: ['own'] },
    pluginDevelopment: { session: 1 },
  });
  expect(start('--disable-plugins')).toEqual({
    pluginsAvailable: false,
    pluginHost: EMPTY_PLUGIN_HOST_COMPOSITION,
    pluginDevelopment: null,
  });
});

test("an isolated environment leads nowhere near the person's home", () => {
  // Frozen, so that a write to the source would throw: the isolated environment has to be a new
  // object.
  const source = Object.freeze({ HOME: '/home/anna', ZDOTDIR: '/home/anna', HISTFILE: '/home/anna/h', LANG: 'ru' });
  const isolated = isolatedHomeEnvironment('/session', source, 'linux');
  // Each value is either the session's folder or the language, so no path below the old home is
  // left.
  expect(new Set(Object.values(isolated))).toEqual(new Set(['/session', 'ru']));
  // Windows splits the home into drive and path; at the root of a drive the path is a lone
  // backslash, not empty.
  expect(isolatedHomeEnvironment('D:\\', source, 'win32')).toMatchObject({ HOMEDRIVE: 'D:', HOMEPATH: '\\' });
  expect(isolatedHomeEnvironment('D:\\a', source, 'win32')).toMatchObject({ HOMEPATH: '\\a', APPDATA: 'D:\\a' });
});
