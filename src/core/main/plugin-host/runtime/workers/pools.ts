/** How pools are made: the usual bounds, the restricted process, and a package's codec as a runner. */
import {
  MAX_PLUGIN_UTILITY_DEADLINE_MS,
  PLUGIN_UTILITY_OPERATIONS,
  utilityRefusal,
  type UtilityRunner,
} from '#contracts/plugin-api/utility/protocol.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import { HOST_CODEC_DEADLINE_MS } from '../../services/limits.ts';
import type { CapturedUtilityProgram, SpawnUtility, UtilityPoolOptions } from './contract.ts';
import { PluginUtilityProcessPool } from './pool.ts';

/** These have programs and pools of their own. */
const SERVED_ELSEWHERE = /^(?:config-target\.|native-output\.|image\.decode|image\.render|stage\.|blob\.|pdf\.)/;

/**
 * Only `fork` is asked of the shell, so a caller can pass a plain object with that one function,
 * as the projector's process test does.
 */
export function forkUtilityWorker(shell: Pick<Shell, 'fork'>): SpawnUtility {
  return (script, serviceName) => shell.fork(script, { serviceName });
}

/**
 * An operation list given by the caller is used as it stands. Without one, the pool allows every
 * known operation except those that `SERVED_ELSEWHERE` matches by the start of their name.
 */
export function createPluginUtilityProcessPool(options: UtilityPoolOptions): PluginUtilityProcessPool {
  // A missing, NaN or infinite number gives the usual one, and a fraction is rounded down before
  // the lower bound applies. So 0.5 for `maxProcesses` becomes 0 and then 1, while 0 for
  // `maxQueuedTasks` stays 0.
  const atLeast = (least: number, given: number | undefined, usual: number): number =>
    Math.max(least, Number.isFinite(given) ? Math.floor(given!) : usual);
  // The task deadline is the one number bounded on both sides: 0 is raised to 1, and anything
  // above `MAX_PLUGIN_UTILITY_DEADLINE_MS` is cut down to it.
  return new PluginUtilityProcessPool({
    allowedOperations:
      options.allowedOperations ?? PLUGIN_UTILITY_OPERATIONS.filter((name) => !SERVED_ELSEWHERE.test(name)),
    maxProcesses: atLeast(1, options.maxProcesses, 2),
    maxTasksPerProcess: atLeast(1, options.maxTasksPerProcess, 2),
    maxQueuedTasks: atLeast(0, options.maxQueuedTasks, 16),
    taskDeadlineMs: Math.min(MAX_PLUGIN_UTILITY_DEADLINE_MS, atLeast(1, options.taskDeadlineMs, 10_000)),
    restartWindowMs: atLeast(1, options.restartWindowMs, 30_000),
    maxStartsPerWindow: atLeast(1, options.maxStartsPerWindow, 4),
    retireAfterEachTask: options.retireAfterEachTask ?? false,
    script: options.script,
    serviceName: options.serviceName ?? 'vorn-plugin-utility',
    spawn: options.spawn,
    onDiagnostic: options.onDiagnostic ?? (() => {}),
  });
}

/**
 * Taken from the function below, so that what it needs of the packages is declared in one place.
 */
type UtilityPackages = Parameters<typeof capturePluginUtilityCodec>[1];

/** The pool for the codecs of provider packages. Each task gets a process of its own, since it may read credentials. */
export function createPluginHostSourceParser(
  plugins: UtilityPackages & {
    bindProductConfigCodecFor(codecFor: (pluginId: string, codecId: string) => UtilityRunner): void;
  },
  ports: Pick<UtilityPoolOptions, 'script' | 'spawn' | 'onDiagnostic'>,
): PluginUtilityProcessPool {
  // The ports are spread first, so the fixed bounds after them win. `maxTasksPerProcess` and
  // `retireAfterEachTask` belong together: the one keeps two tasks from sharing a process at the
  // same time, the other from sharing it one after the other.
  const pool = createPluginUtilityProcessPool({
    ...ports,
    maxProcesses: 2,
    maxTasksPerProcess: 1,
    maxQueuedTasks: 16,
    taskDeadlineMs: HOST_CODEC_DEADLINE_MS,
    retireAfterEachTask: true,
  });
  // Binding captures no codec yet. It hands over a function that makes runners on this pool, and a
  // package is looked up only when such a runner runs.
  plugins.bindProductConfigCodecFor((pluginId, codecId) => capturePluginUtilityCodec(pool, plugins, pluginId, codecId));
  return pool;
}

/** Each run captures the codec afresh, so the runner may be kept over an update of its package. */
export function capturePluginUtilityCodec(
  pool: Pick<PluginUtilityProcessPool, 'runCaptured'>,
  packages: { captureHostCodec(pluginId: string, codecId: string): CapturedUtilityProgram | null | undefined },
  pluginId: string,
  codecId: string,
): UtilityRunner {
  // One refusal answers all three failures: no captured program, a capture that throws, and a pool
  // that throws. Callers cannot tell them apart.
  const unavailable = utilityRefusal('utility_task_rejected', 'The captured utility program is unavailable');
  return Object.freeze<UtilityRunner>({
    async run(task) {
      try {
        const program = packages.captureHostCodec(pluginId, codecId);
        // The `await` has to stay inside the `try`. Returning the bare promise would let a
        // rejection of the pool pass the `catch` and reject `run`.
        return program ? await pool.runCaptured(program, task) : unavailable;
      } catch {
        return unavailable;
      }
    },
  });
}
