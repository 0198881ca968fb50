/** What a product package's codec makes of an operation and of the data that only the host has. */
import { parseStrictJson } from '../../shared/json/strict.ts';
import { freezeTree } from '../contracts/freeze-tree.ts';
import { isPluginLocalId } from '../contracts/identity.ts';
import { hasExactKeys, hasOnlyKeys, isNonEmptyString, isRecord } from '../workers/argument-primitives/primitives.ts';

export const PLUGIN_CONFIG_MATERIALIZATION_LIMITS = Object.freeze({
  maxBytes: 512 * 1024,
  maxDepth: 32,
  maxTokens: 65_536,
  maxValues: 16_384,
});
const MAX_ADAPTER_INPUT_LENGTH = 2048;
const MAX_GATEWAY_TEXT_LENGTH = 2048;

export interface ConfigMaterializationTask {
  readonly operation: string;
  readonly params: Readonly<Record<string, unknown>>;
  /** By binding slot. */
  readonly hostSources: Readonly<Record<string, unknown>>;
}

/** Where an agent tool reaches this application, and what it shows to read. */
export interface ConfigGatewayInput {
  readonly endpoint: string;
  readonly readToken: string;
}

/** Exactly one of `gateway` and `adapterInput` is there. */
export interface ConfigMaterialization {
  readonly operation: string;
  readonly gateway?: ConfigGatewayInput;
  readonly adapterInput?: string;
  readonly secret?: true;
}

/**
 * The fresh bytes are decoded at once, so a task with a wrong shape fails here at its sender and
 * not at the reader. On failure nobody else holds the bytes, so they are wiped; on success the
 * caller owns them and has to wipe them, as snapshotTask does.
 */
export function encodeConfigMaterializationTask(task: ConfigMaterializationTask): Uint8Array<ArrayBuffer> {
  const bytes = encodeConfigMaterialization(task);
  try {
    decodeConfigMaterializationTask(bytes);
    return bytes;
  } catch (error) {
    bytes.fill(0);
    throw error;
  }
}

export function decodeConfigMaterializationTask(bytes: unknown): ConfigMaterializationTask {
  const task = parseStrictJson(bytes, PLUGIN_CONFIG_MATERIALIZATION_LIMITS);
  const isTask =
    isRecord(task) &&
    hasExactKeys(task, ['operation', 'params', 'hostSources']) &&
    isPluginLocalId(task['operation']) &&
    isRecord(task['params']) &&
    isRecord(task['hostSources']);
  // Only the outer shape is settled here: what `params` and `hostSources` contain stays unknown to
  // the types, and the result isn't frozen.
  if (!isTask) throw new Error('Config materialization task is invalid');
  return task as unknown as ConfigMaterializationTask;
}

/** Null when the codec has nothing to write. */
export function decodeConfigMaterializationResult(
  bytes: unknown,
  expectedOperation: string,
): ConfigMaterialization | null {
  const result = parseStrictJson(bytes, PLUGIN_CONFIG_MATERIALIZATION_LIMITS);
  if (result === null) return null;
  const invalid = new Error('Config materialization result is invalid');
  // Unknown keys are refused, while missing ones are left to the checks below.
  if (!isRecord(result) || !hasOnlyKeys(result, ['operation', 'gateway', 'adapterInput', 'secret'])) throw invalid;
  const { operation, gateway, adapterInput } = result;
  // An own `secret` has to be true. `secret: false` is refused, so the key's presence and its
  // meaning can't differ.
  if (operation !== expectedOperation || (Object.hasOwn(result, 'secret') && result['secret'] !== true)) throw invalid;
  // Equal answers mean both or neither: `{}` gives false === false and is refused.
  if (Object.hasOwn(result, 'gateway') === Object.hasOwn(result, 'adapterInput')) throw invalid;
  // A malformed `gateway` falls through, but then `adapterInput` is absent, so the check after
  // this block refuses it with the same error.
  if (isConfigGatewayInput(gateway)) {
    const { endpoint, readToken } = gateway;
    // A gateway carries a read token, so its result is marked secret even when the codec didn't
    // say so.
    return freezeTree({ operation: expectedOperation, gateway: { endpoint, readToken }, secret: true });
  }
  if (!isNonEmptyString(adapterInput, MAX_ADAPTER_INPUT_LENGTH)) throw invalid;
  const secret = result['secret'] === true ? ({ secret: true } as const) : {};
  return Object.freeze({ operation: expectedOperation, adapterInput, ...secret });
}

export function isConfigGatewayInput(value: unknown): value is ConfigGatewayInput {
  return (
    isRecord(value) &&
    hasExactKeys(value, ['endpoint', 'readToken']) &&
    isNonEmptyString(value['endpoint'], MAX_GATEWAY_TEXT_LENGTH) &&
    isNonEmptyString(value['readToken'], MAX_GATEWAY_TEXT_LENGTH)
  );
}

/** A frozen copy that no later change of the given values reaches. */
export function snapshotTask(
  operation: string,
  params: ConfigMaterializationTask['params'],
  hostSources: ConfigMaterializationTask['hostSources'],
): ConfigMaterializationTask {
  // Going through bytes makes the copy, and the bytes are wiped whether or not decoding succeeds.
  const bytes = encodeConfigMaterializationTask({ operation, params, hostSources });
  try {
    return freezeTree(decodeConfigMaterializationTask(bytes));
  } finally {
    bytes.fill(0);
  }
}

/** Refuses whatever JSON would drop, change or compute. */
export function encodeConfigMaterialization(value: unknown): Uint8Array<ArrayBuffer> {
  // An explicit stack replaces recursion. An object that contains itself keeps refilling the stack
  // until the count ends the walk, so it never reaches JSON.stringify.
  const work: unknown[] = [value];
  let count = 0;
  while (work.length > 0) {
    const item = work.pop();
    // Containers count as well as leaves, the root included: an array of 16,384 zeros inside `{
    // value }` makes 16,386 values, over the bound of 16,384.
    if ((count += 1) > PLUGIN_CONFIG_MATERIALIZATION_LIMITS.maxValues) {
      throw new Error('Config materialization is too large');
    }
    // NaN and the infinities fail Number.isFinite and are refused on the next line; JSON would
    // write them as null.
    if (item === null || typeof item === 'string' || typeof item === 'boolean' || Number.isFinite(item)) continue;
    if (typeof item !== 'object') throw new Error('Config materialization contains a non-data value');
    if (Array.isArray(item)) work.push(...elementsOf(item));
    else work.push(...membersOfRecord(item));
  }
  const bytes = new TextEncoder().encode(JSON.stringify(value));
  try {
    // The walk counts only values, so the finished text is also held to the limits that the
    // decoders apply.
    parseStrictJson(bytes, PLUGIN_CONFIG_MATERIALIZATION_LIMITS);
    return bytes;
  } catch (error) {
    bytes.fill(0);
    throw error;
  }
}

function elementsOf(list: readonly unknown[]): unknown[] {
  // A dense array's own keys are its indices and `length`: Array(2) has one key, not three, and is
  // refused.
  if (Object.getPrototypeOf(list) !== Array.prototype || Reflect.ownKeys(list).length !== list.length + 1) {
    throw new Error('Config materialization array is invalid');
  }
  return Array.from(list.keys(), (index) => {
    // A hole and an extra named property can cancel out in the key count, so each index is tested
    // too.
    if (!Object.hasOwn(list, index)) throw new Error('Config materialization array field is invalid');
    return dataMember(list, index);
  });
}

function membersOfRecord(record: object): unknown[] {
  if (!isRecord(record)) throw new Error('Config materialization is not plain data');
  // Reflect.ownKeys also lists symbols and non-enumerable keys, which JSON would drop silently;
  // dataMember turns them into errors.
  return Reflect.ownKeys(record).map((key) => dataMember(record, key));
}

function dataMember(holder: object, key: PropertyKey): unknown {
  // The descriptor is read instead of the property, so a getter is refused without being run.
  const member = Object.getOwnPropertyDescriptor(holder, key);
  if (typeof key === 'symbol' || !member?.enumerable || !('value' in member)) {
    throw new Error('Config materialization contains an accessor');
  }
  return member.value;
}
