/** Makes the records of a report read-only before they are checked, so that what is adopted is what was checked. */
import { isPlainRecord } from '../../channels/checks.ts';

/** A check in steps. Its driver may give way at every pause, or drop it. */
export type StepwiseCheck = Generator<void, boolean, void>;

/** Members that the language calls by itself when a record is awaited or written as JSON. */
const activeHooks = ['then', 'toJSON'];

/** An absent `optional` member is added, hidden and without a value, so that nothing can lend it later. */
export function sealReportRecord(value: unknown, optional: readonly string[] = []): boolean {
  if (!isPlainRecord(value) || activeHooks.some((name) => Object.hasOwn(value, name))) return false;
  if (!Reflect.ownKeys(value).every((key) => typeof key === 'string' && isStored(value, key))) return false;
  for (const name of optional) {
    if (Object.hasOwn(value, name)) continue;
    if (name in value || !Object.isExtensible(value)) return false;
    Object.defineProperty(value, name, { value: undefined });
  }
  Object.freeze(value);
  return true;
}

/** Whether the value is a list within the bound, which is then read-only if asked. Read it with `reportItem`. */
export function isReportList(value: unknown, maxLength: number, seal: boolean): value is readonly unknown[] {
  if (!Array.isArray(value) || value.length > maxLength) return false;
  if (seal) Object.freeze(value);
  return true;
}

/** When sealing, an element that is computed on access counts as missing. */
export function reportItem(items: readonly unknown[], index: number, seal: boolean): unknown {
  return !seal || isStored(items, index) ? items[index] : undefined;
}

function isStored(holder: object, key: string | number): boolean {
  return 'value' in (Object.getOwnPropertyDescriptor(holder, key) ?? {});
}
