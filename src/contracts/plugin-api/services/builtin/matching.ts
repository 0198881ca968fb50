/** Holding a value to a builtin schema that has passed `assertBuiltinSchemas`. */
import { ownRow } from '../../contracts/own.ts';
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { enqueueValueObject, type ValueWork } from '../../contracts/value-matching.ts';
import { isNumber } from '../../workers/argument-primitives/primitives.ts';
import {
  applyBuiltinSchemaTransform,
  isBuiltinRecord,
  isOperationResult,
  matchBuiltinValueConstraints,
} from './constraints.ts';
import {
  builtinChildrenOf,
  resolveBuiltinObjectSchema,
  type BuiltinDefinitions,
  type BuiltinSchemaNode,
} from './schema.ts';

/** Definitions may name themselves and values may be cyclic, so a match ends at these. */
const MAX_MATCH_DEPTH = 256;
/**
 * Depth alone does not bound the work, since unions and lists branch at each level; this bounds
 * the total of one match.
 */
const MAX_MATCH_STEPS = 1_000_000;

/**
 * Both caches go by the node object and fit only nodes that no longer change. A flattened node
 * depends on the definitions too, which holds because each compiled contract has its own copy of
 * its nodes, matched with its own definitions. The entries go when the nodes do.
 */
const patterns = new WeakMap<BuiltinSchemaNode, RegExp>();
const flattened = new WeakMap<BuiltinSchemaNode, BuiltinSchemaNode>();

function remembered<Value>(
  cache: WeakMap<BuiltinSchemaNode, Value>,
  node: BuiltinSchemaNode,
  make: () => Value,
): Value {
  if (!cache.has(node)) cache.set(node, make());
  return cache.get(node) as Value;
}

/**
 * Looks through the prototype as well, so an instance whose methods belong to its class passes.
 * With an empty list any record does.
 */
export function hasApiMethods(api: unknown, methods: readonly string[]): boolean {
  return isBuiltinRecord(api) && methods.every((method) => typeof api[method] === 'function');
}

/**
 * Walks value and schema together. `matches` does what holds for every node, `typeMatches` what
 * its type asks, and the callback between them adds one to the depth. The steps are counted for
 * the whole match and start again at 0 for the next.
 */
export function builtinValueMatches(
  root: unknown,
  schema: BuiltinSchemaNode,
  definitions: BuiltinDefinitions,
): boolean {
  let steps = 0;
  function matches(value: unknown, written: BuiltinSchemaNode | undefined, depth: number): boolean {
    // A name without a definition and a spent bound both end as a plain mismatch, not as an error.
    // Since the steps are shared, once they are spent every variant still to be tried fails as
    // well.
    if (!written || depth > MAX_MATCH_DEPTH || ++steps > MAX_MATCH_STEPS) return false;
    // Done before the checks below, so that they see one object schema with its parents worked in.
    const node = written.extends
      ? remembered(flattened, written, () => resolveBuiltinObjectSchema(written, definitions))
      : written;
    if (!matchBuiltinValueConstraints(value, node) || (node.enum && !node.enum.includes(value))) return false;
    return typeMatches(value, node, definitions, (member, below) => matches(member, below, depth + 1));
  }
  return matches(root, schema, 0);
}

function typeMatches(
  value: unknown,
  node: BuiltinSchemaNode,
  definitions: BuiltinDefinitions,
  matches: (value: unknown, node: BuiltinSchemaNode | undefined) => boolean,
): boolean {
  switch (node.type) {
    case 'definition':
      return matches(value, ownRow(definitions, node.name));
    case 'array':
      if (!Array.isArray(value) || value.length < (node.minItems ?? 0)) return false;
      if (value.length > (node.maxItems ?? Infinity)) return false;
      // This loop visits the holes of a sparse array as undefined, which `every` would skip
      // unchecked.
      for (const element of value) if (!matches(element, node.items as BuiltinSchemaNode)) return false;
      return true;
    case 'tuple': {
      // A position may be left out if it admits "undefined", or lies past `minItems`.
      const positions = builtinChildrenOf(node);
      // With `minItems` 1 and two positions, the second may be missing or undefined but the first
      // may not. Without `minItems` no position is excused, so undefined passes only where the
      // schema itself takes it.
      const mayLack = (index: number): boolean => index >= (node.minItems ?? Infinity);
      return (
        Array.isArray(value) &&
        value.length <= positions.length &&
        positions.every((item, index) => (value[index] === undefined && mayLack(index)) || matches(value[index], item))
      );
    }
    case 'union':
      return builtinChildrenOf(node).some((variant) => matches(value, variant));
    case 'intersection':
      return builtinChildrenOf(node).every((variant) => matches(value, variant));
    case 'taggedUnion':
      // The value's own tag picks the one variant to match. A tag that names none yields no
      // schema, which `matches` refuses.
      return (
        isBuiltinRecord(value) && matches(value, ownRow(node.variants as BuiltinDefinitions, ownRow(value, node.tag)))
      );
    case 'object': {
      // The members are queued with their schemas and then matched through the callback, so nested
      // objects count towards the same depth and steps.
      const work: ValueWork<BuiltinSchemaNode> = [];
      if (!isBuiltinRecord(value) || !enqueueValueObject(node, value, work, true)) return false;
      return work.every(([below, member]) => matches(member, below));
    }
    case 'transform': {
      // The schema sees the projection and not the value, so a required member may come from a
      // preset or a default. The value itself stays as it was.
      const projection = applyBuiltinSchemaTransform(value, node);
      return projection.ok && matches(projection.value, node.schema);
    }
    case 'operation-result':
      // A failure is accepted on its form alone. For a success, `value` describes the member,
      // while `successSchema` describes the whole result.
      if (!isOperationResult(value)) return false;
      return (
        !value.ok || (matches(value.value, node.value) && (!node.successSchema || matches(value, node.successSchema)))
      );
    default:
      return leafMatches(value, node);
  }
}

function leafMatches(value: unknown, node: BuiltinSchemaNode): boolean {
  const { type, pattern, minimum = -Infinity, maximum = Infinity } = node;
  switch (type) {
    case 'any':
      return true;
    case 'null':
      return value === null;
    case 'ref':
      return isPluginOpaqueRef(value);
    case 'abort-signal':
      // Judged by its members and not by its class, so a signal from another realm passes too.
      return (
        isBuiltinRecord(value) && typeof value['aborted'] === 'boolean' && hasApiMethods(value, ['addEventListener'])
      );
    case 'api':
      return hasApiMethods(value, node.methods ?? []);
    case 'number':
    case 'integer':
      // Both ends of the range are included. An "integer" must also be one that a number holds
      // exactly, so 2 ** 53 is refused though it is whole.
      return (
        isNumber(value) && (type === 'number' || Number.isSafeInteger(value)) && value >= minimum && value <= maximum
      );
    case 'string':
      if (typeof value !== 'string' || (node.nonBlank && value.trim() === '')) return false;
      return !pattern || remembered(patterns, node, () => new RegExp(pattern, node.patternFlags)).test(value);
    default:
      // The types left over are compared with the answer of `typeof`, so a name that `typeof`
      // cannot give matches nothing.
      return typeof value === type;
  }
}
