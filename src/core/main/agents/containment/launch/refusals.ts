/*
 * Builds the refusals of a launch, all through one function that copies and freezes the concerns.
 * The code tells the cases apart: the launch asked too much, the machine can't contain it, or a
 * running sandbox proved open. Only the last carries a key, by which the quarantine recognises the
 * same launch later.
 */
import { CONTAINMENT_CONCERNS, type ContainmentConcern } from '../../../platform/containment/concerns.ts';
import type {
  ContainedLaunchPlan,
  ContainedLaunchRequest,
  ContainmentRefusal,
  ContainmentRefusalCode,
  ContainmentTuple,
} from '../../../platform/containment/contract.ts';

function refuse(
  code: ContainmentRefusalCode,
  detail: string,
  concerns: readonly ContainmentConcern[],
): ContainmentRefusal {
  return Object.freeze({ ok: false, code, detail, concerns: Object.freeze([...concerns]) });
}

/** The launch asks for what it may not have. */
export function denyLaunch(detail: string, ...concerns: readonly ContainmentConcern[]): ContainmentRefusal {
  return refuse('agent_containment_denied', detail, concerns);
}

/** This machine can't contain the launch. */
export function containmentUnavailable(
  detail: string,
  concerns: readonly ContainmentConcern[] = [],
): ContainmentRefusal {
  return refuse('agent_native_containment_unavailable', detail, concerns);
}

export function containmentTuple(
  { backendId, profileDigest }: Pick<ContainedLaunchPlan, 'backendId' | 'profileDigest'>,
  { osBuild, runtimeId, operationId }: Pick<ContainedLaunchRequest, 'osBuild' | 'runtimeId' | 'operationId'>,
): ContainmentTuple {
  // A launch matches a quarantine entry only if all five members agree, so another system build or
  // a changed profile makes a new key.
  return Object.freeze({ backendId, osBuild, runtimeId, operationId, profileDigest });
}

/** A running sandbox was found open. */
export function containmentIntegrityFailure(
  plan: Pick<ContainedLaunchPlan, 'backendId' | 'profileDigest'>,
  request: Pick<ContainedLaunchRequest, 'osBuild' | 'runtimeId' | 'operationId'>,
  observation: { readonly kind: string; readonly detail: string },
): ContainmentRefusal {
  const detail = `${observation.kind}: ${observation.detail}`;
  // An open sandbox leaves no concern to be relied on, so all of them are named, not only the one
  // observed.
  const refusal = refuse('agent_containment_integrity_failure', detail, CONTAINMENT_CONCERNS);
  return Object.freeze({ ...refusal, key: containmentTuple(plan, request) });
}
