/** What a product package's descriptor file says of configuration targets: the public rows, and where each lies. */
import { hash } from 'node:crypto';
import path from 'node:path';
import { isPluginConfigAdapterId } from '#contracts/plugin-api/configuration/product-tasks.ts';
import { safeTitle } from '#contracts/plugin-api/configuration/protected-document.ts';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginConfigKey, isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import {
  isPluginCatalogCoordinate,
  MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS,
  MAX_PLUGIN_CONFIG_AUTOMATIONS,
} from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { WIRE_FORBIDDEN_KEYS } from '#contracts/plugin-api/workers/limits.ts';
import { hasExactKeys, isIdentifier, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  nullable,
  oneOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { parseStrictJson } from '#contracts/shared/json/index.ts';
import type { HostDescriptorCapture } from '../../packages/admission/verdicts/held-artifacts.ts';
import { codedError } from '../../services/contract.ts';
import { PRODUCT_HOST_SOURCE_PARSE_LIMITS } from '../../services/limits.ts';
import type { ConfigAutomationRecipe, ConfigOperationContract } from './contract.ts';
import {
  MAX_CONFIG_FILE_SEGMENTS,
  MAX_CONFIG_SELECTOR_SEGMENTS,
  PLUGIN_CONFIG_TARGET_CATALOGUE_LIMITS,
} from './limits.ts';
import { canonicalOperationContract, isConfigContract } from './operation-contracts.ts';
import {
  pluginConfigTargetCatalogueEntryIssue,
  targetKey,
  type ConfigCatalogueEntry,
  type ConfigCataloguePlan,
} from './plans.ts';

/**
 * Both readers compare a descriptor's `schema` with this value and throw
 * "config_descriptor_schema_invalid" for any other, before its bytes are parsed.
 */
export const CONFIG_TARGETS_SCHEMA = 'config-targets@1';

/**
 * Names one target under one contract. Catalogue entries and the caller's expected list are
 * compared as such pairs, through `targetKey`.
 */
export interface ConfigTargetIdentity {
  readonly coordinate: string;
  readonly contractDigest: string;
}

/**
 * Refuses an empty segment, control characters, and the Unicode line and paragraph separators.
 * Dots and slashes are allowed, since a selector step is a key in a document and not a name on
 * disk.
 */
const isSelectorSegment = textLike(/^[^\p{Cc}\p{Zl}\p{Zp}]+$/u, 256);
/** A name that every platform takes as one step below a directory. */
const isFileSegment = textLike(/^(?!\.{1,2}$)[^\p{Cc}/\\:*?"<>|]+$/u, 255);
/**
 * Since no segment may be "." or ".." or hold a slash, backslash or colon, joining the list to a
 * base directory in `bindingOf` can't climb out of that directory.
 */
const isFilePath = listOf(isFileSegment, 1, MAX_CONFIG_FILE_SEGMENTS);

/** Null for a selector that a file's parser may follow. */
export function selectorIssue(selector: unknown): string | null {
  if (!Array.isArray(selector) || selector.length < 1 || selector.length > MAX_CONFIG_SELECTOR_SEGMENTS) {
    return 'a selector has 1..32 segments';
  }
  // `every` passes over the holes of a sparse array. `Array.from` turns them into undefined, so
  // that they are tested like any other segment.
  const segments: unknown[] = Array.from(selector);
  if (!segments.every(isSelectorSegment)) return 'a selector has bounded safe string segments';
  // Must follow the string test, which is what makes the cast true.
  const namesPrototype = segments.some((segment) => WIRE_FORBIDDEN_KEYS.has(segment as string));
  return namesPrototype ? 'a selector cannot name a prototype key' : null;
}

/**
 * Null fails here. Where a selector may be missing, as in an adapter, the check is wrapped in
 * `nullable`.
 */
function isSelector(value: unknown): value is readonly string[] {
  return selectorIssue(value) === null;
}

const isAdapter = shape({
  id: isPluginConfigAdapterId,
  selector: nullable(isSelector),
  ownership: text(1, 64),
});
export type ConfigAdapter = Tested<typeof isAdapter>;

/**
 * One operation as a row implements it: the place that it edits, and what a plugin may hand over
 * for it. The contract's id must equal the key under which `operations` holds it.
 */
export interface ConfigOperationBinding {
  readonly selector: readonly string[];
  readonly contract: ConfigOperationContract;
}

/**
 * One target as the descriptor file states it. The row is only admitted when its parts agree:
 * `operations` has exactly the ids that `entry` lists, and the three digests in `entry` match what
 * is computed from the row.
 */
export interface ConfigDescriptorRow {
  readonly adapter: ConfigAdapter;
  /** What the adapter's codec does, pinned by the entry's digest. */
  readonly adapterIr: Readonly<Record<string, unknown>>;
  /**
   * Read here only to compute `projectionDigest`; it isn't carried into the runtime binding.
   */
  readonly projectionIr: Readonly<Record<string, unknown>>;
  readonly entry: ConfigCatalogueEntry;
  /** Below the person's home directory. */
  readonly relativeFile: readonly string[];
  /** Below the project. */
  readonly projectFile: readonly string[] | null;
  readonly scope: 'home' | 'project';
  readonly operations: Readonly<Record<string, ConfigOperationBinding>>;
}

/**
 * One parsed descriptor file. All files that are read together must state the same `generation`.
 */
export interface ConfigDescriptorData {
  readonly generation: number;
  readonly rows: readonly ConfigDescriptorRow[];
  readonly automations: readonly ConfigAutomationRecipe[];
}

/**
 * The tag is hashed along with the value, so equal data in two roles gets two digests: an empty
 * record as "adapter" doesn't match an empty record as "projection". The zero character ends the
 * tag. Changing the prefix or the canonical form would invalidate the digests that descriptor
 * files already state.
 */
function digestOf(tag: string, value: unknown): string {
  return `sha256:${hash('sha256', `vorn.config-target.${tag}.v1\0${canonicalJson(value)}`)}`;
}

/** The digests that a row must state of itself: a change of what it does can't pass for the old row. */
export function configDescriptorDigests(
  row: Pick<ConfigDescriptorRow, 'adapterIr' | 'projectionIr' | 'operations'>,
): Pick<ConfigCatalogueEntry, 'contractDigest' | 'adapterDigest' | 'projectionDigest'> {
  // Each contract is brought into its canonical form under its operation's id, so the digest
  // depends on the set of ids as well as on the contracts.
  const contracts = Object.entries(row.operations).map(([id, { contract }]) => [
    id,
    canonicalOperationContract(contract),
  ]);
  return {
    contractDigest: digestOf('contract', Object.fromEntries(contracts)),
    adapterDigest: digestOf('adapter', row.adapterIr),
    projectionDigest: digestOf('projection', row.projectionIr),
  };
}

function isOperationBinding(id: string, value: unknown): value is ConfigOperationBinding {
  return (
    isRecord(value) &&
    hasExactKeys(value, ['selector', 'contract']) &&
    isSelector(value['selector']) &&
    isConfigContract(value['contract']) &&
    value['contract'].id === id
  );
}

/**
 * Tests each field by itself. `operations` need only be a record at this point; how the fields
 * relate to each other is left to `isDescriptorRow`.
 */
const isRowFrame = shape({
  adapter: isAdapter,
  adapterIr: isRecord,
  projectionIr: isRecord,
  entry: (value): value is ConfigCatalogueEntry => pluginConfigTargetCatalogueEntryIssue(value) === null,
  relativeFile: isFilePath,
  projectFile: nullable(isFilePath),
  scope: oneOf('home', 'project'),
  operations: isRecord,
});

/**
 * Works in three steps, each relying on the one before: the form of the fields, then the
 * operations against the entry, then the digests. Computing digests earlier would read contracts
 * that nobody has tested yet.
 */
export function isDescriptorRow(value: unknown): value is ConfigDescriptorRow {
  if (!isRowFrame(value)) return false;
  const { entry, operations } = value;
  // The keys must match in both directions: an operation that the entry lists but the row lacks
  // fails the row, and so does one that the row has but the entry doesn't list.
  const isBound =
    hasExactKeys(operations, entry.operations) &&
    Object.entries(operations).every(([id, binding]) => isOperationBinding(id, binding));
  if (!isBound) return false;
  const digests = configDescriptorDigests(value as ConfigDescriptorRow);
  // One differing digest is enough to fail the row, so an edit to an `adapterIr` needs a new
  // `adapterDigest` in the same file.
  return Object.entries(digests).every(([name, digest]) => entry[name as keyof typeof digests] === digest);
}

const isRecipeTarget = shape({
  localId: isPluginLocalId as (value: unknown) => value is string,
  coordinate: isPluginCatalogCoordinate,
  targetDigest: isPluginContractDigest,
  label: (value): value is string => safeTitle(value),
});

/**
 * Two targets of a recipe can't share a `localId`. The digests are tested for their form here, not
 * recomputed as those of a row are.
 */
const isRecipe = shape({
  id: isPluginLocalId as (value: unknown) => value is string,
  coordinate: isPluginCatalogCoordinate,
  contractDigest: isPluginContractDigest,
  targets: distinct(listOf(isRecipeTarget, 1, MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS), ({ localId }) => localId),
  operation: oneOf('upsert-owned-if-absent'),
  sourceClass: isIdentifier,
  operationDigest: isPluginContractDigest,
  sourceClassDigest: isPluginContractDigest,
  legacySettingKey: (value): value is string => isPluginConfigKey(value),
});

/**
 * One bad row or recipe fails the whole document; nothing is dropped to save the rest. Empty lists
 * are fine. Recipe ids need to be distinct only within one document, because `HeldAutomation`
 * keeps the origin beside each.
 */
const isDescriptorData = shape({
  generation: wholeNumber(1),
  rows: listOf(isDescriptorRow, 0, PLUGIN_CONFIG_TARGET_CATALOGUE_LIMITS.entries),
  automations: distinct(listOf(isRecipe, 0, MAX_PLUGIN_CONFIG_AUTOMATIONS), ({ id }) => id),
});

/** Null for a document that breaks any rule. */
export function admitHostConfigDescriptorData(document: unknown): ConfigDescriptorData | null {
  // Hands back the document itself and not a copy.
  return isDescriptorData(document) ? document : null;
}

/** One declared descriptor of an admitted package, with the test whether it still stands. */
export type ConfigDescriptorSource = HostDescriptorCapture;

/**
 * A row made ready for use on this machine by `bindingOf`, with its file resolved against the home
 * directory.
 */
export interface ConfigRuntimeBinding extends ConfigTargetIdentity {
  /** In the home directory. */
  readonly location: string;
  readonly format: ConfigCatalogueEntry['format'];
  readonly adapterId: string;
  readonly adapterDigest: string;
  readonly projectionDigest: string;
  /**
   * The adapter's own selector; null when the adapter states none. Each operation has a selector
   * of its own besides.
   */
  readonly inspectSelector: readonly string[] | null;
  readonly operations: Readonly<Record<string, ConfigOperationBinding>>;
  readonly descriptor?: ConfigBindingDescriptor;
}

/**
 * What is needed to find the target's file and codec again. `originKey` is the key of the row's
 * source in the `origins` map that is returned along with the bindings.
 */
export interface ConfigBindingDescriptor extends Pick<
  ConfigDescriptorRow,
  'adapter' | 'relativeFile' | 'projectFile' | 'scope'
> {
  readonly originKey: string;
  readonly pluginId: string;
  readonly codecId: string;
}

export type ConfigDescriptorOrigins = ReadonlyMap<string, ConfigDescriptorSource>;

export interface HeldAutomation {
  readonly pluginId: string;
  readonly originKey: string;
  readonly recipe: ConfigAutomationRecipe;
}

export interface CapturedConfigDescriptors {
  readonly plan: ConfigCataloguePlan;
  readonly bindings: readonly ConfigRuntimeBinding[];
  readonly origins: ConfigDescriptorOrigins;
  readonly fingerprint: string;
  readonly automations: readonly HeldAutomation[];
}

/**
 * A plugin "tools" with a descriptor "targets" gives "tools@targets". Installation and digest are
 * left out, so the key stays the same across an update and the earlier capture can be looked up;
 * `originIdentity` tells the two apart.
 */
export function originKeyOf({ pluginId, descriptor }: Pick<ConfigDescriptorSource, 'pluginId' | 'descriptor'>): string {
  return `${pluginId}@${descriptor.id}`;
}

/**
 * Encoding the parts as a JSON array keeps their borders: "ab" and "c" can't read the same as "a"
 * and "bc".
 */
function originIdentity({ pluginId, installationId, digest, descriptor }: ConfigDescriptorSource): string {
  return JSON.stringify([pluginId, installationId, digest, canonicalJson(descriptor)]);
}

/** The earlier capture while it stands for the same thing, so that what was handed out from it stays valid. */
export function currentDescriptorOrigin(
  source: ConfigDescriptorSource,
  previous: ConfigDescriptorSource | undefined,
): ConfigDescriptorSource {
  // Another installation, digest or descriptor under the same key means another thing, so the new
  // capture takes over.
  if (!previous || originIdentity(previous) !== originIdentity(source)) return source;
  try {
    // An equal identity isn't enough: the earlier capture may have been retired since, which shows
    // only by this call throwing.
    previous.assertCurrent();
    return previous;
  } catch {
    return source;
  }
}

/** Throws for a descriptor of another schema, for one given twice, and for one that has been retired. */
export function captureConfigDescriptorOrigins(
  sources: readonly ConfigDescriptorSource[],
  previous: ConfigDescriptorOrigins = new Map(),
): { readonly origins: ConfigDescriptorOrigins; readonly fingerprint: string } {
  const origins = new Map<string, ConfigDescriptorSource>();
  for (const source of sources) {
    source.assertCurrent();
    assertKnownSchema(source);
    // Looks up the earlier capture under the same key, so a caller that passes its last `origins`
    // gets the same objects back for whatever hasn't changed.
    addOrigin(origins, originKeyOf(source), currentDescriptorOrigin(source, previous.get(originKeyOf(source))));
    // Asked a second time so that a source that was retired during the steps above isn't returned
    // as a standing one.
    source.assertCurrent();
  }
  return { origins, fingerprint: descriptorFingerprint(origins) };
}

function assertKnownSchema({ descriptor }: ConfigDescriptorSource): void {
  if (descriptor.schema !== CONFIG_TARGETS_SCHEMA) throw codedError('config_descriptor_schema_invalid');
}

function addOrigin(
  origins: Map<string, ConfigDescriptorSource>,
  originKey: string,
  source: ConfigDescriptorSource,
): void {
  // A second source under one key is refused instead of replacing the first, since bindings refer
  // to their origin by this key alone.
  if (origins.has(originKey)) throw codedError('config_descriptor_origin_duplicate');
  origins.set(originKey, source);
}

/**
 * Sorted, so the order of the sources doesn't matter. It is built from identities and not from
 * objects, so capturing and reading the same sources give the same string, even where an earlier
 * capture was kept.
 */
function descriptorFingerprint(origins: ConfigDescriptorOrigins): string {
  return JSON.stringify([...origins].map(([key, source]) => key + originIdentity(source)).toSorted());
}

/** Null without a source. Throws unless the rows are exactly the expected ones. */
export function readCapturedConfigDescriptors(
  sources: readonly ConfigDescriptorSource[],
  homeDir: string,
  expectedIdentities: readonly ConfigTargetIdentity[],
): CapturedConfigDescriptors | null {
  const origins = new Map<string, ConfigDescriptorSource>();
  const rows: { readonly row: ConfigDescriptorRow; readonly source: ConfigDescriptorSource }[] = [];
  const automations: HeldAutomation[] = [];
  let generation: number | undefined;
  for (const source of sources) {
    source.assertCurrent();
    assertKnownSchema(source);
    const data = admitHostConfigDescriptorData(parseStrictJson(source.bytes, PRODUCT_HOST_SOURCE_PARSE_LIMITS));
    // The first document sets the generation and the later ones must repeat it: 3 and 3 pass, 3
    // and 4 throw. A document that wasn't admitted throws the same code.
    if (!data || data.generation !== (generation ?? data.generation)) {
      throw codedError('config_descriptor_data_invalid');
    }
    generation = data.generation;
    const originKey = originKeyOf(source);
    addOrigin(origins, originKey, source);
    // Each row keeps its source, because the binding made below needs the plugin, the codec and
    // the origin key from it.
    rows.push(...data.rows.map((row) => ({ row, source })));
    automations.push(...data.automations.map((recipe) => ({ pluginId: source.pluginId, originKey, recipe })));
    source.assertCurrent();
  }
  // Only possible when the loop never ran, since an admitted generation is at least 1. The
  // expected identities aren't looked at in that case.
  if (generation === undefined) return null;
  // Sorting makes the comparison independent of order but keeps duplicates: rows A, A don't match
  // an expected A. `map` has made a new array, so the caller's list isn't reordered.
  const keysOf = (identities: readonly ConfigTargetIdentity[]): string =>
    JSON.stringify(identities.map(targetKey).sort());
  if (keysOf(rows.map(({ row }) => row.entry)) !== keysOf(expectedIdentities)) {
    throw codedError('config_descriptor_cohort_incomplete');
  }
  return {
    plan: { generation, signed: true, entries: rows.map(({ row }) => row.entry) },
    bindings: rows.map(({ row, source }) => bindingOf(row, source, homeDir)),
    origins,
    fingerprint: descriptorFingerprint(origins),
    automations: freezeHostConfigData(automations),
  };
}

/**
 * `location` is joined to the home directory whatever the scope is: "/home/me" with ".tool" and
 * "mcp.json" gives "/home/me/.tool/mcp.json". A project's file stays a list of segments in
 * `descriptor`, beside `scope`, as no project is known here.
 */
function bindingOf(row: ConfigDescriptorRow, source: ConfigDescriptorSource, homeDir: string): ConfigRuntimeBinding {
  const { adapter, entry, operations, relativeFile, projectFile, scope } = row;
  const { coordinate, contractDigest, format, adapterDigest, projectionDigest } = entry;
  return {
    coordinate,
    contractDigest,
    location: path.join(homeDir, ...relativeFile),
    format,
    adapterId: adapter.id,
    adapterDigest,
    projectionDigest,
    inspectSelector: adapter.selector,
    operations,
    descriptor: {
      originKey: originKeyOf(source),
      pluginId: source.pluginId,
      codecId: source.descriptor.codecId,
      adapter,
      relativeFile,
      projectFile,
      scope,
    },
  };
}

/** A copy that nobody changes any more. */
export function freezeHostConfigData<Value>(value: Value): Value {
  // Cloning first keeps the freeze away from the caller's own objects. It also limits the value to
  // plain data, since `structuredClone` throws for a function.
  return freezeTree(structuredClone(value));
}
