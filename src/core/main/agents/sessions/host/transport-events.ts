/** Brings what a tool says into its session's queue, no faster than it can be stored. */
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { sessionImageCapabilitiesPatch, sessionModelCataloguePatch } from '../models/selection.ts';
import { routedSessionCatalogue } from '../models/routes.ts';
import { MAX_TEXT_PIECE } from '../providers/limits.ts';
import type { SessionTransportEvents } from '../transport/contract.ts';
import type { LiveSession, SessionHostPorts, SessionPatch } from './contract.ts';
import { agentSessionFailureCode } from './failure-code.ts';
import { MAX_EVENT_BACKLOG } from './limits.ts';
import { requestWithdrawn } from './requests.ts';

export interface TransportEventsHost {
  readonly ports: SessionHostPorts;
  enqueue(live: LiveSession, work: () => Promise<void>): Promise<void>;
  event(live: LiveSession, event: AgentSessionEvent): Promise<void>;
  publish(live: LiveSession, patch: SessionPatch): Promise<void>;
  fail(live: LiveSession, code: string): Promise<void>;
  stopLive(live: LiveSession, reason: string): Promise<void>;
}

/** Two pieces of one text as one; null when they are none. */
function joinedPieces(first: AgentSessionEvent, second: AgentSessionEvent): AgentSessionEvent | null {
  if (first.type !== 'message' && first.type !== 'reasoning') return null;
  if (second.type !== first.type || second.payload.messageId !== first.payload.messageId) return null;
  const text = first.payload.text + second.payload.text;
  const arePieces = first.payload.delta && second.payload.delta && text.length <= MAX_TEXT_PIECE;
  return arePieces ? ({ ...first, payload: { ...first.payload, text } } as AgentSessionEvent) : null;
}

export function sessionTransportEvents(live: () => LiveSession, host: TransportEventsHost): SessionTransportEvents {
  const { report, texts } = host.ports;
  const ignored = (): void => undefined;
  /** The last one in the queue, while nobody has begun to store it. */
  let waiting: { event: AgentSessionEvent } | undefined;

  /** What it knows of its models may change; a wrong report leaves what was known. */
  function patched(patch: () => SessionPatch | null): void {
    const session = live();
    host
      .enqueue(session, async () => {
        const change = session.record && session.stopping === undefined ? patch() : null;
        if (change) await host.publish(session, change);
      })
      .catch((error: unknown) => {
        if (session.stopping === undefined) report(agentSessionFailureCode(error), error);
      });
  }

  return {
    emit(event) {
      const session = live();
      // A disk that is slower than the tool gets fewer and longer pieces, so that the person stays close behind.
      const joined = waiting && joinedPieces(waiting.event, event);
      if (waiting && joined) {
        waiting.event = joined;
        return;
      }
      const queued = (waiting = { event });
      session.backlog += 1;
      host
        .enqueue(session, () => {
          if (waiting === queued) waiting = undefined;
          return host.event(session, queued.event);
        })
        .finally(() => (session.backlog -= 1))
        // An event that is lost would leave a hole in what the person reads.
        .catch((error: unknown) => host.fail(session, agentSessionFailureCode(error)))
        .catch(ignored);
    },
    ready: () => (live().backlog < MAX_EVENT_BACKLOG ? undefined : live().tail),
    degraded(reason) {
      const { record } = live();
      if (record) texts?.degraded(record);
      report('agent_session_event_degraded', new Error(reason));
    },
    modelCatalogue: (catalogue) =>
      patched(() => {
        const { binding, record } = live();
        const shown = binding.route ? routedSessionCatalogue(binding.route, catalogue) : catalogue;
        return sessionModelCataloguePatch(record!, shown);
      }),
    permissionCatalogue: (catalogue) =>
      patched(() => ({ permissionCatalogue: catalogue ?? undefined }) as SessionPatch),
    imageCapabilities: (models) => patched(() => sessionImageCapabilitiesPatch(live().record!, models)),
    withdrawn: (requestId) => patched(() => requestWithdrawn(live().record!, requestId)),
    failed: (code) => void host.fail(live(), code).catch(ignored),
    exited() {
      const session = live();
      // Its last words are still being stored.
      void session.tail
        .then(() => host.stopLive(session, 'transport-exit'))
        .catch((error: unknown) => report('agent_session_stop_failed', error));
    },
  };
}
