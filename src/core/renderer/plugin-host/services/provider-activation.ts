/** Starting the plugins that provide a selected service, one after another, while its consumer waits. */
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginLifecycleTurn } from '../activation/contract.ts';
import type { DeferredActivation } from '../activation/deferred/deferred-activation.ts';
import type { PluginLifecycleCoordinator } from '../activation/lifecycle/coordinator.ts';
import type { PluginContainerControl } from '../workers/container/transport.ts';
import type { PluginWorkerUiProjection } from '../workers/ui-projection.ts';

/** One running worker, as the host's requests see it. */
export type PluginServiceUi = PluginWorkerUiProjection<
  { readonly active: boolean },
  PluginContainerControl,
  PluginLifecycleTurn
>;

type Selected = Pick<DeferredActivation, 'activateSelected'>;

/** The activation that the consumer is still in: its providers start inside the same turn. */
export function pluginHostServiceActivation(
  { lifecycleTurn }: Pick<PluginServiceUi, 'lifecycleTurn'>,
  lifecycle: Pick<PluginLifecycleCoordinator, 'isDisposed'>,
): { readonly turn: PluginLifecycleTurn } | undefined {
  return lifecycleTurn && !lifecycle.isDisposed ? { turn: lifecycleTurn } : undefined;
}

export async function activatePluginHostServiceProviders(
  lifecycle: Pick<PluginLifecycleCoordinator, 'isDisposed'>,
  deferred: Selected,
  ui: PluginServiceUi,
  providerIds: readonly string[],
  deadlineAt: number,
  assertCurrent: () => void,
  clock: Pick<Clock, 'now'>,
): Promise<void> {
  for (const providerId of providerIds) {
    assertCurrent();
    if (!ui.runtime.active || clock.now() >= deadlineAt) throw new Error('Service activation owner expired');
    const turn = pluginHostServiceActivation(ui, lifecycle)?.turn;
    const inTime = Math.min(deadlineAt, ui.activationDeadlineAt);
    await deferred.activateSelected(providerId, turn, inTime, assertCurrent);
  }
}

/** For a service that the application itself uses. */
export async function activateApplicationServiceProviders(
  deferred: Selected,
  providerIds: readonly string[],
  deadlineAt: number,
  assertCurrent: () => void,
  clock: Pick<Clock, 'now'>,
): Promise<void> {
  for (const providerId of providerIds) {
    assertCurrent();
    if (clock.now() >= deadlineAt) throw new Error('Application service activation expired');
    await deferred.activateSelected(providerId, undefined, deadlineAt, assertCurrent);
    assertCurrent();
  }
}
