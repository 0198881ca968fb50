/*
 * Forwards a consumer's choice of provider to the host API, and commits the services that a worker
 * provides once it is activated. A worker without a runtime or without provided services skips the
 * commit.
 */
import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import { commitPluginWorkerServices } from '../../plugin-host/services/service-commit.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** The host process plans which plugins run, and serves what they offer each other. The window only joins them to it. */
export function composeServices({ hostApi }: WorkbenchServices): PluginHostFeature {
  return {
    ports: {
      nativeServices: true,
      chooseNative: (consumerId, requirementId, coordinate, revision) =>
        hostApi.pluginServiceChoose(consumerId, requirementId, coordinate, revision),
    },
    worker: (worker) => ({
      async activated() {
        const { runtime, manifest } = worker;
        if (!runtime || !manifest.services?.provides?.length) return;
        // The time allowed counts from this call, on the same clock that the commit receives.
        const deadlineAt = clock.now() + PLUGIN_ACTIVATION_DEADLINES.activateMs;
        // Turns false as soon as the worker has another runtime or none, so the commit can tell
        // that it works for an outdated one.
        const isCurrent = (): boolean => worker.runtime === runtime;
        await commitPluginWorkerServices({ ...worker, runtime }, isCurrent, deadlineAt, () => undefined, clock);
      },
    }),
  };
}
