/*
 * Puts a test host through what a person, a window or another program does to plugins, and checks
 * what the host API and the manager then answer. Most cases start from `running`, which switches
 * "notes" on, makes message boxes answer 0 and takes the plugin's bearer; the listing cases and
 * the automation case build their host themselves. Calls that go past the API, to the manager,
 * settings or file access, mostly run in `host.contexts.run(page, …)`, so that they are answered
 * for that window. Message box answers, the `phases` a window heard and the files on disk are
 * shared within one test, so the order of steps matters there.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { tryTakeLease } from '../../filesystem/durable/lease-file.ts';
import { installedInventoryPath, QUOTA_LEASE } from '../packages/admission/cache/storage/layout.ts';
import { placePlugin, quiescingWindow, startPluginTestHost } from './testing.ts';

const FILES = { capabilities: ['files-workspace'], optionalCapabilities: ['secrets'] };

/**
 * Finds the entry in the runtime listing, the one listing that carries bearers. The id must be
 * listed; for a plugin that is off the result is undefined in spite of the type.
 */
async function bearerOf(api: HostApi, id: string): Promise<string> {
  return (await api.pluginsRuntimeList()).find((entry) => entry.id === id)!.principal!;
}

/**
 * Reads the digest and generation right before deciding, so the decision rests on current facts. A
 * test of outdated facts has to call `pluginsPermissionDecide` itself with values kept from
 * earlier.
 */
async function decide(api: HostApi, id: string, capability: string, decision: 'grant' | 'deny') {
  const { packageDigest, generation } = (await api.pluginsPermissions(id))!;
  return api.pluginsPermissionDecide(id, capability, decision, packageDigest, generation);
}

/** A host whose plugin "notes" is on, with its bearer. */
async function running(manifest: object = FILES) {
  const started = await startPluginTestHost({ notes: manifest });
  await started.api.pluginsSetEnabled('notes', true);
  // Button 0 is consent in the permission questions below. A test that wants a refusal puts its
  // own answer here before it asks.
  started.shell.answers.messageBox = () => 0;
  const { manager } = await started.pluginHost();
  return { ...started, manager, bearer: await bearerOf(started.api, 'notes') };
}

describe('listing', () => {
  it.each([
    ['no package', {}, []],
    ['plugins disabled', { notes: {} }, ['--disable-plugins']],
  ])('answers without the manager with %s', async (_name, packages, commandLine) => {
    const { api, host } = await startPluginTestHost(packages, commandLine);
    // Set once the host has started, so only calls that the four questions below cause would
    // count.
    const usePluginMachineKeys = vi.spyOn(host.settings, 'usePluginMachineKeys');
    expect(await api.pluginsList()).toEqual([]);
    expect(await api.pluginsRuntimeList()).toEqual([]);
    expect((await api.pluginsRuntimePlan()).entries).toEqual([]);
    expect(await api.pluginsHostActions()).toBeNull();
    expect(usePluginMachineKeys).not.toHaveBeenCalled();
  });

  it('switches nothing on while plugins are disabled', async () => {
    const { api } = await startPluginTestHost({ notes: {} }, ['--disable-plugins']);
    await expect(api.pluginsSetEnabled('notes', true)).rejects.toThrow('plugin_packages_unavailable');
  });

  it('switches a plugin on while something else changes the package cache', async () => {
    const { api, host, pluginHost } = await startPluginTestHost({ notes: {} });
    await pluginHost();
    const cacheRoot = path.join(host.userDataDirectory, 'plugin-package-cache');
    mkdirSync(cacheRoot, { recursive: true, mode: 0o700 });
    // The lease is taken before the switch begins and let go 400 ms later. The switch therefore
    // meets a cache that is in use, and must outlast that rather than fail or leave the plugin
    // off.
    const lease = tryTakeLease(path.join(cacheRoot, QUOTA_LEASE))!;
    const switching = api.pluginsSetEnabled('notes', true);
    setTimeout(() => lease.release(), 400);
    await switching;
    expect(await api.pluginsList()).toMatchObject([{ id: 'notes', enabled: true }]);
  });

  it('lists the plugins for the person however many switches come meanwhile', async () => {
    const { api, host, page, pluginHost } = await startPluginTestHost({ notes: {} });
    const { manager } = await pluginHost();
    let switches = 0;
    // Bound before the spy replaces the method; the mock would otherwise call itself without end.
    const entry = manager.entry.bind(manager);
    vi.spyOn(manager, 'entry').mockImplementation((id, builtin) => {
      const listed = entry(id, builtin);
      // Switches after the entry was worked out, so what the listing has just read is already
      // outdated. The count runs 1 to 5 and odd numbers switch on: on, off, on, off, on. The
      // plugin thus ends enabled, and the listing must show that last state.
      if (switches < 5) host.contexts.run(page, () => host.settings.setPluginEnabled(id, ++switches % 2 === 1));
      return listed;
    });
    expect(await api.pluginsList()).toMatchObject([{ id: 'notes', enabled: true }]);
    expect(switches).toBe(5);
  });

  it('gives a bearer only to what is on and admitted, and says why the rest is blocked', async () => {
    const { api, host } = await startPluginTestHost({ notes: {}, off: {}, old: { api: 1 } });
    // The code imports a Node module, and switching such a plugin on is rejected. Its entry must
    // stay in both listings all the same.
    placePlugin(host.userDataDirectory, 'linked', {}, 'import "node:fs";');
    await api.pluginsSetEnabled('notes', true);
    await expect(api.pluginsSetEnabled('linked', true)).rejects.toThrow();
    const entries = await api.pluginsRuntimeList();
    // Each row is id, has a bearer, has an error. "off" has neither, since being off is no error;
    // "old" is blocked by its manifest although nobody tried to switch it on.
    expect(entries.map(({ id, principal, error }) => [id, principal !== undefined, error !== undefined])).toEqual([
      ['linked', false, true],
      ['notes', true, false],
      ['off', false, false],
      ['old', false, true],
    ]);
    const listed = await api.pluginsList();
    expect(listed.find(({ id }) => id === 'linked')).toMatchObject({ runtime: 'blocked', manifest: { id: 'linked' } });
    // The package listing must not hand out bearers; they belong to the runtime listing alone.
    expect(listed.some((entry) => 'principal' in entry)).toBe(false);
  });

  it('prepares a declared plugin, whose container subject stands until it is switched off', async () => {
    const { api, host, page, pluginHost } = await startPluginTestHost({ notes: {} });
    const { manager } = await pluginHost();
    await api.pluginsSetEnabled('notes', true);
    const { entries, facts } = await api.pluginsRuntimePlan();
    expect(facts).toMatchObject({ version: 1, installationGeneration: manager.installGeneration() });
    const tag = entries[0]!.declarationTag!;
    // Preparing needs the very tag that the plan gave out; another one is fenced off. With the
    // right tag, a third argument of 1 is refused as expired, while undefined sets no such limit.
    await expect(api.pluginsPrepareRuntime('notes', '0'.repeat(64))).rejects.toThrow('plugin_activation_facts_fenced');
    await expect(api.pluginsPrepareRuntime('notes', tag, 1)).rejects.toThrow('plugin_activation_expired');
    const { principal } = await api.pluginsPrepareRuntime('notes', tag, undefined, 'foreground', 'one');
    expect(await api.pluginsPromoteRuntime('notes', tag, 'one')).toBe(false);

    const inWindow = <T>(work: () => T): T => host.contexts.run(page, work);
    expect(inWindow(() => host.plugins.resolvePluginPrincipal(page, principal!))).toBe('notes');
    // One subject is captured here and asked twice. It has to notice the switch by itself, as
    // whoever holds it doesn't capture it again.
    const subject = inWindow(() => manager.captureContainerRuntime('notes'))!;
    expect(subject.packageKey).toMatch(/^notes@sha256:/);
    expect(await manager.readPackageText('notes', 'main.js')).toContain('activate');
    expect(inWindow(() => subject.isCurrent())).toBe(true);
    await api.pluginsSetEnabled('notes', false);
    expect(inWindow(() => subject.isCurrent())).toBe(false);
  });
});

describe('bearers', () => {
  it('are refused in another window, after a reload and once the plugin is off', async () => {
    const { api, host, page, openWindow, bearer, phases, events } = await running();
    // Gives back a function, because `toThrow` has to make the call itself to catch the error.
    const resolve = (at: typeof page, one: string) => () => host.plugins.resolveIssuedPrincipal(at, one);
    expect(resolve(openWindow(), bearer)).toThrow('may not do that');
    await api.pluginsSetEnabled('notes', false);
    expect(phases).toEqual(['draining notes', 'released notes']);
    // Asked twice on purpose: both calls are refused, yet the refusal is written to the events
    // only once.
    expect(resolve(page, bearer)).toThrow('Plugin is no longer active');
    expect(resolve(page, bearer)).toThrow('Plugin is no longer active');
    expect(events().filter(({ code }) => code === 'plugin_principal_refused')).toHaveLength(1);

    await api.pluginsSetEnabled('notes', true);
    const second = await bearerOf(api, 'notes');
    page.reload();
    // The plugin is still on, so the refusal is the one for a foreign window and not "no longer
    // active": the bearer belonged to the page load that is gone. The reload takes effect after
    // the call returns, hence the wait.
    await vi.waitFor(() => expect(resolve(page, second)).toThrow('may not do that'));
  });

  it('reach only the plugin’s own settings', async () => {
    const { api, bearer } = await running();
    // The same value goes through for the plugin's own id in the project. Changing only the id, or
    // only the scope to the machine, is enough to be rejected.
    await api.setPluginConfig('notes', 'limit', 3, 'project', bearer);
    await expect(api.setPluginConfig('other', 'limit', 3, 'project', bearer)).rejects.toBeDefined();
    await expect(api.setPluginConfig('notes', 'limit', 3, 'machine', bearer)).rejects.toBeDefined();
  });
});

describe('permissions', () => {
  it('grants an optional one after the person confirms, and refuses facts that have moved', async () => {
    const { api, shell, host, page, bearer, phases } = await running();
    // The probe for the permission: it throws an error naming "secrets" while that is not granted,
    // and returns the key prefixed with the plugin's id once it is.
    const useSecrets = () => host.contexts.run(page, () => host.plugins.secretKey(page, bearer, 'token', 'project'));
    expect(useSecrets).toThrow('secrets');
    shell.answers.messageBox = ({ cancelId }) => cancelId;
    expect(await decide(api, 'notes', 'secrets', 'grant')).toBe('cancelled');
    shell.answers.messageBox = () => 0;
    expect(await decide(api, 'notes', 'secrets', 'grant')).toBe('saved');
    // One drain for two decisions: the cancelled question must not have disturbed the window. The
    // bearer from before the grant still works afterwards.
    expect(phases).toEqual(['draining notes', 'released notes']);
    expect(useSecrets()).toBe('notes:token');

    // Kept from before the denial, which moves the facts. A grant that arrives with these must not
    // undo the denial, so it is answered as stale.
    const before = (await api.pluginsPermissions('notes'))!;
    await decide(api, 'notes', 'secrets', 'deny');
    const late = api.pluginsPermissionDecide('notes', 'secrets', 'grant', before.packageDigest, before.generation);
    expect(await late).toBe('stale');
    expect(useSecrets).toThrow('secrets');
    // The manifest of "notes" doesn't name "exec" at all, so there is nothing to grant.
    expect(await decide(api, 'notes', 'exec', 'grant')).toBe('unavailable');
  });

  it('has closed the files and taken the paths when a denial answers', async () => {
    const { api, host, page, folder } = await running();
    await api.activateWorkspace(folder);
    const file = path.join(folder, 'a.txt');
    writeFileSync(file, 'a');
    const mayRead = () => host.contexts.run(page, () => host.access.allows(file, 'read', 'notes'));
    const close = vi.fn();
    expect(mayRead()).toBe(true);
    // Stands for a file that the plugin holds open; `close` is how the host takes it back.
    host.contexts.run(page, () => host.plugins.retainFilePermission(page, 'notes', file, close));
    await decide(api, 'notes', 'files-workspace', 'deny');
    // Checked without waiting: once the decision has answered, the file must be closed already,
    // and exactly once.
    expect(close).toHaveBeenCalledOnce();
    expect(mayRead()).toBe(false);
  });

  it('follow a settings file that another program changes, also once the page was loaded anew', async () => {
    const { api, host, page, folder } = await running();
    await api.activateWorkspace(folder);
    page.reload();
    // The reloaded page gets a window API of its own, and the workspace is activated again through
    // it. The case would otherwise only show that the first load follows the file.
    const { api: next } = quiescingWindow(page);
    await next.activateWorkspace(folder);
    const mayRead = () => host.contexts.run(page, () => host.access.allows(folder, 'read', 'notes'));
    expect(mayRead()).toBe(true);
    await next.getSettings();
    const files = host.contexts.run(page, () => host.settings.filesFor(folder));
    // Several files can apply to the folder, and some may not exist. The one wanted is the first
    // that mentions the plugin, since it holds the switch.
    const file = files.find((each) => existsSync(each) && readFileSync(each, 'utf8').includes('"notes"'))!;
    // With a string pattern `replace` changes the first "true" only. It is written past the host's
    // own settings code, as another program would do.
    writeFileSync(file, readFileSync(file, 'utf8').replace('true', 'false'));
    // Nothing tells the host of the write, so it has to notice the change in its own time, for
    // which up to 20 seconds are allowed.
    await vi.waitFor(() => expect(mayRead()).toBe(false), 20_000);
  });

  it('tells the person of a denial that can’t be saved, and leaves the file alone', async () => {
    const { api, host, shell } = await running();
    const journal = path.join(host.userDataDirectory, 'plugin-consent.json');
    // Makes the journal one that the host can't save to, so that the denial can take effect but
    // not be kept.
    writeFileSync(journal, '{"schemaVersion":99}');
    const shown: string[] = [];
    // `push` returns the new length, and times 0 that is always 0: the message is recorded and
    // answered with the first button in one expression.
    shell.answers.messageBox = ({ message }) => shown.push(message) * 0;
    expect(await decide(api, 'notes', 'files-workspace', 'deny')).toBe('unsaved');
    expect(shown).toEqual(['Your decision is not saved']);
    // The denial is in force although it was not saved. Failing to write must never leave the
    // permission standing.
    expect((await api.pluginsPermissions('notes'))?.rows[0]?.permitted).toBe(false);
    expect(readFileSync(journal, 'utf8')).toBe('{"schemaVersion":99}');
  });

  it('waits for every window that runs plugins, until it answers or goes', async () => {
    const { api, openWindow, folder } = await running();
    const other = openWindow(folder);
    // With false this window hears of the drain but doesn't answer it, so its phases stop at
    // "draining notes".
    const silent = quiescingWindow(other, false);
    await silent.api.pluginsRuntimeList();
    const denial = decide(api, 'notes', 'files-workspace', 'deny');
    await vi.waitFor(() => expect(silent.phases).toEqual(['draining notes']));
    // Still permitted while the window is silent: the denial takes hold only when each window
    // concerned has answered or gone. The reload below makes the silent one go.
    expect((await api.pluginsPermissions('notes'))?.rows[0]?.permitted).toBe(true);
    other.reload();
    expect(await denial).toBe('saved');
  });

  it('keeps the installation across an update, and turns the old bytes’ grants into denials', async () => {
    const { api, host, page, manager } = await running();
    await decide(api, 'notes', 'secrets', 'grant');
    const installation = manager.knownInstallationIdentity('notes');
    const inWindow = <T>(work: () => T): T => host.contexts.run(page, work);
    const replace = (version: string): boolean => {
      placePlugin(host.userDataDirectory, 'notes', { ...FILES, version });
      // An installer would have admitted the new bytes.
      rmSync(installedInventoryPath(path.join(host.userDataDirectory, 'plugin-package-cache'), 'notes'));
      // No digest is passed, so the manager reads it from the bytes that were just placed.
      inWindow(() => manager.forgetCachedPackage('notes'));
      expect(inWindow(() => manager.admittedManifest('notes')?.version)).toBe(version);
      return inWindow(() => manager.allows('notes', 'secrets'));
    };
    // The first replacement gives the bytes that the grant was made for, so it stands. Version
    // 2.0.0 has another digest and turns the grant into a denial, which is why going back to 1.0.0
    // doesn't bring it back.
    expect([replace('1.0.0'), replace('2.0.0'), replace('1.0.0')]).toEqual([true, false, false]);
    expect(inWindow(() => manager.installationIdentity('notes'))).toBe(installation);
  });

  it('turns the answers of an install review into rows, unless the package changed meanwhile', async () => {
    const { shell, host, page, manager } = await running({ capabilities: ['exec'], optionalCapabilities: ['secrets'] });
    // The installed directory doubles as the staged one, so changing `main.js` further down
    // changes the candidate.
    const staged = manager.pluginDir('notes');
    const review = () => manager.reviewPermissions(manager.readManifest('notes')!, staged, () => shell.windows()[0]!);
    const allowed = () => host.contexts.run(page, () => ['exec', 'secrets'].map((one) => manager.allows('notes', one)));
    expect(allowed()).toEqual([false, false]);
    shell.answers.messageBox = () => 1;
    await expect(review()).rejects.toThrow('plugin_permission_review_declined');
    // Answers 1, a refusal, to the question that names secrets, and 0 to the other. Refusing an
    // optional capability leaves the review standing, whereas answering 1 throughout, as above,
    // declined the whole package.
    shell.answers.messageBox = ({ message }) => Number(message.includes('secrets'));
    const answered = await review();
    await answered.validate();
    // Nothing is granted until this call. `validate` comes first, because it is what finds a
    // package that changed after the person answered.
    answered.commit();
    expect(allowed()).toEqual([true, false]);
    writeFileSync(path.join(staged, 'main.js'), '// other');
    await expect(answered.validate()).rejects.toThrow('plugin_permission_candidate_changed');
  });
});

describe('removal', () => {
  it('stops at a cancelled export, and otherwise ends the installation, its settings and its bearer', async () => {
    const { api, shell, host, page, manager, bearer, features } = await running();
    // A null path is a cancelled dialog. The removal must then answer false and leave the package
    // where it is.
    shell.answers.saveDialog = () => null;
    expect(await api.pluginsUninstall('notes', 'export', 'export')).toBe(false);
    expect(existsSync(manager.pluginDir('notes'))).toBe(true);

    // Read while the plugin is still installed; afterwards the manager answers null.
    const installationId = manager.knownInstallationIdentity('notes');
    const resources = vi.fn();
    features.join({ revoke: { resources } });
    expect(await api.pluginsUninstall('notes')).toBe(true);
    // The feature must be told the installation's id, which works only if authority is revoked
    // before consent forgets the plugin.
    expect(resources).toHaveBeenCalledWith(expect.objectContaining({ installationId }));
    expect(manager.knownInstallationIdentity('notes')).toBeNull();
    expect(host.contexts.run(page, () => host.settings.get().plugins)).toEqual({});
    expect(() => host.plugins.resolveIssuedPrincipal(page, bearer)).toThrow('Plugin is no longer active');
  });
});

it('holds an installed plugin to less than the product’s own', async () => {
  // Even with "external-config" declared and the plugin on, each of these questions must end in a
  // refusal, in the form its method uses: a result with a reason, an error, null or false.
  const { host, page, manager } = await running({ capabilities: ['external-config'] });
  host.contexts.run(page, () => {
    expect(manager.resolveNativeProfile('notes', 'run')).toMatchObject({ ok: false, requiresSignature: true });
    expect(manager.resolveHostService('notes', 'usage', 'read')).toMatchObject({
      code: 'host_service_capability_ungranted',
    });
    expect(() => manager.getConfigTargetMutation('notes', 'key')).toThrow(
      'does not hold config-target lookup authority',
    );
    expect(manager.homeLocation('notes', '.ssh')).toBeNull();
    expect(manager.agentLedgerOwnerAdmitted('notes')).toBe(false);
  });
});

it('lets an automated run’s plugin reach the loopback port that the run names', async () => {
  const [notes, target] = ['notes', { protocol: 'http:', hostname: '127.0.0.1', port: 8080 }];
  // Set before the host starts, and for "notes" only. Both plugins declare "http" and are on, so
  // the grant alone accounts for the different answers at the end.
  vi.stubEnv('VORN_E2E_PRIVATE_HTTP_GRANTS', JSON.stringify([{ pluginId: notes, ...target }]));
  // Registered at once, so the variable is restored even when an expectation fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  const manifest = { capabilities: ['http'] };
  const { api, host, page, pluginHost } = await startPluginTestHost({ notes: manifest, other: manifest }, [
    '--vorn-automation',
  ]);
  for (const id of [notes, 'other']) await api.pluginsSetEnabled(id, true);
  const { manager } = await pluginHost();
  const targets = (id: string) => host.contexts.run(page, () => manager.privateHttpTargets(id));
  expect([targets(notes), targets('other')]).toEqual([[target], []]);
});
