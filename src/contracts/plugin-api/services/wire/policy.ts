/** Which refs a schema may carry, on which leg of a call and how many. Pass only normalised schemas. */
import { ownRow } from '../../contracts/own.ts';
import { isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { PLUGIN_SERVICE_RESPONSE_REF_CAPS, type RefCounts } from '../reservation.ts';
import { serviceSchemaRefUse } from '../schema-refs.ts';
import { refuseWire, SERVICE_WIRE_LIMITS } from './limits.ts';
import { isServiceRefKind, type ServiceRefNode, type ServiceSchemaNode } from './schema.ts';

/**
 * The leg decides which lifetimes are allowed and whether the caps on what a provider sends back
 * apply.
 */
export type ServiceLeg = 'request' | 'response' | 'event';

/**
 * A ref must state a lifetime that its leg lists. A ref for "call" is thus refused in an event,
 * and one for "receiver-scope" is refused in a request.
 */
const LIFETIMES: Readonly<Record<ServiceLeg, readonly string[]>> = {
  request: ['call'],
  response: ['call', 'receiver-scope'],
  event: ['event', 'subscription'],
};
/** Their content never changes and may be read any number of times. */
const SAFE_RESOURCE_KINDS = ['file-snapshot', 'package-asset'];
/**
 * The types are compared by name, so `remotePort` declared as "integer" does not satisfy "number".
 */
const TUNNEL_SELECTOR = { connectionId: 'string', remoteHost: 'string', remotePort: 'number' };

/**
 * Gives an empty list for a leaf. A new kind of node with children has to be added here, or the
 * ref checks and the height will not look inside it.
 */
function childrenOf(node: ServiceSchemaNode): readonly ServiceSchemaNode[] {
  if (node.type === 'array') return [node.items];
  if (node.type === 'object') return Object.values(node.properties);
  return node.type === 'taggedUnion' ? Object.values(node.variants) : [];
}

/**
 * Keeps duplicates and goes through all arms of a union. It is meant for rules that each ref must
 * meet, not for counting how many a value can hold.
 */
function refNodesOf(node: ServiceSchemaNode): ServiceRefNode[] {
  return node.type === 'ref' ? [node] : childrenOf(node).flatMap(refNodesOf);
}

/**
 * Collects the distinct kinds of handle that occur anywhere in the schema, whichever arm or member
 * they are in.
 */
export function handleKinds(node: ServiceSchemaNode): Set<string> {
  return new Set(refNodesOf(node).flatMap((ref) => (ref.kind === 'ServiceHandleRef' ? (ref.handleKind ?? []) : [])));
}

/** Whether one value may be handed to several providers at once. */
export function allSafeSchema(node: ServiceSchemaNode): boolean {
  // A schema without refs passes. A ref that admits several kinds passes only if each is in the
  // list, so "file-snapshot" together with "generated" fails.
  return refNodesOf(node).every(
    ({ kind, delegation, resourceKinds = [] }) =>
      kind === 'ResourceRef' &&
      delegation === 'read' &&
      resourceKinds.every((name) => SAFE_RESOURCE_KINDS.includes(name)),
  );
}

/** How many lists and records deep a value can be. */
export function serviceSchemaValueHeight(node: ServiceSchemaNode): number {
  // A ref travels as a small record, such as a handle and a revision, so it takes up one level
  // although it has no child nodes.
  if (node.type === 'ref') return 1;
  const heights = childrenOf(node).map(serviceSchemaValueHeight);
  // Leaves count 0, and so does a list that must be empty, whatever its items are. The first test
  // also keeps `Math.max` from being called without arguments, which would give -Infinity.
  if (heights.length === 0 || (node.type === 'array' && node.maxItems === 0)) return 0;
  // A list of records of strings has height 2: the string 0, the record 1, the list 2. A union
  // adds nothing because its arm is already the record.
  return Math.max(...heights) + (node.type === 'taggedUnion' ? 0 : 1);
}

/** The tunnel's selector is read from the request, and its one handle is what closes it. */
export function delegatedTunnelShape(request: ServiceSchemaNode, response: ServiceSchemaNode): void {
  // The three members must be declared with these types and also be required, as an optional one
  // could be missing from a request. Further members are allowed.
  const selects =
    request.type === 'object' &&
    Object.entries(TUNNEL_SELECTOR).every(
      ([name, type]) => ownRow(request.properties, name)?.type === type && request.required.includes(name),
    );
  // Counts the worst case. Two arms with one handle each still count 1, while a list of up to two
  // handles counts 2 and is refused.
  if (!selects || serviceSchemaRefUse(response)['ServiceHandleRef'] !== 1) refuseWire('service_wire_effect_policy');
}

export function refPolicy(node: ServiceSchemaNode, leg: ServiceLeg, effect: string): void {
  const mayWrite = effect === 'mutating' || effect === 'external';
  // A ref has to meet three conditions: a lifetime of this leg, write access only under an effect
  // that may change something, and for a handle no more than its identity.
  const isAllowed = ({ kind, delegation, lifetime }: ServiceRefNode): boolean =>
    LIFETIMES[leg].includes(lifetime) &&
    (delegation !== 'write' || mayWrite) &&
    (kind !== 'ServiceHandleRef' || delegation === 'identity-only');
  if (!refNodesOf(node).every(isAllowed)) refuseWire('service_wire_ref_policy');
}

/**
 * `refs` is the worst case worked out from the schema and `caps` is what the file declares. Both
 * are tested, as either can be wrong alone.
 */
export function refCaps(refs: RefCounts, caps: Readonly<Record<string, unknown>>, leg: ServiceLeg): void {
  const { refs: max } = SERVICE_WIRE_LIMITS;
  // The declared capacity must lie between the worst case and 1024: for 16 roots, 15 is refused
  // and 16 passes. A kind without a declared capacity fails too. Outside a request the count must
  // also fit the fixed caps for responses, where an unlisted kind counts as 0.
  const covered = Object.entries(refs).every(
    ([kind, count]) =>
      isWholeNumber(ownRow(caps, kind), count, max) &&
      (leg === 'request' || count <= (ownRow(PLUGIN_SERVICE_RESPONSE_REF_CAPS, kind) ?? 0)),
  );
  // A capacity may name a kind that the schema does not use, but it must be a known kind and
  // within the range.
  const wellFormed = Object.entries(caps).every(([kind, cap]) => isServiceRefKind(kind) && isWholeNumber(cap, 0, max));
  if (!covered || !wellFormed) refuseWire('service_wire_ref_capacity');
}
