/** Leases whose work is done in a sandbox, with a copy of its own. Whoever runs those joins here. */
import type { LeaseAnswer, LeaseRecoveryAction, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import type { VisibleReviewPrompt } from '../containment/review/change-review.ts';
import { leaseFailure } from './answers.ts';
import type { LeaseRecord } from './contract.ts';

/** Each runs in the lease's order, on a record with the backend "contained". */
export interface ContainedLeases {
  review(record: LeaseRecord): Promise<LeaseView['review']>;
  /** Takes over the state of the attempt in the sandbox. */
  sync(record: LeaseRecord): Promise<LeaseRecord>;
  apply(
    record: LeaseRecord,
    key: string,
    reviewedDigest: string,
    prompt: VisibleReviewPrompt | null,
  ): Promise<LeaseAnswer<LeaseView>>;
  discard(record: LeaseRecord): Promise<LeaseAnswer<LeaseView>>;
  resolveRecovery(record: LeaseRecord, action: LeaseRecoveryAction): Promise<LeaseAnswer<LeaseView>>;
}

async function refuse(): Promise<LeaseAnswer<LeaseView>> {
  return leaseFailure('agent_native_containment_unavailable', 'no contained route on this machine');
}

/** For a machine that runs nothing in a sandbox. */
export const NO_CONTAINED_LEASES: ContainedLeases = {
  review: async () => null,
  sync: async (record) => record,
  apply: refuse,
  discard: refuse,
  resolveRecovery: refuse,
};
