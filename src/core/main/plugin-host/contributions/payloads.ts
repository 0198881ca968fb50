/*
 * Decides whether an unknown value is plain data, and makes frozen copies. `payloadDataIssue`
 * recurses depth first: `elementsOf` or `membersOf` answers either the values inside or a text
 * that says why not, and the first such text ends the walk. `freezeData` checks nothing itself and
 * `structuredClone` throws on a function, so a caller settles first that the value is plain.
 */
import { PAYLOAD_WALK } from './limits.ts';

/**
 * Only the canonical form: "0" and "12" pass, "01" and "-1" do not.
 */
const INDEX = /^(?:0|[1-9][0-9]*)$/;

/** Null for plain data within the limits. No getter of the value runs. `nodes` is shared by the whole walk. */
export function payloadDataIssue(value: unknown, depth = 0, nodes = { count: 0 }): string | null {
  if (value === null || value === undefined || typeof value === 'string' || typeof value === 'boolean') return null;
  if (typeof value === 'number') return Number.isFinite(value) ? null : 'a payload number is not finite';
  if (typeof value === 'function') return 'a payload carries a function or constructor';
  // The root has depth 0, so depth 64 passes and 65 is refused, which also ends the walk of a
  // cyclic value. A bigint or symbol gets past this line and is refused by `membersOf` for its
  // prototype.
  if (depth > PAYLOAD_WALK.depth) return 'a payload is deeper than the manifest ceiling';
  nodes.count += 1;
  if (nodes.count > PAYLOAD_WALK.nodes) return 'a payload has more nodes than the walk admits';
  const members = Array.isArray(value) ? elementsOf(value) : membersOf(value);
  if (typeof members === 'string') return members;
  for (const member of members) {
    const issue = payloadDataIssue(member, depth + 1, nodes);
    if (issue !== null) return issue;
  }
  return null;
}

/** The values under these keys; null when one is no text, or no plain value. */
function dataUnder(holder: object, keys: readonly PropertyKey[]): unknown[] | null {
  // The descriptor is read instead of the property, since reading an accessor would run its
  // getter. A symbol key gives null and fails the list.
  const descriptors = keys.map((key) =>
    typeof key === 'string' ? Object.getOwnPropertyDescriptor(holder, key) : null,
  );
  // With no keys `every` holds, so an empty record or list passes.
  return descriptors.every((one) => one && 'value' in one) ? descriptors.map((one): unknown => one!.value) : null;
}

function elementsOf(list: unknown[]): unknown[] | string {
  if (Object.getPrototypeOf(list) !== Array.prototype) return 'an array has a foreign prototype';
  const keys = Reflect.ownKeys(list).filter((key) => key !== 'length');
  const elements = keys.every((key) => typeof key === 'string' && INDEX.test(key)) ? dataUnder(list, keys) : null;
  return elements ?? 'an array carries a non-index or accessor property';
}

function membersOf(record: unknown): unknown[] | string {
  const prototype: unknown = Object.getPrototypeOf(record);
  if (prototype !== Object.prototype && prototype !== null) return 'an object has a foreign prototype';
  const keys = Reflect.ownKeys(record as object);
  if (keys.length > PAYLOAD_WALK.keys) return 'an object exceeds the per-record key ceiling';
  return dataUnder(record as object, keys) ?? 'an object carries a symbol or accessor property';
}

/** A deep copy in which every record and list is frozen. */
export function freezeData<Value>(value: Value): Value {
  // The clone comes first so that the caller's own value stays unfrozen.
  const copy = structuredClone(value);
  const work: unknown[] = [copy];
  while (work.length > 0) {
    const next = work.pop();
    // A clone starts unfrozen, so a frozen entry has been handled already; this ends cycles.
    if (typeof next !== 'object' || next === null || Object.isFrozen(next)) continue;
    for (const member of Object.values(Object.freeze(next))) work.push(member);
  }
  return copy;
}
