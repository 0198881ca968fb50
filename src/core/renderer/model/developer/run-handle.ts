import type { Event } from '#core/shared/lifecycle/scoped-event-emitter.ts';

export interface RunHandleSnapshot {
  readonly state: 'starting' | 'running' | 'exited' | 'failed' | 'disposed';
  readonly exitCode: number | null;
  readonly reason?: string;
}

/** What tasks and runs hold of a program in a terminal. */
export interface RunHandle {
  readonly snapshot: () => RunHandleSnapshot;
  readonly onDidChange: Event<RunHandleSnapshot>;
  readonly onDidOutput: Event<string>;
  /** Unless the person has asked for it, it comes without the keyboard, and not in the place of what has that. */
  readonly reveal: (isAsked?: boolean) => boolean;
  readonly stop: () => Promise<RunHandleSnapshot>;
  /** Ends the subscriptions, but not the program. */
  readonly release: () => void;
}

/** Whether a terminal, a task or a run in this state has yet to end. */
export function isUnderWay(state: string): boolean {
  return state === 'starting' || state === 'running';
}
