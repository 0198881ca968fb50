import { isCost, sourceId, type AgentSessionPayload } from '#contracts/shared/ai-tasks/session-events.ts';
import type { ProviderRecord } from '../contract.ts';
import { identifierIn, recordIn, tokenCounts } from '../records.ts';

export interface ClaudeUsageState {
  readonly sessionId: string | null;
  readonly turnId: string | null;
  readonly answeredModel: string | null;
  /** The session's cost up to this turn; null when nobody knows it, as after a resume. */
  readonly costBefore: number | null;
}

/** What the session has cost so far, resumed parts included. */
export function claudeTotalCost(result: ProviderRecord): number | null {
  const total = result['total_cost_usd'];
  return isCost(total) ? total : null;
}

/** Of one turn, from the frame that ends it. Null when it says nothing usable. */
export function claudeSessionUsage(
  result: ProviderRecord,
  { sessionId, turnId, answeredModel, costBefore }: ClaudeUsageState,
): AgentSessionPayload<'usage'> | null {
  const usage = recordIn(result, 'usage');
  if (!usage || turnId === null) return null;
  const counts = tokenCounts(usage, {
    inputTokens: 'input_tokens',
    outputTokens: 'output_tokens',
    cacheReadTokens: 'cache_read_input_tokens',
    cacheWriteTokens: 'cache_creation_input_tokens',
  });
  const total = result['total_cost_usd'] ?? null;
  if (!counts || !(total === null || isCost(total))) return null;
  const isKnown = total !== null && costBefore !== null && total >= costBefore;
  return {
    sourceId: sourceId('claude', { sessionId, resultId: identifierIn(result, 'uuid') ?? turnId }),
    turnId,
    ...counts,
    // The difference of two sums of fractions, without the noise of their last digits.
    costUsd: isKnown ? Number((total - costBefore).toFixed(12)) : null,
    ...(answeredModel !== null && { modelId: answeredModel.slice(0, 256) }),
  };
}
