/** One worker's part in the services of its window: what it requires, what it calls, and what it provides. */
import { isLegacyAiServiceAlias, PLUGIN_SERVICE_CALL_TOTAL_MS } from '#contracts/plugin-api/contracts/service-names.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { ServiceCallControl } from '#contracts/plugin-api/workers/argument-primitives/services.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import {
  type AdmittedPluginServiceCall,
  SERVICE_PARENT_REFUSAL as PARENT,
} from '#core/shared/plugin-api/services/call-graph.ts';
import { ServiceHostCallbacks } from '#core/shared/plugin-api/services/calls/host-callbacks.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type {
  PluginServiceApi,
  PluginServiceProviderBinding,
  SelectedPluginService,
} from '../../../services/contract.ts';
import type { PluginWorkerRuntimeOptions } from '../../runtime/contract.ts';
import { type ConsumerCall, WorkerConsumerCalls } from './consumer-calls.ts';
import type { BridgeServicesFacade, WorkerServiceBridgeOptions } from './contract.ts';
import { FollowedServices } from './followed-services.ts';
import { ProvidedOperations } from './provided-operations.ts';
import { WorkerProvidedServices } from './provided-services.ts';
import { requirementFor, type ServiceRequirementRow, serviceRequirements } from './requirements.ts';

/** What the broker's handlers ask of it. */
export type WorkerServices = Pick<
  WorkerServiceBridge,
  'call' | 'status' | 'pull' | 'closeHandle' | 'provided' | 'endpointOf'
>;

/**
 * Joins the parts that serve one worker and ends them together. A call passes its checks in call()
 * and goes to #calls, which comes back here for the provider's API and for admission. #followed
 * works on the same handles as #calls, and the host callbacks are shared by the calls and the
 * provided operations. Once #disposal is set, new calls are refused, and starts and messages are
 * ignored.
 */
export class WorkerServiceBridge {
  readonly requirements: readonly ServiceRequirementRow[];
  readonly provided: WorkerProvidedServices;
  readonly #options: WorkerServiceBridgeOptions;
  readonly #callbacks: ServiceHostCallbacks;
  readonly #calls: WorkerConsumerCalls;
  readonly #followed: FollowedServices;
  /**
   * Its signal reaches the owner and the calls that the bridge admits itself. It is aborted once,
   * when the bridge ends.
   */
  readonly #lifetime = new AbortController();
  #isStarted = false;
  #disposal: Promise<void> | undefined;

  constructor(options: WorkerServiceBridgeOptions) {
    const { pluginId, manifest, principal } = options;
    this.#options = options;
    this.requirements = serviceRequirements(manifest);
    this.#callbacks = new ServiceHostCallbacks(options.post, (error) => options.onError?.(error));
    const owner: PluginServiceOwner = {
      kind: 'plugin',
      pluginId,
      installationId: '',
      ownerId: 'window',
      generation: mintPluginRefHandle(),
      principal: principal ?? ('' as PluginServiceOwner['principal']),
      projectBinding: '',
      signal: this.#lifetime.signal,
      assertCurrent: () => this.#lifetime.signal.throwIfAborted(),
    };
    // Made before #followed, which takes over its handles, and after #callbacks, which it needs.
    this.#calls = new WorkerConsumerCalls({
      options,
      owner,
      callbacks: this.#callbacks,
      begin: (...call) => this.beginCall(...call),
      apiFor: (call) => this.#apiFor(call),
    });
    this.#followed = new FollowedServices(options, this.requirements, this.#calls.handles);
    this.provided = new WorkerProvidedServices(options, new ProvidedOperations(options, this.#callbacks));
  }

  /** What the worker's runtime brings here. */
  get runtimeOptions(): Required<
    Pick<
      PluginWorkerRuntimeOptions,
      | 'services'
      | 'serviceCallbacks'
      | 'onDeliveredServiceResult'
      | 'onUndeliveredServiceResult'
      | 'onLateServiceAnswer'
    >
  > {
    return {
      services: { receive: (message) => this.receive(message) },
      serviceCallbacks: {
        call: (callbackId, args) => this.hostCallback(callbackId, args),
        dispose: () => this.#callbacks.dispose(),
      },
      onDeliveredServiceResult: (value) => this.delivered(value),
      // The closing goes on in the background, and the runtime is given no promise to wait for.
      onUndeliveredServiceResult: (value) => void this.abandonResult(value),
      onLateServiceAnswer: (value) => void this.provided.closeLate(value),
    };
  }

  requirementFor(key: string): ServiceRequirementRow {
    return requirementFor(this.requirements, this.#options.pluginId, key);
  }

  start(): void {
    // A repeated start would follow the services twice, and one after the end would follow them
    // with nobody left to stop it.
    if (this.#isStarted || this.#disposal) return;
    this.#isStarted = true;
    this.#followed.start();
  }

  /** Starts the provider. Answers whether the service can then be used. */
  async pull(key: string): Promise<boolean> {
    if (this.#disposal) return false;
    const { facade, pluginId } = this.#options;
    const { id, minVersion } = this.requirementFor(key);
    // A facade without ensureService starts nothing, and the answer then only tells whether a
    // provider is there already.
    await facade.ensureService?.(pluginId, id, minVersion);
    // The bridge may have ended during the wait, so this is asked again before the service is
    // reported as usable.
    return !this.#disposal && facade.getService(pluginId, id, minVersion) !== null;
  }

  status(key: string) {
    const { facade, pluginId } = this.#options;
    const { id, minVersion } = this.requirementFor(key);
    const status = facade.serviceStatus?.(pluginId, id, minVersion);
    // A status whose reason is null means that the service is available. Without a status the
    // answer is null, which is not the same as unavailable.
    return status ? { available: status.reason === null, ...this.#followed.revisionsOf(id, status) } : null;
  }

  /**
   * Checks that the bridge is alive, then the requirement, version, tier and parent, before a
   * provider is started. As the method is async, each refusal reaches the caller as a rejection.
   */
  async call(
    key: string,
    minVersion: number,
    operation: string,
    args: readonly unknown[],
    control: ServiceCallControl = {},
    invocation?: string,
  ): Promise<unknown> {
    if (this.#disposal) throw new Error('The plugin is no longer running');
    const { tier, legacyServiceAliases = [], clock = systemClock } = this.#options;
    const requirement = this.requirementFor(key);
    // Compared for equality although it is called a minimum. If the manifest gives neither version
    // nor minVersion the row holds 1, and a call that names 2 is refused.
    if (minVersion !== requirement.minVersion) {
      throw new Error('Service consumer version differs from its manifest');
    }
    // A least version will not do for this tier. With a digest, { version: 2 } passes and {
    // minVersion: 2 } is refused; without a digest both are.
    if (tier === 'standard' && !(requirement.exactVersion && requirement.contractDigest)) {
      const message = 'Installed Workers require an exact digest-pinned service contract';
      throw pluginMainServiceRefused('service_wire_required', message);
    }
    // Looks at the canonical name in the row, so the way the caller wrote the key makes no
    // difference.
    if (tier === 'standard' && isLegacyAiServiceAlias(requirement.name, legacyServiceAliases)) {
      const message = `Service ${requirement.name} is not available to installed Workers`;
      throw pluginMainServiceRefused('service_alias_not_bridged', message);
    }
    // A parent may be absent, but one that is not a string gets the same refusal as a parent that
    // beginCall cannot place.
    if (control.parentCall !== undefined && typeof control.parentCall !== 'string') {
      throw pluginMainServiceRefused(PARENT.code, PARENT.message);
    }
    // Fixed once: whatever the call waits for is part of it.
    const deadline = clock.now() + PLUGIN_SERVICE_CALL_TOTAL_MS;
    return this.#calls.call({ requirement, operation, args, control, invocation, deadline });
  }

  cancel(callId: string): void {
    this.#calls.cancel(callId);
  }

  /**
   * Admits one call. A facade with beginServiceCall decides by itself and is told of the parent
   * only if there is one. Otherwise the bridge makes a root call of depth 1.
   */
  beginCall(
    binding: PluginServiceProviderBinding,
    operation: string,
    parent: string | undefined,
    deadline: number,
  ): AdmittedPluginServiceCall {
    const { facade, pluginId: consumer } = this.#options;
    const { providerId: provider, coordinate } = binding;
    const input = { consumer, provider, binding: coordinate, operation, deadline };
    if (facade.beginServiceCall) return facade.beginServiceCall({ ...input, ...(parent !== undefined && { parent }) });
    // Without the facade there is nowhere to look a parent up, and recording the call as a root
    // would hide that it is nested.
    if (parent !== undefined) throw pluginMainServiceRefused(PARENT.code, PARENT.message);
    const call = Object.freeze({ ...input, id: `scall:${mintPluginRefHandle()}`, depth: 1, parent: null });
    // Nothing was reserved for such a call, so its release has nothing to give back. Its signal
    // fires only when the whole bridge ends.
    return { call, signal: this.#lifetime.signal, release: () => undefined };
  }

  /** A function of a consumer, called by the worker that was given it. */
  hostCallback(callbackId: string, args: readonly unknown[]): Promise<PluginWorkerValue> {
    return this.#callbacks.call(callbackId, args);
  }

  closeHandle(ref: unknown): Promise<null> {
    return this.#calls.handles.close(ref);
  }

  /** Only tunnels have one. */
  endpointOf(ref: unknown): Promise<SidecarEndpoint> {
    return this.#calls.handles.endpointOf(ref) as Promise<SidecarEndpoint>;
  }

  delivered(value: unknown): void {
    this.#calls.delivered(value);
  }

  /**
   * Closes what the result has opened. A handle in an answer that never reached the worker would
   * otherwise stay held, as the worker cannot close what it does not know.
   */
  abandonResult(value: unknown): Promise<void> {
    return this.#calls.abandonResult(value);
  }

  /** What the worker says of its services besides its calls. */
  receive(message: PluginMessage<'service-emit' | 'service-mirror' | 'service-event-ack'>): void {
    // A message may still arrive after the end, and is then dropped without an error.
    if (this.#disposal) return;
    // A failure goes to onError, so one bad message does not throw into the runtime that passed it
    // on.
    try {
      if (message.type === 'service-event-ack') this.#followed.acknowledge(message.eventId);
      else if (message.type === 'service-emit') this.provided.emit(message);
      else this.provided.mirror(message);
    } catch (error) {
      this.#options.onError?.(error);
    }
  }

  /**
   * Names the kinds of work that are still open. One open handle alone gives ['handle'], and an
   * idle bridge gives []. Host callbacks count as handles, and events of followed services count
   * as calls.
   */
  capacityHolds(): string[] {
    const holds = {
      provider: this.provided.size > 0,
      subscription: this.#followed.size > 0,
      handle: this.#calls.handles.size + this.#callbacks.size > 0,
      call: this.#calls.active > 0 || this.#followed.hasEvents,
    };
    return Object.entries(holds).flatMap(([hold, isHeld]) => (isHeld ? [hold] : []));
  }

  dispose(): Promise<void> {
    // The closing runs once, and later callers get the same promise.
    this.#disposal ??= this.#end();
    return this.#disposal;
  }

  async #end(): Promise<void> {
    // Both closings are begun but not awaited yet, so a slow one does not hold back the revoking
    // and the abort below.
    const closing = [this.#followed.dispose(), this.#calls.dispose()];
    this.#callbacks.dispose();
    this.provided.revokeAll();
    this.#lifetime.abort(new Error('The plugin was deactivated'));
    // If either closing fails, the promise of dispose rejects, but the steps above have been taken
    // by then.
    await Promise.all(closing);
  }

  /** A provider that waits is started first. */
  #apiFor(call: ConsumerCall): PluginServiceApi | Promise<PluginServiceApi> {
    const { id, minVersion } = call.requirement;
    // A function and not a value, because the answer from before the start is of no use after it.
    const current = () => this.#options.facade.getService(this.#options.pluginId, id, minVersion);
    const running = current();
    // A running provider is answered without a promise, so the caller has no start to wait for.
    if (running) return this.#selected(call, running);
    // If the bridge ended meanwhile, pull answers false and the call is refused, even if the
    // facade has a provider by now.
    return this.pull(id).then((isStarted) => this.#selected(call, isStarted ? current() : null));
  }

  /** The selected provider's API; of several, the one that the call names. */
  #selected({ requirement, control }: ConsumerCall, answer: ReturnType<BridgeServicesFacade['getService']>) {
    const { facade, pluginId } = this.#options;
    const { id, minVersion, selection } = requirement;
    // Read at this point because the reason and the revision may have changed while the provider
    // started.
    const status = facade.serviceStatus?.(pluginId, id, minVersion);
    if (!answer) {
      // The reason becomes part of the code: without a status it is service_provider_unavailable.
      const reason = status?.reason ?? 'provider_unavailable';
      throw pluginMainServiceRefused(`service_${reason}`, 'No provider of the service can be used');
    }
    const { binding, selectionRevision } = control;
    // A binding counts only with the revision it was chosen from: one picked at revision 3 is
    // stale once the status says 4. A call that names no binding skips this.
    if (binding !== undefined && status && selectionRevision !== status.selectionRevision) {
      throw pluginMainServiceRefused('service_selection_stale', 'The selected service revision changed');
    }
    // Brings both forms of answer to one list. A single API takes its coordinate from the first
    // provider in the status; without a status it has none, and a call that names a binding is
    // then refused.
    const selected =
      selection === 'all'
        ? (answer as readonly SelectedPluginService[])
        : [{ api: answer as PluginServiceApi, coordinate: status?.providers[0] }];
    // With no binding named the first entry is taken. An empty list has no first entry and ends in
    // the refusal below, like a name that matches nothing.
    const chosen = binding === undefined ? selected[0] : selected.find(({ coordinate }) => coordinate === binding);
    if (!chosen)
      throw pluginMainServiceRefused('service_binding_unavailable', 'The contract is not a selected binding');
    return chosen.api;
  }
}
