import type { CallChannel } from '#contracts/shared/channels/channel.ts';
import type { MessageEvent } from '#contracts/shared/shell/index.ts';
import type { ChannelPort } from './port.ts';

type Listener = Parameters<ChannelPort['handle']>[1];

/**
 * Stands in for channels whose handlers come with code that is not loaded yet, and answers the port on which that code
 * registers them. The first call begins `load`; it and all that follow wait, and then run in the order they came.
 */
export function deferChannels(
  port: ChannelPort,
  channels: readonly CallChannel[],
  loading: { readonly isDone: () => boolean; readonly load: () => Promise<unknown> },
): ChannelPort {
  const listeners = new Map<string, Listener>();

  function deliver(name: string, event: MessageEvent, args: readonly unknown[]): unknown {
    const listener = listeners.get(name);
    if (listener === undefined) throw new Error(`no handler serves ${name}`);
    return listener(event, ...args);
  }

  function deliverLater(name: string, event: MessageEvent, args: readonly unknown[]): Promise<unknown> {
    return loading.load().then(() => {
      // A page that went meanwhile was released already: nothing may begin for it.
      port.assertCurrent?.(event);
      return deliver(name, event, args);
    });
  }

  for (const { sort, name } of channels) {
    if (sort === 'request') {
      port.handle(name, (event, ...args) => (loading.isDone() ? deliver : deliverLater)(name, event, args));
      continue;
    }
    port.on(name, (event, ...args) => {
      if (loading.isDone()) deliver(name, event, args);
      // Whoever loads reports a failure to load, and nobody waits for the message of a page that went.
      else deliverLater(name, event, args).catch(() => undefined);
    });
  }

  const keep = (name: string, listener: Listener): void => {
    if (!channels.some((channel) => channel.name === name))
      throw new Error(`${name} is not among the deferred channels`);
    listeners.set(name, listener);
  };
  return { ...port, handle: keep, on: keep };
}
