/** What agents in terminals used, by their tools' own records, once an attempt of theirs has ended. */
import type { TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import type { AttemptIdentity, LedgerOwner } from '../../ledger/bridge/contract.ts';
import { sessionUsageMeasurements } from '../host/measurements.ts';
import type { NativeUsageReader, ProviderSessionIdentity, UsageSum } from '../usage/contract.ts';
import { nativeProviderSessionIdentity } from '../usage/profiles.ts';

export interface NativeUsagePorts {
  readonly read: NativeUsageReader;
  readonly record: (identity: AttemptIdentity, values: readonly ExecutionMeasurement[]) => Promise<unknown>;
  /**
   * Receives what a measurement started in the background throws, as nobody waits for it.
   */
  readonly failed: (error: unknown) => void;
}

/** The figures of one attempt. Told anew, they take the place of the earlier ones. */
export function nativeUsageMeasurements(
  identity: AttemptIdentity,
  { providerId, sessionId }: ProviderSessionIdentity,
  { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens }: UsageSum,
  observedAt: string,
): ExecutionMeasurement[] {
  const { attemptId } = identity;
  const counts = { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens };
  // The same attempt and session give the same source, which is how later figures can replace
  // earlier ones. The hash keeps two attempts on one session apart.
  const sourceId = `native-session:${providerId}:${sessionId}:${sha256Hex(attemptId).slice(0, 16)}`;
  // The attempt stands in for a turn, since its figures are a single sum. The cost is left as
  // null.
  return sessionUsageMeasurements(identity, { sourceId, turnId: attemptId, ...counts, costUsd: null }, observedAt);
}

/** Looks at a ledger after each of its changes. An attempt is measured once, by whichever instance sees it first. */
export function createNativeUsageRecorder({ read, record, failed }: NativeUsagePorts) {
  // Belongs to this recorder alone; another instance relies on the comparison with the ledger in
  // `measure`.
  const seen = new Set<string>();

  async function measure(identity: AttemptIdentity, entry: TaskLedgerDocument['records'][number]): Promise<void> {
    const attempt = entry.attempts.find(({ id }) => id === identity.attemptId)!;
    const { task, measurements } = entry;
    const own = measurements.filter(({ attemptId }) => attemptId === attempt.id);
    // The attempt's own measurements name its session best. Without them, those of the task's
    // other attempts are asked.
    const session = nativeProviderSessionIdentity(task, own) ?? nativeProviderSessionIdentity(task, measurements);
    if (!session) return;
    const endedAt = attempt.endedAt!;
    const until = Date.parse(endedAt);
    const usage = await read(session, { since: Date.parse(attempt.startedAt), until });
    // Without messages in the window nothing is written, so a zero from an early look stays as it
    // is.
    if (!usage || usage.messages === 0) return;
    const values = nativeUsageMeasurements(identity, session, usage, endedAt);
    // Final figures carry the end of the attempt as their time. Those from an early look have the
    // same ids but another time, so they are written over, while final ones that another instance
    // recorded are left alone.
    const isKnown = values.every(({ id }) => own.some((held) => held.id === id && held.observedAt === endedAt));
    if (!isKnown) await record(identity, values);
  }

  return ({ ownerId, projectKey }: LedgerOwner, { records }: Pick<TaskLedgerDocument, 'records'>): void => {
    for (const entry of records) {
      const { task, attempts } = entry;
      if (task.kind !== 'native-session' || task.ownerPlugin !== ownerId) continue;
      for (const { id: attemptId, generation, endedAt } of attempts) {
        const key = JSON.stringify([ownerId, projectKey, task.id, attemptId]);
        if (endedAt === null || seen.has(key)) continue;
        // Marked before the reading begins: recording changes the ledger, which leads back here
        // while the first measurement may still be under way.
        seen.add(key);
        measure({ ownerId, projectKey, taskId: task.id, attemptId, generation }, entry).catch(failed);
      }
    }
  };
}
