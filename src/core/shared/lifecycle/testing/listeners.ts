/*
 * Records listeners added to long-lived targets by swapping the two methods on
 * `EventTarget.prototype`, which other targets inherit. Each wrapper calls the original first and
 * then updates the shared `live` set, from which `leaks` reports. `stop` has to be called to put
 * the originals back.
 */
import { type LeakWatch, ownOrigin } from './leaks.ts';

interface Registration {
  readonly target: EventTarget;
  readonly type: string;
  readonly listener: unknown;
  readonly signal: AbortSignal | undefined;
  readonly origin: string;
}

/**
 * Watches listeners on targets that live long: abort signals, the window and the document. Those on
 * an aborted signal, or registered with one, are gone by themselves.
 */
export function watchListeners(): LeakWatch {
  const live = new Set<Registration>();
  const { addEventListener, removeEventListener } = EventTarget.prototype;
  const forget = (target: EventTarget, type: string, listener: unknown): void => {
    for (const each of live) {
      if (each.target === target && each.type === type && each.listener === listener) live.delete(each);
    }
  };

  // An ordinary function, since an arrow function would not receive the target as `this`.
  EventTarget.prototype.addEventListener = function (type, listener, options) {
    addEventListener.call(this, type, listener, options);
    const origin = isLongLived(this) && listener ? ownOrigin() : undefined;
    if (!origin) return;
    const { once, signal } = typeof options === 'object' ? options : {};
    live.add({ target: this, type, listener, signal, origin });
    // A listener with `once` goes without a call to `removeEventListener`, so a second one-time
    // listener drops the record. It is added through the original method and therefore not
    // recorded itself.
    if (once) addEventListener.call(this, type, () => forget(this, type, listener), { once });
  };
  EventTarget.prototype.removeEventListener = function (type, listener, options) {
    removeEventListener.call(this, type, listener, options);
    forget(this, type, listener);
  };

  return {
    leaks: () =>
      [...live]
        .filter(({ target, signal }) => !signal?.aborted && !(target instanceof AbortSignal && target.aborted))
        .map(({ type, origin }) => ({ what: `listener for '${type}'`, origin })),
    stop() {
      Object.assign(EventTarget.prototype, { addEventListener, removeEventListener });
    },
  };
}

/**
 * The `typeof` test comes first because reading an undeclared `document` throws outside a browser.
 */
function isLongLived(target: EventTarget): boolean {
  return (
    target instanceof AbortSignal ||
    target === (globalThis as unknown) ||
    (typeof document !== 'undefined' && target === document)
  );
}
