/** The rules of what a plugin puts into the workbench. Their tests, which windows use too, are in `contributions/`. */
import { portablePathIssue } from '../../../shared/files/portable-path.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { pluginMarkdownRequirementsIssue } from '../../views/markdown/requirements.ts';
import { fileHandlerContributionIssue, pluginNotebookContributionIssue } from '../contributions/file-types.ts';
import { pluginMarkdownContributionIssue } from '../contributions/markdown.ts';
import { pluginTerminalAdvisorContributionIssue } from '../contributions/terminal-advisors.ts';
import { pluginSidePanelContributionIssue, pluginViewContributionIssue } from '../contributions/views.ts';
import { pluginDefaultLocaleIssue, pluginLocaleContributionIssue } from '../locales/catalogues.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, manifestRows, type PluginManifestRecord } from '../manifest-reading.ts';
import type { PluginContributionKind } from '../manifest.ts';
import type { PluginManifestRule, PluginManifestRuleContext } from './rule.ts';

type KindTest = (
  value: unknown,
  manifest: PluginManifestRecord,
  context: PluginManifestRuleContext,
) => PluginManifestIssue | null;

function ruleOf(kind: PluginContributionKind, test: KindTest): PluginManifestRule {
  return {
    contributes: [kind],
    issue: (manifest, context) => test(manifestContribution(manifest, kind), manifest, context),
  };
}

export const localesRule: PluginManifestRule = {
  fields: ['defaultLocale'],
  ...ruleOf(
    'locales',
    (locales, { defaultLocale }) =>
      pluginLocaleContributionIssue(locales, (path) => portablePathIssue(path) === null) ??
      pluginDefaultLocaleIssue(defaultLocale, locales),
  ),
};

export const viewsRule = ruleOf('views', pluginViewContributionIssue);

export const sidePanelsRule = ruleOf('sidePanels', (panels, _manifest, { chromeIds }) =>
  pluginSidePanelContributionIssue(panels, chromeIds),
);

export const fileHandlersRule = ruleOf('fileHandlers', (handlers, _manifest, { chromeIds }) => {
  const issue = fileHandlerContributionIssue(handlers, chromeIds);
  if (issue) return issue;
  const untitled = manifestRows(handlers).find(({ title }) => title !== undefined && !isLocalizedText(title));
  return untitled ? manifestIssue('fileHandlerTitle', { id: untitled['id'] }) : null;
});

export const notebooksRule = ruleOf('notebooks', pluginNotebookContributionIssue);

export const markdownRule = ruleOf('markdown', pluginMarkdownContributionIssue);

export const markdownRequirementsRule = ruleOf('markdownRequirements', (rows) => {
  const reason = pluginMarkdownRequirementsIssue(rows);
  return reason ? manifestIssue('markdownRequirements', { reason }) : null;
});

export const terminalAdvisorsRule = ruleOf('terminalAdvisors', pluginTerminalAdvisorContributionIssue);
