/**
 * Calls of services with a contract file. Refs in a request become the provider's, and those in an answer the
 * consumer's; what an answer opened is undone unless the answer arrives.
 */
import { isPluginServiceHandleRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { type RefCounts } from '#contracts/plugin-api/services/reservation.ts';
import { serviceSchemaRefUse } from '#contracts/plugin-api/services/schema-refs.ts';
import { PluginMainServiceError, pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import type { ServiceRefNode, ServiceSchemaNode } from '#contracts/plugin-api/services/wire/schema.ts';
import { PLUGIN_WORKER_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import {
  reserveServiceCall,
  type ServiceCallReservation,
} from '#core/shared/plugin-api/services/holdings/call-reservation.ts';
import type { ChildSlots, DelegatedRefKind } from '#core/shared/plugin-api/services/holdings/child-ledger.ts';
import {
  deriveServiceRefChildren,
  ServiceRefChildSet,
  type ServiceRefChildPort,
} from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { localHandlesIn, mapServiceRefNodes } from '#core/shared/plugin-api/services/holdings/wire-refs.ts';
import type { PluginServiceOwner } from './parties.ts';
import { serviceOwnerKey } from './parties.ts';
import type { DelegatedEffectLease, ServiceAnswer, ServiceDispatchPlan } from './plan.ts';
import type { RelayInvocation, ServiceProviderRelay } from './invocation.ts';

export interface WireDispatcherPorts {
  readonly refs: ServiceRefChildPort;
  handles(owner: PluginServiceOwner): PluginServiceHandles;
  relay(provider: PluginServiceOwner): ServiceProviderRelay;
  /**
   * `local` is the provider's own ref, not the consumer's handle, which is closed through its
   * `PluginServiceHandles`.
   */
  closeLocalHandle(provider: PluginServiceOwner, local: PluginRef): Promise<unknown>;
  /** What the provider's window must open for this call, if anything. */
  dispatchOptions(plan: ServiceDispatchPlan): Pick<RelayInvocation, 'prepareDispatch'>;
  readonly reportFailure?: ((error: unknown) => void) | undefined;
}

/** One answer until it has arrived, or will not. */
interface Delivery {
  readonly owner: PluginServiceOwner;
  /**
   * Keys made by `refKey` for the children and handles that the consumer receives; `byRef` leads
   * from each of them to this delivery.
   */
  readonly refs: readonly string[];
  readonly scope: ServiceRefChildSet;
  /**
   * Kept from the dispatch, so that an undelivered answer closes its handles in the registry that
   * adopted them.
   */
  readonly registry: PluginServiceHandles;
  readonly handles: readonly PluginRef[];
  readonly effect: DelegatedEffectLease | undefined;
  /**
   * Holds the children derived from the request for the provider; they stay open until the answer
   * is settled, either way.
   */
  readonly call: { close(): Promise<unknown> };
}

const CAPACITY_CODES: ReadonlySet<unknown> = new Set([
  'service_handle_capacity_exceeded',
  'service_ref_capacity_exceeded',
  'service_response_limit_exceeded',
]);

/**
 * The revision is part of the key, so two revisions of one handle count as different refs.
 */
const refKey = ({ handle, revision }: PluginRef): string => `${handle}\0${revision}`;

/** A schema is walked once for all calls. */
const refUses = new WeakMap<object, RefCounts>();
/**
 * Cached by the identity of the schema object, so a schema must not change after its first use
 * here.
 */
function refUseOf(schema: ServiceSchemaNode): RefCounts {
  const known = refUses.get(schema);
  if (known) return known;
  const use = serviceSchemaRefUse(schema);
  refUses.set(schema, use);
  return use;
}

/**
 * Speaks of the schema, not of a value: an answer may turn out to hold no ref although this is
 * true.
 */
function carriesRefs(schema: ServiceSchemaNode): boolean {
  return Object.keys(refUseOf(schema)).length > 0;
}

/**
 * Splits refs into two paths: service handles are translated by the handle registries, and every
 * other kind gets a derived child.
 */
function isDelegated(node: ServiceRefNode): node is ServiceRefNode & { readonly kind: DelegatedRefKind } {
  return node.kind !== 'ServiceHandleRef';
}

/** Rethrows in the form that the consumer is to see. */
export function canonicalCapacityFailure(error: unknown): never {
  // A refusal that already has its public form passes unchanged. Of the rest, errors with one of
  // the three capacity codes keep the code but get a fixed message, with the original as cause;
  // others are rethrown as they are.
  if (error instanceof PluginMainServiceError) throw error;
  const code = (error as { readonly code?: unknown } | null)?.code;
  if (!CAPACITY_CODES.has(code)) throw error;
  const message = 'The service result cannot be held within its declared capacity';
  throw Object.assign(pluginMainServiceRefused(code as string, message), { cause: error });
}

export function createPluginMainServiceWireDispatcher(ports: WireDispatcherPorts) {
  // Membership is what lets a delivery be settled just once; `settle` removes it before doing
  // anything else.
  const unsettled = new Set<Delivery>();
  const byRef = new Map<string, Delivery>();
  // By owner key: children from delivered answers that outlive their call, kept until the session
  // is disposed.
  const sessionScopes = new Map<string, ServiceRefChildSet>();
  // Holds owner objects, not keys. An answer that arrives for one of them is treated as
  // undelivered.
  const disposed = new WeakSet<PluginServiceOwner>();

  const report = (error: unknown): void => {
    try {
      ports.reportFailure?.(error);
    } catch {
      // Nobody is left to tell.
    }
  };
  // Does not reject, so one failing cleanup step inside a `Promise.all` neither hides nor cuts
  // short the others. A synchronous throw is caught as well.
  const attempt = async (step: () => unknown): Promise<void> => {
    try {
      await step();
    } catch (error) {
      report(error);
    }
  };
  const newScope = (): ServiceRefChildSet => new ServiceRefChildSet(ports.refs, report);

  /** Each delegated ref of a value, replaced by a child for the receiver. */
  async function deriveChildren(
    value: unknown,
    schema: ServiceSchemaNode,
    parties: { readonly source: string; readonly receiver: string; readonly slots: ChildSlots },
    into: ServiceRefChildSet,
    plan: ServiceDispatchPlan,
  ): Promise<{ readonly value: unknown; readonly children: readonly PluginRef[] }> {
    // The value is walked twice, because deriving is asynchronous and the mapping is not. The
    // first walk collects the refs and changes nothing.
    const sites: [ServiceRefNode & { readonly kind: DelegatedRefKind }, PluginRef][] = [];
    mapServiceRefNodes(value, schema, isDelegated, (node, ref) => {
      if (isDelegated(node)) sites.push([node, ref]);
      return ref;
    });
    if (sites.length === 0) return { value, children: [] };
    const { signal, control, assertCurrent } = plan;
    const turn = { signal, deadlineAt: control.deadline, assertCurrent };
    const children = await deriveServiceRefChildren({ sites, ...parties, port: ports.refs, into, turn });
    const left = [...children];
    // Children are put back by position, so both walks must meet the refs in the same order. With
    // sites A and B and children a and b, the second walk puts a at A and b at B.
    return { value: mapServiceRefNodes(value, schema, isDelegated, () => left.shift()), children };
  }

  async function requestFor(
    plan: ServiceDispatchPlan,
    schema: ServiceSchemaNode,
    slots: ChildSlots,
    into: ServiceRefChildSet,
  ): Promise<unknown> {
    // A wire operation takes one request, so arguments after the first are not sent.
    const [request] = plan.args;
    if (!carriesRefs(schema)) return request;
    const { consumer, provider, binding, operation } = plan;
    const handles = ports.handles(consumer);
    const isHandle = (node: ServiceRefNode): boolean => !isDelegated(node);
    // The consumer's handles are exchanged for the provider's local refs first, checked against
    // this service, provider and kind. Delegated refs are left alone here and derived in the next
    // step.
    const resolved = mapServiceRefNodes(request, schema, isHandle, (node, ref) =>
      handles.resolveWire(ref, { service: binding.name, provider: binding.id, kind: node.handleKind!, operation }),
    );
    const parties = { source: consumer.principal, receiver: provider.principal, slots };
    return (await deriveChildren(resolved, schema, parties, into, plan)).value;
  }

  /** Gives the consumer handles of its own for those that the provider's worker has made. */
  function adoptHandles(
    value: unknown,
    plan: ServiceDispatchPlan,
    { normalized }: ServiceWireContract,
    reservation: ServiceCallReservation,
    adopted: Map<string, PluginRef>,
  ): unknown {
    const { consumer, provider, binding, operation, effect } = plan;
    const seen = new Set<string>();
    const isHandle = (node: ServiceRefNode): boolean => !isDelegated(node);
    // May throw after some handles have been adopted. The caller passes in `adopted` so that it
    // can still close those.
    return mapServiceRefNodes(value, normalized.operations[operation]!.response, isHandle, (node, local) => {
      const row = normalized.handles.find(
        ({ kind, factoryOperation }) => kind === node.handleKind && factoryOperation === operation,
      );
      // Refuses a handle kind that this operation is not declared to make, a malformed ref, and
      // the same local ref twice, which would give one provider object two consumer handles.
      if (!row || !isPluginServiceHandleRef(local) || seen.has(refKey(local))) {
        throw pluginMainServiceRefused('service_response_invalid', 'The provider local handle is invalid');
      }
      seen.add(refKey(local));
      const { operations: followups, ...limits } = row;
      const where = { ...limits, followups, service: binding.name, provider: binding.id, operation };
      // The tunnel goes at once: its provider may fail to close, or never answer.
      const close = () => Promise.all([ports.closeLocalHandle(provider, local), effect?.abandon()]);
      try {
        // Handed to `adoptWire` so that adopting a handle is charged to the capacity reserved for
        // this call.
        const consume = (): void => reservation.consumeHandle(row.kind);
        const ref = ports.handles(consumer).adoptWire(local, where, close, consume, effect?.endpoint);
        // Recorded before the relay is told: if `adoptHandle` throws, the cleanup in `dispatch`
        // finds the handle and closes it through the consumer's registry.
        adopted.set(refKey(local), ref);
        ports.relay(provider).adoptHandle(local);
        return ref;
      } catch (error) {
        return canonicalCapacityFailure(error);
      }
    });
  }

  async function dispatch(plan: ServiceDispatchPlan): Promise<ServiceAnswer> {
    const { consumer, provider, binding, descriptor, operation, signal, effect, control } = plan;
    const wire = descriptor.wire!;
    const { normalized, validateResponse } = wire.operations[operation]!;
    const { request, response, limits } = normalized;
    // It outlives its owner's session.
    const registry = ports.handles(consumer);
    // Capacity is claimed before any child or handle exists and outside the `try`, so a refusal
    // here leaves nothing to undo.
    const reservation = reserveServiceCall({
      consumer: serviceOwnerKey(consumer),
      provider: serviceOwnerKey(provider),
      binding: binding.id,
      handles: registry,
      responseBytes: limits.responseBytes,
      responseRefs: refUseOf(response),
      handleRows: wire.normalized.handles.filter(({ factoryOperation }) => factoryOperation === operation),
      requestChildren: refUseOf(request),
    });
    // `given` holds children lent to the provider for the request, `scope` those made for the
    // consumer from the answer.
    const given = newScope();
    const scope = newScope();
    /** By the provider's own. */
    const adopted = new Map<string, PluginRef>();
    // Declared outside the `try` so that the cleanup can search it for local handles; it is still
    // undefined if the call failed before an answer came.
    let answer: unknown;
    try {
      // The order matters: deriving refs can fail, so it comes before `beforeDispatch` spends the
      // gesture. The parties are checked again afterwards, since they may have ended during the
      // waits.
      const args = [await requestFor(plan, request, reservation.requestSlots, given)];
      await plan.beforeDispatch();
      plan.assertCurrent();
      answer = await ports.relay(provider).invoke(binding.name, descriptor.providerVersion!, operation, args, {
        ...ports.dispatchOptions(plan),
        signal,
        consumerVersion: wire.normalized.consumerVersion,
        serviceCall: plan.call.id,
        caller: consumer.pluginId,
        idempotencyKey: control.idempotencyKey,
        ...(reservation.handleSlots > 0 && { maxHandles: reservation.handleSlots }),
        deadlineAt: control.deadline,
        onDispatched: plan.onDispatched,
        // A late value belongs to a call already given up, so its local handles are closed at the
        // provider.
        onLate: (value) => closeLocalHandles(provider, value),
      });
      plan.assertCurrent();
      // Shape is checked before size, and both before any ref is touched, so a refused answer
      // gives the consumer no children or handles.
      if (!isPluginWorkerRpcValue(answer) || !validateResponse(answer)) {
        throw pluginMainServiceRefused(
          'service_response_invalid',
          'The service response violates its declared contract',
        );
      }
      if (utf8Length(JSON.stringify(answer)) > limits.responseBytes) {
        const message = 'The service response exceeds its declared byte limit';
        throw pluginMainServiceRefused('service_response_limit_exceeded', message);
      }
      // With no ref in the response schema there is no arrival to wait for, so the request's
      // children end now and no delivery is recorded.
      if (!carriesRefs(response)) {
        await given.close();
        return { value: answer, carriesRefs: false };
      }
      const parties = {
        source: provider.principal,
        receiver: consumer.principal,
        slots: reservation.responseSlots,
      };
      // Delegated refs are replaced first; `adoptHandles` then works on that result and fills
      // `adopted` as it goes.
      const { value: derived, children } = await deriveChildren(answer, response, parties, scope, plan);
      const value = adoptHandles(derived, plan, wire, reservation, adopted);
      const handles = [...adopted.values()];
      const refs = [...children, ...handles].map(refKey);
      const delivery: Delivery = { owner: consumer, refs, scope, registry, handles, effect, call: given };
      unsettled.add(delivery);
      // From here the answer is pending until `delivered`, `discardResult` or `disposeSession`
      // settles it.
      for (const ref of refs) byRef.set(ref, delivery);
      // What holds no ref can't be found again when it arrives.
      if (refs.length === 0) await settle(delivery, true);
      // Counts the refs actually present, so an answer whose optional refs are all absent reports
      // false.
      return { value, carriesRefs: refs.length > 0 };
    } catch (error) {
      // Undoes both directions of the call. Adopted handles are closed through the registry, and
      // local handles not yet adopted directly at the provider.
      await Promise.all([
        given.close(),
        scope.close(),
        ...Array.from(adopted.values(), (ref) => attempt(() => registry.close(ref))),
        closeLocalHandles(provider, answer, adopted),
      ]);
      throw error;
    } finally {
      reservation.release();
    }
  }

  /** Of an answer that no consumer gets. An adopted one closes with the consumer's handle for it. */
  async function closeLocalHandles(
    provider: PluginServiceOwner,
    value: unknown,
    adopted: ReadonlyMap<string, unknown> = new Map(),
  ): Promise<void> {
    const left = localHandlesIn(value).filter((local) => !adopted.has(refKey(local)));
    await Promise.all(left.map((local) => attempt(() => ports.closeLocalHandle(provider, local))));
  }

  function deliveriesIn(value: unknown): Set<Delivery> {
    const found = new Set<Delivery>();
    // Every result of every host-bound method comes by here.
    if (byRef.size === 0) return found;
    const pending = [value];
    const ceiling = PLUGIN_WORKER_LIMITS.valueItems;
    // Walks with a stack instead of recursion, and the step count ends a cyclic value too. At the
    // ceiling the search stops and returns the deliveries found so far.
    for (let steps = 1; pending.length > 0 && steps <= ceiling; steps += 1) {
      const item = pending.pop();
      if (typeof item !== 'object' || item === null) continue;
      // One ref is enough to find the whole delivery, so its other refs are settled along with it.
      const delivery = isPluginServiceHandleRef(item) ? byRef.get(refKey(item)) : undefined;
      if (delivery) found.add(delivery);
      const inner: readonly unknown[] = Object.values(item);
      if (pending.length + inner.length > ceiling) break;
      for (const each of inner) pending.push(each);
    }
    return found;
  }

  async function settle(delivery: Delivery, isDelivered: boolean): Promise<void> {
    const { owner, refs, scope, registry, handles, effect, call } = delivery;
    // Runs before the first await, so a second or concurrent call for the same delivery returns
    // without doing anything.
    if (!unsettled.delete(delivery)) return;
    // A key may have been taken over by a later delivery, whose entry must stay.
    for (const ref of refs) if (byRef.get(ref) === delivery) byRef.delete(ref);
    if (isDelivered && !disposed.has(owner)) {
      const key = serviceOwnerKey(owner);
      // A new session scope is stored only if it received a child, so calls without lasting
      // children leave no entry.
      const session = sessionScopes.get(key) ?? newScope();
      // A child that was lent for the call ends with it.
      scope.adoptWhere((lifetime) => lifetime !== 'call', session);
      if (session.size > 0) sessionScopes.set(key, session);
      // Closes what was not moved to the session, then lets the effect stand.
      await scope.close();
      effect?.commit();
    } else {
      // The consumer does not have the answer, so its children and handles are closed and the
      // effect is abandoned.
      await scope.close();
      await Promise.all(handles.map((ref) => attempt(() => registry.close(ref))));
      if (effect) await attempt(() => effect.abandon());
    }
    try {
      await call.close();
    } finally {
      // In a `finally`, so the effect is closed even when closing the request's children fails.
      await effect?.close();
    }
  }

  const settleAll = async (deliveries: Iterable<Delivery>, isDelivered: boolean): Promise<void> => {
    await Promise.all(Array.from(deliveries, (delivery) => settle(delivery, isDelivered)));
  };

  return {
    dispatch,
    get unsettled(): number {
      return unsettled.size;
    },
    // A value without a ref of a pending delivery changes nothing, so any result may be passed in.
    delivered: (value: unknown) => settleAll(deliveriesIn(value), true),
    discardResult: (value: unknown) => settleAll(deliveriesIn(value), false),
    async disposeSession(owner: PluginServiceOwner): Promise<void> {
      if (disposed.has(owner)) return;
      // Marked before the first await, so an answer reported as delivered during the disposal is
      // undone instead of filling a session scope again.
      disposed.add(owner);
      const key = serviceOwnerKey(owner);
      // Matches by owner key, and copies the set first because settling removes entries from it.
      await settleAll(
        [...unsettled].filter((delivery) => serviceOwnerKey(delivery.owner) === key),
        false,
      );
      const session = sessionScopes.get(key);
      sessionScopes.delete(key);
      await session?.close();
      // Last, because settling the deliveries above still closes handles through their registry.
      await ports.handles(owner).dispose();
    },
  };
}
