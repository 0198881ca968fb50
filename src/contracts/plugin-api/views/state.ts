/** Durable view state: the parameters and restore state of a tab, which outlive the plugin's code and the session. */
import { ownRow } from '../contracts/own.ts';
import { isPluginRefHandle } from '../contracts/refs.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { WIRE_FORBIDDEN_KEYS } from '../workers/limits.ts';
import { isPluginConfigProtectedDocumentIdentity, isPluginViewRecordId } from './ids.ts';
import { bytesOf } from './json-size.ts';

export const PLUGIN_VIEW_STATE_LIMITS = Object.freeze({
  /** The root is at depth 0. */
  depth: 16,
  nodes: 8192,
  stringLength: 32 * 1024,
  keyLength: 128,
  /** One set of parameters, one restore state, one dialog result. Long texts belong in a document slot. */
  payloadBytes: 64 * 1024,
  /** All restore states of one plugin in a layout, and of all live records of a window. */
  restoreAggregateBytes: 1024 * 1024,
  /** Writes of one record's restore state. Each one makes the window save its session. */
  commitsPerSecond: 10,
});

const REF_BEARING_KEYS = ['handle', 'ref'];

export type PluginViewState = null | boolean | number | string | readonly PluginViewState[] | PluginViewParams;

export interface PluginViewParams {
  readonly [key: string]: PluginViewState;
}

/** Null for durable view state, else a sentence that names the first fault. */
export function pluginViewStateIssue(state: unknown, options?: { readonly allowRefs?: boolean }): string | null {
  const { depth: maxDepth, nodes: maxNodes, keyLength } = PLUGIN_VIEW_STATE_LIMITS;
  let nodes = 0;

  function walk(value: unknown, path: string, depth: number): string | null {
    if (depth > maxDepth) return `${path} is nested deeper than ${maxDepth}`;
    if (++nodes > maxNodes) return `state holds more than ${maxNodes} values`;
    if (typeof value !== 'object' || value === null) return scalarIssue(value, path);
    if (Array.isArray(value)) {
      for (const [index, element] of value.entries()) {
        const issue = walk(element, `${path}[${index}]`, depth + 1);
        if (issue) return issue;
      }
      return null;
    }
    if (!isRecord(value)) return `${path} is a ${classNameOf(value)} instance, which is not data`;
    if (options?.allowRefs !== true && REF_BEARING_KEYS.some((key) => isPluginRefHandle(ownRow(value, key)))) {
      return `${path} looks like an opaque reference, which does not survive a session`;
    }
    for (const [key, member] of Object.entries(value)) {
      if (WIRE_FORBIDDEN_KEYS.has(key)) return `${path} has a reserved key ${key}`;
      if (key.length > keyLength) return `a key at ${path} is longer than ${keyLength}`;
      if (member === undefined) return `${path}.${key} is undefined, which is not data`;
      const issue = walk(member, `${path}.${key}`, depth + 1);
      if (issue) return issue;
    }
    return null;
  }

  return walk(state, '$', 0);
}

function scalarIssue(value: unknown, path: string): string | null {
  const { stringLength } = PLUGIN_VIEW_STATE_LIMITS;
  if (value === null || typeof value === 'boolean') return null;
  if (typeof value === 'number') return Number.isFinite(value) ? null : `${path} is not a finite number`;
  if (typeof value !== 'string') return `${path} is a ${typeof value}, which is not data`;
  if (value.length > stringLength) return `the string at ${path} is longer than ${stringLength}`;
  if (isPluginConfigProtectedDocumentIdentity(value)) {
    return `${path} carries a protected configuration document identity`;
  }
  return isPluginViewRecordId(value) ? `${path} carries a host view record id` : null;
}

function classNameOf(instance: object): string {
  const name: unknown = (instance.constructor as { readonly name?: unknown } | undefined)?.name;
  return typeof name === 'string' && name !== '' ? name : 'class';
}

/** The measure of every budget of view state. Null stands for no state and costs nothing. */
export function pluginViewStateBytes(state: unknown): number {
  return state === null ? 0 : bytesOf(state);
}

/** A deep-frozen copy of state that has passed `pluginViewStateIssue`. */
export function freezeState<State>(state: State): State {
  if (state === null || ['boolean', 'number', 'string'].includes(typeof state)) return state;
  if (Array.isArray(state)) return Object.freeze(Array.from(state, (element) => freezeState(element))) as State;
  if (!isRecord(state)) throw new TypeError('validated view state must be data');
  const members = Object.entries(state).map(([key, member]) => [key, freezeState(member)]);
  return Object.freeze(Object.fromEntries(members));
}

/** The path of the first view record id in a value of any depth, as a text or as a key, which is never written out. */
export function pluginViewRecordIdDisclosure(
  value: unknown,
  path = '$',
  seen: WeakSet<object> = new WeakSet(),
): string | null {
  const pending: (readonly [value: unknown, path: string])[] = [[value, path]];
  for (let next = pending.pop(); next; next = pending.pop()) {
    const [item, at] = next;
    if (isPluginViewRecordId(item)) return at;
    if (typeof item !== 'object' || item === null || ArrayBuffer.isView(item) || seen.has(item)) continue;
    seen.add(item);
    for (const [key, member] of Object.entries(item).reverse()) {
      if (isPluginViewRecordId(key)) pending.push([key, `${at}.<key>`]);
      else pending.push([member, Array.isArray(item) ? `${at}[${key}]` : `${at}.${key}`]);
    }
  }
  return null;
}
