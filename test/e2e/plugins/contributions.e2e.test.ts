/** What plugins contribute: services to each other, servers to the editor, and declarations, some with a fault. */
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { manifestIssueText } from '#contracts/plugin-api/packages/manifest-issue.ts';
import { validatePluginManifest } from '#contracts/plugin-api/packages/manifest-validation.ts';
import {
  PLUGIN_CONTRIBUTION_FIELDS,
  type PluginContributionKind,
  type PluginManifest,
} from '#contracts/plugin-api/packages/manifest.ts';
import { withMember } from '#contracts/plugin-api/packages/testing.ts';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { DEFAULT_LANGUAGE } from '#contracts/shared/i18n/languages.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { cardOf, openPlugins, switchPlugin } from '../../driver/plugins.ts';
import { commandLine } from '../../driver/processes.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';

const PATIENT = { timeout: 60_000 };

/**
 * Markup that would set globalThis.ran if it were inserted as HTML. The server puts it into
 * labels, details, documentation and problems, and the test expects to read it there as plain
 * text.
 */
const HOSTILE = '<img src=x onerror="globalThis.ran=1"><b>bold</b>';

/** Reports a file's language and text as its problem, and answers with markup wherever it can. */
const serverScript = (startLog: string): string => `
import { appendFileSync } from 'node:fs';
appendFileSync(${JSON.stringify(startLog)}, process.pid + '\\n');
const hostile = ${JSON.stringify(HOSTILE)};
const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 3 } };
const documentation = { kind: 'markdown', value: hostile + ' [link](javascript:globalThis.ran=1) explained' };
const answers = {
  initialize: { capabilities: { textDocumentSync: 1, completionProvider: {}, documentSymbolProvider: true } },
  'textDocument/completion': [{ label: 'flood' + hostile, detail: hostile, documentation }],
  'textDocument/documentSymbol': [{ name: hostile, detail: hostile, kind: 12, range, selectionRange: range }],
};
function send(message) {
  const body = JSON.stringify({ jsonrpc: '2.0', ...message });
  process.stdout.write('Content-Length: ' + Buffer.byteLength(body) + '\\r\\n\\r\\n' + body);
}
let language;
function hear({ id, method, params }) {
  if (id !== undefined) return send({ id, result: answers[method] ?? null });
  if (method === 'exit') process.exit(0);
  language ??= params?.textDocument?.languageId;
  const text = params?.textDocument?.text ?? params?.contentChanges?.[0].text;
  if (text === undefined) return;
  const diagnostics = [{ range, severity: 1, message: language + ' holds ' + text + hostile, source: hostile }];
  send({ method: 'textDocument/publishDiagnostics', params: { uri: params.textDocument.uri, diagnostics } });
}
let rest = Buffer.alloc(0);
process.stdin.on('data', (chunk) => {
  rest = Buffer.concat([rest, chunk]);
  for (let start; (start = rest.indexOf('\\r\\n\\r\\n') + 4) >= 4; ) {
    const end = start + Number(/\\d+/.exec(rest.toString('latin1', 0, start))[0]);
    if (rest.length < end) return;
    hear(JSON.parse(rest.toString('utf8', start, end)));
    rest = rest.subarray(end);
  }
});
`;

/** A plugin with the server of a language, whose files end with the plugin's id. */
function languagePackage(id: string) {
  // The log lies outside the package. The server adds its process id as it starts, which makes one
  // line for each start.
  const startLog = join(makeFolder({}), 'starts');
  // The ids tie the parts together: the language server names the sidecar "server", and the
  // language, its extension and the plugin share one id, so "a.tide" belongs to the plugin "tide".
  // Starting the server needs the "service" capability.
  const manifest = {
    id,
    name: id,
    version: '1.0.0',
    api: 3,
    main: 'main.js',
    activationEvents: ['onCommand:run'],
    capabilities: ['service'],
    sidecars: [{ id: 'server', entry: 'sidecars/server.mjs', transport: 'framed-stdio' }],
    contributes: {
      commands: [{ id: 'run', title: 'Run' }],
      languages: [{ id, name: id, extensions: [id] }],
      languageServers: [{ id: 'main', languages: [id], start: { sidecar: 'server' }, transport: 'stdio' }],
    },
  };
  const folder = makeFolder({
    'plugin.json': JSON.stringify(manifest),
    'main.js': 'export function activate() {}',
    'sidecars/server.mjs': serverScript(startLog),
  });
  // Lists each start so far, also of processes that have ended: a log of "12" and "15" on two
  // lines gives [12, 15]. Without a log nothing has started, and the list is empty.
  const started = (): number[] =>
    existsSync(startLog) ? readFileSync(startLog, 'utf8').trim().split('\n').map(Number) : [];
  // started tells the history and running the present: only processes that still have a command
  // line are kept.
  return { folder, started, running: () => started().filter((processId) => commandLine(processId) !== '') };
}

/** Of each kind one member, with a value that it can't have. */
const FAULTS: Readonly<Record<PluginContributionKind, readonly [path: string, value: unknown]>> = {
  commands: ['0.title', ''],
  views: ['0.surface', 'window'],
  sidePanels: ['0.icon', 'no-such-icon'],
  toolbar: ['0.command', 'other'],
  titleBar: ['0.monogram', 'Fair'],
  statusBar: ['0.command', 'other'],
  activityActions: ['0.icon', '<svg/>'],
  menus: ['0.placement', 'tray'],
  keybindings: ['0.key', 'k'],
  snippets: ['0.snippets.0.body', 'stall $HOME'],
  themes: ['0.type', 'grey'],
  languages: ['0.grammar.keywords.0', 'two words'],
  settings: ['0.default', 0],
  locales: ['ru', '../ru.json'],
  visuals: ['0.maxInstances', 0],
  fileHandlers: ['0.types.0', '*.md'],
  notebooks: ['0.extensions.0', 'book'],
  markdown: ['fences.0', 'two words'],
  markdownRequirements: ['0.selection', 'all'],
  terminalAdvisors: ['0.scope', 'project'],
  terminalLocations: ['0.session.0.shape', 'anything'],
  backgroundTasks: ['0.intervalMinutes.min', 90],
  agentContributions: ['0.kind', 'agent.other@1'],
  agentRequirements: ['0.providers', []],
  agentTaskAccess: ['scope', 'everything'],
  languageServers: ['0.start.sidecar', 'other'],
  debugAdapters: ['0.transport', 'tcp'],
};

/** Copies of the sample "fair": for each kind of contribution one with a fault in it, and one whose native profile is wrong. */
function faultyPackages(fair: string) {
  // The faulty manifests derive from the bundled one, so that the planted fault is the only thing
  // that sets them apart.
  const sound = JSON.parse(readFileSync(join(fair, 'plugin.json'), 'utf8')) as PluginManifest;
  // FAULTS is typed as a record over the contribution kinds, so a new kind without an entry there
  // does not compile.
  const declarations = PLUGIN_CONTRIBUTION_FIELDS.map((kind) => {
    const [path, value] = FAULTS[kind];
    // The copies are installed side by side and need an id each; sidePanels becomes
    // "broken.sidepanels".
    const renamed = { ...sound, id: `broken.${kind.toLowerCase()}` };
    // The path is counted from the kind: "0.title" of commands becomes
    // "contributes.commands.0.title", which is set to an empty string.
    return withMember(renamed, `contributes.${kind}.${path}`, value) as PluginManifest;
  });
  const signed = sampleNativeProfile();
  // The profile is altered after it was made while the data around it stays, so the two no longer
  // agree. That is the mismatch which the card has to name.
  const native: PluginManifest = {
    ...sound,
    id: 'broken.native',
    capabilities: [...sound.capabilities!, 'exec'],
    nativeProfiles: [{ ...signed, profile: { ...signed.profile, workingDirectory: 'bound-root' } }],
  };
  const folders = [...declarations, native].map((manifest) => {
    const folder = makeFolder();
    // The whole package is copied first and its manifest replaced afterwards; the other way round
    // the copy would overwrite the faulty manifest.
    cpSync(fair, folder, { recursive: true });
    writeFileSync(join(folder, 'plugin.json'), JSON.stringify(manifest));
    return folder;
  });
  // The native one is installed with the others but not listed in declarations, because the test
  // looks for a text of its own on that card.
  return { declarations, folders };
}

/**
 * Each bundle goes into a new folder, and the changes replace fields of the sample's manifest.
 */
const folderOf = async (name: string, changes: Partial<PluginManifest> = {}): Promise<string> =>
  (await bundleSamplePlugin(name, makeFolder(), changes)).folder;

/**
 * The product's own plugins, in a project with a file of each kind. The lexicon has a process of its own, which can be
 * killed alone. "moon" and the faulty ones are installed.
 */
const running = startOnce(async () => {
  // The two services that "patron" requires, matched by id, name and version. Their digests are
  // given as templates that name the contract's file, so no digest has to be kept up to date here.
  const archive = { id: 'archive', name: 'sample.archive', version: 1 };
  const words = { id: 'words', name: 'sample.lexicon', version: 1 };
  const requires = [
    { ...archive, contractDigest: '{{service ../archive/archive.json}}' },
    { ...words, contractDigest: '{{service ../lexicon/lexicon.json}}' },
  ];
  // "fair" is bundled before the rest, because the faulty packages are copies of its folder.
  const [tide, moon, fair] = [languagePackage('tide'), languagePackage('moon'), await folderOf('fair')];
  const faulty = faultyPackages(fair);
  const samples = await Promise.all([
    folderOf('board'),
    folderOf('spectator'),
    folderOf('archive'),
    folderOf('lexicon', { processIsolation: 'dedicated' }),
    folderOf('reader'),
    folderOf('patron', { services: { requires } } as Partial<PluginManifest>),
  ]);
  // "tide" is built in and "moon" installed, and the last two tests depend on that difference:
  // only "moon" is asked for its permission. The text "ebb " ends with a space, so the server's
  // message reads "tide holds ebb " followed directly by the markup.
  const application = await startApplication({
    folder: makeFolder({ 'a.txt': 'first\nsecond\n', 'a.tide': 'ebb ', 'a.moon': 'new ' }),
    builtinPackages: [...samples, tide.folder, fair],
    installedPackages: [moon.folder, ...faulty.folders],
  });
  // Adds the fields to the application object itself, so that it keeps its own methods and can be
  // passed to the drivers as before.
  return Object.assign(application, { tide, moon, faulty: faulty.declarations });
});

/**
 * A text may occur more than once or in a hidden place, so the first visible one counts.
 */
const shows = ({ page }: Application, text: string) =>
  page.getByText(text).filter({ visible: true }).first().waitFor({ timeout: 60_000 });

// The language is a setting of the whole test process. It is put back even if a test fails
// halfway, so that the next one does not expect Russian texts.
afterEach(() => setLanguage(DEFAULT_LANGUAGE));

/** The first one: "fair" only declares, and fails once something starts it. */
test('a plugin with every kind of contribution speaks Russian; a fault in any of them, or in a native profile, is named on its card', async () => {
  const application = await running();
  const { page, faulty } = application;
  const cards = page.locator('.plugin-card');

  // Sets the language of the test process only, from which the expected texts are made. The
  // application has to be switched separately, and both must agree.
  async function eachNamesItsFault(language: 'en' | 'ru'): Promise<void> {
    setLanguage(language);
    for (const manifest of faulty) {
      // The expected text comes from validating the same manifest here. Entries are reported as
      // existing because only the declaration is of interest, and a manifest without a fault would
      // make the test fail.
      const issue = validatePluginManifest(manifest, { entryExists: () => true, productVersion: '0.1.0' });
      const text = () => cardOf(application, manifest.id).innerText();
      await expect.poll(text, { timeout: 30_000 }).toContain(manifestIssueText(issue!));
    }
  }

  await openPlugins(application);
  // This label comes from the plugin, so seeing it shows that its contributions are in place
  // before the cards are read.
  await page.locator('#status-plugins').getByText('Gate').waitFor();
  await cards.filter({ hasText: 'Has a stall of every kind' }).waitFor();
  await eachNamesItsFault('en');
  await cardOf(application, 'broken.native').getByText('The native profile process.exec does not match').waitFor();

  await page.locator('#titlebar-settings').click();
  // Changes the application's language; the texts expected by the test follow in the second round
  // below.
  await page.getByLabel('Language', { exact: true }).selectOption('ru');
  // The plugin's own label must change along with the application's texts.
  await page.locator('#status-plugins').getByText('Ворота').waitFor();
  await openPlugins(application);
  await cards.filter({ hasText: 'Здесь есть лавка каждого рода' }).waitFor();
  await eachNamesItsFault('ru');
  await cardOf(application, 'broken.native').getByText('Нативный профиль process.exec не соответствует').waitFor();
  await application.takePicture('plugin-declarations-russian');
  // Takes the setting out again. The tests below use the same application and look for English
  // names.
  await application.applySettings({ language: undefined });
  await page.locator('#status-plugins').getByText('Gate').waitFor();
}, 300_000);

test('a plugin of the product uses an object of another: calls it, watches it, and lets it go', async () => {
  const application = await running();
  // No command is run here: the two plugins act by themselves, and the texts are what they report.
  await shows(application, 'spectator saw 3 moved');
  await shows(application, 'board unwatched closed');
}, 240_000);

test('a provider reads the root, the stream and the document that it is lent, and can neither write nor pass them on', async () => {
  const application = await running();
  const editing = new Editing(application);
  await editing.open('a.txt');
  // Typed but not saved, so that the document and the file differ: the provider must see "unsaved
  // first" in the one and "first" in the other.
  await editing.type('unsaved ');
  await editing.run('Patron: Lend');
  await shows(application, 'lent 1.0.0: {');
  const lent = await application.page.getByText('lent 1.0.0').first().textContent();
  // The message is a label followed by JSON, so parsing starts at the first brace. The fields
  // written and passedOn hold the codes with which those attempts were refused.
  expect(JSON.parse(lent!.slice(lent!.indexOf('{')))).toEqual({
    file: 'first\nsecond\n',
    written: 'root_read_only',
    streamed: 'first\nsecond\n',
    document: 'unsaved first\nsecond\n',
    passedOn: 'service_ref_redelegation',
  });

  await application.page.getByRole('button', { name: 'Stamp it' }).click();
  // The click allows the action once. The second attempt and the one made from a timer have no
  // click to rely on and are refused.
  await shows(application, 'clicked 1.0.0: "stamped by sample.lexicon"');
  await shows(application, 'again 1.0.0: failed: action_context_required');
  await shows(application, 'timed 1.0.0: failed: action_context_required');
}, 240_000);

test('one plugin uses what another provides, through the host', async () => {
  const application = await running();
  const { page } = application;
  const editing = new Editing(application);

  // From its activation: an answer, a failure that the contract names, and an event.
  await shows(application, 'reader activated: {"text":"the tide going out","by":"sample.lexicon"}');
  await shows(application, 'reader unknown: failed: word_unknown');
  await shows(application, 'reader heard: "dune"');
  await editing.run('Reader: Read an entry');
  await shows(application, 'reader entry: "the tide coming in"');
  await editing.run('Reader: Add');
  await shows(application, 'reader add: [1,1,2]');

  // The consumer stops with its provider, and comes back with it.
  await openPlugins(application);
  const ids = ['sample.lexicon', 'sample.reader'];
  // Counts the word "Running" on each card, in the order of ids: [1, 0] would mean that the
  // provider runs without its consumer.
  const state = async () => Promise.all(ids.map((id) => cardOf(application, id).getByText('Running').count()));
  // Both must be seen running first, or the zeros below could be met before the switch had any
  // effect.
  await expect.poll(state, { timeout: 60_000 }).toEqual([1, 1]);
  const lexicon = page.getByRole('switch', { name: 'Enable Lexicon' });
  // Only the provider is switched; that the reader's count changes too is the point of the check.
  await lexicon.uncheck();
  await expect.poll(state, { timeout: 60_000 }).toEqual([0, 0]);
  await lexicon.check();
  await expect.poll(state, { timeout: 60_000 }).toEqual([1, 1]);
  await editing.run('Reader: Read an entry');
  await shows(application, 'reader entry: "the tide coming in"');
}, 180_000);

test('a provider that is killed in the middle of a call costs that call, and starts again for the next', async () => {
  const application = await running();
  const { page } = application;
  const editing = new Editing(application);
  await shows(application, 'reader activated: {"text":"the tide going out","by":"sample.lexicon"}');
  // This entry is obtained from the provider that is about to be killed. The last step of the test
  // asks for it again.
  await editing.run('Reader: Read an entry');
  await shows(application, 'reader entry: "the tide coming in"');

  await editing.run('Reader: Wait');
  // The event shows that the call has reached the provider, so the kill falls in the middle of it.
  await shows(application, 'reader heard: "slack water"');
  const { containers } = await page.evaluate<PluginContainerCapacityReport>('vorn.pluginContainerCapacity()');
  // Finds the container by the plugin's name. It holds the lexicon alone because that was bundled
  // with a dedicated process; otherwise the kill would take other plugins along.
  const provider = containers.find(({ plugins }) => JSON.stringify(plugins).includes('sample.lexicon'));
  process.kill(provider!.pid!, 'SIGKILL');
  await shows(application, 'reader wait: failed: service_provider_unavailable');
  // A new call is enough to bring the provider back, without any switch or reload.
  await editing.run('Reader: Define');
  await shows(application, 'reader define: {"text":"the tide going out","by":"sample.lexicon"}');
  await editing.run('Reader: Read an entry');
  // The handle belonged to the killed process, and the new one does not know it. Calls made afresh
  // work, while things held from before are lost.
  await shows(application, 'reader entry: failed: service_handle_invalid');
}, 180_000);

test('a plugin’s server serves its language, its words stay text, and it ends and returns with the switch', async () => {
  const application = await running();
  const { page, tide } = application;
  const editing = new Editing(application);
  await editing.open('a.tide');
  // The server reports the file's text as an error, so opening the file is enough to get one.
  await page.getByTitle('1 error').click();
  await page.locator('.problems-row', { hasText: `tide holds ebb ${HOSTILE}` }).waitFor();
  // The click on the problems took the focus away, and the keys below must reach the editor.
  await editing.text.focus();
  await page.keyboard.press('Control+End');
  await page.keyboard.press('Control+Space');
  await page.getByRole('option', { name: `flood${HOSTILE}` }).waitFor();
  await page.locator('.cm-lsp-info', { hasText: 'explained' }).waitFor();
  await application.takePicture('plugin-language-server');
  // Looks for each form in which the markup could have become real: the image, an event attribute
  // or a script link.
  expect(await page.locator('img[src=x], [onerror], a[href^=javascript]').count()).toBe(0);
  // The elements could have been removed after they ran, so the trace that the script would leave
  // is checked as well.
  expect(await page.evaluate(() => 'ran' in globalThis)).toBe(false);
  await page.keyboard.press('Escape');

  await switchPlugin(application, 'tide', false);
  await expect.poll(tide.running, PATIENT).toEqual([]);
  // The marks of a server that has ended must go with it.
  await page.locator('.cm-lsp-diagnostic-error').waitFor({ state: 'detached' });
  // Typed while no server runs. The one started next must be given the text as it now is, "ebb
  // low", and not the one that its predecessor knew.
  await editing.type('low');
  await switchPlugin(application, 'tide', true);
  await page.locator('.problems-row', { hasText: 'tide holds ebb low' }).waitFor();
  // The log now holds the earlier process too, so the running ones are counted.
  expect(tide.running()).toHaveLength(1);
  await switchPlugin(application, 'tide', false);
  await page.locator('.cm-lsp-diagnostic-error').waitFor({ state: 'detached' });
}, 240_000);

/**
 * Decides through the page's own interface. The decision is passed as an argument because the
 * function runs in the page and cannot see the variables of the test.
 */
function decideServices({ page }: Application, decision: 'grant' | 'deny') {
  return page.evaluate(async (decided) => {
    const { vorn } = globalThis as unknown as { vorn: HostApi };
    // The digest and the generation are read just before and sent back, so the decision refers to
    // the package and state that were seen.
    const { packageDigest, generation } = (await vorn.pluginsPermissions('moon'))!;
    return vorn.pluginsPermissionDecide('moon', 'service', decided, packageDigest, generation);
  }, decision);
}

test('an installed plugin’s server runs only while the plugin is allowed services', async () => {
  const application = await running();
  const { page, moon } = application;
  await switchPlugin(application, 'moon', true);
  await new Editing(application).open('a.moon');
  await page.getByText('needs the permission').first().waitFor();
  await application.takePicture('plugin-language-refused');
  // Checks the starts and not the running processes, so that a server which started and ended at
  // once would be noticed.
  expect(moon.started()).toEqual([]);

  // Not awaited yet: the grant is settled only after the question has been answered, so waiting
  // here would block the answer.
  const granted = decideServices(application, 'grant');
  await application.answer('Allow');
  expect(await granted).toBe('saved');
  await page.locator('.cm-lsp-diagnostic-error').waitFor();
  // Denying brings up no question, so it can be awaited at once.
  expect(await decideServices(application, 'deny')).toBe('saved');
  // The refusal must end the server that is already running, not just prevent the next start.
  await expect.poll(moon.running, PATIENT).toEqual([]);
  await page.locator('.cm-lsp-diagnostic-error').waitFor({ state: 'detached' });
}, 240_000);
