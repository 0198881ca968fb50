/** The life of a lease: which state may follow which. */
import type { LeaseState } from '#contracts/shared/ai-tasks/leases.ts';

const NEXT: Readonly<Record<LeaseState, readonly LeaseState[]>> = {
  preparing: ['ready', 'discarding'],
  ready: ['running', 'scanning', 'discarding'],
  running: ['scanning', 'discarding'],
  scanning: ['awaiting-review', 'recovery-required'],
  'awaiting-review': ['running', 'applying', 'discarding'],
  applying: ['applied', 'awaiting-review', 'recovery-required'],
  applied: ['closed', 'cleanup-uncertain'],
  discarding: ['discarded', 'recovery-required', 'cleanup-uncertain'],
  discarded: ['closed', 'cleanup-uncertain'],
  'recovery-required': ['awaiting-review', 'applying', 'applied', 'discarding'],
  'cleanup-uncertain': ['closed'],
  closed: [],
};

/** The order decides between paths of one length. None leads back into "preparing". */
const SEARCH_ORDER: readonly LeaseState[] = [
  'ready',
  'running',
  'scanning',
  'awaiting-review',
  'applying',
  'applied',
  'discarding',
  'discarded',
  'recovery-required',
  'cleanup-uncertain',
  'closed',
];

export function isAgentWorkspaceTransition(from: LeaseState, to: LeaseState): boolean {
  return NEXT[from].includes(to);
}

/** The states on the shortest way to another; none when there is no way, or none is needed. */
export function transitionPath(from: LeaseState, to: LeaseState): readonly LeaseState[] {
  if (from === to) return [];
  const seen = new Set([from]);
  const chains: (readonly LeaseState[])[] = [[from]];
  for (const chain of chains) {
    for (const state of SEARCH_ORDER) {
      if (seen.has(state) || !isAgentWorkspaceTransition(chain.at(-1)!, state)) continue;
      const extended = [...chain, state];
      if (state === to) return extended.slice(1);
      seen.add(state);
      chains.push(extended);
    }
  }
  return [];
}

/** What lies in the workspace may still change. */
export function isMutableBeforeScan(state: LeaseState): boolean {
  return state === 'ready' || state === 'running';
}

/** Sessions and tools may read the workspace. */
export function isReadable(state: LeaseState): boolean {
  return isMutableBeforeScan(state) || state === 'awaiting-review';
}

const ENDED: readonly LeaseState[] = ['discarded', 'cleanup-uncertain', 'closed'];

/** Somebody may still work with the lease. */
export function isLiveAgentWorkspaceState(state: LeaseState): boolean {
  return !ENDED.includes(state);
}

/** A sweep leaves the copy alone. It is also the way back of an apply whose journal could not be removed. */
export function keepsGeneration(state: LeaseState): boolean {
  return isLiveAgentWorkspaceState(state) || state === 'cleanup-uncertain';
}

/** Of a copy that has changed since it was scanned. */
export const UNSCANNED = Object.freeze({
  state: 'running',
  changeSet: null,
  rejected: null,
  outcome: null,
  resumeOperation: null,
  apply: null,
});
