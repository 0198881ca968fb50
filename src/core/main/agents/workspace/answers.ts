import type { LeaseAnswer, LeaseFailure, LeaseState } from '#contracts/shared/ai-tasks/leases.ts';

export const INVALID_LEASE = 'invalid_agent_workspace_lease_ref';

const LEASE_ID = /^wl-[0-9a-f]{32}$/;

export function isLeaseId(value: unknown): value is string {
  return typeof value === 'string' && LEASE_ID.test(value);
}

export function leaseSuccess<Value>(value: Value): LeaseAnswer<Value> {
  return Object.freeze({ ok: true, value });
}

export function leaseFailure(code: string, detail: string): LeaseFailure {
  return Object.freeze({ ok: false, code, detail });
}

/** Also the answer about leases of others: none learns that they exist. */
export const NO_SUCH_LEASE = leaseFailure(INVALID_LEASE, 'no such lease');

export function wrongState(state: LeaseState): LeaseFailure {
  return leaseFailure('workspace_lease_state', `the lease is ${state}`);
}

export const GENERATION_GONE = leaseFailure('workspace_snapshot_failed', 'the snapshot generation is gone');

/** A refusal within an operation on a lease, which becomes its answer. */
export class LeaseRefusal extends Error {
  readonly code: string;

  constructor({ code, detail }: { readonly code: string; readonly detail: string }) {
    super(detail);
    this.code = code;
  }
}

export function refuseLease(code: string, detail: string): never {
  throw new LeaseRefusal({ code, detail });
}

/** An error whose message is the code, for operations that throw what they refuse. */
export function leaseError(code: string): Error {
  return Object.assign(new Error(code), { code });
}

export class LeaseTransitionError extends Error {
  readonly from: LeaseState;
  readonly to: LeaseState;

  constructor(from: LeaseState, to: LeaseState) {
    super(`a lease that is ${from} can not become ${to}`);
    this.from = from;
    this.to = to;
  }
}
