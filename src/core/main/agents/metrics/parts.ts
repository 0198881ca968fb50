/** The parts of a metric summary, each from the observations that it rests on. */
import {
  INTERACTION_KINDS,
  type ExecutionMeasurement,
  type ExecutionMetricSummary,
  type InteractionKind,
} from '#contracts/shared/ai-tasks/metrics.ts';
import { available, dedupeMeasurements, isUsable, safeAdd, timeOf, unavailable } from './figures.ts';

export interface MeteredAttempt {
  readonly id: string;
  readonly taskId: string;
  readonly startedAt: string;
  /** Null while it runs. */
  readonly endedAt: string | null;
}

type Measurements = readonly ExecutionMeasurement[];

/**
 * Filtering comes first because totals are told apart by their source alone: a source that reports
 * both tokens and time would otherwise lose one to the other.
 */
function ofKind(measurements: Measurements, kind: ExecutionMeasurement['kind']): ExecutionMeasurement[] {
  return dedupeMeasurements(measurements.filter((measurement) => measurement.kind === kind));
}

const sourcesOf = (measurements: Measurements): string[] => measurements.map(({ sourceId }) => sourceId);
/**
 * Also true for an empty list, so callers have to treat "nothing measured" on their own.
 */
const areReported = (measurements: Measurements): boolean =>
  measurements.every(({ provenance }) => provenance === 'provider-reported');

/**
 * Elapsed time spans from the first start to the latest end, while the wall total adds up each
 * attempt's own span. Attempts from second 0 to 10 and from 5 to 20 give 20 s elapsed and 25 s in
 * total.
 */
export function durationSummary(
  attempts: readonly MeteredAttempt[],
  measurements: Measurements,
  now: string,
): ExecutionMetricSummary['duration'] {
  const unit = 'milliseconds';
  // An unreadable time becomes an empty list, which flatMap drops; a time of 0 stays, since `??`
  // replaces only null and undefined.
  const starts = attempts.flatMap(({ startedAt }) => timeOf(startedAt) ?? []);
  if (starts.length === 0) {
    return {
      taskElapsedMs: unavailable(unit, 'attempt_timestamps_unavailable'),
      attemptsWallTotalMs: unavailable(unit, 'attempt_timestamps_unavailable'),
      activeRuntimeMs: unavailable(unit, 'active_time_unavailable'),
    };
  }
  // Looked at only now, so a summary without readable attempts does not need a valid present.
  const present = timeOf(now);
  if (present === null) throw new Error('execution metrics require an exact current timestamp');

  // Reduced pair by pair, as spreading a very long list into one call could exceed the number of
  // arguments it takes.
  const earliest = starts.reduce((first, start) => Math.min(first, start), Infinity);
  let latest = earliest;
  let wall: number | null = 0;
  for (const { startedAt, endedAt } of attempts) {
    const start = timeOf(startedAt);
    const end = endedAt === null ? present : timeOf(endedAt);
    // Such an attempt adds no time, but its readable start has already gone into `earliest`.
    if (start === null || end === null || end < start) continue;
    wall = safeAdd(wall, end - start);
    if (wall === null) break;
    latest = Math.max(latest, end);
  }
  const sources = attempts.map(({ id }) => `attempt:${id}`);
  return {
    taskElapsedMs: available(unit, latest - earliest, 'host-observed', sources),
    attemptsWallTotalMs:
      wall === null ? unavailable(unit, 'duration_metric_overflow') : available(unit, wall, 'host-observed', sources),
    activeRuntimeMs: activeRuntime(ofKind(measurements, 'duration')),
  };
}

/**
 * Nothing measured is unavailable and not 0. A single measurement that the provider did not report
 * makes the whole sum 'host-observed'.
 */
function activeRuntime(measured: Measurements): ExecutionMetricSummary['duration']['activeRuntimeMs'] {
  if (measured.length === 0) return unavailable('milliseconds', 'active_time_unavailable');
  const total = measured.reduce<number | null>((sum, { value }) => safeAdd(sum, value), 0);
  if (total === null) return unavailable('milliseconds', 'duration_metric_overflow');
  const provenance = areReported(measured) ? 'provider-reported' : 'host-observed';
  return available('milliseconds', total, provenance, sourcesOf(measured));
}

const TOKEN_COMPONENTS = ['input', 'output', 'cache-read', 'cache-write'] as const;

export function tokenSummary(measurements: Measurements): ExecutionMetricSummary['tokens'] {
  const measured = ofKind(measurements, 'tokens');
  // Three states for each name: absent if nobody reported it, null once its sum grew too large,
  // and otherwise the sum.
  const sums = new Map<string, number | null>();
  for (const { name, value } of measured.flatMap(({ components }) => components)) {
    // A null has to stay null: falling back to 0 without asking `has` would start an overflowed
    // sum afresh. Unknown names are skipped, so they never reach the total either.
    if (TOKEN_COMPONENTS.some((known) => known === name))
      sums.set(name, safeAdd(sums.get(name) ?? (sums.has(name) ? null : 0), value));
  }
  const provenance = areReported(measured) ? 'provider-reported' : 'estimated';
  // Names the sources of all token measurements, even of those that did not report this component.
  const figure = (sum: number | null) =>
    sum === null
      ? unavailable('tokens', 'token_metric_overflow')
      : available('tokens', sum, provenance, sourcesOf(measured));
  const component = (name: (typeof TOKEN_COMPONENTS)[number]) => {
    const sum = sums.get(name);
    return sum === undefined ? unavailable('tokens', `${name.replace('-', '_')}_tokens_unavailable`) : figure(sum);
  };
  // The total needs input and output; cache figures are added if they are there. A sum that
  // overflowed is null and passes through safeAdd, so the total then reports the overflow too.
  const isCounted = sums.has('input') && sums.has('output');
  return {
    input: component('input'),
    output: component('output'),
    cacheRead: component('cache-read'),
    cacheWrite: component('cache-write'),
    total: isCounted
      ? figure([...sums.values()].reduce(safeAdd, 0))
      : unavailable('tokens', 'total_tokens_unavailable'),
  };
}

function isInteractionKind(name: string): name is InteractionKind {
  return INTERACTION_KINDS.some((kind) => kind === name);
}

export function interactionSummary(
  measurements: Measurements,
  isObserved: boolean,
): ExecutionMetricSummary['interactions'] {
  const counts: Record<InteractionKind, number> = { permission: 0, clarification: 0, other: 0 };
  // One entry for each request, the last in the given order. dedupeMeasurements would not do here:
  // it keeps each revision of a piece, so a request that was pending and then allowed would count
  // twice.
  const latest = new Map<string, ExecutionMeasurement>();
  for (const measurement of measurements) {
    if (measurement.kind === 'interaction' && isUsable(measurement)) latest.set(measurement.sourceId, measurement);
  }
  for (const { components, value } of latest.values()) {
    // The first component with a known kind decides; without one, the measurement's own value
    // counts as 'other'. Plain addition will do, because `available` refuses a count that is no
    // safe integer.
    const named = components.find(({ name }) => isInteractionKind(name));
    if (named && isInteractionKind(named.name)) counts[named.name] += named.value;
    else counts.other += value ?? 0;
  }
  // A count of 0 needs a source as well, and with no request seen it is the ledger that tells of
  // none.
  const sources = latest.size > 0 ? [...latest.keys()] : ['task-ledger'];
  const figure = (count: number) =>
    isObserved
      ? available('count', count, 'host-observed', sources)
      : unavailable('count', 'interaction_observation_unavailable');
  return {
    total: figure(counts.permission + counts.clarification + counts.other),
    permission: figure(counts.permission),
    clarification: figure(counts.clarification),
    other: figure(counts.other),
  };
}

export interface LineHunk {
  readonly removed: number;
  readonly added: number;
}

export interface MeteredChangeSet {
  readonly id: string;
  readonly taskId: string;
  readonly baselineId: string | null;
  readonly resultId: string | null;
  readonly files: number | null;
  /**
   * Left out, it means that no lines changed, not that the lines are unknown.
   */
  readonly hunks?: readonly LineHunk[];
  readonly final: boolean;
}

export interface LineChanges {
  readonly added: number;
  readonly changed: number;
  readonly deleted: number;
}

/** A removed and an added line of one hunk are one changed line. Null for counts that are none. */
export function lineChangeStats(hunks: readonly LineHunk[] = []): LineChanges | null {
  let added: number | null = 0;
  let changed: number | null = 0;
  let deleted: number | null = 0;
  for (const hunk of hunks) {
    // Also turns away NaN and fractions. One bad hunk voids the whole result, since the rest would
    // look like the full count.
    if (![hunk.removed, hunk.added].every((count) => Number.isSafeInteger(count) && count >= 0)) return null;
    // With 3 removed and 5 added, 3 are paired as changed, 0 remain deleted and 2 remain added.
    const paired = Math.min(hunk.removed, hunk.added);
    changed = safeAdd(changed, paired);
    deleted = safeAdd(deleted, hunk.removed - paired);
    added = safeAdd(added, hunk.added - paired);
  }
  return added === null || changed === null || deleted === null ? null : { added, changed, deleted };
}

/** A measured change is already told apart into changed, deleted and added lines. */
function measuredChangeSets(measurements: Measurements): MeteredChangeSet[] {
  return ofKind(measurements, 'changes').flatMap(({ taskId, change }) => {
    if (!change?.final) return [];
    const { artifactId, baselineId, resultId, files, added, changed, deleted, final } = change;
    // Shaped so that lineChangeStats gives back the same three numbers: equal counts pair up
    // completely, and a one-sided hunk has nothing to pair with. Changed 3, deleted 1 and added 2
    // come out as just that.
    const hunks = [
      { removed: changed, added: changed },
      { removed: deleted, added: 0 },
      { removed: 0, added },
    ];
    return [{ id: artifactId, taskId, baselineId, resultId, files, hunks, final }];
  });
}

/** `given` are the final change sets of the counted tasks. */
export function changeSummary(
  given: readonly MeteredChangeSet[],
  measurements: Measurements,
): ExecutionMetricSummary['changes'] {
  // Exactly one set may remain, given and measured ones taken together. Two may describe the same
  // lines, so they are neither added up nor chosen between.
  const [only, ...others] = [...given, ...measuredChangeSets(measurements)];
  const lines = only && lineChangeStats(only.hunks);
  const missing = (reason: string) => ({
    added: unavailable('lines', reason),
    changed: unavailable('lines', reason),
    deleted: unavailable('lines', reason),
    files: unavailable('files', reason),
    baselineId: null,
    resultId: null,
  });
  // Asked before the lines, which are undefined without a set and would otherwise be reported as
  // an overflow.
  if (!only || others.length > 0) return missing('change_attribution_unavailable');
  if (!lines) return missing('change_metric_invalid_or_overflow');
  const { baselineId, resultId, files } = only;
  // Line counts mean something only between two known states, so without both ids or a proper
  // number of files even good counts are withheld.
  if (!baselineId || !resultId || !Number.isSafeInteger(files) || files! < 0) {
    return missing('change_attribution_unavailable');
  }
  const source = [`change-set:${only.id}`];
  return {
    added: available('lines', lines.added, 'host-observed', source),
    changed: available('lines', lines.changed, 'host-observed', source),
    deleted: available('lines', lines.deleted, 'host-observed', source),
    files: available('files', files, 'host-observed', source),
    baselineId,
    resultId,
  };
}
