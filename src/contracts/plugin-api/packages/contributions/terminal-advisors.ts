/** A plugin's offers to explain failed terminal commands. */
import { isContributionId } from '../../contracts/identity.ts';
import { asText } from '../../contracts/own.ts';
import { hasOnlyKeys, isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, manifestProperty, manifestValues } from '../manifest-reading.ts';
import { isRepeat, optionalListIssue } from './rows.ts';

export const MAX_PLUGIN_TERMINAL_ADVISORS = 8;
export const PLUGIN_TERMINAL_ADVISOR_SCOPES = Object.freeze(['workspace', 'window'] as const);
/**
 * Also spread into the issue for a bad priority, so the names "min" and "max" are part of what
 * that issue carries.
 */
export const PLUGIN_TERMINAL_ADVISOR_PRIORITY = Object.freeze({ min: -1000, max: 1000 });

export interface PluginTerminalAdvisorDeclaration {
  readonly id: string;
  readonly scope?: (typeof PLUGIN_TERMINAL_ADVISOR_SCOPES)[number];
  readonly priority?: number;
}

export function pluginTerminalAdvisorContributionIssue(advisors: unknown): PluginManifestIssue | null {
  const ids = new Set<string>();
  const max = MAX_PLUGIN_TERMINAL_ADVISORS;
  // The list may be left out, but an empty one is refused with the same issue as something that is
  // no list.
  const rule = { invalid: 'terminalAdvisors', tooLong: 'terminalAdvisorsLimit', max, nonEmpty: true } as const;
  return optionalListIssue(advisors, rule, (advisor) => {
    // Read before the row is known to be a record, so that the issue for a malformed row can still
    // name its id, or '' where there is none.
    const id = manifestProperty(advisor, 'id') ?? '';
    if (!isRecord(advisor) || !hasOnlyKeys(advisor, ['id', 'scope', 'priority']) || !isContributionId(id)) {
      return manifestIssue('terminalAdvisor', { id });
    }
    // The id is noted only after its form has passed, so malformed rows never count as duplicates
    // of each other.
    if (isRepeat(ids, id)) return manifestIssue('terminalAdvisorDuplicate', { id });
    const { scope, priority } = advisor;
    if (scope !== undefined && !PLUGIN_TERMINAL_ADVISOR_SCOPES.some((known) => known === scope)) {
      return manifestIssue('terminalAdvisorScope', { id });
    }
    const bounds = PLUGIN_TERMINAL_ADVISOR_PRIORITY;
    // Left out, the priority passes here, and pluginTerminalAdvisors makes it 0. A fraction such
    // as 2.5 is refused even within the bounds.
    if (priority === undefined || isWholeNumber(priority, bounds.min, bounds.max)) return null;
    return manifestIssue('terminalAdvisorPriority', { id, ...bounds });
  });
}

/** The advisors with their defaults filled in. Throws for a row that the manifest's rule would not pass. */
export function pluginTerminalAdvisors(manifest: unknown): Required<PluginTerminalAdvisorDeclaration>[] {
  // Array.from calls its function for a hole in a list too, where map would skip it.
  return Array.from(manifestValues(manifestContribution(manifest, 'terminalAdvisors')), (row) => {
    // Defaults replace only undefined. The null given for a row that is no record therefore stays,
    // fails the test of the scope and leads to the throw, instead of yielding an advisor made of
    // defaults alone.
    const { id, scope = 'workspace', priority = 0 } = isRecord(row) ? row : { scope: null };
    if ((scope !== 'workspace' && scope !== 'window') || typeof priority !== 'number') {
      throw new TypeError('terminal_advisor_invalid');
    }
    // All three fields are now set, so callers need no defaults of their own: a row with just an
    // id gets the scope "workspace" and the priority 0.
    return { id: asText(id), scope, priority };
  });
}
