/** What content work may take of the whole process: memory, and one job at a time on the host's thread. */
import { AgentTaskContentError } from '#contracts/shared/ai-tasks/content.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { checkContent, type ContentCurrency } from './currency.ts';
import { MAX_WAITING_JOBS, WORKING_BYTES } from './limits.ts';

/** Gives back what was taken. Only the first call counts. */
export type ContentRelease = () => void;

const exceeded = (): Error => new AgentTaskContentError('task_content_quota_exceeded');

let reserved = 0;

function once(work: () => void): ContentRelease {
  let isDone = false;
  return () => {
    if (isDone) return;
    isDone = true;
    work();
  };
}

/** Reserves memory for bytes that are about to be held. */
export function retainContentWorkingBytes(bytes: number): ContentRelease {
  if (!isWholeNumber(bytes, 0, WORKING_BYTES - reserved)) throw exceeded();
  reserved += bytes;
  return once(() => {
    reserved -= bytes;
  });
}

interface Waiter {
  readonly enter: () => void;
  isRefused: boolean;
}

let isBusy = false;
const waiting: Waiter[] = [];

function startNext(): void {
  while (!isBusy) {
    const next = waiting.shift();
    if (!next) return;
    if (!next.isRefused) next.enter();
  }
}

/** Waits for the turn to work on large content. `deadlineAt` is in milliseconds since the epoch. */
export async function acquireContentCpu(current: ContentCurrency, deadlineAt: number): Promise<ContentRelease> {
  if (isBusy && waiting.length >= MAX_WAITING_JOBS) throw exceeded();
  const { signal } = current;
  const turn = Promise.withResolvers<ContentRelease>();
  const settle = (): void => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  };
  const refuse = (error: unknown): void => {
    waiter.isRefused = true;
    const place = waiting.indexOf(waiter);
    if (place >= 0) waiting.splice(place, 1);
    settle();
    turn.reject(error);
    startNext();
  };
  const abort = (): void => refuse(signal?.reason);
  const waiter: Waiter = {
    isRefused: false,
    enter() {
      isBusy = true;
      const leave = once(() => {
        isBusy = false;
        startNext();
      });
      try {
        checkContent(current);
        if (Date.now() >= deadlineAt) throw exceeded();
      } catch (error) {
        isBusy = false;
        refuse(error);
        return;
      }
      settle();
      turn.resolve(leave);
    },
  };
  const timer = setTimeout(() => refuse(exceeded()), Math.max(0, deadlineAt - Date.now()));
  signal?.addEventListener('abort', abort, { once: true });
  if (signal?.aborted) abort();
  else if (!isBusy && waiting.length === 0) waiter.enter();
  else waiting.push(waiter);
  return await turn.promise;
}
