/*
 * Sets up two kinds of utility process: a pool that runs packages' source codecs, and a projector
 * for native projections. Callers reach the pool through `hostSourceCodec`, and the projector
 * through the hook or the returned feature. Both take their script, spawner and diagnostics from
 * `utilityPoolPorts`, and both are stopped at shutdown.
 */
import path from 'node:path';
import type { UtilityPoolSettings } from '../../plugin-host/runtime/workers/contract.ts';
import {
  capturePluginUtilityCodec,
  createPluginHostSourceParser,
  forkUtilityWorker,
} from '../../plugin-host/runtime/workers/pools.ts';
import {
  createPluginNativeProjectorProcess,
  type PluginNativeProjectorProcess,
} from '../../plugin-host/runtime/workers/projector-process.ts';
import type { HostFeature, HostServices } from '../feature.ts';
import type { PluginProcessHooks } from './compose-process-rights.ts';
import type { PluginHostServices } from './feature.ts';

export interface PluginUtilityProcesses extends HostFeature {
  readonly projector: PluginNativeProjectorProcess;
}

/** What every pool needs of the host, for a script of dist/runtime. */
export function utilityPoolPorts(
  host: HostServices,
  file: string,
): Pick<UtilityPoolSettings, 'script' | 'spawn' | 'onDiagnostic'> {
  return {
    script: path.join(host.built, 'runtime', file),
    spawn: forkUtilityWorker(host.shell),
    // A diagnostic brings only a code and a message, so the error that a report needs is made
    // here.
    onDiagnostic: ({ code, message }) =>
      host.reportFailure({
        ownerId: 'main:plugins',
        operationId: 'plugin.utility',
        code,
        message,
        error: new Error(message),
      }),
  };
}

/** The restricted processes for packages' codecs and for projections. None starts before its first task. */
export function composeUtilityProcesses(host: PluginHostServices, hooks: PluginProcessHooks): PluginUtilityProcesses {
  const pool = createPluginHostSourceParser(host.manager, utilityPoolPorts(host, 'utility-worker.mjs'));
  const projector = createPluginNativeProjectorProcess(utilityPoolPorts(host, 'native-projector.mjs'));
  // The hooks object exists before the projector does, so it is completed here. Code that calls
  // this hook has to run after this feature is composed.
  hooks.projector = () => projector;
  return {
    projector,
    provides: {
      hostSourceCodec: (pluginId, codecId) => capturePluginUtilityCodec(pool, host.manager, pluginId, codecId),
    },
    shutdown: {
      lifecycle() {
        pool.stop();
        projector.stop();
      },
    },
  };
}
