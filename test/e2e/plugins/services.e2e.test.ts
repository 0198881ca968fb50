/** Services that plugins provide to each other, through the host. */
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { openPlugins } from '../../driver/plugins.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../plugins/bundle.ts';

/**
 * The service that the lexicon offers and others require. The digest is a placeholder that names
 * the file of the contract.
 */
const GLOSSARY = { name: 'sample.glossary', version: 1, contractDigest: '{{service ../lexicon/glossary.json}}' };
/**
 * Put over the manifest of the lexicon, this makes a second plugin out of the same sample, and so
 * a second provider of the same service.
 */
const thesaurus = { id: 'sample.thesaurus', name: { literal: 'Thesaurus' } };

/**
 * The same text can be on the page several times, also in hidden parts, so this waits for the
 * first visible one.
 */
const shows = ({ page }: Application, text: string) =>
  page.getByText(text).filter({ visible: true }).first().waitFor({ timeout: 60_000 });

/**
 * Bundles a sample into a new folder, with `changes` put over its manifest. Two versions of one
 * plugin can thus lie side by side, and installing the second is an update.
 */
async function folderOf(name: string, changes: Partial<PluginManifest> = {}): Promise<string> {
  return (await bundleSamplePlugin(name, makeFolder(), changes)).folder;
}

/**
 * Matches any part of the card's text, whatever its case. That is why a version can be used as a
 * further filter on the same card.
 */
const cardOf = ({ page }: Application, name: string) => page.locator('.plugin-card').filter({ hasText: name });

/**
 * Needs the page of plugins to be open. `asks` must be true for a plugin that requests
 * permissions, or its question stays unanswered. `check` does nothing to a switch that is already
 * on, so an update can go the same way as a first installation.
 */
async function install(application: Application, folder: string, name: string, asks = false): Promise<void> {
  const { page } = application;
  await page.getByRole('button', { name: 'Install from folder' }).filter({ visible: true }).last().click();
  await application.choose(folder);
  if (asks) await application.answer('Allow');
  await cardOf(application, name).getByRole('switch').check();
}

/** Without any plugin at first. */
const plain = startOnce(async () => {
  // The tests that use this share the application, so plugins installed by one are still there for
  // the next.
  const application = await startApplication({ folder: makeFolder() });
  await openPlugins(application);
  return application;
});

test('an update of a provider restarts its consumer, and is refused when it drops the service', async () => {
  const application = await plain();
  const { page } = application;
  await install(application, await folderOf('lexicon'), 'Lexicon');
  await install(application, await folderOf('reader'), 'Reader', true);
  await shows(application, 'reader activated: {"text"');
  await new Editing(application).run('Reader: Read an entry');
  await shows(application, 'reader entry: "the tide coming in"');

  // The same plugin with a higher version. The reader is not touched, yet it has to start again,
  // because its provider did.
  await install(application, await folderOf('lexicon', { version: '1.1.0' }), 'Lexicon');
  // What the command has shown goes with the plugin that ran it.
  await page.getByText('reader entry:').first().waitFor({ state: 'detached', timeout: 60_000 });
  await shows(application, 'reader activated: {"text"');

  // A version that no longer offers the service which the reader still requires.
  const without = { version: '2.0.0', services: {}, activationEvents: ['onStartup'] };
  await install(application, await folderOf('lexicon', without), 'Lexicon');
  await page
    .getByText(/takes away what these plugins require: .*reader/)
    .first()
    .waitFor({ timeout: 60_000 });
  // The refused update leaves the version before it in place.
  await cardOf(application, 'Lexicon').filter({ hasText: '1.1.0' }).waitFor();
}, 240_000);

test('installed plugins offer one service: a person picks, and picks again when an update asks for something else', async () => {
  const application = await plain();
  const { page } = application;
  const editing = new Editing(application);
  // Requires the same service twice: `chosen` goes to the one provider that the person picks,
  // `every` to all of them. `chosen` as an argument lets a later version ask for more under the
  // same ID.
  const patron = (version: string, chosen: object) =>
    folderOf('patron', {
      version,
      capabilities: ['service'],
      services: {
        requires: [
          { id: 'chosen', selection: 'user', ...GLOSSARY, ...chosen },
          { id: 'every', selection: 'all', ...GLOSSARY },
        ],
      },
    } as Partial<PluginManifest>);
  // Another test may have installed it.
  if ((await cardOf(application, 'Lexicon').count()) === 0)
    await install(application, await folderOf('lexicon'), 'Lexicon');
  await install(application, await folderOf('lexicon', thesaurus), 'Thesaurus');
  await install(application, await patron('1.0.0', {}), 'Patron', true);

  const pick = (name: string) => page.locator('.app-modal').getByText(name).click();
  // The first use of the service brings up the question, and the call goes on with the provider
  // picked.
  await editing.run('Patron: Ask the chosen one');
  await pick('Thesaurus');
  await shows(application, 'chosen 1.0.0: "the tide going out (sample.thesaurus)"');
  await editing.run('Patron: Ask everyone');
  await shows(application, '"the tide going out (sample.lexicon)"');
  await shows(application, '"the tide going out (sample.thesaurus)"');

  // The new version wants a further effect from the chosen provider. The pick made for 1.0.0 does
  // not carry over, so the person is asked again.
  await install(application, await patron('2.0.0', { delegatedEffects: ['network-tunnel'] }), 'Patron', true);
  // Until then the old one answers, and asks nobody.
  await cardOf(application, 'Patron').filter({ hasText: '2.0.0' }).waitFor({ timeout: 60_000 });
  await editing.run('Patron: Ask the chosen one');
  await pick('Lexicon');
  // The version in the answer shows that the new plugin is speaking, and the name in brackets that
  // the new pick counts.
  await shows(application, 'chosen 2.0.0: "the tide going out (sample.lexicon)"');
  expect(await page.locator('.app-modal').count()).toBe(0);
}, 240_000);

/** The product's own plugins, in a project with a file. The lexicon has a process of its own, which can be killed alone. */
const shipped = startOnce(async () => {
  // The IDs are the patron's own names for what it requires. Name, version and digest say which
  // service is meant.
  const archive = { id: 'archive', name: 'sample.archive', version: 1 };
  const words = { id: 'words', name: 'sample.lexicon', version: 1 };
  const requires = [
    { ...archive, contractDigest: '{{service ../archive/archive.json}}' },
    { ...words, contractDigest: '{{service ../lexicon/lexicon.json}}' },
  ];
  const builtinPackages = await Promise.all([
    folderOf('board'),
    folderOf('spectator'),
    folderOf('archive'),
    folderOf('lexicon', { processIsolation: 'dedicated' }),
    folderOf('reader'),
    folderOf('patron', { services: { requires } } as Partial<PluginManifest>),
  ]);
  return startApplication({ folder: makeFolder({ 'a.txt': 'first\nsecond\n' }), builtinPackages });
});

test('a plugin of the product uses an object of another: calls it, watches it, and lets it go', async () => {
  const application = await shipped();
  // No command is run here: the plugins do all this by themselves after the start.
  await shows(application, 'spectator saw 3 moved');
  await shows(application, 'board unwatched closed');
}, 240_000);

test('a provider reads the root, the stream and the document that it is lent, and can neither write nor pass them on', async () => {
  const application = await shipped();
  const editing = new Editing(application);
  await editing.open('a.txt');
  // Typed but not saved, so the editor and the disk differ. In the result, `file` and `streamed`
  // have the text on disk, and `document` has the one in the editor.
  await editing.type('unsaved ');
  await editing.run('Patron: Lend');
  await shows(application, 'lent 1.0.0: {');
  const lent = await application.page.getByText('lent 1.0.0').first().textContent();
  // The message is `lent 1.0.0: ` followed by JSON, which begins at the first brace. `written` and
  // `passedOn` hold the codes with which the host refused to write to the root and to lend the
  // reference further.
  expect(JSON.parse(lent!.slice(lent!.indexOf('{')))).toEqual({
    file: 'first\nsecond\n',
    written: 'root_read_only',
    streamed: 'first\nsecond\n',
    document: 'unsaved first\nsecond\n',
    passedOn: 'service_ref_redelegation',
  });

  // The click lets the first request through. The ones reported as `again` and `timed` are refused
  // for want of an action by the person.
  await application.page.getByRole('button', { name: 'Stamp it' }).click();
  await shows(application, 'clicked 1.0.0: "stamped by sample.lexicon"');
  await shows(application, 'again 1.0.0: failed: action_context_required');
  await shows(application, 'timed 1.0.0: failed: action_context_required');
}, 240_000);

test('one plugin uses what another provides, through the host', async () => {
  const application = await shipped();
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
  const card = (id: string) => page.locator(`.plugin-card[data-plugin="sample.${id}"]`);
  // Gives 1 or 0 for each card, the lexicon first: `[1, 1]` means that both run.
  const state = async () => Promise.all(['lexicon', 'reader'].map((id) => card(id).getByText('Running').count()));
  await expect.poll(state, { timeout: 60_000 }).toEqual([1, 1]);
  const lexicon = page.getByRole('switch', { name: 'Enable Lexicon' });
  await lexicon.uncheck();
  // Only the lexicon was switched off, yet the reader must stop too.
  await expect.poll(state, { timeout: 60_000 }).toEqual([0, 0]);
  await lexicon.check();
  await expect.poll(state, { timeout: 60_000 }).toEqual([1, 1]);
  await editing.run('Reader: Read an entry');
  await shows(application, 'reader entry: "the tide coming in"');
}, 180_000);

test('a provider that is killed in the middle of a call costs that call, and starts again for the next', async () => {
  const application = await shipped();
  const { page } = application;
  const editing = new Editing(application);
  await shows(application, 'reader activated: {"text":"the tide going out","by":"sample.lexicon"}');
  // Read once before the kill, so that the reader has an entry from the process that is about to
  // end.
  await editing.run('Reader: Read an entry');
  await shows(application, 'reader entry: "the tide coming in"');

  await editing.run('Reader: Wait');
  // The event shows that the call has reached the provider. A kill before that would not hit it in
  // the middle.
  await shows(application, 'reader heard: "slack water"');
  const { containers } = await page.evaluate<PluginContainerCapacityReport>('vorn.pluginContainerCapacity()');
  // Looks for the ID anywhere in the report on a container's plugins. The lexicon is alone in its
  // process, so killing that one leaves the reader running.
  const provider = containers.find(({ plugins }) => JSON.stringify(plugins).includes('sample.lexicon'));
  process.kill(provider!.pid!, 'SIGKILL');
  await shows(application, 'reader wait: failed: service_provider_unavailable');
  // A new call is enough to bring the provider back, with nothing done by the person.
  await editing.run('Reader: Define');
  await shows(application, 'reader define: {"text":"the tide going out","by":"sample.lexicon"}');
  await editing.run('Reader: Read an entry');
  // The entry belonged to the killed process. The new one does not know its handle, so the same
  // command that worked before now fails.
  await shows(application, 'reader entry: failed: service_handle_invalid');
}, 180_000);
