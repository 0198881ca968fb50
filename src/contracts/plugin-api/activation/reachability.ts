/** Every event must name something that the plugin has, and everything that needs its code must have an event. */
import { PLUGIN_API_VERSION } from '../contracts/identity.ts';
import { pluginDeclaredCapabilities } from '../packages/capabilities.ts';
import { pluginMarkdownFences } from '../packages/contributions/markdown.ts';
import { isRepeat, listIssue } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue, type PluginManifestIssueKey } from '../packages/manifest-issue.ts';
import {
  manifestContribution,
  manifestIds,
  manifestProperty,
  manifestRows,
  manifestValues,
} from '../packages/manifest-reading.ts';
import { pluginProvidedServiceNames } from '../services/declarations.ts';
import { pluginDeclaredPanels, pluginDeclaredViews } from '../views/declarations.ts';
import {
  canonicalActivationEvent,
  parsePluginActivationEvent,
  PLUGIN_ACTIVATION_EAGER_KINDS,
  PLUGIN_ACTIVATION_EVENT_KINDS,
  type PluginActivationEventKind,
} from './events.ts';
import { pluginActivationGlobSubset } from './glob-subset.ts';
import { pluginActivationEvents } from './implied-events.ts';
import { MAX_PLUGIN_ACTIVATION_EVENTS } from './limits.ts';

type IdSet = 'views' | 'panels' | 'commands' | 'services' | 'schedules' | 'fences' | 'agents' | 'advisors';

/** What only the plugin's running code can serve. */
export interface CodeBackedSurface extends Readonly<Record<IdSet, ReadonlySet<string>>> {
  /**
   * A flag and not a set, because "onMarkdownDocument" has no target to look up.
   */
  readonly markdownDocuments: boolean;
}

/**
 * Three empty lists mean that the events and the contributions fit together. Events are kept as
 * the manifest spells them, for the message that quotes them.
 */
export interface PluginActivationReachability {
  /** Events whose target the plugin does not have. */
  readonly dangling: readonly string[];
  /** Labels of what no event reaches. */
  readonly uncovered: readonly string[];
  /** Events that would look at files which the plugin may not be able to read. */
  readonly unprovable: readonly { readonly value: string; readonly issue: 'wider' | 'unprovable' }[];
}

/**
 * For each kind, the set that must hold its target and the issue to report if it doesn't. Kinds
 * without a row, such as "onFileType" or "onWorkspaceContains", name things outside the plugin and
 * so can't dangle.
 */
const TARGETS: Readonly<Partial<Record<PluginActivationEventKind, readonly [IdSet, PluginManifestIssueKey]>>> = {
  onView: ['views', 'manifestActivationEventUnknownView'],
  onCommand: ['commands', 'manifestActivationEventUnknownCommand'],
  onService: ['services', 'manifestActivationEventUnknownService'],
  onSchedule: ['schedules', 'manifestActivationEventUnknownSchedule'],
  onMarkdown: ['fences', 'manifestActivationEventUnknownFence'],
  onAgent: ['agents', 'manifestActivationEventUnknownAgent'],
  onTerminalAdvisor: ['advisors', 'manifestActivationEventUnknownAdvisor'],
};

/**
 * Collects the ids that events are compared with, in both directions: a target must be among them,
 * and most of them need an event.
 */
export function codeBackedSurface(manifest: unknown): CodeBackedSurface {
  const idsOf = (kind: string) => manifestIds(manifestContribution(manifest, kind));
  const markdown = manifestContribution(manifest, 'markdown');
  // Fences that only a rule names count too, just as they do when events are implied. Otherwise
  // the event implied by such a rule would be dangling.
  const ruleFences = manifestRows(manifestProperty(markdown, 'rules')).flatMap(({ fences }) => manifestValues(fences));
  const panels = pluginDeclaredPanels(manifest).map(({ id }) => id);
  // Panels are in two sets on purpose. "views" tells whether the target of an "onView" exists, and
  // "panels" tells which views must have such an event.
  return {
    views: new Set([...pluginDeclaredViews(manifest).map(({ id }) => id), ...panels]),
    panels: new Set(panels),
    commands: idsOf('commands'),
    services: new Set(pluginProvidedServiceNames(manifest)),
    schedules: idsOf('backgroundTasks'),
    fences: new Set([...pluginMarkdownFences(manifest), ...ruleFences.filter((fence) => typeof fence === 'string')]),
    agents: idsOf('agentContributions'),
    advisors: idsOf('terminalAdvisors'),
    markdownDocuments: manifestProperty(markdown, 'documents') === true,
  };
}

/** Being started by a file tells a plugin that the file is there, so it must be one that may read the workspace. */
export function declaredWorkspaceScopes(manifest: unknown): readonly string[] {
  const declared = pluginDeclaredCapabilities(manifest);
  // The scope is the whole workspace or nothing. With no scope, every "onWorkspaceContains" event
  // of the plugin is reported as wider.
  return declared.includes('files') || declared.includes('files-workspace') ? ['**'] : [];
}

export function pluginWorkspaceTriggerScopeIssue(
  trigger: string,
  scopes: readonly string[],
): 'wider' | 'unprovable' | null {
  // The whole workspace holds every trigger, and a manifest of hundreds of hard ones then costs no proof.
  if (scopes.includes('**')) return null;
  // One scope has to hold the trigger by itself. Scopes that cover it only together don't count,
  // and an empty list leads to "wider".
  const verdicts = scopes.map((scope) => pluginActivationGlobSubset(trigger, scope));
  if (verdicts.includes('subset')) return null;
  // An undecided scope might still hold the trigger, so "wider" is the answer only if every scope
  // was shown to be too narrow.
  return verdicts.includes('unprovable') ? 'unprovable' : 'wider';
}

/**
 * Compares the declared and implied events with what the plugin has. It only gathers findings;
 * which of them makes a manifest invalid is decided in reachabilityIssue.
 */
export function pluginActivationReachability(manifest: unknown): PluginActivationReachability {
  // Entries that don't parse are dropped, so they neither dangle nor cover anything. The original
  // text travels along as "value", because "target" may be spelled differently.
  const events = pluginActivationEvents(manifest).flatMap((value) => {
    const event = parsePluginActivationEvent(value);
    return event ? [{ value, ...event }] : [];
  });
  const surface = codeBackedSurface(manifest);
  const scopes = declaredWorkspaceScopes(manifest);
  const dangling = events.flatMap(({ value, kind, target }) => {
    const ids = TARGETS[kind]?.[0];
    // The target is in canonical spelling, so the surface's ids must be as well, or an event for
    // an existing service would count as dangling.
    return ids && !surface[ids].has(target) ? [value] : [];
  });
  const unprovable = events.flatMap(({ value, kind, target }) => {
    const issue = kind === 'onWorkspaceContains' ? pluginWorkspaceTriggerScopeIssue(target, scopes) : null;
    return issue ? [{ value, issue }] : [];
  });
  // One eager event is enough: the code then runs from the start and can serve everything, so
  // nothing is uncovered. Dangling and unprovable events are still reported.
  const isEager = events.some(({ kind }) => PLUGIN_ACTIVATION_EAGER_KINDS.includes(kind));
  const uncovered = isEager ? [] : uncoveredOf(surface, new Set(events.map(canonicalActivationEvent)));
  return { dangling, uncovered, unprovable };
}

/** A view that is no panel is opened by the plugin's own code, which then runs already. */
function uncoveredOf(surface: CodeBackedSurface, events: ReadonlySet<string>): string[] {
  // Builds the same key for an id that a parsed event would have. The command "notes.open" looks
  // for "onCommand:notes.open" and, if that is absent, is listed as "command notes.open".
  const without = (kind: PluginActivationEventKind, ids: Iterable<string>, label: string): string[] =>
    [...ids].filter((target) => !events.has(canonicalActivationEvent({ kind, target }))).map((id) => label + id);
  // The order matters, since only the first entry reaches the manifest's author. The document
  // renderer passes one empty id, which yields the key "onMarkdownDocument:" and leaves the label
  // without a name behind it.
  return [
    ...without('onCommand', surface.commands, 'command '),
    ...without('onView', surface.panels, 'panel '),
    ...without('onService', surface.services, 'service '),
    ...without('onSchedule', surface.schedules, 'background task '),
    ...without('onMarkdown', surface.fences, 'markdown fence '),
    ...without('onMarkdownDocument', surface.markdownDocuments ? [''] : [], 'markdown document renderer'),
    ...without('onAgent', surface.agents, 'agent contribution '),
  ];
}

/** A manifest without the list passes as soon as its contributions imply one event. */
export function validateActivationEvents(manifest: unknown): PluginManifestIssue | null {
  const declared = manifestProperty(manifest, 'activationEvents');
  const isCurrent = manifestProperty(manifest, 'api') === PLUGIN_API_VERSION;
  // Any other type of value skips this case, so that the list check below can report it as no
  // array. An empty array passes here if a contribution implies an event.
  if (
    isCurrent &&
    (declared === undefined || Array.isArray(declared)) &&
    pluginActivationEvents(manifest).length === 0
  ) {
    return manifestIssue('manifestActivationEventsRequired');
  }
  // Without a declared list the targets and scopes are not examined at all, whatever the
  // contributions imply.
  if (declared === undefined) return null;
  // The reachability walk, with its glob proofs, runs only on a list that has no issue of its own,
  // so its length is bounded by then.
  return eventListIssue(declared) ?? reachabilityIssue(pluginActivationReachability(manifest), isCurrent);
}

/**
 * Reports a value that is no list, a list that is too long, an entry that doesn't parse, or a
 * repeated one. The first two share a message that names the maximum.
 */
function eventListIssue(declared: unknown): PluginManifestIssue | null {
  const seen = new Set<string>();
  const key = 'manifestActivationEventsArray';
  const max = MAX_PLUGIN_ACTIVATION_EVENTS;
  return listIssue(declared, { invalid: key, tooLong: key, max, vars: { max } }, (value) => {
    const event = parsePluginActivationEvent(value);
    if (!event)
      return manifestIssue('manifestActivationEvent', { value, known: PLUGIN_ACTIVATION_EVENT_KINDS.join(', ') });
    // Repeats are found by canonical text, so "onFileType:MD" after "onFileType:md" is a duplicate
    // although the two are spelled differently.
    const isDuplicate = isRepeat(seen, canonicalActivationEvent(event));
    return isDuplicate ? manifestIssue('manifestActivationEventDuplicate', { value }) : null;
  });
}

/**
 * Reports a single issue: a dangling event first, then a scope, then an unreached contribution.
 * The last applies only to manifests of the current API version, the other two to all.
 */
function reachabilityIssue(reach: PluginActivationReachability, isCurrent: boolean): PluginManifestIssue | null {
  const [value] = reach.dangling;
  // If nothing dangles, the value is undefined and parses to null, which skips this case. Parsing
  // it again recovers the kind, and with it the right message.
  const dangling = parsePluginActivationEvent(value);
  const key = dangling && TARGETS[dangling.kind]?.[1];
  if (dangling && key) return manifestIssue(key, { value, id: dangling.target });
  // The loop returns in its first round, so it reports the first entry and does nothing for an
  // empty list.
  for (const { value, issue } of reach.unprovable) {
    return manifestIssue(
      issue === 'wider' ? 'manifestActivationEventScope' : 'manifestActivationEventScopeUnprovable',
      { value },
    );
  }
  const [target] = reach.uncovered;
  return isCurrent && target !== undefined ? manifestIssue('manifestActivationTargetUnreachable', { target }) : null;
}
