/** The one call by which a plugin changes other tools' configuration. Window and host hold it to the same rules. */
import { isPluginLocalId } from '../contracts/identity.ts';
import { PLUGIN_VALUE_SCHEMA_PROPERTY_RE } from '../contracts/value-schema.ts';
import {
  exactArrayValues,
  hasExactKeys,
  hasOnlyDataMembers,
  isIdentifier,
  isNumber,
  isRecord,
} from '../workers/argument-primitives/primitives.ts';
import { WIRE_FORBIDDEN_KEYS } from '../workers/limits.ts';
import { utf8Length } from '../../shared/json/utf8.ts';
import { isPluginConfigBinding, type PluginConfigBinding } from './bindings.ts';
import { MAX_PLUGIN_CONFIG_APPLY_TARGETS } from './mutation-result.ts';

/**
 * Judges a batch of configuration requests by count, form, size and what the plugin has declared.
 * pluginConfigApplyManyIssue checks the list, the options and the declarations, then hands the
 * rows in order to requestIssue, which shares one set of targets already seen. That in turn leaves
 * the parameters to isSemanticParams and the bindings to isBindings. isPluginConfigApplyManyCall
 * puts a call through the same checks without a manifest, by letting each row declare its own
 * target and operation.
 */
export const PLUGIN_CONFIG_APPLY_LIMITS = Object.freeze({
  requests: MAX_PLUGIN_CONFIG_APPLY_TARGETS,
  paramsDepth: 8,
  paramsTextBytes: 64 * 1024,
  paramsArrayItems: 256,
  paramsItems: 2048,
  paramsKeysPerObject: 64,
  bindings: 16,
});

/** Places and formats come from the catalogue, secrets through bindings: no parameter is named like one. */
const FORBIDDEN_FRAGMENTS = [
  'path',
  'selector',
  'config',
  'document',
  'content',
  'bytes',
  'backup',
  'token',
  'password',
  'secret',
  'credential',
  'filename',
  'format',
];

export interface PluginConfigTargetRequest {
  /** A target that the plugin's manifest declares. */
  readonly localId: string;
  readonly operationId: string;
  readonly params: Readonly<Record<string, unknown>>;
  /** By binding slot. */
  readonly bindings: Readonly<Record<string, PluginConfigBinding>>;
}

export interface PluginConfigApplyOptions {
  /** A repeated call with the same key is answered with the result of the first. */
  readonly idempotencyKey: string;
}

/**
 * Faults of the whole list or the options carry a code alone. A row's fault adds its index, and
 * the ids only once they have passed their own check; an ambiguous declaration names its localId
 * without an index.
 */
export interface PluginConfigApplyIssue {
  readonly code:
    | 'request_count_invalid'
    | 'requests_invalid'
    | 'options_invalid'
    | 'declarations_ambiguous'
    | 'request_shape_invalid'
    | 'target_duplicate'
    | 'target_undeclared'
    | 'operation_undeclared'
    | 'params_invalid'
    | 'bindings_invalid';
  readonly index?: number;
  readonly localId?: string;
  readonly operationId?: string;
}

interface DeclaredTarget {
  readonly id: string;
  readonly operations: readonly string[];
}

/** The names under which a mutation is asked for and found again. */
export const isPluginConfigMutationKey = isIdentifier;

/**
 * Case and punctuation are dropped before the fragments are sought, so "Api-Token" becomes
 * "apitoken" and is refused. The match is anywhere in the name, which also refuses "tokenizer" and
 * "information" (it contains "format"). A new fragment must be lower-case letters and digits, or
 * it can never match. The wire's forbidden keys are compared with the key as written.
 */
export function forbiddenParamKey(key: string): boolean {
  const canonical = key.replaceAll(/[^A-Za-z0-9]/g, '').toLowerCase();
  return WIRE_FORBIDDEN_KEYS.has(key) || FORBIDDEN_FRAGMENTS.some((fragment) => canonical.includes(fragment));
}

/**
 * The record's own names serve as the expected ones, so no name can be wrong; what can still fail
 * is whatever else hasExactKeys asks of a record.
 */
function isPlainDataRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return isRecord(value) && hasExactKeys(value, Object.keys(value));
}

/**
 * Walks the value with its own stack instead of recursion, so deep nesting can't exhaust the call
 * stack. The root is at depth 0 and has to be a record; a list there is refused. Members at depth
 * 8 pass, and anything at depth 9 fails, even a plain number.
 */
export function isSemanticParams(value: unknown): value is Readonly<Record<string, unknown>> {
  if (!isRecord(value)) return false;
  const limits = PLUGIN_CONFIG_APPLY_LIMITS;
  const seen = new Set<unknown>();
  const work: (readonly [value: unknown, depth: number])[] = [[value, 0]];
  let items = 0;
  let textBytes = 0;
  for (let next = work.pop(); next; next = work.pop()) {
    const [item, depth] = next;
    if (depth > limits.paramsDepth) return false;
    // These cost no text; their container has counted them as items. NaN and undefined aren't
    // caught here and end as failures in paramsOf.
    if (item === null || typeof item === 'boolean' || isNumber(item)) continue;
    if (typeof item === 'string') {
      // UTF-8 needs at least one byte for each unit of length, so a string longer than the limit
      // is over it without being measured.
      textBytes += item.length > limits.paramsTextBytes ? item.length : utf8Length(item);
    } else {
      // An object may occur once in the whole tree. This stops cycles, and also refuses one object
      // used under two keys.
      if (seen.has(item)) return false;
      seen.add(item);
      const members = Array.isArray(item) ? exactArrayValues(item, limits.paramsArrayItems) : paramsOf(item);
      if (!members) return false;
      // Counts the members of all lists and records together: nine lists of 250 items each keep to
      // the limit of 256 but exceed 2048 in total.
      items += members.length;
      if (!Array.isArray(item)) for (const key of Object.keys(item as object)) textBytes += key.length;
      // Tested before the members are pushed, so an oversized value doesn't swell the stack.
      if (items > limits.paramsItems) return false;
      for (const member of members) work.push([member, depth + 1]);
    }
    if (textBytes > limits.paramsTextBytes) return false;
  }
  return true;
}

/** A parameter's key is ASCII, so that its length is its size. */
function paramsOf(value: unknown): readonly unknown[] | null {
  // Reflect.ownKeys also counts symbols and non-enumerable names, so those can't slip past the
  // limit of 64.
  if (!isRecord(value) || Reflect.ownKeys(value).length > PLUGIN_CONFIG_APPLY_LIMITS.paramsKeysPerObject) return null;
  const isKey = (key: string): boolean => PLUGIN_VALUE_SCHEMA_PROPERTY_RE.test(key) && !forbiddenParamKey(key);
  return isPlainDataRecord(value) && Object.keys(value).every(isKey) ? Object.values(value) : null;
}

/**
 * An empty record passes. Slot names follow the same pattern as parameter names, but the forbidden
 * fragments don't apply to them, since a slot may well be for a secret.
 */
export function isBindings(value: unknown): value is PluginConfigTargetRequest['bindings'] {
  if (!isPlainDataRecord(value)) return false;
  const slots = Object.entries(value);
  return (
    slots.length <= PLUGIN_CONFIG_APPLY_LIMITS.bindings &&
    slots.every(
      ([slot, binding]) =>
        PLUGIN_VALUE_SCHEMA_PROPERTY_RE.test(slot) &&
        !WIRE_FORBIDDEN_KEYS.has(slot) &&
        isRecord(binding) &&
        hasOnlyDataMembers(binding) &&
        isPluginConfigBinding(binding),
    )
  );
}

function isPluginConfigApplyOptions(value: unknown): value is PluginConfigApplyOptions {
  return (
    isRecord(value) && hasExactKeys(value, ['idempotencyKey']) && isPluginConfigMutationKey(value['idempotencyKey'])
  );
}

/** The first fault of a call by a plugin that declares these targets, or nothing. */
export function pluginConfigApplyManyIssue(
  requests: unknown,
  options: unknown,
  declarations: readonly DeclaredTarget[],
): PluginConfigApplyIssue | undefined {
  const max = PLUGIN_CONFIG_APPLY_LIMITS.requests;
  // A list of the wrong length gets its own code here; a value that is no list goes on and becomes
  // 'requests_invalid'.
  if (Array.isArray(requests) && (requests.length < 1 || requests.length > max)) {
    return { code: 'request_count_invalid' };
  }
  const rows = exactArrayValues(requests, max);
  if (!rows) return { code: 'requests_invalid' };
  if (!isPluginConfigApplyOptions(options)) return { code: 'options_invalid' };
  const declared = new Map<string, readonly string[]>();
  for (const { id, operations } of declarations) {
    // Without this the Map would silently keep the later declaration of two with the same id.
    if (declared.has(id)) return { code: 'declarations_ambiguous', localId: id };
    declared.set(id, operations);
  }
  const seen = new Set<string>();
  for (const [index, row] of rows.entries()) {
    const issue = requestIssue(row, index, declared, seen);
    if (issue) return issue;
  }
  return undefined;
}

function requestIssue(
  row: unknown,
  index: number,
  declared: ReadonlyMap<string, readonly string[]>,
  seen: Set<string>,
): PluginConfigApplyIssue | undefined {
  if (!isRecord(row) || !hasExactKeys(row, ['localId', 'operationId', 'params', 'bindings'])) {
    return { code: 'request_shape_invalid', index };
  }
  const { localId, operationId, params, bindings } = row;
  if (!isPluginLocalId(localId)) return { code: 'request_shape_invalid', index };
  if (!isPluginLocalId(operationId)) return { code: 'request_shape_invalid', index, localId };
  // A target may appear once in a call, even if the second row asks for another operation. The set
  // is filled before the manifest is consulted, so a repeat is judged only against earlier rows.
  if (seen.has(localId)) return { code: 'target_duplicate', index, localId };
  seen.add(localId);
  const operations = declared.get(localId);
  const place = { index, localId, operationId };
  if (!operations) return { code: 'target_undeclared', ...place };
  if (!operations.includes(operationId)) return { code: 'operation_undeclared', ...place };
  if (!isSemanticParams(params)) return { code: 'params_invalid', ...place };
  return isBindings(bindings) ? undefined : { code: 'bindings_invalid', ...place };
}

/**
 * Meets the options check where only the requests are in question; the key appears in no answer.
 */
const ANY_OPTIONS: PluginConfigApplyOptions = { idempotencyKey: 'any' };

export function isPluginConfigTargetRequests(value: unknown): value is readonly PluginConfigTargetRequest[] {
  return isPluginConfigApplyManyCall(value, ANY_OPTIONS);
}

/** The form of a call alone, for whoever doesn't know the manifest. */
export function isPluginConfigApplyManyCall(
  requests: unknown,
  options: unknown,
): requests is readonly PluginConfigTargetRequest[] {
  const rows = exactArrayValues(requests, PLUGIN_CONFIG_APPLY_LIMITS.requests);
  // Covers both a value that is no proper list and an empty one.
  if (!rows?.length) return false;
  const declarations: DeclaredTarget[] = [];
  for (const row of rows) {
    if (!isRecord(row) || !hasOnlyDataMembers(row)) return false;
    const { localId, operationId } = row;
    if (typeof localId !== 'string' || typeof operationId !== 'string') return false;
    // A row that declares itself can't be undeclared. Two rows with one localId become two
    // declarations with one id, so the call fails as ambiguous and duplicates stay refused.
    declarations.push({ id: localId, operations: [operationId] });
  }
  return pluginConfigApplyManyIssue(rows, options, declarations) === undefined;
}
