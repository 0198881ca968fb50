/**
 * The language in which a plugin says what a value may hold: a small, closed part of JSON Schema. It has no patterns
 * and no references, so that no schema can make a match slow. An object admits only the members that it names.
 */
import { isBoolean, isNumber, isRecord, isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { listOf, oneOf, text, wholeNumber, type AnyTest, type Members } from '../workers/argument-primitives/shapes.ts';
import { WIRE_FORBIDDEN_KEYS } from '../workers/limits.ts';
import { ownRow } from './own.ts';
import { isPluginRefKind, type PluginRefKind } from './refs.ts';

export const PLUGIN_VALUE_SCHEMA_LIMITS = Object.freeze({
  /** Nesting and size of one schema. The root is at depth 0. */
  depth: 16,
  nodes: 2048,
  /** Members that one object node may name. */
  declaredProperties: 256,
  enumValues: 256,
  /** The ceiling of a list without `maxItems`. */
  arrayItems: 256,
  /** The ceiling of a map without `maxEntries`, and of unnamed members without `maxProperties`. */
  properties: 32,
  /** Values in one matched value, and so the highest ceiling that a schema may declare. */
  valueNodes: 200_000,
});

export const PLUGIN_VALUE_SCHEMA_REF_ANNOTATION = 'x-vorn-ref';
export const PLUGIN_VALUE_SCHEMA_PATH_ANNOTATION = 'x-vorn-workspace-path';
export const PLUGIN_VALUE_SCHEMA_PROPERTY_RE = /^[A-Za-z_][A-Za-z0-9_.-]{0,63}$/;

/** What the object step reads. Builtin service contracts bring nodes of their own. */
export interface ValueObjectNode<Node> {
  readonly properties?: Readonly<Record<string, Node>>;
  readonly required?: readonly string[];
  readonly additional?: Node | false;
  /** Makes the object a map: every member is held to this node. */
  readonly entries?: Node;
  readonly maxEntries?: number;
  readonly maxProperties?: number;
  readonly undefinedIsMissing?: boolean;
}

export interface PluginValueSchema extends ValueObjectNode<PluginValueSchema> {
  /** Only a ref may go without. */
  readonly type?: 'null' | 'boolean' | 'string' | 'number' | 'integer' | 'array' | 'object';
  readonly title?: string;
  readonly description?: string;
  readonly enum?: readonly (string | number)[];
  readonly minLength?: number;
  readonly maxLength?: number;
  readonly minimum?: number;
  readonly maximum?: number;
  readonly items?: PluginValueSchema;
  readonly minItems?: number;
  readonly maxItems?: number;
  /** JSON Schema's way to say what holds here anyway. */
  readonly additionalProperties?: false;
  readonly [PLUGIN_VALUE_SCHEMA_REF_ANNOTATION]?: PluginRefKind;
  readonly [PLUGIN_VALUE_SCHEMA_PATH_ANNOTATION]?: true;
}

const LIMITS = PLUGIN_VALUE_SCHEMA_LIMITS;
const isCount = wholeNumber(0, LIMITS.valueNodes);
const isAnyText = text(0, Number.MAX_SAFE_INTEGER);
const enumOf = (test: AnyTest): AnyTest => listOf(test, 1, LIMITS.enumValues);

const COMMON_KEYWORDS: Members = { type: isAnyText, title: text(0, 256), description: text(0, 4096) };
const REF_KEYWORDS: Members = { type: oneOf('object'), [PLUGIN_VALUE_SCHEMA_REF_ANNOTATION]: isPluginRefKind };
const KEYWORDS_BY_TYPE: Readonly<Record<string, Members>> = {
  null: {},
  boolean: {},
  string: {
    enum: enumOf(isAnyText),
    minLength: isWholeNumber,
    maxLength: isWholeNumber,
    [PLUGIN_VALUE_SCHEMA_PATH_ANNOTATION]: oneOf(true),
  },
  number: { enum: enumOf(isNumber), minimum: isNumber, maximum: isNumber },
  integer: { enum: enumOf(Number.isSafeInteger), minimum: isNumber, maximum: isNumber },
  array: { items: isRecord, minItems: isCount, maxItems: isCount },
  object: {
    properties: (value) => isRecord(value) && Object.keys(value).length <= LIMITS.declaredProperties,
    required: listOf(isAnyText, 0, LIMITS.declaredProperties),
    additional: (value) => value === false || isRecord(value),
    additionalProperties: oneOf(false),
    entries: isRecord,
    maxEntries: isCount,
    maxProperties: isCount,
    undefinedIsMissing: isBoolean,
  },
};
const BOUNDS = [
  ['minLength', 'maxLength'],
  ['minimum', 'maximum'],
  ['minItems', 'maxItems'],
] as const;

/** Null for a schema, else a reason that reads on from the schema's name: "has no known type at $.a". */
export function pluginValueSchemaIssue(schema: unknown): string | null {
  let nodes = 0;
  function walk(node: unknown, path: string, depth: number): string | null {
    if (depth > LIMITS.depth) return `is nested deeper than ${LIMITS.depth}`;
    if (++nodes > LIMITS.nodes) return `holds more than ${LIMITS.nodes} nodes`;
    const fault = isRecord(node) ? (keywordFault(node) ?? relationFault(node)) : 'is not an object';
    if (fault) return `${fault} at ${path}`;
    for (const [step, child] of childrenOf(node as PluginValueSchema)) {
      const issue = walk(child, path + step, depth + 1);
      if (issue) return issue;
    }
    return null;
  }
  return walk(schema, '$', 0);
}

export function isPluginValueSchema(value: unknown): value is PluginValueSchema {
  return pluginValueSchemaIssue(value) === null;
}

export function isPluginValueObjectSchema(value: unknown): value is PluginValueSchema {
  return isPluginValueSchema(value) && value.type === 'object' && !(PLUGIN_VALUE_SCHEMA_REF_ANNOTATION in value);
}

function keywordFault(node: Readonly<Record<string, unknown>>): string | null {
  const keywords = PLUGIN_VALUE_SCHEMA_REF_ANNOTATION in node ? REF_KEYWORDS : ownRow(KEYWORDS_BY_TYPE, node['type']);
  if (!keywords) return 'has no known type';
  for (const [keyword, value] of Object.entries(node)) {
    const test = ownRow(keywords, keyword) ?? ownRow(COMMON_KEYWORDS, keyword);
    if (!test) return `has an unknown keyword ${keyword}`;
    if (!test(value)) return `has an invalid ${keyword}`;
  }
  return null;
}

function relationFault(node: PluginValueSchema): string | null {
  const crossed = BOUNDS.find(([low, high]) => (node[low] ?? -Infinity) > (node[high] ?? Infinity));
  if (crossed) return `has ${crossed[0]} above ${crossed[1]}`;
  if (node.type === 'array' && !node.items) return 'has a list without items';
  if (node.entries && (node.properties || node.required || node.additional)) return 'has entries beside named members';
  if (node.additional && node.additionalProperties === false) return 'both admits and refuses unnamed members';
  const names = Object.keys(node.properties ?? {});
  const badName = names.find((name) => !PLUGIN_VALUE_SCHEMA_PROPERTY_RE.test(name) || WIRE_FORBIDDEN_KEYS.has(name));
  if (badName !== undefined) return `has an invalid member name ${badName}`;
  const unnamed = node.required?.find((name) => !names.includes(name));
  return unnamed === undefined ? null : `requires the unnamed member ${unnamed}`;
}

function childrenOf(node: PluginValueSchema): (readonly [step: string, child: unknown])[] {
  const unnamed = node.entries ?? node.additional;
  return [
    ...Object.entries(node.properties ?? {}).map(([name, child]) => [`.${name}`, child] as const),
    ...(unnamed ? [['.*', unnamed] as const] : []),
    ...(node.items ? [['[]', node.items] as const] : []),
  ];
}
