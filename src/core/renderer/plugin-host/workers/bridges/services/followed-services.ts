/** Keeps a worker's knowledge of the services that it requires, and brings it their events. */
import { PLUGIN_WORKER_PROTOCOL_VERSION } from '#contracts/plugin-api/workers/limits.ts';
import { serviceSchemaRefUse } from '#contracts/plugin-api/services/schema-refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { PluginMainServiceEventDelivery } from '#core/shared/plugin-api/services/calls/event-delivery.ts';
import { eventForConsumer } from '#core/shared/plugin-api/services/calls/event-refs.ts';
import { serviceRefChildLedger } from '#core/shared/plugin-api/services/holdings/child-ledger.ts';
import type { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { PluginServiceRevisionCursors } from '#core/shared/plugin-api/services/revision-cursors.ts';
import type { PluginServiceSelection } from '#core/shared/plugin-api/services/selection-journal.ts';
import { serviceBindings } from '../../../services/consumer-apis.ts';
import type {
  PluginServiceAnswer,
  PluginServiceProviderBinding,
  PluginServiceRegistration,
  SelectedPluginService,
} from '../../../services/contract.ts';
import type { WorkerServiceBridgeOptions } from './contract.ts';
import type { ServiceRequirementRow } from './requirements.ts';

/**
 * Each requirement row gets one watch for the chosen provider and, where the facade offers it, a
 * second for that provider's events. A new choice reaches the worker as `service-changed`, while
 * contract events pass through one delivery object that the worker answers by event id. An API
 * with `onDidChange` is followed through that function too, and such a subscription ends with the
 * next answer.
 */
export class FollowedServices {
  readonly #options: WorkerServiceBridgeOptions;
  readonly #rows: readonly ServiceRequirementRow[];
  readonly #handles: PluginServiceHandles;
  /**
   * Filled by `start`, with up to two entries for a row, and emptied by `dispose`. They outlast a
   * change of provider, unlike the entries of `#notices`.
   */
  readonly #watches: PluginServiceRegistration[] = [];
  /** The change notices of services without a contract file, by the requirement's id; without a registration at first. */
  readonly #notices = new Map<string, { registration?: PluginServiceRegistration }>();
  readonly #cursors = new PluginServiceRevisionCursors();
  readonly #events: PluginMainServiceEventDelivery;
  /**
   * Set first in `dispose`, so that an answer which still arrives while the watches end is neither
   * posted nor followed.
   */
  #isDisposed = false;

  constructor(
    options: WorkerServiceBridgeOptions,
    rows: readonly ServiceRequirementRow[],
    handles: PluginServiceHandles,
  ) {
    this.#options = options;
    this.#rows = rows;
    this.#handles = handles;
    // Without `refs` in the options, closing a child resolves at once and does nothing. `#enqueue`
    // refuses an event with refs in that case, before it gets to the delivery.
    this.#events = new PluginMainServiceEventDelivery({
      idPrefix: 'sevt:',
      post: (message) => options.post(message),
      refs: options.refs ?? { closeChild: async () => undefined },
      reportFailure: (error) => options.onError?.(error),
    });
  }

  /**
   * A notice counts from the moment its subscription is asked for. Two rows with both watches and
   * one notice make 2 * 2 + 1 = 5.
   */
  get size(): number {
    return this.#watches.length + this.#notices.size;
  }

  get hasEvents(): boolean {
    return this.#events.active > 0;
  }

  /** After the worker's first message, and before the plugin's own code: what it asks of a service is known by then. */
  start(): void {
    const { facade, pluginId } = this.#options;
    for (const row of this.#rows) {
      const { id, minVersion, optional } = row;
      const changed = (answer: PluginServiceAnswer | null): void => this.changed(id, answer);
      // Following a service doesn't ask for it.
      this.#watches.push(facade.watchService(pluginId, id, changed, minVersion, { pull: !optional }));
      // Without this optional method a row has its first watch alone: the worker hears of choices,
      // but not of contract events.
      if (!facade.watchServiceEvents) continue;
      this.#watches.push(
        facade.watchServiceEvents(pluginId, id, minVersion, (binding, event, value) =>
          this.#enqueue(row, binding, event, value),
        ),
      );
    }
  }

  changed(localId: string, answer: PluginServiceAnswer | null): void {
    if (this.#isDisposed) return;
    const { facade, pluginId } = this.#options;
    // The old subscription belongs to the previous answer. Left in place, it would go on posting
    // changes for a choice that has been replaced.
    this.#endNotice(localId);
    // The contract of a list is read from its first entry, while `bindings` names the coordinates
    // of them all.
    const list = Array.isArray(answer) ? (answer as readonly SelectedPluginService[]) : null;
    const api = list ? list[0]?.api : (answer as Exclude<PluginServiceAnswer, readonly unknown[]> | null);
    const binding = serviceBindings.get(api);
    const wire = binding?.wire;
    const row = this.#rows.find(({ id }) => id === localId);
    const status = row && facade.serviceStatus?.(pluginId, localId, row.minVersion);
    // What belongs to another provider, or to an older choice, goes before the worker hears of the new one.
    this.#events.reconcile();
    // Null alone reads as unavailable, so an empty list is still sent as available, with no
    // bindings. The revisions are left out when the row is unknown or the facade gives no status.
    this.#options.post({
      type: 'service-changed',
      name: localId,
      available: answer !== null,
      operations: Object.keys(binding?.contract.operations ?? {}),
      ...(wire && {
        events: Object.values(wire.operations).flatMap(({ normalized }) => normalized.events.map(({ name }) => name)),
        contract: wire.text,
        version: row?.minVersion ?? 1,
      }),
      ...(list && { bindings: list.map(({ coordinate }) => coordinate) }),
      ...(status && this.revisionsOf(localId, status)),
    });
    const subscribe = list ? undefined : api?.['onDidChange'];
    if (typeof subscribe === 'function') this.#followNotices(localId, subscribe as (notice: () => void) => unknown);
  }

  /** With a cursor that only this worker's bridge can have made. */
  revisionsOf(localId: string, { reason, selectionRevision, availabilityRevision }: PluginServiceSelection) {
    const revisionCursor = { ...this.#cursors.mint(localId, selectionRevision, availabilityRevision) };
    return { reason, selectionRevision, availabilityRevision, revisionCursor };
  }

  acknowledge(eventId: string): void {
    this.#events.ack(eventId);
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#cursors.dispose();
    // The delivery is told to end before the watches go, but awaited last. The watches and notices
    // are thus gone while it still winds down, and also if it fails.
    const events = this.#events.dispose();
    // `splice(0)` empties the list as it is read, so a second `dispose` doesn't end a watch twice.
    for (const watch of this.#watches.splice(0)) this.#guard(() => watch.dispose());
    for (const localId of this.#notices.keys()) this.#endNotice(localId);
    await events;
  }

  #followNotices(localId: string, subscribe: (notice: () => void) => unknown): void {
    // This object is the identity of one subscription. `isFollowed` compares it by reference, so
    // an entry that a later answer puts under the same id doesn't pass for it.
    const followed: { registration?: PluginServiceRegistration } = {};
    // Another provider may be followed by the time this one has answered.
    const isFollowed = (): boolean => this.#notices.get(localId) === followed;
    // Entered before subscribing, because the provider may call `notice` while `subscribe` is
    // still running.
    this.#notices.set(localId, followed);
    const notice = (): void => {
      if (isFollowed()) this.#options.post({ type: 'service-event', name: localId, event: 'onDidChange', args: [] });
    };
    // `Promise.try` takes a plain result, a promise and a synchronous throw alike, so a failing
    // `subscribe` ends in `onError` and not in `changed`.
    Promise.try(subscribe, notice).then(
      (subscription) => {
        const registration = subscription as PluginServiceRegistration;
        // A registration that comes after its entry was replaced or ended has no owner left, and
        // is disposed of right here.
        if (isFollowed()) followed.registration = registration;
        else this.#guard(() => registration.dispose());
      },
      (error: unknown) => this.#options.onError?.(error),
    );
  }

  #enqueue(row: ServiceRequirementRow, binding: PluginServiceProviderBinding, event: string, value: unknown): void {
    const { facade, pluginId, principal, refs } = this.#options;
    const { id, minVersion } = row;
    // A provider without a wire contract has no rows here, so its events are dropped, as is an
    // event that none of its operations declares.
    const operations = Object.values(binding.wire?.operations ?? {});
    const declared = operations.flatMap(({ normalized }) => normalized.events).find(({ name }) => name === event);
    if (!declared) return;
    const selectionRevision = (): number | undefined =>
      facade.serviceStatus?.(pluginId, id, minVersion).selectionRevision;
    // The revision at the time of arrival. It goes into the message and is compared again by the
    // check in `plan`.
    const stamped = selectionRevision();
    const message = (payload: unknown) => ({
      protocol: PLUGIN_WORKER_PROTOCOL_VERSION,
      type: 'service-event',
      name: id,
      event,
      args: [payload],
      binding: binding.coordinate,
      ...(stamped !== undefined && { selectionRevision: stamped }),
    });
    // With the generation, a provider that comes back under the same coordinate counts as another
    // one.
    const provider = `${binding.coordinate}\0${binding.generation}`;
    const assertIf = (isCurrent: boolean): void => {
      if (!isCurrent)
        throw pluginMainServiceRefused('service_selection_stale', 'The event comes from another provider');
    };
    const isSelected = (): boolean =>
      facade.serviceStatus?.(pluginId, id, minVersion).providers.includes(binding.coordinate) ?? true;
    const draft = {
      subscription: `${id}\0${binding.coordinate}`,
      bytes: utf8Length(JSON.stringify(value) ?? ''),
      plan: {
        binding: { id: provider },
        // Stricter than the check for lending: an event stamped 4 is refused once the status says
        // 5, even if the provider is still chosen. Without `serviceStatus` both sides are
        // undefined, and `isLive` alone decides.
        assertCurrent: () => assertIf(binding.isLive() && selectionRevision() === stamped),
      },
      // What an event has lent outlives a choice that the provider is still part of.
      lending: { binding: { id: provider }, assertCurrent: () => assertIf(binding.isLive() && isSelected()) },
    };
    const use = serviceSchemaRefUse(declared.schema);
    // A schema without refs needs no preparation, so the value goes into the message as it is.
    if (Object.keys(use).length === 0) return this.#events.add({ ...draft, message: message(value) });
    if (principal === undefined || binding.principal === undefined || !refs) {
      throw pluginMainServiceRefused('service_ref_not_delegable', 'Service ref delegation is unavailable');
    }
    // The slots are reserved for the receiving plugin's principal, by the refs that the schema can
    // carry, before the event is queued.
    const slots = serviceRefChildLedger.reserve(principal, use);
    const parties = { source: binding.principal, receiver: principal, provider, handles: this.#handles, refs, slots };
    this.#events.add({
      ...draft,
      slots,
      message: message(null),
      // The raw value stays out of the first message, whose payload is null. The real one is built
      // here from what `eventForConsumer` returns for this receiver.
      prepare: async (into) => message(await eventForConsumer(value, declared.schema, parties, into)),
    });
  }

  #endNotice(localId: string): void {
    const notice = this.#notices.get(localId);
    // Removed before it is disposed of, so that a notice fired during the disposal fails
    // `isFollowed` and isn't posted.
    this.#notices.delete(localId);
    this.#guard(() => notice?.registration?.dispose());
  }

  #guard(run: () => void): void {
    try {
      // One failing disposal is reported and the loops in `dispose` go on to the next.
      run();
    } catch (error) {
      this.#options.onError?.(error);
    }
  }
}
