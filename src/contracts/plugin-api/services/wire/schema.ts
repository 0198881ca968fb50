/**
 * The language in which a contract file describes values. Such schemas come from any package and run in the host, so
 * there are no patterns and no references: a match is one pass over the value.
 */
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { isPluginLocalId } from '../../contracts/identity.ts';
import { mapRows, ownRow } from '../../contracts/own.ts';
import { isPluginOpaqueRef, isPluginServiceHandleRef } from '../../contracts/refs.ts';
import { PLUGIN_VALUE_SCHEMA_PROPERTY_RE } from '../../contracts/value-schema.ts';
import { isNumber, isRecord, isWholeNumber, utf8TextWithin } from '../../workers/argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  wholeNumber,
  type AnyTest,
  type Members,
  type Tested,
} from '../../workers/argument-primitives/shapes.ts';
import { WIRE_FORBIDDEN_KEYS } from '../../workers/limits.ts';
import {
  isPluginServiceRefLifetime,
  isPluginServiceRefMode,
  PLUGIN_SERVICE_REF_RESOURCE_KINDS,
} from '../ref-delegation.ts';
import { refuseWire, SERVICE_WIRE_LIMITS as LIMITS } from './limits.ts';

/**
 * The type and the run-time test below are both derived from this list, so a kind added here
 * reaches both.
 */
export const SERVICE_REF_KINDS = Object.freeze([
  'ResourceRef',
  'TextStreamRef',
  'RootRef',
  'DocumentRef',
  'ServiceHandleRef',
] as const);
export type ServiceRefKind = (typeof SERVICE_REF_KINDS)[number];
export const isServiceRefKind = oneOf(...SERVICE_REF_KINDS);

/**
 * Which of the two optional members is present depends on `kind`, and the form for "ref" enforces
 * it, though the type cannot express it.
 */
export interface ServiceRefNode {
  readonly type: 'ref';
  readonly kind: ServiceRefKind;
  readonly delegation: Tested<typeof isPluginServiceRefMode>;
  readonly lifetime: Tested<typeof isPluginServiceRefLifetime>;
  /** Of a "ServiceHandleRef", and only of that. */
  readonly handleKind?: string;
  /** Of a "ResourceRef", and only of that. */
  readonly resourceKinds?: readonly string[];
}

/** It admits only the members that it names. */
export interface ServiceObjectNode {
  readonly type: 'object';
  readonly properties: Readonly<Record<string, ServiceSchemaNode>>;
  /**
   * Once normalised, sorted and without duplicates; each name is also a key of `properties`.
   */
  readonly required: readonly string[];
}

export type ServiceSchemaNode =
  | ServiceRefNode
  | ServiceObjectNode
  | { readonly type: 'array'; readonly items: ServiceSchemaNode; readonly minItems?: number; readonly maxItems: number }
  /** Once compiled, every variant names the tag among its own members. */
  | {
      readonly type: 'taggedUnion';
      readonly tag: string;
      readonly variants: Readonly<Record<string, ServiceObjectNode>>;
    }
  | {
      readonly type: 'string';
      readonly enum?: readonly string[];
      readonly minLength?: number;
      readonly maxLength?: number;
      readonly maxUtf8Bytes?: number;
    }
  | {
      readonly type: 'number' | 'integer';
      readonly enum?: readonly number[];
      readonly minimum?: number;
      readonly maximum?: number;
    }
  | { readonly type: 'boolean' | 'null' };

/**
 * Used for members, tags and the names of variants alike. The forbidden keys are refused even if
 * the pattern would accept them.
 */
function isMemberName(name: unknown): name is string {
  return typeof name === 'string' && PLUGIN_VALUE_SCHEMA_PROPERTY_RE.test(name) && !WIRE_FORBIDDEN_KEYS.has(name);
}

const count = optional(isWholeNumber);
const enumOf = (test: AnyTest) => optional(listOf(test, 1, LIMITS.enumValues));
/**
 * Only checks that each member is some record. Its content is checked when the walk gets there.
 */
const namedNodes = recordOf(isMemberName, isRecord, LIMITS.properties);
/**
 * Leaves `type` at any short text, as the form has already been chosen by it. A member that the
 * form does not name, such as `pattern`, makes the node invalid.
 */
const nodeOf = <const M extends Members>(members: M) => shape({ type: text(1, 32), ...members });
/**
 * A bound that is left out counts as infinite, so one bound alone passes and equal bounds admit a
 * single number.
 */
const numeric = (test: AnyTest) =>
  having(
    nodeOf({ enum: enumOf(test), minimum: optional(isNumber), maximum: optional(isNumber) }),
    ({ minimum = -Infinity, maximum = Infinity }) => minimum <= maximum,
  );

/**
 * One test for each `type`, and each looks at its own node without going deeper. That leaves
 * recursion to the walk, which counts depth and nodes as it goes. Bounds that contradict each
 * other are refused here, for example a `minItems` above `maxItems`, since no value could match
 * them.
 */
const NODE_FORMS: Members = {
  null: nodeOf({}),
  boolean: nodeOf({}),
  number: numeric(isNumber),
  integer: numeric(Number.isSafeInteger),
  string: having(
    nodeOf({ enum: enumOf(text(0, 1024)), minLength: count, maxLength: count, maxUtf8Bytes: count }),
    ({ minLength = 0, maxLength = Infinity }) => minLength <= maxLength,
  ),
  array: having(
    nodeOf({ items: isRecord, minItems: count, maxItems: wholeNumber(0, LIMITS.arrayItems) }),
    ({ minItems = 0, maxItems }) => minItems <= maxItems,
  ),
  object: having(
    nodeOf({
      properties: optional(namedNodes),
      required: optional(distinct(listOf(isMemberName, 0, LIMITS.properties))),
      additional: optional(oneOf(false)),
    }),
    ({ properties = {}, required = [] }) => required.every((name) => Object.hasOwn(properties, name)),
  ),
  taggedUnion: having(nodeOf({ tag: isMemberName, variants: namedNodes }), ({ variants }) => {
    const arms = Object.values(variants);
    // An empty union could never match, so at least one arm is needed. Arms must be objects
    // because the tag is added to them as a member.
    return arms.length > 0 && arms.every((arm) => arm['type'] === 'object');
  }),
  ref: having(
    nodeOf({
      kind: isServiceRefKind,
      delegation: isPluginServiceRefMode,
      lifetime: isPluginServiceRefLifetime,
      handleKind: optional(isPluginLocalId),
      resourceKinds: optional(distinct(listOf(oneOf(...PLUGIN_SERVICE_REF_RESOURCE_KINDS), 1, Infinity))),
    }),
    ({ kind, handleKind, resourceKinds }) =>
      (kind === 'ServiceHandleRef') === (handleKind !== undefined) &&
      (kind === 'ResourceRef') === (resourceKinds !== undefined),
  ),
};

/** A checked, frozen copy. Schemas that pass one `budget` share its nodes. */
export function normalizeServiceSchema(root: unknown, budget = { nodes: LIMITS.nodes as number }): ServiceSchemaNode {
  // Checks a node before its children and builds new nodes on the way down, so the source is never
  // changed.
  function walk(value: unknown, depth: number): ServiceSchemaNode {
    // Comes before the recursion, so a deep source cannot exhaust the stack. Members cost two
    // levels, so records nested in one another sit at 1, 3, 5 and so on, and the 17th, at 33, is
    // refused.
    if (depth > LIMITS.depth) refuseWire('service_wire_depth_exceeded');
    // Counts down across calls that share the budget. With 4096 nodes the last allowed one brings
    // it to 0, and the next is refused.
    if (--budget.nodes < 0) refuseWire('service_wire_nodes_exceeded');
    // The lookup covers own members only, so a type of "constructor" finds no form and is refused
    // like any unknown name.
    if (!isRecord(value) || !ownRow(NODE_FORMS, value['type'])?.(value)) refuseWire('service_wire_schema_invalid');
    // The cast is true for this node alone; its children are still unchecked until `walk` has been
    // through them.
    const node = value as ServiceSchemaNode;
    if (node.type === 'array') return { ...node, items: walk(node.items, depth + 1) };
    if (node.type === 'object') {
      const properties = mapRows(node.properties ?? {}, (member) => walk(member, depth + 2));
      // Drops `additional`, whose only valid value states what is true anyway, fills in an empty
      // list and sorts the names. Files that differ only in these points give the same normal
      // form.
      return { type: 'object', properties, required: (node.required ?? []).toSorted() };
    }
    // Leaves are copied through JSON, so that freezing the result does not freeze arrays that
    // belong to the caller, such as an `enum`.
    if (node.type !== 'taggedUnion') return JSON.parse(JSON.stringify(node));
    // The tag is added after the arm has been walked, so the added member takes nothing from the
    // budget.
    const armOf = (arm: unknown, name: string) => withTag(walk(arm, depth + 2) as ServiceObjectNode, node.tag, name);
    return { ...node, variants: mapRows(node.variants, armOf) };
  }
  return freezeTree(walk(root, 1));
}

/**
 * Without the tag among its members an arm would refuse every value of the union, as an object
 * admits only members it names. For the tag `kind`, arm "a" with a member `n` becomes an object
 * that requires `kind` and `n`, with `kind` limited to "a".
 */
function withTag({ properties, required }: ServiceObjectNode, tag: string, name: string): ServiceObjectNode {
  const declared = ownRow(properties, tag);
  // An arm may declare the tag itself, but only in a way that accepts the arm's own name; that
  // declaration is then replaced by the exact one.
  if (declared && !serviceValueMatches(name, declared)) refuseWire('service_wire_schema_invalid');
  return {
    type: 'object',
    properties: { ...properties, [tag]: { type: 'string', enum: [name] } },
    required: [...new Set([...required, tag])].sort(),
  };
}

/**
 * Both bounds are inclusive, and a bound passed as undefined falls back to infinity.
 */
function isWithin(number: number, min = -Infinity, max = Infinity): boolean {
  return number >= min && number <= max;
}

/** It recurses along the schema: pass only a normalised one. */
export function serviceValueMatches(value: unknown, node: ServiceSchemaNode): boolean {
  // Being in the list is not enough: the type and the bounds below still have to hold for a listed
  // value.
  if ('enum' in node && node.enum && !node.enum.some((member) => member === value)) return false;
  switch (node.type) {
    case 'null':
      return value === null;
    case 'boolean':
      return typeof value === 'boolean';
    case 'number':
      return isNumber(value) && isWithin(value, node.minimum, node.maximum);
    case 'integer':
      return Number.isSafeInteger(value) && isWithin(value as number, node.minimum, node.maximum);
    case 'string':
      // `length` counts UTF-16 units while `maxUtf8Bytes` counts encoded bytes: "é" as a single
      // character has length 1 but takes 2 bytes. The cheap length test runs first.
      if (typeof value !== 'string' || !isWithin(value.length, node.minLength, node.maxLength)) return false;
      return node.maxUtf8Bytes === undefined || utf8TextWithin(value, node.maxUtf8Bytes);
    case 'ref':
      // An answer of the provider's worker names a handle by the worker's own ref.
      return node.kind === 'ServiceHandleRef' ? isPluginServiceHandleRef(value) : isPluginOpaqueRef(value);
    case 'array':
      if (!Array.isArray(value) || !isWithin(value.length, node.minItems, node.maxItems)) return false;
      // The loop also visits holes in a sparse array and sees them as undefined, whereas `every`
      // would skip them and let them pass.
      for (const element of value) if (!serviceValueMatches(element, node.items)) return false;
      return true;
    case 'taggedUnion': {
      // Reads the tag as an own member and looks for an own variant of that name, so a missing tag
      // or an inherited name selects nothing. A single arm is then tried, which keeps the match to
      // one pass.
      const arm = isRecord(value) && ownRow(node.variants, ownRow(value, node.tag));
      return arm ? serviceValueMatches(value, arm) : false;
    }
    case 'object':
      // A required member must be the value's own; one inherited through the prototype does not
      // count.
      if (!isRecord(value) || !node.required.every((name) => Object.hasOwn(value, name))) return false;
      return Object.keys(value).every((name) => {
        // A key without a schema makes the whole value fail, so unknown members are refused and
        // not ignored.
        const member = ownRow(node.properties, name);
        return member !== undefined && serviceValueMatches(value[name], member);
      });
  }
}

/** Throws a type error with a "service_wire_" code for what is no schema. */
export function compileServiceValueSchema(source: unknown): {
  readonly schema: ServiceSchemaNode;
  validate(value: unknown): boolean;
} {
  // No budget is passed, so the schema gets the full number of nodes for itself and shares none
  // with other calls.
  const schema = normalizeServiceSchema(source);
  return Object.freeze({ schema, validate: (value: unknown) => serviceValueMatches(value, schema) });
}
