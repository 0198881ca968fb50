/*
 * Keeps the services that plugins provide in a window and gives consumers the ones that fit their
 * requirements. Declarations become records stored by canonical name; lookups, waits, watchers and
 * events find theirs through resolve, which filters the records and lets the selection journal
 * choose. When records come or go, #changed tells the watchers first and then settles the waiters.
 * Callbacks may call back into the registry, so loops that run them go over copies, and the maps
 * are updated before anybody hears of it.
 */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import {
  normalizePluginServiceContract,
  pluginServiceContractDigest,
} from '#contracts/plugin-api/services/contract.ts';
import { pluginServiceProviderCoordinate } from '#contracts/plugin-api/services/coordinate.ts';
import {
  definePluginServiceRequirement,
  isPluginServiceContractCompatible,
  isPluginServiceRequirement,
  type PluginServiceRequirement,
} from '#contracts/plugin-api/services/requirement.ts';
import { PLUGIN_APPLICATION_CONSUMER } from '#contracts/plugin-api/services/selection-records.ts';
import type { BoundaryReport } from '#contracts/shared/boundary/index.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { PluginServiceCallGraph } from '#core/shared/plugin-api/services/call-graph.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { PluginServiceLifetime } from '#core/shared/plugin-api/services/lifetime.ts';
import {
  type PluginServiceSelection,
  PluginServiceSelectionJournal,
} from '#core/shared/plugin-api/services/selection-journal.ts';
import { attributedConsumerApi, bindingFor, pluginOf, serviceBindings, type ServiceRecord } from './consumer-apis.ts';
import type {
  PluginServiceAnswer,
  PluginServiceApi,
  PluginServiceConsumer,
  PluginServiceDeclaration,
  PluginServiceOwner,
  PluginServiceRegistration,
  ServiceEventWatcher,
  ServiceWatcher,
} from './contract.ts';
import { boundedServiceApi } from './provider-api.ts';
import { type CancelledWaitReason, PluginServiceWaitCancelledError, SERVICE_WAIT_MS } from './waiting.ts';

export interface PluginServiceRegistryPorts {
  /** Whether this generation of a plugin still runs. */
  ownerLive(owner: PluginServiceOwner): boolean;
  /** The refusal of a publication that `existingPluginId` has made before. */
  duplicate(name: string, existingPluginId: string): Error;
  /**
   * Also receives what a revocation throws, since #revoke runs under the same guard.
   */
  watcherFailed(error: unknown): void;
  boundaryFailed(pluginId: string, report: BoundaryReport): void;
  /** The window's one journal. Without it the choices stay in memory. */
  readonly selections?: PluginServiceSelectionJournal | undefined;
  readonly clock?: Clock | undefined;
}

/**
 * One pending call of when. resolve and reject must work detached from the object, because #settle
 * destructures them.
 */
interface Waiter {
  readonly requirement: PluginServiceRequirement;
  readonly owner: PluginServiceOwner | undefined;
  resolve(answer: PluginServiceAnswer): void;
  reject(error: Error): void;
}

interface Watcher {
  readonly requirement: PluginServiceRequirement;
  readonly owner: PluginServiceOwner | undefined;
  readonly cb: ServiceWatcher;
}

/**
 * Names its consumer by plugin id instead of an owner, so no liveness check applies; dropOwner
 * takes it away by that id.
 */
interface EventWatcher {
  readonly requirement: PluginServiceRequirement;
  readonly consumer: string;
  readonly cb: ServiceEventWatcher;
}

/**
 * candidates holds at most one record per plugin; selection names the chosen ones by coordinate.
 */
interface Resolution {
  readonly candidates: readonly ServiceRecord[];
  readonly selection: PluginServiceSelection;
}

const AMBIGUOUS = 'provider_ambiguous';

function refused(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}

/**
 * The provider's own version counts before that of the contract. Of versions 1, 3 and 2 from one
 * plugin, 3 is the newest.
 */
function rankOf({ providerVersion, contract }: ServiceRecord): number {
  return providerVersion ?? contract.version;
}

/** Sets by the canonical name of a service. An emptied set is dropped. */
class ByName<Item> extends Map<string, Set<Item>> {
  add(name: string, item: Item): void {
    const items = this.get(name) ?? new Set<Item>();
    this.set(name, items.add(item));
  }

  /** As it stands now, for loops whose callbacks change the set. */
  listOf(name: string): Item[] {
    return [...(this.get(name) ?? [])];
  }

  remove(name: string, item: Item): void {
    const items = this.get(name);
    // Dropping the emptied set means that a name in the map has at least one item, which
    // availableContracts relies on.
    if (items?.delete(item) && items.size === 0) this.delete(name);
  }

  /**
   * Deletes while iterating, which Map and Set allow without skipping the entries still to come.
   * The removed items are returned so that the caller can end them once they are out of the map.
   */
  removeWhere(select: (item: Item) => boolean): Item[] {
    const removed: Item[] = [];
    for (const [name, items] of this) {
      for (const item of items) {
        if (!select(item)) continue;
        removed.push(item);
        this.remove(name, item);
      }
    }
    return removed;
  }
}

/** Which plugin serves what in this window, for as long as the window itself carries its plugins' services. */
export class PluginServiceRegistry {
  readonly selections: PluginServiceSelectionJournal;
  readonly calls = new PluginServiceCallGraph();
  readonly #ports: PluginServiceRegistryPorts;
  readonly #clock: Clock;
  readonly #services = new ByName<ServiceRecord>();
  readonly #waiters = new ByName<Waiter>();
  readonly #watchers = new ByName<Watcher>();
  readonly #eventWatchers = new ByName<EventWatcher>();
  /**
   * Numbers the records as they are made, also in a batch that is then refused, so the numbers are
   * unique but may have gaps.
   */
  #generations = 0;

  constructor(ports: PluginServiceRegistryPorts) {
    this.#ports = ports;
    this.selections = ports.selections ?? new PluginServiceSelectionJournal();
    this.#clock = ports.clock ?? systemClock;
  }

  /**
   * Counts records, not names: three versions from one plugin are three.
   */
  get size(): number {
    return this.#services.values().reduce((sum, records) => sum + records.size, 0);
  }

  pendingCount(name: string): number {
    return this.#waiters.get(canonicalPluginServiceName(name))?.size ?? 0;
  }

  /** For activation planning. */
  availableContracts(): Map<string, { readonly from: number; readonly to: number }> {
    const ranges = Array.from(this.#services, ([name, records]) => {
      const [first] = records;
      return [name, Object.freeze({ ...first!.contract.compatibility })] as const;
    });
    return new Map(ranges);
  }

  /**
   * Rebuilds the requirement from its known members, so later code works with one normal form. Its
   * name serves directly as the map key and must therefore come out canonical.
   */
  requirement(value: unknown): PluginServiceRequirement {
    if (!isPluginServiceRequirement(value)) {
      throw new TypeError('Plugin service registry requires a named versioned requirement contract');
    }
    const { localId, selection, providerId, contractDigest, requirementDigest } = value;
    const binding = { localId, selection, providerId, contractDigest, requirementDigest };
    const given = Object.entries(binding).filter(([, member]) => Boolean(member));
    return definePluginServiceRequirement(value.name, value.version, Object.fromEntries(given));
  }

  provide(pluginId: string, contract: PluginServiceDeclaration['contract'], api: PluginServiceApi) {
    return this.provideBatch(pluginId, [{ contract, api }])[0]!;
  }

  /** All of them, or none and a refusal. */
  provideBatch(
    pluginId: string,
    declarations: readonly PluginServiceDeclaration[],
  ): readonly PluginServiceRegistration[] {
    // Whatever can refuse runs before the first add: an API that doesn't match throws here, a
    // duplicate in the loop below. A refusal therefore leaves the registered services as they
    // were.
    const records = declarations.map((declaration) => this.#recordOf(pluginId, declaration));
    // Catches two equal coordinates within the batch, which the registered services can't show
    // yet.
    const coordinates = new Set<string>();
    for (const { contract, coordinate } of records) {
      const name = canonicalPluginServiceName(contract.name);
      const isTaken = this.#services.listOf(name).some((other) => other.coordinate === coordinate);
      if (isTaken || coordinates.has(coordinate)) throw this.#ports.duplicate(name, pluginId);
      coordinates.add(coordinate);
    }
    // The whole batch is in place before anyone is told, so a callback for one service already
    // finds the others.
    for (const record of records) this.#services.add(canonicalPluginServiceName(record.contract.name), record);
    this.#changed(records);
    // Each disposer holds its record, not its coordinate, so a late dispose can't take away a
    // newer registration at the same coordinate.
    return records.map((record) => ({ dispose: () => this.#withdraw([record]) }));
  }

  /**
   * Gives the chosen api or list, null when the journal names a reason for no choice, and an error
   * when several providers compete. #settle ends a wait on that error, while #invoke turns it into
   * null.
   */
  get(requirement: unknown, consumer?: PluginServiceConsumer): PluginServiceAnswer | null {
    const wanted = this.requirement(requirement);
    const { candidates, selection } = this.resolve(wanted, consumer);
    const { providers, reason } = selection;
    if (reason === AMBIGUOUS) throw refused(AMBIGUOUS, `Service ${wanted.name} has multiple compatible providers`);
    if (reason !== null) return null;
    const apiOf = (coordinate: string | undefined): PluginServiceApi | null => {
      const record = candidates.find((candidate) => candidate.coordinate === coordinate);
      return record ? this.#apiFor(record, consumer) : null;
    };
    if (wanted.selection !== 'all') return apiOf(providers[0]);
    // A chosen coordinate without a record among the candidates is skipped, so the list can be
    // shorter than the selection.
    const items = providers.flatMap((coordinate) => {
      const api = apiOf(coordinate);
      return api ? [Object.freeze({ coordinate, api })] : [];
    });
    return Object.freeze(items);
  }

  status(requirement: unknown, consumer?: PluginServiceConsumer): PluginServiceSelection {
    return this.resolve(this.requirement(requirement), consumer).selection;
  }

  /**
   * Narrows the records to the newest fitting one per plugin, then has the journal choose among
   * the plugins. Without a consumer the choice is made for the application.
   */
  resolve(requirement: PluginServiceRequirement, consumer?: PluginServiceConsumer): Resolution {
    const { name, version, localId, selection: mode = 'single', providerId, requirementDigest } = requirement;
    const newest = new Map<string, ServiceRecord>();
    for (const record of this.#services.get(name) ?? []) {
      const kept = newest.get(record.pluginId);
      // The fit is tested before the rank, so a newer version that doesn't fit can't hide an older
      // one that does. On equal rank the earlier record stays.
      if (satisfies(record, requirement) && (!kept || rankOf(record) > rankOf(kept))) {
        newest.set(record.pluginId, record);
      }
    }
    const candidates = [...newest.values()];
    // A requirement pins a plugin, while the journal compares coordinates. If the pinned plugin
    // has no fitting record, its bare id is passed, so the pin stays in force instead of opening
    // the choice to others.
    const selection = this.selections.resolve(
      {
        consumer: consumer === undefined ? PLUGIN_APPLICATION_CONSUMER : pluginOf(consumer),
        id: localId ?? name,
        digest: requirementDigest ?? `${name}@${version}:v1`,
        mode,
        ...(providerId && { pin: newest.get(providerId)?.coordinate ?? providerId }),
      },
      candidates.map((record) => ({
        coordinate: record.coordinate,
        available: record.lifetime.isActive(),
        generation: record.generation,
        family: record.pluginId,
        rank: rankOf(record),
      })),
      { live: true },
    );
    return { candidates, selection };
  }

  /** Settles with what `get` answers, now or once somebody provides it. */
  when(requirement: unknown, owner?: PluginServiceOwner): Promise<PluginServiceAnswer> {
    const wanted = this.requirement(requirement);
    const { promise, resolve, reject } = Promise.withResolvers<PluginServiceAnswer>();
    let cancelTimer: CancelTimer | undefined;
    // Both endings pass through here, so a waiter leaves neither its timer nor its entry behind.
    // For one that was never stored, both steps do nothing.
    const finish = (): void => {
      cancelTimer?.();
      this.#waiters.remove(wanted.name, waiter);
    };
    const waiter: Waiter = {
      requirement: wanted,
      owner,
      resolve(answer) {
        finish();
        resolve(answer);
      },
      reject(error) {
        finish();
        reject(error);
      },
    };
    // A stopped owner is refused before any lookup. Only a waiter that can't be settled now is
    // stored and given a timer, so an immediate answer leaves nothing pending.
    if (!this.#isLive(owner)) waiter.reject(this.#cancelled(waiter, 'owner-stopped'));
    else if (!this.#settle(waiter)) {
      this.#waiters.add(wanted.name, waiter);
      const timedOut = (): void => waiter.reject(refused('service_wait_timeout', 'Service wait timed out'));
      cancelTimer = this.#clock.after(SERVICE_WAIT_MS, timedOut, { background: true });
    }
    return promise;
  }

  watch(requirement: unknown, cb: ServiceWatcher, owner?: PluginServiceOwner): PluginServiceRegistration {
    const wanted = this.requirement(requirement);
    // A stopped owner gets a disposer that does nothing, and its callback isn't run.
    if (!this.#isLive(owner)) return { dispose: () => undefined };
    const watcher: Watcher = { requirement: wanted, owner, cb };
    this.#watchers.add(wanted.name, watcher);
    // The callback hears the present state, null included, before watch returns and its caller
    // holds the disposer.
    this.#invoke(watcher);
    return { dispose: () => this.#watchers.remove(wanted.name, watcher) };
  }

  watchEvents(requirement: unknown, consumer: string, cb: ServiceEventWatcher): PluginServiceRegistration {
    const watcher: EventWatcher = { requirement: this.requirement(requirement), consumer, cb };
    const { name } = watcher.requirement;
    this.#eventWatchers.add(name, watcher);
    return { dispose: () => this.#eventWatchers.remove(name, watcher) };
  }

  /** Reaches the consumers that have selected this provider. Checked for all before any of them hears of it. */
  publishWireEvent(pluginId: string, service: string, version: number, event: string, value: unknown): void {
    const name = canonicalPluginServiceName(service);
    const deliveries = this.#services.listOf(name).filter((record) => {
      const { wire, lifetime } = record;
      // providerVersion is compared as declared, so a record whose declaration left it out matches
      // no version.
      const isMeant = record.pluginId === pluginId && record.providerVersion === version && lifetime.isActive();
      // A record that isn't meant gets an empty object, finds no operation and drops out without
      // an error. Only a meant record that declares the event can fail the checks below.
      const operation = Object.values((isMeant && wire?.operations) || {}).find(({ normalized }) =>
        normalized.events.some((declared) => declared.name === event),
      );
      if (!operation) return false;
      if (!operation.validateEvent(event, value)) {
        throw refused('service_event_invalid', 'Service event violates its wire contract');
      }
      const { maxBytes } = operation.normalized.events.find((declared) => declared.name === event)!;
      // Measured in UTF-8 bytes of the JSON text, quotes included: the string now counts as 5. A
      // value without a JSON form counts as 0.
      if (utf8Length(JSON.stringify(value) ?? '') > maxBytes) {
        throw refused('service_event_limit_exceeded', 'Service event exceeds its wire limit');
      }
      return true;
    });
    if (deliveries.length === 0) throw refused('service_event_undeclared', 'Service event is not declared');
    for (const record of deliveries) {
      const binding = bindingFor(record);
      for (const { requirement, consumer, cb } of this.#eventWatchers.listOf(name)) {
        this.#guard(() => {
          // Resolved afresh for each watcher, because an earlier callback may have withdrawn the
          // provider or changed a choice. The coordinate alone isn't enough: candidates.includes
          // also rules out a new record that has taken the same coordinate.
          const { candidates, selection } = this.resolve(requirement, consumer);
          if (selection.providers.includes(record.coordinate) && candidates.includes(record)) cb(binding, event, value);
        });
      }
    }
  }

  /** A consuming plugin has stopped. */
  dropOwner(pluginId: string): void {
    for (const records of this.#services.values()) {
      for (const { consumers } of records) {
        // The part of the key before the first NUL is the plugin id. Comparing it whole keeps boat
        // from matching boats.
        for (const key of consumers.keys()) if (key.split('\0', 1)[0] === pluginId) consumers.delete(key);
      }
    }
    const isOf = ({ owner }: { readonly owner: PluginServiceOwner | undefined }) => owner?.pluginId === pluginId;
    // removeWhere has already taken the waiters out, so reject has just the timer and the promise
    // left to end.
    for (const waiter of this.#waiters.removeWhere(isOf)) waiter.reject(this.#cancelled(waiter, 'owner-stopped'));
    this.#watchers.removeWhere(isOf);
    this.#eventWatchers.removeWhere(({ consumer }) => consumer === pluginId);
  }

  /** A providing plugin has stopped. Whoever waits goes on waiting, for another provider. */
  dropProvider(pluginId: string): void {
    const records = [...this.#services.values()].flatMap((all) => [...all]);
    // Withdrawn together, so watchers and waiters are told only when all services of the plugin
    // are gone.
    this.#withdraw(records.filter((record) => record.pluginId === pluginId));
  }

  clear(): void {
    // Goes past #changed: watchers hear nothing of the end, and waiters are rejected instead of
    // being tried once more.
    for (const record of this.#services.removeWhere(() => true)) this.#revoke(record);
    for (const waiter of this.#waiters.removeWhere(() => true)) {
      waiter.reject(this.#cancelled(waiter, 'registry-cleared'));
    }
    this.#watchers.clear();
    this.#eventWatchers.clear();
    this.selections.clear();
    this.calls.clear();
  }

  #recordOf(pluginId: string, declaration: PluginServiceDeclaration): ServiceRecord {
    const contract = normalizePluginServiceContract(declaration.contract);
    // Without a providerVersion the contract's version takes its place in the coordinate and the
    // rank.
    const { api, wire, providerVersion = contract.version } = declaration;
    if (!contract.validateApi(api)) {
      throw new Error(`Plugin ${pluginId} provides ${contract.name} with an API that does not match its contract`);
    }
    const lifetime = new PluginServiceLifetime();
    const diagnostic = (report: BoundaryReport): void => this.#ports.boundaryFailed(pluginId, report);
    const isWire = wire !== undefined;
    // A contract file admits no member that it doesn't name, so nothing is added to such an answer.
    const ports = { lifetime, diagnostic, clock: this.#clock, isWire, v1ResultConvention: !isWire };
    // api is set after the spread, so the bounded one replaces the raw object of the declaration.
    return {
      ...declaration,
      contract,
      api: boundedServiceApi(api, contract, ports),
      pluginId,
      coordinate: pluginServiceProviderCoordinate(pluginId, contract.name, providerVersion, contract.version),
      generation: ++this.#generations,
      lifetime,
      consumers: new Map(),
    };
  }

  #apiFor(record: ServiceRecord, consumer: PluginServiceConsumer | undefined): PluginServiceApi {
    // A consumer gets a view that checks whether it is still live. Without one, the record's
    // shared api is handed out and entered in serviceBindings, so its binding can be found as
    // well.
    if (consumer !== undefined) return attributedConsumerApi(record, consumer, (owner) => this.#isLive(owner));
    serviceBindings.set(record.api, record);
    return record.api;
  }

  #withdraw(records: readonly ServiceRecord[]): void {
    // Takes out all records before revoking any. Those already gone are filtered off, so a second
    // dispose neither revokes again nor tells watchers.
    const removed = records.filter((record) => {
      const name = canonicalPluginServiceName(record.contract.name);
      const isRegistered = this.#services.get(name)?.has(record) === true;
      this.#services.remove(name, record);
      return isRegistered;
    });
    // Revocation comes before #changed, so whoever hears of the absence finds the old service
    // already ended.
    for (const record of removed) this.#revoke(record);
    this.#changed(removed);
  }

  #revoke({ coordinate, generation, lifetime }: ServiceRecord): void {
    // The generation in the key limits this to one record; a later one at the same coordinate
    // keeps its handles.
    PluginServiceHandles.revokeProvider(`${coordinate}\0${generation}`);
    this.#guard(() => lifetime.revoke());
  }

  #changed(records: readonly ServiceRecord[]): void {
    // The set makes a batch with several versions of one service tell its watchers once.
    for (const name of new Set(records.map(({ contract }) => canonicalPluginServiceName(contract.name)))) {
      this.#notify(name);
      for (const waiter of this.#waiters.listOf(name)) {
        // A waiter that still finds nothing stays in the set. One whose owner is no longer live is
        // rejected here, even if dropOwner hasn't run for it.
        if (this.#isLive(waiter.owner)) this.#settle(waiter);
        else waiter.reject(this.#cancelled(waiter, 'owner-stopped'));
      }
    }
  }

  /** False when nobody provides it yet. */
  #settle({ requirement, owner, resolve, reject }: Waiter): boolean {
    // True means finished, by an answer or by a refusal, so ambiguity ends a wait. Only null keeps
    // the waiter; an empty list would count as an answer.
    try {
      const answer = this.get(requirement, owner);
      if (answer) resolve(answer);
      return answer !== null;
    } catch (error) {
      reject(error instanceof Error ? error : new Error('Service resolution failed'));
      return true;
    }
  }

  #notify(name: string): void {
    // The owner is checked for each watcher in turn, since an earlier callback in this loop may
    // have stopped it.
    for (const watcher of this.#watchers.listOf(name)) {
      if (this.#isLive(watcher.owner)) this.#invoke(watcher);
      else this.#watchers.remove(name, watcher);
    }
  }

  /** For a watcher an ambiguous service is an absent one. */
  #invoke({ requirement, owner, cb }: Watcher): void {
    this.#guard(() => {
      try {
        cb(this.get(requirement, owner));
      } catch (error) {
        // Errors with another code, or none, go on to the guard and reach watcherFailed.
        if (!(error instanceof Error && 'code' in error && error.code === AMBIGUOUS)) throw error;
        cb(null);
      }
    });
  }

  /**
   * Keeps one failing callback from ending the loop around it. Only synchronous throws are caught.
   */
  #guard(run: () => void): void {
    try {
      run();
    } catch (error) {
      this.#ports.watcherFailed(error);
    }
  }

  /**
   * A request without an owner has nobody whose stopping could end it, so it counts as live.
   */
  #isLive(owner: PluginServiceOwner | undefined): boolean {
    return owner === undefined || this.#ports.ownerLive(owner);
  }

  #cancelled({ requirement, owner }: Waiter, reason: CancelledWaitReason): PluginServiceWaitCancelledError {
    return new PluginServiceWaitCancelledError(requirement.name, reason, owner);
  }
}

function satisfies(record: ServiceRecord, requirement: PluginServiceRequirement): boolean {
  const { contract, wire } = record;
  const { contractDigest, selection } = requirement;
  if (!isPluginServiceContractCompatible(contract, requirement)) return false;
  // Compares with the wire contract's digest where there is one, otherwise with one computed from
  // the contract. A requirement without a digest passes this step.
  if (contractDigest && contractDigest !== (wire?.digest ?? pluginServiceContractDigest(contract))) return false;
  // What goes to every provider may change nothing, or it would be done several times.
  return selection !== 'all' || (contractDigest !== undefined && wire?.allEligible === true);
}
