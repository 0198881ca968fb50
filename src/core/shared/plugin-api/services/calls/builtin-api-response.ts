/** When a service of the product's own answers with an object, its methods become calls of the same service. */
import { isPluginServiceHandleRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { builtinServiceApiMethods } from '#contracts/plugin-api/services/builtin/schema.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { BUILTIN_SERVICE_API } from '../holdings/handle-values.ts';
import type { PluginServiceHandles } from '../holdings/handles.ts';
import { LEGACY_WORKER_CALLBACK_TOKEN } from '../legacy-values.ts';

/** What is fixed of a call before its provider is entered. */
export interface BuiltinDispatchPlan {
  readonly descriptor: { readonly builtin?: Pick<BuiltinServiceAsset, 'normalized'> | null | undefined };
  readonly operation: string;
  readonly binding: { readonly name: string; readonly version: number; readonly id: string };
  /** The consumer's requirement. */
  readonly lookup?: { readonly id: string; readonly version?: number | undefined } | undefined;
  assertCurrent(): void;
}

export interface BuiltinProviderPort {
  /** Calls a function inside the provider's worker. */
  callback(id: string, args: readonly unknown[]): Promise<unknown>;
  /** Tells the provider's worker that one of its own handles is held from now on. */
  adoptHandle(local: PluginRef): void;
}

export interface BuiltinApiResponse {
  readonly local: PluginRef;
  readonly semantic: Readonly<Record<string, (...args: unknown[]) => Promise<unknown>>>;
  /** For an answer that does not reach the consumer. */
  close(): Promise<unknown>;
  mint(): { readonly value: ReturnType<PluginServiceHandles['mintApi']>; readonly ref: PluginRef };
}

export type BuiltinReentry<Plan> = (
  plan: Plan,
  ref: PluginRef,
  method: string,
  args: readonly unknown[],
) => Promise<unknown>;

/** A provider answers an API as a record with this one member, whose value is its own handle. */
export function builtinLocalApiRef(answer: unknown): PluginRef | null {
  const ref = isRecord(answer) && Object.keys(answer).length === 1 ? answer[BUILTIN_SERVICE_API] : null;
  return isPluginServiceHandleRef(ref) ? ref : null;
}

/** Null for an answer that is no API. */
export function prepareBuiltinApiResponse<Plan extends BuiltinDispatchPlan>(
  plan: Plan,
  answer: unknown,
  provider: BuiltinProviderPort,
  handles: Pick<PluginServiceHandles, 'mintApi'>,
  reenter: BuiltinReentry<Plan>,
): BuiltinApiResponse | null {
  const local = builtinLocalApiRef(answer);
  if (!local) return null;
  const { descriptor, operation, binding, lookup } = plan;
  const asset = descriptor.builtin?.normalized;
  const methods = asset ? [...new Set(builtinServiceApiMethods(asset, operation))] : [];
  if (!asset || methods.length === 0) {
    throw pluginMainServiceRefused('service_response_invalid', 'The operation did not declare a returned API');
  }
  let published: PluginRef | null = null;
  const semantic = methods.map((method) => {
    const call = async (...args: unknown[]): Promise<unknown> => {
      if (published && isPluginWorkerRpcValue(args)) return reenter(plan, published, method, args);
      throw pluginMainServiceRefused('service_request_invalid', 'The API call has no current published handle');
    };
    return [method, call] as const;
  });
  const close = (): Promise<unknown> => provider.callback(local.handle, []);
  return {
    local,
    semantic: Object.freeze(Object.fromEntries(semantic)),
    close,
    mint() {
      plan.assertCurrent();
      const { name: service, version, id } = binding;
      const where = { service, lookup: lookup?.id, version: lookup?.version ?? version, operation, provider: id };
      const value = handles.mintApi(local, where, methods, close, builtinSubscriptions(asset, methods));
      const { ref } = value[BUILTIN_SERVICE_API];
      published = ref;
      provider.adoptHandle(local);
      return { value, ref };
    },
  };
}

/** For each method that opens a subscription, the member of its answer that ends it. */
export function builtinSubscriptions(
  { operations, operationDefaults }: BuiltinServiceAsset['normalized'],
  methods: readonly string[],
): Record<string, string> {
  const closers = methods.flatMap((method) => {
    const row = Object.hasOwn(operations, method) ? operations[method] : undefined;
    const events = row?.events ?? operationDefaults.events ?? [];
    return row?.responseHandle?.close && events.length > 0 ? [[method, row.responseHandle.close] as const] : [];
  });
  return Object.fromEntries(closers);
}

/** Ends what an operation has opened, when its answer comes after the call was given up. */
export function lateFactoryCleanup(
  provider: Pick<BuiltinProviderPort, 'callback'>,
  close: string,
): (value: unknown) => Promise<void> {
  return async (value) => {
    const closer = isRecord(value) && Object.hasOwn(value, close) ? value[close] : null;
    const id = isRecord(closer) && Object.keys(closer).length === 1 ? closer[LEGACY_WORKER_CALLBACK_TOKEN] : null;
    if (typeof id === 'string') await provider.callback(id, []);
  };
}
