/**
 * A worker value as one text that can be cut into chunks. It is JSON, with every list, record and negative zero under
 * a tag, since JSON alone loses the sign of zero: `["a", elements]`, `["o", [key, member] pairs]`, `["z"]`.
 */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isRecord } from './argument-primitives/primitives.ts';
import { BROKER_RESULT_ENCODING_LIMITS } from './broker-results.ts';
import { PLUGIN_WORKER_LIMITS, WIRE_FORBIDDEN_KEYS } from './limits.ts';
import { isPluginWorkerRpcValue, type PluginWorkerValue } from './values.ts';

const { valueDepth, stringLength, valueTextLength, arrayLength, objectKeys, valueItems, idLength } =
  PLUGIN_WORKER_LIMITS;

function overBudget(): never {
  throw new Error('broker_result_budget');
}

function notAValue(): never {
  throw new Error('broker_result_value');
}

/** Throws "broker_result_budget" for a limit passed and "broker_result_value" for what is no worker value. */
export function encodeBrokerResultMeasured(value: unknown): { readonly encoded: string; readonly bytes: number } {
  const encoded = JSON.stringify(taggedTree(value));
  const bytes = utf8Length(encoded);
  if (bytes > BROKER_RESULT_ENCODING_LIMITS.bytes) overBudget();
  return { encoded, bytes };
}

export function encodeBrokerResult(value: unknown): string {
  return encodeBrokerResultMeasured(value).encoded;
}

function taggedTree(root: unknown): unknown {
  const seen = new Set<object>();
  let items = 0;
  let text = 0;

  function countItems(count: number, most: number): void {
    items += count;
    if (count > most || items > valueItems) overBudget();
  }

  function countText({ length }: string): void {
    text += length;
    if (length > stringLength || text > valueTextLength) overBudget();
  }

  /** Read through its descriptor, so that no accessor runs: one has no value there, like a hole. */
  function member(owner: object, key: string | number, depth: number): unknown {
    const descriptor = Object.getOwnPropertyDescriptor(owner, key);
    return descriptor && 'value' in descriptor ? encode(descriptor.value, depth + 1) : notAValue();
  }

  function encode(value: unknown, depth: number): unknown {
    if (depth > valueDepth) overBudget();
    if (value === null || typeof value === 'boolean') return value;
    if (Number.isFinite(value)) return Object.is(value, -0) ? ['z'] : value;
    if (typeof value === 'string') {
      countText(value);
      return value;
    }
    if ((!Array.isArray(value) && !isRecord(value)) || seen.has(value)) notAValue();
    seen.add(value);
    if (Array.isArray(value)) {
      countItems(value.length, arrayLength);
      const elements: unknown[] = [];
      for (let index = 0; index < value.length; index += 1) elements.push(member(value, index, depth));
      return ['a', elements];
    }
    const keys = Object.keys(value);
    countItems(keys.length, objectKeys);
    const pairs = keys.map((key) => {
      if (key.length > idLength || WIRE_FORBIDDEN_KEYS.has(key)) notAValue();
      countText(key);
      return [key, member(value, key, depth)];
    });
    return ['o', pairs];
  }

  return encode(root, 0);
}

/** The value of an encoded result. Throws "broker_result_value" for any text that the encoder can't have written. */
export function decodeBrokerResult(encoded: string): PluginWorkerValue {
  let tree: unknown;
  try {
    tree = JSON.parse(encoded);
  } catch {
    notAValue();
  }
  const value = untagged(tree, 0);
  return isPluginWorkerRpcValue(value) ? value : notAValue();
}

function untagged(node: unknown, depth: number): unknown {
  if (typeof node !== 'object' || node === null) return node;
  if (!Array.isArray(node) || depth > valueDepth) notAValue();
  const [tag, payload]: unknown[] = node;
  if (tag === 'z' && node.length === 1) return -0;
  if (node.length !== 2 || !Array.isArray(payload)) notAValue();
  if (tag === 'a') return payload.map((element) => untagged(element, depth + 1));
  if (tag !== 'o') notAValue();
  const record: Record<string, unknown> = {};
  for (const pair of payload) {
    const [key, member]: unknown[] = Array.isArray(pair) && pair.length === 2 ? pair : notAValue();
    if (typeof key !== 'string' || WIRE_FORBIDDEN_KEYS.has(key) || Object.hasOwn(record, key)) notAValue();
    record[key] = untagged(member, depth + 1);
  }
  return record;
}
