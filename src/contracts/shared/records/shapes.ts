/**
 * Composes yes-or-no checks of what plugins and agents send and store, and with them the types that they prove:
 *
 *     const isOption = shape({ value: text(1, 256), hint: optional(isLabel) });
 *     type Option = Tested<typeof isOption>;
 *
 * A check is always called with the value alone, so one with a second parameter that has a default fits too.
 * Channels use the checks of `shared/channels/checks.ts` instead, which say what is wrong.
 */
import { hasOnlyKeys, isRecord, isWholeNumber } from './members.ts';

export type Test<T> = (value: unknown) => value is T;
/** The type that a check proves; unknown for one that only answers a boolean. */
export type Tested<T> = T extends Test<infer Proved> ? Proved : unknown;
export type AnyTest = (value: unknown) => boolean;
export type Members = Readonly<Record<string, AnyTest>>;

type OptionalKeys<M> = { [K in keyof M]: undefined extends Tested<M[K]> ? K : never }[keyof M];
export type Flat<T> = { [K in keyof T]: T[K] } & {};
export type Shaped<M> = Flat<
  { readonly [K in Exclude<keyof M, OptionalKeys<M>>]: Tested<M[K]> } & {
    readonly [K in OptionalKeys<M>]?: Exclude<Tested<M[K]>, undefined>;
  }
>;

/** A text whose length in UTF-16 units lies within the bounds. */
export function text(min: number, max: number): Test<string> {
  return (value): value is string => typeof value === 'string' && value.length >= min && value.length <= max;
}

/** The length is tested first, so that the pattern never meets a long text. */
export function textLike(pattern: RegExp, max: number): Test<string> {
  return (value): value is string => typeof value === 'string' && value.length <= max && pattern.test(value);
}

export function wholeNumber(min = 0, max = Number.MAX_SAFE_INTEGER): Test<number> {
  return (value) => isWholeNumber(value, min, max);
}

export function oneOf<const T extends string | number | boolean | null>(...values: readonly T[]): Test<T> {
  return (value): value is T => values.includes(value as T);
}

/** A member or argument that may be absent. Null is not absent. */
export function optional<T extends AnyTest>(test: T): Test<Tested<T> | undefined> {
  return (value): value is Tested<T> | undefined => value === undefined || test(value);
}

export function nullable<T extends AnyTest>(test: T): Test<Tested<T> | null> {
  return (value): value is Tested<T> | null => value === null || test(value);
}

export function either<T extends readonly AnyTest[]>(...tests: T): Test<Tested<T[number]>> {
  return (value): value is Tested<T[number]> => tests.some((test) => test(value));
}

/** A value that passes the check and then a rule between its members. */
export function having<T>(test: Test<T>, rule: (value: T) => boolean): Test<T> {
  return (value): value is T => test(value) && rule(value);
}

/** Unlike `every`, this sees the holes of a list, as absent elements. */
export function listOf<T extends AnyTest>(test: T, min: number, max: number): Test<readonly Tested<T>[]> {
  return (value): value is readonly Tested<T>[] => {
    if (!Array.isArray(value) || value.length < min || value.length > max) return false;
    for (const element of value) if (!test(element)) return false;
    return true;
  };
}

/** A list in which no element, or no key of one, stands twice. */
export function distinct<T>(list: Test<readonly T[]>, keyOf: (element: T) => unknown = (element) => element) {
  return having(list, (elements) => new Set(elements.map(keyOf)).size === elements.length);
}

/** A plain record with no member but these. One that is missing is tested as absent, in the order written here. */
export function shape<const M extends Members>(members: M): Test<Shaped<M>> {
  const keys = Object.keys(members);
  const tests = Object.entries(members);
  return (value): value is Shaped<M> =>
    isRecord(value) &&
    hasOnlyKeys(value, keys) &&
    tests.every(([key, test]) => test(Object.hasOwn(value, key) ? value[key] : undefined));
}

/** A plain record with free keys. */
export function recordOf<T extends AnyTest>(
  isKey: (key: string) => boolean,
  test: T,
  maxKeys: number,
): Test<Readonly<Record<string, Tested<T>>>> {
  return (value): value is Readonly<Record<string, Tested<T>>> => {
    if (!isRecord(value)) return false;
    const keys = Object.keys(value);
    return keys.length <= maxKeys && keys.every((key) => isKey(key) && test(value[key]));
  };
}

/** The argument list of a method: one check for each position. Optional ones at the end may be left out. */
export function argumentList<const T extends readonly AnyTest[]>(...tests: T): Test<{ [K in keyof T]: Tested<T[K]> }> {
  return (value): value is { [K in keyof T]: Tested<T[K]> } =>
    Array.isArray(value) && value.length <= tests.length && tests.every((test, index) => test(value[index]));
}

/** An argument list whose first positions must all be there, also one whose check passes an absent value. */
export function atLeast<T extends readonly unknown[]>(count: number, list: Test<T>): Test<T> {
  return having(list, (values) => values.length >= count);
}

/** A record with at least one member. */
export function nonEmpty<T extends object>(record: Test<T>): Test<T> {
  return having(record, (members) => Object.keys(members).length > 0);
}

/** The test of a record's keys by a pattern that bounds their length itself. */
export function matching(pattern: RegExp): (key: string) => boolean {
  return (key) => pattern.test(key);
}

/** A record in which at most one of these members is there. */
export function exclusive<T extends object>(record: Test<T>, ...keys: readonly (keyof T)[]): Test<T> {
  return having(record, (members) => keys.filter((key) => members[key] !== undefined).length <= 1);
}
