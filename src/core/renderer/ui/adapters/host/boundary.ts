/*
 * Puts a proxy before the host API. Functions read from it come wrapped, plain records become
 * proxies of the same kind, and other values pass as they are. Wrappers send thrown errors and
 * rejections alike through `rethrow`, which converts only those that parse as a compatibility
 * rejection.
 */
import { BoundaryCompatibilityError, parseBoundaryCompatibilityRejection } from '#contracts/shared/boundary/index.ts';
import { FOR_PRINCIPAL } from '#contracts/shared/channels/channel.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';

type AnyFunction = (...args: unknown[]) => unknown;

function rethrow(thrown: unknown): never {
  const envelope = parseBoundaryCompatibilityRejection(thrown);
  throw envelope === null ? thrown : new BoundaryCompatibilityError(envelope);
}

/** The host API object with every expected failure, thrown or rejected, as a `BoundaryCompatibilityError`. */
export function adaptHostApiBoundary<Api extends object>(hostApi: Api): Api {
  // Keeps one adapted value for each original, so reading a member twice gives the same function.
  const adapted = new WeakMap<object, unknown>();

  const wrap =
    (member: AnyFunction): AnyFunction =>
    (...args) => {
      try {
        const result = Reflect.apply(member, hostApi, args);
        return isThenable(result) ? Promise.resolve(result).catch(rethrow) : result;
      } catch (error) {
        return rethrow(error);
      }
    };

  const adapt = (key: string | symbol, value: object): unknown => {
    if (typeof value !== 'function') return adaptHostApiBoundary(value);
    const member = wrap(value as AnyFunction);
    // What this member returns is itself an API object, so its members need the same wrapping.
    return key === FOR_PRINCIPAL ? (principal: unknown) => adaptHostApiBoundary(member(principal) as object) : member;
  };

  return new Proxy(hostApi, {
    get(target, key) {
      const value: unknown = Reflect.get(target, key, target);
      if (typeof value !== 'function' && !isPlainRecord(value)) return value;
      if (!adapted.has(value)) adapted.set(value, adapt(key, value));
      return adapted.get(value);
    },
  });
}
