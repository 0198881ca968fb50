import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import {
  actionSlotAuthorities,
  viewListenerActionSlots,
} from '#contracts/plugin-api/packages/contributions/commands.ts';
import type { PluginViewEventData } from '#contracts/plugin-api/views/operations/events.ts';
import type { PluginViewEventName } from '#contracts/plugin-api/workers/events.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { isGestureEvent } from '../../api/gesture-events.ts';
import type { WorkerViewHostPorts } from './contract.ts';
import { MAX_PENDING_VIEW_EVENTS, VIEW_EVENT_DEADLINE_MS } from './limits.ts';

/** Of these only the newest matters. */
const CONTINUOUS_EVENTS: ReadonlySet<string> = new Set(['pointermove', 'wheel', 'scroll', 'dragover', 'resize']);

type ViewEventResult = PluginMessage<'view-event-result'>;

export interface ViewEvent {
  readonly viewId: string;
  readonly mountId: string;
  readonly nodeId: number;
  readonly event: PluginViewEventName;
  readonly data: PluginViewEventData;
}

export interface ViewEventOptions {
  readonly actionSlots?: readonly ActionSlotClass[] | undefined;
  /** The plugin's own operation has raised it, so it is no action of the person. */
  readonly isEcho?: boolean;
  readonly bindCall?: ((requestId: string) => void) | undefined;
  /** Called once for an event that went; without a result when none came. */
  readonly answered?: (result: ViewEventResult | undefined) => void;
}

interface Ask {
  readonly viewId: string;
  /** Of a continuous event. */
  readonly stream: string | undefined;
  answered: ViewEventOptions['answered'];
  cancelTimer: CancelTimer;
}

/** Opens a gesture for what is posted next, in this turn. At the ceiling of gestures that goes without one. */
export function beginViewGesture({ actions }: WorkerViewHostPorts, slots?: readonly ActionSlotClass[]): boolean {
  try {
    actions.beginGesture(slots);
    return true;
  } catch {
    actions.endGesture();
    return false;
  }
}

/** The events that a plugin's views have posted and that it has not answered. Each is a dispatch with its own scope. */
export class ViewEventAsks {
  readonly #ports: WorkerViewHostPorts;
  readonly #authorities: readonly string[];
  readonly #asks = new Map<string, Ask>();
  /** By stream, the event that waits for the answer to the one before it. */
  readonly #waiting = new Map<string, ViewEvent>();
  readonly #stopObserving: () => void;
  #count = 0;

  constructor(ports: WorkerViewHostPorts) {
    this.#ports = ports;
    this.#authorities = actionSlotAuthorities(ports.manifest);
    this.#stopObserving = ports.actions.observeDialogWaits((requestId, isWaiting) => {
      const ask = this.#asks.get(requestId);
      ask?.cancelTimer();
      if (ask && !isWaiting) ask.cancelTimer = this.#startDeadline(requestId);
    });
  }

  /** False when the event is dropped. */
  post(event: ViewEvent, options: ViewEventOptions = {}): boolean {
    const stream = CONTINUOUS_EVENTS.has(event.event) ? `${event.viewId} ${event.nodeId} ${event.event}` : undefined;
    if (stream !== undefined && this.#isInFlight(stream)) {
      this.#waiting.set(stream, event);
      return true;
    }
    // Not before another continuous event: two streams would each push the other out at every turn.
    if (stream === undefined) for (const waiting of this.#waiting.keys()) this.#sendWaiting(waiting);
    return this.#send(event, stream, options);
  }

  settle(result: ViewEventResult): void {
    this.#end(result.requestId, result);
  }

  /** A handler that has closed its own view goes on to its end, in its scope; only nobody waits for it. */
  cancel(viewId: string): void {
    for (const [stream, event] of this.#waiting) if (event.viewId === viewId) this.#waiting.delete(stream);
    for (const ask of this.#asks.values()) {
      if (ask.viewId !== viewId) continue;
      ask.answered?.(undefined);
      ask.answered = undefined;
    }
  }

  dispose(): void {
    this.#stopObserving();
    this.#waiting.clear();
    for (const requestId of this.#asks.keys()) this.#end(requestId, undefined);
  }

  #isInFlight(stream: string): boolean {
    return this.#asks.values().some((ask) => ask.stream === stream);
  }

  #sendWaiting(stream: string): void {
    const event = this.#waiting.get(stream);
    this.#waiting.delete(stream);
    if (event) this.#send(event, stream, {});
  }

  #send(event: ViewEvent, stream: string | undefined, options: ViewEventOptions): boolean {
    if (this.#asks.size >= MAX_PENDING_VIEW_EVENTS) return false;
    const ports = this.#ports;
    const { actionSlots, isEcho, bindCall, answered } = options;
    const requestId = `view-event:${++this.#count}`;
    // A visual's page also sends events by itself: only one that brings slots was the person's.
    const isAction = event.event === 'visual' ? Boolean(actionSlots?.length) : isGestureEvent(event.event, event.data);
    const userInitiated =
      isAction && !isEcho && beginViewGesture(ports, viewListenerActionSlots({ actionSlots }, this.#authorities));
    ports.invocations.bind(requestId, { entrypoint: 'view-action', detachable: true, userInitiated });
    this.#asks.set(requestId, { viewId: event.viewId, stream, answered, cancelTimer: this.#startDeadline(requestId) });
    bindCall?.(requestId);
    ports.post({ type: 'view-event', requestId, ...event, deadlineMs: VIEW_EVENT_DEADLINE_MS });
    return true;
  }

  #startDeadline(requestId: string): CancelTimer {
    return this.#ports.clock.after(VIEW_EVENT_DEADLINE_MS, () => {
      this.#ports.retire?.('view-event', requestId);
      this.#end(requestId, undefined);
    });
  }

  #end(requestId: string, result: ViewEventResult | undefined): void {
    const ask = this.#asks.get(requestId);
    if (!ask) return;
    this.#asks.delete(requestId);
    ask.cancelTimer();
    this.#ports.invocations.end(requestId);
    ask.answered?.(result);
    if (ask.stream !== undefined && !this.#isInFlight(ask.stream)) this.#sendWaiting(ask.stream);
  }
}
