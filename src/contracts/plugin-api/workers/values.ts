/** Worker values: the plain, bounded data that alone crosses between a plugin's worker and its hosts. */
import { isRecord } from './argument-primitives/primitives.ts';
import { PLUGIN_WORKER_LIMITS, WIRE_FORBIDDEN_KEYS } from './limits.ts';

export type PluginWorkerValue = null | boolean | number | string | readonly PluginWorkerValue[] | PluginWorkerRecord;
export interface PluginWorkerRecord {
  readonly [key: string]: PluginWorkerValue;
}

const { valueDepth, stringLength, valueTextLength, arrayLength, objectKeys, valueItems, idLength } =
  PLUGIN_WORKER_LIMITS;

/** Whether a value may cross. It holds the thread for the whole walk: a window slices the steps below instead. */
export function isPluginWorkerRpcValue(value: unknown): value is PluginWorkerValue {
  const steps = pluginWorkerValueValidationSteps(value);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

export function isPluginWorkerRpcRecord(value: unknown): value is PluginWorkerRecord {
  return isRecord(value) && isPluginWorkerRpcValue(value);
}

export function isPluginWorkerRpcList(value: unknown): value is readonly PluginWorkerValue[] {
  return Array.isArray(value) && isPluginWorkerRpcValue(value);
}

/**
 * Decides in small steps whether a value may cross. It stops at the first limit passed, so its cost is bounded by the
 * limits and not by what was sent. A list or record that is reached twice is refused, also without a cycle.
 */
export function* pluginWorkerValueValidationSteps(
  root: unknown,
  rootDepth = 0,
  maxDepth: number = valueDepth,
): Generator<undefined, boolean, undefined> {
  const values = [root];
  const depths = [rootDepth];
  const seen = new Set<object>();
  let items = 0;
  let text = 0;
  while (values.length > 0) {
    yield;
    const value = values.pop();
    const depth = depths.pop() ?? 0;
    if (depth > maxDepth) return false;
    if (value === null || typeof value === 'boolean' || Number.isFinite(value)) continue;
    if (typeof value === 'string') {
      text += value.length;
      if (value.length > stringLength || text > valueTextLength) return false;
      continue;
    }
    if ((!Array.isArray(value) && !isRecord(value)) || seen.has(value)) return false;
    seen.add(value);
    if (Array.isArray(value)) {
      items += value.length;
      if (value.length > arrayLength || items > valueItems) return false;
      for (let index = 0; index < value.length; index += 1) {
        values.push(value[index]);
        depths.push(depth + 1);
        yield;
      }
      continue;
    }
    const keys: string[] = [];
    for (const key in value) {
      if (Object.hasOwn(value, key) && keys.push(key) > objectKeys) return false;
      yield;
    }
    items += keys.length;
    if (items > valueItems) return false;
    for (const key of keys) {
      text += key.length;
      if (key.length > idLength || WIRE_FORBIDDEN_KEYS.has(key) || text > valueTextLength) return false;
      values.push(value[key]);
      depths.push(depth + 1);
      yield;
    }
  }
  return true;
}

/** A copy that shares nothing with the value and whose records inherit nothing. Only for values that may cross. */
export function clonePluginWorkerValue<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return Array.from(value, clonePluginWorkerValue) as Value;
  const copy: Record<string, unknown> = Object.create(null);
  for (const [key, member] of Object.entries(value)) copy[key] = clonePluginWorkerValue(member);
  return copy as Value;
}

/** The same copy, with a step after each element and member. */
export function* clonePluginWorkerValueSteps<Value>(value: Value): Generator<undefined, Value, undefined> {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) {
    const list: unknown[] = [];
    for (const element of value) {
      list.push(yield* clonePluginWorkerValueSteps(element));
      yield;
    }
    return list as Value;
  }
  const copy: Record<string, unknown> = Object.create(null);
  for (const [key, member] of Object.entries(value)) {
    copy[key] = yield* clonePluginWorkerValueSteps(member);
    yield;
  }
  return copy as Value;
}
