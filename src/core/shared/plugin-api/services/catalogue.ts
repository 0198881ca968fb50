/** The catalogue of the services that the product offers to plugins. It says what a service is, never where it is. */
import { isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import { isPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { isRepeat } from '#contracts/plugin-api/packages/contributions/rows.ts';
import {
  PLUGIN_HOST_SERVICE_ADDRESS_SOURCES as ADDRESSES,
  PLUGIN_HOST_SERVICE_CREDENTIAL_SOURCES as CREDENTIALS,
} from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { isRecord, isWholeNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';

/**
 * Checks unknown values as catalogues, copies them and digests them. `planOf` brings a bare list
 * and a plan into one reading, on which the issue check, the frozen copy and the digest are all
 * built. The issue functions answer the first fault as text and null when there is none, so any
 * text means refusal. Reading and digesting refuse nothing themselves, so a digest does not show
 * that a catalogue is well formed.
 */
export const PLUGIN_SERVICE_CATALOGUE_LIMITS = Object.freeze({ entries: 256, operations: 64 });
export const PLUGIN_SERVICE_CATALOGUE_PLAN_FIELDS: readonly string[] = ['generation', 'signed', 'entries'];
/**
 * Both the allowed and the required names: a field added here becomes compulsory for every entry.
 * `canonicalEntry` names its fields separately, so the digest ignores a new one until it is added
 * there too.
 */
export const PLUGIN_SERVICE_CATALOGUE_ENTRY_FIELDS: readonly string[] = [
  'coordinate',
  'contractVersion',
  'contractDigest',
  'operations',
  'address',
  'credential',
];
/**
 * These only choose the wording of a refusal. A name missing here is still refused, as an unknown
 * field.
 */
export const PLUGIN_SERVICE_CATALOGUE_LOCATION_FIELDS: readonly string[] = [
  'url',
  'origin',
  'host',
  'port',
  'path',
  'endpoint',
  'socket',
];

export interface PluginServiceCatalogueEntry {
  readonly coordinate: string;
  readonly contractVersion: number;
  readonly contractDigest: string;
  readonly operations: readonly string[];
  readonly address: string;
  readonly credential: string;
}

export interface PluginServiceCataloguePlan {
  readonly generation: number;
  readonly signed: boolean;
  readonly entries: readonly PluginServiceCatalogueEntry[];
}

/**
 * What was read, before any judgement: `generation` and the single entries can still be anything,
 * and `entries` is null when a plan holds no array there.
 */
interface CatalogueReading {
  /** False for a bare list of entries. */
  readonly isPlan: boolean;
  readonly generation: unknown;
  /**
   * True only for the boolean true, so the text 'true' reads as unsigned.
   */
  readonly signed: boolean;
  readonly entries: readonly unknown[] | null;
  readonly fieldIssue: string | null;
}

/** Null for what is neither a list nor a plan. */
export function planOf(catalogue: unknown): CatalogueReading | null {
  if (Array.isArray(catalogue)) {
    return { isPlan: false, generation: null, signed: false, entries: catalogue, fieldIssue: null };
  }
  if (!isRecord(catalogue)) return null;
  const { generation, signed, entries } = catalogue;
  // The first unknown name is recorded rather than refused, and `pluginServiceCatalogueIssue`
  // reports it.
  const key = Object.keys(catalogue).find((name) => !PLUGIN_SERVICE_CATALOGUE_PLAN_FIELDS.includes(name));
  return {
    isPlan: true,
    generation,
    signed: signed === true,
    entries: Array.isArray(entries) ? entries : null,
    fieldIssue: key === undefined ? null : `a catalogue plan has no field ${key}`,
  };
}

/** A frozen copy of a catalogue whose entries are well formed. A bare list is of generation 0. */
export function admittedPlanOf(catalogue: unknown): PluginServiceCataloguePlan | null {
  // Run `pluginServiceCatalogueIssue` first: unknown plan fields, the entry limit and repeated
  // entries are checked there and not here.
  const plan = planOf(catalogue);
  const generation = plan?.isPlan ? plan.generation : 0;
  // A plan must start at 1, so a generation of 0 in the result can only come from a bare list.
  if (!plan?.entries || !isWholeNumber(generation, plan.isPlan ? 1 : 0)) return null;
  const entries: PluginServiceCatalogueEntry[] = [];
  // The cast runs ahead of the proof: an entry has this type only once the check in the loop has
  // passed.
  for (const entry of plan.entries as readonly PluginServiceCatalogueEntry[]) {
    if (pluginServiceCatalogueEntryIssue(entry)) return null;
    // The spread is shallow, so the operations are copied and frozen on their own. Otherwise the
    // caller's array would still be shared with the admitted entry.
    entries.push(Object.freeze({ ...entry, operations: Object.freeze([...entry.operations]) }));
  }
  return Object.freeze({ generation, signed: plan.signed, entries: Object.freeze(entries) });
}

/**
 * Goes from the whole to its parts: shape, plan fields, generation, size, then each entry. A bare
 * list can pass, so a caller that needs a generation or a signature must test for it.
 */
export function pluginServiceCatalogueIssue(catalogue: unknown): string | null {
  const plan = planOf(catalogue);
  if (!plan) return 'a catalogue is an array of entries, or a plan that holds one';
  const { entries, fieldIssue } = plan;
  if (fieldIssue) return fieldIssue;
  if (!entries) return 'a catalogue plan holds its rows in entries';
  if (plan.isPlan && !isWholeNumber(plan.generation, 1)) {
    return 'a catalogue plan needs a generation, as an integer of at least 1';
  }
  const max = PLUGIN_SERVICE_CATALOGUE_LIMITS.entries;
  // 256 entries pass and 257 do not. Refusing before the loop bounds the work spent on an
  // oversized list.
  if (entries.length > max) return `a catalogue holds at most ${max} entries and this one holds ${entries.length}`;
  const pins = new Set<string>();
  for (const entry of entries) {
    const issue = pluginServiceCatalogueEntryIssue(entry);
    if (issue) return issue;
    const { coordinate, contractDigest } = entry as PluginServiceCatalogueEntry;
    // The pair is the key, so a coordinate may return under another digest, but not under the same
    // one.
    if (isRepeat(pins, `${coordinate} ${contractDigest}`)) {
      return `a catalogue stocks ${coordinate} twice at ${contractDigest}`;
    }
  }
  return null;
}

/**
 * The order matters: unknown and absent fields go first, then the coordinate, because the later
 * messages quote it.
 */
export function pluginServiceCatalogueEntryIssue(entry: unknown): string | null {
  if (!isRecord(entry)) return 'a catalogue entry must be an object';
  const extra = Object.keys(entry).find((name) => !PLUGIN_SERVICE_CATALOGUE_ENTRY_FIELDS.includes(name));
  if (extra !== undefined) {
    return PLUGIN_SERVICE_CATALOGUE_LOCATION_FIELDS.includes(extra)
      ? `a catalogue entry names what a service is, never where it is: ${extra} belongs behind the contract digest`
      : `a catalogue entry has no field ${extra}`;
  }
  // Only undefined counts as absent. A null gets past this line and is left to the check of its
  // own field.
  const absent = PLUGIN_SERVICE_CATALOGUE_ENTRY_FIELDS.find((name) => entry[name] === undefined);
  if (absent) return `a catalogue entry needs a ${absent}`;
  const { coordinate, contractVersion, contractDigest, address, credential } = entry;
  if (!isPluginServiceName(coordinate)) return 'a catalogue entry needs a coordinate in the service-name grammar';
  if (!isWholeNumber(contractVersion, 1))
    return `a catalogue entry needs a contract version of at least 1: ${coordinate}`;
  if (!isPluginContractDigest(contractDigest)) {
    return `a catalogue entry must pin its contract by sha256 digest: ${coordinate}`;
  }
  const operationsIssue = entryOperationsIssue(entry);
  if (operationsIssue) return operationsIssue;
  if (!oneOf(...ADDRESSES)(address)) return `a catalogue entry address must be one of ${ADDRESSES.join(', ')}`;
  if (!oneOf(...CREDENTIALS)(credential))
    return `a catalogue entry credential must be one of ${CREDENTIALS.join(', ')}`;
  // An address that a user supplies may be paired only with 'none'; any other credential source is
  // refused, even though both words are valid by themselves.
  const leaks = address === 'user-setting' && credential !== 'none';
  return leaks ? `a user-supplied address carries no credential: ${coordinate}` : null;
}

export function entryOperationsIssue(entry: unknown): string | null {
  const { operations, coordinate: written } = membersOf(entry);
  const coordinate = asText(written);
  if (!Array.isArray(operations) || operations.length === 0) {
    return `a catalogue entry names at least one operation: ${coordinate}`;
  }
  const max = PLUGIN_SERVICE_CATALOGUE_LIMITS.operations;
  if (operations.length > max) {
    return `a catalogue entry names at most ${max} operations and ${coordinate} names ${operations.length}`;
  }
  // The set lives for one entry, so two entries may name the same operation.
  const seen = new Set<string>();
  for (const operation of operations) {
    if (!isPluginLocalId(operation)) return `a catalogue operation needs a local id: ${coordinate}`;
    if (isRepeat(seen, operation)) return `a catalogue entry names the operation ${operation} twice: ${coordinate}`;
  }
  return null;
}

/**
 * A fixed order of fields makes the key order of the object irrelevant, and JSON quoting keeps
 * neighbouring values from running together. Odd input gets a default instead of a refusal: a
 * contract version that is no safe integer is written as 0.
 */
export function canonicalEntry(entry: unknown): string {
  const { coordinate, contractVersion, contractDigest, operations, address, credential } = membersOf(entry);
  const textOf = (value: unknown): string => asText(value ?? '');
  return JSON.stringify([
    textOf(coordinate),
    Number.isSafeInteger(contractVersion) ? contractVersion : 0,
    textOf(contractDigest),
    Array.isArray(operations) ? operations.map(textOf).sort() : [],
    textOf(address),
    textOf(credential),
  ]);
}

/** Of the entries of a plan or a list, whatever their order. */
export function pluginServiceCatalogueDigest(catalogue: unknown): string {
  // Operations are sorted within each entry and the entries are sorted here, so neither order
  // shows in the digest. A value that is neither list nor plan digests like an empty catalogue.
  const entries = (planOf(catalogue)?.entries ?? []).map(canonicalEntry).sort();
  // The first line is hashed too, so changing it changes every digest. The line break is an
  // unambiguous separator, since JSON escapes those inside an entry.
  return `sha256:${sha256Hex(['vorn-service-catalogue@1', ...entries].join('\n'))}`;
}
