/** Who takes part in a service call, and what each is known by. */
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import type { PluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';

/** One call of an owner. Compare it with its owner before it is believed. */
export interface PluginServiceCaller {
  readonly pluginId: string;
  readonly installationId: string;
  /** The window that the plugin runs in. */
  readonly ownerId: string;
  readonly generation: string;
  readonly signal: AbortSignal;
  assertCurrent(): void;
  readonly invocationId?: string | undefined;
}

/** One generation of a plugin, or the application where it uses a plugin's service itself. */
export interface PluginServiceOwner extends PluginServiceCaller {
  readonly kind: 'plugin' | 'application';
  readonly principal: PluginPrincipal;
  /** The key of the project that the owner works for. */
  readonly projectBinding: string;
}

/** What a provider serves. `wire` is there for a service of a contract file, `builtin` for one of the product's own. */
export interface ServiceDescriptor {
  readonly contract: PluginServiceContract;
  readonly wire?: ServiceWireContract | undefined;
  readonly builtin?: BuiltinServiceAsset | undefined;
  readonly providerVersion?: number | undefined;
}

/** A provider as its consumers see it. */
export interface ServiceBinding {
  readonly id: string;
  readonly name: string;
  readonly version: number;
  readonly coordinate: string;
  readonly providerId: string;
  readonly contractDigest: string;
  readonly operations: readonly string[];
}

export interface ServiceLookup {
  /** A requirement's own id, or the name of its service. */
  readonly id: string;
  readonly version?: number | undefined;
}

/** Names one generation in the tallies and call chains of the whole process. */
export function serviceOwnerKey({ ownerId, generation }: Pick<PluginServiceCaller, 'ownerId' | 'generation'>): string {
  return `${ownerId}:${generation}`;
}
