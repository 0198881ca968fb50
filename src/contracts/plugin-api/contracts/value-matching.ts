/** Holding a value to a value schema, and counting the refs that a schema admits before there is a value. */
import { isNumber, isRecord } from '../workers/argument-primitives/primitives.ts';
import { ownRow } from './own.ts';
import { isPluginOpaqueRef, type PluginRefKind } from './refs.ts';
import {
  isPluginValueSchema,
  PLUGIN_VALUE_SCHEMA_LIMITS as LIMITS,
  PLUGIN_VALUE_SCHEMA_REF_ANNOTATION,
  type PluginValueSchema,
  type ValueObjectNode,
} from './value-schema.ts';

/** What is left to match. The walk keeps a list, so that no value can exhaust the stack. */
export type ValueWork<Node> = [node: Node, value: unknown][];

/** Builtin contracts describe objects with methods, which may be inherited. */
export interface BuiltinObjectFlags {
  readonly requiredOwn?: boolean;
  readonly lookupProperties?: boolean;
}

/** False also when `schema` is no value schema. */
export function pluginValueMatches(value: unknown, schema: unknown): boolean {
  if (!isPluginValueSchema(schema)) return false;
  const work: ValueWork<PluginValueSchema> = [[schema, value]];
  let matched = 0;
  for (let pair = work.pop(); pair; pair = work.pop()) {
    if (!matchesNode(pair[0], pair[1], work) || ++matched + work.length > LIMITS.valueNodes) return false;
  }
  return true;
}

function matchesNode(node: PluginValueSchema, value: unknown, work: ValueWork<PluginValueSchema>): boolean {
  if (node[PLUGIN_VALUE_SCHEMA_REF_ANNOTATION]) return isPluginOpaqueRef(value);
  if (node.enum && !node.enum.some((member) => member === value)) return false;
  switch (node.type) {
    case 'string':
      return typeof value === 'string' && isWithin(value.length, node.minLength, node.maxLength);
    case 'number':
      return isNumber(value) && isWithin(value, node.minimum, node.maximum);
    case 'integer':
      return isNumber(value) && Number.isSafeInteger(value) && isWithin(value, node.minimum, node.maximum);
    case 'boolean':
      return typeof value === 'boolean';
    case 'null':
      return value === null;
    case 'array':
      if (!Array.isArray(value) || !node.items) return false;
      if (!isWithin(value.length, node.minItems, node.maxItems ?? LIMITS.arrayItems)) return false;
      for (const element of value) work.push([node.items, element]);
      return true;
    default:
      return isRecord(value) && unnamedMembersFit(node, value) && enqueueValueObject(node, value, work);
  }
}

function isWithin(number: number, min = -Infinity, max = Infinity): boolean {
  return number >= min && number <= max;
}

/** Without a ceiling on them, no count of refs would be a worst case. */
function unnamedMembersFit(node: PluginValueSchema, value: object): boolean {
  if (!node.additional || node.maxProperties !== undefined) return true;
  return Object.keys(value).filter((name) => !ownRow(node.properties ?? {}, name)).length <= LIMITS.properties;
}

/** Decides a record against an object node and queues its members. It never looks inside them. */
export function enqueueValueObject<Node>(
  node: ValueObjectNode<Node> & BuiltinObjectFlags,
  item: Readonly<Record<string, unknown>>,
  work: ValueWork<Node>,
  builtin = false,
): boolean {
  const names = Object.keys(item);
  if (names.length > (node.maxProperties ?? Infinity)) return false;
  if (node.entries) {
    if (names.length > (node.maxEntries ?? (builtin ? Infinity : LIMITS.properties))) return false;
    for (const name of names) work.push([node.entries, item[name]]);
    return true;
  }

  const { properties = {}, required = [] } = node;
  const mayInherit = builtin && node.requiredOwn === false;
  const isAbsent = (name: string): boolean => node.undefinedIsMissing === true && item[name] === undefined;
  if (required.some((name) => (!mayInherit && !Object.hasOwn(item, name)) || isAbsent(name))) return false;

  const lookedUp = builtin && node.lookupProperties ? Object.keys(properties) : [];
  for (const name of [...required, ...lookedUp.filter((name) => name in item && !required.includes(name))]) {
    if (Object.hasOwn(item, name)) continue;
    const declared = ownRow(properties, name);
    if (declared) work.push([declared, item[name]]);
  }

  for (const name of names) {
    const declared = ownRow(properties, name);
    if (declared && isAbsent(name)) continue;
    const member = declared ?? node.additional;
    if (!member) return false;
    work.push([member, item[name]]);
  }
  return true;
}

/** The most refs of each kind that a value of this schema can carry. What is no value schema admits no value. */
export function pluginValueSchemaRefUse(schema: unknown): Map<PluginRefKind, number> {
  const counts = new Map<PluginRefKind, number>();
  function walk(node: PluginValueSchema | false | undefined, times: number): void {
    if (!node || times === 0) return;
    const kind = node[PLUGIN_VALUE_SCHEMA_REF_ANNOTATION];
    if (kind) counts.set(kind, (counts.get(kind) ?? 0) + times);
    walk(node.items, times * (node.maxItems ?? LIMITS.arrayItems));
    walk(node.entries, times * (node.maxEntries ?? LIMITS.properties));
    for (const member of Object.values(node.properties ?? {})) walk(member, times);
    walk(node.additional, times * (node.maxProperties ?? LIMITS.properties));
  }
  if (isPluginValueSchema(schema)) walk(schema, 1);
  return counts;
}
