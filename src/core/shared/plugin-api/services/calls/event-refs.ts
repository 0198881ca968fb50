/** An event's refs, on their way from its provider to one consumer. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { ServiceRefNode, ServiceSchemaNode } from '#contracts/plugin-api/services/wire/schema.ts';
import type { ChildSlots, DelegatedRefKind } from '../holdings/child-ledger.ts';
import { deriveServiceRefChildren, type ServiceRefChildPort, type ServiceRefChildSet } from '../holdings/children.ts';
import type { PluginServiceHandles } from '../holdings/handles.ts';
import { mapServiceRefNodes } from '../holdings/wire-refs.ts';

export interface EventRefParties {
  /** Principals. */
  readonly source: string;
  /**
   * Children are derived from `source` for this principal.
   */
  readonly receiver: string;
  /** The key of the provider's binding. */
  readonly provider: string;
  /** The consumer's. */
  readonly handles: Pick<PluginServiceHandles, 'consumerRefFor'>;
  /**
   * Makes the children and closes them again.
   */
  readonly refs: ServiceRefChildPort;
  readonly slots: ChildSlots;
}

/**
 * Splits the refs in two: a handle is looked up among those the consumer has, while the other
 * kinds need a new child each.
 */
function isDelegated(node: ServiceRefNode): node is ServiceRefNode & { readonly kind: DelegatedRefKind } {
  return node.kind !== 'ServiceHandleRef';
}

/** The event with the consumer's own handles, and with children of all else. */
export async function eventForConsumer(
  value: unknown,
  schema: ServiceSchemaNode,
  { source, receiver, provider, handles, refs: port, slots }: EventRefParties,
  into: ServiceRefChildSet,
): Promise<unknown> {
  // Handles go first, so that the later walks run over a value that already has the consumer's
  // own.
  const isHandle = (node: ServiceRefNode): boolean => !isDelegated(node);
  const known = mapServiceRefNodes(value, schema, isHandle, (node, local) =>
    handles.consumerRefFor(local, { provider, kind: node.handleKind! }),
  );
  // This walk only collects and gives each ref back unchanged, so that all children can be derived
  // in one batch.
  const sites: [ServiceRefNode & { readonly kind: DelegatedRefKind }, PluginRef][] = [];
  mapServiceRefNodes(known, schema, isDelegated, (node, ref) => {
    if (isDelegated(node)) sites.push([node, ref]);
    return ref;
  });
  const children = await deriveServiceRefChildren({ sites, source, receiver, port, slots, into });
  // Children are matched to their places by order alone: with sites A and B, the first `shift`
  // fills A and the second B. Both walks must therefore use the same value, schema and filter.
  return mapServiceRefNodes(known, schema, isDelegated, () => children.shift());
}
