/*
 * Follows two events that each lend a ref, from the queue through acknowledgement to the end of
 * the provider. Two flags stand for the two routes: `isChosen` for the consumer's current choice
 * and `isLive` for the provider itself, and the test turns them off in that order.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { ServiceRefChildSet } from '../holdings/children.ts';
import { PluginMainServiceEventDelivery } from './event-delivery.ts';

test('what an event has lent outlives another choice, and ends with its provider', async () => {
  const posted: unknown[] = [];
  const closed: string[] = [];
  const delivery = new PluginMainServiceEventDelivery({
    idPrefix: 'sevt:',
    post: (message) => posted.push((message as { readonly eventId?: unknown }).eventId),
    refs: { closeChild: async ({ receiver }) => closed.push(receiver) },
    reportFailure: () => undefined,
  });
  let [isChosen, isLive] = [true, true];
  const route = (isCurrent: () => boolean) => ({
    binding: { id: 'provider' },
    assertCurrent() {
      if (!isCurrent()) throw new Error('moved');
    },
  });
  const lend = (receiver: string) => async (into: ServiceRefChildSet) => {
    const ref = { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };
    // Only children with the `subscription` lifetime move to the subscription on acknowledgement;
    // others would be closed with their event.
    into.add({ receiver, kind: 'ResourceRef', ref, lifetime: 'subscription', releaseSlot: () => undefined });
    return { type: 'service-event' };
  };
  const add = (receiver: string) =>
    delivery.add({
      plan: route(() => isChosen),
      lending: route(() => isLive),
      subscription: 'notes',
      bytes: 1,
      message: { type: 'service-event' },
      prepare: lend(receiver),
    });
  add('first');
  add('second');
  // Refs are prepared asynchronously, so nothing is posted yet when `add` returns.
  await expect.poll(() => posted.length).toBe(2);
  delivery.ack(String(posted[0]));
  isChosen = false;
  delivery.reconcile();
  // The second event was still in flight when the choice moved, and is kept because in-flight
  // events are judged by `lending`, not `plan`.
  delivery.ack(String(posted[1]));
  expect(closed).toEqual([]);
  isLive = false;
  delivery.reconcile();
  expect(closed.toSorted()).toEqual(['first', 'second']);
  await delivery.dispose();
});
