import type { AttemptIdentity } from '../../ledger/bridge/contract.ts';

const queued = new Map<string, Promise<unknown>>();

/** Runs the work after all earlier review work of the same task, however that ended. */
export function withSessionReviewLock<Result>(
  { ownerId, projectKey, taskId }: Pick<AttemptIdentity, 'ownerId' | 'projectKey' | 'taskId'>,
  work: () => Promise<Result>,
): Promise<Result> {
  const key = JSON.stringify([ownerId, projectKey, taskId]);
  const run = (queued.get(key) ?? Promise.resolve()).then(work, work);
  queued.set(key, run);
  const settle = (): void => {
    if (queued.get(key) === run) queued.delete(key);
  };
  run.then(settle, settle);
  return run;
}
