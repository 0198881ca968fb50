/** Objects that a provider of the product's own has answered with. Their functions are calls of the same service. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServiceApi } from '../../../services/contract.ts';

export interface ReturnedApi {
  /** The provider's own. */
  readonly local: PluginRef;
  readonly methods: readonly string[];
  /** For each method that opens a subscription, the member of its answer that ends it. */
  readonly subscriptions: Readonly<Record<string, string>>;
  close(): Promise<unknown>;
  adopt(): void;
}

const returned = new WeakMap<object, ReturnedApi>();

export function createReturnedApi(
  api: ReturnedApi,
  call: (method: string, args: readonly unknown[]) => Promise<unknown>,
): PluginServiceApi {
  const functions = api.methods.map((method) => [method, async (...args: unknown[]) => call(method, args)] as const);
  const object = Object.freeze(Object.fromEntries(functions));
  returned.set(object, api);
  return object;
}

export function returnedApiOf(value: unknown): ReturnedApi | undefined {
  return typeof value === 'object' && value !== null ? returned.get(value) : undefined;
}
