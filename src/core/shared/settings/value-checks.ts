/*
 * Builds the small checks from which the validators of settings are composed. The factories take
 * bounds or inner checks and return a Check, so their results nest, as in listOf(isName). Types
 * are tested before bounds, so a wrong kind of value gives false and is not converted.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { MAX_LIST_ITEMS, MAX_NAME_LENGTH, MAX_PATH_LENGTH } from './limits.ts';

/** Whether one stored value can be used. Small checks combine into those of whole settings. */
export type Check = (value: unknown) => boolean;

export const isBoolean: Check = (value) => typeof value === 'boolean';

export function textUpTo(maxLength: number, minLength = 0): Check {
  return (value) =>
    typeof value === 'string' && value.length >= minLength && value.length <= maxLength && !value.includes('\0');
}

/** A word: an id, a font, one of several choices. May be empty. */
export const isName = textUpTo(MAX_NAME_LENGTH);
export const isPath = textUpTo(MAX_PATH_LENGTH, 1);

export function oneOf(...choices: readonly string[]): Check {
  return (value) => typeof value === 'string' && choices.includes(value);
}

export interface Range {
  readonly min: number;
  readonly max: number;
}

/**
 * NaN fails both comparisons, so it is refused without a test of its own.
 */
export function numberWithin({ min, max }: Range): Check {
  return (value) => typeof value === 'number' && value >= min && value <= max;
}

export function wholeWithin({ min, max }: Range): Check {
  return (value) => typeof value === 'number' && Number.isSafeInteger(value) && value >= min && value <= max;
}

/**
 * With no checks given it refuses everything.
 */
export function either(...checks: readonly Check[]): Check {
  return (value) => checks.some((check) => check(value));
}

/**
 * The count is tested before the items, so an overlong list is refused without walking it.
 */
export function listOf(item: Check, maxCount = MAX_LIST_ITEMS): Check {
  return (value) => Array.isArray(value) && value.length <= maxCount && value.every(item);
}

/**
 * Keys are checked too: by default an empty name refuses the record.
 */
export function recordOf(member: Check, key: Check = textUpTo(MAX_PATH_LENGTH, 1), maxCount = MAX_LIST_ITEMS): Check {
  return (value) => {
    if (!isPlainRecord(value)) return false;
    const entries = Object.entries(value);
    return entries.length <= maxCount && entries.every(([name, item]) => key(name) && member(item));
  };
}
