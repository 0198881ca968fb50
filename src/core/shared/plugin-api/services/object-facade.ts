/**
 * A read-only view of an object of another plugin. It keeps no copy: each read asks `read`, so the view can refuse from
 * one moment to the next. It is a proxy, which `structuredClone` refuses: never post one.
 */
export function createServiceObjectFacade<Source extends object>(
  source: Source,
  read: (key: PropertyKey) => unknown,
  assertAccess: () => void = () => undefined,
): Source {
  const parent = Object.getPrototypeOf(source) === null ? null : Object.prototype;
  const target: object = Array.isArray(source) ? [] : {};
  const followLength = (): void => {
    if (Array.isArray(source) && Reflect.getOwnPropertyDescriptor(target, 'length')?.writable) {
      (target as unknown[]).length = source.length;
    }
  };
  const refuse = (): false => {
    assertAccess();
    return false;
  };
  followLength();
  return new Proxy(target, {
    get(_target, key) {
      assertAccess();
      return read(key);
    },
    has(_target, key) {
      assertAccess();
      return Reflect.has(source, key);
    },
    ownKeys() {
      assertAccess();
      return Reflect.ownKeys(source);
    },
    getOwnPropertyDescriptor(_target, key) {
      assertAccess();
      const member = Reflect.getOwnPropertyDescriptor(source, key);
      if (!member) return undefined;
      if (Array.isArray(source) && key === 'length') {
        followLength();
        return Reflect.getOwnPropertyDescriptor(target, 'length');
      }
      return { configurable: true, enumerable: member.enumerable === true, writable: false, value: read(key) };
    },
    set: refuse,
    defineProperty: refuse,
    deleteProperty: refuse,
    getPrototypeOf: () => parent,
    setPrototypeOf: () => false,
    preventExtensions: () => false,
  }) as Source;
}
