/** The schemas of the product's own services. Unlike wire schemas they know names, patterns, callbacks and APIs. */
import { canonicalJson } from '../../contracts/canonical-json.ts';
import { ownRow } from '../../contracts/own.ts';
import type { BuiltinObjectFlags } from '../../contracts/value-matching.ts';
import type { ValueObjectNode } from '../../contracts/value-schema.ts';
import { refuseWire } from '../wire/limits.ts';

export type BuiltinValuePath = readonly string[];

/** "sumLengths" bounds the lists at `paths` together; any other kind ("jsonBytes") the size of the value at `path`. */
export interface BuiltinConstraint {
  readonly kind: string;
  readonly paths?: readonly BuiltinValuePath[];
  readonly path?: BuiltinValuePath;
  readonly maximum: number;
}

/** Which members a type may have stands in `schema-check.ts`. */
export interface BuiltinSchemaNode extends ValueObjectNode<BuiltinSchemaNode>, BuiltinObjectFlags {
  readonly type: string;
  readonly name?: string;
  readonly methods?: readonly string[];
  readonly items?: BuiltinSchemaNode | readonly BuiltinSchemaNode[];
  readonly minItems?: number;
  readonly maxItems?: number;
  readonly tag?: string;
  readonly variants?: readonly BuiltinSchemaNode[] | BuiltinDefinitions;
  readonly extends?: readonly string[];
  readonly schema?: BuiltinSchemaNode;
  readonly forbidOwn?: readonly string[];
  readonly presets?: Readonly<Record<string, unknown>>;
  readonly defaults?: Readonly<Record<string, unknown>>;
  readonly value?: BuiltinSchemaNode;
  /** What a successful result as a whole must match besides. */
  readonly successSchema?: BuiltinSchemaNode;
  readonly nonBlank?: boolean;
  readonly pattern?: string;
  readonly patternFlags?: string;
  readonly enum?: readonly unknown[];
  readonly minimum?: number;
  readonly maximum?: number;
  readonly maxUtf8Bytes?: number;
  readonly canonicalTimestamp?: boolean;
  readonly canonicalDate?: boolean;
  readonly workspacePath?: boolean;
  readonly constraints?: readonly BuiltinConstraint[];
}

export type BuiltinDefinitions = Readonly<Record<string, BuiltinSchemaNode>>;

const OBJECT_FLAGS = ['additional', 'requiredOwn', 'undefinedIsMissing', 'lookupProperties', 'maxProperties'] as const;

export function refuseBuiltinSchema(): never {
  refuseWire('service_wire_schema_invalid');
}

/** The nodes directly below one; a definition is not followed. */
export function builtinChildrenOf(node: BuiltinSchemaNode): BuiltinSchemaNode[] {
  const { items, variants = [], properties = {}, additional, entries, schema, value, successSchema } = node;
  return [items, Object.values(variants), Object.values(properties), additional, entries, schema, value, successSchema]
    .flat()
    .filter((child): child is BuiltinSchemaNode => typeof child === 'object');
}

/** An object node with the members of all that it extends. `active` holds the names on the way to it. */
export function resolveBuiltinObjectSchema(
  node: BuiltinSchemaNode,
  definitions: BuiltinDefinitions,
  active: readonly string[] = [],
  resolved = new Map<string, BuiltinSchemaNode>(),
): BuiltinSchemaNode {
  if (!node.extends?.length) return node;
  const bases = node.extends.map((name) => {
    const base = ownRow(definitions, name);
    if (active.includes(name) || base?.type !== 'object') refuseBuiltinSchema();
    // A base that is reached along many ways is flattened once.
    const flat = resolved.get(name) ?? resolveBuiltinObjectSchema(base, definitions, [...active, name], resolved);
    resolved.set(name, flat);
    return flat;
  });
  return [...bases, node].reduce(join, { type: 'object', properties: {}, required: [] });
}

/** Far above any contract. Bases that share a base double its constraints at every level. */
const MAX_JOINED_CONSTRAINTS = 256;

export function join(left: BuiltinSchemaNode, right: BuiltinSchemaNode): BuiltinSchemaNode {
  const differ = (a: unknown, b: unknown) =>
    a !== undefined && b !== undefined && canonicalJson(a) !== canonicalJson(b);
  const constraints = [...(left.constraints ?? []), ...(right.constraints ?? [])];
  if (
    left.entries ||
    right.entries ||
    constraints.length > MAX_JOINED_CONSTRAINTS ||
    OBJECT_FLAGS.some((flag) => differ(left[flag], right[flag])) ||
    Object.entries(right.properties ?? {}).some(([name, member]) => differ(ownRow(left.properties ?? {}, name), member))
  ) {
    refuseBuiltinSchema();
  }
  const { extends: _bases, ...members } = { ...left, ...right };
  return {
    ...members,
    properties: { ...left.properties, ...right.properties },
    required: [...new Set([...(left.required ?? []), ...(right.required ?? [])])],
    ...((left.constraints ?? right.constraints) && { constraints }),
  };
}

function collectMethods(
  root: BuiltinSchemaNode,
  definitions: BuiltinDefinitions,
  below: (node: BuiltinSchemaNode) => BuiltinSchemaNode[],
): string[] {
  const active = new Set<BuiltinSchemaNode>();
  function walk(node: BuiltinSchemaNode | undefined): string[] {
    if (!node || active.has(node)) return [];
    if (node.type === 'api') return [...(node.methods ?? [])];
    active.add(node);
    const methods = node.type === 'definition' ? walk(ownRow(definitions, node.name)) : below(node).flatMap(walk);
    active.delete(node);
    return methods;
  }
  return walk(root);
}

/** Of every API anywhere in a value, in the order met. A definition is not entered again from inside itself. */
export function apiMethods(node: BuiltinSchemaNode, definitions: BuiltinDefinitions): string[] {
  return collectMethods(node, definitions, builtinChildrenOf);
}

/** Of the API that an operation's answer itself is. Takes an asset's normal form. */
export function builtinServiceApiMethods(
  asset: {
    readonly definitions: BuiltinDefinitions;
    readonly operations: Readonly<Record<string, { readonly response: BuiltinSchemaNode }>>;
  },
  operation: string,
): string[] {
  const response = ownRow(asset.operations, operation)?.response;
  if (!response) return [];
  return collectMethods(response, asset.definitions, (node) => (node.type === 'union' ? builtinChildrenOf(node) : []));
}
