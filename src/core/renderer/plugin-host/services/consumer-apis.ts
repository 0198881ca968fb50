/** Each consumer's own view of a provider's API. It ends with either of them, and tells the provider who calls. */
import { createServiceObjectFacade } from '#core/shared/plugin-api/services/object-facade.ts';
import {
  normalizeInvocation,
  type ServiceInvocationIdentity,
} from '#core/shared/plugin-api/services/operation-boundary.ts';
import type { PluginServiceLifetime } from '#core/shared/plugin-api/services/lifetime.ts';
import type {
  PluginServiceApi,
  PluginServiceConsumer,
  PluginServiceDeclaration,
  PluginServiceOwner,
  PluginServiceProviderBinding,
} from './contract.ts';

export const PLUGIN_REVOKED = 'plugin_revoked';

/** One published service. */
export interface ServiceRecord extends PluginServiceDeclaration {
  readonly pluginId: string;
  readonly coordinate: string;
  readonly generation: number;
  readonly lifetime: PluginServiceLifetime;
  /** The views that consumers were given, by `consumerKey`. */
  readonly consumers: Map<string, PluginServiceApi>;
}

const bindings = new WeakMap<object, PluginServiceProviderBinding>();

/** Who stands behind each API that a registry of this window has given out. */
export const serviceBindings = Object.freeze({
  get: (api: unknown): PluginServiceProviderBinding | undefined =>
    typeof api === 'object' && api !== null ? bindings.get(api) : undefined,
  set: (api: object, record: ServiceRecord): void => {
    if (!bindings.has(api)) bindings.set(api, bindingFor(record));
  },
});

export function bindingFor(record: ServiceRecord): PluginServiceProviderBinding {
  const { pluginId: providerId, principal, coordinate, generation, contract, wire, lifetime } = record;
  const { providerVersion, closeLocalHandle, adoptLocalHandle } = record;
  return Object.freeze({
    providerId,
    ...(principal !== undefined && { principal }),
    coordinate,
    generation,
    contract,
    ...(wire && { wire, providerVersion, closeLocalHandle, adoptLocalHandle }),
    isLive: () => lifetime.isActive(),
  });
}

export function ownerOf(consumer: PluginServiceConsumer): PluginServiceOwner | undefined {
  return typeof consumer === 'string' ? undefined : consumer;
}

export function pluginOf(consumer: PluginServiceConsumer): string {
  return typeof consumer === 'string' ? consumer : consumer.pluginId;
}

/** Begins with the plugin's id, and ends there or goes on with NUL. */
export function consumerKey(consumer: PluginServiceConsumer): string {
  return typeof consumer === 'string' ? consumer : `${consumer.pluginId}\0${consumer.generation}`;
}

const identities = new WeakMap<object, ServiceInvocationIdentity>();

/** Stands for the object whose function is called, and carries who calls it. */
export function createPluginServiceInvocationReceiver(holder: object, identity: ServiceInvocationIdentity): object {
  const receiver: object = Object.create(holder);
  identities.set(receiver, identity);
  return receiver;
}

/** For a function of a provider, with its own receiver. Null when no plugin calls. */
export function pluginServiceInvocation(receiver: unknown): ServiceInvocationIdentity | null {
  const isObject = typeof receiver === 'object' && receiver !== null;
  return isObject ? normalizeInvocation(identities.get(receiver)) : null;
}

function revoked(message: string): Error {
  return Object.assign(new Error(message), { code: PLUGIN_REVOKED });
}

type Call = (...args: unknown[]) => unknown;

/** The same consumer gets the same view, and from it the same functions while the provider keeps them. */
export function attributedConsumerApi(
  record: ServiceRecord,
  consumer: PluginServiceConsumer,
  ownerLive: (owner: PluginServiceOwner) => boolean,
): PluginServiceApi {
  const key = consumerKey(consumer);
  const known = record.consumers.get(key);
  if (known) return known;

  const principalId = pluginOf(consumer);
  const owner = ownerOf(consumer);
  const assertProvider = (): void => {
    if (!record.lifetime.isActive()) throw revoked(`Plugin ${record.pluginId} service provider was revoked`);
  };
  const assertBoth = (): void => {
    assertProvider();
    if (owner && !ownerLive(owner)) throw revoked(`Plugin ${principalId} service access was revoked`);
  };
  const views = new WeakMap<object, object>();
  const functions = new WeakMap<object, Map<PropertyKey, { readonly of: unknown; readonly call: Call }>>();

  function attributed(holder: object, property: PropertyKey, path: string): unknown {
    const value: unknown = Reflect.get(holder, property);
    const entrypoint = `${path}.${String(property)}`;
    if (typeof value === 'function') return attributedFunction(holder, property, value as Call, entrypoint);
    if (typeof value !== 'object' || value === null) return value;
    const view =
      views.get(value) ?? createServiceObjectFacade(value, (name) => attributed(value, name, entrypoint), assertBoth);
    views.set(value, view);
    return view;
  }

  function attributedFunction(holder: object, property: PropertyKey, of: Call, entrypoint: string): Call {
    const ofHolder = functions.get(holder) ?? new Map<PropertyKey, { of: unknown; call: Call }>();
    functions.set(holder, ofHolder);
    const same = ofHolder.get(property);
    if (same?.of === of) return same.call;
    const call: Call = (...args) => {
      assertBoth();
      const identity = { kind: 'plugin', principalId, entrypoint } as const;
      return Reflect.apply(of, createPluginServiceInvocationReceiver(holder, identity), args);
    };
    ofHolder.set(property, { of, call });
    return call;
  }

  const { api, contract } = record;
  const view = createServiceObjectFacade(api, (name) => attributed(api, name, contract.name), assertProvider);
  record.consumers.set(key, view);
  serviceBindings.set(view, record);
  return view;
}
