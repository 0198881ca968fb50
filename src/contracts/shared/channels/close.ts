import { event, oneWay } from './channel.ts';
import { withoutPayload } from './received.ts';

const windowBound = { binding: 'window' } as const;

/** The question that the host puts to a page before its window closes, and the page's answers. */
export const closeChannels = {
  onCloseRequest: event('app:close-request', { filter: withoutPayload }),
  /** The page listens for the question from now on. Before, there is nothing in it to lose. */
  closeListening: oneWay<() => void>('app:close-listening', [], windowBound),
  closeHandling: oneWay<() => void>('app:close-handling', [], windowBound),
  closeDeferred: oneWay<() => void>('app:close-deferred', [], windowBound),
  closeConfirmed: oneWay<() => void>('app:close-confirmed', [], windowBound),
  closeCancelled: oneWay<() => void>('app:close-cancelled', [], windowBound),
};
