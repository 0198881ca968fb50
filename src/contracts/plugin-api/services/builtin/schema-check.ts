/** The form of each node of a builtin schema. A misspelt bound would otherwise bound nothing. */
import { mapRows, ownRow } from '../../contracts/own.ts';
import { isPluginServiceOperationName } from '../../contracts/service-names.ts';
import { isBoolean, isNumber, isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import {
  either,
  having,
  listOf,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  type AnyTest,
  type Members,
} from '../../workers/argument-primitives/shapes.ts';
import { refuseWire, SERVICE_WIRE_LIMITS as LIMITS } from '../wire/limits.ts';
import {
  builtinChildrenOf,
  refuseBuiltinSchema,
  resolveBuiltinObjectSchema,
  type BuiltinDefinitions,
  type BuiltinSchemaNode,
} from './schema.ts';

const isName = text(1, 128);
const flag = optional(isBoolean);
const count = optional(isWholeNumber);
/**
 * An empty path passes here, and so does an empty list of names. Only the list of `paths` in a
 * constraint and an `enum` must hold something.
 */
const isPath = listOf(isName, 0, LIMITS.properties);
const names = optional(isPath);
/**
 * Tests no more of a child than that it is a record. `walk` meets each child later and tests its
 * form there, so nesting is bounded by LIMITS.depth.
 */
const nodes = listOf(isRecord, 0, LIMITS.properties);
export const isBuiltinNodeTable = recordOf(isName, isRecord, LIMITS.properties);
const enumOf = (test: AnyTest) => optional(listOf(test, 1, LIMITS.enumValues));

/**
 * Both sides are booleans, so `paths` must come with "sumLengths" and with no other kind. A
 * "sumLengths" without `paths` gives true === false and is refused; a "jsonBytes" with `paths`
 * gives false === true and is refused too.
 */
const isConstraint = having(
  shape({ kind: isName, paths: optional(listOf(isPath, 1, 64)), path: names, maximum: isWholeNumber }),
  ({ kind, paths }) => (kind === 'sumLengths') === (paths !== undefined),
);
const COMMON: Members = {
  type: isName,
  maxUtf8Bytes: count,
  canonicalTimestamp: flag,
  canonicalDate: flag,
  workspacePath: flag,
  constraints: optional(listOf(isConstraint, 0, 64)),
};
const NUMERIC: Members = { minimum: optional(isNumber), maximum: optional(isNumber), enum: enumOf(isNumber) };

/**
 * A type without a row here is refused, and so is a member that its row and COMMON both lack, such
 * as `minItems` on a string. A new member that holds child nodes must also be added to
 * `builtinChildrenOf`, or `walk` never tests them.
 */
const MEMBERS_BY_TYPE: Readonly<Record<string, Members>> = {
  any: {},
  undefined: {},
  null: {},
  function: {},
  'abort-signal': {},
  ref: {},
  boolean: { enum: enumOf(isBoolean) },
  number: NUMERIC,
  integer: NUMERIC,
  string: {
    nonBlank: flag,
    pattern: optional(text(1, 1024)),
    // "g" and "y" would make a match depend on the one before it.
    patternFlags: optional(textLike(/^[imsuv]*$/, 5)),
    enum: enumOf(text(0, 1024)),
  },
  definition: { name: isName },
  api: { methods: listOf(isPluginServiceOperationName, 0, LIMITS.operations) },
  array: { items: isRecord, minItems: count, maxItems: count },
  tuple: { items: nodes, minItems: count },
  union: { variants: nodes },
  intersection: { variants: nodes },
  taggedUnion: { tag: isName, variants: isBuiltinNodeTable },
  object: {
    properties: optional(isBuiltinNodeTable),
    required: names,
    additional: optional(either(oneOf(false), isRecord)),
    entries: optional(isRecord),
    extends: names,
    requiredOwn: flag,
    undefinedIsMissing: flag,
    lookupProperties: flag,
    maxEntries: count,
    maxProperties: count,
  },
  transform: { schema: isRecord, forbidOwn: names, presets: optional(isRecord), defaults: optional(isRecord) },
  'operation-result': { value: isRecord, successSchema: optional(isRecord) },
};
const NODE_FORMS = mapRows(MEMBERS_BY_TYPE, (members): AnyTest => shape({ ...COMMON, ...members }));

/**
 * Catches what the form lets through: the flags "ii" or "uv" match the character class, yet RegExp
 * throws on both. Flags without a pattern are not compiled.
 */
function compiles({ pattern, patternFlags }: BuiltinSchemaNode): boolean {
  try {
    return pattern === undefined || Boolean(new RegExp(pattern, patternFlags));
  } catch {
    return false;
  }
}

/** Throws a type error with a "service_wire_" code unless the roots and all definitions are schemas. */
export function assertBuiltinSchemas(roots: readonly unknown[], definitions: Readonly<Record<string, unknown>>): void {
  const reached: BuiltinSchemaNode[] = [];
  function walk(value: unknown, depth: number): void {
    if (depth > LIMITS.depth) refuseWire('service_wire_depth_exceeded');
    if (!isRecord(value) || !ownRow(NODE_FORMS, value['type'])?.(value)) refuseBuiltinSchema();
    const node = value as unknown as BuiltinSchemaNode;
    // `push` returns the new length, so this counts visits: a node object shared by two parents
    // counts twice.
    if (reached.push(node) > LIMITS.nodes) refuseWire('service_wire_nodes_exceeded');
    // Has to follow the form test, which makes `pattern` and `name` strings if they are there.
    if (!compiles(node) || (node.type === 'definition' && !ownRow(definitions, node.name))) refuseBuiltinSchema();
    for (const child of builtinChildrenOf(node)) walk(child, depth + 1);
  }
  // `walk` doesn't follow a definition's name, so recursive definitions end. Each definition is
  // therefore a root of its own at depth 1, even if nothing refers to it.
  for (const root of [...roots, ...Object.values(definitions)]) walk(root, 1);
  const resolved = new Map<string, BuiltinSchemaNode>();
  // Runs once every definition has passed `walk`, as flattening reads the bases unchecked. Only
  // its refusals count: an unknown or non-object base, conflicting members, or a cycle. If A
  // extends B and B extends A, the names on the way grow to B, A, and the next B is refused.
  for (const node of reached) resolveBuiltinObjectSchema(node, definitions as BuiltinDefinitions, [], resolved);
}
