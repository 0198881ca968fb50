/*
 * Pins down what the readers of a plugin manifest return, and how key bindings and snippet
 * templates are parsed. Most of the reader tests vary one shared sample manifest and compare the
 * rows that come back, some of them as JSON text so that the order of the fields counts too. One
 * test then feeds the readers hostile manifests and asks only that they return arrays. The last
 * ones check the two parsers on accepted and refused text.
 */
import { expect, test } from 'vitest';
import { pluginActivationEvents } from '../../activation/implied-events.ts';
import { pluginDeclaredPanels, pluginDeclaredViews } from '../../views/declarations.ts';
import { pluginMarkdownRequirements } from '../../views/markdown/requirements.ts';
import { SAMPLE_SLOT } from '../../views/testing.ts';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import { mapPluginManifestLocalizedText } from '../locales/manifest-text.ts';
import { pluginDeclaredStatusItems, pluginDeclaredTitleBarItems } from './bar-items.ts';
import { parsePluginKeybinding } from './keybindings.ts';
import { pluginLanguageClaims } from './languages.ts';
import { pluginMarkdownFences, pluginMarkdownRules } from './markdown.ts';
import { pluginDeclaredDebugAdapters, pluginDeclaredLanguageServers } from './servers.ts';
import { parseSnippetTemplate } from './snippet-template.ts';
import { SAMPLE_CONTRIBUTIONS } from './testing.ts';

/**
 * Declares one event that its contributions also imply, so the first test can show that it isn't
 * listed twice.
 */
const SAMPLE = { id: 'sample', activationEvents: ['onMarkdown:wiki'], contributes: SAMPLE_CONTRIBUTIONS };

test('implied events follow the declared ones, kind by kind, each once', () => {
  // The agent contribution with an empty id must yield no event; only "onAgent:review" is
  // expected.
  const contributes = {
    ...SAMPLE_CONTRIBUTIONS,
    backgroundTasks: [{ id: 'sync' }],
    agentContributions: [{ id: 'review' }, { id: '' }],
  };
  // "onMarkdown:wiki" leads because it is declared. A suffix loses its first point only, so
  // ".tar.gz" gives "onFileType:tar.gz".
  expect(pluginActivationEvents({ ...SAMPLE, contributes })).toEqual([
    'onMarkdown:wiki',
    'onFileType:C++',
    'onFileType:tar.gz',
    'onFileType:book',
    'onSchedule:sync',
    'onMarkdown:chart',
    'onMarkdownDocument',
    'onTerminalAdvisor:explain',
    'onAgent:review',
  ]);
  // A rule that selects by spans alone implies no event. `toBe` asks for the declared array
  // itself, so nothing may be copied when there is nothing to add.
  const spansOnly = { markdown: { rules: [{ id: 'math', spans: ['inline-math'] }] } };
  expect(pluginActivationEvents({ ...SAMPLE, contributes: spansOnly })).toBe(SAMPLE.activationEvents);
});

test('a view keeps only what its surface has, in a fixed order', () => {
  const schema = { type: 'null' };
  // The sample slot with its fields reversed and one extra: the reader has to restore the order
  // and drop the surplus.
  const slot = Object.fromEntries([['extra', 1], ...Object.entries(SAMPLE_SLOT).reverse()]);
  const everything = { resultSchema: schema, restoreSchemaVersion: 2, restoreSchema: schema, prewarm: true };
  const row = { ...everything, documentSlots: [slot], maxInstances: 3, instances: 'many', title: 'T', id: 'a' };
  // Six rows, four results. The "window" row and the one with an empty title vanish. The row with
  // 2.5 instances, an empty slot and schema version 0 stays, but loses those fields and its
  // restore schema, and comes out as the bare head.
  const views = [
    ...['tab', 'panel', 'dialog', 'window'].map((surface) => ({ ...row, surface })),
    { ...row, surface: 'tab', maxInstances: 2.5, documentSlots: [{}], restoreSchemaVersion: 0 },
    { ...row, surface: 'tab', title: '' },
  ];
  // Every row asks for "many" instances, which is no known value, and is expected to read as
  // "single".
  const head = (surface: string) => ({ id: 'a', title: 'T', surface, instances: 'single' });
  // Compared as text because `toEqual` ignores the order of keys, which is part of what is tested.
  expect(JSON.stringify(pluginDeclaredViews({ contributes: { views } }))).toBe(
    JSON.stringify([
      { ...head('tab'), maxInstances: 3, documentSlots: [SAMPLE_SLOT], restoreSchema: schema, restoreSchemaVersion: 2 },
      { ...head('panel'), prewarm: true },
      { ...head('dialog'), resultSchema: schema },
      head('tab'),
    ]),
  );
});

test('panels are the side panels, then the panel views that have an icon and an id of their own', () => {
  // "Twin" has an icon but repeats the id of the side panel "history", and "Bare" has no icon.
  // Neither may appear below.
  const views = [
    ...SAMPLE_CONTRIBUTIONS.views,
    { id: 'history', title: 'Twin', surface: 'panel', icon: 'star' },
    { id: 'bare', title: 'Bare', surface: 'panel' },
  ];
  expect(pluginDeclaredPanels({ contributes: { ...SAMPLE_CONTRIBUTIONS, views } })).toStrictEqual([
    { id: 'history', title: 'History', icon: 'history' },
    { id: 'tree', title: 'Tree', icon: 'database', prewarm: false },
  ]);
});

test('readers fill in defaults and leave out what is malformed', () => {
  const server = { id: 's', start: { sidecar: 'tool' }, transport: 'stdio' };
  // Each list pairs an entry to keep with one to drop: a status item without text, a title bar
  // item of unknown size, a rule that is no record, a server with no valid language, and an
  // adapter whose transport doesn't fit. The reader drops single bad members too, so `['go', 'a
  // b']` leaves "go". An undeclared command, by contrast, doesn't cost an item its place.
  const contributes = {
    ...SAMPLE_CONTRIBUTIONS,
    statusBar: [{ extra: 1, command: 'undeclared', text: 'A', id: 'a' }, { id: 'b' }],
    titleBar: [
      { id: 'a', title: 'A', command: 'undeclared' },
      { id: 'b', title: 'B', size: 'huge' },
    ],
    markdown: { rules: [{ id: 'a', spans: [], hoverPreview: 'yes' }, 'b'] },
    languageServers: [
      { ...server, languages: ['go', 'a b'] },
      { ...server, languages: [1] },
    ],
    debugAdapters: [server, { ...server, transport: 'tcp' }],
  };
  const manifest = { id: 'sample', contributes };
  const started = { id: 's', start: { kind: 'sidecar', ref: 'tool' }, transport: 'stdio' };
  // As JSON text the result also shows that `extra` is gone and that the fields are in a fixed
  // order.
  expect(JSON.stringify(pluginDeclaredStatusItems(manifest))).toBe('[{"id":"a","text":"A","command":"undeclared"}]');
  expect(pluginDeclaredTitleBarItems(manifest)).toStrictEqual([{ id: 'a', title: 'A', command: 'undeclared' }]);
  // `toStrictEqual` would fail on a `spans` key that holds undefined, so the key must be missing.
  expect(pluginMarkdownRules(manifest)).toStrictEqual([
    { id: 'a', pluginId: 'sample', phase: 'transform', priority: 0, fences: [], triggers: [], hoverPreview: 'none' },
  ]);
  expect(pluginDeclaredLanguageServers(manifest)).toEqual([{ ...started, languages: ['go'] }]);
  expect(pluginDeclaredDebugAdapters(manifest)).toEqual([started]);
  expect(pluginLanguageClaims(manifest, 'p')).toMatchObject([{ pluginId: 'p', extensions: ['.q', 'queryfile'] }]);
  expect(pluginMarkdownRequirements(manifest)).toEqual([{ ...contributes.markdownRequirements[0], optional: false }]);
});

test('no reader throws or hangs, whatever the manifest holds', () => {
  const readers = [
    pluginActivationEvents,
    pluginDeclaredPanels,
    pluginDeclaredStatusItems,
    pluginDeclaredTitleBarItems,
    pluginDeclaredLanguageServers,
    pluginDeclaredDebugAdapters,
    pluginMarkdownRules,
    pluginMarkdownFences,
    pluginMarkdownRequirements,
    (manifest: unknown) => pluginLanguageClaims(manifest, 'sample'),
  ];
  // Results may differ from manifest to manifest; what counts is that each reader comes back with
  // an array.
  for (const manifest of withHostileMembers(SAMPLE, hostileValues(), 6)) {
    expect(readers.every((read) => Array.isArray(read(manifest)))).toBe(true);
    // A mapper that changes no text must yield the very same manifest, not an equal copy.
    expect(
      Object.is(
        mapPluginManifestLocalizedText(manifest, (text) => text),
        manifest,
      ),
    ).toBe(true);
  }
});

test('a key needs a modifier unless it is a function key', () => {
  const none = { shift: false, alt: false, ctrl: false, cmd: false };
  expect(parsePluginKeybinding(' Ctrl + Shift + K ')).toEqual({ ...none, ctrl: true, shift: true, key: 'k' });
  expect(parsePluginKeybinding('F12')).toEqual({ ...none, key: 'f12' });
  expect(parsePluginKeybinding('alt+cmd+/')).toEqual({ ...none, alt: true, cmd: true, key: '/' });
  // They fail for different reasons: "+k" and "+f1" have an empty modifier, "ctrl+" has an empty
  // key, "meta" isn't a known modifier, and "ctrl+shift" has no key left.
  const refused = ['', 'k', 'enter', '+k', '+f1', 'ctrl++', 'ctrl+', 'meta+k', 'ctrl+kk', 'f25', 'ctrl+shift'];
  // The filter keeps the texts that were wrongly accepted, so a failure names them.
  expect(refused.filter((text) => parsePluginKeybinding(text))).toEqual([]);
});

// Stops are written as number:from-to, with offsets into the resulting text, in order of number
// but with 0 at the end. In the first row "word" fills 1 to 5 of "aword". "$$" stands for one "$",
// and a "$" before a space or a point stays as it is. "$0014" is stop 1 followed by the text "4",
// since a bare number takes at most three digits.
test.each([
  ['$1a${2:word}$0', 'aword', '1:0-0 2:1-5 0:5-5', 0],
  ['$3${2:a:b}', 'a:b', '2:0-3 3:0-0', null],
  ['$$1 $ $. $', '$1 $ $. $', '', null],
  ['$0014\t${2:a}b}\n', '4\tab}\n', '1:0-0 2:2-3', null],
])('the snippet %j has its text and stops', (body, text, stops, finalStop) => {
  const parsed = parseSnippetTemplate(body);
  // Throwing shows the reason on failure and also narrows the type, so that `template` can be read
  // below.
  if (!parsed.ok) throw new Error(parsed.reason);
  expect(parsed.template).toMatchObject({ text, finalStop });
  expect(parsed.template.stops.map(({ number, from, to }) => `${number}:${from}-${to}`).join(' ')).toBe(stops);
});

// Some rows lie close to accepted text: "\n" alone is fine, but "\r" is a control character.
// "$1${01}" names stop 1 twice. "${99:$2}" is refused for its nested stop, not for its number. The
// last row has 33 different stops, 0 to 32, each with a permitted number, so only their count is
// at fault.
test.each([
  ['empty', ''],
  ['length', 'x'.repeat(8193)],
  ['control', 'a\r\n'],
  ['brace', '${1:a'],
  ['stopNumber', '${}'],
  ['stopNumber', '${1a:b}'],
  ['stopNumber', '${0001}'],
  ['stopNumber', '$33'],
  ['placeholder', '${99:$2}'],
  ['duplicateStop', '$1${01}'],
  ['variable', 'in $_ prose'],
  ['stops', Array.from({ length: 33 }, (_, number) => `$${number} `).join('')],
])('a snippet is refused for "%s" (%#)', (reason, body) => {
  expect(parseSnippetTemplate(body)).toEqual({ ok: false, reason });
});
