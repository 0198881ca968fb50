/*
 * Works out, for one requested file, what each known profiler would run. `profilingPresetsFor`
 * first gathers what needs the disk: the Go module, a TypeScript loader and the language's launch.
 * It then hands these facts to synchronous planners picked from a table. Cancellation is checked
 * between the slow steps.
 */
import path from 'node:path';
import { type ProfilePreset, PROFILER_IDS, type ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import { isNotFound } from '../../../../filesystem/file-errors.ts';
import { openAuthorizedReadFileExact } from '../../../../filesystem/reads/authorized-open.ts';
import type { ProfilePlanningPorts, ProfilingFacts } from '../contract.ts';
import { planAsyncProfiler, planDotnetTrace, planEtw, planJavaJfr, planPerf } from './native-planners.ts';
import { type Planner, type PlanningFacts, type ProfilingTarget, targetOf } from './plan-parts.ts';
import { projectProfileLoader } from './project-loader.ts';
import { NEEDS_LOADER, planGoPprof, planNodeCpuProf, planPySpy } from './source-planners.ts';

/**
 * The `Record` type makes a new profiler id fail to compile until it has a planner here.
 */
const PLANNERS: Readonly<Record<ProfilerId, Planner>> = {
  'py-spy': planPySpy,
  'go-pprof': planGoPprof,
  'node-cpu-prof': planNodeCpuProf,
  'dotnet-trace': planDotnetTrace,
  'java-jfr': planJavaJfr,
  'async-profiler': planAsyncProfiler,
  perf: planPerf,
  etw: planEtw,
};

export function planProfilingPreset(
  profiler: ProfilerId,
  facts: PlanningFacts,
  target: ProfilingTarget,
): ProfilePreset {
  return PLANNERS[profiler](facts, target);
}

/** The package of a Go file within its nearest module; null for any other file. */
export async function goProfilingTarget(
  ports: ProfilePlanningPorts,
  root: string,
  requestedTarget: string,
  signal?: AbortSignal,
): Promise<ProfilingTarget | null> {
  if (!/\.go$/i.test(requestedTarget)) return null;
  const directories = requestedTarget.split(/[/\\]/).slice(0, -1);
  // Goes from the file's folder up to the root: for `a/b/m.go` it tries `a/b`, then `a`, then the
  // root at depth 0. A module found in `a` gives `cwd` `a` and path `b`.
  for (let depth = directories.length; depth >= 0; depth -= 1) {
    // Stands outside the `try`, whose `catch` would turn a cancellation into null.
    signal?.throwIfAborted();
    const cwd = directories.slice(0, depth).join('/');
    try {
      const moduleFile = path.join(root, cwd, 'go.mod');
      const { handle } = await openAuthorizedReadFileExact(moduleFile, (each) => ports.authorizeWithin(each, root));
      await handle.close();
      // The stem comes from the whole requested path, so two files of one package keep separate
      // artifacts. `path` must follow the spread to replace the file with its package.
      return { ...targetOf(requestedTarget), cwd, path: directories.slice(depth).join('/') };
    } catch (error) {
      // Only a missing `go.mod` lets the search go on. One that can't be opened ends it, because a
      // module further up would be the wrong one.
      if (!isNotFound(error)) return null;
    }
  }
  return null;
}

/** For each profiler its plan for the target, or why it has none. Runs and writes nothing; fails only when cancelled. */
export async function profilingPresetsFor(
  ports: ProfilePlanningPorts,
  root: string,
  facts: ProfilingFacts,
  requestedTarget: string,
  signal?: AbortSignal,
): Promise<ProfilePreset[]> {
  const target = targetOf(requestedTarget);
  // The Go planner refuses a path that climbs, after it has asked for its toolchain.
  const goTarget = (await goProfilingTarget(ports, root, requestedTarget, signal)) ?? {
    ...target,
    path: '../unsupported',
  };
  signal?.throwIfAborted();
  const nodeLoader = NEEDS_LOADER.test(requestedTarget)
    ? await projectProfileLoader(root, (candidate) => ports.authorizeWithin(candidate, root))
    : null;
  // Without this port the launch is null, and the profilers that need one report themselves
  // unavailable.
  const languageLaunch = (await ports.languageProfileTarget?.(root, requestedTarget, facts)) ?? null;
  signal?.throwIfAborted();
  const enriched = { ...facts, nodeLoader, languageLaunch };
  return PROFILER_IDS.map((id) => planProfilingPreset(id, enriched, id === 'go-pprof' ? goTarget : target));
}
