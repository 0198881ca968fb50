import { BoundaryCompatibilityError, parseBoundaryCompatibilityRejection } from '#contracts/shared/boundary/index.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';

type AnyFunction = (...args: unknown[]) => unknown;

function rethrow(thrown: unknown): never {
  const envelope = parseBoundaryCompatibilityRejection(thrown);
  throw envelope === null ? thrown : new BoundaryCompatibilityError(envelope);
}

/** The host API object with every expected failure, thrown or rejected, as a `BoundaryCompatibilityError`. */
export function adaptHostApiBoundary<Api extends object>(hostApi: Api): Api {
  const wrappers = new WeakMap<AnyFunction, AnyFunction>();

  const wrap = (member: AnyFunction): AnyFunction => {
    const known = wrappers.get(member);
    if (known !== undefined) return known;
    const wrapper: AnyFunction = (...args) => {
      try {
        const result = Reflect.apply(member, hostApi, args);
        return isThenable(result) ? Promise.resolve(result).catch(rethrow) : result;
      } catch (error) {
        return rethrow(error);
      }
    };
    wrappers.set(member, wrapper);
    return wrapper;
  };

  return new Proxy(hostApi, {
    get(target, key) {
      const value: unknown = Reflect.get(target, key, target);
      return typeof value === 'function' ? wrap(value as AnyFunction) : value;
    },
  });
}
