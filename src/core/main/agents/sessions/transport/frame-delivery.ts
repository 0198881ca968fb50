/** Hands the events that one frame of the tool made to the session: in order, bounded, and no faster than it takes them. */
import { AI_GATEWAY_SESSION_LIMITS, AI_TASK_GRAPH_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { agentSessionUtf8Bytes, type AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';

export interface SessionFrameDelivery<Frame> {
  emit(event: AgentSessionEvent): void;
  accept(frame: Frame): Promise<boolean>;
  /** While a frame is accepted, or its events are delivered. */
  readonly isBusy: boolean;
}

interface Batch {
  readonly events: AgentSessionEvent[];
  bytes: number;
}

export function createSessionFrameDelivery<Frame>(ports: {
  readonly emit: (event: AgentSessionEvent) => void;
  readonly accept: (frame: Frame) => boolean;
  /** Throws when the session is no longer current. */
  readonly current: () => void;
  readonly ready?: (() => Promise<void> | undefined) | undefined;
}): SessionFrameDelivery<Frame> {
  /** Captured while the protocol takes the frame, and active until its events are delivered. */
  let active: Batch | undefined;

  return {
    get isBusy() {
      return active !== undefined;
    },
    emit(event) {
      if (!active) return ports.emit(event);
      const bytes = active.bytes + agentSessionUtf8Bytes(JSON.stringify(event));
      if (bytes > AI_GATEWAY_SESSION_LIMITS.eventBytes || active.events.length >= AI_TASK_GRAPH_LIMITS.maxNodes)
        throw new Error('agent_session_protocol_failed');
      active.events.push(event);
      active.bytes = bytes;
    },
    async accept(frame) {
      ports.current();
      if (active) throw new Error('agent_session_protocol_failed');
      const batch: Batch = { events: [], bytes: 0 };
      active = batch;
      try {
        const isAccepted = ports.accept(frame);
        // An event that is emitted meanwhile joins the end. From the last one to the end of the batch nothing may wait,
        // or an event could still join it and never be delivered.
        for (const event of batch.events) {
          ports.current();
          const wait = ports.ready?.();
          if (wait) await wait;
          ports.current();
          ports.emit(event);
        }
        return isAccepted;
      } finally {
        active = undefined;
      }
    },
  };
}
