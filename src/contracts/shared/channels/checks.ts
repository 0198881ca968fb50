import { BulkText } from '#contracts/shared/shell/index.ts';
import { textBytes, type LongText } from './long-text.ts';

/**
 * Looks at a value that comes from outside and says what is wrong with it, beginning with the
 * name of the field ("options.eol must be one of lf, crlf"), or answers null when nothing is.
 *
 * Compose checks from those below. One of your own is a plain function:
 *
 *     const revision: Check<string> = (value, field) =>
 *       typeof value === "string" && /^[0-9a-f]{64}$/.test(value) ? null : `${field} must be a revision`;
 */
export interface Check<T> {
  (value: unknown, field: string): string | null;
  /** Never there: it ties the check to the type that it proves. */
  readonly proves?: T;
}

/** The type that a check proves. */
export type Proved<C> = C extends Check<infer T> ? T : never;

export interface Range {
  readonly min?: number;
  readonly max?: number;
}

function rangeText(range: Range): string {
  const { min, max } = range;
  if (min !== undefined && max !== undefined) return ` from ${min} to ${max}`;
  if (min !== undefined) return ` of at least ${min}`;
  return max === undefined ? '' : ` of at most ${max}`;
}

function inRange(value: number, range: Range): boolean {
  return value >= (range.min ?? -Infinity) && value <= (range.max ?? Infinity);
}

/** A text; the range counts UTF-16 units. Give every text from a page an upper bound. */
export function text(range: Range = {}): Check<string> {
  return (value, field) =>
    typeof value === 'string' && inRange(value.length, range)
      ? null
      : `${field} must be a text${range.min === undefined && range.max === undefined ? '' : ` with a length${rangeText(range)}`}`;
}

/** A text of the given form. */
export function textLike(pattern: RegExp, name: string, max: number): Check<string> {
  return (value, field) =>
    typeof value === 'string' && value.length <= max && pattern.test(value) ? null : `${field} must be ${name}`;
}

/** A large text of a bulk channel, at most so many UTF-8 bytes. */
export function longText(maxBytes: number): Check<LongText> {
  return (value, field) => {
    if (typeof value !== 'string' && !(value instanceof BulkText)) return `${field} must be a text`;
    return textBytes(value) <= maxBytes ? null : `${field} must hold at most ${maxBytes} bytes`;
  };
}

export const flag: Check<boolean> = (value, field) =>
  typeof value === 'boolean' ? null : `${field} must be true or false`;

/** A whole number that a double carries exactly. */
export function wholeNumber(range: Range = {}): Check<number> {
  return (value, field) =>
    Number.isSafeInteger(value) && inRange(value as number, range)
      ? null
      : `${field} must be a whole number${rangeText(range)}`;
}

export function finiteNumber(range: Range = {}): Check<number> {
  return (value, field) =>
    typeof value === 'number' && Number.isFinite(value) && inRange(value, range)
      ? null
      : `${field} must be a number${rangeText(range)}`;
}

export function bytes(maxLength: number): Check<Uint8Array> {
  return (value, field) =>
    value instanceof Uint8Array && value.byteLength <= maxLength ? null : `${field} must be at most ${maxLength} bytes`;
}

export function oneOf<const T extends string | number | boolean | null>(...values: readonly T[]): Check<T> {
  return (value, field) =>
    (values as readonly unknown[]).includes(value) ? null : `${field} must be one of ${values.join(', ')}`;
}

export function nullable<T>(check: Check<T>): Check<T | null> {
  return (value, field) => (value === null ? null : check(value, field));
}

/** An argument or record member that may be absent. Null is not absent. */
export function optional<T>(check: Check<T>): Check<T | undefined> {
  return (value, field) => (value === undefined ? null : check(value, field));
}

/** Passes when one of the checks does; a refusal tells what the last one missed. */
export function either<C extends readonly Check<unknown>[]>(...checks: C): Check<Proved<C[number]>> {
  return (value, field) => {
    let fault: string | null = null;
    for (const check of checks) {
      fault = check(value, field);
      if (fault === null) return null;
    }
    return fault;
  };
}

/** The value must pass the check and a further condition on the proved type. */
export function having<T>(check: Check<T>, condition: (value: T) => boolean, fault: string): Check<T> {
  return (value, field) => check(value, field) ?? (condition(value as T) ? null : `${field} ${fault}`);
}

export function list<T>(item: Check<T>, maxLength: number): Check<T[]> {
  return (value, field) => {
    if (!Array.isArray(value) || value.length > maxLength) return `${field} must be a list of at most ${maxLength}`;
    for (let index = 0; index < value.length; index += 1) {
      const fault = item(value[index], `${field}[${index}]`);
      if (fault !== null) return fault;
    }
    return null;
  };
}

/** Whether the value is a plain record: no array, no instance of a class. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const parent: unknown = Object.getPrototypeOf(value);
  return parent === null || parent === Object.prototype;
}

type OptionalKeys<F> = { [K in keyof F]: undefined extends Proved<F[K]> ? K : never }[keyof F];

/** The record type that a table of member checks proves; members that may be absent are optional. */
export type ProvedRecord<F> = {
  [K in Exclude<keyof F, OptionalKeys<F>>]: Proved<F[K]>;
} & { [K in OptionalKeys<F>]?: Exclude<Proved<F[K]>, undefined> } extends infer R
  ? { [K in keyof R]: R[K] }
  : never;

/** A record with exactly these members; any other member is refused, and so is one without a value. */
export function record<const F extends Readonly<Record<string, Check<unknown>>>>(members: F): Check<ProvedRecord<F>> {
  const checks = Object.entries(members);
  return (value, field) => {
    if (!isPlainRecord(value)) return `${field} must be a record`;
    for (const key of Object.keys(value)) {
      if (!Object.hasOwn(members, key)) return `${field}.${key} is not known`;
      if (value[key] === undefined) return `${field}.${key} must be left out when it has no value`;
    }
    for (const [key, check] of checks) {
      const fault = check(Object.hasOwn(value, key) ? value[key] : undefined, `${field}.${key}`);
      if (fault !== null) return fault;
    }
    return null;
  };
}

/** A record with free keys whose values all pass one check. */
export function recordOf<T>(
  item: Check<T>,
  limits: { readonly maxKeys: number; readonly maxKeyLength: number },
): Check<Record<string, T>> {
  return (value, field) => {
    if (!isPlainRecord(value)) return `${field} must be a record`;
    const keys = Object.keys(value);
    if (keys.length > limits.maxKeys) return `${field} must have at most ${limits.maxKeys} members`;
    for (const key of keys) {
      if (key.length > limits.maxKeyLength) return `${field} has a member with too long a name`;
      const fault = item(value[key], `${field}.${key}`);
      if (fault !== null) return fault;
    }
    return null;
  };
}

/**
 * Takes any value as the given type. Only for values that the handler itself reads with its own
 * parser (a settings patch, a stored session), and name that parser where you use this.
 */
export function parsedLater<T>(): Check<T> {
  return () => null;
}

/** The check of a value whose form a type test proves whole. The fault never quotes the value, which may be a secret. */
export function proved<Value>(test: (value: unknown) => value is Value, name: string): Check<Value> {
  return (value, field) => (test(value) ? null : `${field} must be ${name}`);
}

/** A check as a plain yes or no, for callers that have no use for the fault. */
export function guardOf<T>(check: Check<T>): (value: unknown) => value is T {
  return (value): value is T => check(value, 'value') === null;
}
