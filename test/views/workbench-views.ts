/*
 * Brings a running workbench window into named states by keys, clicks and waits, so that each
 * state can be looked at or pictured. The factories, such as `pressing` and `inCode`, turn a few
 * selectors and texts into views, and the exported lists put these in order. That order is part of
 * the contract: many views use the tab, panel, breakpoint or debug session that an earlier one
 * left behind. The caller first runs `withSamplePlugins` or `withCode` to build the project that
 * its list needs, then calls `dismissPopups` before each `open` and passes the project's folder
 * along. Interface texts are looked up while a view opens, so one list serves both languages.
 */
import { execFileSync } from 'node:child_process';
import { basename, join } from 'node:path';
import type { Frame, Locator, Page } from 'playwright-core';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { LanguageCode } from '#contracts/shared/i18n/languages.ts';
import { textsOf } from '#contracts/shared/i18n/texts.ts';
import { installPackages } from '#core/main/developer/test/testing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { OUR_NODE } from '../driver/testing.ts';
import { bundleAgentPlugin } from '../plugins/agent/package.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';
import { bundleKnowledgePlugin } from '../plugins/elders/package.ts';
import { program } from '../program.ts';

/** A state of the workbench that a person may look at. Whoever opens one finds the state of the one before. */
export interface WorkbenchView {
  /**
   * Becomes the beginning of a picture's file name and is matched by parts of names on the command
   * line. Two views of one run with the same name would overwrite each other's pictures.
   */
  readonly name: string;
  /**
   * `folder` is the root of the project that the preparing function returned; views that look for
   * rows of the file tree join their paths to it. A rejection doesn't end the round of pictures:
   * it is printed, and the next view follows.
   */
  open(page: Page, folder: string): Promise<void>;
}

/**
 * The word `station` has to stay in this text: `editor-find` looks for it here, and
 * `find-in-files` and `replace-review` search the project for it. `palette-line` types 12, so the
 * text should also keep more lines than that.
 */
const harmonics = `import { cached } from "../cache";
import { readStation } from "./station";

/** One tidal constituent of a station's record. */
export interface Constituent {
  name: string;
  speed: number; // degrees per hour
  amplitude: number; // metres
  phase: number; // degrees
}

const HOUR = 3_600_000;

function toRadians(degrees: number): number {
  return (degrees * Math.PI) / 180;
}

/**
 * Height of the tide above mean sea level, in metres.
 */
export async function tideHeight(id: string, at: Date) {
  const station = await cached(id, () => readStation(id));
  const hours = (at.getTime() - station.epoch) / HOUR;

  return station.constituents.reduce((height, c) => {
    const angle = toRadians(c.speed * hours - c.phase);
    return height + c.amplitude * Math.cos(angle);
  }, station.meanLevel);
}
`;

/**
 * The `preview` view waits for a `.task-item`, which the two checklist lines at the end give.
 * Without them it would wait until its time is over.
 */
const forecast = `# How a forecast is made

A forecast is a sum of waves. Each station has a
record of **constituents**: how fast they turn, how
high they rise and how late they arrive.

## Sources

Records are read once a day and kept in the cache.
See [stations](stations.md) for the full list.

| Station     | Constituents | Mean level |
| ----------- | -----------: | ---------: |
| Cuxhaven    |           39 |     1.52 m |
| Brest       |           35 |     4.13 m |

## Use

\`\`\`ts
const height = await tideHeight("brest", new Date());
\`\`\`

> Heights are metres above mean sea level.

- [x] Heights for any time
- [ ] Currents in narrow straits
`;

/** The project that the views show. */
export function makeTideProject(more: Readonly<Record<string, string>> = {}): string {
  // Keys are paths below a new parent folder. `more` is spread last, so a file of the same path
  // replaces the one above: the `package.json` of `withCode`, which asks for vitest, takes the
  // place of the plain one.
  const parent = makeFolder({
    'tideline/.gitignore': 'dist\nnode_modules\n',
    'tideline/LICENSE': 'All rights reserved\n',
    'tideline/README.md': '# Tideline\n\nTide heights for any station.\n',
    'tideline/package.json': '{\n  "name": "tideline"\n}\n',
    'tideline/docs/forecast.md': forecast,
    'tideline/src/cache.ts': 'export const cached = <T>(id: string, make: () => Promise<T>): Promise<T> => make();\n',
    'tideline/src/forecast/harmonics.ts': harmonics,
    'tideline/src/forecast/a-station-with-a-name-that-is-longer-than-any-panel-or-tab-is-wide.ts': 'export {};\n',
    'tideline/src/forecast/station.ts': 'export const readStation = async (id: string) => ({ id, epoch: 0 });\n',
    ...Object.fromEntries(Object.entries(more).map(([path, text]) => [`tideline/${path}`, text])),
  });
  // The inner folder is the project, so its name is `tideline` whatever the parent is called.
  return join(parent, 'tideline');
}

/**
 * Finds a row by its whole path, not by its label, so files of the same name in two folders can't
 * be mixed up. `JSON.stringify` quotes the path and doubles backslashes, which the selector reads
 * as single ones again.
 */
const row = (page: Page, folder: string, path: string) =>
  page.locator(`#file-tree [data-path=${JSON.stringify(join(folder, path))}]`);

/**
 * Paths have to come from the outermost folder inwards, since a nested row is waited for and may
 * appear only after its parent has been opened.
 */
async function openFolderRows(page: Page, folder: string, ...paths: string[]): Promise<void> {
  for (const path of paths) {
    const found = row(page, folder, path);
    await found.waitFor();
    // The click is for a collapsed row alone. A folder that an earlier view opened says `true` and
    // is left as it is.
    if ((await found.getAttribute('aria-expanded')) === 'false') await found.click();
  }
}

async function openFile(page: Page, folder: string, path: string): Promise<void> {
  // `src/forecast/harmonics.ts` gives `src` and `forecast`, from which the next line makes `src`
  // and `src/forecast`. A file at the root, such as `LICENSE`, gives an empty list, and no folder
  // is touched.
  const parents = path.split('/').slice(0, -1);
  await openFolderRows(page, folder, ...parents.map((_, at) => parents.slice(0, at + 1).join('/')));
  await row(page, folder, path).dblclick();
  // The double click returns before the file is shown. Waiting for the active tab and then for the
  // text of a pane that isn't hidden keeps the keys that follow from reaching the file that was
  // open before.
  await page
    .locator('.tab.active', { hasText: basename(path) })
    .first()
    .waitFor();
  await page.locator('.pane:not(.hidden) .cm-content').first().waitFor();
}

/** What starts a program first: a language server, a debugger, a runner of tests. */
const SLOW = { timeout: 90_000 };

/**
 * Every view that opens something waits until it is there. What came later would not be looked at, would not hear the
 * Escape that ends it, and would lie above the next view.
 */
const opened = (page: Page, shows: string): Promise<void> =>
  page.locator(shows).filter({ visible: true }).first().waitFor(SLOW);

/** A list to choose from, once it holds what was sought. */
const PICK = '.quick-pick-list[aria-busy=false]';
const MENU = '[role=menu]';
const DIALOG = '.app-modal';

/** Ends every popup, dialog and field that the view before left open. */
export async function dismissPopups(page: Page): Promise<void> {
  // The number of presses is fixed, and they are sent whether or not something is open. A view
  // whose popup has to outlast them must move the focus out of it, as `inline-chat` does.
  for (let press = 0; press < 3; press++) await page.keyboard.press('Escape');
}

async function togglePreview(page: Page, wanted: boolean): Promise<void> {
  // Previews in tabs that lie behind others are still in the document, so those that can be seen
  // are counted, be they Markdown or an API description.
  const isShown =
    (await page.locator('.editor-group :is(.markdown-content, .api-spec)').filter({ visible: true }).count()) > 0;
  // The keys switch between text and preview, so pressing them without a look at the present state
  // could do the opposite of what is wanted. Nothing is awaited here; the views that turn a
  // preview on wait for its content themselves.
  if (isShown !== wanted) await page.keyboard.press('Control+Shift+V');
}

/**
 * `field` is what the keys bring up, and `shows` is what has to be there at the end.
 * `find-in-files` waits for the focused input, types `station`, then waits for a
 * `.find-popup-hit`. When `shows` is left out, `field` is awaited a second time, which for `PICK`
 * means a list that is no longer busy with the typed text.
 */
const pressing = (name: string, keys: string, field: string, text = '', shows = field): WorkbenchView => ({
  name,
  async open(page) {
    await page.keyboard.press(keys);
    // Text that is typed before the field is there would go to whatever has the focus, such as the
    // open file.
    await opened(page, field);
    if (text) await page.keyboard.type(text);
    await opened(page, shows);
  },
});

/**
 * The click has the long time too, since some buttons come late: the one for toolchains shows
 * after the project has been searched. `right` opens the menu of a row or a tab.
 */
const clicking = (name: string, selector: string, shows: string, button: 'left' | 'right' = 'left'): WorkbenchView => ({
  name,
  async open(page) {
    await page.locator(selector).click({ button, ...SLOW });
    await opened(page, shows);
  },
});

const bottomPanel = (id: string): WorkbenchView => ({
  name: `panel-${id}`,
  async open(page) {
    // The keys are pressed for a hidden panel only, so several of these views in a row change the
    // tab and leave the panel open. Views that need the room close it with `#bottompanel-close`.
    if (await page.locator('#bottompanel').isHidden()) await page.keyboard.press('Control+Shift+M');
    await page.locator(`#bottompanel-tab-${id}`).click();
  },
});

/** A short one is the last: whoever goes through the window with Tab also passes what this list leaves open. */
const SETTINGS_SECTIONS =
  'interface editor files search terminal environment session debugging ai keybindings notifications'.split(' ');

const settingsSection = (id: string): WorkbenchView => ({
  name: `settings-${id}`,
  async open(page) {
    // The first section opens the settings, and those after it find the pane there and just change
    // its tab.
    if (await page.locator('.settings-pane').isHidden()) await page.locator('#titlebar-settings').click();
    await page.locator(`#settings-tab-${id}`).click();
  },
});

/** The states that a window with a project can show, in an order in which each can follow the one before. */
export const WORKBENCH_VIEWS: readonly WorkbenchView[] = [
  { name: 'welcome', open: (page) => page.locator('#welcome').waitFor() },
  {
    name: 'editor',
    // Two files are opened so that later views have tabs to work with. The longer one comes last
    // and stays active, which makes it the text that the views for find, replace and going to a
    // line act on.
    async open(page, folder) {
      await openFile(page, folder, 'src/cache.ts');
      await openFile(page, folder, 'src/forecast/harmonics.ts');
      await page.keyboard.press('Control+End');
    },
  },
  pressing('editor-find', 'Control+F', '.vorn-search input:focus', 'station'),
  pressing('editor-replace', 'Control+H', '.vorn-search .replace-row input:focus'),
  pressing('palette-commands', 'Control+Shift+P', PICK),
  pressing('palette-nothing', 'Control+Shift+P', PICK, 'qqzz'),
  pressing('palette-files', 'Control+P', PICK, 'sta'),
  pressing('palette-line', 'Control+G', PICK, '12'),
  // It comes once the project's toolchains are found.
  clicking('pick-toolchain', '#status-right button:has-text("▾")', PICK),
  clicking('pick-encoding', '#status-right button:has-text("UTF-8")', PICK),
  clicking('menu-main', '#titlebar-menu', MENU),
  clicking('menu-project', '#titlebar-project', PICK),
  clicking('menu-row', '#file-tree .tree-row >> nth=2', MENU, 'right'),
  clicking('menu-tab', '.tab-bar [role=tab] >> nth=0', MENU, 'right'),
  clicking('menu-group', '.group-actions button:visible >> nth=-1', MENU),
  {
    name: 'rename',
    async open(page, folder) {
      await row(page, folder, 'README.md').click({ modifiers: ['Control'] });
      await page.keyboard.press('F2');
      await opened(page, '.tree-input:focus');
      // A name with a slash makes the tree show `.tree-error`, which is what this view is after.
      // The file therefore keeps its name.
      await page.keyboard.type('a/b');
      await page.keyboard.press('Enter');
      await opened(page, '.tree-error');
    },
  },
  {
    name: 'dialog-trash',
    async open(page, folder) {
      await row(page, folder, 'LICENSE').click();
      // Delete has to reach the tree and not an editor, hence the explicit focus after the click.
      // The question stays unanswered: the next view opens `LICENSE` once more and needs the file
      // to exist.
      await page.locator('#file-tree').focus();
      await page.keyboard.press('Delete');
      await opened(page, DIALOG);
    },
  },
  {
    name: 'dialog-unsaved',
    async open(page, folder) {
      await openFile(page, folder, 'LICENSE');
      // The visible text of a pane may come before its focus. Typing earlier could leave the file
      // unchanged, and Control+W would then close it without the question that this view shows.
      await opened(page, '.cm-content:focus');
      await page.keyboard.type('unsaved');
      await page.keyboard.press('Control+W');
      await opened(page, DIALOG);
    },
  },
  pressing('find-in-files', 'Control+Shift+F', '.find-popup input:focus', 'station', '.find-popup-hit'),
  pressing('replace-in-files', 'Control+Shift+H', '.fif-fields input:focus'),
  {
    name: 'replace-review',
    async open(page) {
      await page.keyboard.press('Control+Shift+H');
      // `fill` replaces what the field holds, so a word that an earlier search left there does no
      // harm. The first hit is awaited before the replacement is asked for, so that there is
      // something to replace.
      await page.locator('.fif-fields input').first().fill('station');
      await page.locator('.fif-hit').first().waitFor();
      await page.locator('.fif-replace-row input').fill('harbour');
      await page.locator('.fif-replace-row button').click();
      await page.locator('.review-content').waitFor();
    },
  },
  ...['problems', 'output', 'timeline', 'environment'].map(bottomPanel),
  {
    name: 'preview',
    async open(page, folder) {
      // The views just before this one leave the bottom panel open, and this click counts on that.
      // With the panel closed it would wait until its time is over.
      await page.locator('#bottompanel-close').click();
      await openFile(page, folder, 'docs/forecast.md');
      await togglePreview(page, true);
      await page.locator('.markdown-content .task-item').first().waitFor();
    },
  },
  {
    name: 'comparison',
    async open(page, folder) {
      // Both languages are written into the patterns of the two menu items. The first has to match
      // the whole name; the second ends after a space, since more text follows it in the menu.
      const choose = async (path: string, item: RegExp): Promise<void> => {
        await row(page, folder, path).click({ button: 'right' });
        await page.getByRole('menuitem', { name: item }).click();
      };
      // The view before left `docs/forecast.md` as a preview, so its text is brought back first.
      // Then both folders are opened, because the rows of the two files must be there for the
      // right clicks.
      await togglePreview(page, false);
      await openFolderRows(page, folder, 'src', 'src/forecast');
      await choose('src/cache.ts', /^(Choose for comparison|Выбрать для сравнения)$/);
      await choose('src/forecast/station.ts', /^(Compare with|Сравнить с) /);
      await page.locator('.diff-changed').first().waitFor();
      await page.locator('.diff-nav >> nth=1').click();
    },
  },
  {
    name: 'terminal',
    async open(page) {
      await page.keyboard.press('Control+Backquote');
      // The input of xterm.js has no visible size, so the usual wait for something visible would
      // not end. `attached` asks just that the focused element exists, and the typed `\n` then
      // presses Enter.
      await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' });
      await page.keyboard.type('ls -la\n');
    },
  },
  ...SETTINGS_SECTIONS.map(settingsSection),
];

/** The project and the sample plugins that `PLUGIN_VIEWS` need. */
export async function withSamplePlugins(): Promise<{ folder: string; builtinPackages: string[] }> {
  const names = ['stations', 'shipyard', 'almanac', 'logbook', 'signals', 'broken-panel', 'workbook'];
  // Each plugin is bundled into a folder of its own, so they can all be made at the same time
  // without writing over each other.
  const samples = await Promise.all(names.map((name) => bundleSamplePlugin(name, makeFolder())));
  const folder = makeTideProject({
    'build.log': '\x1b[1;32mok\x1b[m the \x1b[36mkeel\x1b[m is laid\n\x1b[31mfailed\x1b[m to raise the mast\n',
    'hull.diff': '--- a/hull.ts\n+++ b/hull.ts\n@@ -1 +1 @@\n-const draught = 2;\n+const draught = 3;\n',
    'notes.md': 'Launch at **high water**.\n',
    'sums.workbook': '{"cells":[{"code":["high = 7"]},{"code":["print(high - 2)"]}]}',
    'tides.csv': 'Brest,7\nDover,6\n',
  });
  return { folder, builtinPackages: samples.map((sample) => sample.folder) };
}

/** A plugin has to start first. */
const shown = (page: Page, text: string): Promise<void> =>
  page.getByText(text).filter({ visible: true }).first().waitFor({ timeout: 60_000 });

/**
 * `key` joins a plugin and its panel with a colon. `broken-panel:buoys` looks for the key
 * `sample.broken-panel:buoys` and names the view `plugin-buoys`. `text` is drawn by the plugin
 * itself and is the same in both languages.
 */
const pluginPanel = (key: string, text: string): WorkbenchView => ({
  name: `plugin-${key.split(':')[1]}`,
  async open(page) {
    await page.locator(`[data-panel-key="sample.${key}"]`).click({ timeout: 60_000 });
    await shown(page, text);
  },
});

const shipyardPanel = (title: string, text: string): WorkbenchView => ({
  name: `plugin-${title.toLowerCase()}`,
  async open(page) {
    // The titles are items of a flyout that belongs to the group, so the pointer has to rest on
    // the group before one of them can be clicked.
    await page.locator('.activity-group', { hasText: 'Shipyard' }).hover({ timeout: 60_000 });
    await page.locator('.activity-flyout-item', { hasText: title }).click();
    await shown(page, text);
  },
});

/** What the sample plugins draw, in an order in which each can follow the one before. */
export const PLUGIN_VIEWS: readonly WorkbenchView[] = [
  pluginPanel('stations:stations', 'Cuxhaven'),
  {
    name: 'plugin-dialog',
    async open(page) {
      await page.getByRole('button', { name: 'Add station' }).click();
      // The button belongs to the stations panel that the view before opened. Pressing key by key
      // sends the events of real typing, and `Le` is enough to bring up `Le Havre`.
      await page.locator('.plugin-dialog input:focus').pressSequentially('Le');
      await shown(page, 'Le Havre');
    },
  },
  pluginPanel('broken-panel:buoys', 'No buoy answers'),
  pluginPanel('logbook:logbook', 'Night watch'),
  shipyardPanel('History', 'Commit 2'),
  shipyardPanel('Changes', 'depth = 3'),
  shipyardPanel('Output', 'raise the mast'),
  {
    name: 'plugin-file',
    async open(page) {
      await openByName(page, 'tides.csv');
      await shown(page, 'Add row');
    },
  },
  {
    name: 'plugin-notebook',
    async open(page) {
      await openByName(page, 'sums.workbook');
      await shown(page, await textIn(page, 'pluginTabs.notebookAdd'));
    },
  },
  {
    name: 'plugin-tab',
    async open(page) {
      await page.keyboard.press('Control+Shift+P');
      // Typed without a `>`, since pressing keys adds to what the field already holds;
      // `runCommand` uses `fill`, which replaces it. The command's title comes from the plugin and
      // isn't looked up among the interface's texts.
      await page.locator('.quick-pick-input').pressSequentially('Almanac');
      await page.getByRole('option', { name: 'Almanac: Open query' }).click();
      await shown(page, 'runs: 0');
    },
  },
];

/**
 * Many views find their place by words of this text, so it can't be tidied freely. The wrong type
 * of `count` and the misspelt `coutn` give the language server something to report, and
 * `code-fixes` puts its caret into the latter. When the file runs, `Dear Ada` has 8 letters, so
 * `wax` is 16; the sealed `[Dear Ada]` has 10, so it is 20 the second time. Neither is above 40,
 * and nothing is thrown there.
 */
const LETTERS = `/** Closes a letter with wax. */
export function seal(letter: string): string {
  const wax = letter.length * 2;
  const closed = \`[\${letter}]\`;
  if (wax > 40) throw new Error('no wax left');
  return closed;
}

export function post(letters: readonly string[]): string[] {
  return letters.map((letter) => seal(letter));
}

const count: number = 'three';
seal(post(['Dear Ada']).join());
console.log('posted', coutn);
`;

/**
 * Is written as `letters.test.ts` beside `letters.ts`, which its import needs.
 */
const CART = `import { expect, test } from 'vitest';
import { seal } from './letters.ts';

test('seals a letter', () => expect(seal('a')).toBe('[a]'));
`;

/**
 * Gives one test of each outcome: 3 * 2 is 6, so `rises` passes; 3 - 2 is 1 and not 2, so `falls`
 * fails; the third is skipped. The `testing` view waits for `falls` to be marked as failed, so its
 * wrong number has to stay.
 */
const TIDES_TEST = `import { describe, expect, test } from 'vitest';

describe('a tide', () => {
  test('rises', () => expect(3 * 2).toBe(6));
  test('falls', () => expect(3 - 2).toBe(2));
  test.skip('stands still', () => {});
});
`;

/** Prints its address, which the workbench then offers to open. */
const SERVER = `import { createServer } from 'node:http';

const page = '<body style="background: white"><h1>Tides</h1><a href="/">Brest</a>';
const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(page));
server.listen(0, '127.0.0.1', () => console.log(\`http://localhost:\${server.address().port}/\`));
`;

/** What the agent of the sample answers when it is asked about the selection. */
const AGENT_SCRIPT = {
  'inline-chat': {
    report: {
      schema: 'ide.inline-chat@1',
      revision: '$request.origin.revision',
      explanation: 'Hot wax holds better.',
      replacement: "if (wax > 40) throw new Error('too much wax');",
    },
    files: { 'letters.ts': LETTERS.replace('no wax left', 'too much wax') },
  },
};

/**
 * Is written as `api.yaml`. Unlike a Markdown file, its preview is an `.api-spec`, which
 * `api-preview` waits for.
 */
const API = `openapi: 3.0.0
info: { title: Tides, version: '1' }
paths:
  /tides/{station}:
    get:
      summary: Heights of a station
      parameters:
        - { name: station, in: path, required: true, schema: { type: string } }
      responses:
        '200': { description: Heights in metres }
        '404': { description: There is no such station }
`;

/** The repository, the plugins with an agent and with a team's knowledge, and the Node that `DEVELOPER_VIEWS` need. */
export async function withCode(): Promise<{
  folder: string;
  builtinPackages: string[];
  environment: Record<string, string>;
}> {
  // Order matters below: the files are written, the profile is recorded among them, everything is
  // committed, and the packages are installed last. `node_modules` is ignored by the project's
  // `.gitignore`.
  const folder = makeTideProject({
    'agent-script.json': JSON.stringify(AGENT_SCRIPT),
    'api.yaml': API,
    'serve.mjs': SERVER,
    'tides.test.ts': TIDES_TEST,
    'letters.test.ts': CART,
    'letters.ts': LETTERS,
    'package.json': '{ "name": "tideline", "devDependencies": { "vitest": "*" } }\n',
    'tsconfig.json': JSON.stringify({
      compilerOptions: {
        strict: true,
        allowImportingTsExtensions: true,
        noEmit: true,
        lib: ['es2022'],
        types: ['node'],
      },
      include: ['letters.ts'],
    }),
  });
  // Calling itself twice per step keeps the program busy long enough for the profiler to take
  // samples; an instant one would leave little to draw.
  const busy = 'const f = (n) => (n < 2 ? n : f(n - 1) + f(n - 2)); function main() { return f(32); } main();';
  const profile = ['--cpu-prof', `--cpu-prof-dir=${folder}`, '--cpu-prof-name=run.cpuprofile', '-e', busy];
  // Node writes the profile when it exits, and this call waits for that. So `run.cpuprofile` is in
  // the folder before `git add --all` and before the `profile` view opens it by name.
  execFileSync(process.execPath, profile, { cwd: folder });
  for (const args of [
    ['init', '-q'],
    ['add', '--all'],
    ['commit', '-qm', 'Seal letters with wax'],
  ]) {
    // The author is given with the command, so that the commit also works on a machine where git
    // knows no user, and settings of the person who runs this stay untouched.
    execFileSync(program('git'), ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args], { cwd: folder });
  }
  installPackages(folder, 'vitest');
  const samples = [await bundleKnowledgePlugin(makeFolder()), await bundleAgentPlugin(makeFolder())];
  return { folder, builtinPackages: samples.map((sample) => sample.folder), environment: OUR_NODE };
}

/** A text of the interface in the language that the window shows. */
async function textIn(page: Page, key: MessageKey): Promise<string> {
  // The language is read from the window at each call, because the same views are opened again
  // after a restart in the other one. A language or key without texts fails here or at the first
  // use of the result.
  return textsOf((await page.evaluate('document.documentElement.lang')) as LanguageCode)![key]!;
}

async function runCommand(page: Page, key: MessageKey): Promise<void> {
  const name = await textIn(page, key);
  await page.keyboard.press('Control+Shift+P');
  // `fill` replaces the whole field, so the `>` that asks for commands has to be written along
  // with the name.
  await page.locator('.quick-pick-input').fill(`>${name}`);
  await page.getByRole('option', { name }).first().click();
}

async function openByName(page: Page, name: string): Promise<void> {
  await page.keyboard.press('Control+P');
  await page.locator('.quick-pick-input').fill(name);
  // Names match by part, and the first option wins. `letters.ts` isn't a part of
  // `letters.test.ts`, so the two don't get in each other's way; a new file for these views should
  // keep to that.
  await page.getByRole('option', { name }).first().click();
  await page.locator('.tab.active', { hasText: name }).first().waitFor();
}

/** Puts the caret into a line of the file that `DEVELOPER_VIEWS` are about. */
async function caretIn(page: Page, text: string): Promise<void> {
  // The file is opened anew each time, so a view may begin with any other tab in front.
  await openByName(page, 'letters.ts');
  // A single word has an element of its own once it has its colour; before, the middle of its line would be clicked.
  const place = page.locator('.editor-group.active .cm-content:visible').getByText(text, { exact: /^\w+$/.test(text) });
  // `post` is a single word and must match an element exactly, which skips longer texts that
  // contain it. `const wax` and `closed;` hold a space or a semicolon, so for them a part of the
  // text is enough. The first match in the file is taken.
  await place.first().click(SLOW);
}

/** Both kinds show in one place, so the keyboard tells that the rows are the new ones. */
const REFERENCES = '[data-side-view=references] [role=tree]:focus [role=treeitem]';

const inCode = (name: string, text: string, keys: string, shows: string): WorkbenchView => ({
  name: `code-${name}`,
  async open(page) {
    await caretIn(page, text);
    // Spaces part the presses and a plus joins the keys of one: `Control+Shift+Period Enter` is
    // two presses, the first for the breadcrumbs and the second to open the list of one.
    for (const each of keys.split(' ')) await page.keyboard.press(each);
    await page.locator(shows).filter({ visible: true }).first().waitFor(SLOW);
  },
});

const opening = (name: string, file: string, shows: string): WorkbenchView => ({
  name,
  async open(page) {
    await openByName(page, file);
    await page.locator(shows).first().waitFor(SLOW);
  },
});

const unfolding = (name: string, title: MessageKey): WorkbenchView => ({
  name,
  async open(page) {
    const summary = page.locator('summary:visible', { hasText: await textIn(page, title) }).first();
    // A click on an open section would fold it again, so the state of the element around the
    // summary is asked first.
    if (!(await summary.evaluate('(summary) => summary.parentElement.open'))) await summary.click();
  },
});

/** The previewed page lies above the window's own, in a frame that no locator of the window reaches. */
async function previewLoaded(page: Page): Promise<void> {
  const isPreview = (frame: Frame): boolean => frame.url().startsWith('http://localhost:');
  // A page that has already loaded sends no further event, so the present frames are searched
  // first and the wait is for a frame that has yet to come.
  const frame =
    page.frames().find(isPreview) ?? (await page.waitForEvent('framenavigated', { predicate: isPreview, ...SLOW }));
  await frame.locator('h1').waitFor(SLOW);
  await page.locator('.web-preview-status').waitFor({ state: 'hidden', ...SLOW });
}

/** Has the sample's agent change the selected line. Answers the button that leads to its review. */
async function askAgent(page: Page): Promise<Locator> {
  const chat = page.locator('.inline-chat');
  const review = chat.getByRole('button', { name: await textIn(page, 'ai.inline.review') });
  // `agent-review` follows `inline-chat` and finds the answer still there, so the agent isn't
  // asked a second time.
  if (await review.isVisible()) return review;
  await caretIn(page, 'if (wax');
  const menu = page.getByRole('menuitem', { name: await textIn(page, 'ai.menu'), exact: true });
  // It comes once the plugin has said what its agents can do.
  do {
    // Each round closes the menu of the one before, selects the line from its start to its end and
    // opens the menu by keyboard. A menu that is already open wouldn't gain the agent's item, so
    // it has to be opened anew until the item is in it.
    for (const keys of ['Escape', 'Home', 'Shift+End', 'Shift+F10']) await page.keyboard.press(keys);
    await page.getByRole('menuitem').first().waitFor(SLOW);
  } while (!(await menu.isVisible()));
  await menu.click();
  await page.getByRole('menuitem', { name: await textIn(page, 'ai.inline.title') }).click();
  await chat.getByRole('textbox').fill('Say what is wrong');
  await page.keyboard.press('Enter');
  // Checks of the change that fail make the workbench ask whether the agent may know why.
  const question = page.getByRole('dialog');
  // Either the question or the button may come first, so both are awaited at once. Escape declines
  // the question, and the button is then awaited by itself.
  await question.or(review).first().waitFor(SLOW);
  if (await question.isVisible()) await page.keyboard.press('Escape');
  await review.waitFor(SLOW);
  return review;
}

/** What language servers, tests, agents, debugger, profiles and a team's knowledge show, in an order as above. */
export const DEVELOPER_VIEWS: readonly WorkbenchView[] = [
  {
    name: 'code-problem',
    async open(page) {
      await caretIn(page, 'closed;');
      // This is the first view of its list, so the programs behind the code may still be starting.
      // F8 is held back until the file has its first code lens.
      await page.locator('.cm-code-lens').first().waitFor(SLOW);
      await page.keyboard.press('F8');
    },
  },
  {
    name: 'code-hover',
    async open(page) {
      await caretIn(page, 'closed;');
      const word = page.locator('.cm-line', { hasText: 'seal(post' }).getByText('post').first();
      const tooltip = page.locator('.cm-tooltip-hover');
      // A server that is still reading the project says nothing, and is asked again when the pointer comes anew.
      for (let visit = 0; visit < 15 && !(await tooltip.isVisible()); visit++) {
        // The pointer leaves the word first, because resting on it without moving would not count
        // as coming anew.
        await page.mouse.move(0, 0);
        await word.hover();
        await tooltip.waitFor({ timeout: 5000 }).catch(() => undefined);
      }
      // The loop swallows its own timeouts and gives up after 15 visits of 5 seconds, 75 in all.
      // This last wait makes the view fail if the tooltip never came.
      await tooltip.waitFor();
    },
  },
  inCode('completion', 'closed;', 'Control+Space', '.cm-tooltip-autocomplete'),
  inCode('rename', 'post', 'F2', '.inline-rename'),
  inCode('fixes', 'coutn', 'Control+.', '[role=menu]'),
  inCode('peek', 'post', 'Alt+F12', '.peek .cm-line'),
  inCode('references', 'post', 'Alt+Shift+F12', REFERENCES),
  inCode('callers', 'post', 'Alt+Shift+H', REFERENCES),
  inCode('symbols', 'post', 'Control+F12', '.quick-pick-item'),
  inCode('breadcrumbs', 'closed;', 'Control+Shift+Period Enter', '[role=option]'),
  inCode('why', 'closed;', 'Alt+Shift+F1', '.why-facts'),
  {
    name: 'code-layers',
    async open(page) {
      await caretIn(page, 'closed;');
      // Leaves layers alone that are already on, for instance from an earlier round with another
      // width. Running the command again could change what `team-knowledge` needs: a marker that
      // can be clicked.
      if ((await page.locator('.cm-code-layer-marker').count()) > 0) return;
      await runCommand(page, 'ai.intelligence.layers');
      await page.getByRole('option', { name: await textIn(page, 'ai.intelligence.owner') }).click();
      await page.locator('.cm-code-layer-marker').first().waitFor(SLOW);
    },
  },
  {
    name: 'team-knowledge',
    async open(page) {
      await page.locator('.cm-code-layer-marker').first().click();
      await page.getByText('Ask her about wax.').waitFor(SLOW);
    },
  },
  {
    name: 'refactoring-review',
    async open(page) {
      await caretIn(page, 'closed;');
      const hideLayers = page.getByRole('button', { name: await textIn(page, 'ai.intelligence.disableLayers') });
      // The layers that the two views before showed are switched off, so that the review and later
      // views are seen without them.
      if (await hideLayers.isVisible()) await hideLayers.click();
      await caretIn(page, 'post');
      await page.keyboard.press('F2');
      await page.locator('.inline-rename input').fill('send');
      // The new name goes to a review and isn't applied at once. It is left there, so `letters.ts`
      // keeps the `post` that other views look for when they are opened again.
      await page.keyboard.press('Shift+Enter');
      await page.locator('.review-content').waitFor(SLOW);
    },
  },
  opening('profile', 'run.cpuprofile', '.profile-flame'),
  {
    name: 'breakpoint',
    async open(page) {
      await caretIn(page, 'const wax');
      // F9 both sets and removes, so it is pressed only when there is no breakpoint yet. The click
      // below expects exactly one marker: a second would make the locator ambiguous and the click
      // fail.
      if ((await page.locator('.cm-breakpoint-on').count()) === 0) await page.keyboard.press('F9');
      await page.locator('.cm-breakpoint-on').click({ button: 'right' });
      await page.getByRole('menu').waitFor(SLOW);
    },
  },
  {
    name: 'breakpoint-edit',
    open: async (page) => {
      // The breakpoint is still there from the view before, but its menu was closed by
      // `dismissPopups` and has to be opened again.
      await page.locator('.cm-breakpoint-on').click({ button: 'right' });
      await page.getByRole('menuitem', { name: await textIn(page, 'debug.breakpointEdit') }).click();
      await opened(page, DIALOG);
    },
  },
  {
    name: 'debugging',
    async open(page) {
      await caretIn(page, 'const wax');
      // The program stops at the breakpoint on `const wax`, which `breakpoint` set, while `letter`
      // is `Dear Ada`. The session stays paused, so that the panels after this view have something
      // to show; `testing` ends it.
      await page.keyboard.press('F5');
      await page.locator('.cm-line.cm-debug-line').waitFor(SLOW);
      await page.locator('.debug-variable').first().waitFor(SLOW);
    },
  },
  { ...bottomPanel('problems'), name: 'panel-problems-found' },
  ...['debug', 'debug-console', 'running'].map(bottomPanel),
  {
    name: 'testing',
    async open(page) {
      // Ends the debug session that the views before kept paused.
      await page.keyboard.press('Shift+F5');
      const view = page.locator('.testing-view');
      if (await view.isHidden()) {
        await page.getByRole('button', { name: await textIn(page, 'tests.title'), exact: true }).click();
      }
      const failed = view.getByRole('treeitem', { name: 'falls' }).and(view.locator('[data-test-state=failed]'));
      // The result of an earlier run is good enough, and the tests aren't started again.
      if (await failed.isVisible()) return;
      await view.getByRole('button', { name: await textIn(page, 'tests.runAll'), exact: true }).click(SLOW);
      // A first run may ask which toolchain to use. The Node that runs this script is chosen by
      // its version; if there is no question, the failed test appears instead, and the wait below
      // covers both.
      const toolchain = page.getByRole('option', { name: `Node.js ${process.versions.node}` }).first();
      await toolchain.or(failed).first().waitFor(SLOW);
      if (await toolchain.isVisible()) await toolchain.click();
      await failed.waitFor(SLOW);
    },
  },
  bottomPanel('tests'),
  {
    name: 'notices',
    async open(page) {
      // Closes the panel that the view for tests has just opened; it must be open for this click.
      await page.locator('#bottompanel-close').click();
      await caretIn(page, 'closed;');
      await runCommand(page, 'commands.check-updates');
      await opened(page, '#status-notify button');
    },
  },
  {
    name: 'api-preview',
    async open(page) {
      await openByName(page, 'api.yaml');
      await togglePreview(page, true);
      await page.locator('.api-spec').waitFor(SLOW);
    },
  },
  {
    name: 'web-preview',
    async open(page) {
      await togglePreview(page, false);
      const tab = page.getByRole('tab', { name: /localhost:/ });
      // A page that is already previewed gets its tab clicked, and no second server is started.
      if ((await tab.count()) > 0) return await tab.click();
      await page.keyboard.press('Control+Backquote');
      await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached', ...SLOW });
      // The server asks for port 0, so the system picks a free one, and the printed address
      // differs from run to run. The button in the status bar is therefore matched by `localhost:`
      // alone.
      await page.keyboard.type('node serve.mjs\n');
      await page
        .locator('#statusbar')
        .getByRole('button', { name: /localhost:/ })
        .click(SLOW);
      await previewLoaded(page);
    },
  },
  {
    name: 'inline-chat',
    async open(page) {
      await askAgent(page);
      // From within, the next Escape would close it.
      await page.locator('.editor-group.active .cm-content:visible').focus();
    },
  },
  {
    name: 'agent-review',
    async open(page) {
      // The inner wait gives the button once the agent has answered, and the outer one is for the
      // click on it.
      await (await askAgent(page)).click();
      await page.locator('.review-content').waitFor(SLOW);
    },
  },
  {
    name: 'plugins',
    async open(page) {
      await page.keyboard.press('Control+Shift+X');
      // The pane has to have the focus and be done with loading, or the views after this one would
      // look for sections of plugins that aren't listed yet.
      await page.locator('.core-view:focus-within .plugins-pane:not([aria-busy])').waitFor(SLOW);
    },
  },
  unfolding('plugin-permissions', 'plugins.permissionsTitle'),
  {
    name: 'plugin-native-access',
    async open(page) {
      // This and the next view work in the pane that `plugins` opened, and don't open it
      // themselves.
      await page.getByRole('button', { name: await textIn(page, 'plugins.nativeAuthority') }).click();
      await page.locator('.plugin-card-section:visible').first().waitFor();
    },
  },
  {
    name: 'plugin-capacity',
    async open(page) {
      await page.getByRole('button', { name: await textIn(page, 'plugins.capacity'), exact: true }).click();
      await page.locator('.plugin-capacity-summary').waitFor();
    },
  },
  settingsSection('plugins'),
  bottomPanel('plugin-log'),
  {
    name: 'about',
    async open(page) {
      await runCommand(page, 'commands.about');
      await page.getByRole('dialog').waitFor(SLOW);
    },
  },
];
