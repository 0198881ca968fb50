/** The road of one call from a worker of this window to another, and what its answer holds. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { isPluginServiceHandleRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { pluginServiceContractDigest } from '#contracts/plugin-api/services/contract.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { ServiceCallControl } from '#contracts/plugin-api/workers/argument-primitives/services.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import {
  keyedMainServiceCall,
  pluginMainServiceEffectRequired,
  prepareMainLegacyArguments,
} from '#core/shared/plugin-api/services/calls/admission.ts';
import type { AdmittedPluginServiceCall } from '#core/shared/plugin-api/services/call-graph.ts';
import { openCallSignal } from '#core/shared/plugin-api/services/calls/call-signal.ts';
import type { ServiceHostCallbacks } from '#core/shared/plugin-api/services/calls/host-callbacks.ts';
import { ServiceIdempotencyCache, type ServiceCallRecord } from '#core/shared/plugin-api/services/calls/idempotency.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { ServiceAnswer, ServiceDispatchPlan } from '#core/shared/plugin-api/services/calls/plan.ts';
import { asServiceRefusal, isOutcomeUnknown } from '#core/shared/plugin-api/services/calls/refusals.ts';
import { createPluginMainServiceWireDispatcher } from '#core/shared/plugin-api/services/calls/wire-dispatcher.ts';
import { reserveServiceCall } from '#core/shared/plugin-api/services/holdings/call-reservation.ts';
import { type ServiceRefChildPort, ServiceRefChildSet } from '#core/shared/plugin-api/services/holdings/children.ts';
import { SERVICE_HANDLE_TOKEN } from '#core/shared/plugin-api/services/holdings/handle-values.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { encodeLegacyServiceValue, legacyServiceTraversal } from '#core/shared/plugin-api/services/legacy-values.ts';
import { serviceBindings } from '../../../services/consumer-apis.ts';
import type { PluginServiceApi, PluginServiceProviderBinding } from '../../../services/contract.ts';
import { dispatchServiceCall } from '../../../services/dispatch.ts';
import type { WorkerServiceBridgeOptions } from './contract.ts';
import { PendingGesture } from './pending-gesture.ts';
import type { ServiceRequirementRow } from './requirements.ts';
import { returnedApiOf } from './returned-apis.ts';
import { delegateRootRefs } from './root-refs.ts';
import { delegationFor, serviceCallTicket, type ServiceCallTicket } from './tickets.ts';

export interface ConsumerCall {
  readonly requirement: ServiceRequirementRow;
  readonly operation: string;
  readonly args: readonly unknown[];
  readonly control: ServiceCallControl;
  /** The dispatch inside which the worker calls. */
  readonly invocation: string | undefined;
  /**
   * A moment on the bridge's clock and not a length of time, since `#run` compares it with now
   * plus the operation's `timeoutMs`.
   */
  readonly deadline: number;
}

/**
 * What `#run` puts together for one call. It is filed under the provider object in `#routes`,
 * because the relay of the wire dispatcher is given only that object and has to get back to the
 * api, the binding and the ticket.
 */
interface Route {
  readonly plan: ServiceDispatchPlan;
  readonly api: PluginServiceApi;
  readonly binding: PluginServiceProviderBinding;
  readonly ticket: ServiceCallTicket;
}

export interface ConsumerCallPorts {
  readonly options: WorkerServiceBridgeOptions;
  readonly owner: PluginServiceOwner;
  readonly callbacks: ServiceHostCallbacks;
  /**
   * Admits a call under its parent. From then on the deadline and signal of the admission bound
   * the call, and whoever began it has to release it.
   */
  begin(
    binding: PluginServiceProviderBinding,
    operation: string,
    parent: string | undefined,
    deadline: number,
  ): AdmittedPluginServiceCall;
  /** A promise only where the provider has to start first. */
  apiFor(call: ConsumerCall): PluginServiceApi | Promise<PluginServiceApi>;
}

/** The key of a binding in all tallies: a provider that has started anew is another. */
function bindingKey({ coordinate, generation }: PluginServiceProviderBinding): string {
  // The NUL keeps the two parts apart: without it, coordinate `a1` with generation `2` and
  // coordinate `a` with generation `12` would both give `a12`.
  return `${coordinate}\0${generation}`;
}

/**
 * Used where the window gives no port for refs. Deriving a child is refused with a code, while
 * closing one does nothing, so the cleanup after a call needs no case of its own.
 */
const NO_REFS: ServiceRefChildPort = {
  deriveChild: async () => {
    throw pluginMainServiceRefused('service_ref_not_delegable', 'Service ref delegation is unavailable');
  },
  closeChild: async () => undefined,
};

/**
 * `call` finds the provider's api, in time or not at all, and passes through
 * `keyedMainServiceCall` to `#run`, which admits the call and builds its plan. A binding with a
 * wire then goes through the wire dispatcher and one without goes through `#dispatchPlain`; both
 * end in `#enter`, the one place where the api's operation is run. Afterwards the caller reports
 * the answer as `delivered` or gives it to `abandonResult`.
 */
export class WorkerConsumerCalls {
  readonly handles: PluginServiceHandles;
  /** By the id of the call. */
  readonly #cancellations = new Map<string, AbortController>();
  /**
   * Holds calls without an id too, which `cancel` cannot reach but `dispose` must still abort.
   */
  readonly #running = new Set<AbortController>();
  readonly #idempotency = new ServiceIdempotencyCache();
  readonly #ports: ConsumerCallPorts;
  readonly #clock: Clock;
  readonly #refs: ServiceRefChildPort;
  /**
   * The keys are compared as objects, and `#providerOf` makes a new one for each run, so two calls
   * under way to the same provider never overwrite each other's route. Being weak, the map needs
   * no cleanup when a call ends.
   */
  readonly #routes = new WeakMap<PluginServiceOwner, Route>();
  readonly #wire: ReturnType<typeof createPluginMainServiceWireDispatcher>;

  constructor(ports: ConsumerCallPorts) {
    const { options } = ports;
    this.#ports = ports;
    this.#clock = options.clock ?? systemClock;
    this.#refs = options.refs ?? NO_REFS;
    this.handles = new PluginServiceHandles(options.pluginId, this.#clock);
    this.#wire = createPluginMainServiceWireDispatcher({
      refs: this.#refs,
      handles: () => this.handles,
      relay: (provider) => ({
        invoke: (_name, _version, operation, args, { onDispatched, signal, maxHandles } = {}) => {
          // Reported before the api is entered, so an operation that throws at once still counts
          // as dispatched.
          onDispatched?.();
          // The `!` rests on `#run` filing the route before it dispatches. An undefined `signal`
          // falls back to the plan's own in `#enter`.
          return this.#enter(this.#routes.get(provider)!, operation, args, signal, maxHandles);
        },
        adoptHandle: (ref) => this.#routes.get(provider)?.binding.adoptLocalHandle?.(ref),
      }),
      closeLocalHandle: async (provider, ref) => this.#routes.get(provider)?.binding.closeLocalHandle?.(ref),
      dispatchOptions: () => ({}),
      reportFailure: (error) => options.onError?.(error),
    });
  }

  get active(): number {
    return this.#running.size;
  }

  /**
   * An id that is unknown, or whose call has ended, is ignored. This only aborts the controller;
   * the promise of `call` settles when the step under way notices the signal.
   */
  cancel(callId: string): void {
    const reason = pluginMainServiceRefused('service_call_cancelled', 'The service call was cancelled');
    this.#cancellations.get(callId)?.abort(reason);
  }

  async call(asked: ConsumerCall): Promise<unknown> {
    const { control } = asked;
    const controller = new AbortController();
    const gesture = new PendingGesture(this.#ports.options.actions);
    this.#running.add(controller);
    // Registered before the first wait, so that a call can be cancelled while its provider is
    // still starting.
    if (control.callId !== undefined) this.#cancellations.set(control.callId, controller);
    try {
      const api = await this.#apiInTime(asked, controller.signal);
      const binding = serviceBindings.get(api);
      if (!binding) throw pluginMainServiceRefused('service_provider_unavailable', 'The service has no live provider');
      const { contract, wire } = binding;
      const call = { ...asked, control: cancellableWhereDeclared(asked, binding) };
      // The `await` matters: without it the `finally` below would release the gesture and forget
      // the controller while the call still ran, and the `catch` would miss its failure. In
      // `scope`, a requirement that selects `all` uses the coordinate, so one idempotency key sent
      // to two providers of a service falls into two scopes. Otherwise the contract's name is
      // used, and a repeat that lands on another provider stays in the same scope.
      return await keyedMainServiceCall({
        provider: { descriptor: { contract, wire } },
        operation: call.operation,
        args: call.args,
        control: call.control,
        cache: this.#idempotency,
        scope: `${call.requirement.selection === 'all' ? binding.coordinate : contract.name}\0${call.operation}`,
        run: (record) => this.#run(call, api, binding, controller, gesture, record),
      });
    } catch (error) {
      throw asServiceRefusal(error);
    } finally {
      gesture.release();
      this.#running.delete(controller);
      if (control.callId !== undefined) this.#cancellations.delete(control.callId);
    }
  }

  delivered(value: unknown): void {
    void this.#wire.delivered(value);
  }

  /** The answer did not reach the worker, so nothing in it may stay open. */
  async abandonResult(value: unknown): Promise<void> {
    // The wire dispatcher discards what it knows of the answer first; the loop then closes the
    // handles that are still owned here.
    await this.#wire.discardResult(value);
    for (const ref of this.#handlesIn(value)) {
      try {
        // Asked again for each ref, because `#handlesIn` may list one twice or list one that isn't
        // owned here, and closing one may have ended another.
        if (this.handles.owns(ref)) await this.handles.close(ref);
      } catch (error) {
        // A handle that fails to close must not keep the remaining ones open.
        this.#ports.options.onError?.(error);
      }
    }
  }

  async dispose(): Promise<void> {
    this.#idempotency.clear();
    // Both disposals are started here but awaited last. Waiting at this point would let the
    // running calls go on until everything had closed.
    const closing = Promise.all([this.handles.dispose(), this.#wire.disposeSession(this.#ports.owner)]);
    for (const controller of this.#running) controller.abort(new Error('The plugin was deactivated'));
    this.#cancellations.clear();
    await closing;
  }

  /** A provider that has to start first takes its time from the call's own, and the call can be given up meanwhile. */
  async #apiInTime(asked: ConsumerCall, caller: AbortSignal): Promise<PluginServiceApi> {
    const starting = this.#ports.apiFor(asked);
    // A provider that is already running answers directly, and then no signal or timer has to be
    // set up.
    if (!(starting instanceof Promise)) return starting;
    const { signal, release } = openCallSignal({
      clock: this.#clock,
      deadlineAt: asked.deadline,
      caller,
      others: [],
    });
    // Can only reject. It gives the race a way to end, although the start itself isn't stopped by
    // it.
    const ended = Promise.withResolvers<never>();
    signal.addEventListener('abort', () => ended.reject(signal.reason), { once: true });
    try {
      const api = await Promise.race([starting, ended.promise]);
      // A signal that was aborted before the listener was added fires no event, and one may also
      // abort just after the start has won the race. Both cases are caught here.
      signal.throwIfAborted();
      return api;
    } finally {
      release();
    }
  }

  async #run(
    call: ConsumerCall,
    api: PluginServiceApi,
    binding: PluginServiceProviderBinding,
    controller: AbortController,
    gesture: PendingGesture,
    record: ServiceCallRecord,
  ): Promise<unknown> {
    const { options, owner } = this.#ports;
    const { operation, args, control, invocation, requirement, deadline } = call;
    const { contract, wire } = binding;
    // Undefined for a binding without a wire, or one whose wire has no row for the operation. The
    // contract's declaration then supplies the timeout and the delegated effect.
    const compiled = wire && ownRow(wire.operations, operation)?.normalized;
    const declared = contract.operations[operation]!;
    const { timeoutMs } = compiled ?? declared;
    // True only where a compiled row says `read`, so a call to a plain contract is never taken for
    // a read when its outcome is judged below.
    record.readOnly = compiled?.effect === 'read';
    const key = bindingKey(binding);
    // The same `key` becomes `plan.binding.id`, under which `#dispatchPlain` mints its handles. As
    // it holds the generation, a handle is looked up under the start of the provider that it is
    // used with.
    const apiHandle =
      control.apiHandle && this.handles.resolveApi(control.apiHandle, contract.name, key, operation).local;

    const { actions, manifest, pluginId, principal } = options;
    const lending = {
      manifest,
      pluginId,
      principal,
      actions,
      invocation,
      requirementId: requirement.id,
      service: contract.name,
    };
    // `delegationFor` is called below only for its refusal: a consumer whose requirement doesn't
    // declare the effect is turned away before anything is admitted.
    const delegatedEffect = compiled?.delegatedEffect ?? declared.delegatedEffect;
    // Such a provider spends the gesture itself, when its turn has come.
    if (delegatedEffect) delegationFor(lending, delegatedEffect, args[0]);
    else if (pluginMainServiceEffectRequired({ descriptor: { contract, wire }, operation })) {
      // Only held for now. `beforeDispatch` spends it, and the `finally` in `call` lets go of it
      // if the call ends before that.
      gesture.holdGesture(invocation);
    }

    // The earlier limit wins. With a deadline of 10000 and a clock at 8000, a timeout of 5000
    // gives 10000, while a timeout of 1000 gives 9000.
    const total = Math.min(deadline, this.#clock.now() + timeoutMs);
    const admitted = this.#ports.begin(binding, operation, control.parentCall, total);
    // One signal for three ends: the admitted deadline, a cancellation or `dispose` through the
    // controller, and the signal of the admission.
    const { signal, release } = openCallSignal({
      clock: this.#clock,
      deadlineAt: admitted.call.deadline,
      caller: controller.signal,
      others: [admitted.signal],
    });
    const ticket = serviceCallTicket(lending);
    const provider = this.#providerOf(binding);
    const plan: ServiceDispatchPlan = {
      consumer: owner,
      provider,
      caller: { ...owner, signal },
      lookup: { id: requirement.id, version: requirement.minVersion },
      binding: {
        id: key,
        name: contract.name,
        version: contract.version,
        coordinate: binding.coordinate,
        providerId: binding.providerId,
        contractDigest: wire?.digest ?? pluginServiceContractDigest(contract),
        operations: Object.keys(contract.operations),
      },
      descriptor: { contract, wire, providerVersion: binding.providerVersion },
      operation,
      args,
      control: { deadline: admitted.call.deadline, idempotencyKey: control.idempotencyKey, apiHandle },
      call: admitted.call,
      signal,
      needsWindow: false,
      ...(delegatedEffect && { effect: tunnelLease(ticket) }),
      beforeDispatch: async () => gesture.spend(),
      onDispatched: () => void (record.dispatched = true),
      // Asked again right before a dispatch, since the waits before it leave time for the call to
      // be aborted, the consumer to go or the provider to end.
      assertCurrent() {
        signal.throwIfAborted();
        owner.assertCurrent();
        if (!binding.isLive()) {
          throw pluginMainServiceRefused('service_provider_unavailable', 'The service provider ended');
        }
      },
    };
    const route = { plan, api, binding, ticket };
    // Has to come before the dispatch, as the relay looks the route up by this very object.
    this.#routes.set(provider, route);
    try {
      const answer = await (wire ? this.#wire.dispatch(plan) : this.#dispatchPlain(route, control));
      record.carriesRefs = answer.carriesRefs;
      return answer.value;
    } catch (error) {
      const refusal = asServiceRefusal(error);
      // Decided from what the record has gathered, such as whether the call was dispatched and was
      // a read, and from whether it had an idempotency key. The first refusal is kept as the
      // `cause`.
      if (!isOutcomeUnknown(refusal, { ...record, keyed: control.idempotencyKey !== undefined })) throw refusal;
      const message = 'The service call ended without a definite outcome';
      throw Object.assign(pluginMainServiceRefused('outcome_unknown', message), { cause: refusal });
    } finally {
      // If the provider's answer comes only after this, `claimDelegatedAnswer` sees the mark and
      // releases the tunnel's lease, because no consumer is left to use it.
      ticket.settled = true;
      release();
      admitted.release();
    }
  }

  #enter(
    { plan, api, ticket }: Route,
    operation: string,
    args: readonly unknown[],
    signal: AbortSignal = plan.signal,
    maxHandles?: number,
  ): Promise<unknown> {
    const { call, control } = plan;
    const { idempotencyKey, apiHandle } = control;
    // Taken off the api and called without a receiver, so the operations of an api have to work
    // without `this`.
    const run = api[operation] as (...all: unknown[]) => Promise<unknown>;
    return dispatchServiceCall({ call, signal, idempotencyKey, apiHandle, maxHandles, ticket }, () => run(...args));
  }

  /** Of a service of the product's own, whose values hold functions and objects. */
  async #dispatchPlain(route: Route, control: ServiceCallControl): Promise<ServiceAnswer> {
    const { options, callbacks } = this.#ports;
    const { plan } = route;
    const { binding, descriptor, operation: name, signal, lookup } = plan;
    const operation = descriptor.contract.operations[name]!;
    // Reserved before the `try`, when nothing else is open, so a refusal here leaves nothing to
    // undo.
    const reservation = reserveServiceCall({
      consumer: options.pluginId,
      provider: route.binding.providerId,
      binding: binding.id,
      handles: this.handles,
      responseBytes: operation.limits.responseBytes,
      responseRefs: {},
      handleRows: [],
      requestChildren: {},
    });
    const children = new ServiceRefChildSet(this.#refs, (error) => options.onError?.(error));
    // Always undoes what the call has opened so far: at first nothing, then the raw answer, and at
    // last the handle that was minted for it.
    let closeOpened = (): unknown => undefined;
    try {
      // Turns the id of a callback in the worker into a function that calls it there. Without a
      // provider port the function answers undefined.
      const callbackOf =
        (id: string) =>
        (...inner: unknown[]) =>
          options.provider?.callback(id, inner);
      const args = prepareMainLegacyArguments(plan.args, operation, control, signal, callbackOf);
      const parties = { source: options.principal, receiver: route.binding.principal };
      await delegateRootRefs(operation, args, parties, options.refs, children);
      // The gesture is spent only after the arguments are prepared and their refs delegated, so a
      // call that fails on its arguments doesn't cost the person's gesture.
      await plan.beforeDispatch();
      // Nothing is awaited between this check and `#enter`, so the call cannot be aborted in
      // between.
      plan.assertCurrent();
      plan.onDispatched();
      const answer = await this.#enter(route, name, args);
      const where = { service: binding.name, operation: name, provider: binding.id };
      const api = returnedApiOf(answer);
      // The contract names the member of the answer that closes it. That member is later called
      // with the answer as its `this`.
      const close = membersOf(operation.handle)['close'];
      const closer = typeof close === 'string' ? membersOf(answer)[close] : undefined;
      closeOpened = () => (api ? api.close() : typeof closer === 'function' && Reflect.apply(closer, answer, []));
      if (api) {
        const place = { ...where, lookup: lookup.id, version: lookup.version ?? binding.version };
        // Minted before it is adopted: if minting throws, `closeOpened` still closes the api that
        // nobody has received.
        const value = this.handles.mintApi(api.local, place, api.methods, api.close, api.subscriptions);
        api.adopt();
        return { value, carriesRefs: true };
      }
      // An answer of `{ ok: false }` opened nothing and goes back as a plain value. One without an
      // `ok` counts as opened, since only an explicit `false` rules it out.
      const opens = typeof close === 'string' && membersOf(answer)['ok'] !== false;
      const endpoint = plan.effect?.endpoint;
      const value = opens ? this.handles.mint(answer, close, where, endpoint) : answer;
      // From here the handle stands for the answer, so a failure while encoding has to close it
      // through the handle and not through the raw closer.
      if (opens) closeOpened = () => this.abandonResult(value);
      const hold = (held: (...args: unknown[]) => unknown) => callbacks.hold(held, binding.providerId);
      const encoded = encodeLegacyServiceValue(value, hold, legacyServiceTraversal());
      return { value: encoded, carriesRefs: opens };
    } catch (error) {
      // The consumer gets nothing that it could close.
      await Promise.try(closeOpened).catch((failure: unknown) => options.onError?.(failure));
      // A failure to close went to `onError`; the consumer gets the error that ended the call.
      throw error;
    } finally {
      // Refs lent to the provider end with the call, on success as well as on failure.
      await children.close();
      reservation.release();
    }
  }

  #providerOf(binding: PluginServiceProviderBinding): PluginServiceOwner {
    const { providerId, principal, generation } = binding;
    // Starts from the consumer's owner and replaces what identifies the plugin, so the remaining
    // fields are those of this window.
    return {
      ...this.#ports.owner,
      pluginId: providerId,
      principal: principal ?? ('' as PluginServiceOwner['principal']),
      generation: `${canonicalPluginServiceName(binding.contract.name)}:${generation}`,
      assertCurrent() {
        if (!binding.isLive()) {
          throw pluginMainServiceRefused('service_provider_unavailable', 'The service provider ended');
        }
      },
    };
  }

  #handlesIn(value: unknown): PluginRef[] {
    const found: PluginRef[] = [];
    // A list of work instead of recursion, so a deeply nested answer cannot exhaust the call
    // stack.
    const pending = [value];
    while (pending.length > 0) {
      const item = pending.pop();
      if (typeof item !== 'object' || item === null) continue;
      if (isPluginServiceHandleRef(item) && this.handles.owns(item)) found.push(item);
      // A handle travels as an object whose single key is the token. With a second key beside it,
      // the object is walked like any other.
      const token = Object.keys(item).length === 1 ? membersOf(item)[SERVICE_HANDLE_TOKEN] : undefined;
      if (isPluginServiceHandleRef(token)) found.push(token);
      else pending.push(...(Object.values(item) as unknown[]));
    }
    return found;
  }
}

/** The broker marks every call, whatever its operation can do. */
function cancellableWhereDeclared(
  { operation, control }: ConsumerCall,
  { contract, wire }: PluginServiceProviderBinding,
): ServiceCallControl {
  const compiled = ownRow(wire?.operations ?? {}, operation)?.normalized;
  const declared = ownRow(contract.operations, operation)?.cancellation.mode ?? 'none';
  const isDeclared = compiled ? compiled.cancellation === 'cooperative' : declared !== 'none';
  // With a mode of `none`, `{ cancellable: true, callId: 'c1' }` becomes `{ callId: 'c1' }`.
  // `cancel` still works for it, because `call` registers the id from the control as it was asked.
  const { cancellable, ...others } = control;
  return isDeclared && cancellable ? control : others;
}

/** The tunnel is the provider's, and closes with the handle that the answer made of it. */
function tunnelLease(ticket: ServiceCallTicket): NonNullable<ServiceDispatchPlan['effect']> {
  // The endpoint is read from the ticket only when it is asked for, since `claimDelegatedAnswer`
  // sets it once the provider has answered.
  return {
    async endpoint() {
      if (ticket.endpoint) return ticket.endpoint();
      throw pluginMainServiceRefused('delegated_effect_not_permitted', 'The provider opened no tunnel in this call');
    },
    commit: () => undefined,
    abandon: () => undefined,
    close: () => undefined,
  };
}
