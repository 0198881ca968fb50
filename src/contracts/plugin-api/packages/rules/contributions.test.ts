/*
 * Runs the contribution rules over a sample that passes and over copies of it with one member
 * changed. For a row of the fault table, changed() makes the copy, issueOf() returns the first
 * issue that a rule finds, and sentences() renders that issue in English and Russian. The last
 * test replaces members with hostile values and looks at the rendered sentences instead of at
 * single faults. The sample is shared by all the tests, so it is cloned before a member is set.
 */
import { expect, test } from 'vitest';
import { findMessage } from '../../../shared/i18n/catalogue.ts';
import { formatMessage } from '../../../shared/i18n/message-format.ts';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import { SAMPLE_CONTRIBUTIONS } from '../contributions/testing.ts';
import type { PluginManifestIssue } from '../manifest-issue.ts';
import * as contributions from './contributions.ts';
import { PLUGIN_MANIFEST_RULES } from './table.ts';

/**
 * Rules are picked by identity and keep the order of the table. That order decides which issue is
 * reported when two rules object to the same manifest.
 */
const RULES = PLUGIN_MANIFEST_RULES.filter((rule) => Object.values(contributions).includes(rule));
/**
 * These are fields outside "contributes" that the rules read: the default locale, and the ids that
 * a server may start. The two process ids differ, so that a row can put one in the place of the
 * other and expect a refusal.
 */
const OTHER_FIELDS = { defaultLocale: 'EN', sidecars: [{ id: 'tool' }], nativeProfiles: [{ id: 'native' }] };

function issueOf(contributes: unknown, fields: object = OTHER_FIELDS): PluginManifestIssue | null {
  // With no chrome ids, a refusal here comes from the manifest alone.
  const context = { chromeIds: new Set<string>() };
  const manifest = { ...fields, contributes };
  // Once an issue is found, the remaining rules are not called. A fault row must therefore not
  // upset a rule that stands earlier in the table, or it would get that rule's key.
  return RULES.reduce<PluginManifestIssue | null>((found, rule) => found ?? rule.issue(manifest, context), null);
}

function sentences({ key, vars }: PluginManifestIssue): [english: string, russian: string] {
  // An unknown key does not throw at this point, because the message is read with optional access.
  const message = findMessage(`pluginErrors.${key}`);
  return [formatMessage(message?.en, vars), formatMessage(message?.ru, vars, 'ru')];
}

/** The sample with one member set. A function is given the row before it. */
function changed(path: string, value: unknown): unknown {
  // Without the clone, one row's fault would still be there in the rows after it.
  const contributes = structuredClone(SAMPLE_CONTRIBUTIONS);
  const steps = path.split('.');
  const last = steps.pop()!;
  // Walks to the record that holds the last step. Everything on the way must exist in the sample,
  // or the next step throws.
  const holder = steps.reduce((record: any, step) => record[step], contributes);
  // For "views.3" the holder is the list of views and the function gets row 2, so again() appends
  // that same row and its id is repeated. A value of undefined leaves the member present but
  // undefined.
  holder[last] = typeof value === 'function' ? value(holder[Number(last) - 1]) : value;
  return contributes;
}

const again = (row: unknown) => row;
/**
 * Rows without a single valid member, more than the lists admit. The expected key is the one for
 * the limit, so the length has to be checked before the rows are.
 */
const tooMany = Array.from({ length: 300 }, () => ({}));

test('a manifest with every kind of contribution passes, as does one with none', () => {
  // An exported rule that is not in the table would be lost by the filter above and never run; the
  // two counts would then differ.
  expect(RULES).toHaveLength(Object.keys(contributions).length);
  expect(issueOf(SAMPLE_CONTRIBUTIONS)).toBeNull();
  // Neither "contributes" nor the other fields are there, so the rules have to accept a kind that
  // is absent.
  expect(issueOf(undefined, {})).toBeNull();
});

/**
 * A row holds the path, the new value, the expected key and a text that both sentences must
 * contain. "constructor" is tried as a shape and as an icon because plain objects inherit a member
 * of that name, which a careless lookup would take for a known entry. The shortcut "shift+ctrl+k"
 * is expected to clash as "ctrl+shift+k", so the order of modifiers does not make a shortcut
 * different.
 */
const FAULTS: [path: string, value: unknown, key: string, named?: string][] = [
  ['locales', [], 'localesObject'],
  ['locales.en_US', 'a.json', 'localeTag', 'en_US'],
  ['locales.RU', 'a.json', 'localeTagDuplicate', 'RU'],
  ['locales.ru', '../ru.json', 'localePath', 'ru'],
  ['locales', undefined, 'localeDefaultUndeclared', 'EN'],

  ['views', {}, 'viewsArray'],
  ['views.0.id', 'No id', 'viewId'],
  ['views.3', again, 'viewDuplicate', 'form'],
  ['views.0.colour', 1, 'manifestUnknownField', 'contributes.views[].colour'],
  ['views.0.title', ' ', 'viewTitle', 'editor'],
  ['views.0.surface', 'window', 'viewSurface', 'editor'],
  ['views.0.instances', 'many', 'viewInstances', 'editor'],
  ['views.0.maxInstances', 2.5, 'viewMaxInstances', 'editor'],
  ['views.1.documentSlots', [], 'viewSurfaceField', 'documentSlots'],
  ['views.1.icon', ` ${'x'.repeat(60)}`, 'iconNotInCatalogue', 'x'.repeat(48)],
  ['views.0.documentSlots.0.recovery', 'none', 'viewDocumentSlots', 'tracks dirty text with no recovery'],
  ['views.0.paramsSchema.type', 'thing', 'viewStateSchema', 'paramsSchema has no known type'],
  ['views.1.restoreSchemaVersion', 1, 'viewStateSchema', 'only a tab declares restore state'],
  ['views.0.restoreSchema', undefined, 'viewStateSchema', 'are declared together'],
  ['views.0.restoreSchemaVersion', 0, 'viewStateSchema', 'is a positive integer'],
  ['views.0.restoreSchema.additional', { 'x-vorn-ref': 'RootRef' }, 'viewStateSchema', 'admits a ref'],
  ['views.0.resultSchema', { type: 'null' }, 'viewStateSchema', 'only a dialog declares resultSchema'],
  ['sidePanels.0.icon', 7, 'iconNotInCatalogue', 'number'],
  ['sidePanels.0.prewarm', 'yes', 'panelPrewarm', 'history'],

  ['fileHandlers', tooMany, 'fileHandlersLimit', '16'],
  ['fileHandlers.0.id', 'history', 'fileHandlerDuplicate', 'history'],
  ['fileHandlers.0.types', [], 'fileHandlerTypes', 'archive'],
  ['fileHandlers.0.types.0', '*.md', 'fileHandlerType', '*.md'],
  ['fileHandlers.0.types.1', again, 'fileHandlerTypeDuplicate', '.tar.gz'],
  ['fileHandlers.0.fallback', 1, 'fileHandlerFallback', 'archive'],
  ['fileHandlers.0.ai.documentSchema', 'a@01', 'fileHandlerAi', 'archive'],
  ['notebooks.0.extensions.0', 'book', 'notebookExtension', 'book'],
  ['notebooks.1', { type: 'other', extensions: ['.book'] }, 'notebookExtensionDuplicate', 'other'],

  ['markdown.documents', false, 'markdownDocuments'],
  ['markdown.rules', [], 'markdownRules'],
  ['markdown.rules.0.priority', 1001, 'markdownRule', 'wiki'],
  ['markdown.rules.0.spans', 'inline-math', 'markdownRule', 'wiki'],
  ['markdown.rules.1', again, 'markdownRuleDuplicate', 'wiki'],
  ['markdown.rules.1', { id: 'idle', fences: [] }, 'markdownRuleSelector', 'idle'],
  ['markdown.rules.0.triggers.0', '[', 'markdownRuleSelector', 'wiki'],
  ['markdown.rules.0.fences.0', 'a b', 'markdownFence', 'a b'],
  ['markdown.fences.1', again, 'markdownFenceDuplicate', 'chart'],
  ['markdownRequirements.0.selection', 'all', 'markdownRequirements', 'one fragment has one recipient'],

  ['terminalAdvisors.0', 'explain', 'terminalAdvisor'],
  ['terminalAdvisors.0.scope', 'project', 'terminalAdvisorScope', 'explain'],
  ['terminalAdvisors.0.priority', -1001, 'terminalAdvisorPriority', '-1000'],
  ['terminalLocations.0.session.0.shape', 'constructor', 'terminalLocation', 'sessionPartShape'],
  ['terminalLocations.1', again, 'terminalLocationDuplicate', 'box'],

  ['visuals', tooMany, 'visualsLimit', '16'],
  ['visuals.1', again, 'visualDuplicate', 'chart'],
  ['visuals.0.contract', '/etc/passwd', 'visualInvalid', 'chart.entry'],
  ['visuals.0.maxInstances', 0, 'visualInvalid', 'chart.maxInstances'],

  ['languages.0.name', { ru: 'Запрос' }, 'languageName', 'query'],
  ['languages.1', { id: 'other', name: 'Other', extensions: ['.q', '.Q'] }, 'languageExtensionDuplicate', '.Q'],
  ['languages.0.grammar.keywords.0', 'group by', 'languageGrammar', 'query'],
  ['snippets.0.snippets.1', again, 'snippetDuplicate', 'sel'],
  ['snippets.0.snippets.0.body', 7, 'snippetBody', 'sel'],
  ['snippets.0.snippets.0.scope', 'x', 'manifestUnknownField', 'contributes.snippets[].snippets[].scope'],

  ['statusBar', [], 'statusBarArray'],
  ['statusBar.0.command', 'other', 'statusBarUnknownCommand', 'other'],
  ['titleBar.0.colour', 'red', 'titleBarField', 'colour'],
  ['titleBar.0.align', 'middle', 'titleBarAlign', 'left, right'],
  ['titleBar.0.monogram', 'abc', 'titleBarMonogram', 'run'],
  ['titleBar.0.icon', ' ', 'titleBarIcon', 'run'],
  ['titleBar.0.icon', 'constructor', 'iconNotInCatalogue', 'constructor'],
  ['titleBar.0.command', 'other', 'titleBarUnknownCommand', 'other'],

  ['keybindings.0.command', 'other', 'keybindingUnknownCommand', 'other'],
  ['keybindings.0.key', 'k', 'keybindingKey', 'sample.run'],
  ['keybindings.0.mac', 'cmd++', 'keybindingMac', 'cmd++'],
  ['keybindings.0.when', 'a &', 'whenClauseSyntax', 'a &'],
  ['keybindings.1', { command: 'sample.run', key: 'shift+ctrl+k' }, 'keybindingDuplicate', 'ctrl+shift+k'],
  ['menus.0.placement', 'tray', 'menuPlacement', 'editor, tab, explorer'],
  ['menus.0.order', -10_001, 'menuOrder', 'sample.run'],
  ['menus.0.when', 'editor-focus && !(first || second)', 'whenClauseUnknownKey', 'first'],

  ['settings.0.default', 'slow', 'settingPresentation', 'default'],
  ['settings.0.minimum', 1, 'settingPresentation', 'minimum'],
  ['settings.1.options', [{ value: 'a', title: 'A' }], 'settingPresentation', 'options'],
  ['settings.1.minimum', 6, 'settingPresentation', 'maximum'],
  ['settings.1.default', 9, 'settingPresentation', 'default'],

  ['languageServers.0', { id: 'a', languages: ['cobol'], start: {} }, 'languageServerLanguageUnknown', 'cobol'],
  ['languageServers.0.start.nativeProfile', 'native', 'languageServerStart', 'server'],
  ['languageServers.0.start.sidecar', 'native', 'languageServerStartRef', 'server'],
  ['languageServers.0.transport', undefined, 'languageServerTransport', 'undefined'],
  ['debugAdapters.0.languages', [], 'manifestUnknownField', 'contributes.debugAdapters[].languages'],
  ['debugAdapters.0.start.nativeProfile', 'tool', 'debugAdapterStartRef', 'adapter'],
  ['debugAdapters.1', again, 'debugAdapterDuplicate', 'adapter'],
];

// Without a named text the default is empty, which any sentence contains, so such a row checks
// only the key and the Russian letters.
test.each(FAULTS)('a fault at %s is named in both languages (%#)', (path, value, key, named = '') => {
  const issue = issueOf(changed(path, value));
  // If no rule objects, the key is undefined and the row fails here, before the issue is used as
  // present.
  expect(issue?.key).toBe(key);
  const [english, russian] = sentences(issue!);
  expect(english).toContain(named);
  expect(russian).toContain(named);
  // At least one Cyrillic letter is required, which catches a Russian entry left in English.
  expect(russian).toMatch(/[а-я]/);
});

test("a snippet's sentence says what is wrong with its body", () => {
  // "$HOME" reads as a variable in a snippet template. The reason inside the sentence has to be
  // translated as well, not only the sentence round it.
  expect(sentences(issueOf(changed('snippets.0.snippets.0.body', 'echo $HOME'))!)).toEqual([
    'The "body" of the snippet "sel" for "query" is not a valid template: variables are not supported',
    'Поле «body» сниппета «sel» для языка «query» не является допустимым шаблоном: переменные не поддерживаются',
  ]);
});

test('whatever stands in a contribution, no rule throws and every sentence has all its variables', () => {
  // An empty list and the overlong one are added to the hostile values, to reach the checks for
  // empty and for too many rows.
  const issues = withHostileMembers(SAMPLE_CONTRIBUTIONS, [...hostileValues(), [], tooMany], 6)
    .map((contributes) => issueOf(contributes))
    .filter((issue) => issue !== null);
  // One issue is kept for a key, the last one found, so a message is rendered once however many
  // changes led to it.
  const byKey = new Map(issues.map((issue) => [issue.key, issue]));
  // Guards the check below: if the changes stopped reaching the rules, a short list of issues
  // would pass it without proving much.
  expect(byKey.size).toBeGreaterThan(100);
  // Looks for an empty sentence, or for two braces in a row, which are what a placeholder without
  // a value leaves behind.
  expect([...byKey.values()].flatMap(sentences).filter((sentence) => /^$|[{}]{2}/.test(sentence))).toEqual([]);
});
