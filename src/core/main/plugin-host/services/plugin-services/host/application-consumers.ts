/** The application itself uses services of plugins, and then only such as answer plain data. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginPlannerEntry } from '#core/shared/plugin-api/activation/planner.ts';
import { reserveServiceCall } from '#core/shared/plugin-api/services/holdings/call-reservation.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { localHandlesIn } from '#core/shared/plugin-api/services/holdings/wire-refs.ts';
import type { ServiceCallPath } from '../calls/call-path.ts';
import type { ServiceAnswer, ServiceDispatchPlan } from '#core/shared/plugin-api/services/calls/plan.ts';
import type { ServiceWorkerRelay } from '../calls/relay.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { MainServiceOperations, PluginMainServiceCoordinator } from '../coordinator/coordinator.ts';
import { requirementOfLookup } from '../coordinator/requirements.ts';
import { serviceOwnerKey, type ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';
import { APPLICATION_PLANNING_MS } from '../limits.ts';

export interface ApplicationServiceConsumer {
  /** The plugins that must run for a call of the service to be served. */
  providers(catalogue: readonly PluginPlannerEntry[], lookup: ServiceLookup): Promise<string[]>;
  call(lookup: ServiceLookup, operation: string, args: readonly unknown[]): Promise<unknown>;
  dispose(): void;
}

export interface ApplicationConsumerPorts {
  readonly coordinator: PluginMainServiceCoordinator;
  readonly clock: Clock;
  calls(): Pick<ServiceCallPath, 'call'>;
  relay(provider: PluginServiceOwner): Pick<ServiceWorkerRelay, 'invoke' | 'callback'>;
  reportFailure(error: unknown): void;
}

/**
 * What is kept for one open application. The record's identity also tells one opening from a later
 * one by the same owner.
 */
interface Application {
  readonly manifest: PluginManifest;
  readonly assets: readonly BuiltinServiceAsset[];
  readonly handles: PluginServiceHandles;
  readonly session: MainServiceOperations;
  close(): void;
}

/**
 * Keeps one record for each application owner, keyed by the owner object itself. `open` makes the
 * record and hands out a consumer bound to it; that consumer's calls go out through the shared
 * call path, which comes back to `dispatch` with a plan, and `dispatch` finds the record again
 * through `plan.consumer`. A copy of the owner object would not be found.
 */
export class ApplicationServiceConsumers {
  readonly #ports: ApplicationConsumerPorts;
  readonly #applications = new Map<PluginServiceOwner, Application>();
  #disposed = false;

  constructor(ports: ApplicationConsumerPorts) {
    this.#ports = ports;
  }

  handles(owner: PluginServiceOwner): PluginServiceHandles | undefined {
    return this.#applications.get(owner)?.handles;
  }

  manifest(owner: PluginServiceOwner): PluginManifest | undefined {
    return this.#applications.get(owner)?.manifest;
  }

  /** `assets` are the contracts to which the application is pinned. */
  open(
    owner: PluginServiceOwner,
    given: PluginManifest,
    assets: readonly BuiltinServiceAsset[],
  ): ApplicationServiceConsumer {
    // An owner that has ended throws its own error here. The refusal below covers a disposed host,
    // an owner of another kind and an owner that is already open.
    owner.assertCurrent();
    if (this.#disposed || owner.kind !== 'application' || this.#applications.has(owner)) {
      throw pluginMainServiceRefused('service_scope_refused', 'Application service consumer is not current');
    }
    const { coordinator, clock, reportFailure, calls } = this.#ports;
    // The copy keeps later changes to the caller's object out of the session and out of the
    // requirements that are looked up in it.
    const manifest = structuredClone(given);
    const handles = new PluginServiceHandles(owner.pluginId, clock);
    const session = coordinator.open(owner, manifest);
    // The arrow reads `close` when it is called, since that constant is assigned only further
    // down.
    const application: Application = { manifest, assets, handles, session, close: () => close() };
    this.#applications.set(owner, application);
    // Compares the record and not just the key. If the owner is closed and opened again, the first
    // consumer finds another record, so its calls are refused and its `dispose` leaves the new one
    // alone.
    const isOpen = (): boolean => this.#applications.get(owner) === application;
    const close = (): void => {
      if (!isOpen()) return;
      // Removed before anything else ends, so that a second or nested close returns at the check
      // above.
      this.#applications.delete(owner);
      session.dispose();
      handles.dispose().catch(reportFailure);
      owner.signal.removeEventListener('abort', close);
    };
    owner.signal.addEventListener('abort', close, { once: true });
    // A signal that has already aborted fires no event for a new listener, so that case is closed
    // by hand. The consumer is still returned, but its calls are refused.
    if (owner.signal.aborted) close();

    return {
      async providers(catalogue, lookup) {
        owner.assertCurrent();
        const deadline = clock.now() + APPLICATION_PLANNING_MS;
        const { plan, choices } = await session.planActivation(catalogue, owner, deadline);
        // Planning takes time, so the owner is checked again, and the record is checked below
        // before any provider is named.
        owner.assertCurrent();
        // Version 1 stands unless the lookup brings a version of its own, because the later spread
        // wins.
        const { localId, name } = requirementOfLookup(owner.pluginId, manifest, { version: 1, ...lookup });
        // Choices are keyed by the requirement's local id, or by the service name when it has
        // none.
        const choice = choices.get(localId ?? name);
        if (!isOpen() || !choice || plan.blocked.has(owner.pluginId) || plan.awaiting.has(owner.pluginId)) {
          throw pluginMainServiceRefused(
            'service_unavailable',
            'Application service provider selection is unavailable',
          );
        }
        return [...choice.providers];
      },
      async call(lookup, operation, args) {
        owner.assertCurrent();
        if (!isOpen()) throw pluginMainServiceRefused('plugin_revoked', 'Application consumer ended');
        return calls().call(session, { caller: owner, lookup, operation, args });
      },
      dispose: close,
    };
  }

  /**
   * Serves a call whose consumer is an application. The operation is taken from the pinned asset,
   * not from the provider's descriptor, so the answer is validated against the contract the
   * application was opened with. Refs, handles and events are refused before anything is sent.
   */
  async dispatch(plan: ServiceDispatchPlan): Promise<ServiceAnswer> {
    const { consumer, provider, binding, descriptor, operation: name, args, signal, call, control } = plan;
    const application = this.#applications.get(consumer);
    // Both the digest and the name must match; a contract with the same name and another digest
    // leaves `asset` undefined and ends in the refusal.
    const asset = application?.assets.find(
      ({ digest, normalized }) => digest === descriptor.builtin?.digest && normalized.name === binding.name,
    );
    const operation = asset && ownRow(asset.contract.operations, name);
    // Each condition rules out something that plain data cannot carry or an application does not
    // take part in, such as events, handles, refs or cancellation. One failing condition refuses
    // the call.
    const answersData =
      operation &&
      operation.events.length === 0 &&
      !operation.handle &&
      !operation.rootRefs &&
      operation.cancellation.mode === 'none' &&
      operation.invocation !== 'plugin-principal' &&
      !operation.opensLocation &&
      !operation.delegatedEffect;
    if (!application || !answersData) {
      throw pluginMainServiceRefused(
        'service_scope_refused',
        'Application consumers permit only their pinned data contracts',
      );
    }
    const { responseBytes } = operation.limits;
    // The reservation has empty rows for refs, handles and children, because the operations let
    // through above have none. The `finally` gives it back on success and on failure.
    const reservation = reserveServiceCall({
      consumer: serviceOwnerKey(consumer),
      provider: serviceOwnerKey(provider),
      binding: binding.id,
      handles: application.handles,
      responseBytes,
      responseRefs: {},
      handleRows: [],
      requestChildren: {},
    });
    try {
      plan.assertCurrent();
      const version = descriptor.providerVersion ?? binding.version;
      const value = await this.#ports.relay(provider).invoke(binding.name, version, name, args, {
        signal,
        caller: consumer.pluginId,
        consumerVersion: binding.version,
        serviceCall: call.id,
        deadlineAt: control.deadline,
        onDispatched: plan.onDispatched,
      });
      // The plan may have become stale while the provider worked; its answer is then not returned.
      plan.assertCurrent();
      // The order matters: only a value that has passed as plain data and against the contract is
      // turned into JSON for measuring. With a limit of 10 bytes, `"abcdefgh"` with its quotes
      // just fits, and one more letter does not.
      const isBounded =
        isPluginWorkerRpcValue(value) &&
        operation.validateResponse(value) &&
        utf8Length(JSON.stringify(value)) <= responseBytes;
      if (isBounded) return { value, carriesRefs: false };
      // Whatever the provider has opened, nobody can hold it.
      for (const local of localHandlesIn(value)) {
        // Not awaited, so a slow or failing callback does not hold back the refusal; its failure
        // is reported instead.
        this.#ports.relay(provider).callback(local.handle, []).catch(this.#ports.reportFailure);
      }
      throw pluginMainServiceRefused('service_response_invalid', 'Application service response must be bounded data');
    } finally {
      reservation.release();
    }
  }

  dispose(): void {
    this.#disposed = true;
    // Each `close` deletes its own record during the loop, which iteration over a Map allows.
    for (const { close } of this.#applications.values()) close();
  }
}
