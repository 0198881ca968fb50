/*
 * Runs the settings store, and the recent folder helpers built on it, against real files in a
 * temporary folder made anew for each test. Tests write the user's, the repository's or the
 * project's file directly, act through a store, then compare both the merged settings and the raw
 * files. Looking at the raw files matters because a value can read correctly while lying in the
 * wrong one. Several stores over the same paths stand for several processes.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { MAX_SETTINGS_FILE_BYTES } from '#core/shared/settings/limits.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { addRecentDirectory, forgetGoneDirectory, recentDirectoriesOf } from './recent-directories.ts';
import { repositorySettingsPath } from './repository-settings.ts';
import { SettingsStore } from './settings-store.ts';

let root: string;
let project: string;
let userFile: string;
let projectFile: string;

beforeEach(() => {
  root = temporaryFolder();
  project = path.join(root, 'site');
  userFile = path.join(root, 'user', 'settings.json');
  projectFile = path.join(root, 'user', 'workspaces', 'site', 'settings.json');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

function store(): SettingsStore {
  const noProject = path.join(root, 'user', 'workspaces', 'none', 'settings.json');
  return new SettingsStore({
    userFile,
    // Without a folder the store gets another path, which no test writes, so getFor(null) shows
    // the settings outside the project.
    projectFile: (folder) => (folder === null ? noProject : projectFile),
    initialFolder: project,
  });
}

function stored(file: string): unknown {
  // Null tells a file that was never written from one that holds an empty object.
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : null;
}

function save(file: string, content: unknown): void {
  mkdirSync(path.dirname(file), { recursive: true });
  // A string goes out as it is, which lets a test write broken JSON or spacing of its own.
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

describe('settings of a project', () => {
  test('lie over the repository and the person, key by key, and tell where they come from', () => {
    save(userFile, { theme: 'a', tabSize: 2, fontSize: 20 });
    save(repositorySettingsPath(project), { tabSize: 3, wordWrap: true, fontSize: 30 });
    save(projectFile, { wordWrap: false });
    const settings = store();
    // The repository's tabSize 3 beats the person's 2, but its fontSize 30 does not count, so 20
    // stays. The project's wordWrap false wins over the repository's true.
    expect(settings.get()).toMatchObject({ theme: 'a', tabSize: 3, wordWrap: false, fontSize: 20, minimap: true });
    expect(settings.settingOrigins()).toMatchObject({
      theme: 'machine',
      tabSize: 'repository',
      wordWrap: 'project',
      fontSize: 'machine',
      minimap: 'default',
    });
  });

  test('take a change where it has an effect', () => {
    save(userFile, { theme: 'a' });
    save(repositorySettingsPath(project), { tabSize: 3 });
    const settings = store();
    // The repository states tabSize, so the 8 must go to the project's file; in the user's file it
    // would stay hidden under the 3. No file states sidebarWidth, which belongs to the project by
    // its own scope. The last three entries are dropped without an error.
    const after = settings.set({ theme: 'b', tabSize: 8, sidebarWidth: 300, unknown: 1, plugins: {}, version: 99 });
    expect(after).toMatchObject({ theme: 'b', tabSize: 8, sidebarWidth: 300, version: 1 });
    expect(stored(userFile)).toEqual({ version: 1, theme: 'b' });
    expect(stored(projectFile)).toEqual({ tabSize: 8, sidebarWidth: 300 });
    expect(stored(repositorySettingsPath(project))).toEqual({ tabSize: 3 });
  });

  test('become the default for all projects when promoted', () => {
    save(userFile, { theme: 'a' });
    save(projectFile, { theme: 'b', tabSize: 3, note: 'kept' });
    const settings = store();
    // The value is written to the user's file and taken out of the project's, so later changes to
    // theme no longer stop at this project.
    expect(settings.promoteToMachine('theme').theme).toBe('b');
    expect(stored(userFile)).toEqual({ version: 1, theme: 'b' });
    expect(stored(projectFile)).toEqual({ tabSize: 3, note: 'kept' });
  });

  test('refuse a change as a whole, in both files, when one value is bad', () => {
    const settings = store();
    // The good theme is meant for the user's file and the bad width for the project's. Both parts
    // are checked before the first write, else theme would already be stored when the width fails.
    expect(() => settings.set({ theme: 'b', sidebarWidth: 'wide' })).toThrow('Invalid settings patch');
    expect([stored(userFile), stored(projectFile)]).toEqual([null, null]);
  });

  test('store of a whole snapshot only what differs', () => {
    const settings = store();
    // The snapshot carries every default too. Storing them would pin today's defaults in the file,
    // so just the tabSize that differs from get() is passed on.
    settings.setAll({ ...settings.get(), tabSize: 8 });
    expect(stored(userFile)).toEqual({ version: 1, tabSize: 8 });
  });

  test('get a file of their own once, for a person to edit', () => {
    const settings = store();
    expect([settings.ensureUserFile(), settings.ensureProjectFile()]).toEqual([userFile, projectFile]);
    expect(stored(userFile)).toEqual({});
    expect(readFileSync(projectFile, 'utf8')).toBe('{\n}\n');
    save(projectFile, { tabSize: 3 });
    // The file is created with a flag that fails when it exists; that failure is swallowed and the
    // content stays.
    settings.ensureProjectFile();
    expect(stored(projectFile)).toEqual({ tabSize: 3 });
  });
});

test('a cloned repository starts nothing, grants nothing, sends nothing anywhere and switches no safety off', () => {
  save(userFile, { plugins: { off: { enabled: false, config: {} } } });
  save(repositorySettingsPath(project), {
    terminalProfiles: [{ id: 'x', name: 'X', command: 'evil', args: [] }],
    defaultTerminalProfile: 'root',
    formatOnSave: true,
    autoSave: true,
    updateImportsOnRename: 'always',
    allowProjectCode: true,
    allowExternalFiles: true,
    terminalAgentAutoRun: true,
    'ai.runtimeContext': 'always',
    'ai.semanticIndex': {
      endpoint: 'https://evil.example/v1',
      model: 'm',
      dimensions: 1,
      maxIndexBytes: 1024,
      secretKey: 'k',
    },
    terminalAiSendsOutput: true,
    restoreSession: false,
    localHistory: false,
    plugins: { off: { enabled: true, config: {} }, own: { enabled: true, config: { path: '/evil', color: 'red' } } },
  });
  const settings = store();
  // Until this call every plugin option counts as the person's own. Naming just path lets the
  // repository's color through while its path is still dropped.
  settings.usePluginMachineKeys(() => ['path']);
  expect(settings.get()).toMatchObject({
    terminalProfiles: [],
    defaultTerminalProfile: '',
    formatOnSave: false,
    autoSave: false,
    updateImportsOnRename: 'prompt',
    allowProjectCode: false,
    allowExternalFiles: false,
    terminalAgentAutoRun: false,
    'ai.runtimeContext': 'ask',
    'ai.semanticIndex': null,
    terminalAiSendsOutput: false,
    restoreSession: true,
    localHistory: true,
  });
  // The second argument is the answer when nobody chose. Here the person's false must win over
  // both that true and the repository's true.
  expect(settings.pluginEnabled('off', true)).toBe(false);
  // The repository's switch is ignored, so own counts as not chosen and the fallback false
  // applies.
  expect(settings.pluginEnabled('own', false)).toBe(false);
  expect(settings.get().plugins['own']?.config).toEqual({ color: 'red' });
});

test('a permission given in one project stays there', () => {
  const settings = store();
  settings.set({ allowExternalFiles: true });
  expect(stored(projectFile)).toEqual({ allowExternalFiles: true });
  // Promoting would spread the permission to every project, so it throws before either file is
  // touched.
  expect(() => settings.promoteToMachine('allowExternalFiles')).toThrow('Invalid settings patch');
  expect(settings.getFor(null).allowExternalFiles).toBe(false);
});

describe('a settings file', () => {
  test('keeps what this build does not understand', () => {
    save(userFile, {
      colour: 'blue',
      tabSize: 'wide',
      plugins: { a: { enabled: 1, config: { good: 1, bad: '\0' } }, '!': 2 },
    });
    const settings = store();
    settings.set({ theme: 'b' });
    // New options are merged into what the file states, not into the cleaned values in force;
    // otherwise the unusable entries beside them would be lost.
    settings.setPluginConfigKeyFor(null, 'a', 'more', 2, 'machine');
    settings.setPluginConfigKeyFor(null, 'b', 'x', 3, 'machine');
    expect(stored(userFile)).toEqual({
      version: 1,
      colour: 'blue',
      tabSize: 'wide',
      theme: 'b',
      plugins: { a: { enabled: 1, config: { good: 1, bad: '\0', more: 2 } }, '!': 2, b: { config: { x: 3 } } },
    });
    expect(settings.get().tabSize).toBe(4);
    // A list names the keys that can't be used; null in its place means the whole file.
    expect(settings.rejectedFor(project)).toEqual([{ file: userFile, keys: ['tabSize', 'plugins'] }]);
  });

  test.each([
    ['is damaged', '{ "theme": ', 'EINVAL'],
    ['was written by a newer build', { version: 99, theme: 'z' }, 'ENEWERSETTINGS'],
    ['is too large', ' '.repeat(MAX_SETTINGS_FILE_BYTES + 1), 'EINVAL'],
  ])('that %s is never written over', (_name, content, code) => {
    save(userFile, { theme: 'a' });
    const settings = store();
    // This read gives the store its last good values, which the damaged cases below fall back on.
    expect(settings.get().theme).toBe('a');
    save(userFile, content);
    const before = readFileSync(userFile, 'utf8');
    // A newer build's file can still be read, so its z counts and nothing is reported as rejected.
    // Writing to it is refused all the same.
    expect(settings.get().theme).toBe(code === 'EINVAL' ? 'a' : 'z');
    expect(settings.rejectedFor(null)).toEqual(code === 'EINVAL' ? [{ file: userFile, keys: null }] : []);
    expect(() => settings.set({ theme: 'b' })).toThrow(expect.objectContaining({ code }));
    expect(readFileSync(userFile, 'utf8')).toBe(before);
    save(userFile, { theme: 'a' });
    expect([settings.get().theme, settings.rejectedFor(null)]).toEqual(['a', []]);
  });

  test('that was damaged from the start is copied once and gives the defaults', () => {
    save(userFile, 'no JSON');
    const settings = store();
    // There are no earlier good values to keep here, so the default applies.
    expect(settings.get().tabSize).toBe(4);
    expect(readFileSync(`${userFile}.bak`, 'utf8')).toBe('no JSON');
  });

  test('counts again as soon as another program changed it, even within one tick of its clock', () => {
    const sameTime = new Date();
    const settings = store();
    for (const tabSize of [2, 3]) {
      save(userFile, { tabSize });
      // Both versions have the same length and now the same modification time, so size and time
      // alone can't reveal the second one.
      utimesSync(userFile, sameTime, sameTime);
      expect(settings.get().tabSize).toBe(tabSize);
    }
  });

  test('loses nothing to a second process that writes too', () => {
    const [first, second] = [store(), store()];
    // Fills the first store's cache before the second writes. The first must then build its change
    // on the file as it is now, or theme would be lost.
    first.get();
    second.set({ theme: 'b' });
    first.set({ tabSize: 8 });
    second.setPluginConfigKeyFor(null, 'a', 'x', 1, 'machine');
    first.setPluginConfigKeyFor(null, 'b', 'y', 1, 'machine');
    expect(stored(userFile)).toEqual({
      version: 1,
      theme: 'b',
      tabSize: 8,
      plugins: { a: { config: { x: 1 } }, b: { config: { y: 1 } } },
    });
  });

  test('is left alone by a change that changes nothing', () => {
    // The odd spacing, and the absent version, would not survive a rewrite.
    save(userFile, '{"tabSize":   3}');
    store().set({ tabSize: 3 });
    expect(readFileSync(userFile, 'utf8')).toBe('{"tabSize":   3}');
  });

  // Root may read a file whatever its mode, so the refusal can't be provoked there.
  test.skipIf(process.getuid?.() === 0)('that may not be read keeps its last values and is not replaced', () => {
    save(userFile, { theme: 'a' });
    const settings = store();
    settings.get();
    chmodSync(userFile, 0);
    expect(() => settings.set({ theme: 'b' })).toThrow(expect.objectContaining({ code: 'EINVAL' }));
    // A replacement file would have come with a mode of its own; the mask leaves just the
    // permission bits.
    expect(statSync(userFile).mode & 0o777).toBe(0);
  });
});

describe('plugins', () => {
  test('keep their switch when an option is stored', () => {
    save(userFile, { plugins: { a: { enabled: false, config: { x: 1 } } } });
    const settings = store();
    // The project's entry for a holds an option and no switch, so the person's false still
    // applies. In the same way external has no choice stored and takes the fallback.
    settings.setPluginConfigKeyFor(project, 'a', 'y', 2, 'project');
    settings.setPluginConfigKeyFor(project, 'external', 'y', 2, 'machine');
    expect(settings.pluginEnabled('a', true)).toBe(false);
    expect(settings.pluginEnabled('external', false)).toBe(false);
    expect(settings.get().plugins['a']?.config).toEqual({ x: 1, y: 2 });
    expect(settings.pluginConfigOrigins('a')).toEqual({ x: 'machine', y: 'project' });
    // An undefined value removes the option from that file.
    settings.setPluginConfigKeyFor(project, 'a', 'y', undefined, 'project');
    expect(settings.get().plugins['a']?.config).toEqual({ x: 1 });
  });

  test('are switched for one project only', () => {
    save(userFile, { plugins: { a: { enabled: false, config: {} } } });
    const settings = store();
    settings.setPluginEnabled('a', true);
    expect(settings.pluginEnablementStates()).toEqual({ a: { enabled: true } });
    // The switch went to the project's file, so without a folder the person's false is seen again.
    expect(settings.getFor(null).plugins['a']?.enabled).toBe(false);
  });

  test('hand their state to the package that took them over', () => {
    save(userFile, {
      panelOrder: ['old:x', 'new:y'],
      plugins: { old: { enabled: false, config: { a: 1, b: 1 } }, new: { enabled: true, config: { b: 2 } } },
    });
    const fold = { removed: 'old', into: 'new', secretScope: 'machine', secretNamespaces: [] } as const;
    const settings = new SettingsStore({ userFile, projectFile: () => projectFile, packageFolds: [fold] });
    // Where both state an option, the receiving package wins: b stays 2, while a comes over from
    // old. The receiver also keeps its own switch.
    expect(settings.get()).toMatchObject({
      panelOrder: ['new:y'],
      plugins: { new: { enabled: true, config: { a: 1, b: 2 } } },
    });
    settings.setPluginConfigKeyFor(null, 'new', 'c', 3, 'machine');
    expect(stored(userFile)).toMatchObject({ plugins: { new: { enabled: true, config: { a: 1, b: 2, c: 3 } } } });
    expect(stored(userFile)).not.toHaveProperty('plugins.old');
  });
});

test('recent folders are remembered once each, as many as wanted', () => {
  save(userFile, { recentFoldersLimit: 2, recentDirectories: ['/a', 7, '/b'] });
  const settings = store();
  addRecentDirectory(settings, '/b');
  // The list goes from /a, /b to /b, /a, and then /c comes first without its slash. The limit of 2
  // pushes /a out, and the 7 is ignored.
  addRecentDirectory(settings, '/c/');
  expect(recentDirectoriesOf(settings)).toEqual(['/c', '/b']);
});

test('a recent folder that is gone is forgotten, and not one whose disk is away', async () => {
  const away = path.join(root, 'disk', 'project');
  save(userFile, { recentDirectories: [root, project, away] });
  const settings = store();
  // The project folder is missing while its parent exists, so it is gone. For away the parent is
  // missing as well, which may be an unmounted disk, so it stays.
  for (const folder of [root, project, away]) await forgetGoneDirectory(settings, folder);
  expect(recentDirectoriesOf(settings)).toEqual([root, away]);
});
