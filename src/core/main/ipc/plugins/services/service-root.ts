/** All that the host has of plugins' services, and how windows plan with it. */
import type { TunnelServiceProof } from '#contracts/plugin-api/services/control-requests.ts';
import type { ProjectedPluginActivationPlan } from '#contracts/plugin-api/activation/runtime-plan.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginServiceSessionChannels } from '#contracts/shared/channels/plugins/service-sessions.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginActivationHold } from '#core/shared/plugin-api/activation/provider-choice.ts';
import type { PluginActivationPlan } from '#core/shared/plugin-api/activation/planner.ts';
import type { PluginDataPlaneFamily } from '../../../plugin-host/runtime/broker/contract.ts';
import {
  createPluginMainServiceHost,
  type MainServiceHostPorts,
} from '../../../plugin-host/services/plugin-services/host/main-service-host.ts';
import { PLUGIN_SERVICE_MAIN_REFUSALS } from '#core/shared/plugin-api/services/calls/refusals.ts';
import { PluginMainServiceError } from '#contracts/plugin-api/services/service-error.ts';
import {
  capturePluginServiceCatalogue,
  serviceChooserEntries,
  type ServiceCataloguePlugins,
} from './service-catalogue.ts';

/**
 * The `catalogue` port is left out because the composition builds it from `plugins`. That is also
 * why `catalogue` and `declarationManifest`, optional in the wider type, are mandatory here.
 */
export interface ServiceRootPorts extends Omit<MainServiceHostPorts, 'catalogue'> {
  readonly plugins: ServiceCataloguePlugins &
    Required<Pick<ServiceCataloguePlugins, 'catalogue' | 'declarationManifest'>>;
  /** Throws for a principal that the window doesn't hold. */
  resolvePlugin(page: Page, principal: PluginPrincipal): string;
  windowOwnerId(page: Page): string;
}

/**
 * Derived from the factory, so a change to what it returns reaches users of this type without a
 * second declaration.
 */
export type PluginRootServices = ReturnType<typeof createPluginRootServiceComposition>;

/**
 * Both channel handlers, the container sessions, tunnel starts and activation plans work on the
 * one host made here, so a choice made through a channel reaches the same coordinator that later
 * plans the activation.
 */
export function createPluginRootServiceComposition(channels: ChannelRegistrar, ports: ServiceRootPorts) {
  const { plugins, selections, reportFailure, clock } = ports;
  const host = createPluginMainServiceHost({
    ...ports,
    // Captured anew on each request for an owner, so the host sees the plugins as they are then
    // and not as they were at start-up.
    catalogue: (owner) => capturePluginServiceCatalogue(owner, plugins),
  });
  // Adoptions of other kinds arrive here too and are ignored. The handle is kept because `dispose`
  // has to end the subscription.
  const adoption = selections.onAdopted((kind) => {
    if (kind === 'service') host.coordinator.selectionsChanged();
  });
  const { pluginServiceCommit, pluginServiceChoose } = pluginServiceSessionChannels;

  // A commit that comes too late answers false and never reaches the host. With a deadline of
  // 1000, a commit at 999 goes through and one at 1000 doesn't. Without a deadline, Infinity lets
  // the time check pass.
  channels.handle(pluginServiceCommit, ({ page }, principal, sessionId, generation, deadlineAt = Infinity) => {
    // Called only for its throw: a principal foreign to the window must fail before the host is
    // asked.
    ports.resolvePlugin(page, principal);
    return clock.now() < deadlineAt && host.commit(ports.windowOwnerId(page), sessionId, generation);
  });
  // Gathering the entries takes an await, during which the caller may go away, so the coordinator
  // is given `assertCurrent` along with the choice.
  channels.handle(pluginServiceChoose, async (call, consumerId, requirementId, coordinate, revision) => {
    const entries = await serviceChooserEntries(plugins);
    const assertCurrent = (): void => call.assertCurrent();
    const choice = [consumerId, requirementId, coordinate, revision] as const;
    await host.coordinator.chooseCatalogue(entries, assertCurrent, ...choice);
    // Reached only when the choice has gone through; a rejected one announces nothing.
    host.coordinator.selectionsChanged();
  });

  /** One container session's part. */
  const createSession: PluginDataPlaneFamily = (session) => {
    const entry = host.createSession(session);
    const { broker, relay, callbacks, ingress, events } = entry;
    return {
      // A getter, since the broker starts after this object is made. A plain property would keep
      // the value from creation.
      get active() {
        return broker.active;
      },
      // The flag is set before the broker starts, so whatever the start sets off already finds the
      // entry initialized.
      initialized() {
        entry.initialized = true;
        broker.start();
      },
      bind: (method) => broker.bind(method),
      // Relay and callbacks are asked first, then the three service message types. False means
      // that nobody here took the message. 'activated' only sets its flag and goes on down the
      // chain, so it still counts as not taken unless the relay or the callbacks accept it.
      acceptClient(message) {
        if (message.type === 'activated') entry.activated = true;
        if (relay.accept(message)) return true;
        if (callbacks.accept(message)) return true;
        if (message.type === 'service-emit') ingress.accept(message);
        else if (message.type === 'service-event-ack') events.ack(String(message['eventId']));
        else if (message.type === 'service-mirror') {
          const { name, version, values } = message as unknown as Parameters<typeof mirror>[0];
          mirror({ name, version, values });
        } else return false;
        return true;
      },
      // Nobody waits for these two, so a rejection has to end in `reportFailure` or it would go
      // unhandled.
      onDeliveredResult: (value) => void host.delivered(value).catch(reportFailure),
      onUndeliveredResult: (value) => void host.discardResult(value).catch(reportFailure),
      // The class alone isn't enough: a service error whose code isn't among the listed refusals
      // gives null, just like a foreign error.
      failureCode: (error) =>
        error instanceof PluginMainServiceError && PLUGIN_SERVICE_MAIN_REFUSALS.has(error.code) ? error.code : null,
      trace: () => ({ services: broker.active, serviceEvents: events.active, serviceIngress: ingress.active }),
      dispose: () => host.close(entry),
    };

    // A failing mirror is reported and not thrown, so `acceptClient` still answers true for the
    // message.
    function mirror(sent: { name: string; version: number; values: Readonly<Record<string, unknown>> }): void {
      try {
        entry.service.mirror(sent.name, sent.version, sent.values);
      } catch (error) {
        reportFailure(error);
      }
    }
  };

  return {
    host,
    createSession,
    /** For a provider that opens a tunnel on its consumer's behalf. */
    startTunnel(page: Page, principal: PluginPrincipal, proof: TunnelServiceProof, request: unknown) {
      ports.resolvePlugin(page, principal);
      return host.startTunnel(principal, ports.windowOwnerId(page), proof, request);
    },
    /** In which order a window activates these plugins, and which wait for the person's choice. */
    async runtimePlan(
      entries: readonly PluginPackageEntry[],
      assertCurrent: () => void,
    ): Promise<ProjectedPluginActivationPlan> {
      const { plan } = await host.coordinator.planCatalogue(entries, assertCurrent);
      return projectPluginActivationPlan(plan);
    },
    // The subscription ends first, so that no late adoption calls the coordinator of a disposed
    // host.
    dispose(): void {
      adoption.dispose();
      host.dispose();
    },
  };
}

/**
 * Packages shrink to their ids, so entries with the ids 'a' and 'b' become ['a', 'b'] in the same
 * order. The other groups are spread into new arrays, which leaves the planner's own containers
 * out of the answer.
 */
function projectPluginActivationPlan({
  ordered,
  blocked,
  awaiting,
  deferred,
  dependencies,
}: PluginActivationPlan<PluginPackageEntry>): ProjectedPluginActivationPlan<string, PluginActivationHold> {
  return {
    ordered: ordered.map(({ id }) => id),
    blocked: [...blocked],
    awaiting: [...awaiting],
    deferred: [...deferred],
    dependencies: [...dependencies],
  };
}
