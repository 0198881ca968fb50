/** What the tool asks the person: permissions and questions, each answered once. */
import { validateAgentQuestionAnswer, type AgentQuestionAnswer } from '#contracts/shared/ai-tasks/questions.ts';
import type { AgentPermissionRow, AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import type { LiveSession, PermissionRequests, SessionPatch } from './contract.ts';
import { agentSessionFailureCode } from './failure-code.ts';
import { openRequestsCancelled, sessionBlockedState } from './live-session.ts';
import { sessionPermissionMeasurement, sessionQuestionMeasurement } from './measurements.ts';

/**
 * Settles what a session has asked, once an answer or a withdrawal arrives. An answer needs a
 * pending row, goes to the one who waits for it, and is then published as a new row status
 * together with the session's next state, before it is measured. A withdrawal only yields the
 * patch and leaves publishing to its caller.
 */
export interface RequestPorts {
  publish(patch: SessionPatch): Promise<void>;
  /** Never fails. */
  measure(make: (observedAt: string) => ExecutionMeasurement): Promise<void>;
}

/** The session goes on when nothing else waits for the person. */
function stateAfter(record: AgentSessionRecord, rows: SessionPatch): SessionPatch {
  // The new rows are laid over the record first, so this is the state after the patch. With a
  // permission and a question open, settling the permission gives "awaiting-input", and settling
  // the question then gives "running". A record that was not blocked keeps the state it has.
  const state = sessionBlockedState({ ...record, ...rows });
  const wasBlocked = sessionBlockedState(record) !== null;
  return { ...rows, ...(wasBlocked && { state: state ?? 'running' }) };
}

/** Null when the request is settled by now. */
export function requestWithdrawn(record: AgentSessionRecord, requestId: string): SessionPatch | null {
  const rows = openRequestsCancelled(record, requestId);
  return Object.keys(rows).length === 0 ? null : stateAfter(record, rows);
}

/** Every call belongs into the session's queue. */
export function createPermissionRequests(
  live: () => LiveSession,
  { publish, measure }: RequestPorts,
): PermissionRequests {
  return {
    // With mustBeOpen false, a request that is unknown or already settled is passed over in
    // silence.
    async answer(requestId, answer, mustBeOpen = true) {
      const { record, transport, binding } = live();
      const row = record?.permissions.find((each) => each.requestId === requestId);
      if (!record || row?.status !== 'pending') {
        if (mustBeOpen) throw new Error('agent_permission_request_stale');
        return;
      }
      // The tool hears the answer before the record changes, so a call that throws leaves the row
      // pending. What comes back, not what was sent, decides the status.
      const received = await transport.permission(requestId, answer);
      const status: AgentPermissionRow['status'] =
        received === null ? 'cancelled' : received === 'deny' ? 'denied' : 'allowed';
      // Read again after the wait, because the record may have been replaced meanwhile and rows
      // from the older one would undo that.
      const { permissions } = live().record!;
      const rows = permissions.map((each) => (each.requestId === requestId ? { ...each, status } : each));
      await publish(stateAfter(live().record!, { permissions: rows }));
      await measure((observedAt) => sessionPermissionMeasurement(binding, requestId, status, observedAt));
      // Thrown last, so the row is already stored as cancelled when the caller learns that its
      // answer came too late.
      if (received === null && mustBeOpen) throw new Error('agent_permission_request_stale');
    },
  };
}

/** Hands the person's answer to whoever asked: the host's own tool, or the agent's. */
export async function answerSessionQuestion(
  { record, binding, asks, transport }: LiveSession,
  answer: AgentQuestionAnswer,
  { publish, measure }: RequestPorts,
): Promise<void> {
  // The answer is not validated yet and may even be null. Without a usable id no row is found, and
  // the row is needed first because its request is what the answer is checked against.
  const requestId = (answer as Partial<AgentQuestionAnswer> | null)?.requestId;
  const row = record?.questions.find(({ request }) => request.requestId === requestId);
  if (!record || row?.status !== 'pending') throw new Error('agent_question_request_stale');
  if (!validateAgentQuestionAnswer(row.request, answer)) throw new Error('agent_question_answer_invalid');
  const settle = async (status: 'answered' | 'cancelled'): Promise<void> => {
    const questions = record.questions.map((each) => (each === row ? { ...row, status } : each));
    await publish(stateAfter(record, { questions }));
  };
  const measured = (status: string): Promise<void> =>
    measure((observedAt) => sessionQuestionMeasurement(binding, answer.requestId, status, observedAt));
  const waiter = asks.get(answer.requestId);
  try {
    // No waiter means the agent's tool asked, so the answer goes through the transport. Any
    // failure other than a missing request leaves the row pending.
    if (!waiter) await transport.question(answer.requestId, answer);
  } catch (error) {
    // The tool has withdrawn its question, which would stay open for ever.
    if (agentSessionFailureCode(error) !== 'agent_question_request_missing') throw error;
    await settle('cancelled');
    await measured('cancelled');
    throw new Error('agent_question_request_stale', { cause: error });
  }
  await settle('answered');
  // The host's own tool goes on only after the answer is in the record; if publishing throws, it
  // keeps waiting.
  waiter?.resolve(answer);
  await measured('answered');
}
