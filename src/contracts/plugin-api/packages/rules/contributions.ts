/** The rules of what a plugin puts into the workbench. Their tests, which windows use too, are in `contributions/`. */
import { EXTENSIONS_BY_LANGUAGE } from '../../../shared/lsp/standard-languages.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { pluginMarkdownRequirementsIssue } from '../../views/markdown/requirements.ts';
import { terminalLocationContributionIssue } from '../../views/terminal-locations.ts';
import { pluginVisualDeclarationIssue } from '../../views/visuals/declarations.ts';
import { PLUGIN_VISUAL_LIMITS } from '../../views/visuals/limits.ts';
import { PLUGIN_VISUAL_CODES } from '../../views/visuals/refusals.ts';
import { isPortableArtifactName } from '../artifacts/inventory.ts';
import { pluginStatusBarContributionIssue, pluginTitleBarContributionIssue } from '../contributions/bar-items.ts';
import { fileHandlerContributionIssue, pluginNotebookContributionIssue } from '../contributions/file-types.ts';
import { pluginKeybindingContributionIssue } from '../contributions/keybindings.ts';
import { pluginLanguageContributionIssue } from '../contributions/languages.ts';
import { pluginMarkdownContributionIssue } from '../contributions/markdown.ts';
import { pluginMenuContributionIssue } from '../contributions/menus.ts';
import { isRepeat, optionalListIssue } from '../contributions/rows.ts';
import {
  pluginDebugAdapterContributionIssue,
  pluginLanguageServerContributionIssue,
  type PluginProcessReferences,
} from '../contributions/servers.ts';
import { pluginSettingPresentationIssue } from '../contributions/setting-presentation.ts';
import { pluginSnippetContributionIssue } from '../contributions/snippets.ts';
import { pluginTerminalAdvisorContributionIssue } from '../contributions/terminal-advisors.ts';
import { pluginSidePanelContributionIssue, pluginViewContributionIssue } from '../contributions/views.ts';
import { pluginDefaultLocaleIssue, pluginLocaleContributionIssue } from '../locales/catalogues.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import {
  manifestContribution,
  manifestIds,
  manifestProperty,
  manifestRows,
  type PluginManifestRecord,
} from '../manifest-reading.ts';
import type { PluginContributionKind } from '../manifest.ts';
import { ruleOf, type PluginManifestRule } from './rule.ts';

/**
 * The most terminal locations that one manifest may declare.
 */
const MAX_PLUGIN_TERMINAL_LOCATIONS = 8;

/**
 * The default locale is compared with the list only after the list itself has passed. The second
 * check also runs when "locales" is undefined, so a default locale without any locales is refused.
 */
export const localesRule = ruleOf(
  'locales',
  (locales, { defaultLocale }) =>
    pluginLocaleContributionIssue(locales, isPortableArtifactName) ?? pluginDefaultLocaleIssue(defaultLocale, locales),
);

export const viewsRule = ruleOf('views', pluginViewContributionIssue);

export const sidePanelsRule = ruleOf('sidePanels', (panels, _manifest, { chromeIds }) =>
  pluginSidePanelContributionIssue(panels, chromeIds),
);

export const fileHandlersRule = ruleOf('fileHandlers', (handlers, _manifest, { chromeIds }) => {
  // Titles are looked at only after this check has passed, so a bad id or type is reported before
  // a bad title.
  const issue = fileHandlerContributionIssue(handlers, chromeIds);
  if (issue) return issue;
  // A title may be left out, but only by being undefined; null goes to isLocalizedText like any
  // other value.
  const untitled = manifestRows(handlers).find(({ title }) => title !== undefined && !isLocalizedText(title));
  return untitled ? manifestIssue('fileHandlerTitle', { id: untitled['id'] }) : null;
});

export const notebooksRule = ruleOf('notebooks', pluginNotebookContributionIssue);

export const markdownRule = ruleOf('markdown', pluginMarkdownContributionIssue);

export const markdownRequirementsRule = ruleOf('markdownRequirements', (rows) => {
  // The check answers with a text, not an issue, so the text becomes a variable of one general
  // message.
  const reason = pluginMarkdownRequirementsIssue(rows);
  return reason ? manifestIssue('markdownRequirements', { reason }) : null;
});

export const terminalAdvisorsRule = ruleOf('terminalAdvisors', pluginTerminalAdvisorContributionIssue);

export const terminalLocationsRule = ruleOf('terminalLocations', (locations) => {
  // The set is made anew for each call. The rule itself is a module constant, so a set kept
  // outside would carry schemes over from one manifest to the next and report false duplicates.
  const schemes = new Set<unknown>();
  const max = MAX_PLUGIN_TERMINAL_LOCATIONS;
  // The constant assertion keeps the two message keys as literal types; without it they would
  // widen to plain strings.
  const list = { invalid: 'terminalLocationsArray', tooLong: 'terminalLocationsLimit', max } as const;
  return optionalListIssue(locations, list, (location) => {
    // A location without a scheme still gets a value for the message's variable.
    const scheme = manifestProperty(location, 'scheme') ?? '';
    const reason = terminalLocationContributionIssue(location);
    // Returning here keeps a refused location out of the set of schemes.
    if (reason) return manifestIssue('terminalLocation', { scheme, reason });
    // isRepeat has to record the scheme as well as look it up, since nothing else adds to the set.
    return isRepeat(schemes, scheme) ? manifestIssue('terminalLocationDuplicate', { scheme }) : null;
  });
});

export const visualsRule = ruleOf('visuals', (rows) => {
  const refusal = pluginVisualDeclarationIssue(rows);
  if (!refusal) return null;
  // What the detail holds depends on the code: the id for a duplicate, and for other faults a
  // place such as "chart.entry".
  const { code, detail } = refusal;
  if (code === PLUGIN_VISUAL_CODES.declarationLimit) {
    // The number comes from the limits, not from the detail of the refusal.
    return manifestIssue('visualsLimit', { max: PLUGIN_VISUAL_LIMITS.visuals });
  }
  const isDuplicate = code === PLUGIN_VISUAL_CODES.declarationDuplicate;
  return isDuplicate ? manifestIssue('visualDuplicate', { id: detail }) : manifestIssue('visualInvalid', { detail });
});

/**
 * Only the list is handed on; the manifest and the context, which a rule also receives, stop here.
 */
export const languagesRule = ruleOf('languages', (languages) => pluginLanguageContributionIssue(languages));

export const snippetsRule = ruleOf('snippets', pluginSnippetContributionIssue);

/**
 * commandRuleOf is declared at the end of the file and can be called here because function
 * declarations are hoisted. As a constant it would throw while the module loads.
 */
export const statusBarRule = commandRuleOf('statusBar', pluginStatusBarContributionIssue);

export const titleBarRule = commandRuleOf('titleBar', pluginTitleBarContributionIssue);

export const keybindingsRule = commandRuleOf('keybindings', pluginKeybindingContributionIssue);

export const menusRule = commandRuleOf('menus', pluginMenuContributionIssue);

/** It names no kind: "settings" is admitted by the rule of their keys and types. */
export const settingPresentationRule: PluginManifestRule = {
  issue(manifest) {
    // The first setting with a fault ends the search, so one issue is reported even if several
    // settings are wrong.
    for (const setting of manifestRows(manifestContribution(manifest, 'settings'))) {
      // The answer is the name of the member to blame, which need not be the one that was edited:
      // a minimum raised above the maximum is reported as "maximum".
      const field = pluginSettingPresentationIssue(setting);
      if (field) return manifestIssue('settingPresentation', { key: setting['key'], field });
    }
    return null;
  },
};

/** A server serves the plugin's own languages, and those that the editor knows anyway. */
export const languageServersRule = ruleOf('languageServers', (servers, manifest) => {
  // The standard languages are added to the declared ones, so a server for "cobol" passes only if
  // one of the two sources has that id.
  const languages = new Set([
    ...Object.keys(EXTENSIONS_BY_LANGUAGE),
    ...manifestIds(manifestContribution(manifest, 'languages')),
  ]);
  return pluginLanguageServerContributionIssue(servers, { ...processesOf(manifest), languages });
});

/**
 * Adapters are given no languages, and a "languages" member on one is refused as an unknown field.
 */
export const debugAdaptersRule = ruleOf('debugAdapters', (adapters, manifest) =>
  pluginDebugAdapterContributionIssue(adapters, processesOf(manifest)),
);

/** For a kind whose rows name commands of the manifest. */
function commandRuleOf(
  kind: PluginContributionKind,
  test: (value: unknown, commandIds: ReadonlySet<string>) => PluginManifestIssue | null,
): PluginManifestRule {
  // The ids are read from the manifest being checked on each call, so a row cannot name a command
  // that only another plugin declares.
  return ruleOf(kind, (value, manifest) => test(value, manifestIds(manifestContribution(manifest, 'commands'))));
}

function processesOf({ sidecars, nativeProfiles }: PluginManifestRecord): PluginProcessReferences {
  // The two sets stay apart so that a sidecar's id does not pass as a native profile, nor the
  // other way round.
  return { sidecars: manifestIds(sidecars), nativeProfiles: manifestIds(nativeProfiles) };
}
