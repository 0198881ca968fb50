/** Room for the largest answer is found before a provider is entered, so that no answer is made and then dropped. */
import { ownRow } from '../contracts/own.ts';
import { pluginValueSchemaRefUse } from '../contracts/value-matching.ts';
import { isRecord, isWholeNumber, membersOf } from '../workers/argument-primitives/primitives.ts';
import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS, type PluginServiceDelegationRefusal } from './delegation.ts';

export type RefCounts = Readonly<Record<string, number>>;

export interface PluginServiceHandleCaps {
  /** Of one consumer from one provider. */
  readonly perPair: number;
  readonly perProvider: number;
  readonly application: number;
}

export const PLUGIN_SERVICE_HANDLE_CAPS: PluginServiceHandleCaps = Object.freeze({
  perPair: 64,
  perProvider: 256,
  application: 1024,
});

/** In one answer or event. Each is a part of what a receiver may hold, so that several calls can run together. */
export const PLUGIN_SERVICE_RESPONSE_REF_CAPS: RefCounts = Object.freeze({
  ResourceRef: 32,
  TextStreamRef: 4,
  RootRef: 8,
  DocumentRef: 32,
  ServiceHandleRef: 16,
});

export interface PluginServiceWorstCase {
  readonly refs: RefCounts;
  readonly bytes: number;
}

/** Held or reserved. What is absent counts 0. */
export interface PluginServiceHeldHandles {
  readonly pair?: number;
  readonly provider?: number;
  readonly application?: number;
}

export interface PluginServiceReservationRequest {
  readonly worstCase?: PluginServiceWorstCase | undefined;
  /** Read only without `worstCase`. */
  readonly operation?: unknown;
  readonly available?: { readonly refs?: RefCounts; readonly bytes?: number };
  readonly handles?: { readonly declared?: unknown; readonly held?: PluginServiceHeldHandles };
}

export interface PluginServiceReservation {
  readonly granted: boolean;
  readonly refusal: PluginServiceDelegationRefusal | null;
  /** The kind of ref that had no room; null for bytes. */
  readonly kind: string | null;
  /** Without handles, which take no children. */
  readonly refs: RefCounts;
  readonly bytes: number;
  readonly handles: number;
}

/** A declaration only lowers a cap. One that is no positive whole number is ignored. */
export function clampPluginServiceHandleCaps(declared?: unknown): PluginServiceHandleCaps {
  const { maxPerConsumer, maxPerProvider } = membersOf(declared);
  const { perPair, perProvider, application } = PLUGIN_SERVICE_HANDLE_CAPS;
  const clamp = (value: unknown, cap: number): number => (isWholeNumber(value, 1, cap) ? value : cap);
  return Object.freeze({
    perPair: clamp(maxPerConsumer, perPair),
    perProvider: clamp(maxPerProvider, perProvider),
    application,
  });
}

export function handleRoomIssue(
  count: number,
  caps: PluginServiceHandleCaps,
  { pair = 0, provider = 0, application = 0 }: PluginServiceHeldHandles = {},
): PluginServiceDelegationRefusal | null {
  const fits =
    pair + count <= caps.perPair && provider + count <= caps.perProvider && application + count <= caps.application;
  return fits ? null : REFUSALS.handleCapacity;
}

/** Of a plugin value schema. For a wire schema count with `serviceSchemaRefUse`. */
export function worstCase(schema: unknown, maxBytes: unknown): PluginServiceWorstCase {
  const refs = Object.fromEntries([...pluginValueSchemaRefUse(schema)].filter(([, count]) => count > 0));
  return Object.freeze({ refs: Object.freeze(refs), bytes: isWholeNumber(maxBytes) ? maxBytes : Infinity });
}

export function pluginServiceResponseWorstCase(operation: unknown): PluginServiceWorstCase {
  const { response, limits } = membersOf(operation);
  return worstCase(response, membersOf(limits)['responseBytes']);
}

function denied(refusal: PluginServiceDelegationRefusal, kind: string | null): PluginServiceReservation {
  return Object.freeze({ granted: false, refusal, kind, refs: Object.freeze({}), bytes: 0, handles: 0 });
}

/** It only reports the room. The caller's ledgers hold what was granted. */
export function reservePluginServiceResponse(request: PluginServiceReservationRequest): PluginServiceReservation {
  const worst: PluginServiceWorstCase = isRecord(request.worstCase)
    ? request.worstCase
    : pluginServiceResponseWorstCase(request.operation);
  const caps = clampPluginServiceHandleCaps(request.handles?.declared);
  const refs: Record<string, number> = {};
  let handles = 0;
  for (const [kind, count] of Object.entries(worst.refs)) {
    const cap = ownRow(PLUGIN_SERVICE_RESPONSE_REF_CAPS, kind);
    if (cap === undefined) return denied(REFUSALS.refNotDelegable, kind);
    if (kind === 'ServiceHandleRef') {
      const issue = count > cap ? REFUSALS.handleCapacity : handleRoomIssue(count, caps, request.handles?.held);
      if (issue) return denied(issue, kind);
      handles = count;
    } else {
      if (count > cap || count > (request.available?.refs?.[kind] ?? 0)) return denied(REFUSALS.refCapacity, kind);
      refs[kind] = count;
    }
  }
  const { bytes } = worst;
  if (bytes > (request.available?.bytes ?? 0)) return denied(REFUSALS.responseTooLarge, null);
  return Object.freeze({ granted: true, refusal: null, kind: null, refs: Object.freeze(refs), bytes, handles });
}

type PluginServiceUse = Partial<Pick<PluginServiceReservation, 'refs' | 'handles' | 'bytes'>>;

export interface PluginServiceSettlement extends Pick<PluginServiceReservation, 'refusal' | 'kind'> {
  /** What was reserved and not used; null with a refusal. */
  readonly released: Required<PluginServiceUse> | null;
}

/** Holds what an answer really used against what was reserved for it. What is absent counts 0. */
export function settlePluginServiceReservation(
  { refs = {}, handles = 0, bytes = 0 }: PluginServiceUse = {},
  minted: PluginServiceUse = {},
): PluginServiceSettlement {
  const [reserved, used] = [new Map(Object.entries(refs)), new Map(Object.entries(minted.refs ?? {}))];
  const refused = (refusal: PluginServiceDelegationRefusal, kind: string | null) =>
    Object.freeze({ released: null, refusal, kind });
  for (const [kind, count] of used) if (count > (reserved.get(kind) ?? 0)) return refused(REFUSALS.refCapacity, kind);
  const left = { handles: handles - (minted.handles ?? 0), bytes: bytes - (minted.bytes ?? 0) };
  if (left.handles < 0) return refused(REFUSALS.handleCapacity, 'ServiceHandleRef');
  if (left.bytes < 0) return refused(REFUSALS.responseTooLarge, null);
  const unused = Array.from(reserved, ([kind, count]) => [kind, count - (used.get(kind) ?? 0)] as const);
  const released = Object.freeze({
    refs: Object.freeze(Object.fromEntries(unused.filter(([, count]) => count > 0))),
    ...left,
  });
  return Object.freeze({ released, refusal: null, kind: null });
}
