/** What a profile run is made of: one exact launch, the artifact that it must leave, and the steps around it. */
import {
  type Check,
  guardOf,
  having,
  isPlainRecord,
  list,
  oneOf,
  optional,
  record,
  text,
} from '../../channels/checks.ts';
import { isExactArgToken } from '../launch-rules.ts';
import { MAX_RUN_ARGS } from '../run-limits.ts';
import { workspaceRelativePath } from '../workspace-relative-path.ts';

export const PROFILING_CONTRACT_VERSION = 1;
export const MAX_PROFILE_LABEL_CHARS = 256;
/**
 * Doesn't count the artifact itself, which has its own member.
 */
const MAX_INTERMEDIATE_PATHS = 4;
const MAX_TOOL_PATH_CHARS = 2048;

/**
 * The ids, their type and the accepted formats all derive from this table, so a new profiler
 * starts here. Two profilers share "speedscope", so a format alone doesn't tell which profiler
 * wrote it.
 */
export const PROFILER_ARTIFACT_FORMAT = Object.freeze({
  'py-spy': 'speedscope',
  'go-pprof': 'pprof',
  'node-cpu-prof': 'cpuprofile',
  'dotnet-trace': 'speedscope',
  'java-jfr': 'jfr',
  'async-profiler': 'collapsed',
  perf: 'perf-script',
  etw: 'etl',
} as const);
export type ProfilerId = keyof typeof PROFILER_ARTIFACT_FORMAT;
export type ProfileArtifactFormat = (typeof PROFILER_ARTIFACT_FORMAT)[ProfilerId];
/** As people know them. */
export const PROFILER_NAMES: Readonly<Record<ProfilerId, string>> = {
  'py-spy': 'py-spy',
  'go-pprof': 'pprof (Go)',
  'node-cpu-prof': 'Node.js',
  'dotnet-trace': 'dotnet-trace',
  'java-jfr': 'Java Flight Recorder',
  'async-profiler': 'async-profiler',
  perf: 'perf',
  etw: 'Event Tracing for Windows',
};
/**
 * Object.keys is typed as plain strings, hence the cast. The order is that of the table.
 */
export const PROFILER_IDS = Object.freeze(Object.keys(PROFILER_ARTIFACT_FORMAT) as ProfilerId[]);

export const PROFILE_UNAVAILABLE_REASONS = ['tool-missing', 'runtime-not-selected', 'target-unsupported'] as const;
export type ProfileUnavailableReason = (typeof PROFILE_UNAVAILABLE_REASONS)[number];

/** Its members stand in the order in which a plan is serialised. */
export interface ProfilePlan {
  readonly contractVersion: typeof PROFILING_CONTRACT_VERSION;
  readonly profiler: ProfilerId;
  readonly label: string;
  readonly command: string;
  readonly args: readonly string[];
  /** Empty for the workspace's root. */
  readonly cwd: string;
  /**
   * Unlike `cwd` it can't be empty, and it may not reappear among the intermediate paths.
   */
  readonly outputPath: string;
  readonly format: ProfileArtifactFormat;
  readonly targetPath?: string;
  /** Files that the steps write before the artifact. */
  readonly intermediatePaths?: readonly string[];
  /** Runs after a successful launch; its standard output becomes the artifact. */
  readonly postprocess?: { readonly command: string; readonly args: readonly string[] };
  /** Is started before the launch, stopped after it, and cancelled when the run ends early. */
  readonly recorder?: {
    readonly command: string;
    readonly startArgs: readonly string[];
    readonly stopArgs: readonly string[];
    readonly cancelArgs: readonly string[];
  };
}

export interface AvailableProfilePreset {
  readonly profiler: ProfilerId;
  readonly state: 'available';
  readonly plan: ProfilePlan;
}

export interface UnavailableProfilePreset {
  readonly profiler: ProfilerId;
  readonly state: 'unavailable';
  readonly reason: ProfileUnavailableReason;
}

export type ProfilePreset = AvailableProfilePreset | UnavailableProfilePreset;
/**
 * Only a preset that can run carries a token; a run request sends back a token and a preset id
 * instead of the plan.
 */
export type RunnableProfilePreset = AvailableProfilePreset & { readonly runToken: string };
export type PreparedProfilePreset = RunnableProfilePreset | UnavailableProfilePreset;

export interface ProfileRunRequest {
  readonly workspaceRoot: string;
  readonly presetId: ProfilerId;
  readonly target: string;
  readonly runToken: string;
}

export const PROFILER_TOOL_KEYS = [
  'pySpyExecutable',
  'dotnetTraceExecutable',
  'asyncProfilerLibrary',
  'perfExecutable',
  'wprExecutable',
] as const;
export type DeveloperProfilerSelections = { readonly [Key in (typeof PROFILER_TOOL_KEYS)[number]]?: string };

/** On either kind of system: the setting is checked where the platform isn't known. */
export const ABSOLUTE_EXECUTABLE_PATH = /^(?:\/|[A-Za-z]:[\\/]|\\\\)/;

export const profilerId: Check<ProfilerId> = oneOf(...PROFILER_IDS);
export const profileWorkspaceRoot = text({ max: 4096 });
const runToken = text({ min: 1, max: 128 });
const unavailableReason = oneOf(...PROFILE_UNAVAILABLE_REASONS);
/**
 * Lets an empty string through, since a process may be given an empty argument.
 */
const argument: Check<string> = (value, field) => (isExactArgToken(value) ? null : `${field} must be one argument`);
/**
 * The same rule as for an argument, except that a program has to have a name.
 */
const command = having(argument, (name) => name !== '', 'must not be empty');
const args = list(argument, MAX_RUN_ARGS);
/**
 * Empty stands for the workspace's root and is let through first; other values must pass as
 * relative paths, which "." does not.
 */
const folder: Check<string> = (value, field) => (value === '' ? null : workspaceRelativePath(value, field));

/**
 * Compares members with each other, which the record check can't do.
 */
function holdsTogether({ profiler, format, outputPath, intermediatePaths = [] }: ProfilePlan): boolean {
  // With 'out' and ['a', 'a'] the set has 2 entries where 3 are needed, so the plan fails. Without
  // intermediate paths it is 1 against 1. Paths are compared as text, so two spellings of one file
  // count as two.
  const isEachPathItsOwn = new Set([outputPath, ...intermediatePaths]).size === intermediatePaths.length + 1;
  return isEachPathItsOwn && format === PROFILER_ARTIFACT_FORMAT[profiler];
}

/**
 * The record refuses unknown members, so a new member of ProfilePlan has to be added here before a
 * plan that has it can pass.
 */
const plan: Check<ProfilePlan> = having(
  record({
    contractVersion: oneOf(PROFILING_CONTRACT_VERSION),
    profiler: profilerId,
    label: text({ min: 1, max: MAX_PROFILE_LABEL_CHARS }),
    command,
    args,
    cwd: folder,
    outputPath: workspaceRelativePath,
    format: oneOf(...Object.values(PROFILER_ARTIFACT_FORMAT)),
    targetPath: optional(workspaceRelativePath),
    intermediatePaths: optional(list(workspaceRelativePath, MAX_INTERMEDIATE_PATHS)),
    postprocess: optional(record({ command, args })),
    recorder: optional(record({ command, startArgs: args, stopArgs: args, cancelArgs: args })),
  }),
  holdsTogether,
  'names a file twice, or a format of another profiler',
);

export const profileRunRequest: Check<ProfileRunRequest> = record({
  workspaceRoot: profileWorkspaceRoot,
  presetId: profilerId,
  target: workspaceRelativePath,
  runToken,
});

/**
 * Refuses without saying why; a caller that needs the message uses a check such as
 * profileRunRequest.
 */
export const isProfilePlan = guardOf<ProfilePlan>(plan);
export const isProfileRunRequestWire = guardOf<ProfileRunRequest>(profileRunRequest);

const isRunnable = guardOf(record({ profiler: profilerId, state: oneOf('available'), plan, runToken }));
const isUnavailable = guardOf(record({ profiler: profilerId, state: oneOf('unavailable'), reason: unavailableReason }));

/**
 * Tells the two forms apart by their `state`. The runnable form names its profiler twice, on the
 * preset and inside its plan, and both must be the same.
 */
export function isPreparedProfilePresetWire(value: unknown): value is PreparedProfilePreset {
  return isRunnable(value) ? value.plan.profiler === value.profiler : isUnavailable(value);
}

/**
 * A known key may be present with the value undefined, which counts as not set. One unknown key or
 * one relative path refuses the whole record.
 */
export function isDeveloperProfilerSelections(value: unknown): value is DeveloperProfilerSelections {
  const isTool = (path: unknown): boolean =>
    typeof path === 'string' &&
    path.length <= MAX_TOOL_PATH_CHARS &&
    !path.includes('\0') &&
    ABSOLUTE_EXECUTABLE_PATH.test(path);
  return (
    isPlainRecord(value) &&
    Object.entries(value).every(
      ([key, path]) => PROFILER_TOOL_KEYS.some((known) => known === key) && (path === undefined || isTool(path)),
    )
  );
}

/**
 * Writes a plan as text in a fixed order, so the order of an object's own members makes no
 * difference. A member that is left out here doesn't count in sameProfilePlan, so a new one must
 * be added.
 */
function comparable(each: ProfilePlan): string {
  const { postprocess, recorder } = each;
  // Nested arrays keep the boundaries between arguments: ['a b'] and ['a', 'b'] give different
  // text. A missing target becomes null, which no path equals, while missing intermediate paths
  // become the same empty list as given empty ones.
  return JSON.stringify([
    [each.contractVersion, each.profiler, each.label, each.command, each.cwd, each.outputPath, each.format],
    [each.args, each.targetPath ?? null, each.intermediatePaths ?? []],
    postprocess ? [postprocess.command, postprocess.args] : null,
    recorder ? [recorder.command, recorder.startArgs, recorder.stopArgs, recorder.cancelArgs] : null,
  ]);
}

/** Whether the plan that the person confirmed is still the plan. */
export function sameProfilePlan(left: ProfilePlan, right: ProfilePlan): boolean {
  // Exact equality: even a changed label or swapped arguments make it another plan.
  return comparable(left) === comparable(right);
}

/**
 * Leaves a token bare only if it consists of plain characters. The backslash is among them, so
 * C:\perf.exe stays as it is, while a path with a space is quoted and has its backslashes doubled.
 * An empty token becomes "" and remains visible, and a line break becomes \n, so one token can't
 * pass for two lines.
 */
function shownToken(token: string): string {
  return /^[\w./:\\=@%+,-]+$/.test(token) ? token : JSON.stringify(token);
}

/** Every command line of a plan, for a person to read. No shell takes this text. */
export function profileCommandPreview(shown: ProfilePlan): string {
  // Each token is quoted by itself before joining, so a bare space always separates two tokens.
  const line = (program: string, values: readonly string[]): string => [program, ...values].map(shownToken).join(' ');
  const { recorder, postprocess } = shown;
  const launch = line(shown.command, shown.args);
  // The lines follow the order of a run: start, launch, stop. The cancel command comes after them
  // with a mark, because it belongs to a run that ends early.
  const lines = recorder
    ? [
        line(recorder.command, recorder.startArgs),
        launch,
        line(recorder.command, recorder.stopArgs),
        `${line(recorder.command, recorder.cancelArgs)} (cleanup)`,
      ]
    : [launch];
  // The arrow shows where the standard output goes; it isn't an argument. The path is quoted like
  // a token: conv → "out/a b.pprof".
  if (postprocess) lines.push(`${line(postprocess.command, postprocess.args)} → ${shownToken(shown.outputPath)}`);
  return lines.join('\n');
}
