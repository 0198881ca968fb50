/*
 * Resolves who is calling, then hands the command to `runPluginExec` inside a job that `ExecJobs`
 * owns, which is how `cancel` can find and abort it. A `control` must belong to the same plugin
 * and owner as the caller. Its signal and its currency check are then joined to the caller's own,
 * so either side can end the run.
 */
import type { NativeExecResult } from '#contracts/plugin-api/native/results.ts';
import type { ExecOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginFileActor } from '../../plugin-host/resources/contract.ts';
import { runPluginExec, type PluginExecPorts } from '../../plugin-host/runtime/native/exec.ts';
import { locationCwd, principalDenied, resolveNativeCaller } from './native-caller.ts';
import type { NativeChannelPorts } from './native-contract.ts';

/** A plugin's command, asked for by its window or, with a `control`, by a call that the host serves itself. */
export function createPluginExecComposition(ports: NativeChannelPorts) {
  return {
    async exec(
      sender: Page,
      command: string,
      args: readonly string[],
      cwd: string | undefined,
      options: ExecOptions | undefined,
      principal: PluginPrincipal,
      requestId?: string,
      control?: PluginFileActor,
    ): Promise<NativeExecResult> {
      const caller = resolveNativeCaller(sender, principal, ports);
      if (control && (control.pluginId !== caller.pluginId || control.ownerId !== caller.ownerId))
        throw principalDenied();
      const execPorts: PluginExecPorts = {
        ...ports,
        returnCancelledResult: !control,
        // Binds the sender and principal of this call, so the run can ask for a terminal's folder
        // without carrying them itself.
        locationCwd: (location, pluginId) => locationCwd(ports, sender, principal, location, pluginId),
      };
      const assertCurrent = (): void => {
        caller.assertCurrent();
        control?.assertCurrent();
      };
      return await ports.jobs.ownExec(sender, caller.pluginId, requestId, (own) => {
        const signal = control ? AbortSignal.any([own, control.signal]) : own;
        // `assertCurrent` comes after the spread on purpose: it replaces the caller's own check
        // with the joined one.
        return runPluginExec(execPorts, { ...caller, signal, assertCurrent }, command, args, cwd, options);
      });
    },
    // Authorises the principal again, so a plugin reaches only runs under its own id in that same
    // page.
    cancel(sender: Page, requestId: string, principal: PluginPrincipal): void {
      ports.jobs.cancelExec(sender, ports.authorizeExec(sender, principal), requestId);
    },
  };
}
