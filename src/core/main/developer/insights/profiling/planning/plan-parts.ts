/** What the planners of all profilers share. */
import { createHash } from 'node:crypto';
import { posix } from 'node:path';
import {
  isProfilePlan,
  MAX_PROFILE_LABEL_CHARS,
  type ProfilePlan,
  type ProfilePreset,
  PROFILER_ARTIFACT_FORMAT,
  type ProfilerId,
  type ProfileUnavailableReason,
  PROFILING_CONTRACT_VERSION,
} from '#contracts/shared/developer/profiling/plans.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import type { LanguageLaunch } from '../../../run/language-profile-target/language-launch.ts';
import type { ProfilingFacts } from '../contract.ts';
import type { ProfileLoader } from './project-loader.ts';

export interface ProfilingTarget {
  /** The file; for Go its package, relative to `cwd`. */
  readonly path: string;
  readonly cwd?: string;
  readonly outputDirectory: string;
  readonly artifactStem: string;
}

export interface PlanningFacts extends ProfilingFacts {
  readonly nodeLoader: ProfileLoader | null;
  readonly languageLaunch: LanguageLaunch | null;
}

export type Planner = (facts: PlanningFacts, target: ProfilingTarget) => ProfilePreset;
export type PlanCompanions = Pick<ProfilePlan, 'targetPath' | 'intermediatePaths' | 'postprocess' | 'recorder'>;

export const PROFILE_DIRECTORY = '.vorn/profiles';
/** No comma, "=" or "%": Java's options would take them for their own. */
const STEM = /^\w[\w.-]{0,95}$/;

export const ARTIFACT_EXTENSION: Readonly<Record<ProfilerId, string>> = {
  'py-spy': '.speedscope.json',
  'go-pprof': '.pprof',
  'node-cpu-prof': '.cpuprofile',
  'dotnet-trace': '.speedscope.json',
  'java-jfr': '.jfr',
  'async-profiler': '.collapsed',
  perf: '.perf.folded',
  etw: '.etl',
};

/** The stem follows from the path alone, so that a plan stays the same plan and finds its baseline again. */
export function targetOf(path: string): ProfilingTarget {
  const slashed = path.replaceAll('\\', '/');
  const name = posix.parse(slashed).name.replaceAll(/\W+/g, '_').slice(0, 64);
  const digest = createHash('sha256').update(slashed).digest('hex').slice(0, 8);
  return { path, outputDirectory: PROFILE_DIRECTORY, artifactStem: `${name || '_'}-${digest}` };
}

export function outputDirectoryOf(target: ProfilingTarget): string {
  return target.outputDirectory.replace(/[/\\]+$/, '');
}

/** A file beside the artifact, or the artifact itself. */
export function outputFile(target: ProfilingTarget, suffix: string): string {
  const directory = outputDirectoryOf(target);
  return `${directory && `${directory}/`}${target.artifactStem}${suffix}`;
}

export function artifactPath(target: ProfilingTarget, profiler: ProfilerId): string | null {
  const candidate = outputFile(target, ARTIFACT_EXTENSION[profiler]);
  return STEM.test(target.artifactStem) && isWorkspaceRelativePath(candidate) ? candidate : null;
}

/** A path of the workspace as the argument of a program that runs in `cwd`, which can't take it for an option. */
export function pathArgument(path: string, cwd = ''): string {
  const rooted = (each: string): string => `/${each.replaceAll('\\', '/')}`;
  const relative = cwd === '' ? path : posix.relative(rooted(cwd), rooted(path)) || posix.basename(path);
  return relative.startsWith('-') ? `./${relative}` : relative;
}

/** A target that is too long loses its beginning. */
export function profileLabel(prefix: string, target: string): string {
  const head = `${prefix} · `;
  const room = MAX_PROFILE_LABEL_CHARS - head.length;
  if (target.length <= room) return head + target;
  return `${head}…${target.slice(1 - room).replace(/^[\uDC00-\uDFFF]/, '')}`;
}

export function buildProfilePlan(
  profiler: ProfilerId,
  label: string,
  command: string,
  args: readonly string[],
  target: ProfilingTarget,
  companions: PlanCompanions = {},
): ProfilePlan | null {
  const plan = {
    contractVersion: PROFILING_CONTRACT_VERSION,
    profiler,
    label,
    command,
    args: [...args],
    cwd: target.cwd ?? '',
    outputPath: artifactPath(target, profiler),
    format: PROFILER_ARTIFACT_FORMAT[profiler],
    ...companions,
  };
  return isProfilePlan(plan) ? plan : null;
}

export function unavailable(profiler: ProfilerId, reason: ProfileUnavailableReason): ProfilePreset {
  return { profiler, state: 'unavailable', reason };
}

export function presetOf(...parts: Parameters<typeof buildProfilePlan>): ProfilePreset {
  const [profiler] = parts;
  const plan = buildProfilePlan(...parts);
  return plan ? { profiler, state: 'available', plan } : unavailable(profiler, 'target-unsupported');
}
