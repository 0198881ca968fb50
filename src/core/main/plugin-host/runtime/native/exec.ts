/** One command that a plugin names itself, run under the plugin's native profile. */
import type { NativeExecResult } from '#contracts/plugin-api/native/results.ts';
import type { ExecOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { NativeNetworkProcessRow } from '#core/shared/plugin-api/native/network-catalogues.ts';
import { assertNativeProcessNetwork } from '#core/shared/plugin-api/native/target-admission.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import { releaseProcessResources } from '../../../platform/process/thread/execution-release.ts';
import type { ExecutionOptions, ExecutionResult } from '../../../platform/process/execution.ts';
import type { NativeProfile } from '../sidecars/launch/admission.ts';
import type { NativeOutputPorts, NativeRunnerPorts } from './contract.ts';
import { locateCommand } from './launch/locate.ts';
import { nativeExecProfileId, prepareNativeLaunch, requireNativeLaunch } from './launch/plan.ts';
import { MAX_PROCESS_EXEC_STDIN_BYTES } from './limits.ts';
import { routeNativeOutput } from './output/routing.ts';
import type { NativeCaller } from './start-dispatch.ts';

export type PluginRunOptions = ExecutionOptions & Pick<ExecOptions, 'pty'>;

export interface PluginExecPorts extends Pick<NativeRunnerPorts, 'environment' | 'developerEnvironment' | 'quota'> {
  readonly locationCwd: (location: TerminalLocationRef, pluginId: string) => string;
  /** The authorized path; throws when the plugin may not read it. */
  readonly assertReadablePath: (path: string, pluginId: string) => string;
  readonly nativeProfile: (pluginId: string, coordinate: string) => NativeProfile;
  readonly processNetwork: readonly NativeNetworkProcessRow[];
  /**
   * Called once the launch is ready and just before the process is started, so a call refused
   * earlier is not reported.
   */
  readonly onDispatchedEffect: (pluginId: string) => void;
  readonly runProcess: (
    command: string,
    args: readonly string[],
    options: PluginRunOptions,
  ) => Promise<ExecutionResult>;
  readonly nativeOutput: NativeOutputPorts;
  /** A run that was cancelled answers the code -1, where it would else fail as no longer current. */
  readonly returnCancelledResult: boolean;
}

/**
 * The checks that can refuse the call come first, then the quota slot is taken, and only then is
 * the launch prepared and run. The actor is checked again after the waits, because its plugin may
 * have stopped meanwhile.
 */
export async function runPluginExec(
  ports: PluginExecPorts,
  actor: NativeCaller & { readonly signal: AbortSignal },
  command: string,
  args: readonly string[],
  folder: string | undefined,
  { location, operation, env: requested = {}, stdin, timeoutMs, pty }: ExecOptions = {},
): Promise<NativeExecResult> {
  const { pluginId, signal, assertCurrent } = actor;
  assertCurrent();
  // Counted in bytes, and refused before a slot or a launch exists that would need cleaning up.
  if (Buffer.byteLength(stdin ?? '') > MAX_PROCESS_EXEC_STDIN_BYTES) {
    throw new Error(t('ipcErrors.execStdinTooLarge', { max: MAX_PROCESS_EXEC_STDIN_BYTES }));
  }
  // A location takes precedence: when one is given, the folder is ignored and isn't checked
  // either. An empty folder counts as none.
  const named = folder && !location ? ports.assertReadablePath(folder, pluginId) : undefined;
  const cwd = location ? ports.locationCwd(location, pluginId) : named;
  const resolution = ports.nativeProfile(pluginId, nativeExecProfileId(operation));
  const plan = requireNativeLaunch(resolution, 'process.exec', cwd, operation !== undefined);
  assertNativeProcessNetwork(pluginId, resolution, command, args, process.platform, ports.processNetwork);
  // The same environment serves to find the program and to prepare its launch, so both work from
  // the same variables.
  const userEnvironment: Environment = ports.environment(
    cwd ? await ports.developerEnvironment?.(cwd) : undefined,
    requested,
  );
  const program = await locateCommand(command, userEnvironment);
  // Reading the developer environment and finding the program may both have waited. This check
  // stops a caller that has ended in between from taking a slot.
  assertCurrent();
  // Reserved directly before the `try`, so that each later failure passes through the `finally`
  // that gives the slot back.
  const slot = ports.quota.reserve(actor.ownerId, actor.installationId);
  // Starts as a step that does nothing, so the `finally` also works when preparing the launch
  // throws and there is nothing to dispose.
  let dispose = (): Promise<void> => Promise.resolve();
  let failure: unknown;
  try {
    const launch = prepareNativeLaunch(plan, cwd, () => userEnvironment, requested);
    dispose = () => launch.dispose();
    ports.onDispatchedEffect(pluginId);
    // A timeout of 0 is left out like a missing one, while an empty stdin is still passed on,
    // since only undefined leaves it out.
    const result = await ports.runProcess(program, args, {
      env: launch.env,
      signal,
      ...(launch.cwd && { cwd: launch.cwd }),
      ...(timeoutMs && { timeoutMs }),
      ...(stdin !== undefined && { stdin }),
      ...(pty && { pty }),
    });
    // All three conditions must hold. An aborted run that ended with code 0 still goes through
    // `assertCurrent`, as does one with code -1 whose signal was never aborted.
    const isCancelled = ports.returnCancelledResult && signal.aborted && result.code === -1;
    if (!isCancelled) assertCurrent();
    const { bundled, outputCatalogue, projector } = ports.nativeOutput;
    const context = { pluginId, operation, resolution, bundled: bundled(pluginId), outputCatalogue };
    const routed = await routeNativeOutput(context, result, projector());
    // Routing the output may wait as well, so the result is held back if the caller ended
    // meanwhile.
    if (!isCancelled) assertCurrent();
    return routed;
  } catch (error) {
    failure = error;
    throw error;
  } finally {
    // The launch is disposed first, and the inner `finally` gives the slot back even when
    // disposing fails.
    await releaseProcessResources(failure, () => dispose().finally(() => slot.release()));
  }
}
