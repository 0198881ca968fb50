/** Which of a person's agent tasks wait for them, and why. */
import { isRecord, isWholeNumber } from '../records/members.ts';

export const TASK_ATTENTION_REASONS = Object.freeze([
  'awaiting-permission',
  'awaiting-input',
  'review',
  'unread',
  'failed',
  'interrupted',
] as const);
export type TaskAttentionReason = (typeof TASK_ATTENTION_REASONS)[number];

/** What is read of a task; its ledger's record has more. */
export interface AttentionTask {
  readonly id: string;
  readonly kind: string;
  readonly state?: string;
  readonly generation: number;
  /**
   * Used when the options leave their session undefined.
   */
  readonly session?: AttentionSession | null;
}

export interface AttentionSession {
  readonly taskId: string;
  readonly generation: number;
  readonly state: string;
  readonly permissions?: readonly { readonly status: string }[];
  readonly lastSeq?: number;
  readonly completedSeq?: number | null | undefined;
}

export interface TaskAttentionOptions {
  readonly session?: AttentionSession | null;
  readonly readSeq?: number | null;
  readonly reviewCount?: unknown;
  readonly recent?: unknown;
}

export interface TaskAttention {
  readonly taskId: string | null;
  readonly structured: boolean;
  readonly state: string | null;
  readonly pendingPermissions: number;
  readonly unread: boolean;
  readonly reviewCount: number;
  readonly needsAttention: boolean;
  readonly reasons: readonly TaskAttentionReason[];
  readonly hover: {
    readonly state: string | null;
    readonly message: string | null;
    readonly tool: string | null;
    readonly changeCount: number | null;
  };
}

/**
 * In these states no more output is expected, so all of it counts as complete. The type admits
 * null because the state that is looked up may be null.
 */
const OUTCOMES: readonly (string | null)[] = ['exited', 'failed', 'cancelled', 'interrupted'];
const NATIVE = 'native-session';

/** Up to where the session's output is complete. */
function completedSeqOf({ lastSeq = 0, completedSeq }: AttentionSession, state: string | null): number {
  // Goes before completedSeq: a failed session with lastSeq 7 and completedSeq 5 is complete up to
  // 7.
  if (OUTCOMES.includes(state)) return lastSeq;
  // A session in the middle of its first turn gives 0, so its partial output isn't reported as
  // unread.
  return completedSeq ?? (state === 'awaiting-input' ? lastSeq : 0);
}

const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);

export function deriveTaskAttention(
  task: AttentionTask | null | undefined,
  options: TaskAttentionOptions = {},
): TaskAttention {
  // The default replaces only undefined. A caller that passes null says that there is no session,
  // even if the task holds one.
  const { session: given = task?.session ?? null, readSeq = null } = options;
  // A session of an earlier generation tells of a previous run, and its state must not be taken
  // for the present one.
  const isOwn = task && given && given.taskId === task.id && given.generation === task.generation;
  const session = isOwn && task.kind !== NATIVE ? given : null;
  // The session's state wins over the task's. Without a usable session, "failed" or "interrupted"
  // can still come from the task.
  const state = session?.state ?? task?.state ?? null;
  const pendingPermissions = session?.permissions?.filter(({ status }) => status === 'pending').length ?? 0;
  // Without a known read position nothing counts as unread.
  const unread = session !== null && isWholeNumber(readSeq) && completedSeqOf(session, state) > readSeq;
  const reviewCount = isWholeNumber(options.reviewCount, 1) ? options.reviewCount : 0;
  const taskState = task?.state;
  // The order here is the order of the reasons. "awaiting-permission" stands twice, but one entry
  // needs a session and the other needs none, so it is never reported twice. The later one puts
  // "review" first for a task without a session.
  const holds: readonly (readonly [TaskAttentionReason, boolean])[] = [
    ['awaiting-permission', session !== null && (state === 'awaiting-permission' || pendingPermissions > 0)],
    ['awaiting-input', session !== null && state === 'awaiting-input'],
    ['review', reviewCount > 0 || taskState === 'review_required' || taskState === 'ready_to_apply'],
    ['unread', unread],
    ['failed', state === 'failed'],
    ['interrupted', state === 'interrupted' || state === 'recoverable'],
    ['awaiting-permission', session === null && task?.kind !== NATIVE && taskState === 'waiting_permission'],
  ];
  const reasons = Object.freeze(holds.flatMap(([reason, isHeld]) => (isHeld ? [reason] : [])));
  // Without a session the recent activity is dropped, and the hover's message, tool and count
  // become null.
  const recent = session !== null && isRecord(options.recent) ? options.recent : {};
  const { message, tool, changeCount } = recent;
  return Object.freeze({
    taskId: task?.id ?? null,
    structured: session !== null,
    state,
    pendingPermissions,
    unread,
    reviewCount,
    needsAttention: reasons.length > 0,
    reasons,
    hover: Object.freeze({
      state,
      message: textOf(message),
      tool: textOf(tool),
      changeCount: isWholeNumber(changeCount) ? changeCount : null,
    }),
  });
}
