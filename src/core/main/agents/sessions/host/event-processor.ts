/** How what a tool says becomes part of its session: stored once, in order, and then acted upon. */
import type { AgentPermissionRow, AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { taskContentNamespace } from '../../content/namespace.ts';
import { collectMessage } from '../search/transcript-messages.ts';
import type { LiveSession, ProcessSessionEvent, SessionEventPorts, SessionPatch } from './contract.ts';
import { agentSessionFailureCode } from './failure-code.ts';
import { openRequestsCancelled, trimmedRequests } from './live-session.ts';
import { sessionPermissionMeasurement, sessionQuestionMeasurement, sessionUsageMeasurements } from './measurements.ts';
import { agentPermissionRequestSensitive } from './sensitive-requests.ts';

type Of<Type extends AgentSessionEvent['type']> = Extract<AgentSessionEvent, { type: Type }>;

export function isSessionText({ type }: AgentSessionEvent): boolean {
  return type === 'message' || type === 'reasoning';
}

export function sessionNamespace({ ownerId, taskId, projectKey }: LiveSession['binding']): string {
  return taskContentNamespace(ownerId, taskId, projectKey);
}

/** What the event changes of the record beside its transcript. */
function recordPatch(record: AgentSessionRecord, event: AgentSessionEvent, ports: SessionEventPorts): SessionPatch {
  switch (event.type) {
    case 'session-identity':
      return { sessionId: event.payload.sessionId };
    case 'turn-start':
      return { state: 'running' };
    case 'turn-end':
      return {
        completedSeq: event.seq,
        state: event.payload.awaitingInput ? 'awaiting-input' : 'running',
        ...openRequestsCancelled(record),
      };
    case 'permission-request': {
      const others = record.permissions.filter(({ requestId }) => requestId !== event.payload.requestId);
      return blocking(record, { permissions: trimmedRequests([...others, permissionRow(event)]) }, ports);
    }
    case 'question-request': {
      const others = record.questions.filter(({ request }) => request.requestId !== event.payload.requestId);
      const row = { request: event.payload, eventId: event.eventId, status: 'pending' } as const;
      return blocking(record, { questions: trimmedRequests([...others, row]) }, ports);
    }
    default:
      return {};
  }
}

function blocking(record: AgentSessionRecord, rows: SessionPatch, { state }: SessionEventPorts): SessionPatch {
  return { ...rows, state: state({ ...record, ...rows }) ?? record.state };
}

function permissionRow({ eventId, payload }: Of<'permission-request'>): AgentPermissionRow {
  const { requestId, toolName, argumentsText, redacted } = payload;
  const isSensitive = redacted === true || agentPermissionRequestSensitive(argumentsText);
  return { requestId, eventId, toolName, status: 'pending', ...(isSensitive && { sensitive: true }) };
}

/** A tool that repeats an open request asks nothing new. Once it is settled, the tool may use its id again. */
function isRepeated({ permissions, questions }: AgentSessionRecord, { type, payload }: AgentSessionEvent): boolean {
  if (type === 'permission-request')
    return permissions.some(({ requestId, status }) => requestId === payload.requestId && status === 'pending');
  if (type !== 'question-request') return false;
  return questions.some(({ request, status }) => request.requestId === payload.requestId && status === 'pending');
}

function measurementsOf(live: LiveSession, event: AgentSessionEvent, observedAt: string): ExecutionMeasurement[] {
  const { binding } = live;
  if (event.type === 'usage') return sessionUsageMeasurements(binding, event.payload, observedAt);
  if (event.type === 'permission-request')
    return [sessionPermissionMeasurement(binding, event.payload.requestId, 'pending', observedAt)];
  if (event.type === 'question-request')
    return [sessionQuestionMeasurement(binding, event.payload.requestId, 'pending', observedAt)];
  return [];
}

/** Hands the messages of the turn to the person's search. */
export function indexTurnMessages({ record, messages }: LiveSession, { host }: Pick<SessionEventPorts, 'host'>): void {
  if (!record || messages.size === 0) return;
  const texts = [...messages.values()];
  messages.clear();
  host.texts?.index(record, texts);
}

async function startTurn(live: LiveSession, turnId: string, { host }: SessionEventPorts): Promise<void> {
  // A turn that the tool began by itself has nothing to be compared with.
  if (!live.turn) return;
  live.turn.id = turnId;
  await host.onTurn?.start(live.binding, turnId);
}

/** Publishes what the turn has changed. A turn that can't be finished is given up, or no further one could begin. */
export async function finishTurn(live: LiveSession, turnId: string, { host }: Pick<SessionEventPorts, 'host'>) {
  const { turn, binding } = live;
  live.turn = null;
  if (!turn || !host.onTurn) return;
  try {
    if (turn.id !== turnId) await host.onTurn.start(binding, turnId);
    await host.onTurn.finish(binding, turnId);
  } catch (error) {
    host.report(agentSessionFailureCode(error, 'agent_turn_finish_failed'), error);
    await cancelTurn(live, { host });
  }
}

export async function cancelTurn(live: LiveSession, { host }: Pick<SessionEventPorts, 'host'>): Promise<void> {
  live.turn = null;
  try {
    await host.onTurn?.cancel(live.binding);
  } catch (error) {
    host.report(agentSessionFailureCode(error, 'agent_turn_cancel_failed'), error);
  }
}

async function act(live: LiveSession, event: AgentSessionEvent, ports: SessionEventPorts): Promise<void> {
  const { host } = ports;
  const reported = async (work: () => Promise<void>): Promise<void> => {
    try {
      await work();
    } catch (error) {
      // Without the session there is nobody left whom it could concern.
      if (live.stopping === undefined) host.report(agentSessionFailureCode(error), error);
    }
  };
  switch (event.type) {
    case 'turn-start':
      return await reported(() => startTurn(live, event.payload.turnId, ports));
    case 'turn-end': {
      for (const [requestId, waiter] of live.asks) {
        waiter.reject(new Error('agent_question_cancelled'));
        live.asks.delete(requestId);
      }
      await finishTurn(live, event.payload.turnId, ports);
      live.awaitingInput = event.payload.awaitingInput;
      return await reported(() => live.queue.advance());
    }
    case 'permission-request': {
      const { requestId, toolName } = event.payload;
      const decision = ports.policy?.(live.binding, toolName) ?? null;
      if (decision === null) return;
      return await reported(() => live.permissions.answer(requestId, decision === 'allow' ? 'once' : 'deny', false));
    }
    default:
  }
}

/** Runs within the session's queue, which makes it the only writer of the session's events. */
export const processSessionEvent: ProcessSessionEvent = async (live, event, hostQuestion, ports) => {
  ports.current(live);
  const { record, binding } = live;
  if (!record) throw new Error('agent_session_not_started');
  const isOwn =
    event.taskId === binding.taskId && event.attemptId === binding.attemptId && event.generation === binding.generation;
  if (!isOwn) throw new Error('agent_session_event_stale');
  if (isRepeated(record, event)) {
    if (hostQuestion) throw new Error('agent_question_request_conflict');
    return;
  }
  // Events of the tool and of the host come together only here, so only here they can be numbered.
  const stored: AgentSessionEvent = { ...event, seq: record.lastSeq + 1 };
  const patch = recordPatch(record, stored, ports);
  // Whoever sees that the turn has ended can find its words.
  if (stored.type === 'turn-end') indexTurnMessages(live, ports);
  try {
    await ports.transcript.append(
      sessionNamespace(binding),
      record.transcript,
      stored,
      (transcript) => ports.publish(live, { ...patch, transcript, lastSeq: stored.seq }),
      Object.assign(() => ports.current(live), { signal: isSessionText(event) ? undefined : live.scope.signal }),
    );
  } catch (error) {
    // The event is stored all the same; what it took the place of is swept away later.
    if (agentSessionFailureCode(error) !== 'agent_transcript_retirement_failed') throw error;
    ports.host.report('agent_transcript_retirement_failed', error);
  }
  if (stored.type === 'message') collectMessage(live.messages, stored, live.turn?.id ?? null);
  const { record: measure } = ports.host;
  if (measure) {
    try {
      const values = measurementsOf(live, stored, new Date(ports.now()).toISOString());
      if (values.length > 0) await measure(binding, values);
    } catch (error) {
      if (live.stopping === undefined) ports.host.report(agentSessionFailureCode(error), error);
    }
  }
  await act(live, stored, ports);
};
