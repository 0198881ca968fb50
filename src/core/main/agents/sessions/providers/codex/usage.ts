/** Codex counts for the whole thread. A turn's figures are what the totals grew by. */
import { sourceId, type AgentSessionPayload } from '#contracts/shared/ai-tasks/session-events.ts';
import { recordIn, tokenCounts, type TokenCounts } from '../records.ts';

/**
 * Where a new thread stands before its first turn, so that turn's growth is its whole total.
 */
const ZERO: TokenCounts = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };

export function total(snapshot: unknown): TokenCounts | null {
  const totals = recordIn(snapshot, 'total');
  return (
    totals &&
    tokenCounts(totals, {
      inputTokens: 'inputTokens',
      outputTokens: 'outputTokens',
      cacheReadTokens: 'cachedInputTokens',
      cacheWriteTokens: 'cacheWriteInputTokens',
    })
  );
}

export interface CodexUsage {
  /** The thread has a past that nobody here has counted. */
  resume(): void;
  /** Totals that came between turns. */
  beforeTurn(snapshot: unknown): boolean;
  begin(): void;
  observe(snapshot: unknown): boolean;
  /**
   * Call begin first and observe in between: a turn without a readable snapshot gives null.
   */
  finish(threadId: string, turnId: string, succeeded: boolean): AgentSessionPayload<'usage'> | null;
}

export function createCodexUsage(resumed: boolean): CodexUsage {
  // Null means that nobody knows where the thread stood, and growth then gives null for every
  // count until a baseline is set.
  let baseline: TokenCounts | null = resumed ? null : ZERO;
  let latest: TokenCounts | null = null;
  let isBroken = false;

  function growth(name: keyof TokenCounts, now: TokenCounts): number | null {
    const [before, after] = [baseline?.[name] ?? null, now[name]];
    // A count that shrank can't be subtracted: 30 before and 10 now gives null, not -20.
    return before === null || after === null || after < before ? null : after - before;
  }

  return {
    resume() {
      baseline = null;
      latest = null;
    },
    beforeTurn(snapshot) {
      const totals = total(snapshot);
      // An unreadable snapshot leaves the old baseline in place.
      if (totals) baseline = totals;
      return totals !== null;
    },
    begin() {
      latest = null;
      isBroken = false;
    },
    observe(snapshot) {
      latest = total(snapshot);
      // Stays set until the next begin, so a readable snapshot later in the turn can't make up for
      // it.
      if (!latest) isBroken = true;
      return latest !== null;
    },
    finish(threadId, turnId, succeeded) {
      const totals = latest;
      latest = null;
      if (!succeeded || isBroken || !totals) {
        // What this turn used is unknown, so the next one gets null counts unless beforeTurn
        // supplies a baseline first.
        baseline = null;
        return null;
      }
      const input = growth('inputTokens', totals);
      const cacheReadTokens = growth('cacheReadTokens', totals);
      const cacheWriteTokens = growth('cacheWriteTokens', totals);
      const outputTokens = growth('outputTokens', totals);
      // Only now, since growth reads the old baseline.
      baseline = totals;
      return {
        sourceId: sourceId('codex', { threadId, turnId }),
        turnId,
        // Its input includes the cached part, which is told beside it.
        inputTokens: input === null ? null : Math.max(0, input - (cacheReadTokens ?? 0) - (cacheWriteTokens ?? 0)),
        outputTokens,
        cacheReadTokens,
        cacheWriteTokens,
        costUsd: null,
      };
    },
  };
}
