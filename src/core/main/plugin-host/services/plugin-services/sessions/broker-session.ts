/** One plugin generation's side of the services: what its worker is told of them, and the methods that it calls. */
import {
  canonicalPluginServiceName,
  PLUGIN_SERVICE_CALL_TOTAL_MS,
} from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { AdmittedServiceAssets } from '#contracts/plugin-api/services/asset-admission.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceCallControl } from '#contracts/plugin-api/workers/argument-primitives/services.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginServiceChanged } from '#contracts/plugin-api/workers/messages/service-calls.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { captureBuiltinServiceProvider } from '#core/shared/plugin-api/services/builtin-provider-admission.ts';
import type { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import {
  assertProvidedServiceSet,
  type PluginServicesManifest,
} from '#core/shared/plugin-api/services/manifest-contract.ts';
import type { ServiceRevisionCursor } from '#core/shared/plugin-api/services/revision-cursors.ts';
import { prepareWireServicePublication } from '#core/shared/plugin-api/services/service-publication.ts';
import { assertPluginCallCurrent } from '../../../runtime/broker/contract.ts';
import type { ServiceCallRequest } from '../calls/call-path.ts';
import type { PluginServiceCaller, PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { ServiceOffer } from '../coordinator/coordinator.ts';
import { declaredVersion, requirementOfLookup } from '../coordinator/requirements.ts';
import { isSameOwner, type ServiceSnapshot } from '../coordinator/session.ts';
import { type ServiceDescriptor, type ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';
import { createProviderReceipt } from '#core/shared/plugin-api/services/provider-receipt.ts';

export interface ProjectedSnapshot {
  readonly snapshot: ServiceSnapshot;
  readonly cursor: ServiceRevisionCursor;
}

/** The owner's service session, as the coordinator and the host serve it. */
export interface BrokerSessionPort {
  watch(lookup: ServiceLookup, listener: (snapshot: ServiceSnapshot) => void): () => void;
  pull(lookup: ServiceLookup): Promise<ProjectedSnapshot>;
  /**
   * Optional shortcut that turns an already delivered snapshot into a projected one. Where it is
   * missing or gives nothing, the session is pulled instead.
   */
  project?(lookup: ServiceLookup, delivered: ServiceSnapshot): ProjectedSnapshot;
  contractForSelectedBinding(lookup: ServiceLookup, bindingId: string, selectionRevision: number): ServiceDescriptor;
  call(request: ServiceCallRequest): Promise<unknown>;
  /**
   * The returned binding ids are the only way back: they are kept per publication and handed to
   * withdraw when it is revoked.
   */
  provide(offers: readonly ServiceOffer[]): readonly string[];
  withdraw(bindingIds: readonly string[]): void;
  commitProviders(): void;
  dispose(): void;
}

export interface BrokerSessionPorts {
  readonly owner: PluginServiceOwner;
  readonly manifest: PluginServicesManifest;
  readonly wires: AdmittedServiceAssets;
  readonly tier: PluginTrustTier;
  readonly session: BrokerSessionPort;
  readonly handles: PluginServiceHandles;
  readonly clock: Clock;
  readonly postMetadata?: ((message: PluginWireMessage) => void) | undefined;
  /** Settles when the providers of a requirement run. */
  readonly ensureService?:
    | ((lookup: ServiceLookup, caller: PluginServiceCaller, deadline: number) => Promise<unknown>)
    | undefined;
  readonly reportFailure?: ((error: unknown) => void) | undefined;
}

/** Serves one method of the broker. Its arguments have passed the method's row. */
export type ServiceMethod = (caller: PluginServiceCaller, args: readonly unknown[]) => unknown;

/**
 * What revoke needs to find a publication by name and version and to take back the bindings it
 * created.
 */
interface Publication {
  readonly name: string;
  readonly version: number;
  readonly bindings: readonly string[];
}

export type PluginMainServiceBrokerSession = ReturnType<typeof createPluginMainServiceBrokerSession>;

/**
 * The returned methods share the state below: publications, running calls, watches and projection
 * numbers. Code that waits must check the caller again with current afterwards, because the
 * generation can be disposed during any await.
 */
export function createPluginMainServiceBrokerSession(ports: BrokerSessionPorts) {
  const { owner, session, clock, tier } = ports;
  // A deep copy, so later changes to the caller's object cannot alter what this generation has
  // declared. The wires below get a new map, but its entries stay shared.
  const manifest = structuredClone(ports.manifest);
  const wires: AdmittedServiceAssets = new Map(ports.wires);
  // Keyed by canonical name and version, such as sample.notes@1, so two versions of a service can
  // be provided side by side but neither twice.
  const provided = new Map<string, Publication>();
  /** The controllers of the calls in flight. */
  const active = new Set<AbortController>();
  // Aborted once, by dispose, to end the control turns that wait for a provider. Service calls
  // have controllers of their own in active.
  const lifetime = new AbortController();
  const watches = new Set<() => void>();
  // The number of the latest projection begun for each requirement id; an older one that finishes
  // later recognizes by it that it has been overtaken.
  const revisions = new Map<string, number>();
  let disposed = false;

  // Used as the last rejection handler of work that nobody awaits. An error thrown by
  // reportFailure itself would become an unhandled rejection, so it is swallowed.
  const report = (error: unknown): void => {
    try {
      ports.reportFailure?.(error);
    } catch {
      // Nobody is left to tell.
    }
  };

  // Refuses after disposal and for a caller of another owner, then checks both records: the owner
  // and this particular caller can each cease to be current.
  function current(caller: PluginServiceCaller): void {
    if (disposed || !isSameOwner(caller, owner)) {
      throw pluginMainServiceRefused('plugin_revoked', 'The service actor is not this admitted generation');
    }
    assertPluginCallCurrent(owner);
    assertPluginCallCurrent(caller);
  }

  // Brings a requirement to one form, its local id where it has one and a definite version, so
  // that different ways of asking share one entry in revisions.
  function lookup(id: string, version?: number): ServiceLookup & { readonly version: number } {
    const requirement = requirementOfLookup(owner.pluginId, manifest, { id, version });
    return { id: requirement.localId ?? id, version: requirement.version };
  }

  // Shared by the service-changed message and services.status, so a worker sees the same fields
  // whether it is told or asks. Availability is nothing more than the absence of a reason.
  const status = ({ snapshot: { selection }, cursor }: ProjectedSnapshot) => ({
    available: selection.reason === null,
    reason: selection.reason,
    selectionRevision: selection.selectionRevision,
    availabilityRevision: selection.availabilityRevision,
    revisionCursor: { ...cursor },
  });

  /** Tells the worker of a requirement. Of several that overlap only the last does. */
  async function project(asked: ServiceLookup, delivered?: ServiceSnapshot): Promise<void> {
    // Takes the number before the first await. If projections 4 and 5 for one id overlap and 4
    // finishes last, it finds 5 in the map and returns without posting older news over newer.
    const sequence = (revisions.get(asked.id) ?? 0) + 1;
    revisions.set(asked.id, sequence);
    const projected = (delivered && session.project?.(asked, delivered)) ?? (await session.pull(asked));
    // The pull may have outlived the generation; this throws then, and nothing is posted to a
    // worker that has ended.
    current(owner);
    if (revisions.get(asked.id) !== sequence) return;
    const { selection, bindings } = projected.snapshot;
    const requirement = requirementOfLookup(owner.pluginId, manifest, asked);
    // The first binding stands for the requirement. With none selected, the message goes out with
    // no operations and no contract, which is how the worker learns of a loss.
    const [first] = bindings;
    // The contract is asked for with the revision of this very snapshot, which ties it to the
    // selection being reported. A binding without a wire yields no contract, version or events.
    const wire = first && session.contractForSelectedBinding(asked, first.id, selection.selectionRevision).wire;
    // Several operations may list the same event, so the names pass through a set below: two rows
    // that both name turned produce it once.
    const events = Object.values(wire?.normalized.operations ?? {}).flatMap((row) =>
      row.events.map(({ name }) => name),
    );
    const message: Omit<PluginServiceChanged, 'protocol' | 'type'> = {
      name: asked.id,
      operations: [...(first?.operations ?? [])],
      ...(wire && { contract: wire.text, version: requirement.version, events: [...new Set(events)] }),
      ...(requirement.selection === 'all' && { bindings: bindings.map(({ coordinate }) => coordinate) }),
      ...status(projected),
    };
    ports.postMetadata?.({ protocol, type: 'service-changed', ...message });
  }

  /** One step towards a provider, which ends with whoever waits for it. A value that comes too late is discarded. */
  async function controlTurn<Value>(
    caller: PluginServiceCaller,
    deadline: number,
    run: () => Promise<Value>,
    discard?: (value: Value) => unknown,
  ): Promise<Value> {
    const expired = (): Error => pluginMainServiceRefused('service_call_timeout', 'The activation deadline expired');
    const assertTurn = (): void => {
      current(caller);
      // The deadline itself is already too late: with a deadline of 1000, a turn at 999 may go on
      // and one at 1000 is refused.
      if (clock.now() >= deadline) throw expired();
    };
    const drop = (value: Value): void => {
      // Promise.try also catches a discard that throws at once, so a failed cleanup is reported
      // and cannot replace the error the caller gets.
      if (discard) Promise.try(discard, value).catch(report);
    };
    assertTurn();
    const { promise: ended, reject } = Promise.withResolvers<never>();
    ended.catch(() => undefined);
    const abort = (): void => reject(pluginMainServiceRefused('service_call_cancelled', 'The activation caller ended'));
    // A set, because the caller can be the owner itself, as in start; a signal that is the same
    // for both then gets one listener.
    const signals = new Set([caller.signal, owner.signal, lifetime.signal]);
    for (const signal of signals) signal.addEventListener('abort', abort, { once: true });
    const stopTimer = clock.after(Math.max(0, deadline - clock.now()), () => reject(expired()), { background: true });
    let isSettled = false;
    // Starting in a later microtask turns a synchronous throw of run into a rejection, and repeats
    // the check in case the caller ended in between.
    const running = Promise.resolve().then(() => {
      assertTurn();
      return run();
    });
    // Losing the race does not stop run. A value that arrives once isSettled is set has no
    // receiver and goes to drop; a late failure is ignored, since the caller already has an error.
    running.then((value) => isSettled && drop(value)).catch(() => undefined);
    let value: Value;
    try {
      value = await Promise.race([running, ended]);
    } catch (error) {
      isSettled = true;
      throw error;
    } finally {
      stopTimer();
      for (const signal of signals) signal.removeEventListener('abort', abort);
    }
    // A value can win the race and still come back to a caller that is no longer current or past
    // its deadline. It is then dropped before the error is thrown.
    try {
      assertTurn();
      return value;
    } catch (error) {
      drop(value);
      throw error;
    }
  }

  // Only waits for activation. It does not tell whether a provider was found, so pull reads the
  // selection again; without an ensureService it is just a check of the caller.
  async function ensure(asked: ServiceLookup, caller: PluginServiceCaller, deadline: number): Promise<void> {
    const { ensureService } = ports;
    if (ensureService) await controlTurn(caller, deadline, () => ensureService(asked, caller, deadline));
    current(caller);
  }

  async function call(
    caller: PluginServiceCaller,
    [id, version, operation, args, control]: readonly unknown[],
  ): Promise<unknown> {
    current(caller);
    const asked = lookup(id as string, version as number);
    // Each call has its own controller so that two parties can end it: the caller through follow,
    // with its own reason, and dispose through active.
    const controller = new AbortController();
    const follow = (): void => controller.abort(caller.signal.reason);
    caller.signal.addEventListener('abort', follow, { once: true });
    active.add(controller);
    try {
      // The await is needed: returning the bare promise would run finally at once, and dispose
      // could then no longer reach a call still in flight.
      return await session.call({
        // The gesture is held for exactly this record.
        caller: { ...caller, assertCurrent: () => caller.assertCurrent(), signal: controller.signal },
        lookup: asked,
        operation: operation as string,
        args: args as readonly unknown[],
        control: control as ServiceCallControl | undefined,
      });
    } finally {
      active.delete(controller);
      caller.signal.removeEventListener('abort', follow);
    }
  }

  function provide(
    caller: PluginServiceCaller,
    [given, version, operations, mirrored]: readonly [string, number, readonly string[], readonly string[]],
  ): unknown {
    current(caller);
    const name = canonicalPluginServiceName(given);
    const key = `${name}@${version}`;
    // Only what the manifest declares, with exactly this version, can be published; both names are
    // made canonical before they are compared.
    const declaration = manifest.services?.provides?.find(
      (row) => canonicalPluginServiceName(row.name) === name && row.version === version,
    );
    if (!declaration || provided.has(key)) {
      const fault = declaration ? 'is provided already' : 'is not declared by the manifest';
      throw pluginMainServiceRefused('service_publication_refused', `Service ${key} ${fault}`);
    }
    // Made before anything is published, so a failure here leaves no binding behind.
    const receipt = createProviderReceipt(name, version, declaration.contracts, wires, tier);
    const builtin = captureBuiltinServiceProvider(declaration, wires, tier, mirrored);
    try {
      const descriptors: ServiceDescriptor[] = builtin
        ? [{ contract: builtin.contract, builtin, providerVersion: version }]
        : prepareWireServicePublication(name, version, declaration, wires, operations).map(({ contract, wire }) => ({
            contract,
            wire,
            providerVersion: version,
          }));
      // Only names cross from the worker, so empty functions take the place of the operations:
      // read and write become an object with those two keys, on which validateApi can check what
      // is required.
      const api = Object.fromEntries(operations.map((operation) => [operation, () => undefined]));
      if (builtin && !builtin.contract.validateApi(api)) throw new Error(`Service ${key} lacks required operations`);
      assertProvidedServiceSet(
        owner.pluginId,
        manifest,
        descriptors.map((descriptor) => ({ ...descriptor, providerVersion: version })),
      );
      // Comes after the checks, and the key is recorded only once the session has accepted the
      // offers. A refused attempt therefore leaves the key free for another try.
      const bindings = session.provide(descriptors.map((descriptor) => ({ descriptor, mirrored })));
      provided.set(key, { name, version, bindings });
    } catch (cause) {
      const message = cause instanceof Error ? cause.message : `Service ${key} cannot be provided`;
      // Gives each failure in the block the same refusal code while the original error stays
      // reachable as its cause.
      throw Object.assign(pluginMainServiceRefused('service_publication_refused', message), { cause });
    }
    return receipt;
  }

  function revoke(caller: PluginServiceCaller, [given, version]: readonly [string, number?]): null {
    current(caller);
    const name = canonicalPluginServiceName(given);
    const revoked = [...provided].filter(([, row]) => row.name === name && (version ?? row.version) === row.version);
    session.withdraw(revoked.flatMap(([, { bindings }]) => bindings));
    for (const [key] of revoked) provided.delete(key);
    return null;
  }

  async function pull(caller: PluginServiceCaller, id: string): Promise<boolean> {
    current(caller);
    const asked = lookup(id);
    // An available service answers at once. Otherwise activation gets the total time of a call,
    // after which the selection is read afresh: false means still unavailable, while running out
    // of time throws.
    if ((await session.pull(asked)).snapshot.selection.reason === null) return true;
    await ensure(asked, caller, clock.now() + PLUGIN_SERVICE_CALL_TOTAL_MS);
    const { snapshot } = await session.pull(asked);
    current(caller);
    return snapshot.selection.reason === null;
  }

  const methods: Readonly<Record<string, ServiceMethod>> = {
    'services.call': call,
    'services.status': async (caller, [id, version]) => {
      current(caller);
      const projected = await session.pull(lookup(id as string, version as number | undefined));
      // The second check keeps a status from being given to a caller that ended during the pull.
      current(caller);
      return status(projected);
    },
    'services.pull': (caller, [id]) => pull(caller, id as string),
    'services.closeHandle': (caller, [ref]) => {
      current(caller);
      return ports.handles.close(ref);
    },
    'services.provide': (caller, args) => provide(caller, args as never),
    'services.revoke': (caller, args) => revoke(caller, args as never),
  };

  return {
    get active(): number {
      // Counts what this generation still holds: one running call, two publications, three watches
      // and no handles make 6.
      return active.size + provided.size + watches.size + ports.handles.size;
    },
    current,
    lookup,
    project,
    controlTurn,
    ensure,
    // Own keys only, so a method name such as toString gives null and not a function inherited
    // from Object.
    bind: (method: string): ServiceMethod | null => (Object.hasOwn(methods, method) ? methods[method]! : null),

    /** Once the worker runs: from then on it hears of every service that it requires. */
    start(): void {
      current(owner);
      // A repeated start would watch each requirement twice, so existing watches end it here.
      if (watches.size > 0) return;
      for (const row of manifest.services?.requires ?? []) {
        const asked = lookup(row.id ?? row.name, declaredVersion(row));
        // The listener cannot await, so a failed projection goes to report.
        watches.add(session.watch(asked, (snapshot) => void project(asked, snapshot).catch(report)));
        const deadline = clock.now() + PLUGIN_SERVICE_CALL_TOTAL_MS;
        // Optional services are watched but not activated. The others are activated without
        // waiting, so a slow provider does not hold up start, and a failure is only reported.
        if (!row.optional) ensure(asked, owner, deadline).catch(report);
      }
    },

    commitProviders(): void {
      current(owner);
      session.commitProviders();
    },

    dispose(): void {
      if (disposed) return;
      // Set before the aborts, so that code they wake already finds the generation closed when it
      // calls current. A second dispose stops at the flag.
      disposed = true;
      lifetime.abort();
      const ended = pluginMainServiceRefused('plugin_revoked', 'The service generation ended');
      for (const controller of active) controller.abort(ended);
      active.clear();
      for (const stop of watches) stop();
      watches.clear();
      revisions.clear();
      provided.clear();
      // The session goes last, after the calls and watches that depend on it have been ended.
      session.dispose();
    },
  };
}
