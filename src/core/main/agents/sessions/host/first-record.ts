import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { AgentSessionSelection } from '#contracts/shared/ai-tasks/session-models.ts';
import type { AgentSessionBinding } from '../contract.ts';
import { freezeSessionRecord, openRequestsCancelled } from './live-session.ts';

interface FirstRecordFacts {
  readonly isResumed: boolean;
  readonly instanceId: string;
  readonly startedAt: string;
}

/**
 * With what a new attempt begins. Everything that the task's sessions have said and sent stays; a session that goes on
 * also keeps its tool's id, and the prompts that were waiting. One that was on its way when the session ended may have
 * reached the tool, so it keeps that status: the person decides whether it is sent again.
 */
export function firstSessionRecord(
  binding: AgentSessionBinding,
  selection: AgentSessionSelection,
  stored: AgentSessionRecord | null,
  { isResumed, instanceId, startedAt }: FirstRecordFacts,
): AgentSessionRecord {
  const { ownerId, projectKey, taskId, attemptId, generation, windowId } = binding;
  const { providerId, transportVersion, workspace, route, models, efforts } = binding;
  const { lastSeq = 0, readSeq = 0, completedSeq, attachments = [], transcript = [] } = stored ?? {};
  const requests = { permissions: stored?.permissions ?? [], questions: stored?.questions ?? [] };
  return freezeSessionRecord({
    schemaVersion: 1,
    ownerId,
    projectKey,
    taskId,
    attemptId,
    generation,
    windowId,
    instanceId,
    sessionId: isResumed ? (stored?.sessionId ?? null) : null,
    providerId,
    transportVersion,
    workspace,
    ...(route && { route }),
    revision: (stored?.revision ?? 0) + 1,
    state: 'running',
    startedAt,
    selection,
    lastSeq,
    readSeq,
    ...(completedSeq != null && { completedSeq }),
    ...requests,
    ...openRequestsCancelled(requests),
    promptQueue: isResumed ? (stored?.promptQueue ?? []) : [],
    attachments,
    transcript,
    models: [...new Set([...models, selection.model])],
    efforts: [...new Set([...efforts, ...(selection.effort === null ? [] : [selection.effort])])],
  });
}
