/*
 * Stops the plugin host in two stages. The synchronous one marks the stop, tells the features and
 * cancels pending starts; the queued one ends the plugins, then the contributions, then the
 * features, and last the shared state. The order matters, since features are disposed when no
 * plugin uses them any more.
 */
import { runAsyncCleanupSequence } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { PluginFailures } from './activation/contract.ts';
import type { PluginLifecycleCoordinator } from './activation/lifecycle/coordinator.ts';
import type { PluginActivationPasses } from './activation/passes/passes.ts';
import type { PluginRuntimeManager } from './activation/runtimes/runtime-manager.ts';
import type { PluginContributionRegistry } from './contributions/registry.ts';
import type { PluginHostFeatures } from './feature.ts';

export interface PluginHostParts {
  readonly lifecycle: PluginLifecycleCoordinator;
  readonly runtimes: PluginRuntimeManager;
  readonly passes: PluginActivationPasses;
  readonly contributions: PluginContributionRegistry;
  readonly features: PluginHostFeatures;
  readonly failures: PluginFailures;
}

/** From this call on nothing starts. The teardown itself waits for what is under way, and runs alone. */
export function stopPluginHost(parts: PluginHostParts): Promise<void> {
  const { lifecycle, runtimes, passes, contributions, features, failures } = parts;
  // Taken first, so that the features already find the stop begun when they are told of it.
  const generation = lifecycle.beginStop();
  features.tell((feature) => feature.stopping?.());
  passes.cancelStartupCatalogue();
  runtimes.cancelActivations();
  // The feature list is copied and reversed here, so the last joined is disposed first.
  const steps = [
    () => runtimes.deactivateAll(passes.teardownOrder()),
    () => contributions.dispose(),
    ...features.all.toReversed().map((feature) => () => feature.dispose?.()),
    () => {
      passes.dispose();
      failures.clear();
      // An admission may still wait for the host, and the window's close doesn't wait with it.
      runtimes.activations.releaseUnowned().catch((error: unknown) => console.warn('[plugins] release failed:', error));
      lifecycle.finishStop();
    },
  ];
  return lifecycle.enqueue(() =>
    runAsyncCleanupSequence(
      'Stopping the plugins',
      steps.map((step) => () => lifecycle.isLive(generation) && step()),
    ),
  );
}
