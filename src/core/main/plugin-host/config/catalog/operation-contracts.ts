/** What a plugin may hand over for an operation: the checks of the contract, and of one request against it. */
import { forbiddenParamKey } from '#contracts/plugin-api/configuration/apply-many.ts';
import {
  isPluginConfigBindingKind,
  isPluginConfigHostSourceRef,
  isPluginConfigSourceName,
  PLUGIN_CONFIG_SECRET_KINDS,
} from '#contracts/plugin-api/configuration/bindings.ts';
import { isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import { isPluginOpaqueRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginValueMatches } from '#contracts/plugin-api/contracts/value-matching.ts';
import { isPluginValueObjectSchema, PLUGIN_VALUE_SCHEMA_LIMITS } from '#contracts/plugin-api/contracts/value-schema.ts';
import { isSecretRef } from '#contracts/plugin-api/secrets/refs.ts';
import {
  exactArrayValues,
  hasExactKeys,
  isRecord,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { ConfigBindingSlot, ConfigOperationContract } from './contract.ts';
import { PLUGIN_CONFIG_OPERATION_LIMITS as LIMITS } from './limits.ts';

export const PLUGIN_CONFIG_OPERATION_FIELDS = ['id', 'params', 'bindings'] as const;
const ANNOTATION_PREFIX = 'x-vorn-';
const MUST_BE_OBJECT = 'params must use the bounded object ValueSchema';
/** In these lists the order says nothing. */
const UNORDERED_LISTS: readonly string[] = ['required', 'enum', 'bindings'];
/** One order for everybody, whatever the person's language: digests are taken over it. */
const { compare } = new Intl.Collator('en');
const isSecretKind = oneOf(...PLUGIN_CONFIG_SECRET_KINDS);

function isPlain(value: unknown): value is Readonly<Record<string, unknown>> {
  return isRecord(value) && hasExactKeys(value, Object.keys(value));
}

/** Null for a tree of plain data. It never throws and never follows more than so many records and lists. */
export function safeGraphIssue(value: unknown, maxItems: number = LIMITS.graphItems): string | null {
  const seen = new Set<unknown>();
  // A stack of its own instead of recursion, so deep nesting cannot exhaust the call stack.
  const work: unknown[] = [value];
  try {
    while (work.length > 0) {
      const item = work.pop();
      if (item === null || ['string', 'boolean', 'number'].includes(typeof item)) continue;
      // Undefined, functions, symbols and bigints end here. So does a record that is met twice
      // without a cycle: in `{ a: x, b: x }` the second x is already in `seen`.
      if (typeof item !== 'object' || seen.has(item)) return 'the graph must be acyclic JSON data';
      seen.add(item);
      // The root counts too, strings and numbers do not. With the default ceiling 2048 records and
      // lists pass and the next one is refused.
      if (seen.size > maxItems) return 'the graph exceeds its item ceiling';
      if (Array.isArray(item)) {
        const elements = exactArrayValues(item, PLUGIN_VALUE_SCHEMA_LIMITS.arrayItems);
        if (!elements) return 'an array must have exact enumerable data elements';
        work.push(...elements);
      } else {
        if (!isPlain(item)) return 'an object must be a plain enumerable data record';
        // Pushed one by one, since a record has no ceiling on its members here and a very long
        // argument list can overflow the stack.
        for (const member of Object.values(item)) work.push(member);
      }
    }
    return null;
  } catch {
    // A getter or a proxy may throw while it is looked at; that becomes an issue like the others.
    return 'the graph cannot be inspected safely';
  }
}

/** A copy in which nothing but meaning differs between two contracts. */
export function canonicalOperationContract(contract: unknown): unknown {
  return canonicalOf(contract, '');
}

/**
 * `holder` is the key under which the value stands, and it decides whether a list may be sorted.
 * The recursion has no limit of its own, so the value must be a finite tree, as `safeGraphIssue`
 * demands.
 */
function canonicalOf(value: unknown, holder: string): unknown {
  if (Array.isArray(value)) {
    // Elements get no holder, so a list directly inside an `enum` keeps its order.
    const elements = value.map((element) => canonicalOf(element, ''));
    if (!UNORDERED_LISTS.includes(holder)) return elements;
    // Elements are already canonical when they are written, so records that differ only in key
    // order give the same text. `["b", "a"]` under `required` becomes `["a", "b"]`. Where the
    // collator finds two different texts equal, their code units decide.
    return elements
      .map((element) => ({ element, written: JSON.stringify(element) }))
      .toSorted((one, other) => compare(one.written, other.written) || (one.written < other.written ? -1 : 1))
      .map(({ element }) => element);
  }
  if (!isRecord(value)) return value;
  // Keys are sorted by code units, without the collator: `{ b: 1, a: 2 }` becomes `{ a: 2, b: 1
  // }`.
  const keys = Object.keys(value).toSorted();
  return Object.fromEntries(keys.map((key) => [key, canonicalOf(value[key], key)]));
}

/**
 * The graph is checked first, which is what lets the walk below come to an end. The walk adds the
 * rules that hold for config params only, and the general schema check comes last.
 */
export function paramsSchemaIssue(schema: unknown): string | null {
  const graph = safeGraphIssue(schema);
  if (graph) return graph;
  if (!isPlain(schema) || schema['type'] !== 'object') return MUST_BE_OBJECT;
  const work: unknown[] = [schema];
  while (work.length > 0) {
    const node = work.pop();
    if (!isPlain(node)) return 'every params schema node must be a plain data record';
    if (Object.keys(node).some((keyword) => keyword.startsWith(ANNOTATION_PREFIX))) {
      return 'config params cannot carry reference or host annotations';
    }
    if (node['type'] === 'object') {
      const { properties } = node;
      // This holds at every depth the walk reaches, so a nested object cannot let in undeclared
      // keys either.
      if (Object.hasOwn(node, 'entries') || node['additionalProperties'] !== false || !isPlain(properties)) {
        return 'every params object must declare properties and additionalProperties false';
      }
      const name = Object.keys(properties).find(forbiddenParamKey);
      if (name !== undefined) return `params schema cannot name protected field ${name}`;
      work.push(...Object.values(properties));
    }
    // An array without `items` pushes undefined, which the next round refuses as a node that is no
    // plain record.
    if (node['type'] === 'array') work.push(node['items']);
  }
  // The walk passes over other types and unknown keywords, so this call has to judge them.
  return isPluginValueObjectSchema(schema) ? null : MUST_BE_OBJECT;
}

export function bindingSlotIssue(slot: unknown): string | null {
  if (!isPlain(slot)) return 'a binding slot must be a plain data object';
  const { id, kind, required, compatibility, secretKind, source } = slot;
  // A `SecretRef` slot has five fields, with `secretKind`; a `host-source` slot has five, with
  // `source`; another kind has just the four common ones. An unknown kind with those four gets
  // past this check and is refused by its kind below.
  const own = kind === 'SecretRef' ? ['secretKind'] : kind === 'host-source' ? ['source'] : [];
  if (!hasExactKeys(slot, ['id', 'kind', 'required', 'compatibility', ...own])) {
    return 'a binding slot has a closed kind-specific field set';
  }
  // The id is checked before the later messages quote it.
  if (!isPluginLocalId(id)) return 'a binding slot needs a safe local id';
  if (!isPluginConfigBindingKind(kind)) return 'a binding slot has an unsupported kind';
  if (typeof required !== 'boolean') return `binding slot ${id} needs required:boolean`;
  if (!isPluginConfigSourceName(compatibility)) return `binding slot ${id} needs named compatibility metadata`;
  if (kind === 'SecretRef' && !isSecretKind(secretKind)) return `binding slot ${id} needs an exact secret kind`;
  if (kind === 'host-source' && !isPluginConfigSourceName(source)) {
    return `binding slot ${id} needs one named host source`;
  }
  return null;
}

export function pluginConfigOperationContractIssue(contract: unknown): string | null {
  // This must come before `JSON.stringify`, which throws on a cycle or a bigint.
  const graph = safeGraphIssue(contract);
  if (graph) return graph;
  if (!isPlain(contract) || !hasExactKeys(contract, PLUGIN_CONFIG_OPERATION_FIELDS)) {
    return 'a config operation contract has exactly id, params and bindings';
  }
  // Counted in UTF-8 bytes, not characters: an é counts as two. Exactly 65536 bytes still pass.
  if (Buffer.byteLength(JSON.stringify(contract)) > LIMITS.bytes) {
    return 'a config operation contract exceeds its byte ceiling';
  }
  const { id, params, bindings } = contract;
  if (!isPluginLocalId(id)) return 'a config operation needs a local id';
  const schema = paramsSchemaIssue(params);
  if (schema) return schema;
  const slots = exactArrayValues(bindings, LIMITS.bindings);
  if (!slots) return `a config operation names at most ${LIMITS.bindings} binding slots`;
  const seen = new Set<unknown>();
  for (const slot of slots) {
    const issue = bindingSlotIssue(slot);
    if (issue) return issue;
    // The cast holds because `bindingSlotIssue` has just found nothing wrong with the slot.
    const slotId = (slot as ConfigBindingSlot).id;
    if (seen.has(slotId)) return `config operation ${id} names binding ${slotId} twice`;
    seen.add(slotId);
  }
  return null;
}

export function isConfigContract(contract: unknown): contract is ConfigOperationContract {
  return pluginConfigOperationContractIssue(contract) === null;
}

/**
 * The code names the first part that failed, in the order contract, params, bindings; later parts
 * are then not looked at.
 */
export interface ConfigOperationInputIssue {
  readonly code: 'contract_invalid' | 'params_mismatch' | 'bindings_mismatch';
  readonly detail: string;
}

/** Null when the parameters and bindings are what the contract wants. Whether a ref may be used is asked later. */
export function pluginConfigOperationInputIssue(
  contract: unknown,
  params: unknown,
  bindings: unknown,
): ConfigOperationInputIssue | null {
  const issue = (code: ConfigOperationInputIssue['code'], detail: string) => Object.freeze({ code, detail });
  const fault = pluginConfigOperationContractIssue(contract);
  if (fault) return issue('contract_invalid', fault);
  // The same check once more, as a type guard: it lets TypeScript read `contract.params` and
  // `contract.bindings` below.
  if (!isConfigContract(contract)) return issue('contract_invalid', 'a config contract must be admitted');
  // The params are known to be a bounded tree before they are matched against the schema.
  const graph = safeGraphIssue(params);
  if (graph) return issue('params_mismatch', graph);
  if (!pluginValueMatches(params, contract.params)) {
    return issue('params_mismatch', 'params do not match the signed schema');
  }
  if (!isPlain(bindings)) return issue('bindings_mismatch', 'bindings must be a plain data record');
  // Undeclared ids are refused before any slot is looked at, so a surplus binding is reported
  // ahead of a missing one.
  if (Object.keys(bindings).some((id) => !contract.bindings.some((slot) => slot.id === id))) {
    return issue('bindings_mismatch', 'bindings contain an undeclared slot');
  }
  for (const slot of contract.bindings) {
    // Only an absent key counts as left out. An optional slot that is present with the value
    // undefined goes to `fitsSlot` and is refused.
    if (!Object.hasOwn(bindings, slot.id)) {
      if (slot.required) return issue('bindings_mismatch', `binding ${slot.id} is required`);
    } else if (!fitsSlot(slot, bindings[slot.id])) {
      return issue('bindings_mismatch', `binding ${slot.id} is not an exact ${asText(slot.kind)}`);
    }
  }
  return null;
}

/**
 * A secret's own `kind` is compared with the slot's `secretKind`, not with the slot's `kind`. For
 * a host source only the source id is compared; whether its generation is current is not decided
 * here.
 */
function fitsSlot({ kind, secretKind, source }: ConfigBindingSlot, value: unknown): boolean {
  if (!isPlain(value)) return false;
  if (kind === 'SecretRef') return isSecretRef(value) && value.kind === secretKind;
  if (kind === 'host-source') return isPluginConfigHostSourceRef(value) && value.sourceId === source;
  return isPluginOpaqueRef(value);
}
