/** A question that a tool of the host itself asks the person in a session's chat. */
import { randomUUID } from 'node:crypto';
import {
  validateAgentQuestionRequest,
  type AgentQuestionAnswer,
  type AgentQuestionRequest,
} from '#contracts/shared/ai-tasks/questions.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { redact } from '#core/shared/terminal/redaction.ts';
import type { LiveSession, SessionIdentity } from './contract.ts';

export interface QuestionPorts {
  readonly current: () => void;
  /** Queues the event as the host's own question. */
  readonly publish: (event: AgentSessionEvent) => Promise<void>;
  readonly stop: () => Promise<void>;
}

const withoutSecrets = (text: string): string => redact(text).text;

function questionEvent(live: LiveSession, identity: SessionIdentity, request: AgentQuestionRequest): AgentSessionEvent {
  const { taskId, attemptId, generation } = identity;
  return {
    schemaVersion: 1,
    taskId,
    attemptId,
    generation,
    providerId: live.binding.providerId,
    // Whoever stores it gives it the number that is next by then.
    seq: (live.record?.lastSeq ?? 0) + 1,
    eventId: `host-question:${randomUUID()}`,
    type: 'question-request',
    payload: {
      ...request,
      questions: request.questions.map((question) => ({
        ...question,
        prompt: withoutSecrets(question.prompt),
        options: question.options.map((option) => ({ ...option, label: withoutSecrets(option.label) })),
      })),
    },
  };
}

export function assertSessionQuestion(request: unknown, signal: AbortSignal): asserts request is AgentQuestionRequest {
  if (!validateAgentQuestionRequest(request) || signal.aborted) throw new Error('agent_question_invalid');
}

/** Waits for the person. A tool that gives up on its question ends the session. */
export async function askSessionQuestion(
  live: LiveSession,
  identity: SessionIdentity,
  request: AgentQuestionRequest,
  signal: AbortSignal,
  { current, publish, stop }: QuestionPorts,
): Promise<AgentQuestionAnswer> {
  const { requestId } = request;
  if (live.asks.has(requestId)) throw new Error('agent_question_request_conflict');
  const waiter = Promise.withResolvers<AgentQuestionAnswer>();
  // It may be cancelled while its event is still on the way.
  waiter.promise.catch(() => undefined);
  live.asks.set(requestId, waiter);
  const giveUp = (): void => {
    waiter.reject(new Error('agent_question_cancelled'));
    stop().catch(() => undefined);
  };
  signal.addEventListener('abort', giveUp, { once: true });
  try {
    await publish(questionEvent(live, identity, request));
    const answer = await waiter.promise;
    current();
    return answer;
  } finally {
    signal.removeEventListener('abort', giveUp);
    if (live.asks.get(requestId) === waiter) live.asks.delete(requestId);
  }
}
