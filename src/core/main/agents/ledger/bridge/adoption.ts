import { AsyncLocalStorage } from 'node:async_hooks';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { AttemptIdentity } from './contract.ts';

const adoptions = new AsyncLocalStorage<AttemptIdentity>();

/**
 * Runs the adoption of an action's task into a new workstream. Only within it may a workstream take a task that another
 * plugin owns. Prove before that the attempt is the action's.
 */
export function withActionAdoption<Answer>(proof: AttemptIdentity, adopt: () => Answer): Answer {
  return adoptions.run(proof, adopt);
}

/** Whether the running adoption admits the one task of a new workstream. */
export function admitsAdoption(entry: TaskLedgerRecord, { ownerId, projectKey, taskIds }: AgentWorkstream): boolean {
  const proof = adoptions.getStore();
  const { task, attempts } = entry;
  const { action } = task;
  return (
    proof?.ownerId === ownerId &&
    proof.projectKey === projectKey &&
    proof.taskId === task.id &&
    proof.generation === task.generation &&
    taskIds.length === 1 &&
    task.kind === 'plugin-action' &&
    action?.requirements.route?.workspace === 'isolated' &&
    action.requestedMode === 'diagnose-and-prepare' &&
    attempts.some(({ id, generation }) => id === proof.attemptId && generation === proof.generation)
  );
}
