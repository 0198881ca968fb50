/**
 * Values of services that are published without a contract file. What no message can carry (an absent value, a
 * function) travels as a record with one reserved member; a record that looks like one travels inside an escape.
 */

export const LEGACY_SERVICE_UNDEFINED = '@undefined';
export const LEGACY_SERVICE_LITERAL = '@literal';
/** A function on the application's side, which the worker may call. */
export const LEGACY_HOST_CALLBACK_TOKEN = '@hostCallback';
/** A function in the worker, which the application's side may call. */
export const LEGACY_WORKER_CALLBACK_TOKEN = '@workerCallback';

const TAG_KEYS: ReadonlySet<string> = new Set([
  LEGACY_SERVICE_UNDEFINED,
  LEGACY_SERVICE_LITERAL,
  LEGACY_HOST_CALLBACK_TOKEN,
  LEGACY_WORKER_CALLBACK_TOKEN,
]);

/** Deeper and larger requests are no data for a service call. */
const MAX_DEPTH = 16;
const MAX_VALUES = 4096;

/** Shared by all values that are encoded under one limit. */
export interface LegacyServiceTraversal {
  nodes: number;
  readonly active: Set<object>;
}

export function legacyServiceTraversal(): LegacyServiceTraversal {
  return { nodes: 0, active: new Set() };
}

type Entry = [name: string, value: unknown];

export type LegacyServiceTag =
  | { readonly type: 'undefined' }
  | { readonly type: 'literal'; readonly entries: readonly Entry[] };

/** Throws for a record that holds anything but plain data. */
export function legacyServiceDataEntries(record: object): Entry[] {
  return Reflect.ownKeys(record).map((key) => {
    if (typeof key === 'symbol') throw new Error('Service value contains a symbol');
    const member = Reflect.getOwnPropertyDescriptor(record, key);
    if (!member?.enumerable || !('value' in member)) {
      throw new Error('Service value contains an accessor or hidden field');
    }
    return [key, member.value];
  });
}

function isReserved(entries: readonly Entry[]): boolean {
  return entries.length === 1 && TAG_KEYS.has(entries[0]![0]);
}

function tagOf(entries: readonly Entry[]): LegacyServiceTag | null {
  const [name, value] = entries.length === 1 ? entries[0]! : [];
  if (name === LEGACY_SERVICE_UNDEFINED && value === true) return { type: 'undefined' };
  if (name !== LEGACY_SERVICE_LITERAL) return null;
  const isInnerRecord = typeof value === 'object' && value !== null && !Array.isArray(value);
  const inner = isInnerRecord ? legacyServiceDataEntries(value) : [];
  if (!isReserved(inner)) throw new Error('Service literal escape is malformed');
  return { type: 'literal', entries: inner };
}

function isPlainRecord(value: object): boolean {
  const parent: unknown = Object.getPrototypeOf(value);
  return parent === null || parent === Object.prototype;
}

/** `hold` keeps a function and answers the id under which it can be called. */
export function encodeLegacyServiceValue(
  value: unknown,
  hold: (callback: (...args: unknown[]) => unknown) => string,
  traversal: LegacyServiceTraversal,
  depth = 0,
): unknown {
  traversal.nodes += 1;
  if (depth > MAX_DEPTH || traversal.nodes > MAX_VALUES) throw new Error('Service request exceeds its structure limit');
  if (value === undefined) return { [LEGACY_SERVICE_UNDEFINED]: true };
  if (typeof value === 'function')
    return { [LEGACY_HOST_CALLBACK_TOKEN]: hold(value as (...args: unknown[]) => unknown) };
  if (typeof value !== 'object' || value === null) return value;
  if (traversal.active.has(value)) throw new Error('Service request contains a cycle');
  const encode = (inner: unknown): unknown => encodeLegacyServiceValue(inner, hold, traversal, depth + 1);
  traversal.active.add(value);
  try {
    if (Array.isArray(value)) return Array.from(value, encode);
    if (!isPlainRecord(value)) return value;
    const entries = legacyServiceDataEntries(value).map(([name, inner]): Entry => [name, encode(inner)]);
    const encoded = Object.fromEntries(entries);
    return isReserved(entries) ? { [LEGACY_SERVICE_LITERAL]: encoded } : encoded;
  } finally {
    traversal.active.delete(value);
  }
}

/** For what came as a message, which is bounded. `callback` answers the function behind an id. */
export function decodeLegacyServiceValue(value: unknown, callback: (id: string) => unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const decode = (inner: unknown): unknown => decodeLegacyServiceValue(inner, callback);
  if (Array.isArray(value)) return value.map(decode);
  const entries = legacyServiceDataEntries(value);
  const tag = tagOf(entries);
  if (tag?.type === 'undefined') return undefined;
  const [name, id] = entries.length === 1 ? entries[0]! : [];
  if (name === LEGACY_WORKER_CALLBACK_TOKEN && typeof id === 'string') return callback(id);
  // Made of entries, so that a member "__proto__" stays a member.
  return Object.fromEntries((tag?.entries ?? entries).map(([key, inner]) => [key, decode(inner)]));
}
