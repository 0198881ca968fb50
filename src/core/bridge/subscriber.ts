import type { BridgeSide, Clone, Remove } from '#contracts/shared/shell/index.ts';

type Subscriber = (payload: Clone) => void;

export type Subscribe = (channel: string, callback: Subscriber) => Remove;

interface Subscription {
  readonly subscribers: Set<Subscriber>;
  readonly stopListening: Remove;
}

/**
 * Delivers host events to any number of callbacks over one listener a channel. A callback that
 * throws is logged and keeps its place; the others still hear the event.
 */
export function createSharedSubscriber(source: Pick<BridgeSide, 'on'>): Subscribe {
  const subscriptions = new Map<string, Subscription>();

  function listen(channel: string): Subscription {
    const subscribers = new Set<Subscriber>();
    const stopListening = source.on(channel, (payload) => {
      // A callback may subscribe or unsubscribe others, which changes the set but not this event.
      const present = [...subscribers];
      for (const subscriber of present) {
        try {
          subscriber(payload);
        } catch (error) {
          console.error(`[preload] ${channel} subscriber failed:`, error);
        }
      }
    });
    return { subscribers, stopListening };
  }

  return (channel, callback) => {
    const subscription = subscriptions.get(channel) ?? listen(channel);
    subscriptions.set(channel, subscription);
    const subscriber: Subscriber = (payload) => callback(payload);
    subscription.subscribers.add(subscriber);
    return () => {
      if (!subscription.subscribers.delete(subscriber) || subscription.subscribers.size > 0) return;
      subscriptions.delete(channel);
      subscription.stopListening();
    };
  };
}
