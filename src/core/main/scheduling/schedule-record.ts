/** One enabled background schedule, as it is kept and planned. */
import { isPluginScheduleOutcome, type PluginScheduleOutcome } from '#contracts/plugin-api/schedules/runs.ts';
import { backgroundCatchUp, type PluginBackgroundTask } from '#contracts/plugin-api/schedules/tasks.ts';
import {
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Test,
} from '#contracts/shared/records/shapes.ts';
import { isStateKey } from '../workspace/store/state-directory.ts';
import { validScheduleTiming, type ScheduleTiming } from './calendar-timing.ts';
import { PLUGIN_SCHEDULE_LIMITS, PLUGIN_SCHEDULE_SCHEMA_VERSION } from './limits.ts';

export type ScheduleCatchUp = PluginBackgroundTask['catchUp'];

export type PluginScheduleState = 'scheduled' | 'pending' | 'running' | 'paused' | 'unavailable' | 'disabled';

/** Occurrence n is the n-th due moment after the anchor; ordinal 0 means none. */
export interface ScheduleAnchor {
  readonly anchorMs: number;
  readonly intervalMinutes: number;
  readonly lastSettledOrdinal: number;
}

/** What planning reads of a schedule. */
export interface PlannedSchedule extends ScheduleAnchor {
  readonly catchUp: ScheduleCatchUp;
  /** Absent for a schedule that runs at intervals. */
  readonly timing?: ScheduleTiming;
}

/** What the end of a run changes. */
export interface SettledSchedule extends PlannedSchedule {
  readonly lastSettledAtMs: number | null;
  readonly lastOutcome: PluginScheduleOutcome | null;
  readonly lastOutcomeCode: string | null;
  readonly failureStreak: number;
  /** A change made during a run; it holds once the run has ended. */
  readonly pendingConfig: { readonly intervalMinutes: number; readonly catchUp: ScheduleCatchUp } | null;
  readonly state: PluginScheduleState;
  /** An occurrence was cut off and is still owed. */
  readonly pending: boolean;
  readonly pauseCode: string | null;
  readonly scheduleGeneration: number;
  readonly revision: string;
}

/** There is one for each declared task, root or project, and digest of the declaration. */
export interface PluginScheduleRecord extends SettledSchedule {
  readonly schemaVersion: number;
  readonly key: string;
  readonly installationId: string;
  readonly pluginId: string;
  readonly taskId: string;
  readonly declarationDigest: string;
  readonly rootGrantId: string | null;
  readonly projectKey: string | null;
  /** By this the plugin tells its schedules apart. */
  readonly scopeKey: string;
  readonly timeoutMs: number;
  readonly operations: readonly string[];
  readonly consentGeneration: number;
  /** The process that runs it. */
  readonly instance?: string;
}

const name = text(1, 1024);
const moment = wholeNumber(Number.MIN_SAFE_INTEGER);
const interval = wholeNumber(1);
const generation = wholeNumber();

export const isPluginScheduleRecord: Test<PluginScheduleRecord> = shape({
  schemaVersion: oneOf(PLUGIN_SCHEDULE_SCHEMA_VERSION),
  key: name,
  installationId: name,
  pluginId: name,
  taskId: name,
  declarationDigest: name,
  rootGrantId: nullable(name),
  projectKey: nullable(isStateKey),
  scopeKey: name,
  state: oneOf('scheduled', 'pending', 'running', 'paused', 'unavailable', 'disabled'),
  intervalMinutes: interval,
  catchUp: backgroundCatchUp,
  timeoutMs: wholeNumber(1),
  operations: listOf(name, 0, PLUGIN_SCHEDULE_LIMITS.maxOperations),
  timing: optional(validScheduleTiming),
  anchorMs: moment,
  lastSettledOrdinal: generation,
  lastSettledAtMs: nullable(moment),
  lastOutcome: nullable(isPluginScheduleOutcome),
  lastOutcomeCode: nullable(name),
  failureStreak: generation,
  pendingConfig: nullable(shape({ intervalMinutes: interval, catchUp: backgroundCatchUp })),
  scheduleGeneration: generation,
  consentGeneration: generation,
  pending: (value: unknown): value is boolean => typeof value === 'boolean',
  pauseCode: nullable(name),
  revision: name,
  instance: optional(name),
});
