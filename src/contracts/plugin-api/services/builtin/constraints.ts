/** What a builtin schema may ask of a value beside its type. No getter of the value is ever run. */
import { CODE_PATTERN } from '../../../shared/boundary/limits.ts';
import { utf8Length } from '../../../shared/json/utf8.ts';
import { isAgentTaskWorkspacePath } from '../../agents/workspace-path.ts';
import { isBoolean, isNonEmptyString, utf8TextWithin } from '../../workers/argument-primitives/primitives.ts';
import type { BuiltinConstraint, BuiltinSchemaNode, BuiltinValuePath } from './schema.ts';

/**
 * `ok: true` without a `value` says that nothing is there, which callers may accept; `ok: false`
 * says that the value could not be read by the rules.
 */
export type BuiltinProjection = { readonly ok: true; readonly value?: unknown } | { readonly ok: false };
const REFUSED = Object.freeze({ ok: false } as const);

const TIMESTAMP = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/;
const DATE = /^\d{4}-\d{2}-\d{2}$/;

/** Also an instance of a class: builtin services hand over objects with methods. */
export function isBuiltinRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * A success must have its own `value` member, which may be undefined: `{ ok: true, value:
 * undefined }` passes and `{ ok: true }` does not. A failure needs a well-formed code, both
 * messages and `retriable`.
 */
export function isOperationResult(value: unknown): value is { readonly ok: boolean; readonly value?: unknown } {
  if (!isBuiltinRecord(value)) return false;
  if (value['ok'] === true) return Object.hasOwn(value, 'value');
  const { error } = value;
  return (
    value['ok'] === false &&
    isBuiltinRecord(error) &&
    typeof error['code'] === 'string' &&
    CODE_PATTERN.test(error['code']) &&
    isNonEmptyString(error['message_ru'], Infinity) &&
    isNonEmptyString(error['message_en'], Infinity) &&
    isBoolean(error['retriable'])
  );
}

/** The value's own members over the node's `defaults`, over its `presets`. */
export function applyBuiltinSchemaTransform(value: unknown, node: BuiltinSchemaNode): BuiltinProjection {
  // A name in `forbidOwn` is refused outright, so that a value cannot replace the preset of that
  // name.
  if (!isBuiltinRecord(value) || node.forbidOwn?.some((name) => Object.hasOwn(value, name))) return REFUSED;
  // Later sources win: the preset "a" and the default "b" give "b", and a member "c" of the value
  // then replaces that. Without a prototype, a member called `__proto__` is stored like any other.
  const projection: Record<string, unknown> = Object.assign(Object.create(null), node.presets, node.defaults);
  for (const name of Object.keys(value)) {
    const member = selected(value, [name]);
    if (!member.ok) return REFUSED;
    projection[name] = member.value;
  }
  return { ok: true, value: projection };
}

/**
 * Follows a path through own members. Over `{}` the path a, b ends as absent; over `{ a: 1 }` it
 * is refused, because 1 has no members to look into. An empty path gives the value itself.
 */
export function selected(value: unknown, path: BuiltinValuePath): BuiltinProjection {
  let reached = value;
  for (const name of path) {
    if (!isBuiltinRecord(reached)) return REFUSED;
    const member = Object.getOwnPropertyDescriptor(reached, name);
    if (!member) return { ok: true };
    // The descriptor of an accessor has no `value`, so it is recognised here without being called.
    if (!('value' in member)) return REFUSED;
    reached = member.value;
  }
  return { ok: true, value: reached };
}

/** A moment in UTC that prints back as it was written; with `allowDate` also such a day. */
export function canonicalDate(value: unknown, allowDate: boolean): boolean {
  if (typeof value !== 'string') return false;
  const timestamp = allowDate && DATE.test(value) ? `${value}T00:00:00.000Z` : value;
  // The pattern only checks where the digits stand. The round trip catches moments that do not
  // exist: 30 February comes back as another day or as null, never as it was written.
  return TIMESTAMP.test(timestamp) && new Date(timestamp).toJSON() === timestamp;
}

export function matchBuiltinValueConstraints(value: unknown, node: BuiltinSchemaNode): boolean {
  if (node.maxUtf8Bytes !== undefined && !utf8TextWithin(value, node.maxUtf8Bytes)) return false;
  if (node.canonicalTimestamp && !canonicalDate(value, false)) return false;
  // `DATE` is tested first because `canonicalDate` with true also takes a full moment, which a
  // date-only node must refuse.
  if (node.canonicalDate && !(typeof value === 'string' && DATE.test(value) && canonicalDate(value, true)))
    return false;
  if (node.workspacePath && !isAgentTaskWorkspacePath(value)) return false;
  return (node.constraints ?? []).every((rule) => (rule.kind === 'sumLengths' ? lengthsFit : sizeFits)(value, rule));
}

/**
 * One sum runs over all the paths. With a maximum of 3, lists of 1 and 2 fit and lists of 2 and 2
 * do not. An absent list adds nothing; anything else that is not an array fails.
 */
function lengthsFit(value: unknown, { paths = [], maximum }: BuiltinConstraint): boolean {
  let sum = 0;
  return paths.every((path) => {
    const list = selected(value, path);
    if (!list.ok) return false;
    return list.value === undefined || (Array.isArray(list.value) && (sum += list.value.length) <= maximum);
  });
}

/**
 * Measures the JSON text, quotes included: "ab" takes 4 bytes and "abc" takes 5. An absent part
 * counts as 0 bytes. `JSON.stringify` throws on a cycle or a bigint, and that counts as not
 * fitting.
 */
function sizeFits(value: unknown, { path = [], maximum }: BuiltinConstraint): boolean {
  const part = selected(value, path);
  try {
    return part.ok && utf8Length(JSON.stringify(part.value) ?? '') <= maximum;
  } catch {
    return false;
  }
}
