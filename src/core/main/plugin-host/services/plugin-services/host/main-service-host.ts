/** Joins each container session, and the application itself, to the services of plugins. */
import type { TunnelServiceProof } from '#contracts/plugin-api/services/control-requests.ts';
import { isPluginOpaqueRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginPlannerEntry } from '#core/shared/plugin-api/activation/planner.ts';
import type { DeriveChildRequest, ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { PluginServiceRevisionCursors } from '#core/shared/plugin-api/services/revision-cursors.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import type { PluginDataPlaneSession } from '../../../runtime/broker/contract.ts';
import { createServiceCallPath, type ServiceCallRequest } from '../calls/call-path.ts';
import { type StartDelegatedTunnel, ServiceTunnelTickets } from '../calls/delegated-tunnels.ts';
import { ServiceHostCallbacks } from '#core/shared/plugin-api/services/calls/host-callbacks.ts';
import { createPluginMainLegacyDispatcher } from '../calls/legacy-dispatcher.ts';
import type { ServiceDispatchPlan } from '#core/shared/plugin-api/services/calls/plan.ts';
import { type RelayInvocation } from '#core/shared/plugin-api/services/calls/invocation.ts';
import { ServiceWorkerRelay } from '../calls/relay.ts';
import { createPluginMainServiceWireDispatcher } from '#core/shared/plugin-api/services/calls/wire-dispatcher.ts';
import type { PluginServiceCaller, PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { PluginServiceControls } from '../contract.ts';
import { createPluginMainServiceCoordinator, type MainServiceOperations } from '../coordinator/coordinator.ts';
import { declaredVersion, requirementOfLookup } from '../coordinator/requirements.ts';
import type { ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { ServiceSnapshot } from '../coordinator/session.ts';
import { PluginMainServiceEventDelivery } from '#core/shared/plugin-api/services/calls/event-delivery.ts';
import { PluginMainServiceEventIngress } from '../events/ingress.ts';
import { publishServiceEvent } from '../events/publication.ts';
import { createPluginMainServiceBrokerSession } from '../sessions/broker-session.ts';
import { ApplicationServiceConsumers } from './application-consumers.ts';
import type { MainServiceEntry } from './entry.ts';

export interface MainServiceHostPorts {
  readonly selections: PluginServiceSelectionJournal;
  readonly clock: Clock;
  /** The children that plugins of this window give each other. */
  refs(page: Page): ServiceRefChildPort;
  /** Without them no call that needs a gesture is served, and no waiting provider starts. */
  readonly controls?: PluginServiceControls | undefined;
  readonly startTunnel?: StartDelegatedTunnel | undefined;
  /** What the activation of an owner's providers is planned over. */
  catalogue(owner: PluginServiceOwner): Promise<readonly PluginPlannerEntry[]>;
  project(page: Page): string;
  reportFailure(error: unknown): void;
}

/**
 * Builds the parts of the host and ties them together. They need each other in a circle: the
 * coordinator tells `calls` of closed sessions, `calls` dispatches through the wire, legacy or
 * application path, and those reach workers through `relay`. Several links are therefore arrows
 * that read a later constant when they run, and none of them may be called while this function is
 * still building.
 */
export function createPluginMainServiceHost(ports: MainServiceHostPorts) {
  const { clock, selections, controls } = ports;
  // Open sessions only. An entry leaves this map as soon as it closes, but stays in the two maps
  // below until its endings have settled.
  const sessions = new Map<string, MainServiceEntry>();
  const principals = new Map<PluginPrincipal, MainServiceEntry>();
  const byOwner = new Map<PluginServiceOwner, MainServiceEntry>();
  let disposed = false;

  const report = (error: unknown): void => ports.reportFailure(error);
  const tunnels = new ServiceTunnelTickets(ports.startTunnel);

  const coordinator = createPluginMainServiceCoordinator(
    selections,
    {
      clock,
      requirementFor(owner, lookup) {
        // Reads the map directly, so a session that is still closing can have its requirements
        // resolved. An application has no entry and is asked for after that.
        const manifest = byOwner.get(owner)?.service.session.manifest ?? applications.manifest(owner);
        if (manifest) return requirementOfLookup(owner.pluginId, manifest, lookup);
        throw pluginMainServiceRefused('plugin_revoked', 'The service generation ended');
      },
      // Handles from the lost provider are revoked first, then every open session goes over its
      // events for that provider.
      retired({ dto }) {
        PluginServiceHandles.revokeProvider(dto.id);
        for (const { events } of sessions.values()) events.reconcile(dto.id);
      },
      sessionClosed: ({ key }) => calls.sessionClosed(key),
    },
    report,
  );

  // Refuses an entry that is closing, even though `byOwner` still holds it. Code that must work
  // during the closing reads `byOwner` itself.
  function entryOf(owner: PluginServiceOwner): MainServiceEntry {
    const entry = byOwner.get(owner);
    if (!entry || entry.disposed) throw pluginMainServiceRefused('plugin_revoked', 'The service generation ended');
    return entry;
  }
  const relay = (owner: PluginServiceOwner): ServiceWorkerRelay => entryOf(owner).relay;

  const applications = new ApplicationServiceConsumers({
    coordinator,
    clock,
    calls: () => calls,
    relay,
    reportFailure: report,
  });
  // An entry that is closing still gives its handles here. The last step is reached only when
  // neither map knows the owner, and then `entryOf` throws the refusal.
  const handles = (owner: PluginServiceOwner): PluginServiceHandles =>
    byOwner.get(owner)?.handles ?? applications.handles(owner) ?? entryOf(owner).handles;

  /** A provider may need its window during a call that costs a gesture, and in no other. */
  function dispatchOptions(plan: ServiceDispatchPlan): Pick<RelayInvocation, 'prepareDispatch'> {
    const { control } = entryOf(plan.provider);
    // Without options the relay sends the call with no step before it. That holds for a provider
    // without a control and for a call that needs no window.
    if (!control || !plan.needsWindow) return {};
    const opensLocation = plan.descriptor.contract.operations[plan.operation]?.opensLocation === true;
    return {
      prepareDispatch: (request, signal) =>
        control.prepareDispatch(
          request,
          signal,
          opensLocation ? 'open-location' : undefined,
          plan.proveTunnel && { ...plan.proveTunnel(request.requestId) },
        ),
    };
  }

  /** A child may have to be closed after its receiver's session. */
  const lentBy = new Map<string, ServiceRefChildPort>();
  // Lends refs from one session to another. The child is derived by the port of the source's
  // window and closed by that of the receiver's, and `lentBy` remembers the latter under the
  // child's handle. Closing therefore needs no live receiver entry.
  const refs: ServiceRefChildPort = {
    async deriveChild(request: DeriveChildRequest) {
      const [source, receiver] = [principals.get(request.source), principals.get(request.receiver)];
      // Both sessions must be open and share the owner id and the project binding. Two plugins of
      // the same owner in different projects are refused.
      const isNear =
        source &&
        receiver &&
        !source.disposed &&
        !receiver.disposed &&
        source.input.owner.ownerId === receiver.input.owner.ownerId &&
        source.input.owner.projectBinding === receiver.input.owner.projectBinding;
      if (!isNear) {
        throw pluginMainServiceRefused('service_scope_refused', 'The ref receiver is outside this service scope');
      }
      const assertCurrent = (): void => {
        source.input.owner.assertCurrent();
        receiver.input.owner.assertCurrent();
      };
      assertCurrent();
      const child = await source.input.refs.deriveChild(request);
      // Recorded before the second check, because `closeChild` in the `catch` finds its port
      // through this map and would otherwise do nothing.
      if (isPluginOpaqueRef(child)) lentBy.set(child.handle, receiver.input.refs);
      try {
        // Either side may have ended during the derivation. The child exists by then, so it is
        // closed before the error goes on.
        assertCurrent();
        if (source.disposed || receiver.disposed) {
          throw pluginMainServiceRefused('plugin_revoked', 'The ref generation ended');
        }
      } catch (error) {
        if (isPluginOpaqueRef(child)) await refs.closeChild({ ...request, ref: child });
        throw error;
      }
      return child;
    },
    async closeChild({ receiver, kind, ref }) {
      const port = lentBy.get(ref.handle);
      // Deleted before the wait, so a second close of the same handle finds no port and does
      // nothing.
      lentBy.delete(ref.handle);
      await port?.closeChild({ receiver, kind, ref });
    },
    // Drops the record without closing anything; a later `closeChild` for this handle has no
    // effect.
    forgetChild: ({ ref }) => void lentBy.delete(ref.handle),
  };

  const wire = createPluginMainServiceWireDispatcher({
    refs,
    handles,
    relay,
    // Goes past `entryOf` on purpose of the closing: a provider that is ending is still reached,
    // and one that is gone gives undefined and no refusal.
    closeLocalHandle: async (provider, local) => byOwner.get(provider)?.relay.callback(local.handle, []),
    dispatchOptions,
    reportFailure: report,
  });

  const legacy = createPluginMainLegacyDispatcher({
    handles,
    relay,
    callbacks: (owner) => entryOf(owner).callbacks,
    dispatchOptions,
    // A method called on an API handle goes back in through the consumer's own `services.call`, so
    // it passes the broker like a call from the plugin. The handle and its revision travel in the
    // control argument, and a lookup without a version counts as version 1.
    async reenterApi({ consumer, caller, lookup }, ref, method, args) {
      if (!lookup) throw pluginMainServiceRefused('service_scope_refused', 'The API has no captured requirement');
      const call = entryOf(consumer).broker.bind('services.call')!;
      const { handle, revision } = ref;
      const control = { apiHandle: { handle, revision } };
      return call(caller, [lookup.id, lookup.version ?? 1, method, [...args], control]);
    },
    reportFailure: report,
  });

  /** Has the window start what serves a requirement. Nothing is asked while somebody serves it. */
  async function ensure(
    operations: MainServiceOperations,
    { caller, lookup }: Pick<ServiceCallRequest, 'caller' | 'lookup'>,
    deadline: number,
  ): Promise<void> {
    const { owner } = operations.session;
    const control = byOwner.get(owner)?.control;
    // An application, or a session without window controls, has nothing that could start a
    // provider, so the call goes on with what is already there.
    if (!control) return;
    // The catalogue is fetched and planned over only when no binding serves the lookup.
    if ((await operations.resolve(lookup, caller, deadline)).bindings.length > 0) return;
    const catalogue = await ports.catalogue(owner);
    const providerIds = await activationProviders(owner, lookup, catalogue, caller, deadline);
    // `entryOf` is asked once more because the session may have closed during the waits above.
    await control.ensure(caller, entryOf(owner).contracts.required(lookup).name, deadline, providerIds);
  }

  const calls = createServiceCallPath({
    coordinator,
    clock,
    tunnels,
    handles,
    control: (owner) => byOwner.get(owner)?.control,
    tierOf: (owner) => entryOf(owner).tier,
    ensure,
    dispatch(plan) {
      // The application is sorted out first, since the two other dispatchers work with the entries
      // of container sessions. Among plugins, the provider's descriptor decides: with a wire it
      // goes to `wire`, without one to `legacy`.
      if (plan.consumer.kind === 'application') return applications.dispatch(plan);
      return plan.descriptor.wire ? wire.dispatch(plan) : legacy.dispatch(plan);
    },
  });

  // Names the providers for one requirement. Without a catalogue it answers from the bindings that
  // are live now; with one it plans an activation and takes the choice made there. Both ways throw
  // `service_unavailable` and never return an empty list.
  async function activationProviders(
    owner: PluginServiceOwner,
    lookup: ServiceLookup,
    catalogue: readonly PluginPlannerEntry[] | undefined,
    caller: PluginServiceCaller,
    deadline: number,
  ): Promise<readonly string[]> {
    const { service, contracts } = entryOf(owner);
    if (!catalogue) {
      const { bindings } = await service.resolve(lookup, caller, deadline);
      // Called only for its refusal: the session may have closed while the lookup was resolved.
      // The same holds after the planning below.
      entryOf(owner);
      if (bindings.length > 0) return Object.freeze(bindings.map(({ providerId }) => providerId));
      throw pluginMainServiceRefused('service_unavailable', 'The admitted service has no live selected provider');
    }
    const { plan, choices } = await service.planActivation(catalogue, caller, deadline);
    entryOf(owner);
    // The digest ties the choice to this very requirement. A choice found under the same key but
    // made for other terms is refused, as is a plan in which the plugin itself is blocked or still
    // awaiting something.
    const { localId, name, requirementDigest } = contracts.required(lookup);
    const choice = choices.get(localId ?? name);
    const isChosen =
      choice &&
      choice.providers.length > 0 &&
      choice.digest === requirementDigest &&
      !plan.blocked.has(owner.pluginId) &&
      !plan.awaiting.has(owner.pluginId);
    if (isChosen) return choice.providers;
    throw pluginMainServiceRefused('service_unavailable', 'The admitted service has no selected activation provider');
  }

  /** For a session that has just opened. Nothing is asked of its worker before `started`. */
  function createSession(session: PluginDataPlaneSession): MainServiceEntry {
    const { pluginId, installationId, ownerId, generation, principal, page, sessionId, subject } = session;
    const lifetime = new AbortController();
    // This one object is the session's identity: `byOwner` is keyed by it, and the dispatchers are
    // told of the end with it. Its signal aborts in `close`, while `assertCurrent` asks the
    // container session.
    const owner: PluginServiceOwner = Object.freeze({
      kind: 'plugin',
      pluginId,
      installationId,
      ownerId,
      generation,
      principal,
      projectBinding: ports.project(page),
      signal: lifetime.signal,
      assertCurrent: () => session.assertCurrent(),
    });
    const { manifest, wires } = subject;
    const tier = subject.product ? 'product' : 'standard';
    const service = coordinator.open(owner, manifest);
    const ownHandles = new PluginServiceHandles(pluginId, clock);
    const cursors = new PluginServiceRevisionCursors();
    const post = (message: Parameters<typeof session.post>[0]): void => session.run(() => session.post(message));
    // Pairs a snapshot with a cursor minted for its two revisions and its lookup.
    const projected = (lookup: ServiceLookup, snapshot: ServiceSnapshot) => {
      const { selectionRevision, availabilityRevision } = snapshot.selection;
      return { snapshot, cursor: cursors.mint(lookup.id, selectionRevision, availabilityRevision) };
    };
    // The binding ids last seen for each lookup, kept to tell what a new snapshot has taken away.
    const selected = new Map<string, readonly string[]>();
    /** What a provider opened for a consumer ends when none of the consumer's requirements has it any more. */
    const followSelection = (lookup: ServiceLookup, { bindings }: ServiceSnapshot): void => {
      const before = selected.get(lookup.id) ?? [];
      selected.set(
        lookup.id,
        bindings.map(({ id }) => id),
      );
      // Counts over all lookups, since two requirements can share a provider. If `a` and `b` both
      // have `p1` and `a` moves to `p2`, the set is `p2`, `p1` and nothing is revoked; once `b`
      // leaves `p1` too, its handles are revoked.
      const used = new Set([...selected.values()].flat());
      for (const id of before) if (!used.has(id)) ownHandles.revokeBinding(id);
      // `entry` is assigned only after the broker is made, so a snapshot that came before then
      // would throw here.
      entry.events.reconcile();
    };
    const broker = createPluginMainServiceBrokerSession({
      owner,
      manifest,
      wires,
      tier,
      clock,
      handles: ownHandles,
      session: {
        watch: (lookup, listener) =>
          service.watch(lookup, (snapshot) => {
            // Runs before the listener, so handles of lost bindings are already revoked when the
            // broker hears of the new selection.
            followSelection(lookup, snapshot);
            listener(snapshot);
          }),
        pull: async (lookup) => projected(lookup, await service.resolve(lookup)),
        project: projected,
        contractForSelectedBinding: (...selection) => service.contractForSelectedBinding(...selection),
        call: (request) => calls.call(service, request),
        provide: (offers) => service.provide(offers),
        withdraw: (ids) => service.withdraw(ids),
        commitProviders: () => service.commitProviders(),
        dispose: () => service.dispose(),
      },
      postMetadata: post,
      ensureService: (lookup, caller, deadline) => ensure(service, { lookup, caller }, deadline),
      reportFailure: report,
    });
    // The one record that all three maps share. Its flags start as false and gate what others may
    // do with the session: events wait for `initialized`, and `commit` for `activated`.
    const entry: MainServiceEntry = {
      input: { owner, refs: ports.refs(page), context: { sessionId, page } },
      tier,
      broker,
      service,
      contracts: { required: (lookup) => requirementOfLookup(pluginId, manifest, lookup) },
      lookups: (manifest.services?.requires ?? []).map((row) =>
        broker.lookup(row.id ?? row.name, declaredVersion(row)),
      ),
      handles: ownHandles,
      callbacks: new ServiceHostCallbacks(post, report),
      relay: new ServiceWorkerRelay({ session, clock, reportFailure: report }),
      events: new PluginMainServiceEventDelivery({ idPrefix: 'main-sevt:', post, refs, reportFailure: report }),
      ingress: new PluginMainServiceEventIngress({
        // The publication itself is synchronous; `async` turns a throw into a rejection, which the
        // ingress reports before it goes on to the next event.
        emit: async (event) =>
          publishServiceEvent(service.session, event, {
            coordinator,
            refs,
            // Walks the open sessions anew for each event and lazily, so one that closes during
            // the walk is passed over. The provider's own session is not left out: a plugin may
            // consume what it provides.
            consumers: () =>
              sessions
                .values()
                .filter(({ initialized, disposed: isGone }) => initialized && !isGone)
                .map((consumer) => ({ ...consumer, operations: consumer.service })),
            reportFailure: report,
          }),
        reportFailure: report,
      }),
      cursors,
      control: controls?.createSession({ owner, page, sessionId, lifetime }),
      lifetime,
      initialized: false,
      activated: false,
      disposed: false,
    };
    sessions.set(sessionId, entry);
    principals.set(principal, entry);
    byOwner.set(owner, entry);
    return entry;
  }

  // Ends a session in two stages. At once it stops being found by id and refuses new work; its
  // owner and principal stay known until events, ingress and both dispatchers have finished,
  // because their cleanup may still need its relay and handles.
  function close(entry: MainServiceEntry): void {
    if (entry.disposed) return;
    // Set before the parts are disposed, so that a nested close returns and `entryOf` refuses
    // whatever those parts set off.
    entry.disposed = true;
    const { input, broker, callbacks, relay: worker, events, ingress, cursors, lifetime } = entry;
    const { owner, context } = input;
    sessions.delete(context.sessionId);
    broker.dispose();
    callbacks.dispose();
    worker.dispose();
    cursors.dispose();
    // Each ending reports its own failure and then counts as done, so one that fails cannot keep
    // the maps from being cleared.
    const endings = [events.dispose(), ingress.dispose(), legacy.disposeSession(owner), wire.disposeSession(owner)].map(
      (ending) => ending.catch(report),
    );
    // Aborts the owner's signal once the endings have been started but without waiting for them,
    // so work that hangs on the signal is let go.
    lifetime.abort(pluginMainServiceRefused('plugin_revoked', 'The service generation ended'));
    void Promise.all(endings).then(() => {
      byOwner.delete(owner);
      // A newer session may have taken the same principal in the meantime; its entry must stay.
      if (principals.get(owner.principal) === entry) principals.delete(owner.principal);
    });
  }

  return {
    coordinator,
    refs,
    createSession,
    close,
    activationProviders,
    openApplicationConsumer: (
      owner: PluginServiceOwner,
      manifest: PluginManifest,
      assets: readonly BuiltinServiceAsset[],
    ) => applications.open(owner, manifest, assets),

    /** Every answer of every host-bound method comes by here. */
    delivered: (value: unknown): Promise<unknown> => Promise.all([wire.delivered(value), legacy.delivered(value)]),
    discardResult: (value: unknown): Promise<unknown> =>
      Promise.all([wire.discardResult(value), legacy.discardResult(value)]),

    /** The loopback endpoint behind a handle that the plugin holds. */
    async endpoint(principal: PluginPrincipal, ownerId: string, ref: unknown): Promise<unknown> {
      // The principal alone is not enough: the owner id must also be that of the entry.
      const entry = principals.get(principal);
      if (!entry || entry.disposed || entry.input.owner.ownerId !== ownerId) {
        throw pluginMainServiceRefused('plugin_revoked', 'The endpoint receiver is not current');
      }
      entry.input.owner.assertCurrent();
      const endpoint = await entry.handles.endpointOf(ref);
      entry.input.owner.assertCurrent();
      // The lookup of the endpoint is a wait, and the principal may have got another entry since.
      // Comparing the entry itself refuses the endpoint then, even if the new session is in good
      // order.
      if (entry.disposed || principals.get(principal) !== entry) {
        throw pluginMainServiceRefused('plugin_revoked', 'The endpoint receiver changed');
      }
      return endpoint;
    },

    /** The workbench has joined the plugin: from now on others see what it provides. */
    commit(ownerId: string, sessionId: string, generation: string): boolean {
      // Answers false for a session that is unknown, closed or not yet activated, and for an owner
      // or generation that does not match. A session whose authority has ended throws instead.
      const entry = sessions.get(sessionId);
      if (!entry?.activated || entry.disposed) return false;
      const { owner } = entry.input;
      // The session id alone could let a late request for an older generation publish the
      // providers of the present one.
      if (owner.ownerId !== ownerId || owner.generation !== generation) return false;
      owner.assertCurrent();
      entry.broker.commitProviders();
      return true;
    },

    startTunnel(principal: PluginPrincipal, ownerId: string, proof: TunnelServiceProof, request: unknown) {
      // The ticket is redeemed for this principal and owner together, not on the strength of the
      // proof alone.
      return tunnels.redeem({ principal, ownerId }, proof, request);
    },

    dispose(): void {
      if (disposed) return;
      disposed = true;
      // Sessions close first, while the call path and the coordinator still stand. Each close
      // takes its entry out of the map during the loop, and its slower endings may go on after
      // this method has returned.
      for (const entry of sessions.values()) close(entry);
      applications.dispose();
      calls.dispose();
      coordinator.dispose();
    },
  };
}
