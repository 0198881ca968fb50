/** What the host itself observed of a session, for the figures of its task. */
import { AGENT_QUESTION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { validateExecutionMeasurement, type ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import type { AgentSessionPayload } from '#contracts/shared/ai-tasks/session-events.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import type { SessionIdentity } from './contract.ts';

/**
 * Builds measurement rows for a question, a permission request or the usage of a turn, and lets
 * none out that fails validateExecutionMeasurement. Questions and permissions share one path,
 * which counts a single request; usage gives up to two rows, tokens and cost. Ids are hashes over
 * the task, the attempt and what names the source, so a second report of the same thing carries
 * the same id. Nothing is stored here: the caller supplies the time and takes the rows.
 */
type Status = string;

function measured(value: ExecutionMeasurement): ExecutionMeasurement {
  if (!validateExecutionMeasurement(value)) throw new Error('agent_session_metric_invalid');
  return value;
}

function observed({ taskId, attemptId, generation }: SessionIdentity, observedAt: string) {
  return {
    schemaVersion: 1,
    taskId,
    attemptId,
    generation,
    scope: { kind: 'attempt', id: attemptId },
    status: 'available',
    reasonCode: null,
    observedAt,
    accounting: null,
  } as const;
}

/**
 * The members of named all go into the id, and the last one is taken as the request's own id, so
 * named must not be empty.
 */
function interaction(
  identity: SessionIdentity,
  kind: 'permission' | 'clarification',
  named: readonly string[],
  status: Status,
  observedAt: string,
): ExecutionMeasurement {
  const requestId = named.at(-1)!;
  // Status and time stay out of the hash. A request that is first pending and then answered keeps
  // its id, and sourceRevision tells the two rows apart.
  return measured({
    ...observed(identity, observedAt),
    id: `interaction:${sha256Hex(JSON.stringify([identity.taskId, identity.attemptId, ...named]))}`,
    kind: 'interaction',
    unit: 'count',
    value: 1,
    provenance: 'host-observed',
    sourceId: requestId,
    sourceRevision: status,
    components: [{ name: kind, value: 1 }],
    interaction: {
      requestId,
      correlationId: null,
      kind,
      status,
      resolvedAt: status === 'pending' ? null : observedAt,
    },
  });
}

export function sessionQuestionMeasurement(
  identity: SessionIdentity,
  requestId: string,
  status: Status,
  observedAt: string,
): ExecutionMeasurement {
  if (requestId.length > AGENT_QUESTION_LIMITS.identity) throw new Error('agent_question_invalid');
  // The word in front keeps a question and a permission with equal request ids apart: the hash
  // covers [task, attempt, "question", "r1"] for one and [task, attempt, "r1"] for the other.
  return interaction(identity, 'clarification', ['question', requestId], status, observedAt);
}

export function sessionPermissionMeasurement(
  identity: SessionIdentity,
  requestId: string,
  status: Status,
  observedAt: string,
): ExecutionMeasurement {
  return interaction(identity, 'permission', [requestId], status, observedAt);
}

/** The tokens and the cost of one turn, as the tool reported them. What it did not tell is left out. */
export function sessionUsageMeasurements(
  identity: SessionIdentity,
  usage: AgentSessionPayload<'usage'>,
  observedAt: string,
): ExecutionMeasurement[] {
  const { sourceId, turnId, costUsd } = usage;
  const digest = sha256Hex(JSON.stringify([identity.taskId, identity.attemptId, sourceId, turnId]));
  const common = {
    ...observed(identity, observedAt),
    provenance: 'provider-reported',
    sourceId,
    sourceRevision: digest,
  } as const;
  // Null is dropped but zero is kept. Input 100, output 20, cache-read null and cache-write 0
  // leave three components, which add up to 120.
  const components = [
    { name: 'input', value: usage.inputTokens },
    { name: 'output', value: usage.outputTokens },
    { name: 'cache-read', value: usage.cacheReadTokens },
    { name: 'cache-write', value: usage.cacheWriteTokens },
  ].flatMap(({ name, value }) => (value === null ? [] : [{ name, value }]));
  const measurements: ExecutionMeasurement[] = [];
  // With all four counts null there is no token row at all, rather than one that claims zero.
  if (components.length > 0) {
    const value = components.reduce((sum, component) => sum + component.value, 0);
    measurements.push(
      measured({ ...common, id: `tokens:${digest}`, kind: 'tokens', unit: 'tokens', value, components }),
    );
  }
  if (costUsd !== null) {
    // Rounded to whole micros: 0.0123456 USD becomes 12346. A cost of 0 still gives a row, only
    // null gives none.
    const micros = Math.round(costUsd * 1_000_000);
    measurements.push(
      measured({
        ...common,
        id: `cost:${digest}`,
        kind: 'cost',
        unit: 'micros',
        value: micros,
        components: [],
        cost: {
          status: 'available',
          kind: 'provider-estimated',
          micros,
          currency: 'USD',
          provenance: 'provider-reported',
          reasonCode: null,
          calculation: null,
          sourceIds: [sourceId],
        },
      }),
    );
  }
  return measurements;
}
