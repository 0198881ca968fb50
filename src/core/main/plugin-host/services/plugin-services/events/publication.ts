/** From what a provider emits to one event for each consumer that uses it. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { serviceSchemaRefUse } from '#contracts/plugin-api/services/schema-refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceSchemaNode } from '#contracts/plugin-api/services/wire/schema.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { serviceRefChildLedger } from '#core/shared/plugin-api/services/holdings/child-ledger.ts';
import type { ServiceRefChildPort, ServiceRefChildSet } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { eventForConsumer } from '#core/shared/plugin-api/services/calls/event-refs.ts';
import type { MainServiceOperations, PluginMainServiceCoordinator } from '../coordinator/coordinator.ts';
import { type MainServiceProvider, type MainServiceSession, providerVersionOf } from '../coordinator/session.ts';
import { serviceOwnerKey, type ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { PluginMainServiceEventDelivery } from '#core/shared/plugin-api/services/calls/event-delivery.ts';
import type { ProviderEvent } from './ingress.ts';

/** One plugin that requires services. */
export interface ServiceEventConsumer {
  readonly operations: MainServiceOperations;
  readonly lookups: readonly ServiceLookup[];
  readonly handles: PluginServiceHandles;
  readonly events: PluginMainServiceEventDelivery;
}

export interface ServiceEventPublicationPorts {
  readonly coordinator: Pick<PluginMainServiceCoordinator, 'providersOf'>;
  readonly refs: ServiceRefChildPort;
  consumers(): Iterable<ServiceEventConsumer>;
  reportFailure(error: unknown): void;
}

interface Emission {
  readonly provider: MainServiceProvider;
  /** Undefined for a service without a contract file. */
  readonly schema: ServiceSchemaNode | undefined;
}

/** Every provider row must take the event before any consumer gets it. Nothing is said of one that is still unseen. */
export function publishServiceEvent(
  session: MainServiceSession,
  { name, version, event, args }: ProviderEvent,
  ports: ServiceEventPublicationPorts,
): void {
  const canonical = canonicalPluginServiceName(name);
  // One session may hold several rows with the same name and version, so the event is checked
  // against all of them.
  const rows = ports.coordinator
    .providersOf(session)
    .filter((row) => row.dto.name === canonical && providerVersionOf(row) === version);
  // With rows but none published, the event is dropped quietly. With no row at all the code goes
  // on, finds no emission and throws below. One published row is enough to carry on with every
  // matching row; `deliver` then leaves out those that a consumer has not selected.
  if (rows.length > 0 && !rows.some(({ published }) => published)) return;
  const bytes = utf8Length(JSON.stringify(args));
  // A row that does not declare the event adds nothing, but one that declares it and finds it
  // invalid or too large throws, which stops the event for every consumer.
  const emissions = rows.flatMap((provider) => admit(provider, event, args, bytes) ?? []);
  if (emissions.length === 0) {
    throw pluginMainServiceRefused('service_event_undeclared', 'Service event is not declared');
  }
  for (const consumer of ports.consumers()) {
    for (const lookup of consumer.lookups) {
      // The `try` stands around one lookup of one consumer. A failure there skips the emissions
      // left for that lookup, and the other lookups still get theirs.
      try {
        for (const emission of emissions) deliver(consumer, lookup, emission, { event, args, bytes }, ports);
      } catch (error) {
        ports.reportFailure(error);
      }
    }
  }
}

/**
 * Gives undefined when the row does not know the event, and throws when it knows the event but the
 * arguments break its rules. With a wire, the event name is sought among the events of all
 * operations; without one, the name is that of an operation, whose first event row holds the
 * rules.
 */
function admit(
  provider: MainServiceProvider,
  event: string,
  args: readonly unknown[],
  bytes: number,
): Emission | undefined {
  const { wire, contract } = provider.descriptor;
  const operation = wire
    ? Object.values(wire.operations).find(({ normalized }) => normalized.events.some((row) => row.name === event))
    : undefined;
  const declared = operation?.normalized.events.find((row) => row.name === event);
  const plain = wire ? undefined : ownRow(contract.operations, event)?.events[0];
  if (!declared && !plain) return undefined;
  // A wire event carries exactly one argument, so `[a, b]` fails before the validator runs. A
  // plain event has its whole argument list validated.
  const isValid = declared ? args.length === 1 && operation!.validateEvent(event, args[0]) : plain!.validate(args);
  if (!isValid) {
    throw pluginMainServiceRefused('service_event_invalid', 'Service event violates its wire contract');
  }
  // The size is that of the whole argument list as JSON, brackets included: `["a"]` counts as 5
  // bytes. A size equal to the limit passes.
  if (bytes > (declared ?? plain!).maxBytes) {
    throw pluginMainServiceRefused('service_event_limit_exceeded', 'Service event exceeds its wire limit');
  }
  return { provider, schema: declared?.schema };
}

function deliver(
  { operations, handles, events }: ServiceEventConsumer,
  lookup: ServiceLookup,
  { provider, schema }: Emission,
  given: { readonly event: string; readonly args: readonly unknown[]; readonly bytes: number },
  { refs }: ServiceEventPublicationPorts,
): void {
  const { dto } = provider;
  // Reads the state anew on each call, because `assertCurrent` may run long after this function
  // has returned, when the consumer may have moved to another provider.
  const isSelected = (): boolean => operations.state(lookup).snapshot.bindings.some(({ id }) => id === dto.id);
  const { snapshot } = operations.state(lookup);
  // A lookup that is not bound to this provider is passed over without an error; this is the usual
  // case for most pairs of consumer and provider.
  if (!snapshot.bindings.some(({ id }) => id === dto.id)) return;
  // Taken once, so that a message prepared later still names the selection under which the event
  // was emitted.
  const { selectionRevision } = snapshot.selection;
  const consumer = operations.session.owner;
  const source = provider.owner.owner;
  const plan = {
    binding: dto,
    assertCurrent(): void {
      if (!provider.lifetime.isActive() || !isSelected()) {
        throw pluginMainServiceRefused('service_selection_stale', 'The event comes from another provider');
      }
    },
  };
  const message = (args: readonly unknown[]) => ({
    protocol,
    type: 'service-event',
    name: lookup.id,
    event: given.event,
    args,
    binding: dto.coordinate,
    selectionRevision,
  });
  // The NUL keeps the two parts of the key apart: without it, `a` with `bc` and `ab` with `c`
  // would give the same key.
  const draft = { plan, subscription: `${lookup.id}\0${dto.coordinate}`, bytes: given.bytes };
  const use = schema ? serviceSchemaRefUse(schema) : {};
  // Without refs in the schema the arguments are the same for every consumer, so the message is
  // ready at once and needs neither slots nor a `prepare` step.
  if (!schema || Object.keys(use).length === 0) return events.add({ ...draft, message: message(given.args) });

  // Room for the children is reserved on the consumer's account before the event is queued, and
  // the slots travel with the draft.
  const slots = serviceRefChildLedger.reserve(serviceOwnerKey(consumer), use);
  const parties = { source: source.principal, receiver: consumer.principal, provider: dto.id, handles, refs, slots };
  // Refs must be turned into children for this one receiver, which takes time. Until `prepare` has
  // built the real message, the draft holds one with empty arguments.
  const prepare = async (into: ServiceRefChildSet) =>
    message([await eventForConsumer(given.args[0], schema, parties, into)]);
  events.add({ ...draft, slots, prepare, message: message([]) });
}
