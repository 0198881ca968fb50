/*
 * Publishes a usage event for a turn from figures that may appear only after a while, by polling
 * the tool's own session records. The returned function fixes the session and the time window
 * once, when it is called; reading and scheduling then call each other until messages turn up or
 * the list of delays runs out.
 */
import { sourceId } from '#contracts/shared/ai-tasks/session-events.ts';
import type { PublishEvent } from '../providers/publishing/publisher.ts';
import type { NativeUsageReader } from './contract.ts';
import { ZUZU_TURN_USAGE_DELAYS_MS } from './limits.ts';
import { readNativeSessionUsage } from './reader.ts';

const PROVIDER_ID = 'zuzu';

/** Tells what a turn used when the tool's reply did not, from the tool's own records, or tells nothing. */
export function createZuzuTurnUsage(
  providerId: string,
  {
    now,
    readProviderUsage = readNativeSessionUsage,
  }: { readonly now: () => number; readonly readProviderUsage?: NativeUsageReader },
  sessionId: () => string | null,
  publish: PublishEvent,
): (turnId: string, since: number) => void {
  return (turnId, since) => {
    const session = sessionId();
    if (providerId !== PROVIDER_ID || session === null) return;
    const window = { since, until: now() };

    async function read(attempt: number): Promise<void> {
      const sum = await readProviderUsage({ providerId, sessionId: session! }, window);
      // A missing or empty sum moves on to the next delay, but a rejected read ends the polling in
      // the catch below.
      if (!sum || sum.messages === 0) return schedule(attempt + 1);
      const { messages: _messages, modelId, ...counts } = sum;
      publish('usage', {
        sourceId: sourceId(providerId, { sessionId: session, turnId }),
        turnId,
        ...counts,
        costUsd: null,
        ...(modelId !== null && { modelId }),
      });
    }

    function schedule(attempt: number): void {
      // An index past the last delay gives undefined, and that stops the retries.
      const delay = ZUZU_TURN_USAGE_DELAYS_MS[attempt];
      if (delay === undefined) return;
      // Neither the figures nor the session depend on it.
      setTimeout(() => void read(attempt).catch(() => undefined), delay).unref();
    }
    schedule(0);
  };
}
