/*
 * Checks a sample plugin package against the rules for manifests, worker sources and admission,
 * and checks that its code and texts work. The unbroken manifest must pass every check first,
 * since the table at the end changes one member at a time and expects one certain refusal. Both
 * parts use the same options, which answer questions about files from the package read at the top.
 */
import { afterEach, expect, test } from 'vitest';
import { resolvePluginAdmission } from '#contracts/plugin-api/packages/admission.ts';
import { projectPluginArtifactKinds } from '#contracts/plugin-api/packages/artifacts/references.ts';
import {
  pluginManifestHasTextRefs,
  projectPluginManifestText,
} from '#contracts/plugin-api/packages/locales/projection.ts';
import { manifestIssueText } from '#contracts/plugin-api/packages/manifest-issue.ts';
import { validatePluginManifest } from '#contracts/plugin-api/packages/manifest-validation.ts';
import { withMember } from '#contracts/plugin-api/packages/testing.ts';
import { workerManifestPolicyIssue } from '#contracts/plugin-api/packages/worker-policy.ts';
import { isPluginWorkerClientMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { DEFAULT_LANGUAGE } from '#contracts/shared/i18n/languages.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import {
  validateUserWorkerManifest,
  validateUserWorkerSource,
} from '#core/main/plugin-host/packages/worker-validation.ts';
import { readSamplePackage } from './sample-package.ts';
import { activate } from './sample-package/main.js';

const { manifest, files } = readSamplePackage();
/**
 * The version is what the range in engines.vorn is measured against: 0.1.0 lies outside "^2.0.0",
 * which one row of the table relies on.
 */
const options = { entryExists: (path: string) => files.has(path), productVersion: '0.1.0' };

// The language is shared by the whole module, and the table leaves it at Russian, so it is put
// back after each test.
afterEach(() => setLanguage(DEFAULT_LANGUAGE));

test('the sample package passes every check and is admitted as standard', () => {
  expect(validatePluginManifest(manifest, options)).toBeNull();
  expect(workerManifestPolicyIssue(manifest, 'standard')).toBeNull();
  expect(validateUserWorkerManifest(manifest)).toBeNull();
  expect(validateUserWorkerSource(String(files.get('main.js')))).toBeNull();
  // The comparison is exact, so a file added to the sample package has to be listed here with its
  // kind.
  expect(Object.fromEntries(projectPluginArtifactKinds(manifest, files.keys()))).toEqual({
    'plugin.json': 'data',
    'main.js': 'main-worker',
    'locales/en.json': 'data',
    'locales/ru.json': 'data',
  });
  expect(resolvePluginAdmission({ builtin: false, api: manifest.api, packageValid: true })).toEqual({
    runtime: 'worker',
    contract: 'worker',
    tier: 'standard',
    reason: 'worker',
  });
});

test('its code speaks the protocol', () => {
  const sent: unknown[] = [];
  activate({
    init: { commands: ['notes.greet'] },
    send: (message: unknown) => sent.push(message),
    // Delivers both messages at once, while activate is still registering its listener, so
    // everything that is sent in direct answer is in the list when activate returns. Three valid
    // messages are expected.
    onMessage: (hear: (message: object) => void) =>
      ['ready', 'invoke-command'].forEach((type) => hear({ type, requestId: 'r' })),
  });
  expect(sent.map((message) => isPluginWorkerClientMessage(message))).toEqual([true, true, true]);
});

test('a window gets its texts in both languages, and what a catalogue lacks from the default one', () => {
  const catalogueOf = (tag: string) => JSON.parse(String(files.get(`locales/${tag}.json`)));
  const shown = projectPluginManifestText(manifest, { en: catalogueOf('en'), ru: catalogueOf('ru') }, ['ru']);
  expect(shown.name).toEqual({ ru: 'Заметки', en: 'Notes' });
  // The Russian catalogue has no text for this title, so the English one fills both places.
  expect(shown.contributes?.commands?.[0]?.title).toEqual({ ru: 'Say hello', en: 'Say hello' });
  // A title written as plain text in the manifest stays a string and does not become a table of
  // languages.
  expect(shown.contributes?.settings?.[0]?.title).toBe('Limit');
  expect([manifest, shown].map(pluginManifestHasTextRefs)).toEqual([true, false]);
  // With no references left there is nothing to project, and the same object comes back, not a
  // copy.
  expect(projectPluginManifestText(shown, {}, ['ru'])).toBe(shown);
  // A blank entry counts as missing. With no English catalogue to fall back on either, both
  // languages get "Greet".
  const damaged = projectPluginManifestText(manifest, { ru: { greet: ' ' } }, ['ru']);
  expect(damaged.contributes?.commands?.[0]?.title).toEqual({ ru: 'Greet', en: 'Greet' });
});

// Each row gives the member to change, its new value, the key of the expected issue and a word
// that the sentence must contain. A number in a path is a position in a list. The refusal can name
// another member than the changed one: a minimum of 21 makes the existing default too small, so
// the sentence speaks of "default".
test.each([
  ['id', 'Sample Notes', 'manifestId', 'id'],
  ['name', { ru: 'Заметки' }, 'manifestLocalizedText', 'name'],
  ['description', ' ', 'manifestLocalizedText', 'description'],
  ['publisher', 1, 'manifestText', 'publisher'],
  ['version', undefined, 'manifestText', 'version'],
  ['api', 2, 'workerApiRequired', 'api'],
  ['main', '../main.js', 'manifestMain', 'main'],
  ['main', 'other.js', 'manifestMainMissing', 'other.js'],
  ['engines.vorn', '^2.0.0', 'manifestEngineIncompatible', 'engines.vorn'],
  ['activationEvents.0', 'onClick', 'manifestActivationEvent', 'onClick'],
  ['activationEvents.0', 'onLanguage:go', 'manifestActivationTargetUnreachable', 'notes.greet'],
  ['capabilities.2', 'root', 'manifestCapabilities', 'capabilities'],
  ['capabilities.2', 'private-network', 'workerCapabilityUnsupported', 'private-network'],
  ['capabilities', ['http'], 'manifestHttpOriginScope', 'require secrets'],
  ['readPaths', ['.ssh'], 'workerHomePathsUnsupported', 'readPaths'],
  ['defaultLocale', 'de', 'localeDefaultUndeclared', 'de'],
  ['secretSlots.0.maxBytes', 0, 'manifestSecretSlot', 'maxBytes'],
  ['secretSlots.0.scope', 'machine', 'workerMachineScopeUnsupported', 'secretSlots'],
  ['permissionScopes.http.origins.0.fixed.0', 'https://notes.example.com/', 'manifestHttpOriginScope', 'fixed'],
  ['permissionScopes.workspace', {}, 'manifestPermissionScopeUnsupported', 'permissionScopes.workspace'],
  ['contributes.commands.0.title', '', 'commandTitle', 'title'],
  ['contributes.commands.0.actionSlots.0', 'terminal-launch', 'commandActionSlotCapability', 'terminal-launch'],
  ['contributes.sidePanels.0.icon', '<svg/>', 'iconNotInCatalogue', '<svg/>'],
  ['contributes.settings.0.default', '20', 'settingField', 'default'],
  ['contributes.settings.0.minimum', 21, 'settingPresentation', 'default'],
  ['contributes.locales.ru', '/etc/passwd', 'localePath', 'ru'],
  ['contributes.macros', [], 'manifestUnknownField', 'contributes.macros'],
])('with %s set to %j it is refused, in a sentence of each language', (path, value, key, named) => {
  const broken = withMember(manifest, path, value);
  // The worker policy is asked only when the general validation finds nothing, so a row must
  // expect the issue of the first check that objects.
  const issue = validatePluginManifest(broken, options) ?? workerManifestPolicyIssue(broken, 'standard');
  expect(issue?.key).toBe(key);
  for (const language of ['en', 'ru'] as const) {
    setLanguage(language);
    const sentence = manifestIssueText(issue!);
    expect(sentence).toContain(named);
    // Catches a placeholder that was not filled in and a text key shown in place of its
    // translation.
    expect(sentence).not.toMatch(/\{\{|pluginErrors/);
    // Cyrillic letters must appear in the Russian sentence and must be absent from the English
    // one, so a missing translation fails in either direction.
    expect(/[а-я]/.test(sentence)).toBe(language === 'ru');
  }
});
