/*
 * Starts a plugin's service process from a prepared folder and environment, and answers the child.
 * A script with a declared digest is pinned first, then started through the Windows launcher if
 * there is one, or else by the ordinary ways. Once the child has started, the declaration and the
 * pin are checked again and the result goes to the launch audit. When a step fails after the
 * spawn, the child's tree is ended before the error is passed on. The pin is closed at the end
 * either way, while the prepared folders stay the caller's to dispose.
 */
import { resolve } from 'node:path';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import type { PreparedNativeLaunch } from '../../../../language-services/plugins/contract.ts';
import { childEnd, closeChildPipes, endProcessTree } from '../../../../platform/process/child-end.ts';
import { resolveProcessLaunch, type ProcessLaunch } from '../../../../platform/process/launch.ts';
import type { SpawnProcess, SupervisedChild } from '../../../../platform/process/supervised-child.ts';
import type { DeclaredSidecar, ServiceManagerPorts } from '../contract.ts';
import { KILL_CONFIRM_MS } from '../limits.ts';
import { spawnWindowsProtectedSidecar } from './protected-launcher.ts';
import { PluginSidecarProcessLaunch } from './script-pin.ts';

/**
 * The child's folder and variables come from `prepared`; of `launch`, only `stdin` and `runAsNode`
 * are read here.
 */
export interface ServiceSpawn extends Pick<
  ServiceManagerPorts,
  'spawn' | 'nativeSidecarLauncher' | 'reportLaunchAudit'
> {
  /** With `runAsNode`, the script. */
  readonly command: string;
  readonly args: readonly string[];
  readonly launch: ServiceStartOptions;
  readonly prepared: PreparedNativeLaunch;
  readonly declared?: DeclaredSidecar | undefined;
}

/** Starts a plugin's program as the leader of a process group, and watches for its end from the first moment. */
export function spawnPluginProgram(
  spawn: SpawnProcess,
  { file, argv, windowsVerbatimArguments }: ProcessLaunch,
  { cwd, env }: Pick<PreparedNativeLaunch, 'cwd' | 'env'>,
  hasInput: boolean,
): SupervisedChild {
  const child = spawn(file, argv, {
    ...(cwd && { cwd }),
    env,
    stdio: [hasInput ? 'pipe' : 'ignore', 'pipe'],
    detached: process.platform !== 'win32',
    windowsVerbatimArguments: windowsVerbatimArguments ?? false,
  });
  void childEnd(child);
  return child;
}

function writeLaunchAudit(fact: object): void {
  console.info(JSON.stringify({ type: 'vorn.plugin.launch-audit', ...fact }));
}

/** A program that can't be started is still answered as a child, whose end tells why. */
export async function spawnServiceProcess(input: ServiceSpawn): Promise<SupervisedChild> {
  const { command, args, launch, prepared, declared, spawn, reportLaunchAudit = writeLaunchAudit } = input;
  const { cwd, env } = prepared;
  const digest = declared?.launchDigest;
  // Absolute, so that the runtime can't take it for one of its options.
  const scriptPath = resolve(cwd ?? '', command);
  let pin: PluginSidecarProcessLaunch | undefined;
  let child: SupervisedChild | undefined;
  try {
    declared?.recheck();
    // The pin is taken before the spawn and held until the child has started, so the check
    // afterwards compares with the file that was hashed here.
    pin = digest === undefined ? undefined : PluginSidecarProcessLaunch.acquire(scriptPath, digest);
    const stdin = launch.stdin !== undefined || declared?.nativeChildren?.needsStdin === true;
    const launcher = process.platform === 'win32' && digest ? input.nativeSidecarLauncher?.() : null;
    if (launcher && digest) {
      child = spawnWindowsProtectedSidecar({ launcher, scriptPath, digest, args, cwd, env, stdin }, spawn);
      // This branch goes round `spawnPluginProgram`, so it has to begin watching for the end
      // itself.
      void childEnd(child);
    } else if (launch.runAsNode) {
      // A script run by the application's own runtime gets an input whatever `launch.stdin` says.
      child = spawnPluginProgram(spawn, { file: process.execPath, argv: [scriptPath, ...args] }, prepared, true);
    } else {
      // The program is resolved with the child's environment rather than the host's. It gets
      // `command` as given, not the absolute `scriptPath`.
      child = spawnPluginProgram(spawn, resolveProcessLaunch(command, args, { env }), prepared, stdin);
    }
    // Without a digest there is nothing to check afterwards, so the child is answered without
    // waiting for its start.
    if (!pin) return child;
    await child.started;
    declared?.recheck();
    const fact = pin.afterSpawn(child.pid, launcher ? 'windows-native-held-script' : 'node-child-script');
    // `Promise.try` turns a synchronous throw of the reporter into a rejection, so neither a
    // failing nor a slow audit holds up the launch.
    void Promise.try(reportLaunchAudit, fact).catch(() => undefined);
    return child;
  } catch (error) {
    // The process has failed its checks or its start, so it gets no grace period.
    if (child) await endProcessTree(child, { graceMs: 0, confirmMs: KILL_CONFIRM_MS, label: command });
    if (child) closeChildPipes(child);
    throw error;
  } finally {
    pin?.close();
  }
}
