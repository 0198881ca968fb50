/*
 * Assembles the plugin host from the workbench's internals, a worker transport, a clock and the
 * schedules for idle and after-frame work. The host must exist before the features join, since
 * many of them take it as an argument, and it is returned only when all have joined.
 */
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { windowIdlePrewarmSchedule } from '../../plugin-host/activation/passes/prewarming.ts';
import { PluginHost } from '../../plugin-host/host.ts';
import { createContainerWorkerTransport } from '../../plugin-host/workers/container/transport.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import { joinPluginHostFeatures, type PluginNeighbours } from './features.ts';
import { createHostInternals } from './host-internals.ts';

/** Builds the window's plugin host with all its features. It starts nothing. */
export function createPluginHost(services: WorkbenchServices, neighbours: PluginNeighbours): PluginHost {
  const { hostApi, diagnostics } = services;
  const host = new PluginHost({
    internals: createHostInternals(services),
    transport: createContainerWorkerTransport({ window, api: () => hostApi }),
    clock: systemClock,
    idle: windowIdlePrewarmSchedule,
    // A timer set inside the frame callback runs as a later task, so the work does not hold up
    // that frame's painting.
    afterFrame: (run) => requestAnimationFrame(() => setTimeout(run)),
    // The owner id keeps failures apart by plugin, as in "renderer:plugin:lint".
    reportFailure: (pluginId, operationId, code, message, error) =>
      diagnostics.recordRendererFailure({ ownerId: `renderer:plugin:${pluginId}`, operationId, code, message, error }),
  });
  joinPluginHostFeatures(services, host, neighbours);
  return host;
}
