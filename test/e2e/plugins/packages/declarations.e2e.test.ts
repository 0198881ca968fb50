/*
 * Breaks a sample plugin's manifest once for each contribution kind, and once more in a native
 * profile, then reads the resulting faults from the plugin cards. The intact package is shipped
 * with the application, while the broken ones are placed as installed packages, so both sorts
 * stand on one page. Expected texts come from running the manifest validator in the test process,
 * which has a language setting of its own beside the application's. The two settings must
 * therefore change together: the English pass comes first, then the application is switched to
 * Russian and the same cards are read again.
 */
import { readFileSync } from 'node:fs';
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
import { DEFAULT_LANGUAGE } from '#contracts/shared/i18n/languages.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { startApplication } from '../../../driver/application.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { cardOf, openPlugins } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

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

// The language is module state of the test process, so a failure during the Russian pass would
// otherwise leave it set for whatever runs next there.
afterEach(() => setLanguage(DEFAULT_LANGUAGE));

test('a plugin with every kind of contribution speaks Russian; a fault in any of them, or in a native profile, is named on its card', async () => {
  const fair = await bundleSamplePlugin('fair', makeProject());
  const broken = PLUGIN_CONTRIBUTION_FIELDS.map((kind) => {
    const [path, value] = FAULTS[kind];
    // Parsed anew for every kind, because the spread below copies just the top level and the
    // manifests would otherwise share their nested contributions.
    const template = JSON.parse(readFileSync(join(fair.folder, 'plugin.json'), 'utf8')) as PluginManifest;
    // Cards are found by id, so each broken manifest needs its own: sidePanels becomes
    // broken.sidepanels.
    const renamed = { ...template, id: `broken.${kind.toLowerCase()}` };
    // For commands this sets contributes.commands.0.title to an empty title and leaves the other
    // contributions as they were.
    return withMember(renamed, `contributes.${kind}.${path}`, value) as PluginManifest;
  });
  // The profile is altered after the sample was made, while the fields beside it stay as they are,
  // so the two no longer belong together.
  const signed = sampleNativeProfile();
  const changed: Partial<PluginManifest> = {
    id: 'broken.native',
    capabilities: [...fair.manifest.capabilities!, 'exec'],
    nativeProfiles: [{ ...signed, profile: { ...signed.profile, workingDirectory: 'bound-root' } }],
  };
  const installed = [...broken, changed].map((manifest) => bundleSamplePlugin('fair', makeProject(), manifest));
  const installedPackages = (await Promise.all(installed)).map(({ folder }) => folder);
  await using application = await startApplication({
    folder: makeProject(),
    builtinPackages: [fair.folder],
    installedPackages,
  });
  const { page } = application;
  const cards = page.locator('.plugin-card');

  async function eachNamesItsFault(language: 'en' | 'ru'): Promise<void> {
    setLanguage(language);
    for (const manifest of broken) {
      // Entry files are taken as present, so the issue comes from the manifest's content. A value
      // in FAULTS that became valid would leave no issue to turn into text.
      const issue = validatePluginManifest(manifest, { entryExists: () => true, productVersion: '0.1.0' });
      const text = () => cardOf(application, manifest.id).innerText();
      // Polled, since a card may still show its earlier text just after the page opens or the
      // language changes.
      await expect.poll(text, { timeout: 30_000 }).toContain(manifestIssueText(issue!));
    }
  }

  await openPlugins(application);
  await page.locator('#status-plugins').getByText('Gate').waitFor();
  await cards.filter({ hasText: 'Has a stall of every kind' }).waitFor();
  await eachNamesItsFault('en');
  // This manifest is not among the broken ones that the loop validates, so its message is written
  // out here in both languages.
  await cardOf(application, 'broken.native').getByText('The native profile process.exec does not match').waitFor();

  // The language changes in the running application. The settings page takes the place of the
  // plugin list, which is why the list is opened again before the second pass.
  await page.locator('#titlebar-settings').click();
  await page.getByLabel('Language', { exact: true }).selectOption('ru');
  await page.locator('#status-plugins').getByText('Ворота').waitFor();
  await openPlugins(application);
  await cards.filter({ hasText: 'Здесь есть лавка каждого рода' }).waitFor();
  await eachNamesItsFault('ru');
  await cardOf(application, 'broken.native').getByText('Нативный профиль process.exec не соответствует').waitFor();
  await application.takePicture('plugin-declarations-russian');
}, 300_000);
