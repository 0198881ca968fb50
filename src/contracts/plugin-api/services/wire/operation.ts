/** One operation of a contract file: its form there, and its normal form with every default written out. */
import { isPluginServiceOperationName, PLUGIN_SERVICE_CALL_TOTAL_MS } from '../../contracts/service-names.ts';
import { isBoolean, isRecord } from '../../workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  wholeNumber,
} from '../../workers/argument-primitives/shapes.ts';
import { isPluginDelegatedEffect, type PluginDelegatedEffect } from '../delegation-declarations.ts';
import type { RefCounts } from '../reservation.ts';
import { serviceSchemaRefUse } from '../schema-refs.ts';
import { isPluginServiceDeclaredFailureCode } from '../service-error.ts';
import { refuseWire, SERVICE_WIRE_LIMITS as LIMITS } from './limits.ts';
import { delegatedTunnelShape, refCaps, refPolicy, serviceSchemaValueHeight, type ServiceLeg } from './policy.ts';
import { normalizeServiceSchema, type ServiceRefNode, type ServiceSchemaNode } from './schema.ts';

const isByteLimit = wholeNumber(1, LIMITS.valueBytes);
/**
 * The schema is only known to be a record at this point; legOf normalises it and holds it to the
 * rules for events.
 */
const isEvent = shape({
  name: isPluginServiceOperationName,
  schema: isRecord,
  maxBytes: isByteLimit,
  refs: optional(isRecord),
});
/**
 * The form as written in the file, where many members may be left out. Defaults are filled in by
 * normalizeWireOperation, so a new optional member needs its default there too, or a file that
 * writes it out gets another digest.
 */
const isOperation = shape({
  effect: oneOf('read', 'mutating', 'external'),
  request: isRecord,
  response: isRecord,
  events: optional(distinct(listOf(isEvent, 0, LIMITS.events), ({ name }) => name)),
  errors: optional(distinct(listOf(isPluginServiceDeclaredFailureCode, 0, LIMITS.errors))),
  limits: shape({
    requestBytes: isByteLimit,
    responseBytes: isByteLimit,
    requestRefs: optional(isRecord),
    responseRefs: optional(isRecord),
  }),
  timeoutMs: wholeNumber(1, PLUGIN_SERVICE_CALL_TOTAL_MS),
  cancellation: optional(oneOf('none', 'cooperative')),
  idempotency: optional(oneOf('not-applicable', 'optional-key', 'required-key')),
  userGesture: optional(isBoolean),
  delegatedEffect: optional(nullable(isPluginDelegatedEffect)),
});

export interface ServiceWireEvent {
  readonly name: string;
  readonly schema: ServiceSchemaNode;
  readonly maxBytes: number;
  /**
   * Capacities as declared; empty if the event declares none, which is valid only while its schema
   * holds no refs.
   */
  readonly refs: RefCounts;
}

export interface ServiceWireOperation {
  readonly effect: 'read' | 'mutating' | 'external';
  readonly request: ServiceSchemaNode;
  readonly response: ServiceSchemaNode;
  readonly events: readonly ServiceWireEvent[];
  /** The failure codes that the provider may answer with. */
  readonly errors: readonly string[];
  readonly limits: {
    readonly requestBytes: number;
    readonly responseBytes: number;
    /** Declared capacities; `serviceSchemaRefUse` gives the worst case, which is never more. */
    readonly requestRefs: RefCounts;
    readonly responseRefs: RefCounts;
  };
  readonly timeoutMs: number;
  readonly cancellation: 'none' | 'cooperative';
  readonly idempotency: 'not-applicable' | 'optional-key' | 'required-key';
  readonly userGesture: boolean;
  /**
   * Null if the file leaves it out. If set, the effect is not "read" and the request and response
   * have the shape of a tunnel.
   */
  readonly delegatedEffect: PluginDelegatedEffect | null;
  /** The members of the request itself that are roots. Deeper ones are found by walking the schema. */
  readonly rootRefs: readonly {
    readonly argument: 0;
    readonly property: string;
    readonly delegation: ServiceRefNode['delegation'];
  }[];
}

/**
 * Takes the request first, then the response, the rule on delegated effects and finally the
 * events. All of them draw on the caller's `budget`, so it is lower afterwards, and a file with
 * several faults reports the first in this order.
 */
export function normalizeWireOperation(source: unknown, budget: { nodes: number }): ServiceWireOperation {
  if (!isOperation(source)) refuseWire('service_wire_operation_invalid');
  const { effect, limits, events = [], errors = [], delegatedEffect = null } = source;

  // Normalising has to come first, because the height, the policy and the count of refs are
  // defined for normalised schemas only. Without declared capacities a leg may carry no refs.
  function legOf(leg: ServiceLeg, written: unknown, caps: Readonly<Record<string, unknown>> = {}) {
    const schema = normalizeServiceSchema(written, budget);
    // A separate limit from the nesting of the schema's text. Lists nested 13 deep stay well
    // within the 32 levels of a schema, but their values exceed the height of 12.
    if (serviceSchemaValueHeight(schema) > LIMITS.valueHeight) refuseWire('service_wire_depth_exceeded');
    refPolicy(schema, leg, effect);
    refCaps(serviceSchemaRefUse(schema), caps, leg);
    // The cast holds because refCaps has just proved that the keys are known kinds and the numbers
    // are whole. The copy keeps the later freezing away from the caller's object.
    return { schema, refs: { ...caps } as RefCounts };
  }

  const request = legOf('request', source.request, limits.requestRefs);
  const response = legOf('response', source.response, limits.responseRefs);
  // The tunnel's shape is demanded for any delegated effect that is set. The schemas compared are
  // the normalised ones, whose `required` list is always present.
  if (delegatedEffect !== null) {
    if (effect === 'read') refuseWire('service_wire_effect_policy');
    delegatedTunnelShape(request.schema, response.schema);
  }
  // Every default is written out here, which is what makes a file that omits a member equal to one
  // that states the default. Errors are sorted, so their order does not reach the digest; events
  // keep theirs.
  return {
    effect,
    request: request.schema,
    response: response.schema,
    events: events.map(({ name, schema, maxBytes, refs }) => ({ name, maxBytes, ...legOf('event', schema, refs) })),
    errors: errors.toSorted(),
    limits: { ...limits, requestRefs: request.refs, responseRefs: response.refs },
    timeoutMs: source.timeoutMs,
    cancellation: source.cancellation ?? 'none',
    idempotency: source.idempotency ?? 'not-applicable',
    userGesture: source.userGesture ?? false,
    delegatedEffect,
    rootRefs: rootRefsOf(request.schema),
  };
}

/**
 * A request that is not an object gives an empty list, also if it is itself a root ref.
 */
function rootRefsOf(request: ServiceSchemaNode): ServiceWireOperation['rootRefs'] {
  if (request.type !== 'object') return [];
  // Sorted, so that the order of members in the file does not show in the normal form.
  return Object.keys(request.properties)
    .sort()
    .flatMap((property) => {
      const node = request.properties[property];
      // Looks at direct members alone. A root inside a nested record, a list or a union yields no
      // entry here.
      if (node?.type !== 'ref' || node.kind !== 'RootRef') return [];
      return [{ argument: 0 as const, property, delegation: node.delegation }];
    });
}
