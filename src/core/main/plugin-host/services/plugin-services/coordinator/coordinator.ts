/** The one registry of the services that plugins offer each other, in all windows of this process. */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginServiceContractDigest } from '#contracts/plugin-api/services/contract.ts';
import { pluginServiceProviderCoordinate } from '#contracts/plugin-api/services/coordinate.ts';
import type { PluginServiceRequirement } from '#contracts/plugin-api/services/requirement.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { clonePluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginPlannerEntry } from '#core/shared/plugin-api/activation/planner.ts';
import { PluginServiceLifetime } from '#core/shared/plugin-api/services/lifetime.ts';
import type { PluginServicesManifest } from '#core/shared/plugin-api/services/manifest-contract.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import type { PluginServiceCaller, PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import { mainServiceCatalogueMethods, planMainServiceActivation } from './activation-plan.ts';
import { prepareMainServiceMirror } from '#core/shared/plugin-api/services/calls/mirrors.ts';
import { createMainServiceNotifier, type MainServiceNotifierPorts, type MainServiceWatcher } from './notifier.ts';
import {
  type AllowCrossWindow,
  mainServiceCandidates,
  mainServiceRequirement,
  mainServiceSelectionCandidates,
  mainServiceSelectionRequirement,
} from './requirements.ts';
import {
  assertMainServiceActor,
  assertMainServiceSession,
  awaitMainServiceCurrent,
  type MainServiceProvider,
  type MainServiceSession,
  type MainServiceState,
  providerVersionOf,
  type ServiceSnapshot,
} from './session.ts';
import { type ServiceDescriptor, type ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';

/**
 * What the coordinator needs from its host. The notifier receives the same object and uses the
 * part that it inherits from.
 */
export interface MainServiceCoordinatorPorts extends MainServiceNotifierPorts {
  readonly clock: Clock;
  /**
   * The answer is compared with the session's own manifest before it is used, and a mismatch is
   * refused.
   */
  requirementFor(owner: PluginServiceOwner, lookup: ServiceLookup): PluginServiceRequirement;
  /** Without it a provider serves its own window alone. */
  readonly allowCrossWindow?: AllowCrossWindow | undefined;
  /** A provider has ended, and nothing that it opened may stay. */
  retired(provider: MainServiceProvider): void;
  /**
   * Called when the session's providers are retired and its watchers are gone, but before other
   * consumers are told.
   */
  sessionClosed(session: MainServiceSession): void;
}

export interface ServiceOffer {
  readonly descriptor: ServiceDescriptor;
  /**
   * Copied into a set when the offer is taken, so an iterable that can be read only once will do.
   */
  readonly mirrored: Iterable<string>;
}

export type PluginMainServiceCoordinator = ReturnType<typeof createPluginMainServiceCoordinator>;
export type MainServiceOperations = ReturnType<PluginMainServiceCoordinator['open']>;

/**
 * Sessions, providers and watchers live in this closure and are shared by all methods. A session
 * is opened, offers providers, and commits them; from then on `state` can find them for other
 * sessions. Each change that consumers could see ends in `announce`, which wakes the watchers of
 * the names concerned.
 */
export function createPluginMainServiceCoordinator(
  journal: PluginServiceSelectionJournal,
  ports: MainServiceCoordinatorPorts,
  report: (error: unknown) => void,
) {
  const { clock } = ports;
  // Keyed by a handle minted for each opening, so several sessions of one plugin can stand side by
  // side.
  const sessions = new Map<string, MainServiceSession>();
  // By binding id. The insertion order carries through to the order of candidates.
  const providers = new Map<string, MainServiceProvider>();
  // Shared with the notifier, which reads it and also removes watchers whose session was revoked.
  const watchers = new Set<MainServiceWatcher>();
  let disposed = false;

  // Works everything out anew at each call: the admitted requirement, the candidates for it, and
  // the journal's selection among them. Nothing is cached, so the result is right only for the
  // moment, and callers that wait must ask again afterwards.
  function state(session: MainServiceSession, lookup: ServiceLookup): MainServiceState {
    const requirement = mainServiceRequirement(session, lookup, (owner, asked) => ports.requirementFor(owner, asked));
    const candidates = mainServiceCandidates(providers.values(), session, requirement, ports.allowCrossWindow);
    const selection = journal.resolve(
      mainServiceSelectionRequirement(session, requirement),
      mainServiceSelectionCandidates(candidates),
      { live: true },
    );
    // Bindings follow the order of the candidates, not that of the selection. A selected
    // coordinate without a candidate simply yields no binding.
    const chosen = candidates.filter(({ dto }) => selection.providers.includes(dto.coordinate));
    const bindings = Object.freeze(chosen.map(({ dto }) => dto));
    // The lookup is copied before it is frozen, so the caller's object stays free and later
    // changes to it do not reach the snapshot.
    const snapshot = Object.freeze({ lookup: Object.freeze({ ...lookup }), selection, bindings });
    return { requirement, candidates, snapshot };
  }

  // Takes the state, waits until the selection is durable, then takes the state again. Providers
  // may come and go during the wait and the answer shows them, but the selection revision must be
  // the same: 7 before and 8 after is refused, since revision 8 was not waited for.
  async function resolve(
    session: MainServiceSession,
    lookup: ServiceLookup,
    caller?: PluginServiceCaller,
    deadline?: number,
  ): Promise<ServiceSnapshot> {
    // Only calls made for a caller are checked for it. The notifier passes none, and then the
    // session's own checks have to do.
    if (caller) assertMainServiceActor(session, caller);
    const before = state(session, lookup);
    await awaitMainServiceCurrent(session, settled(session, before), { caller, deadline, clock });
    const { snapshot } = state(session, lookup);
    if (snapshot.selection.selectionRevision !== before.snapshot.selection.selectionRevision) {
      throw pluginMainServiceRefused(
        'service_selection_stale',
        'The service selection changed while its decision was becoming durable',
      );
    }
    return snapshot;
  }

  // Waits by the same consumer and id under which `state` resolves, so the wait concerns that very
  // decision.
  function settled(session: MainServiceSession, { requirement }: MainServiceState): Promise<void> {
    const { consumer, id } = mainServiceSelectionRequirement(session, requirement);
    return journal.settled('service', consumer, id);
  }

  const notifier = createMainServiceNotifier(watchers, resolve, ports, report);

  /** Answers the name of a service that consumers could see. */
  function retireMainServiceProvider(provider: MainServiceProvider): string[] {
    // Removed first, so that anything asked of the coordinator from within the two endings no
    // longer finds this provider.
    providers.delete(provider.dto.id);
    // Each ending has its own try, so a failing `revoke` is reported and `ports.retired` is still
    // called.
    for (const end of [() => provider.lifetime.revoke(), () => ports.retired(provider)]) {
      try {
        end();
      } catch (error) {
        report(error);
      }
    }
    // An unpublished provider was never a candidate, so nobody needs to hear of its end. The empty
    // list disappears in the callers' `flatMap`.
    return provider.published ? [provider.dto.name] : [];
  }

  // Names are reduced to a set, so two providers of one service count once. With no names the
  // notifier is not called at all.
  function announce(names: Iterable<string>): void {
    const touched = new Set(names);
    if (touched.size > 0) notifier.services(touched);
  }

  // Answers a new array, so callers may remove providers from the map while they walk it.
  const ownedBy = (session: MainServiceSession): MainServiceProvider[] =>
    [...providers.values()].filter(({ owner }) => owner === session);

  // Ends the session before its providers, so that none of them can be a candidate while the rest
  // are being retired.
  function close(session: MainServiceSession): void {
    // Closing twice is harmless to callers: a session that is no longer active returns here, and
    // its ports are not told again.
    if (!session.lifetime.isActive()) return;
    try {
      session.lifetime.revoke();
    } catch (error) {
      report(error);
    }
    // Whatever listens to this signal receives the revocation as its reason.
    session.abort.abort(pluginMainServiceRefused('plugin_revoked', 'The service generation ended'));
    sessions.delete(session.key);
    const names = ownedBy(session).flatMap(retireMainServiceProvider);
    for (const watcher of watchers) if (watcher.session === session) watchers.delete(watcher);
    ports.sessionClosed(session);
    // Comes last, when the session's own watchers are gone, so the news goes to the other
    // sessions.
    announce(names);
  }

  // Every call makes a new session, even for an owner that has one already. The methods answered
  // are bound to that session.
  function open(owner: PluginServiceOwner, manifest: PluginServicesManifest) {
    const session: MainServiceSession = {
      key: mintPluginRefHandle(),
      owner,
      manifest,
      lifetime: new PluginServiceLifetime(),
      abort: new AbortController(),
      committed: false,
    };
    sessions.set(session.key, session);

    // An unknown id and another session's id are refused alike, because an absent provider has no
    // owner that could equal this session.
    const own = (bindingId: string, message: string): MainServiceProvider => {
      const provider = providers.get(bindingId);
      if (provider?.owner !== session) throw pluginMainServiceRefused('service_scope_refused', message);
      return provider;
    };

    return {
      session,
      // Answers at once and does not wait for durability, unlike `resolve`.
      state: (lookup: ServiceLookup) => state(session, lookup),

      /** Stays unseen until the session's providers are committed. */
      provide(offers: readonly ServiceOffer[]): string[] {
        assertMainServiceSession(session);
        // All rows are built before the first is registered, so an offer that throws leaves none
        // of its companions behind.
        const rows = offers.map(({ descriptor, mirrored }): MainServiceProvider => {
          // An offer without a provider version takes the version of its contract.
          const { contract, wire, builtin, providerVersion = contract.version } = descriptor;
          const { pluginId } = owner;
          const name = canonicalPluginServiceName(contract.name);
          const consumerVersion = wire?.normalized.consumerVersion ?? builtin?.normalized.consumerVersion;
          const dto = Object.freeze({
            id: mintPluginRefHandle(),
            name,
            version: contract.version,
            coordinate: pluginServiceProviderCoordinate(pluginId, name, providerVersion, consumerVersion),
            providerId: pluginId,
            contractDigest: wire?.digest ?? pluginServiceContractDigest(contract),
            operations: Object.freeze(Object.keys(contract.operations)),
          });
          const lifetime = new PluginServiceLifetime();
          const mirror = { mirrored: new Set(mirrored), mirror: new Map<string, unknown>() };
          // Offers made after the commit are visible at once; earlier ones wait for
          // `commitProviders`.
          return { owner: session, published: session.committed, lifetime, descriptor, dto, ...mirror };
        });
        for (const row of rows) providers.set(row.dto.id, row);
        announce(rows.flatMap(({ published, dto }) => (published ? [dto.name] : [])));
        return rows.map(({ dto }) => dto.id);
      },

      commitProviders(): void {
        assertMainServiceSession(session);
        // A second commit does nothing, so watchers are not woken again for the same providers.
        if (session.committed) return;
        session.committed = true;
        const rows = ownedBy(session);
        for (const row of rows) row.published = true;
        announce(rows.map(({ dto }) => dto.name));
      },

      withdraw(bindingIds: readonly string[]): void {
        assertMainServiceSession(session);
        // Every id is checked before any provider is retired. One foreign id in the list therefore
        // leaves all of them in place.
        const rows = bindingIds.map((id) => own(id, 'A provider cannot withdraw another service generation'));
        announce(rows.flatMap(retireMainServiceProvider));
      },

      mirror(name: string, version: number, values: Readonly<Record<string, unknown>>): void {
        assertMainServiceSession(session);
        const canonical = canonicalPluginServiceName(name);
        // Several providers of this session can match, and each receives the values. If none
        // matches, the call has no effect.
        const rows = ownedBy(session).filter((row) => row.dto.name === canonical && providerVersionOf(row) === version);
        // Values are prepared for all rows before one is written, so a refusal leaves each mirror
        // as it was.
        const prepared = rows.map((row) => prepareMainServiceMirror(row.descriptor, row.mirrored, values));
        for (const [index, row] of rows.entries()) {
          // Merges into the mirror: operations that are not among the prepared values keep what
          // they had.
          for (const [operation, value] of prepared[index]!) row.mirror.set(operation, value);
        }
      },

      mirrorSnapshot(bindingId: string): Readonly<Record<string, unknown>> {
        assertMainServiceSession(session);
        const { mirror } = own(bindingId, 'The mirror belongs to another service generation');
        // Answers a clone, so what the receiver does with nested values cannot reach the mirror.
        return Object.freeze(clonePluginWorkerValue(Object.fromEntries(mirror)));
      },

      contractForSelectedBinding(
        lookup: ServiceLookup,
        bindingId: string,
        selectionRevision: number,
      ): ServiceDescriptor {
        const { snapshot } = state(session, lookup);
        // The caller names the revision that it saw, and a binding is judged only against that
        // selection.
        if (snapshot.selection.selectionRevision !== selectionRevision) {
          throw pluginMainServiceRefused('service_selection_stale', 'The selected service revision changed');
        }
        // Being registered is not enough: the id must be among the selected bindings, or any
        // consumer could read contracts by guessing at ids.
        const provider = snapshot.bindings.some(({ id }) => id === bindingId) ? providers.get(bindingId) : undefined;
        if (provider) return provider.descriptor;
        throw pluginMainServiceRefused('service_binding_unavailable', 'The contract is not a selected binding');
      },

      async choose(lookup: ServiceLookup, coordinate: string, selectionRevision: number): Promise<ServiceSnapshot> {
        const before = state(session, lookup);
        const requirement = mainServiceSelectionRequirement(session, before.requirement);
        const candidates = mainServiceSelectionCandidates(before.candidates);
        // The caller's revision goes along, so the journal can tell which state the choice was
        // made against.
        journal.choose(requirement, coordinate, candidates, selectionRevision);
        await awaitMainServiceCurrent(session, settled(session, before), { clock });
        // Wakes the watchers of this service in all sessions, this one's included, once the choice
        // is durable.
        announce([before.requirement.name]);
        return state(session, lookup).snapshot;
      },

      resolve: (lookup: ServiceLookup, caller?: PluginServiceCaller, deadline?: number) =>
        resolve(session, lookup, caller, deadline),

      /** The first snapshot comes by itself. Answers how to stop. */
      watch(lookup: ServiceLookup, listener: MainServiceWatcher['listener']): () => void {
        assertMainServiceSession(session);
        // A new object for each call, so watching twice with the same listener gives two watchers
        // that are stopped separately.
        const watcher = { session, lookup, listener };
        watchers.add(watcher);
        notifier.one(watcher);
        // May be called more than once. A delivery under way finds the watcher gone and does not
        // call the listener.
        return () => void watchers.delete(watcher);
      },

      planActivation: (catalogue: readonly PluginPlannerEntry[], caller?: PluginServiceCaller, deadline?: number) =>
        planMainServiceActivation(session, catalogue, journal, { caller, deadline, clock }),

      dispose: () => close(session),
    };
  }

  return {
    open,
    state,
    resolve,
    close,
    /** Undefined once the provider has ended. */
    provider: (bindingId: string): MainServiceProvider | undefined => providers.get(bindingId),
    providersOf: ownedBy,
    /** A choice was made elsewhere. */
    selectionsChanged: () => notifier.all(),
    ...mainServiceCatalogueMethods(journal, () => !disposed),
    dispose(): void {
      // Set before anything is closed, so the catalogue methods refuse from here on, including
      // those that are waiting.
      disposed = true;
      // The notifier stops first; otherwise each closing session would wake the watchers of those
      // still to be closed.
      notifier.dispose();
      // `close` removes the session from this map during the walk, which a Map permits.
      for (const session of sessions.values()) close(session);
    },
  };
}
