/** Calls of services without a contract file of their own: those of the product, with objects and callbacks. */
import { isPluginServiceHandleRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { reserveServiceCall } from '#core/shared/plugin-api/services/holdings/call-reservation.ts';
import {
  builtinServiceApiValue,
  SERVICE_HANDLE_TOKEN,
} from '#core/shared/plugin-api/services/holdings/handle-values.ts';
import type { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import {
  decodeLegacyServiceValue,
  encodeLegacyServiceValue,
  legacyServiceTraversal,
} from '#core/shared/plugin-api/services/legacy-values.ts';
import {
  type ServiceEventLifetime,
  validateResponse,
  validateValue,
  wrapEvents,
} from '#core/shared/plugin-api/services/operation-boundary.ts';
import {
  type BuiltinApiResponse,
  type BuiltinProviderPort,
  lateFactoryCleanup,
  prepareBuiltinApiResponse,
} from '#core/shared/plugin-api/services/calls/builtin-api-response.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import { serviceOwnerKey } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { ServiceHostCallbacks } from '#core/shared/plugin-api/services/calls/host-callbacks.ts';
import type {
  DelegatedEffectLease,
  ServiceAnswer,
  ServiceDispatchPlan,
} from '#core/shared/plugin-api/services/calls/plan.ts';
import type { RelayInvocation } from '#core/shared/plugin-api/services/calls/invocation.ts';
import type { ServiceWorkerRelay } from './relay.ts';

export interface LegacyDispatcherPorts {
  handles(owner: PluginServiceOwner): PluginServiceHandles;
  relay(owner: PluginServiceOwner): Pick<ServiceWorkerRelay, 'invoke' | 'callback' | 'adoptHandle'>;
  callbacks(owner: PluginServiceOwner): Pick<ServiceHostCallbacks, 'hold' | 'forget' | 'keepWhileRoom'>;
  dispatchOptions(plan: ServiceDispatchPlan): Pick<RelayInvocation, 'prepareDispatch'>;
  /** Calls a method of an object that an answer was. */
  reenterApi(plan: ServiceDispatchPlan, ref: PluginRef, method: string, args: readonly unknown[]): Promise<unknown>;
  reportFailure(error: unknown): void;
}

/**
 * A reference that was minted for an answer while it is still open whether the consumer received
 * it. The registry is the one that minted it, so an undelivered reference can be closed where it
 * lives.
 */
interface Delivery {
  readonly ref: PluginRef;
  readonly owner: PluginServiceOwner;
  readonly registry: PluginServiceHandles;
  readonly effect?: DelegatedEffectLease | undefined;
}

export function createPluginMainLegacyDispatcher(ports: LegacyDispatcherPorts) {
  // Keyed by the handle of the reference. An entry leaves when it is settled or when its dispatch
  // fails after minting.
  const deliveries = new Map<string, Delivery>();

  // Runs one cleanup step and reports its failure, whether thrown or rejected, so that the steps
  // after it still run.
  const attempt = async (step: () => unknown): Promise<void> => {
    try {
      await step();
    } catch (error) {
      ports.reportFailure(error);
    }
  };

  async function settle({ ref, registry, effect }: Delivery, isDelivered: boolean): Promise<void> {
    // Deleting the entry claims it before anything is awaited. If delivery and disposal of the
    // session both reach the same reference, the second finds no entry and returns, so the effect
    // is not both committed and abandoned.
    if (!deliveries.delete(ref.handle)) return;
    if (isDelivered) effect?.commit();
    else {
      await attempt(() => registry.close(ref));
      if (effect) await attempt(() => effect.abandon());
    }
    await effect?.close();
  }

  /** A close handle stands one level deep, and an object is the whole answer. */
  function inValue(value: unknown): Delivery[] {
    if (deliveries.size === 0) return [];
    const api = builtinServiceApiValue(value);
    const refs: unknown[] = api
      ? [api.ref]
      : Object.values(isRecord(value) ? value : {}).map((member) => isRecord(member) && member[SERVICE_HANDLE_TOKEN]);
    // Handle and revision must both match the recorded entry; a value that carries another
    // revision of the same handle settles nothing.
    return refs.flatMap((ref) => {
      const delivery = isPluginServiceHandleRef(ref) ? deliveries.get(ref.handle) : undefined;
      return delivery && delivery.ref.revision === (ref as PluginRef).revision ? [delivery] : [];
    });
  }

  // Decodes the consumer's arguments, sends the call through the provider's relay, and turns the
  // raw answer into a value that can travel. An object answer gets its own reference, a declared
  // close member is replaced by a handle, and other answers are encoded as they are. A minted
  // reference stays in `deliveries` until the caller reports whether the answer arrived.
  async function dispatch(plan: ServiceDispatchPlan): Promise<ServiceAnswer> {
    const { consumer, provider, binding, descriptor, operation: name, signal, effect, control } = plan;
    const operation = descriptor.contract.operations[name]!;
    // Each run of characters outside letters, digits, underscore, dot and hyphen becomes one
    // underscore, and the result is cut to 128 characters. Binding `a/ b` with operation `open`
    // gives `service.a_b.open`.
    const operationId = `service.${binding.name}.${name}`.replace(/[^\w.-]+/g, '_').slice(0, 128);
    const handles = ports.handles(consumer);
    const [consumerRelay, providerRelay] = [ports.relay(consumer), ports.relay(provider)];
    const provided: BuiltinProviderPort = {
      callback: (id, inner) => providerRelay.callback(id, inner),
      adoptHandle: (local) => providerRelay.adoptHandle(local),
    };
    const given = ports.callbacks(provider);
    const tokens: string[] = [];
    // One flag shared with the wrapped event callbacks. A failed dispatch and the close member of
    // a minted handle both turn it off.
    const eventLifetime: ServiceEventLifetime = { active: true };
    const closeMember = membersOf(operation.handle)['close'];
    const close = typeof closeMember === 'string' ? closeMember : null;
    let answer: unknown;
    let api: BuiltinApiResponse | null = null;
    let minted: PluginRef | undefined;
    let isClosed = false;

    async function closeRaw(): Promise<void> {
      // Closes what the provider opened when no reference stands for it yet. After minting, the
      // failure path closes the handle instead, and `isClosed` keeps the raw close from running
      // twice.
      if (isClosed || minted) return;
      if (api) {
        isClosed = true;
        await api.close();
        return;
      }
      const closer = close === null || !isRecord(answer) ? undefined : answer[close];
      if (typeof closer !== 'function') return;
      isClosed = true;
      await attempt(() => Reflect.apply(closer, answer, []));
    }

    // Room for the call and its response is reserved before anything is sent. This stands outside
    // the try block, so a refused reservation has nothing to clean up, while a granted one is
    // released in `finally` on success and failure alike.
    const reservation = reserveServiceCall({
      consumer: serviceOwnerKey(consumer),
      provider: serviceOwnerKey(provider),
      binding: binding.id,
      handles,
      responseBytes: operation.limits.responseBytes,
      responseRefs: {},
      handleRows: [],
      requestChildren: {},
    });
    try {
      // A function among the consumer's arguments arrives as an id; it becomes a local function
      // that calls back into the consumer's worker.
      const callbackOf =
        (id: string) =>
        (...args: unknown[]) =>
          consumerRelay.callback(id, args);
      const decoded = plan.args.map((argument) => decodeLegacyServiceValue(argument, callbackOf));
      // An event whose argument is not a function, such as an omitted listener, is left out of the
      // wrapping.
      const events = operation.events.filter(({ argument }) => typeof decoded[argument] === 'function');
      const wrapped = wrapEvents(decoded, { events }, operationId, { lifetime: undefined }, null, eventLifetime);
      const traversal = legacyServiceTraversal();
      const hold = (callback: (...args: unknown[]) => unknown): string => {
        const token = given.hold(callback);
        // Remembered so that exactly the callbacks of this call can be forgotten when it fails or
        // its handle closes.
        tokens.push(token);
        return token;
      };
      const args = wrapped.map((argument) => encodeLegacyServiceValue(argument, hold, traversal));
      await plan.beforeDispatch();
      // `beforeDispatch` may wait, so the plan is checked after it and before sending. The same
      // check follows the provider's answer, because that wait can outlast the plan too.
      plan.assertCurrent();
      const version = descriptor.providerVersion ?? binding.version;
      const raw = await providerRelay.invoke(binding.name, version, name, args, {
        ...ports.dispatchOptions(plan),
        signal,
        consumerVersion: plan.lookup.version ?? binding.version,
        serviceCall: plan.call.id,
        caller: consumer.pluginId,
        apiHandle: control.apiHandle,
        deadlineAt: control.deadline,
        onDispatched: plan.onDispatched,
        onLate: lateCleanup(close),
      });
      api = prepareBuiltinApiResponse(plan, raw, provided, handles, ports.reenterApi);
      if (api) {
        // Validation comes before minting: a refused object never gets a reference, and the
        // failure path closes it through `closeRaw`.
        validateValue(operation.validateResponse, api.semantic, operationId, 'response');
        const { value, ref } = api.mint();
        minted = ref;
        register(ref);
        return { value, carriesRefs: true };
      }
      answer = decodeLegacyServiceValue(
        raw,
        (id) =>
          (...inner: unknown[]) =>
            providerRelay.callback(id, inner),
      );
      plan.assertCurrent();
      let value = validateResponse(answer, operation, operationId, {});
      if (close !== null && isOpened(value)) value = mintCloseHandle(value, close);
      const own = ports.callbacks(consumer);
      // A subscription without a handle lasts at most as long as its consumer.
      if (!minted) given.keepWhileRoom(tokens, serviceOwnerKey(consumer), consumer.signal);
      // Functions in the answer belong to the provider, so they are held in the consumer's table
      // and its worker gets tokens for them.
      const holdAnswered = (callback: (...args: unknown[]) => unknown) => own.hold(callback, serviceOwnerKey(provider));
      const encoded = encodeLegacyServiceValue(value, holdAnswered, legacyServiceTraversal());
      return { value: encoded, carriesRefs: minted !== undefined };
    } catch (error) {
      // Events and callbacks stop first, before any waiting. Then the minted handle is closed or,
      // if there is none, the raw answer.
      eventLifetime.active = false;
      given.forget(tokens);
      await attempt(() => (minted ? handles.close(minted) : undefined));
      // The caller gets the error and no value, so neither `delivered` nor `discardResult` could
      // find this entry later.
      if (minted) deliveries.delete(minted.handle);
      await closeRaw();
      throw error;
    } finally {
      reservation.release();
    }

    // For an answer that comes after its caller gave up: nobody will receive it, so whatever it
    // opened at the provider is closed at once.
    function lateCleanup(member: string | null) {
      return async (value: unknown): Promise<void> => {
        const late = prepareBuiltinApiResponse(plan, value, provided, handles, ports.reenterApi);
        if (late) await late.close();
        else if (member !== null) await lateFactoryCleanup(providerRelay, member)(value);
      };
    }

    function register(ref: PluginRef): void {
      deliveries.set(ref.handle, { ref, owner: consumer, registry: handles, effect });
    }

    /** A failed result opened nothing. */
    function isOpened(value: unknown): boolean {
      return !(isRecord(value) && value['ok'] === false);
    }

    // Wraps the provider's close function, so that closing the handle also ends the events,
    // callbacks and effect of this call, then mints a handle for it.
    function mintCloseHandle(value: unknown, member: string): unknown {
      if (!isRecord(value) || typeof value[member] !== 'function') {
        throw pluginMainServiceRefused('service_response_invalid', `The answer declares a handle at ${member}`);
      }
      const end = value[member] as () => unknown;
      const where = { service: binding.name, operation: name, provider: binding.id };
      const closing = {
        ...value,
        [member]: async () => {
          eventLifetime.active = false;
          given.forget(tokens);
          // The tunnel goes at once: its provider may fail to close, or never answer.
          await Promise.all([Promise.try(() => Reflect.apply(end, value, [])), effect?.abandon()]);
        },
      };
      let travelling: Record<string, unknown>;
      try {
        travelling = handles.mint(closing, member, where, effect?.endpoint);
      } catch (cause) {
        // `minted` is still unset here, so the failure path calls the provider's own close
        // function. The original error travels along as the cause.
        const refusal = pluginMainServiceRefused(
          'service_handle_capacity_exceeded',
          'Service handle capacity is exhausted',
        );
        throw Object.assign(refusal, { cause });
      }
      // Minting puts a token in the place of the close member; the reference is read back from
      // there to track its delivery.
      minted = membersOf(travelling[member])[SERVICE_HANDLE_TOKEN] as PluginRef;
      register(minted);
      return travelling;
    }
  }

  const settleAll = async (found: readonly Delivery[], isDelivered: boolean): Promise<void> => {
    await Promise.all(found.map((delivery) => settle(delivery, isDelivered)));
  };

  return {
    dispatch,
    settle,
    inValue,
    get unsettled(): number {
      return deliveries.size;
    },
    delivered: (value: unknown) => settleAll(inValue(value), true),
    discardResult: (value: unknown) => settleAll(inValue(value), false),
    // Owners are compared by identity, so the very object given to `dispatch` is needed. Whatever
    // is unsettled counts as not delivered, and is closed and abandoned.
    disposeSession: (owner: PluginServiceOwner) =>
      settleAll(
        [...deliveries.values()].filter((delivery) => delivery.owner === owner),
        false,
      ),
  };
}
