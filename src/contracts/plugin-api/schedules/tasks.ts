/** The tasks that a plugin asks to have run at intervals. None runs until a person, or the product, enables it. */
import { isContributionId, isPluginConfigKey } from '../contracts/identity.ts';
import { isLocalizedText } from '../contracts/localized-text.ts';
import { faultyField, isRepeat, optionalListIssue } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestProperty } from '../packages/manifest-reading.ts';
import { isIdentifier, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  either,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  wholeNumber,
  type Shaped,
} from '../workers/argument-primitives/shapes.ts';

const DAY_MINUTES = 24 * 60;

export const PLUGIN_BACKGROUND_TASK_LIMITS = Object.freeze({
  tasks: 16,
  operations: 64,
  minIntervalMinutes: 1,
  maxIntervalMinutes: 30 * DAY_MINUTES,
  /** A run that is missed by more is not made up for. */
  maxLatenessMinutes: 7 * DAY_MINUTES,
  defaultTimeoutMs: 60_000,
  maxTimeoutMs: 30 * 60_000,
});
const LIMITS = PLUGIN_BACKGROUND_TASK_LIMITS;

export const PLUGIN_BACKGROUND_TASK_SCOPES = Object.freeze(['profile', 'workspace-root', 'project'] as const);
export const backgroundCatchUp = either(
  shape({ mode: oneOf('none') }),
  shape({ mode: oneOf('one'), maxLatenessMinutes: wholeNumber(1, LIMITS.maxLatenessMinutes) }),
);

const minutes = wholeNumber(LIMITS.minIntervalMinutes, LIMITS.maxIntervalMinutes);
const TASK = {
  id: isContributionId,
  title: optional(isLocalizedText),
  description: optional(isLocalizedText),
  scope: oneOf(...PLUGIN_BACKGROUND_TASK_SCOPES),
  intervalMinutes: having(
    shape({ min: minutes, suggested: minutes, max: minutes }),
    ({ min, suggested, max }) => min <= suggested && suggested <= max,
  ),
  catchUp: backgroundCatchUp,
  timeoutMs: optional(wholeNumber(1, LIMITS.maxTimeoutMs)),
  /** The methods that a run may call. Whether each can be scheduled is asked when the task is declared to the host. */
  backgroundOperations: optional(listOf(isIdentifier, 0, LIMITS.operations)),
  /** Honoured for a builtin package alone: the task is enabled at the interval that this setting holds. */
  productPregrant: optional(shape({ intervalSetting: isPluginConfigKey })),
};
export type PluginBackgroundTask = Shaped<typeof TASK>;

export function pluginBackgroundTaskContributionIssue(tasks: unknown): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  const rule = { invalid: 'backgroundTasksArray', tooLong: 'backgroundTasksLimit', max: LIMITS.tasks } as const;
  return optionalListIssue(tasks, rule, (task) => {
    const id = manifestProperty(task, 'id') ?? '';
    const field = isRecord(task) ? faultyField(task, TASK) : 'id';
    if (field !== null) return manifestIssue('backgroundTaskField', { id, field });
    return isRepeat(ids, id) ? manifestIssue('backgroundTaskDuplicate', { id }) : null;
  });
}

/** All that a person agrees to by enabling a task. Joined with NUL and hashed, it is the declaration's digest. */
export function canonicalScheduleDeclaration(
  task: Pick<PluginBackgroundTask, 'id' | 'scope' | 'intervalMinutes' | 'catchUp' | 'timeoutMs'>,
  operations: Iterable<string>,
  dependencies: Iterable<string> = [],
): string[] {
  const { id, scope, intervalMinutes, catchUp, timeoutMs = LIMITS.defaultTimeoutMs } = task;
  return [
    ['task', id],
    ['scope', scope],
    ['interval', `${intervalMinutes.min}:${intervalMinutes.suggested}:${intervalMinutes.max}`],
    ['catchUp', catchUp.mode === 'one' ? `one:${catchUp.maxLatenessMinutes}` : catchUp.mode],
    ['timeout', String(timeoutMs)],
    ['operations', ...[...new Set(operations)].sort()],
    ['dependencies', ...[...new Set(dependencies)].sort()],
  ].flat();
}
