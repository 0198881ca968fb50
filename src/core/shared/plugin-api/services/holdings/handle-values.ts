/** How a handle stands in the answer that a consumer gets. */
import { isPluginServiceHandleRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

/** The one member of the record that takes the place of a provider's closing function. */
export const SERVICE_HANDLE_TOKEN = '@serviceHandle';
/** The one member of the record that stands for an object of a builtin provider. */
export const BUILTIN_SERVICE_API = '@builtinServiceApi';

export interface BuiltinServiceApi {
  readonly ref: PluginRef;
  /** As the consumer asked for it. */
  readonly name: string;
  readonly version: number;
  readonly methods: readonly string[];
  /** For each method that opens a subscription, the member of its answer that closes it. */
  readonly subscriptions: Readonly<Record<string, string>>;
}

export function areDistinctTexts(value: unknown): value is readonly string[] {
  return Array.isArray(value) && new Set(value.filter((each) => typeof each === 'string')).size === value.length;
}

export function builtinServiceApiValue(value: unknown): BuiltinServiceApi | null {
  const api = isRecord(value) && Object.keys(value).length === 1 ? value[BUILTIN_SERVICE_API] : null;
  if (!isRecord(api) || Object.keys(api).length !== 5) return null;
  const { ref, name, version, methods, subscriptions } = api;
  const isValid =
    isPluginServiceHandleRef(ref) &&
    typeof name === 'string' &&
    isWholeNumber(version, 1) &&
    areDistinctTexts(methods) &&
    isRecord(subscriptions) &&
    Object.entries(subscriptions).every(([method, member]) => methods.includes(method) && typeof member === 'string');
  return isValid ? (api as unknown as BuiltinServiceApi) : null;
}
