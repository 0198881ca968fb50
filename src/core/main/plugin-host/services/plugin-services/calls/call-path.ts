/** The road of one service call through the host, from the consumer's request to the answer that it may have. */
import { PLUGIN_SERVICE_CALL_TOTAL_MS } from '#contracts/plugin-api/contracts/service-names.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { resolvePluginServiceDelegatedEffect } from '#contracts/plugin-api/services/delegation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { ServiceCallControl } from '#contracts/plugin-api/workers/argument-primitives/services.ts';
import { clonePluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { PluginServiceCallGraph } from '#core/shared/plugin-api/services/call-graph.ts';
import type { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { requiredServiceRow } from '#core/shared/plugin-api/services/manifest-contract.ts';
import { assertPluginCallCurrent } from '../../../runtime/broker/contract.ts';
import type { PluginServiceCaller, PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { PluginServiceControl } from '../contract.ts';
import type { MainServiceOperations, PluginMainServiceCoordinator } from '../coordinator/coordinator.ts';
import { assertMainServiceSession, type MainServiceProvider, type ServiceSnapshot } from '../coordinator/session.ts';
import { serviceOwnerKey, type ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';
import {
  asServiceRefusal,
  isOutcomeUnknown,
  ProviderAnsweredFailure,
  providerFailure,
} from '#core/shared/plugin-api/services/calls/refusals.ts';
import {
  keyedMainServiceCall,
  pluginMainServiceEffectRequired,
} from '#core/shared/plugin-api/services/calls/admission.ts';
import { openCallSignal } from '#core/shared/plugin-api/services/calls/call-signal.ts';
import type { ServiceTunnelTickets } from './delegated-tunnels.ts';
import {
  type ServiceCallRecord,
  ServiceIdempotencyGroups,
} from '#core/shared/plugin-api/services/calls/idempotency.ts';
import type { ServiceAnswer, ServiceDispatchPlan } from '#core/shared/plugin-api/services/calls/plan.ts';

/**
 * Without a `deadline` the call gets `PLUGIN_SERVICE_CALL_TOTAL_MS` from its arrival. Finding a
 * provider, starting one if need be, and the operation itself all draw on that one span.
 */
export interface ServiceCallRequest {
  readonly caller: PluginServiceCaller;
  readonly lookup: ServiceLookup;
  readonly operation: string;
  readonly args: readonly unknown[];
  readonly control?: ServiceCallControl | undefined;
  readonly deadline?: number | undefined;
}

export interface ServiceCallPathPorts {
  readonly coordinator: Pick<PluginMainServiceCoordinator, 'provider'>;
  readonly clock: Clock;
  readonly tunnels: ServiceTunnelTickets;
  handles(owner: PluginServiceOwner): PluginServiceHandles;
  /** Of the consumer's window; none where the host has no say in windows. */
  control(owner: PluginServiceOwner): PluginServiceControl | undefined;
  tierOf(owner: PluginServiceOwner): string;
  /** Starts the providers of a requirement that nobody serves. */
  ensure(session: MainServiceOperations, request: ServiceCallRequest, deadline: number): Promise<void>;
  /**
   * The plan carries hooks that the dispatcher has to use: `beforeDispatch` spends the gesture,
   * and `onDispatched` marks the call as sent, which decides how a later failure is reported.
   */
  dispatch(plan: ServiceDispatchPlan): Promise<ServiceAnswer>;
}

export type ServiceCallPath = ReturnType<typeof createServiceCallPath>;

/**
 * Holds one call graph and one set of idempotency groups for all calls made through it. `call`
 * picks a provider, answers from its mirror if it can, and otherwise hands `run` to the keyed
 * call. `run` enters the graph, joins the signals, claims a gesture, builds the plan and
 * dispatches it.
 */
export function createServiceCallPath(ports: ServiceCallPathPorts) {
  const { clock } = ports;
  const graph = new PluginServiceCallGraph();
  const idempotency = new ServiceIdempotencyGroups();

  // Providers are started only when the first look finds no binding, and then there is exactly one
  // more look. That one may come back empty too; `providerFor` turns this into a refusal.
  async function selectionFor(
    operations: MainServiceOperations,
    request: ServiceCallRequest,
    deadline: number,
  ): Promise<ServiceSnapshot> {
    const { lookup, caller } = request;
    const now = await operations.resolve(lookup, caller, deadline);
    if (now.bindings.length > 0) return now;
    await ports.ensure(operations, request, deadline);
    return operations.resolve(lookup, caller, deadline);
  }

  /** The first of the selected, or the one that the call names. */
  function providerFor(
    operations: MainServiceOperations,
    { lookup, operation, control = {} }: ServiceCallRequest,
    { selection, bindings }: ServiceSnapshot,
  ): MainServiceProvider {
    const { binding: coordinate, selectionRevision, apiHandle } = control;
    let binding = bindings[0];
    if (coordinate !== undefined) {
      binding = bindings.find((each) => each.coordinate === coordinate);
      // It tells a selection that has moved from a provider that is none.
      operations.contractForSelectedBinding(lookup, binding?.id ?? '', selectionRevision!);
    }
    // A handle decides over a coordinate and over the first binding, since the API lives in the
    // provider that returned it. If that provider is no longer among the selected, `binding`
    // becomes undefined and the call is refused, not passed to another provider.
    if (apiHandle) {
      const service = bindings[0]?.name ?? '';
      const { provider } = ports.handles(operations.session.owner).resolveApi(apiHandle, service, undefined, operation);
      binding = bindings.find(({ id }) => id === provider);
    }
    const provider = binding && ports.coordinator.provider(binding.id);
    if (provider) return provider;
    // The selection's own reason becomes part of the code; without one the code is
    // `service_provider_unavailable`.
    const reason = selection.reason ?? 'provider_unavailable';
    throw pluginMainServiceRefused(`service_${reason}`, 'No provider of the service can be used');
  }

  /** Only the host knows who calls whom, so it alone says whether a tunnel may be opened. */
  function delegatedEffect(
    plan: Omit<ServiceDispatchPlan, 'effect'>,
    provider: MainServiceProvider,
    consumer: MainServiceOperations,
  ) {
    const { descriptor, operation, binding, lookup, args, signal, control, assertCurrent } = plan;
    const compiled = descriptor.wire && ownRow(descriptor.wire.operations, operation)?.normalized;
    // The compiled wire contract goes first, and the plain contract is read when that names no
    // delegated effect. An operation with neither goes on without a tunnel.
    const effect = compiled?.delegatedEffect ?? ownRow(descriptor.contract.operations, operation)?.delegatedEffect;
    if (!effect) return undefined;
    const [provided, required] = [provider.owner.manifest, consumer.session.manifest];
    // The declaration is found by the digest of the contract that was bound, not by the service's
    // name, so a provider's binding for another contract isn't taken.
    const declaration = provided.services?.provides?.find(({ effectBindings = [] }) =>
      effectBindings.some(({ contractDigest }) => contractDigest === binding.contractDigest),
    );
    const resolved = resolvePluginServiceDelegatedEffect({
      contractDigest: binding.contractDigest,
      operation: { id: operation, delegatedEffect: effect },
      provider: {
        tier: ports.tierOf(plan.provider),
        capabilities: pluginDeclaredCapabilities(provided as PluginManifest),
        effectBindings: declaration?.effectBindings,
      },
      consumer: {
        capabilities: pluginDeclaredCapabilities(required as PluginManifest),
        delegatedEffects: requiredServiceRow(required, lookup.id)?.delegatedEffects,
      },
      // It is spent before the provider hears of the call.
      actionSlots: ['service-gesture'],
    });
    // A refusal ends the call, whereas a result without a binding lets it go on with no tunnel.
    if (resolved.refusal !== null) {
      const message = `${binding.name}.${operation} cannot carry its delegated effect here`;
      throw pluginMainServiceRefused(resolved.refusal, message);
    }
    if (!resolved.binding) return undefined;
    // Only a ticket is made here; no tunnel starts yet. It takes over the call's deadline, signal
    // and `assertCurrent`, which `redeem` checks before and after the start, so a tunnel that
    // comes up after its call has ended is closed again.
    return ports.tunnels.issue({
      provider: plan.provider,
      consumer: plan.consumer,
      delegation: {
        consumer: plan.consumer.pluginId,
        service: binding.name,
        contractDigest: binding.contractDigest,
        operationId: operation,
        selector: args[0],
      },
      binding: resolved.binding,
      deadlineAt: control.deadline,
      signal,
      assertCurrent,
    });
  }

  async function run(
    operations: MainServiceOperations,
    request: ServiceCallRequest,
    provider: MainServiceProvider,
    total: number,
    record: ServiceCallRecord,
  ): Promise<unknown> {
    const { session } = operations;
    const { caller, lookup, operation, args, control = {} } = request;
    const { descriptor, dto: binding } = provider;
    const compiled = descriptor.wire && ownRow(descriptor.wire.operations, operation)?.normalized;
    const { timeoutMs } = compiled ?? descriptor.contract.operations[operation]!;
    const consumer = session.owner;
    const owner = provider.owner.owner;
    // Set before the first step that can fail, because the catch below reads it. A service without
    // a wire contract counts as not read-only.
    record.readOnly = compiled?.effect === 'read';
    // The deadline is the nearer of the two: with 60 seconds left and a timeout of 30, the
    // operation gets 30; with 10 left, it gets 10. `parentCall` ties a call made while serving
    // another to that one.
    const {
      call,
      signal: cut,
      release,
    } = graph.begin({
      consumer: serviceOwnerKey(consumer),
      provider: serviceOwnerKey(owner),
      binding: binding.coordinate,
      operation,
      parent: control.parentCall,
      deadline: Math.min(total, clock.now() + timeoutMs),
    });
    // One signal for whatever may end the call: its deadline, the caller, the end of the provider,
    // the consumer's session, or a cut from the graph.
    const ends = openCallSignal({
      clock,
      deadlineAt: call.deadline,
      caller: caller.signal,
      provider: provider.lifetime,
      others: [session.abort.signal, cut],
    });
    const { signal } = ends;
    let gesture: { close(): void } | undefined;
    try {
      // Resolved once more, now against the chosen binding's id. The plan gets the provider's
      // local handle, not the consumer's reference.
      const apiHandle =
        control.apiHandle &&
        ports.handles(consumer).resolveApi(control.apiHandle, binding.name, binding.id, operation).local;
      // Handed on to the dispatcher and the tunnel, which wait between their steps. Both sessions
      // and the caller are looked at anew on each use, since any of them may have ended meanwhile.
      const assertCurrent = (): void => {
        signal.throwIfAborted();
        assertMainServiceSession(session);
        assertMainServiceSession(provider.owner);
        assertPluginCallCurrent(caller);
      };
      const needsEffect = pluginMainServiceEffectRequired({ descriptor, operation });
      const windowControl = needsEffect ? ports.control(consumer) : undefined;
      if (needsEffect) {
        if (!windowControl) throw pluginMainServiceRefused('service_gesture_required', 'Nobody can make this gesture');
        // The gesture is claimed here but not yet spent. It is asserted again after the wait,
        // since it may have changed while the window answered.
        gesture = await windowControl.prepare(caller, call.deadline);
        windowControl.assertGesture(caller);
      }
      const plan: Omit<ServiceDispatchPlan, 'effect'> = {
        consumer,
        provider: owner,
        caller,
        lookup,
        binding,
        descriptor,
        operation,
        args,
        control: { deadline: call.deadline, idempotencyKey: control.idempotencyKey, apiHandle },
        call,
        signal,
        needsWindow: needsEffect,
        async beforeDispatch() {
          assertCurrent();
          // Awaited, so the gesture is spent before the dispatch can go on. Operations that need
          // none have no `windowControl` and ask the window nothing.
          await windowControl?.spend(caller, call.deadline);
        },
        onDispatched: () => void (record.dispatched = true),
        assertCurrent,
      };
      // Comes after the gesture has been claimed, so a call refused for want of one leaves no
      // ticket behind.
      const tunnel = delegatedEffect(plan, provider, operations);
      const answer = await ports.dispatch({
        ...plan,
        ...(tunnel && { effect: tunnel.lease, proveTunnel: tunnel.prove }),
      });
      record.carriesRefs = answer.carriesRefs;
      return answer.value;
    } catch (error) {
      // A failure that the provider itself answered is read against the errors that its operation
      // declares; everything else becomes a refusal of the host.
      const refusal =
        error instanceof ProviderAnsweredFailure
          ? providerFailure(error, compiled?.errors, record.dispatched)
          : asServiceRefusal(error);
      // If the record shows that the work may have been done, the caller gets `outcome_unknown` in
      // place of the plain refusal, which stays as its cause. The record is spread here, at the
      // end, so it shows how far the call came.
      if (isOutcomeUnknown(refusal, { ...record, keyed: control.idempotencyKey !== undefined })) {
        const unknown = pluginMainServiceRefused(
          'outcome_unknown',
          'The service call ended without a definite outcome',
        );
        throw Object.assign(unknown, { cause: refusal });
      }
      throw refusal;
    } finally {
      // Undone in the reverse order of the steps above, on success and on failure alike. `gesture`
      // is undefined if none was needed or its claim failed.
      gesture?.close();
      ends.release();
      release();
    }
  }

  return {
    get active(): number {
      return graph.size;
    },

    async call(operations: MainServiceOperations, request: ServiceCallRequest): Promise<unknown> {
      const { operation, args, control = {} } = request;
      const deadline = request.deadline ?? clock.now() + PLUGIN_SERVICE_CALL_TOTAL_MS;
      try {
        const snapshot = await selectionFor(operations, request, deadline);
        const provider = providerFor(operations, request, snapshot);
        // A mirrored value answers without entering the graph, asking for a gesture or reaching
        // the provider. `has` is asked instead of testing the value, so an empty one counts as an
        // answer too. The caller gets a clone and can't change the mirror through it.
        if (args.length === 0 && provider.mirror.has(operation)) {
          return clonePluginWorkerValue(provider.mirror.get(operation));
        }
        // The `await` keeps a rejection inside this `try`; without it the error would leave
        // without passing `asServiceRefusal`. As scope, a sole binding of `product.board` gives
        // its name and the operation, while one among several gives its coordinate.
        return await keyedMainServiceCall({
          provider,
          operation,
          args,
          control,
          cache: idempotency.join(operations.session.key, operations.session.owner),
          // Whoever serves it next, a call that was made is not made again; only calls to many are apart.
          scope: `${snapshot.bindings.length > 1 ? provider.dto.coordinate : provider.dto.name}\0${operation}`,
          run: (record) => run(operations, request, provider, deadline, record),
        });
      } catch (error) {
        throw asServiceRefusal(error);
      }
    },

    // Wants the same session key with which `call` joined the group.
    sessionClosed: (key: string) => idempotency.leave(key),
    dispose: () => graph.clear(),
  };
}
