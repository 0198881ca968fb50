/*
 * Exercises the import of foreign keymaps from real files in a temporary folder, through parsing
 * and merging to the resulting overrides and counts. Small helpers write a file with a chosen
 * modification time, wrap actions into a keymap or pack files into an archive. The later groups
 * cover refused archives and the search for the keymap last changed. Platform and home folder are
 * passed in, so that the results don't hang on the machine.
 */
import { mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import type { KeymapImport, KeymapSource } from '#contracts/shared/settings/snapshot.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { overlappingEntries, type ZipFixtureEntry, zipFixture } from '../../platform/zip/testing.ts';
import { CONFIGURABLE_COMMANDS } from '#core/shared/settings/commands.ts';
import { accelerator } from './foreign-accelerator.ts';
import { discoverKeybindingFile, keybindingDiscoveryRoots } from './keymap-discovery.ts';
import { importKeybindingsFile } from './keymap-import.ts';

let root: string;
beforeEach(() => {
  root = temporaryFolder();
});

/**
 * The time is in seconds and set explicitly, because the search ranks files by modification time
 * and files written in quick succession could tie.
 */
function save(name: string, content: string | Uint8Array, changedAt = 1000): string {
  const file = path.join(root, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
  utimesSync(file, changedAt, changedAt);
  return file;
}

const everyCommand: ReadonlySet<string> = new Set(CONFIGURABLE_COMMANDS);

async function imported(
  source: KeymapSource,
  content: string,
  current = {},
  commands = everyCommand,
): Promise<KeymapImport> {
  // The name has no extension, so a JetBrains keymap is read as plain XML here and not as an
  // archive.
  return importKeybindingsFile(source, save('keymap', content), () => current, commands, 'linux');
}

const keymap = (actions: string, name = 'Mine'): string => `<keymap version="1" name="${name}">${actions}</keymap>`;
const zip = (files: Readonly<Record<string, string>>): Uint8Array =>
  zipFixture(Object.entries(files).map(([name, content]) => ({ name, content })));
const shortcut = (keys: string): string => `<keyboard-shortcut first-keystroke="${keys}"/>`;

// Modifiers keep the order in which they come, and case doesn't matter for key names. Null stands
// for what can't be stored: a bare letter, a modifier alone, two keys at once, or an unknown key.
test.each([
  [['ctrl', 'pressed', 'numpad5'], 'Control+num5'],
  [['shift', 'ctrl', 'k'], 'Shift+Control+K'],
  [['f12'], 'F12'],
  [['meta', 'k'], 'Super+K'],
  [['ctrl', 'page_down'], 'Control+PageDown'],
  [['ctrl', 'CLOSE_BRACKET'], 'Control+]'],
  [['k'], null],
  [['ctrl'], null],
  [['ctrl', 'k', 'l'], null],
  [['ctrl', 'nokey'], null],
])('%j becomes %s', (parts, stored) => {
  expect(accelerator(parts, 'linux')).toBe(stored);
});

describe('a keymap of VS Code', () => {
  test('gives its keys to our commands and counts what it can not give', async () => {
    // A blank condition counts as none, so the first rule gives Control+Alt+P, and the removal
    // after it doesn't undo that. The removal for go-to-line empties its keys. The extension's
    // command is unknown before its condition is looked at. The bare "q" and the null are the two
    // invalid ones.
    const rules = `[
      // a comment
      { "key": "ctrl+alt+p", "command": "workbench.action.quickOpen", "when": " " },
      { "key": "ctrl+p", "command": "-workbench.action.quickOpen" },
      { "key": "x", "command": "-workbench.action.gotoLine" },
      { "key": "ctrl+k ctrl+s", "command": "workbench.action.files.save" },
      { "key": "ctrl+1", "command": "editor.action.rename", "when": "editorFocus" },
      { "key": "ctrl+2", "command": "some.extension", "when": "editorFocus" },
      { "key": "q", "command": "editor.action.rename" },
      null,
    ]`;
    // The override under the short name "quick-open" gives way to the prefixed one, while that of
    // the plugin is carried over untouched.
    const { stats, keybindings } = await imported('vscode', rules, { 'some.plugin': 'F3', 'quick-open': 'F4' });
    expect(keybindings).toEqual({
      'some.plugin': 'F3',
      'builtin.quick-open': 'Control+Alt+P',
      'builtin.go-to-line': '',
    });
    expect(stats).toEqual({
      imported: 2,
      skippedUnknown: 1,
      skippedConditional: 1,
      skippedChord: 1,
      skippedConflict: 0,
      skippedInvalid: 2,
      skippedUnsupported: 0,
    });
  });

  test('neither counts nor heeds the commands that the window lacks', async () => {
    const rules = `[
      { "key": "f12", "command": "workbench.action.files.saveAll" },
      { "key": "f9", "command": "editor.action.formatDocument" }
    ]`;
    // This window has only two commands. The rule for formatting falls under the unknown ones and
    // takes no part in the search for conflicts.
    const { stats, keybindings } = await imported('vscode', rules, {}, new Set(['save', 'save-all']));
    expect(keybindings).toEqual({ 'builtin.save-all': 'F12' });
    expect(stats).toMatchObject({ imported: 1, skippedUnknown: 1, skippedConflict: 0 });
  });

  test('must be a list', async () => {
    // The first text is valid JSON but no array; the second already fails in the JSON parser.
    await expect(imported('vscode', '{}')).rejects.toThrow(/./);
    await expect(imported('vscode', '[')).rejects.toThrow(/./);
  });
});

describe('imported keys', () => {
  const rule = (command: string, key: string): unknown => ({ command, key });

  test('never make one keystroke mean two commands', async () => {
    // Save would take the keys of "find", which the file moves to those of "replace", which stay.
    const rules = [
      rule('workbench.action.files.save', 'ctrl+f'),
      rule('actions.find', 'ctrl+h'),
      rule('workbench.action.gotoLine', 'ctrl+f9'),
      rule('workbench.action.quickOpen', 'ctrl+f9'),
    ];
    // In the first round "find" collides with "replace", and the two rules for Ctrl+F9 collide
    // with each other, so three are refused. "Find" thereby goes back to Ctrl+F, which "save"
    // wants, and the second round refuses that too: four in all.
    const { stats, keybindings } = await imported('vscode', JSON.stringify(rules));
    expect(keybindings).toEqual({});
    expect(stats).toMatchObject({ imported: 0, skippedConflict: 4 });
  });

  test('may take keys that another rule frees', async () => {
    // An empty key is still a string, so the removal is a valid rule. Without keys "find" no
    // longer owns Ctrl+F, and "save" can have it.
    const rules = [rule('-actions.find', ''), rule('workbench.action.files.save', 'ctrl+f')];
    const { keybindings } = await imported('vscode', JSON.stringify(rules));
    expect(keybindings).toEqual({ 'builtin.save': 'Control+F', 'builtin.find': '' });
  });

  test('equal to the default remove the override', async () => {
    // Both spellings of the old override have to go; if either stayed, the default would not come
    // back.
    const rules = [rule('workbench.action.files.save', 'ctrl+s')];
    const { keybindings } = await imported('vscode', JSON.stringify(rules), { save: 'F3', 'builtin.save': 'F4' });
    expect(keybindings).toEqual({});
  });
});

describe('a keymap of a JetBrains product', () => {
  test('gives the first keyboard shortcut of each action', async () => {
    // The mouse shortcut and the second keyboard shortcut of "SaveAll" are the two unsupported
    // ones. "GotoLine" has no children and loses its keys. "Debug" has only a shortcut of two
    // strokes, so it gives no candidate.
    const actions =
      `<action id="SaveAll"><mouse-shortcut keystroke="button1"/>${shortcut('ctrl alt s')}${shortcut('F3')}</action>` +
      `<action id="GotoLine"/><action id="Unknown"/>` +
      `<action id="Debug"><keyboard-shortcut first-keystroke="ctrl D" second-keystroke="ctrl E"/></action>`;
    const { stats, keybindings } = await imported('jetbrains', keymap(actions), { 'save-all': 'F9' });
    // Two are imported but one override remains: the keys for "save-all" equal its default, which
    // removes the old F9 instead of storing new keys.
    expect(keybindings).toEqual({ 'builtin.go-to-line': '' });
    expect(stats).toMatchObject({ imported: 2, skippedUnsupported: 2, skippedUnknown: 1, skippedChord: 1 });
  });

  test.each([
    ['a document type', `<!DOCTYPE keymap []>${keymap('')}`],
    ['an open element', '<keymap><action></keymap>'],
    ['another root', '<map/>'],
    ['no element', ''],
  ])('with %s is refused', async (_name, text) => {
    // The pattern asks only for a message that isn't empty.
    await expect(imported('jetbrains', text)).rejects.toThrow(/./);
  });

  test('is found in a settings archive, the active one among several', async () => {
    const first = keymap(`<action id="About">${shortcut('F7')}</action>`, 'A');
    const second = keymap(`<action id="About">${shortcut('F4')}</action>`, 'B');
    const options = '<application><component><active_keymap name="B"/></component></application>';
    const files = { 'keymaps/a.xml': first, 'x/keymaps/b.xml': second };
    const one = save('one.zip', zip({ 'keymaps/a.xml': first }));
    const several = save('several.zip', zip({ ...files, 'options/keymap.xml': options }));
    // The checksum is wrong on purpose: the import would fail if this entry were unpacked, so its
    // success shows that entries other than keymaps are passed over.
    const other = { name: 'colors/dark.icls', content: 'never unpacked', crc: 1 };
    const among = save('among.zip', zipFixture([{ name: 'keymaps/a.xml', content: first }, other]));
    // Two keymaps without an options file leave open which one is active, so the import refuses to
    // pick.
    const ambiguous = save('ambiguous.zip', zip(files));
    const keysOf = async (file: string): Promise<unknown> =>
      (await importKeybindingsFile('jetbrains', file, () => ({}), everyCommand, 'linux')).keybindings;
    expect(await keysOf(one)).toEqual({ 'builtin.about': 'F7' });
    expect(await keysOf(among)).toEqual({ 'builtin.about': 'F7' });
    expect(await keysOf(several)).toEqual({ 'builtin.about': 'F4' });
    await expect(keysOf(ambiguous)).rejects.toThrow(/./);
  });

  const entry = { name: 'keymaps/a.xml', content: keymap('') };
  // Unix file modes sit in the upper 16 bits of a ZIP entry's external attributes, and 0o120777 is
  // the mode of a symbolic link. A multiplication is used because a shift by 16 would turn this
  // value negative. The last case declares 2 GiB against a limit of 256 MiB, in an entry whose
  // name is not that of a keymap.
  test.each<[string, readonly ZipFixtureEntry[], MessageKey]>([
    ['a way out', [{ ...entry, name: '../keymaps/a.xml' }], 'settings.keysImportArchiveUnsafe'],
    ['a link', [{ ...entry, attributes: 0o120777 * 65536 }], 'settings.keysImportArchiveUnsafe'],
    ['two names for one file', [entry, { name: 'KEYMAPS/a.xml' }], 'settings.keysImportArchiveUnsafe'],
    ['entries that overlap', overlappingEntries(entry), 'settings.keysImportArchiveUnsafe'],
    ['headers that disagree', [entry, { name: 'keymaps/b.xml', sharesRecordOf: 0 }], 'settings.keysImportFileChanged'],
    ['other data than declared', [{ ...entry, crc: 1 }], 'settings.keysImportFileChanged'],
    ['another keymap too large to read', [entry, { name: 'x', size: 2 ** 31 }], 'settings.keysImportArchiveTooLarge'],
  ])('is not taken from a settings archive with %s', async (_name, entries, key) => {
    const file = save('settings.zip', zipFixture(entries));
    const reading = importKeybindingsFile('jetbrains', file, () => ({}), everyCommand, 'linux');
    // Comparing with an error object checks the whole message, so each case must fail for its own
    // reason.
    await expect(reading).rejects.toThrow(new Error(t(key)));
  });
});

describe('the keymap of another editor is found', () => {
  // The relative configuration folder is ignored, which makes ".config" under the temporary folder
  // the root. A function is needed because that folder is new for each test.
  const environment = (): object => ({
    platform: 'linux',
    homeDirectory: root,
    environment: { XDG_CONFIG_HOME: 'relative' },
  });

  test('among the profiles of VS Code: the one changed last', () => {
    expect(discoverKeybindingFile('vscode', environment())).toBeNull();
    save('.config/Code/User/keybindings.json', '[]', 1000);
    const latest = save('.config/Code/User/profiles/a/keybindings.json', '[]', 3000);
    const insiders = save('.config/Code - Insiders/User/keybindings.json', '[]', 2000);
    // The link sits among the profiles but is not followed, so it doesn't count as a profile
    // folder.
    symlinkSync(insiders, path.join(root, '.config/Code/User/profiles/link'));
    expect(discoverKeybindingFile('vscode', environment())).toBe(latest);
  });

  test('past a product whose folder can’t be read', () => {
    const insiders = save('.config/Code - Insiders/User/keybindings.json', '[]');
    // The link points to itself, so every path below it fails to resolve. That must count as
    // missing and not stop the search before the second folder.
    symlinkSync('Code', path.join(root, '.config/Code'));
    expect(discoverKeybindingFile('vscode', environment())).toBe(insiders);
  });

  test('among JetBrains products: the keymap in use, unless it is built in', () => {
    const options = (name: string): string => `<application><active_keymap name="${name}"/></application>`;
    // The first product ranks as 2000, the later of keymap and options, and its newer "B" is
    // passed over as inactive. The second names a keymap that has no file and yields nothing
    // despite its 6000. The third has no options and ranks as 1500, so "A" wins.
    const used = save('.config/JetBrains/Idea1/keymaps/a.xml', keymap('', 'A'), 1000);
    save('.config/JetBrains/Idea1/keymaps/b.xml', keymap('', 'B'), 5000);
    save('.config/JetBrains/Idea1/options/keymap.xml', options('A'), 2000);
    save('.config/JetBrains/Idea2/keymaps/c.xml', keymap('', 'C'), 6000);
    save('.config/JetBrains/Idea2/options/keymap.xml', options('Default'), 6000);
    save('.config/JetBrains/Idea3/keymaps/d.xml', keymap('', 'D'), 1500);
    expect(discoverKeybindingFile('jetbrains', environment())).toBe(used);
  });

  test('where each system keeps settings', () => {
    // Windows paths are expected with backslashes on any host, since the path rules follow the
    // platform passed in.
    expect(
      keybindingDiscoveryRoots({ platform: 'win32', homeDirectory: 'C:\\u', environment: { APPDATA: 'D:\\data' } }),
    ).toMatchObject({ jetbrains: 'D:\\data\\JetBrains' });
    expect(keybindingDiscoveryRoots({ platform: 'darwin', homeDirectory: '/u', environment: {} }).vscode[0]).toBe(
      '/u/Library/Application Support/Code/User',
    );
  });
});
