/** Where refs stand in the values of a service. */
import {
  isPluginServiceHandleRef,
  type PluginRef,
  PROVIDER_LOCAL_HANDLE_PREFIX,
} from '#contracts/plugin-api/contracts/refs.ts';
import type { ServiceRefNode, ServiceSchemaNode } from '#contracts/plugin-api/services/wire/schema.ts';

const MAX_SEARCHED_ITEMS = 4096;

/** Rebuilds a value that has passed its schema, with what `visit` answers for each selected ref. */
export function mapServiceRefNodes(
  value: unknown,
  schema: ServiceSchemaNode,
  select: (node: ServiceRefNode) => boolean,
  visit: (node: ServiceRefNode, ref: PluginRef) => unknown,
): unknown {
  const members = value as Readonly<Record<string, unknown>>;
  const rebuild = (inner: unknown, node: ServiceSchemaNode): unknown => mapServiceRefNodes(inner, node, select, visit);
  if (schema.type === 'ref') return select(schema) ? visit(schema, value as PluginRef) : value;
  if (schema.type === 'array') return (value as readonly unknown[]).map((item) => rebuild(item, schema.items));
  if (schema.type === 'taggedUnion') return rebuild(value, schema.variants[members[schema.tag] as string]!);
  if (schema.type !== 'object') return value;
  const present = Object.keys(schema.properties).filter((name) => Object.hasOwn(members, name));
  return Object.fromEntries(present.sort().map((name) => [name, rebuild(members[name], schema.properties[name]!)]));
}

/** For a value that may have passed no schema, so the search is bounded. Each ref is answered once. */
export function localHandlesIn(value: unknown): PluginRef[] {
  const found = new Map<string, PluginRef>();
  const pending = [value];
  for (let visited = 0; pending.length > 0 && visited < MAX_SEARCHED_ITEMS; visited += 1) {
    const item = pending.pop();
    if (typeof item !== 'object' || item === null) continue;
    if (isPluginServiceHandleRef(item) && item.handle.startsWith(PROVIDER_LOCAL_HANDLE_PREFIX)) {
      found.set(`${item.handle}\0${item.revision}`, item);
      continue;
    }
    const inner = Object.values(item);
    if (pending.length + inner.length > MAX_SEARCHED_ITEMS) break;
    pending.push(...inner);
  }
  return [...found.values()];
}

function combined(nodes: Readonly<Record<string, ServiceSchemaNode>>, join: (left: number, right: number) => number) {
  const counts = new Map<string, number>();
  for (const [kind, count] of Object.values(nodes).flatMap((node) => [...wireHandleKindUse(node)])) {
    counts.set(kind, join(counts.get(kind) ?? 0, count));
  }
  return counts;
}

/** The most handles of each kind that a value of this schema can hold. */
export function wireHandleKindUse(schema: ServiceSchemaNode): ReadonlyMap<string, number> {
  if (schema.type === 'ref') return new Map(schema.handleKind === undefined ? [] : [[schema.handleKind, 1]]);
  if (schema.type === 'object') return combined(schema.properties, (left, right) => left + right);
  if (schema.type === 'taggedUnion') return combined(schema.variants, Math.max);
  if (schema.type !== 'array') return new Map();
  return new Map(Array.from(wireHandleKindUse(schema.items), ([kind, count]) => [kind, count * schema.maxItems]));
}
