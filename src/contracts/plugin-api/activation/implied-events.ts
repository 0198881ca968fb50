/** The activation events that contributions imply. Every function takes any value and never fails. */
import { isContributionId } from '../contracts/identity.ts';
import { manifestContribution, manifestProperty, manifestValues } from '../packages/manifest-reading.ts';
import { isPluginMarkdownFenceLanguage } from '../views/markdown/rules.ts';

/** The declared events as they stand, then the implied ones that are not among them, each once. */
export function pluginActivationEvents(manifest: unknown): readonly string[] {
  // The cast tests nothing: entries can be any value at this point, and whoever reads the result
  // has to parse each one.
  const declared = manifestValues(manifestProperty(manifest, 'activationEvents')) as readonly string[];
  // The set also joins what different contributions share: a file handler and a notebook that both
  // name ".md" imply a single "onFileType:md".
  const implied = new Set([
    ...pluginFileHandlerActivationEvents(manifestContribution(manifest, 'fileHandlers')),
    ...pluginNotebookActivationEvents(manifestContribution(manifest, 'notebooks')),
    ...pluginBackgroundTaskActivationEvents(manifestContribution(manifest, 'backgroundTasks')),
    ...pluginMarkdownActivationEvents(manifestContribution(manifest, 'markdown')),
    ...pluginTerminalAdvisorActivationEvents(manifestContribution(manifest, 'terminalAdvisors')),
    ...pluginAgentActivationEvents(manifestContribution(manifest, 'agentContributions')),
  ]);
  if (implied.size === 0) return declared;
  // Events are compared as written, not in canonical spelling, so a declared "onFileType:MD"
  // doesn't keep an implied "onFileType:md" out. The manifest's own array stays as it was, because
  // concat builds a new one.
  return declared.concat([...implied].filter((event) => !declared.includes(event)));
}

export function pluginFileHandlerActivationEvents(handlers: unknown): string[] {
  return fileTypeEvents(listedIn(handlers, 'types'));
}

export function pluginNotebookActivationEvents(notebooks: unknown): string[] {
  return fileTypeEvents(listedIn(notebooks, 'extensions'));
}

export function pluginBackgroundTaskActivationEvents(tasks: unknown): string[] {
  return sorted(idsOf(tasks).map((id) => `onSchedule:${id}`));
}

/**
 * Fences come from the contribution's own list and from its rules, and each valid language among
 * them gives one event.
 */
export function pluginMarkdownActivationEvents(markdown: unknown): string[] {
  const rules = manifestProperty(markdown, 'rules');
  const fences = manifestValues(manifestProperty(markdown, 'fences')).concat(listedIn(rules, 'fences'));
  const events = fences.filter(isPluginMarkdownFenceLanguage).map((language) => `onMarkdown:${language}`);
  // A rule with triggers has to see the document's text, not just a fence, so a single trigger
  // implies "onMarkdownDocument" even where "documents" is not set.
  const readsDocuments = manifestProperty(markdown, 'documents') === true || listedIn(rules, 'triggers').length > 0;
  return sorted(readsDocuments ? [...events, 'onMarkdownDocument'] : events);
}

export function pluginTerminalAdvisorActivationEvents(advisors: unknown): string[] {
  // An id that is not a valid contribution id implies no event, where background tasks and agents
  // pass on any string that isn't empty.
  const ids = idsOf(advisors).filter(isContributionId);
  return sorted(ids.map((id) => `onTerminalAdvisor:${id}`));
}

export function pluginAgentActivationEvents(contributions: unknown): string[] {
  return sorted(idsOf(contributions).map((id) => `onAgent:${id}`));
}

/**
 * Only types that start with a dot are file suffixes here: ".tar.gz" gives "onFileType:tar.gz",
 * and "text/plain" gives nothing. The case is kept, since parsing the event lowers it.
 */
function fileTypeEvents(types: readonly unknown[]): string[] {
  const suffixes = types.filter((type) => typeof type === 'string').filter((type) => type.startsWith('.'));
  return sorted(suffixes.map((suffix) => `onFileType:${suffix.slice(1)}`));
}

/** The entries that all rows list under one field. */
function listedIn(rows: unknown, field: string): unknown[] {
  return manifestValues(rows).flatMap((row) => manifestValues(manifestProperty(row, field)));
}

/**
 * Rows without a usable id are left out, as an empty one would give an event without a target,
 * such as "onAgent:".
 */
function idsOf(rows: unknown): string[] {
  const ids = manifestValues(rows).map((row) => manifestProperty(row, 'id'));
  return ids.filter((id) => typeof id === 'string').filter((id) => id !== '');
}

/**
 * Drops repeats and sorts by code units, so the result depends neither on the order of rows in the
 * manifest nor on the locale.
 */
function sorted(events: readonly string[]): string[] {
  return [...new Set(events)].sort();
}
