/** Who has the data that operations write and no plugin sees, and the one place that hands it to a product's codec. */
import { isPluginConfigHostSourceRef } from '#contracts/plugin-api/configuration/bindings.ts';
import {
  decodeConfigMaterializationResult,
  encodeConfigMaterializationTask,
  snapshotTask,
  type ConfigMaterialization,
} from '#contracts/plugin-api/configuration/materialization.ts';
import { PLUGIN_CONFIG_PARSER_DEADLINE_MS } from '#contracts/plugin-api/configuration/parser-tasks.ts';
import { PLUGIN_CONFIG_MATERIALIZE_OPERATION } from '#contracts/plugin-api/configuration/product-tasks.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginRefRevision } from '#contracts/plugin-api/contracts/refs.ts';
import {
  hasOnlyDataMembers,
  hasOnlyKeys,
  isRecord,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { ConfigHostSourcePorts } from '../../services/authority/config-ports.ts';
import { codedError } from '../../services/contract.ts';
import type {
  CapturedConfigDescriptor,
  ConfigHostSourceProvider,
  ConfigHostSources,
  ConfigInspectionFact,
  ConfigSourceRequest,
  OwnedDirectoryPublication,
} from './contract.ts';
import { PLUGIN_CONFIG_OPERATION_LIMITS } from './limits.ts';
import { pluginConfigOperationContractIssue } from './operation-contracts.ts';
import type { ConfigMaterializationRequest, ConfigResolverPorts } from './operations.ts';

const MAX_SOURCES = PLUGIN_CONFIG_OPERATION_LIMITS.bindings;
const PROVIDER_FIELDS = [
  'slotId',
  'sourceId',
  'compatibility',
  'inspection',
  'currentGeneration',
  'materialize',
  'publication',
];

/** A source as it was registered: a later change of the provider's record changes nothing. */
type RegisteredSource = Readonly<ConfigHostSourceProvider>;

/**
 * A source together with the generation that the ref named. It is compared again after each wait,
 * so a source that has moved on in the meantime is noticed.
 */
interface SourceStamp {
  readonly source: RegisteredSource;
  readonly generation: string;
}

/** What stood behind a materialization when it was made. */
interface Receipt {
  readonly descriptor: CapturedConfigDescriptor;
  readonly operationId: string;
  readonly catalogCoordinate: string;
  readonly params: Readonly<Record<string, unknown>>;
  readonly stamps: readonly SourceStamp[];
}

export class PluginConfigHostSourceRegistry implements ConfigHostSources {
  /**
   * Undefined until `bindDescriptors` or the constructor sets it. Until then `materialize` answers
   * null and `inspectionFacts` an empty list.
   */
  #ports: ConfigHostSourcePorts | undefined;
  /**
   * Frozen copies by source id. The map is replaced whole and not changed in place, so a failed
   * batch leaves it as it was.
   */
  #sources: ReadonlyMap<string, RegisteredSource> = new Map();
  /**
   * The providers' own records, kept only to recognise the same object when it is registered
   * again; the copies in `#sources` could not tell that.
   */
  #providers: ReadonlyMap<string, ConfigHostSourceProvider> = new Map();
  /**
   * Keyed by the materialization object itself. An entry lasts no longer than that object, and an
   * equal copy finds nothing.
   */
  readonly #receipts = new WeakMap<ConfigMaterialization, Receipt>();

  /** A plugin hands over no secret here, only the name of a source and what it saw of it. */
  readonly resolverPorts: ConfigResolverPorts = Object.freeze<ConfigResolverPorts>({
    authorizeRef: () => false,
    // The slot comes from the contract and must name this very source, with the same slot id and
    // compatibility. `#materialize` asks much of this again, because a generation may move between
    // the two.
    authorizeHostSource: ({ slot, source: { sourceId, generation } }) => {
      const source = this.#sources.get(sourceId);
      return (
        slot.kind === 'host-source' &&
        source !== undefined &&
        slot.source === sourceId &&
        source.slotId === slot.id &&
        source.compatibility === slot.compatibility &&
        this.#isCurrent({ source, generation })
      );
    },
  });

  constructor(providers: readonly ConfigHostSourceProvider[] = [], ports?: ConfigHostSourcePorts) {
    this.#ports = ports;
    this.registerSources(providers);
  }

  /**
   * Binding the same ports twice is harmless, other ports throw. Sources may be registered before
   * or after.
   */
  bindDescriptors(ports: ConfigHostSourcePorts): void {
    if (this.#ports && this.#ports !== ports) throw codedError('config_materialization_already_bound');
    this.#ports = ports;
  }

  /** All of them or none. */
  registerSources(providers: readonly ConfigHostSourceProvider[]): void {
    if (!Array.isArray(providers) || providers.length > MAX_SOURCES) throw codedError('config_host_source_capacity');
    // The batch is built in copies, so a throw at any provider leaves both fields untouched.
    const sources = new Map(this.#sources);
    const known = new Map(this.#providers);
    for (const provider of providers) {
      if (!isProvider(provider)) throw codedError('config_host_source_invalid');
      const { sourceId } = provider;
      // The same object again is skipped, while another object with a known id throws below. The
      // provider is validated first even when it is already known.
      if (known.get(sourceId) === provider) continue;
      if (known.has(sourceId)) throw codedError('config_host_source_already_bound');
      known.set(sourceId, provider);
      sources.set(sourceId, snapshotOf(provider));
      // The check at the top sees only this batch; this one also counts the sources from earlier
      // batches.
      if (sources.size > MAX_SOURCES) throw codedError('config_host_source_capacity');
    }
    this.#sources = sources;
    this.#providers = known;
  }

  /** Null for whatever fails, or stops being current on the way. */
  async materialize(request: ConfigMaterializationRequest): Promise<ConfigMaterialization | null> {
    try {
      // Without `await` here a rejection would pass by the catch and reach the caller.
      return await this.#materialize(request);
    } catch {
      return null;
    }
  }

  ownedDirectoryPublication(
    request: ConfigSourceRequest & { readonly materialization: ConfigMaterialization },
  ): OwnedDirectoryPublication | null {
    const { materialization, generation } = request;
    const receipt = this.#receipts.get(materialization);
    // A materialization without a receipt also ends here, since undefined differs from the
    // requested operation id.
    if (receipt?.operationId !== request.operationId || receipt.catalogCoordinate !== request.catalogCoordinate) {
      return null;
    }
    const { descriptor, operationId, catalogCoordinate, params, stamps } = receipt;
    // Exactly one of the sources may publish. The others must still be current, because the
    // materialization was made from their data too.
    const [stamp, ...others] = stamps.filter(({ source }) => source.publication);
    if (!stamp || others.length > 0 || !this.#areCurrent(stamps)) return null;
    // The codec must have given back the generation as `adapterInput`. If the source stood at
    // generation A, the request, the stamp and `adapterInput` must all say A.
    if (stamp.generation !== generation || materialization.adapterInput !== generation) return null;
    try {
      descriptor.assertCurrent();
      // The params come from the receipt, not from the request. The descriptor is asserted on both
      // sides, as the callback may itself change what is current.
      const publication = stamp.source.publication?.({ generation, catalogCoordinate, operationId, params });
      descriptor.assertCurrent();
      return publication && this.#areCurrent(stamps) ? publication : null;
    } catch {
      return null;
    }
  }

  currentSourceGeneration(sourceId: string): string | null {
    const source = this.#sources.get(sourceId);
    return source ? generationOf(source) : null;
  }

  inspectionFacts(pluginId: string): readonly ConfigInspectionFact[] {
    // Without ports the filter lets nothing through, so the answer is an empty list rather than an
    // error.
    const [source, ...others] = [...this.#sources.values()].filter(
      ({ inspection, sourceId, compatibility }) =>
        inspection === 'availability' && this.#ports?.hasSourceConsumer(pluginId, sourceId, compatibility),
    );
    if (!source || others.length > 0) return Object.freeze([]);
    const generation = generationOf(source);
    // A source without a generation gives one fact, `source-ready` false; one with a generation
    // gives that fact as true and the generation as a label.
    const facts: ConfigInspectionFact[] = [{ id: 'source-ready', kind: 'boolean', value: generation !== null }];
    if (generation !== null) facts.push({ id: 'source-generation', kind: 'label', value: generation });
    return freezeTree(facts);
  }

  async #materialize(request: ConfigMaterializationRequest): Promise<ConfigMaterialization | null> {
    const { pluginId, catalogCoordinate, input } = request;
    const { operationId } = input;
    const ports = this.#ports;
    const descriptor = ports?.descriptorForCoordinate(catalogCoordinate);
    // An unknown coordinate and one of another plugin end alike, before any source is asked.
    if (!ports || descriptor?.pluginId !== pluginId) return null;
    descriptor.assertCurrent();
    // This one `params` value goes to the sources, into the task and into the receipt, so all of
    // them speak of the same parameters.
    const { params } = snapshotTask(operationId, input.params, {});
    const hostSources: Record<string, unknown> = {};
    const stamps: SourceStamp[] = [];
    for (const { slotId, kind, compatibility, ref } of input.bindings) {
      if (kind !== 'host-source' || !isPluginConfigHostSourceRef(ref)) return null;
      const source = this.#sources.get(ref.sourceId);
      if (source?.slotId !== slotId || source.compatibility !== compatibility) return null;
      const stamp = { source, generation: ref.generation };
      // Asked before the call, so that a stale ref does not make the provider give out its data.
      if (!this.#isCurrent(stamp)) return null;
      const { generation } = ref;
      const given = await source.materialize({ generation, catalogCoordinate, operationId, params });
      descriptor.assertCurrent();
      // The wait may have let the generation move, so the stamp is compared again. Only undefined
      // and null mean no data here; an empty list goes on.
      if (given === undefined || given === null || !this.#isCurrent(stamp)) return null;
      // The data passes `snapshotTask` under its own slot and with empty params, and only that
      // slot is taken from the result.
      hostSources[slotId] = snapshotTask(operationId, {}, { [slotId]: given }).hostSources[slotId];
      stamps.push(stamp);
    }
    // From here on the bytes hold the sources' data, so the rest stands in a `try` that overwrites
    // them on each way out, also when the codec throws.
    const bytes = encodeConfigMaterializationTask({ operation: operationId, params, hostSources });
    try {
      const result = await ports.codec(descriptor).run({
        operation: PLUGIN_CONFIG_MATERIALIZE_OPERATION,
        bytes,
        deadlineMs: PLUGIN_CONFIG_PARSER_DEADLINE_MS,
        options: { adapterId: descriptor.adapter.id },
      });
      if (!result.ok) return null;
      try {
        descriptor.assertCurrent();
        // All stamps are compared again, not only the last: with two bindings, the first source
        // may have moved while the second was read or while the codec ran.
        if (!this.#areCurrent(stamps)) return null;
        const materialization = decodeConfigMaterializationResult(result.bytes, operationId);
        const receipt = { descriptor, operationId, catalogCoordinate, params, stamps: Object.freeze(stamps) };
        // A WeakMap takes no null as a key, so a result that could not be decoded leaves no
        // receipt.
        if (materialization) this.#receipts.set(materialization, receipt);
        return materialization;
      } finally {
        // Runs after decoding, and also when a check above has refused the result.
        result.bytes.fill(0);
      }
    } finally {
      bytes.fill(0);
    }
  }

  #isCurrent({ source, generation }: SourceStamp): boolean {
    // The registry must still hold this same source object, and its generation must be the stamped
    // one. `generationOf` does not throw, so a failing provider simply counts as not current.
    return (
      isPluginRefRevision(generation) &&
      this.#sources.get(source.sourceId) === source &&
      generationOf(source) === generation
    );
  }

  #areCurrent(stamps: readonly SourceStamp[]): boolean {
    return stamps.every((stamp) => this.#isCurrent(stamp));
  }
}

/**
 * A provider that throws or gives a malformed generation is treated as one that has none.
 */
function generationOf(source: RegisteredSource): string | null {
  try {
    const generation = source.currentGeneration();
    return isPluginRefRevision(generation) ? generation : null;
  } catch {
    return null;
  }
}

function isProvider(provider: unknown): provider is ConfigHostSourceProvider {
  if (!isRecord(provider) || !hasOnlyDataMembers(provider) || !hasOnlyKeys(provider, PROVIDER_FIELDS)) return false;
  const { slotId, sourceId, compatibility, inspection, currentGeneration, materialize, publication } = provider;
  // The names are checked by placing them in a made-up contract with empty params, so a source
  // meets the same rules as the slot that will name it. A missing name is undefined, which the
  // graph check refuses.
  const slot = { id: slotId, kind: 'host-source', required: true, compatibility, source: sourceId };
  const params = { type: 'object', properties: {}, additionalProperties: false };
  return (
    pluginConfigOperationContractIssue({ id: 'replace-owned', params, bindings: [slot] }) === null &&
    typeof currentGeneration === 'function' &&
    typeof materialize === 'function' &&
    (publication === undefined || typeof publication === 'function') &&
    (inspection === undefined || inspection === 'availability')
  );
}

/**
 * The functions are bound to the provider's own record, so those that use `this` keep working and
 * still see its live state. Optional members are left out rather than set to undefined.
 */
function snapshotOf(provider: ConfigHostSourceProvider): RegisteredSource {
  const { slotId, sourceId, compatibility, inspection, currentGeneration, materialize, publication } = provider;
  return Object.freeze({
    slotId,
    sourceId,
    compatibility,
    ...(inspection ? { inspection } : {}),
    currentGeneration: currentGeneration.bind(provider),
    materialize: materialize.bind(provider),
    ...(publication ? { publication: publication.bind(provider) } : {}),
  });
}
