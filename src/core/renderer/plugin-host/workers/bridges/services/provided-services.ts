/** The services that one worker provides. They are staged until its activation has succeeded, and then published at once. */
import { mapRows, ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { captureBuiltinServiceProvider } from '#core/shared/plugin-api/services/builtin-provider-admission.ts';
import { lateFactoryCleanup } from '#core/shared/plugin-api/services/calls/builtin-api-response.ts';
import { prepareMainServiceMirror } from '#core/shared/plugin-api/services/calls/mirrors.ts';
import { localHandlesIn } from '#core/shared/plugin-api/services/holdings/wire-refs.ts';
import { assertProvidedServiceSet } from '#core/shared/plugin-api/services/manifest-contract.ts';
import { createProviderReceipt, type ProviderReceipt } from '#core/shared/plugin-api/services/provider-receipt.ts';
import { prepareWireServicePublication } from '#core/shared/plugin-api/services/service-publication.ts';
import type {
  PluginServiceApi,
  PluginServiceDeclaration,
  PluginServiceRegistration,
} from '../../../services/contract.ts';
import type { WorkerServiceBridgeOptions } from './contract.ts';
import type { ProvidedOperations } from './provided-operations.ts';

type Listener = (...args: unknown[]) => unknown;

/**
 * One published contract. A builtin provider has a single record, a provider with contract files
 * one for each of them.
 */
interface ProvidedService extends PluginServiceDeclaration {
  readonly builtin?: BuiltinServiceAsset | undefined;
  /** Null while it is staged. */
  registration: PluginServiceRegistration | null;
  readonly listeners: Map<string, Set<Listener>>;
  /**
   * The operations named as mirrored when the service was provided. `mirror` holds the values that
   * have come since.
   */
  readonly mirrored: ReadonlySet<string>;
  readonly mirror: Map<string, unknown>;
}

/** One provided version. Each of its contract files goes on with ":" and the consumer's version. */
export function providedKey(name: string, version: number): string {
  // Version 2 of a service `x` gives `x@2`, and its contract file for consumer version 1 has the
  // key `x@2:1`.
  return `${canonicalPluginServiceName(name)}@${version}`;
}

/**
 * A record goes from staged to published to revoked. `provide` checks and stages it, `commit`
 * publishes what has gathered, and a later `provide` publishes at once. Revoking removes it from
 * the map, which also cuts it off from events and mirrors, as those look it up by key.
 */
export class WorkerProvidedServices {
  readonly #options: WorkerServiceBridgeOptions;
  readonly #operations: ProvidedOperations;
  readonly #provided = new Map<string, ProvidedService>();
  #isCommitted = false;

  constructor(options: WorkerServiceBridgeOptions, operations: ProvidedOperations) {
    this.#options = options;
    this.#operations = operations;
  }

  get size(): number {
    return this.#provided.size;
  }

  /** From here on the worker's services are seen, and its events heard. */
  commit(): void {
    // Published first: if that throws, `#isCommitted` stays false and wire events are still
    // ignored.
    this.publishStaged();
    this.#isCommitted = true;
  }

  /** Answers the contracts that the worker serves by. */
  provide(
    name: string,
    version: number,
    offered: readonly string[],
    mirrors: readonly string[] = [],
  ): ProviderReceipt | null {
    const { pluginId, manifest, wires, tier } = this.#options;
    const canonical = canonicalPluginServiceName(name);
    const declaration = manifest.services?.provides?.find(
      (row) => canonicalPluginServiceName(row.name) === canonical && row.version === version,
    );
    if (!declaration) throw new Error(`Plugin ${pluginId} did not declare provided service ${canonical}@${version}`);
    // The contract files count too, so a version with the key `x@2:1` can't be provided again as
    // `x@2`.
    if (this.#keysOf(canonical, version).length > 0) {
      throw new Error(`Plugin ${pluginId} provides ${canonical}@${version} twice`);
    }
    // From here to the loop that fills `#provided`, a throw leaves the map untouched, because the
    // records gather in `staged`.
    const receipt = createProviderReceipt(canonical, version, declaration.contracts, wires ?? new Map(), tier);
    const builtin = captureBuiltinServiceProvider(declaration, wires, tier, mirrors);
    // A function and not a shared object, so that each record has maps of its own. Otherwise the
    // contract files of one version would mix their listeners and mirrors.
    const own = () => ({ registration: null, listeners: new Map(), mirrored: new Set(mirrors), mirror: new Map() });
    const staged = new Map<string, ProvidedService>();
    if (builtin) {
      const record: ProvidedService = {
        ...own(),
        builtin,
        contract: builtin.contract,
        api: this.#builtinApi(canonical, version, builtin, offered),
      };
      staged.set(providedKey(canonical, version), record);
    } else {
      for (const { key, wire, contract } of prepareWireServicePublication(
        canonical,
        version,
        declaration,
        wires,
        offered,
      )) {
        staged.set(key, {
          ...own(),
          contract,
          wire,
          providerVersion: version,
          api: this.#operations.wireApi(canonical, version, wire),
          closeLocalHandle: (ref) => this.#options.provider?.callback(ref.handle, []),
          adoptLocalHandle: (ref) => this.#options.provider?.adoptHandle(ref),
        });
      }
    }
    // Copies for the check, as the builtin record carries no `providerVersion` of its own.
    const services = Array.from(staged.values(), (service) => ({ ...service, providerVersion: version }));
    assertProvidedServiceSet(pluginId, manifest, services);
    for (const [key, service] of staged) this.#provided.set(key, service);
    if (this.#isCommitted) this.publishStaged();
    return receipt;
  }

  publishStaged(): void {
    const { facade, pluginId, principal } = this.#options;
    // A null registration marks what is still to be published, so a repeated call leaves earlier
    // services alone.
    const staged = [...this.#provided.values()].filter(({ registration }) => registration === null);
    if (staged.length === 0) return;
    // The facade gets the whole set in one call where it can. The loop further down does it one by
    // one, and has to undo its own work on failure.
    if (facade.provideServices) {
      const declarations = staged.map(
        ({ contract, api, wire, providerVersion, closeLocalHandle, adoptLocalHandle }) => ({
          contract,
          api,
          ...(principal !== undefined && { principal }),
          ...(wire && { wire, providerVersion, closeLocalHandle, adoptLocalHandle }),
        }),
      );
      const registrations = facade.provideServices(pluginId, declarations);
      // The registrations are matched to the services by position, so a different number can't be
      // assigned. Those that did come are disposed of, and the records stay staged.
      if (registrations.length !== staged.length) {
        for (const registration of registrations) this.#dispose(registration);
        throw new Error('Service publication returned an incomplete registration set');
      }
      for (const [index, service] of staged.entries()) service.registration = registrations[index]!;
      return;
    }
    const published: ProvidedService[] = [];
    try {
      for (const service of staged) {
        service.registration = facade.provideService(pluginId, service.contract, service.api);
        published.push(service);
      }
    } catch (error) {
      // Undone from the last to the first. If the third of three fails, the second is disposed of,
      // then the first; both are staged again and the error goes on to the caller.
      for (const service of published.reverse()) {
        this.#dispose(service.registration);
        service.registration = null;
      }
      throw error;
    }
  }

  /** Without a version, every one of that name. */
  revoke(name: string, version?: number): void {
    // `#keysOf` gives an array of its own, so the map can change during the loop.
    for (const key of this.#keysOf(canonicalPluginServiceName(name), version)) {
      const service = this.#provided.get(key);
      // Out of the map before the disposal, so that nothing that runs during it finds the service
      // by its key.
      this.#provided.delete(key);
      service?.listeners.clear();
      this.#dispose(service?.registration ?? null);
    }
  }

  revokeAll(): void {
    // Cuts `x@2:1` back to `x`, which revokes each version of that name in one go. Keys deleted
    // meanwhile are simply not visited any more.
    for (const key of this.#provided.keys()) this.revoke(key.slice(0, key.lastIndexOf('@')));
  }

  /** Throws for an event of a contract file that breaks it. The provider hears nothing of other faults. */
  emit({
    name,
    version,
    event,
    args,
  }: Pick<PluginMessage<'service-emit'>, 'name' | 'version' | 'event' | 'args'>): void {
    const { facade, pluginId } = this.#options;
    const canonical = canonicalPluginServiceName(name);
    // One record with a wire contract is enough to send the event this way. It is published once
    // for the provider's version, not once for each contract file.
    if (this.#keysOf(canonical, version).some((key) => this.#provided.get(key)?.wire)) {
      // Before the commit a wire event is dropped without an error, even if it is malformed.
      if (!this.#isCommitted) return;
      if (args.length !== 1 || !facade.publishServiceEvent) {
        throw pluginMainServiceRefused('service_event_invalid', 'Service wire event requires one payload');
      }
      facade.publishServiceEvent(pluginId, canonical, version, event, args[0]);
      return;
    }
    const service = this.#provided.get(providedKey(canonical, version));
    const listeners = service?.listeners.get(event);
    // Without a listener the event isn't checked at all, so a faulty one goes unreported.
    if (!service || !listeners) return;
    try {
      // A listener is kept under the name of its operation, so `event` names an operation here,
      // and the first event row of that operation sets the limits.
      const declared = ownRow(service.contract.operations, event)?.events[0];
      if (!declared) throw new Error(`Undeclared service event ${canonical}.${event}`);
      if (!isPluginWorkerRpcValue(args)) throw new Error('Invalid service event data');
      // The limit applies to the whole argument list as JSON, brackets and quotes included:
      // `["ab"]` counts 6 bytes.
      if (utf8Length(JSON.stringify(args)) > declared.maxBytes) throw new Error('Service event exceeds its byte limit');
      // Revived before `validate`, which therefore sees functions where the worker sent tokens.
      const revived = args.map((argument) => this.#operations.revive(argument));
      if (!declared.validate(revived)) throw new Error('Service event violates its declared contract');
      // Goes through a copy, so a listener that is added or removed meanwhile doesn't change this
      // round. The guard keeps one that throws from stopping the others.
      for (const listener of new Set(listeners)) this.#guard(() => listener(...revived));
    } catch (error) {
      this.#options.onError?.(error);
    }
  }

  /** The worker has answered a call that was over: what it has opened for it is closed again. Never fails. */
  async closeLate(answer: unknown): Promise<void> {
    const provider = this.#options.provider;
    if (!provider) return;
    // The answer comes without the name of its operation, so the closing members of all provided
    // contracts are gathered, each name once.
    const operations = Array.from(this.#provided.values(), ({ contract }) => Object.values(contract.operations)).flat();
    const members = new Set(operations.map(({ handle }) => membersOf(handle)['close']));
    const closers = [...members].filter((member) => typeof member === 'string');
    // Two local handles and two closing members make four attempts, which run side by side.
    const closing = [
      ...localHandlesIn(answer).map(({ handle }) => provider.callback(handle, [])),
      ...closers.map((member) => lateFactoryCleanup(provider, member)(answer)),
    ];
    // `allSettled` waits for them all, so one failure neither hides another nor rejects this
    // method.
    for (const end of await Promise.allSettled(closing)) {
      if (end.status === 'rejected') this.#options.onError?.(end.reason);
    }
  }

  /** Answers that the provider sends ahead for its operations. */
  mirror({ name, version, values }: Pick<PluginMessage<'service-mirror'>, 'name' | 'version' | 'values'>): void {
    // The key has no part for a contract file, so this finds the record of a builtin provider.
    const service = this.#provided.get(providedKey(name, version));
    if (!service) return;
    // The names given at `provide` go along with the values, for the preparation to check them
    // against.
    for (const [operation, value] of prepareMainServiceMirror(service, service.mirrored, values)) {
      service.mirror.set(operation, value);
    }
  }

  /** What the worker offers is asked of it. An operation that it doesn't offer but has events for is followed here. */
  #builtinApi(
    name: string,
    version: number,
    builtin: BuiltinServiceAsset,
    offered: readonly string[],
  ): PluginServiceApi {
    // Refused while the API is built, before the service is staged.
    const undeclared = offered.filter((operation) => !Object.hasOwn(builtin.contract.operations, operation));
    if (undeclared.length > 0) {
      throw new Error(`Service ${name}@${version} has undeclared operations: ${undeclared.join(', ')}`);
    }
    const called = this.#operations.builtinApi(name, version, builtin, offered);
    const key = providedKey(name, version);
    return mapRows(builtin.contract.operations, ({ events }, operation) => {
      const call = ownRow(called, operation);
      // Three cases: an offered operation is called, one with just events gives a function that
      // takes a listener, and one with neither is undefined.
      if (!call) return events.length > 0 ? (listener: Listener) => this.#listen(key, operation, listener) : undefined;
      return (...args: unknown[]) => {
        // Looked up at the call and not when the API is built, since the record isn't in the map
        // at that time.
        const mirror = this.#provided.get(key)?.mirror;
        // A mirrored value is returned directly, without a promise and without asking the worker.
        // `has` lets a mirrored undefined count, and the clone keeps a consumer from changing the
        // stored value. With arguments the worker is asked.
        return args.length === 0 && mirror?.has(operation) ? structuredClone(mirror.get(operation)) : call(...args);
      };
    });
  }

  #listen(key: string, event: string, listener: Listener): PluginServiceRegistration {
    const service = this.#provided.get(key);
    // After a revocation there is no service, and the listener lands in a set that `emit` doesn't
    // reach. The registration can still be disposed of.
    const listeners = service?.listeners.get(event) ?? new Set<Listener>();
    service?.listeners.set(event, listeners.add(listener));
    return {
      dispose() {
        listeners.delete(listener);
        // The set is removed if it is still the one in use. After a revocation, or once a new set
        // has taken its place, the map is left alone.
        if (listeners.size === 0 && service?.listeners.get(event) === listeners) service.listeners.delete(event);
      },
    };
  }

  #keysOf(canonical: string, version: number | undefined): string[] {
    const start = version === undefined ? `${canonical}@` : providedKey(canonical, version);
    // The ":" keeps versions apart: `x@1` finds `x@1` and `x@1:2`, but not `x@10`. Without a
    // version, the "@" does the same for names that begin alike.
    return [...this.#provided.keys()].filter((key) =>
      version === undefined ? key.startsWith(start) : key === start || key.startsWith(`${start}:`),
    );
  }

  #dispose(registration: PluginServiceRegistration | null): void {
    // Null, for a service that was still staged, passes without effect.
    this.#guard(() => registration?.dispose());
  }

  #guard(run: () => unknown): void {
    try {
      // Catches what is thrown directly. A promise that `run` returns isn't awaited.
      run();
    } catch (error) {
      this.#options.onError?.(error);
    }
  }
}
