/** What the count of refs reads of a service's schema. Nodes of any other type hold none. */
export interface ServiceSchemaRefNode {
  readonly type: string;
  readonly kind?: string;
  readonly items?: ServiceSchemaRefNode;
  readonly maxItems?: number;
  readonly properties?: Readonly<Record<string, ServiceSchemaRefNode>>;
  readonly variants?: Readonly<Record<string, ServiceSchemaRefNode>>;
}

/** The most refs of each kind that one value can carry. It recurses: pass only a schema that has been checked. */
export function serviceSchemaRefUse(root: ServiceSchemaRefNode): Readonly<Record<string, number>> {
  const counts: Record<string, number> = Object.create(null);
  const add = (kind: string, count: number): void => void (counts[kind] = (counts[kind] ?? 0) + count);
  function walk(node: ServiceSchemaRefNode, times: number): void {
    if (times === 0) return;
    if (node.type === 'ref' && node.kind !== undefined) add(node.kind, times);
    if (node.type === 'array' && node.items) walk(node.items, times * (node.maxItems ?? 0));
    if (node.type === 'object') for (const member of Object.values(node.properties ?? {})) walk(member, times);
    if (node.type !== 'taggedUnion') return;
    // A value is one variant, so the variants do not add up.
    const variants = Object.values(node.variants ?? {}).map(serviceSchemaRefUse);
    for (const kind of new Set(variants.flatMap(Object.keys))) {
      add(kind, times * Math.max(...variants.map((variant) => variant[kind] ?? 0)));
    }
  }
  walk(root, 1);
  return Object.freeze(counts);
}
