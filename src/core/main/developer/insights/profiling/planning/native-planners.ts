/** The profilers that start the program which was built from a file. A tool is missed only where it could be used. */
import type { ProfilePreset, ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import type { LanguageLaunch } from '../../../run/language-profile-target/language-launch.ts';
import {
  ARTIFACT_EXTENSION,
  outputFile,
  pathArgument,
  type PlanCompanions,
  type PlanningFacts,
  presetOf,
  profileLabel,
  type ProfilingTarget,
  unavailable,
} from './plan-parts.ts';

/** Enough to tell functions apart. What perf records at its own rate takes it long to print. */
const PERF_SAMPLES_PER_SECOND = '499';
/** Without offsets, which would split one function into many frames. */
const PERF_FIELDS = 'comm,pid,time,event,ip,sym,dso';

/**
 * `inFolder` puts the launch's own `cwd` in place of the target's. The planners below write their
 * relative arguments for that same folder, so both must change together. `companions` is spread
 * last and could override `targetPath`.
 */
function launchPreset(
  profiler: ProfilerId,
  launch: LanguageLaunch,
  target: ProfilingTarget,
  [command, ...args]: readonly [string, ...string[]],
  companions: PlanCompanions = {},
): ProfilePreset {
  // The label and `targetPath` name what is started, such as `b/a.exe`, and not the source file
  // that was asked for.
  const label = profileLabel(profiler, launch.target);
  const inFolder = { ...target, cwd: launch.cwd };
  return presetOf(profiler, label, command, args, inFolder, { targetPath: launch.target, ...companions });
}

/**
 * The plan keeps the artifact's path relative to the workspace, while the program needs it
 * relative to its own folder: with `cwd` `b`, `out/a.etl` becomes `../out/a.etl`.
 */
function outputArgument(profiler: ProfilerId, launch: LanguageLaunch, target: ProfilingTarget): string {
  return pathArgument(outputFile(target, ARTIFACT_EXTENSION[profiler]), launch.cwd);
}

export function planDotnetTrace(facts: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  const { dotnetExecutable, dotnetTraceExecutable: tool, languageLaunch: launch } = facts;
  if (!dotnetExecutable) return unavailable('dotnet-trace', 'runtime-not-selected');
  // The optional chaining refuses a null launch too, which is why `launch` can be used without a
  // check from here on.
  if (launch?.language !== 'dotnet') return unavailable('dotnet-trace', 'target-unsupported');
  if (!tool) return unavailable('dotnet-trace', 'tool-missing');
  // The tool writes the converted profile beside its own trace, under the same stem.
  const trace = outputFile(target, '.nettrace');
  // The tool is given the name of the raw trace, while the plan's output is the `.speedscope.json`
  // of the same stem. A suffix added to only one of them would leave the plan looking for a file
  // that never appears.
  const collect = ['collect', '--format', 'Speedscope', '--output', pathArgument(trace, launch.cwd)];
  // Everything after `--` belongs to the program, so its options are not read as those of
  // dotnet-trace.
  return launchPreset('dotnet-trace', launch, target, [tool, ...collect, '--', launch.command, ...launch.args], {
    intermediatePaths: [trace],
  });
}

/**
 * There is no `tool-missing` here, because the recorder is part of the Java runtime itself.
 */
export function planJavaJfr(facts: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  const { javaExecutable, languageLaunch: launch } = facts;
  if (!javaExecutable) return unavailable('java-jfr', 'runtime-not-selected');
  if (launch?.language !== 'java') return unavailable('java-jfr', 'target-unsupported');
  // The JVM reads this only before the main class or `-jar`; put after `launch.args` it would
  // reach the program as an ordinary argument.
  const recording = `-XX:StartFlightRecording=filename=${outputArgument('java-jfr', launch, target)},settings=profile`;
  return launchPreset('java-jfr', launch, target, [launch.command, recording, ...launch.args]);
}

export function planAsyncProfiler(facts: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  const { javaExecutable, asyncProfilerLibrary: library, languageLaunch: launch, platform } = facts;
  if (!javaExecutable) return unavailable('async-profiler', 'runtime-not-selected');
  if (launch?.language !== 'java' || platform === 'win32') return unavailable('async-profiler', 'target-unsupported');
  if (!library) return unavailable('async-profiler', 'tool-missing');
  // Commas separate the agent's options. `collapsed` selects folded stacks as the output, which
  // the `.collapsed` extension of the artifact goes with.
  const agent = `-agentpath:${library}=start,event=cpu,collapsed,file=${outputArgument('async-profiler', launch, target)}`;
  return launchPreset('async-profiler', launch, target, [launch.command, agent, ...launch.args]);
}

export function planPerf(facts: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  const { perfExecutable: perf, languageLaunch: launch, platform } = facts;
  if (launch?.language !== 'native' || platform !== 'linux') return unavailable('perf', 'target-unsupported');
  if (!perf) return unavailable('perf', 'tool-missing');
  const recording = outputFile(target, '.perf.data');
  // One relative argument serves both for writing the recording and for reading it back, so both
  // steps need the same working folder. `intermediatePaths` keeps the form relative to the
  // workspace.
  const raw = pathArgument(recording, launch.cwd);
  const record = ['record', '-F', PERF_SAMPLES_PER_SECOND, '-g', '-o', raw];
  // Neither command names the `.perf.folded` artifact: `record` writes `.perf.data`, and `script`
  // prints its samples as text.
  return launchPreset('perf', launch, target, [perf, ...record, '--', launch.command, ...launch.args], {
    intermediatePaths: [recording],
    postprocess: { command: perf, args: ['script', '-i', raw, '-F', PERF_FIELDS] },
  });
}

export function planEtw(facts: PlanningFacts, target: ProfilingTarget): ProfilePreset {
  const { wprExecutable, languageLaunch: launch, platform, recordingInstance } = facts;
  if (launch?.language !== 'native' || platform !== 'win32') return unavailable('etw', 'target-unsupported');
  if (!wprExecutable) return unavailable('etw', 'tool-missing');
  // Named, so that stopping and cancelling never touch a recording of somebody else's.
  const instance = ['-instancename', recordingInstance];
  // The program starts without a wrapper, since the recorder runs beside it as separate commands.
  // Only the stop command names an output file; cancelling discards what was recorded.
  return launchPreset('etw', launch, target, [launch.command, ...launch.args], {
    recorder: {
      command: wprExecutable,
      startArgs: ['-start', 'CPU', '-filemode', ...instance],
      stopArgs: ['-stop', outputArgument('etw', launch, target), ...instance],
      cancelArgs: ['-cancel', ...instance],
    },
  });
}
