/*
 * Starts one program through `createPty` with ports that add nothing of the person's environment,
 * and returns its backend. Without options it runs in the home directory, with no variables given
 * and a signal that never aborts.
 */
import type { ExecutionOptions } from '../../platform/process/execution.ts';
import type { PtyBackend, PtyLaunch } from '../../terminal/pty/contract.ts';
import { createPty, type PtyStartPorts } from '../../terminal/pty/create-pty.ts';
import { startIsolatedPty } from '../../terminal/pty/fork-pty-helper.ts';
import type { HostServices } from '../feature.ts';

/** A program in a pseudo-terminal that no window shows. Of the person's variables it gets only those given. */
export async function startPlainPty(
  host: Pick<HostServices, 'shell' | 'worker' | 'homeDirectory'>,
  launch: Omit<PtyLaunch, 'cwd' | 'env'>,
  { cwd = host.homeDirectory, env = {}, signal = new AbortController().signal }: ExecutionOptions,
): Promise<PtyBackend> {
  const ports: PtyStartPorts = {
    environment: {},
    applicationVersion: host.shell.info.version,
    // Both ports answer neutrally, no additions and an unchanged path, so that `env` alone decides
    // what is passed on.
    loginShellEnvironmentAdditions: () => ({}),
    pathWithUserToolDirectories: (path = '') => path,
    startIsolated: (program) => startIsolatedPty(host.worker('pty-helper'), program),
  };
  const made: PtyBackend[] = [];
  try {
    return (await createPty({ ...launch, cwd, env }, ports, { accept: (pty) => made.push(pty), signal })).pty;
  } catch (error) {
    // The caller gets no backend from a failed start, so whatever `accept` has collected by then
    // must be ended here.
    for (const pty of made) pty.kill();
    throw error;
  }
}
