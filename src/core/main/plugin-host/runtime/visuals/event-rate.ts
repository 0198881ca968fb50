/** How fast a visual's events pass. No event ever overtakes an older one of its class. */
import { PLUGIN_VISUAL_LATENCY_CLASSES } from '#contracts/plugin-api/views/visuals/limits.ts';
import type { VisualRefusal } from '#contracts/shared/channels/plugins/visuals.ts';
import { VISUAL_SESSION_LIMITS as LIMITS } from './limits.ts';
import { refused } from './refusal.ts';

interface Classed {
  readonly latencyClass: string;
}

export interface VisualRateState<Event extends Classed> {
  /** When events passed within the last second. */
  readonly continuousAt: number[];
  readonly commitAt: number[];
  /** Commit and menu events that wait, the oldest first. */
  readonly queue: Event[];
  /** The latest continuous event that is held back. */
  pending: Event | undefined;
  dropped: number;
}

export type VisualAdmission =
  | { readonly ok: true; readonly status: 'admitted' | 'coalesced' | 'queued'; readonly depth: number }
  | VisualRefusal;

export function createRateState<Event extends Classed>(): VisualRateState<Event> {
  return { continuousAt: [], commitAt: [], queue: [], pending: undefined, dropped: 0 };
}

function spend(times: number[], budget: number, now: number): boolean {
  while (times.length > 0 && times[0]! <= now - 1000) times.shift();
  return times.length < budget && times.push(now) > 0;
}

/** Call `releaseEvents` first. A refusal ends the session: a commit is never dropped in silence. */
export function admitEvent<Event extends Classed>(
  state: VisualRateState<Event>,
  event: Event,
  now: number,
): VisualAdmission {
  const { latencyClass } = event;
  const answer = (status: 'admitted' | 'coalesced' | 'queued') =>
    ({ ok: true, status, depth: state.queue.length }) as const;
  if (!PLUGIN_VISUAL_LATENCY_CLASSES.some((known) => known === latencyClass)) {
    return refused('visual_event_class_unknown', `an event declares one latency class, not ${latencyClass}`);
  }
  if (latencyClass === 'continuous') {
    if (state.pending) state.dropped += 1;
    const hasRoom = spend(state.continuousAt, LIMITS.continuousEventsPerSecond, now);
    state.pending = hasRoom ? undefined : event;
    return answer(hasRoom ? 'admitted' : 'coalesced');
  }
  if (state.queue.length === 0 && spend(state.commitAt, LIMITS.commitEventsPerSecond, now)) return answer('admitted');
  if (state.queue.length >= LIMITS.commitQueue) {
    return refused('visual_event_rate_exceeded', `${LIMITS.commitQueue} commit event(s) are already waiting`);
  }
  state.queue.push(event);
  return answer('queued');
}

/** What may pass by now: the held continuous event, then the waiting ones. */
export function releaseEvents<Event extends Classed>(state: VisualRateState<Event>, now: number): readonly Event[] {
  const released: Event[] = [];
  if (state.pending && spend(state.continuousAt, LIMITS.continuousEventsPerSecond, now)) {
    released.push(state.pending);
    state.pending = undefined;
  }
  while (state.queue.length > 0 && spend(state.commitAt, LIMITS.commitEventsPerSecond, now)) {
    released.push(state.queue.shift()!);
  }
  return Object.freeze(released);
}
