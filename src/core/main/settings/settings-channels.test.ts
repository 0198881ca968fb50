/*
 * Runs the settings and secrets handlers against real files in a temporary folder, with small
 * fakes for the pages, the vault and the registrar. Before each test the stores, the workspace
 * contexts and the announcer are built anew and the handlers are collected by channel name. A test
 * then invokes a handler as one of two pages, each in a project of its own, and checks the answer,
 * the files or the states that the announcer sent. A page has to ask for its settings first, since
 * the announcer passes over pages that it never answered.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { secretsChannels, settingsChannels } from '#contracts/shared/channels/settings.ts';
import type { SettingsState } from '#contracts/shared/settings/snapshot.ts';
import type { Page, Vault } from '#contracts/shared/shell/index.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { WindowWorkspaceContexts } from '../workspace/contexts.ts';
import { SecretsStore } from './secrets/secrets-store.ts';
import { SettingsAnnouncer } from './settings-announcer.ts';
import { registerSettingsChannels } from './settings-channels.ts';
import { SettingsStore } from './settings-store.ts';

type Handler = (call: Call, ...args: unknown[]) => unknown;

let root: string;
let handlers: Map<string, Handler>;
let announcer: SettingsAnnouncer;
let first: Page;
let second: Page;
let contexts: WindowWorkspaceContexts;

/**
 * Keyed by the page object, not its id. Entries of earlier tests may stay, because each test makes
 * new pages with empty lists.
 */
const events = new Map<Page, SettingsState[]>();

/** As much of a page as the settings need: one that remembers what it was told. */
function page(id: number): Page {
  const received: SettingsState[] = [];
  // `send` pushes into the same array that the map holds, so a test sees new events without asking
  // for them again.
  const target = { id, destroyed: false, send: (_name: string, state: SettingsState) => received.push(state) };
  events.set(target as unknown as Page, received);
  return target as unknown as Page;
}

beforeEach(() => {
  root = temporaryFolder();
  handlers = new Map();
  [first, second] = [page(1), page(2)];
  // Gives each project a file of its own: folder `project-1` leads to `project-1/settings.json`
  // under the root, and null to `none/settings.json`.
  const fileIn = (name: string) => (folder: string | null) => path.join(root, folder ?? 'none', name);
  const store = new SettingsStore({ userFile: path.join(root, 'settings.json'), projectFile: fileIn('settings.json') });
  const vault: Vault = {
    available: () => true,
    backend: () => 'test',
    encrypt: (text) => Buffer.from(text),
    decrypt: (bytes) => Buffer.from(bytes).toString(),
  };
  const secrets = new SecretsStore({
    vault,
    machineFile: path.join(root, 'secrets.json'),
    file: fileIn('secrets.json'),
  });
  contexts = new WindowWorkspaceContexts({
    initialFolder: ({ id }) => `project-${id}`,
    projectKey: (folder) => folder ?? '',
  });
  store.useWorkspaceContext(contexts);
  secrets.useWorkspaceContext(contexts);
  announcer = new SettingsAnnouncer({
    store,
    pages: () => [first, second],
    contexts,
  });
  // Closes the watchers and clears the timer even when a test fails, so that nothing reports into
  // the next one.
  onTestFinished(() => announcer.dispose());
  const registrar = {
    handle: (channel: { name: string }, handler: Handler) => void handlers.set(channel.name, handler),
    on: () => {},
  };
  // No `plugins` port is given, so the default that refuses every plugin principal is in force.
  registerSettingsChannels(registrar as ChannelRegistrar, {
    store,
    secrets,
    announcer,
    pickKeymap: async () => path.join(root, 'keybindings.json'),
  });
});

async function call<Answer = SettingsState>(
  from: Page,
  channel: { name: string },
  ...args: unknown[]
): Promise<Answer> {
  // `assertCurrent` does nothing here, so an import counts as current when it comes to storing its
  // keys.
  const control = { page: from, signal: new AbortController().signal, assertCurrent() {} };
  // The handler runs in the page's context, which decides the project it works on. The async
  // wrapper turns a synchronous throw into a rejection, which the `rejects` checks rely on.
  return contexts.run(from, async () => handlers.get(channel.name)?.(control, ...args)) as Promise<Answer>;
}

test('a change reaches the other windows, and the window that made it by its answer', async () => {
  const before = await call(first, settingsChannels.getSettings);
  await call(second, settingsChannels.getSettings);
  const after = await call(first, settingsChannels.patchSettings, { theme: 'other' });
  expect(after.settings.theme).toBe('other');
  // Each read raises the one counter that all pages share: the first answer has revision 1, the
  // second page's 2 and the patch's 3.
  expect(after.revision).toBeGreaterThan(before.revision);
  await vi.waitFor(() => expect(events.get(second)).toMatchObject([{ settings: { theme: 'other' } }]));
  // Pages are told in the order of `pages`, so once the second has its event the first has already
  // been compared and passed over.
  expect(events.get(first)).toEqual([]);
});

test('a change in one project is no news to the window of another', async () => {
  await call(first, settingsChannels.getSettings);
  await call(second, settingsChannels.getSettings);
  await call(first, settingsChannels.patchSettings, { sidebarWidth: 400 });
  await call(second, settingsChannels.patchSettings, { tabSize: 7 });
  // The list must match in length too: both patches reach the first window in one event, as its
  // own patch was already known to it from the answer.
  await vi.waitFor(() => expect(events.get(first)).toMatchObject([{ settings: { sidebarWidth: 400, tabSize: 7 } }]));
  expect(events.get(second)).toEqual([]);
});

test('a file edited by hand counts at once, with what is wrong in it', async () => {
  await call(first, settingsChannels.getSettings);
  announcer.rewatch();
  const file = await call<string>(first, settingsChannels.ensureProjectSettingsFile);
  // `wordWrap` needs a boolean, so "no" is dropped and reported while `tabSize` from the same file
  // still counts.
  writeFileSync(file, '{ "tabSize": 3, "wordWrap": "no" }');
  await vi.waitFor(
    () =>
      expect(events.get(first)?.at(-1)).toMatchObject({
        settings: { tabSize: 3, wordWrap: false },
        rejected: [{ file, keys: ['wordWrap'] }],
      }),
    { timeout: 10_000 },
  );
});

test('imported keys are stored before the answer', async () => {
  mkdirSync(root, { recursive: true });
  writeFileSync(path.join(root, 'keybindings.json'), '[{ "key": "f7", "command": "workbench.action.files.save" }]');
  const result = await call(first, settingsChannels.importKeybindings, 'vscode', 'manual', ['save']);
  expect(result).toMatchObject({ stats: { imported: 1 }, keybindings: { 'builtin.save': 'F7' } });
  // Read without waiting: the handler answers after the store has written.
  expect(readFileSync(path.join(root, 'settings.json'), 'utf8')).toContain('builtin.save');
});

test('plugins reach nothing until their rights are known', async () => {
  await call(first, secretsChannels.secretSet, 'token', 'x', undefined, 'machine');
  expect(await call(first, secretsChannels.secretGet, 'token', undefined, 'machine')).toBe('x');
  const principal = { plugin: 'a' };
  const refused = { code: 'ipcErrors.pluginPrincipalDenied' };
  await expect(call(first, secretsChannels.secretGet, 'token', principal, 'machine')).rejects.toMatchObject(refused);
  // The principal is the last argument here, and the refusal comes before the store is touched.
  await expect(
    call(first, settingsChannels.setPluginConfig, 'a', 'key', 1, 'machine', principal),
  ).rejects.toMatchObject(refused);
});
