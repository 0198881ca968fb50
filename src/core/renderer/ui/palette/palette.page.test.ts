/*
 * Drives the palette in a page: keys typed through userEvent go to a CommandPalette built over
 * fake ports, and the tests read the rows on screen and a log of port calls. paletteWith supplies
 * the palette, that log and a state the test can change midway. pick goes through one whole
 * opening, while tests that look at an open list start run or open themselves and wait with
 * settled. The list is filled asynchronously, so keys that depend on its rows have to come after
 * settled. Splitting the input and shortening paths are checked by direct calls.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { CONFIGURABLE_COMMANDS } from '#core/shared/settings/commands.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import '../kit/styles.ts';
import { closeQuickPick } from '../quick-pick/quick-pick.ts';
import { CommandPalette } from './command-palette.ts';
import type { IntentAnswer, PalettePorts } from './contract.ts';
import { modeOf } from './modes.ts';
import { relativeTo } from './paths.ts';

failOnLeaks();
beforeEach(() => setLanguage('en'));
// Several tests start an opening with void and leave it on screen; without this the next test
// would find its rows and its input.
afterEach(() => closeQuickPick());

/**
 * One character wide on a single line, so a choice can hand it on unchanged; the ranges over
 * several lines below are treated differently.
 */
const range = (line: number) => ({ start: { line, character: 0 }, end: { line, character: 1 } });

/**
 * Ports given by a test are spread last and so replace the defaults. A port made by note appends
 * its name and its arguments to the log, so the log shows which calls came, with what and in which
 * order.
 */
function paletteWith(ports: Partial<PalettePorts> = {}) {
  const log: unknown[][] = [];
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void log.push([name, ...values]);
  // Both numbers are read through functions at the time of the call, so a test that sets
  // state.revision changes the workspace under a palette that is already open.
  const state = { revision: 1, generation: 7 };
  const palette = new CommandPalette({
    workspaceFolders: () => ['/work/app', '/work/app/inner'],
    workspaceRevision: () => state.revision,
    // The second file lies in both workspace folders, one inside the other, and is named from the
    // inner one, as a.md.
    listFiles: async () => ['/work/app/src/open.ts', '/work/app/inner/a.md'],
    settings: () => ({ keybindings: {} }),
    platform: 'linux',
    commandAvailable: (action) => action !== 'show-type-hierarchy',
    pluginCommands: async () => [
      { id: 'one.a', label: 'One A', pluginId: 'one', pluginName: 'First' },
      { id: 'loose', label: 'Loose' },
      { id: 'one.b', label: 'One B', pluginId: 'one' },
    ],
    onPluginCommandsChanged: () => () => undefined,
    commandDispatch: { generation: () => state.generation, dispatch: note('dispatch') },
    openFile: note('openFile'),
    openLocation: note('openLocation'),
    revealRange: note('reveal'),
    // Remembering the place logs nothing; only calling the function it returns does, as
    // returnToPlace.
    rememberPlace: () => note('returnToPlace'),
    goToLine: note('goToLine'),
    documentSymbols: async () => [
      { name: 'Station', kind: 5, depth: 0, range: range(1) },
      { name: 'read', kind: 6, depth: 6, detail: 'async', range: range(2) },
    ],
    // The first address has an escaped space that must be decoded to reach a path. The second
    // isn't a file address, so choosing it opens nothing.
    workspaceSymbols: async () => [
      {
        name: 'Tide',
        kind: 5,
        containerName: 'sea',
        location: { uri: 'file:///work/app/src/a%20b.ts', range: range(3) },
      },
      { name: 'Tidy', kind: 5, location: { uri: 'jar:x!/Tidy.class', range: range(4) } },
    ],
    ...ports,
  });
  return { palette, log, state };
}

/**
 * textContent joins the parts of a row with nothing between them, so a name and its folder read as
 * "README.mddocs".
 */
const rows = () => [...document.querySelectorAll('.quick-pick-item')].map((row) => row.textContent);
const settled = () => vi.waitFor(() => expect(document.querySelector('[aria-busy=false]')).not.toBeNull());

/**
 * Lets one turn of the event loop pass, so that work already queued has run before a test claims
 * that nothing happened.
 */
const settledTask = () => new Promise((resolve) => setTimeout(resolve));

/**
 * The promise of run settles only when the list closes, so it is held here and awaited after the
 * keys. Enter may find nothing to choose; Escape then closes the list, without which the await
 * would hang.
 */
async function pick(palette: CommandPalette, input: string, keys = ''): Promise<void> {
  const done = palette.run(input);
  await settled();
  await userEvent.keyboard(`${keys}{Enter}{Escape}`);
  await done;
}

// A prefix counts only at the very start, so "a>b" stays a search for files. "#?x" begins with "#"
// as well, and comes out as intent because modeOf tries longer prefixes first.
test.each([
  ['a>b', 'files', 'a>b'],
  ['>tog', 'commands', 'tog'],
  ['#x', 'workspaceSymbols', 'x'],
  ['#?x', 'intent', 'x'],
  [':12', 'line', '12'],
])('%j is of the mode %s', (input, mode, text) => expect(modeOf(input)).toEqual({ mode, text }));

// Commands are dispatched together with the generation, here 7. Only the last call is compared,
// because moving through symbols logs a reveal for the preview before the choice itself.
describe('a choice', () => {
  test.each([
    ['opn', ['openFile', '/work/app/src/open.ts']],
    ['src/op', ['openFile', '/work/app/src/open.ts']],
    ['src/', ['openFile', '/work/app/src/open.ts']],
    ['>toggle explorer', ['dispatch', 'toggle-sidebar', 7]],
    ['>one b', ['dispatch', 'one.b', 7]],
    ['@read', ['reveal', range(2)]],
    ['#tide', ['openLocation', '/work/app/src/a b.ts', range(3)]],
    [':12:7', ['goToLine', 12, 7]],
    [':12', ['goToLine', 12, undefined]],
  ])('of %j leads to %j', async (input, last) => {
    const { palette, log } = paletteWith();
    await pick(palette, input);
    expect(log.at(-1)).toEqual(last);
  });

  // The reasons differ: no number after ":", an address that is no file, a text below two
  // characters, no symbol of that name, and no semanticIntent port. The log has to be empty, so
  // returnToPlace isn't called either.
  test.each([[':x12'], ['#tidy'], ['#t'], ['@none'], ['#?anything']])('of %j leads nowhere', async (input) => {
    const { palette, log } = paletteWith();
    await pick(palette, input);
    expect(log).toEqual([]);
  });

  test('means nothing once the workspace is another', async () => {
    const { palette, log, state } = paletteWith();
    const done = palette.open('files');
    await settled();
    // The rows on screen still belong to revision 1; Enter must not open a file from them once the
    // revision is 2.
    state.revision = 2;
    await userEvent.keyboard('{Enter}');
    await done;
    expect(log).toEqual([]);
  });
});

test('opened while the project changes, it serves the new one as soon as somebody types', async () => {
  const { palette, state } = paletteWith();
  void palette.open('files');
  await settled();
  state.revision = 2;
  await userEvent.keyboard('a.');
  await settled();
  expect(rows()[0]).toContain('a.md');
  // The list for the new project has to take the place of the old one, not stand beside it.
  expect(document.querySelectorAll('.quick-pick-input')).toHaveLength(1);
});

test('of files with one name the shorter paths come first, each with its folder', async () => {
  // Listed from the longest path to the shortest, the reverse of what is expected, so the result
  // can't come from the order of the listing.
  const paths = ['packages/deep/README.md', 'docs/README.md', 'README.md'];
  const { palette } = paletteWith({ listFiles: async () => paths.map((path) => `/work/app/${path}`) });
  void palette.run('README.md');
  await settled();
  expect(rows()).toEqual(['README.md', 'README.mddocs', 'README.mdpackages/deep']);
});

test('notices stand above whatever is typed', async () => {
  const { palette } = paletteWith({ workspaceFolders: () => [], semanticIntent: vi.fn() });
  void palette.run('open');
  await settled();
  expect(rows()).toEqual(['Open a folder to find its files']);
  // Opened over the first list without closing it. One character follows the prefix, one short of
  // what the search needs.
  void palette.run('#t');
  await settled();
  expect(rows()).toEqual(['Search by meaning', 'Type at least two characters']);
});

test('shows a command that comes while it is open, and leaves the choice where it is', async () => {
  // The port returns this same array each time, so the unshift below is seen when the palette asks
  // again after changed().
  const commands = [{ id: 'tide.b', label: 'Zyx B' }];
  // Does nothing until the palette subscribes; the port then puts the palette's listener here and
  // returns stop as the way to unsubscribe.
  let changed = (): void => undefined;
  const stop = vi.fn();
  const { palette, log } = paletteWith({
    pluginCommands: async () => commands,
    onPluginCommandsChanged: (listener) => ((changed = listener), stop),
  });
  const done = palette.run('>zyx');
  await settled();
  expect(rows()).toEqual(['Zyx B']);
  commands.unshift({ id: 'tide.a', label: 'Zyx A' });
  changed();
  await vi.waitFor(() => expect(rows()).toEqual(['Zyx A', 'Zyx B']));
  await userEvent.keyboard('{Enter}');
  await done;
  // Zyx B was chosen at row 0 and now stands at row 1. Enter still runs it, so the choice follows
  // the item and not its position.
  expect(log.at(-1)).toEqual(['dispatch', 'tide.b', 7]);
  expect(stop).toHaveBeenCalledOnce();
});

test('follows the language while it is open, with what was typed', async () => {
  const { palette, log } = paletteWith({ pluginCommands: async () => [] });
  void palette.open();
  await settled();
  await userEvent.keyboard('save');
  await settled();
  expect(rows()[0]).toMatch(/^Save/);
  setLanguage('ru');
  // The input is looked up anew on each try, since the element from before the change of language
  // may no longer be the one on the page.
  const input = await vi.waitFor(() => {
    const found = document.querySelector<HTMLInputElement>('.quick-pick-input')!;
    expect(found.placeholder).toMatch(/[а-я]/);
    return found;
  });
  expect([input.value, document.activeElement]).toEqual(['>save', input]);
  // Four Backspaces remove "save" and leave ">", so the new text is still a search for commands.
  await userEvent.keyboard('{Backspace}{Backspace}{Backspace}{Backspace}Сохранить как');
  await vi.waitFor(() => expect(rows()[0]).toMatch(/^Сохранить как/));
  await userEvent.keyboard('{Enter}');
  // The list is closed by now; a listener for the language that outlived it would open it again,
  // which the wait and the next check would show.
  setLanguage('en');
  await settledTask();
  expect(document.querySelector('.quick-pick')).toBeNull();
  expect(log).toEqual([['dispatch', 'save-as', 7]]);
});

test('moving through the symbols of a file previews them, nested ones indented, and Escape leads back', async () => {
  const { palette, log } = paletteWith();
  const done = palette.open('symbols');
  await settled();
  await userEvent.keyboard('{ArrowDown}');
  // A depth of 6 gives eight characters of indentation, and the detail "async" follows the name
  // directly.
  expect(rows()).toEqual(['Station', `${' '.repeat(8)}readasync`]);
  // The first reveal comes from opening the list, the second from ArrowDown; nothing has been
  // chosen yet.
  expect(log).toEqual([
    ['reveal', range(1)],
    ['reveal', range(2)],
  ]);
  await userEvent.keyboard('{Escape}');
  await done;
  expect(log.slice(2)).toEqual([['returnToPlace']]);
});

test.each(['@', '#'])('%j selects no symbol that goes over several lines', async (prefix) => {
  const whole = { ...range(1), end: { line: 20, character: 0 } };
  const { palette, log } = paletteWith({
    documentSymbols: async () => [{ name: 'Chapter', kind: 15, depth: 0, range: whole }],
    workspaceSymbols: async () => [
      { name: 'Chapter', kind: 15, location: { uri: 'file:///work/app/a.md', range: whole } },
    ],
  });
  await pick(palette, `${prefix}chapter`);
  // The range is the last argument of reveal as well as of openLocation, so one check serves both
  // prefixes.
  expect(log.at(-1)!.at(-1)).toEqual({ start: whole.start, end: whole.start });
});

test('recent commands come first, in the order of the list, and no more than five', async () => {
  const { palette } = paletteWith();
  // Six commands, one more than the recent group holds. The number of ArrowDown presses is a
  // command's place in the full list; that fits only because they are run from the top down, so
  // those already recent stand above in the same order.
  for (const action of CONFIGURABLE_COMMANDS.slice(0, 6)) {
    await pick(palette, '>', '{ArrowDown}'.repeat(CONFIGURABLE_COMMANDS.indexOf(action)));
  }
  void palette.open();
  await settled();
  expect(document.querySelector('.quick-pick-group')?.textContent).toBe('Recently used');
  expect(rows().slice(0, 2)).toEqual(['Open file…Ctrl+O', 'Open folder…Ctrl+Shift+O']);
});

test('a search by meaning keeps its own order and tells how far its index is', async () => {
  const symbol = (name: string, line: number) => ({
    name,
    kind: 12,
    filePath: `/work/app/${name}.ts`,
    range: range(line),
  });
  // "ant" is what gets typed, yet zebra comes first in the answer and must stay first: these
  // matches aren't sorted again by name.
  const answer: IntentAnswer = {
    state: { kind: 'building', completed: 1 },
    matches: [
      { symbol: symbol('zebra', 1), explanation: 'Stripes' },
      { symbol: symbol('ant', 2), explanation: 'Legs' },
    ],
    fallback: [],
  };
  const { palette, log } = paletteWith({ semanticIntent: async () => answer });
  void palette.run('#?ant');
  await settled();
  expect(rows()).toEqual(['Building the index: 1 file done', 'zebrazebra.tsStripes', 'antant.tsLegs']);
  // Enter passes over the notice about the index, which can't be chosen, and takes zebra. Its
  // range is reduced to the start even though it lies on one line.
  await userEvent.keyboard('{Enter}');
  const { start } = range(1);
  await vi.waitFor(() => expect(log).toEqual([['openLocation', '/work/app/zebra.ts', { start, end: start }]]));
});

describe('the list of files', () => {
  test('prefers the one last looked at among files of the same name', async () => {
    const listFiles = async () => ['/work/app/x/same.ts', '/work/app/y/same.ts', '/work/app/z/same.ts'];
    const { palette, log } = paletteWith({ listFiles });
    palette.fileShown('/work/app/y/same.ts');
    // Nothing is in sight now. Otherwise y/same.ts would count as the file being shown and lose
    // its place at the top.
    palette.fileShown(undefined);
    const done = palette.run('same');
    await settled();
    // The recent file is moved up, not listed a second time.
    expect(rows()).toHaveLength(3);
    await userEvent.keyboard('{Enter}');
    await done;
    expect(log).toEqual([['openFile', '/work/app/y/same.ts']]);
  });

  test('begins with those last looked at, but the one in sight', async () => {
    const { palette, log, state } = paletteWith();
    // The last one noted, a.md, is in sight, and gone.md isn't in the listing, so open.ts is the
    // first way back that remains.
    for (const path of ['/work/app/src/open.ts', '/work/app/gone.md', '/work/app/inner/a.md']) palette.fileShown(path);
    await pick(palette, '');
    expect(log).toEqual([['openFile', '/work/app/src/open.ts']]);
    // A new revision empties the memory of recent files, and the list's own order puts a.md first.
    state.revision += 1;
    void palette.open('files');
    await settled();
    expect(rows()[0]).toContain('a.md');
  });

  test('is made once, until the workspace changes', async () => {
    const listFiles = vi.fn(async () => ['/work/app/a.ts']);
    const { palette, state } = paletteWith({ listFiles });
    await pick(palette, '');
    await pick(palette, 'a');
    // Two openings under one revision share a listing. The change of revision and invalidateFiles
    // then cost one more each, which makes three.
    expect(listFiles).toHaveBeenCalledTimes(1);
    state.revision = 2;
    await pick(palette, '');
    palette.invalidateFiles();
    await pick(palette, '');
    expect(listFiles).toHaveBeenCalledTimes(3);
  });

  test('is given up with its opening', async () => {
    const signals: AbortSignal[] = [];
    // This listing never finishes by itself, it only rejects on abort; hence the test can't wait
    // with settled.
    const listFiles = (signal: AbortSignal) =>
      new Promise<string[]>((_, reject) => {
        signals.push(signal);
        signal.onabort = () => reject(signal.reason as Error);
      });
    const { palette } = paletteWith({ listFiles });
    const done = palette.open('files');
    await userEvent.keyboard('ab');
    closeQuickPick();
    await done;
    // One signal in all: the letters typed meanwhile started no second listing, and closing the
    // list aborted the first. That done resolves shows that the abort isn't passed on as an error.
    expect(signals.map(({ aborted }) => aborted)).toEqual([true]);
  });
});

// Against the two folders the first path gives "inner/a.md" and "a.md", and the shorter wins. The
// second lies in neither and keeps its whole path.
test('a path is named from the folder that holds it most closely', () => {
  const folders = ['/work/app', '/work/app/inner'];
  expect(['/work/app/inner/a.md', '/work/other/b'].map((path) => relativeTo(path, folders))).toEqual([
    'a.md',
    '/work/other/b',
  ]);
  // Drive and folder differ in case from the path, and still match; backslashes come out as "/".
  expect(relativeTo('c:\\App\\src\\a.ts', ['C:\\app'])).toBe('src/a.ts');
});
