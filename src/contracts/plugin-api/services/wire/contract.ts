/**
 * A contract file of a package, compiled. The file holds `schemaVersion` 1, `name`, `consumerVersion`, `operations` by
 * name and, if answers carry handles, one row in `handles` for each kind and operation that makes it.
 */
import { parseStrictJson, sha256Hex, StrictJsonError, type StrictJsonCode } from '../../../shared/json/index.ts';
import { canonicalJson } from '../../contracts/canonical-json.ts';
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { isPluginLocalId } from '../../contracts/identity.ts';
import { mapRows, ownRow } from '../../contracts/own.ts';
import {
  canonicalPluginServiceName,
  isPluginServiceName,
  isPluginServiceOperationName,
  isPluginServiceVersion,
} from '../../contracts/service-names.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  nonEmpty,
  oneOf,
  optional,
  recordOf,
  shape,
  wholeNumber,
  type Tested,
} from '../../workers/argument-primitives/shapes.ts';
import { PLUGIN_SERVICE_HANDLE_CAPS } from '../reservation.ts';
import { refuseWire, SERVICE_WIRE_LIMITS as LIMITS } from './limits.ts';
import { normalizeWireOperation, type ServiceWireOperation } from './operation.ts';
import { allSafeSchema, handleKinds } from './policy.ts';
import { serviceValueMatches, type ServiceSchemaNode } from './schema.ts';

/**
 * Hashed in front of the contract's text, so changing this string changes the digest of every
 * contract, and digests already written in manifests stop matching.
 */
const DIGEST_FORMAT = 'vorn-service-wire@1';

/**
 * Groups the parser's codes into fewer wire codes. A code without an entry here is reported as
 * "service_wire_json_syntax" by parseServiceAssetJson.
 */
export const ASSET_JSON_CODES: Readonly<Partial<Record<StrictJsonCode, `service_wire_${string}`>>> = Object.freeze({
  json_bytes_exceeded: 'service_wire_bytes_exceeded',
  json_bom: 'service_wire_encoding',
  json_encoding: 'service_wire_encoding',
  json_duplicate_key: 'service_wire_duplicate_key',
  json_depth_exceeded: 'service_wire_depth_exceeded',
  json_tokens_exceeded: 'service_wire_nodes_exceeded',
  json_values_exceeded: 'service_wire_nodes_exceeded',
});

/**
 * Checks a row on its own. Whether the named operations exist and really carry this kind is left
 * to handlesFit, which needs the normalised schemas.
 */
const isHandleRow = shape({
  kind: isPluginLocalId,
  factoryOperation: isPluginServiceOperationName,
  /** Those that may be given the handle. */
  operations: distinct(listOf(isPluginServiceOperationName, 0, LIMITS.operations)),
  maxPerConsumer: wholeNumber(1, PLUGIN_SERVICE_HANDLE_CAPS.perPair),
  maxPerProvider: wholeNumber(1, PLUGIN_SERVICE_HANDLE_CAPS.perProvider),
  idleMs: wholeNumber(1, LIMITS.handleLifetimeMs),
  absoluteMs: wholeNumber(1, LIMITS.handleLifetimeMs),
});
export type ServiceWireHandle = Tested<typeof isHandleRow>;

/**
 * Two rows may share a kind if different operations make it, but the same pair of kind and factory
 * may appear once.
 */
const areHandleRows = distinct(
  listOf(isHandleRow, 0, LIMITS.handleKinds),
  ({ kind, factoryOperation }) => `${kind} ${factoryOperation}`,
);
/**
 * Looks at the outer form only. Operations need just be records here, as normalizeWireOperation
 * checks them in depth, and `handles` just an array, so a bad row is reported as
 * "service_wire_handle_policy" and not as an invalid contract.
 */
const isAsset = shape({
  schemaVersion: oneOf(1),
  name: isPluginServiceName,
  consumerVersion: isPluginServiceVersion,
  operations: nonEmpty(recordOf(isPluginServiceOperationName, isRecord, LIMITS.operations)),
  handles: optional(Array.isArray),
});

/**
 * Frozen as a whole and written to canonical JSON for the digest, so a new member here, or another
 * order in a list, changes the digests.
 */
export interface NormalizedServiceWireContract {
  readonly schemaVersion: 1;
  /** Canonical. */
  readonly name: string;
  readonly consumerVersion: number;
  readonly operations: Readonly<Record<string, ServiceWireOperation>>;
  readonly handles: readonly ServiceWireHandle[];
}

/**
 * The validators close over the normalised schemas and return false for a value that does not fit;
 * they do not report where it failed.
 */
export interface CompiledServiceWireOperation {
  readonly normalized: ServiceWireOperation;
  readonly validateRequest: (value: unknown) => boolean;
  readonly validateResponse: (value: unknown) => boolean;
  readonly validateEvent: (eventName: string, value: unknown) => boolean;
}

export interface ServiceWireContract {
  /** Of the normal form: neither the file's layout nor a default that is written out changes it. */
  readonly digest: string;
  readonly normalized: NormalizedServiceWireContract;
  /** The normal form as JSON, for the workers. */
  readonly text: string;
  /** One call may go to every provider: nothing is changed, and no stream or handle travels. */
  readonly allEligible: boolean;
  readonly operations: Readonly<Record<string, CompiledServiceWireOperation>>;
}

/** Throws a type error whose message is a "service_wire_" code. */
export function parseServiceWireContractAsset(text: unknown): ServiceWireContract {
  // A value that is not text gets the same code as a text that is too long.
  if (typeof text !== 'string') refuseWire('service_wire_bytes_exceeded');
  return compileServiceWireContract(parseServiceAssetJson(text));
}

/** The JSON of a contract file of either profile. */
export function parseServiceAssetJson(content: string | Uint8Array): unknown {
  // The schema of a request starts at the fourth level of the file: the file, `operations`, the
  // operation, the schema. The parser therefore allows four levels more than a schema may have, 36
  // in all, and the exact limit for schemas is applied later by normalizeServiceSchema.
  const { bytes, depth, nodes } = LIMITS;
  try {
    return parseStrictJson(content, {
      maxBytes: bytes,
      maxDepth: depth + 4,
      maxTokens: 16 * nodes,
      maxValues: 8 * nodes,
    });
  } catch (error) {
    // Only errors of the strict parser are translated; anything else is thrown on unchanged, so
    // that a programming error does not pass for a bad file.
    if (error instanceof StrictJsonError) refuseWire(ASSET_JSON_CODES[error.code] ?? 'service_wire_json_syntax');
    throw error;
  }
}

/**
 * Takes JSON that is already parsed. Operations are normalised before the handles are checked,
 * since handlesFit reads normalised schemas, and the digest comes last because it covers the
 * finished normal form. The first rule that is broken decides the code.
 */
export function compileServiceWireContract(asset: unknown): ServiceWireContract {
  if (!isAsset(asset)) refuseWire('service_wire_contract_invalid');
  // One object for the whole file: each schema node of each operation takes one from it. A new
  // budget for every operation would let a file hold 128 times as many nodes.
  const budget = { nodes: LIMITS.nodes as number };
  const operations = mapRows(asset.operations, (operation) => normalizeWireOperation(operation, budget));
  const handles: unknown = asset.handles ?? [];
  // The row check must come first, as handlesFit relies on well-formed rows and is skipped if they
  // are not.
  if (!areHandleRows(handles) || !handlesFit(handles, operations)) refuseWire('service_wire_handle_policy');
  // Sorting the operations of a row keeps their order in the file out of the digest. The rows
  // themselves stay in the order in which they were written.
  const normalized: NormalizedServiceWireContract = freezeTree({
    schemaVersion: 1,
    name: canonicalPluginServiceName(asset.name),
    consumerVersion: asset.consumerVersion,
    operations,
    handles: handles.map((row) => ({ ...row, operations: row.operations.toSorted() })),
  });
  const text = canonicalJson(normalized);
  // The digest covers the format name, a NUL and the text. JSON escapes control characters, so the
  // NUL cannot occur in the text and the boundary between the two is unambiguous.
  return Object.freeze({
    digest: `sha256:${sha256Hex(`${DIGEST_FORMAT}\0${text}`)}`,
    normalized,
    text,
    allEligible: Object.values(operations).every(isReadOnly),
    operations: mapRows(operations, compileOperation),
  });
}

/** Every handle that a schema names has its row, and every row is true of the schemas. */
function handlesFit(
  rows: readonly ServiceWireHandle[],
  operations: NormalizedServiceWireContract['operations'],
): boolean {
  // False for an operation that the contract does not have, so a row with a misspelt name is
  // refused and not skipped.
  const carries = (name: string, leg: 'request' | 'response', kind: string): boolean => {
    const operation = ownRow(operations, name);
    return operation !== undefined && handleKinds(operation[leg]).has(kind);
  };
  // Holds for a schema without handles. Otherwise each kind needs at least one row of that kind
  // that also satisfies `fits`.
  const hasRows = (schema: ServiceSchemaNode, fits: (row: ServiceWireHandle) => boolean): boolean =>
    [...handleKinds(schema)].every((kind) => rows.some((row) => row.kind === kind && fits(row)));
  // Checks both directions. For a row of kind "tunnel" made by "open", the response of "open" must
  // carry that handle, and each operation it lists must take it in its request. In turn, a request
  // needs a row that lists the operation and a response needs one that names it as the factory.
  // For an event any row of the kind will do.
  return (
    rows.every(
      (row) =>
        carries(row.factoryOperation, 'response', row.kind) &&
        row.operations.every((name) => carries(name, 'request', row.kind)),
    ) &&
    Object.entries(operations).every(
      ([name, { request, response, events }]) =>
        hasRows(request, (row) => row.operations.includes(name)) &&
        hasRows(response, (row) => row.factoryOperation === name) &&
        events.every(({ schema }) => hasRows(schema, () => true)),
    )
  );
}

/**
 * An operation that needs a user gesture does not count as read-only, even with the effect "read".
 * One such operation is enough to make the whole contract ineligible.
 */
function isReadOnly({ effect, userGesture, request, response, events }: ServiceWireOperation): boolean {
  const schemas = [request, response, ...events.map(({ schema }) => schema)];
  return effect === 'read' && !userGesture && schemas.every(allSafeSchema);
}

function compileOperation(normalized: ServiceWireOperation): CompiledServiceWireOperation {
  return Object.freeze({
    normalized,
    validateRequest: (value: unknown) => serviceValueMatches(value, normalized.request),
    validateResponse: (value: unknown) => serviceValueMatches(value, normalized.response),
    // Event names are distinct after normalising, so at most one schema is tried, and an
    // undeclared name gives false.
    validateEvent: (eventName: string, value: unknown) =>
      normalized.events.some(({ name, schema }) => name === eventName && serviceValueMatches(value, schema)),
  });
}
