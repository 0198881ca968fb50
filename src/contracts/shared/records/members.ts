/** What a value from outside is made of. Like all checks here they answer true or false and never throw. */
import { isPlainRecord } from '../channels/checks.ts';

export const isRecord = isPlainRecord;

/** No own key outside the list. It requires none of them: that is for each member's own rule. */
export function hasOnlyKeys(record: object, keys: readonly string[]): boolean {
  return Reflect.ownKeys(record).every((key) => typeof key === 'string' && keys.includes(key));
}

/** No member is computed, so that what a check has read is what its caller reads. */
export function hasOnlyDataMembers(record: object): boolean {
  return Object.values(Object.getOwnPropertyDescriptors(record)).every((member) => 'value' in member);
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

/** A safe integer within the bounds, both included. */
export function isWholeNumber(value: unknown, min = 0, max = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;
}

/** Its own keys, symbols among them, are exactly these, and each is an enumerable member that isn't computed. */
export function hasExactKeys(value: object, keys: readonly string[]): boolean {
  return Reflect.ownKeys(value).length === keys.length && keys.every((key) => isPlainMember(value, key));
}

/** The elements of a list of at most so many that has no hole, no computed element and no other member. */
export function exactArrayValues(value: unknown, max: number): readonly unknown[] | null {
  if (!Array.isArray(value) || value.length > max || Reflect.ownKeys(value).length !== value.length + 1) return null;
  return [...value.keys()].every((index) => isPlainMember(value, index)) ? [...value] : null;
}

function isPlainMember(container: object, key: PropertyKey): boolean {
  const member = Object.getOwnPropertyDescriptor(container, key);
  return member?.enumerable === true && 'value' in member;
}
