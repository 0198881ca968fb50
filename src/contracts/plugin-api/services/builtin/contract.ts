/** A contract document of the product's own, compiled. Its patterns run in the host: never serve another package's. */
import { sha256Hex } from '../../../shared/json/sha256.ts';
import { canonicalJson } from '../../contracts/canonical-json.ts';
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { mapRows } from '../../contracts/own.ts';
import {
  canonicalPluginServiceName,
  isPluginServiceName,
  isPluginServiceOperationName,
  isPluginServiceVersion,
  MAX_PLUGIN_SERVICE_ARGUMENTS,
} from '../../contracts/service-names.ts';
import { isBoolean, isIdentifier, isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  type Shaped,
} from '../../workers/argument-primitives/shapes.ts';
import { definePluginServiceContract, pluginServiceContractDigest, type PluginServiceContract } from '../contract.ts';
import { refuseWire, SERVICE_WIRE_LIMITS as LIMITS } from '../wire/limits.ts';
import { builtinValueMatches, hasApiMethods } from './matching.ts';
import { assertBuiltinSchemas, isBuiltinNodeTable } from './schema-check.ts';
import type { BuiltinDefinitions, BuiltinSchemaNode } from './schema.ts';

/**
 * Marks both the document and the compiled asset; admission chooses the compiler by it.
 */
export const BUILTIN_SERVICE_PROFILE = 'builtin-v3';

/** Its form is proved by `assertBuiltinSchemas`, once the definitions are known. */
function isNode(value: unknown): value is BuiltinSchemaNode {
  return isRecord(value);
}

const isEvent = shape({ argument: isWholeNumber, schema: isNode, maxBytes: isWholeNumber });
/** `close` is the member of the answer that ends it. */
const isHandle = shape({ close: isIdentifier });
/**
 * Shared by the document's `operationDefaults` and by each operation, which is why every field is
 * optional: `contractOf` lays one over the other.
 */
const DEFAULTS = {
  events: optional(listOf(isEvent, 0, MAX_PLUGIN_SERVICE_ARGUMENTS)),
  cancellation: optional(isRecord),
  timeoutMs: optional(isWholeNumber),
  limits: optional(isRecord),
};
const OPERATION = {
  ...DEFAULTS,
  request: isNode,
  response: isNode,
  invocation: optional(isIdentifier),
  /** A subscription of a returned API says `responseHandle`, which is its `handle` too. */
  handle: optional(isHandle),
  responseHandle: optional(isHandle),
  opensLocation: optional(isBoolean),
  delegatedEffect: optional(nullable(isIdentifier)),
  rootRefs: optional(listOf(isRecord, 0, MAX_PLUGIN_SERVICE_ARGUMENTS)),
};
export type BuiltinServiceOperation = Shaped<typeof OPERATION>;

const operationNames = distinct(listOf(isPluginServiceOperationName, 0, LIMITS.operations));
const isDocument = shape({
  schemaVersion: oneOf(1),
  profile: oneOf(BUILTIN_SERVICE_PROFILE),
  name: isPluginServiceName,
  providerVersion: isPluginServiceVersion,
  consumerVersion: isPluginServiceVersion,
  compatibility: shape({ from: isPluginServiceVersion, to: isPluginServiceVersion }),
  requiredApiMethods: operationNames,
  mirror: optional(operationNames),
  definitions: optional(isBuiltinNodeTable),
  operationDefaults: optional(shape(DEFAULTS)),
  operations: recordOf(isPluginServiceOperationName, shape(OPERATION), LIMITS.operations),
});

export interface NormalizedBuiltinServiceAsset {
  readonly schemaVersion: 1;
  readonly profile: typeof BUILTIN_SERVICE_PROFILE;
  /** Canonical. */
  readonly name: string;
  readonly providerVersion: number;
  readonly consumerVersion: number;
  readonly compatibility: { readonly from: number; readonly to: number };
  readonly requiredApiMethods: readonly string[];
  /** The operations whose answers a provider may mirror. */
  readonly mirror: readonly string[];
  readonly definitions: BuiltinDefinitions;
  readonly operationDefaults: Shaped<typeof DEFAULTS>;
  readonly operations: Readonly<Record<string, BuiltinServiceOperation>>;
}

/**
 * `digest` covers the normalized document and is what the manifest has to state. `contractDigest`
 * is taken from the contract built out of it, and is what the delegation check is given.
 */
export interface BuiltinServiceAsset {
  readonly profile: typeof BUILTIN_SERVICE_PROFILE;
  readonly digest: string;
  readonly contractDigest: string;
  /** Equal for the files of one provider version that differ only in the consumer's version. */
  readonly semanticsDigest: string;
  readonly normalized: NormalizedBuiltinServiceAsset;
  readonly contract: PluginServiceContract;
}

/**
 * The format's name goes before the JSON, so one object gives different digests under two formats.
 * Changing a format's name changes every digest made with it, and digests already declared in
 * manifests stop matching.
 */
function digestOf(format: string, value: object): string {
  return `sha256:${sha256Hex(`${format}\0${canonicalJson(value)}`)}`;
}

/** Throws a type error whose message is a "service_wire_" code. */
export function compileBuiltinServiceAsset(document: unknown): BuiltinServiceAsset {
  if (!isDocument(document)) refuseWire('service_wire_contract_invalid');
  const { name, compatibility, consumerVersion, mirror = [], definitions = {}, operationDefaults = {} } = document;
  const operations = Object.values(document.operations);
  const events = [operationDefaults, ...operations].flatMap((operation) => operation.events ?? []);
  const legs = operations.flatMap(({ request, response }) => [request, response]);
  // `isNode` has proved only that each schema is a record, so this must come before any validator
  // is built. The events of the defaults are included, since an operation may inherit them.
  assertBuiltinSchemas([...legs, ...events.map(({ schema }) => schema)], definitions);
  // The consumer's version must lie in the range, ends included: 1 to 2 admits 2 and refuses 3. A
  // request must be a tuple because its validator is given the list of arguments.
  const isSound =
    consumerVersion >= compatibility.from &&
    consumerVersion <= compatibility.to &&
    mirror.every((operation) => Object.hasOwn(document.operations, operation)) &&
    operations.every(({ request }) => request.type === 'tuple');
  if (!isSound) refuseWire('service_wire_contract_invalid');

  // What was left out is written down before the digests are taken, so a document without `mirror`
  // and one with an empty `mirror` get the same digest.
  const written = { ...document, name: canonicalPluginServiceName(name), mirror, definitions, operationDefaults };
  // The JSON round trip makes a copy, so the freeze does not reach the caller's document and later
  // changes to that document do not reach the contract. It also drops undefined members.
  const normalized = freezeTree(JSON.parse(JSON.stringify(written)) as NormalizedBuiltinServiceAsset);
  const contract = contractOf(normalized);
  return Object.freeze({
    profile: BUILTIN_SERVICE_PROFILE,
    digest: digestOf('vorn-builtin-service@1', normalized),
    contractDigest: pluginServiceContractDigest(contract),
    semanticsDigest: digestOf('vorn-builtin-semantics@1', { ...normalized, consumerVersion: undefined }),
    normalized,
    contract,
  });
}

/**
 * Turns each schema into a function that closes over the asset's definitions. Schemas are not
 * resolved here but while a value is matched, so a definition may name itself.
 */
function contractOf(asset: NormalizedBuiltinServiceAsset): PluginServiceContract {
  const validatorOf = (node: BuiltinSchemaNode) => (value: unknown) =>
    builtinValueMatches(value, node, asset.definitions);
  const operations = mapRows(asset.operations, (own) => {
    // An operation's member replaces the default whole: `timeoutMs` 5 wins over 30000, and an
    // operation with `limits` of its own takes nothing from the default ones. An undefined member
    // would hide a default too, but none is left after the round trip.
    const { request, response, responseHandle, events = [], ...members } = { ...asset.operationDefaults, ...own };
    // `handle` comes before the spread, so a `handle` that the operation or the defaults write
    // themselves wins over `responseHandle`. The contract keeps only the one name.
    return {
      handle: responseHandle,
      ...members,
      validateRequest: validatorOf(request),
      validateResponse: validatorOf(response),
      events: events.map(({ schema, ...event }) => ({ ...event, validate: validatorOf(schema) })),
    };
  });
  try {
    return definePluginServiceContract({
      name: asset.name,
      version: asset.providerVersion,
      compatibility: asset.compatibility,
      validateApi: (api: unknown) => hasApiMethods(api, asset.requiredApiMethods),
      operations,
    });
  } catch (cause) {
    // Callers are promised a "service_wire_" code, so an error of the contract's own rules is
    // wrapped in one and kept as the cause.
    throw new TypeError('service_wire_contract_invalid', { cause });
  }
}
