import { isRecord } from '../workers/argument-primitives/primitives.ts';

/**
 * A plain record with all the required keys and no key but these and the optional ones. Every member is enumerable
 * data, so what a check has read is what is copied or sent afterwards.
 */
export function closed(
  value: unknown,
  required: readonly string[],
  optional: readonly string[] = [],
): value is Readonly<Record<string, unknown>> {
  if (!isRecord(value)) return false;
  const keys = Reflect.ownKeys(value);
  const isKnown = (key: string): boolean => required.includes(key) || optional.includes(key);
  return (
    keys.every((key) => typeof key === 'string' && isKnown(key) && isDataMember(value, key)) &&
    required.every((key) => keys.includes(key))
  );
}

export function isDataMember(holder: object, key: string | number): boolean {
  const member = Object.getOwnPropertyDescriptor(holder, key);
  return member?.enumerable === true && 'value' in member;
}

/** The first member of a record that is none of its fields. */
export function unknownMember(record: object, fields: readonly string[]): string | undefined {
  return Object.keys(record).find((key) => !fields.includes(key));
}
