import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import type { PluginFileActor } from '../contract.ts';
import type { PluginTextStreamRegistry } from './registry.ts';

/** Waits until one of the streams passes its cursor or ends, and answers the indexes of all that have. */
export async function waitForHeldTextStreams(
  streams: PluginTextStreamRegistry,
  actor: PluginFileActor,
  refs: readonly PluginRef[],
  cursors: readonly number[],
  timeoutMs: number,
): Promise<number[]> {
  const { ownerId, installationId } = actor;
  const rest = new AbortController();
  const signal = AbortSignal.any([actor.signal, rest.signal]);
  const cursorAt = (index: number): number => cursors[index] ?? 0;
  // A signal warns of a leak past ten listeners, so each wait has its own.
  const waits = refs.map((ref, index) =>
    streams.waitReady(ownerId, installationId, ref, cursorAt(index), timeoutMs, AbortSignal.any([signal])),
  );
  try {
    await Promise.race(waits);
    assertPluginCallCurrent(actor);
    return refs.flatMap((ref, index) => {
      const { state, totalBytes } = streams.snapshot(ownerId, installationId, ref);
      return state !== 'open' || totalBytes > cursorAt(index) ? [index] : [];
    });
  } finally {
    rest.abort();
    await Promise.allSettled(waits);
  }
}
