/** Small questions about a running session and its record. */
import { SESSION_RECORD_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { AgentSessionSelection } from '#contracts/shared/ai-tasks/session-models.ts';
import { NO_IMAGES } from '../models/selection.ts';
import type { LiveSession, SessionIdentity, SessionImageBinding, SessionPatch } from './contract.ts';

/** A task has one place for a live session, which its next attempt takes over. */
export function sessionKey({ ownerId, projectKey, taskId }: Omit<SessionIdentity, 'attemptId' | 'generation'>): string {
  return JSON.stringify([ownerId, projectKey, taskId]);
}

export function sameSessionAttempt(
  one: Pick<SessionIdentity, 'attemptId' | 'generation'>,
  other: Pick<SessionIdentity, 'attemptId' | 'generation'>,
): boolean {
  return one.attemptId === other.attemptId && one.generation === other.generation;
}

export function sessionReady({ awaitingInput, stopping }: LiveSession): boolean {
  return awaitingInput && stopping === undefined;
}

const isPending = ({ status }: { readonly status: string }): boolean => status === 'pending';

/** The state of a session that waits for the person in the middle of a turn; null when it does not. */
export function sessionBlockedState({
  permissions,
  questions,
}: Pick<AgentSessionRecord, 'permissions' | 'questions'>): AgentSessionRecord['state'] | null {
  if (permissions.some(isPending)) return 'awaiting-permission';
  return questions.some(isPending) ? 'awaiting-input' : null;
}

/** Nobody can answer what the tool no longer waits for: one request, or all. Empty where none of them is open. */
export function openRequestsCancelled(
  { permissions, questions }: Pick<AgentSessionRecord, 'permissions' | 'questions'>,
  requestId?: string,
): SessionPatch {
  const isMeant = (id: string): boolean => requestId === undefined || id === requestId;
  const openPermissions = permissions.filter((row) => isPending(row) && isMeant(row.requestId));
  const openQuestions = questions.filter((row) => isPending(row) && isMeant(row.request.requestId));
  const settled = <Row extends { readonly status: string }>(rows: readonly Row[], open: readonly Row[]): Row[] =>
    rows.map((row) => (open.includes(row) ? { ...row, status: 'cancelled' } : row));
  return {
    ...(openPermissions.length > 0 && { permissions: settled(permissions, openPermissions) }),
    ...(openQuestions.length > 0 && { questions: settled(questions, openQuestions) }),
  };
}

/** The newest rows, and of the older ones those that are still open. */
export function trimmedRequests<Row extends { readonly status: string }>(rows: readonly Row[]): Row[] {
  let excess = rows.length - LIMITS.requests;
  return rows.filter((row) => excess <= 0 || isPending(row) || (excess -= 1) < 0);
}

export function sessionImageBinding(
  { binding, record }: Pick<LiveSession, 'binding' | 'record'>,
  selection: AgentSessionSelection,
): SessionImageBinding {
  const { modelImageCapabilities = {} } = record ?? {};
  const { model } = selection;
  // Under "default" the tool reports what its own choice takes.
  const known = Object.hasOwn(modelImageCapabilities, model) ? modelImageCapabilities[model] : undefined;
  return { ...binding, selection, imageCapabilities: known ?? NO_IMAGES };
}

/** Throws once the session may no longer act, or its model takes other images than before. */
export function sessionImageCurrent(live: LiveSession, captured: SessionImageBinding, current: () => void): () => void {
  const asked = JSON.stringify(captured.imageCapabilities);
  return () => {
    current();
    const { imageCapabilities } = sessionImageBinding(live, captured.selection);
    if (JSON.stringify(imageCapabilities) !== asked) throw new Error('agent_image_provider_unsupported');
  };
}

export function freezeSessionRecord(record: AgentSessionRecord): AgentSessionRecord {
  const freeze = (value: unknown): void => {
    if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return;
    Object.freeze(value);
    for (const member of Object.values(value)) freeze(member);
  };
  freeze(record);
  return record;
}

/** The record after a patch. A member that the patch sets to undefined is gone. */
export function nextSessionRecord(record: AgentSessionRecord, patch: SessionPatch): AgentSessionRecord {
  const members = Object.entries({ ...record, ...patch, revision: record.revision + 1 });
  return freezeSessionRecord(
    Object.fromEntries(members.filter(([, value]) => value !== undefined)) as unknown as AgentSessionRecord,
  );
}
