/** The changes that turns of agents made, from the first look at a workspace to the person's last decision on them. */
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { AttemptIdentity, ExpectedGroup } from '../../ledger/bridge/contract.ts';
import type { SessionWorkspace } from '../../workspace/contract.ts';
import { agentSessionFailureCode } from '../host/failure-code.ts';

/** One turn. A review group carries the same seven members. */
export interface TurnIdentity extends AttemptIdentity {
  /** The tool's own id of the session. Null for what a workstream's copy was seen to hold. */
  readonly sessionId: string | null;
  /** Until the tool has named the turn, a made-up one. */
  readonly turnId: string;
}

/**
 * Where a turn works. A workspace with a snapshot keeps all turns' images there; without one each turn gets a copy of
 * its own. "native-direct" can't be compared with anything.
 */
export type TurnWorkspace =
  | (Omit<SessionWorkspace, 'snapshot'> & { readonly snapshot?: SessionWorkspace['snapshot'] })
  | { readonly mode: 'native-direct'; readonly reasonCode?: string };

export type ComparedWorkspace = Exclude<TurnWorkspace, { readonly mode: 'native-direct' }>;

/** A lost race answers false, and changes nothing. */
export interface ReviewLedger {
  read(identity: AttemptIdentity, id: string): AgentReviewGroup | null;
  list(ownerId: string, projectKey: string): readonly AgentReviewGroup[];
  compareAndSwap(identity: AttemptIdentity, expectedRevision: number | null, group: AgentReviewGroup): Promise<boolean>;
  compareAndSwapMany(
    identity: AttemptIdentity,
    expected: readonly ExpectedGroup[],
    groups: readonly AgentReviewGroup[],
  ): Promise<boolean>;
}

/** An error whose message is the code by which it is known everywhere. */
export function reviewError(code: string, cause?: unknown): Error {
  return Object.assign(new Error(code, cause === undefined ? undefined : { cause }), { code });
}

export function turnIdentityOf(source: TurnIdentity): TurnIdentity {
  const { ownerId, projectKey, taskId, attemptId, generation, sessionId, turnId } = source;
  return { ownerId, projectKey, taskId, attemptId, generation, sessionId, turnId };
}

/** Equal exactly when all members of two identities are. */
export function turnKey(identity: TurnIdentity): string {
  return JSON.stringify(Object.values(turnIdentityOf(identity)));
}

const LASTING =
  /^workspace_(?:snapshot_(?!capture_race)|(?:change_limit|free_space_reserve|inode_reserve|generation_limit_exceeded)$)/;

/** Why a project can't be compared, now or in the next turn. A session goes on without. */
export function lastingRefusal(error: unknown): string | null {
  const code = agentSessionFailureCode(error);
  return LASTING.test(code) ? code : null;
}
