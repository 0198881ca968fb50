import { PLUGIN_TRUST_TIERS, type PluginTrustTier } from '../../contracts/identity.ts';
import type { PluginRefKind } from '../../contracts/refs.ts';
import { pluginWorkerCapabilitiesFor, type PluginCapability } from '../../packages/capabilities.ts';

/** The generation of the host's API. A method that comes later than this is not put on the wire. */
export const PLUGIN_HOST_API_VERSION = 1;

/** Long enough for a slow disk; a method that waits for a person, a process or the network names its own. */
export const DEFAULT_BROKER_DEADLINE_MS = 30_000;

export const PRODUCT_ONLY: readonly PluginTrustTier[] = Object.freeze(['product']);

export type PluginRefCounts = Readonly<Partial<Record<PluginRefKind, number>>>;

/** Who may call a method. */
export interface PluginWorkerMethodPolicy {
  readonly tiers: readonly PluginTrustTier[];
  /** Met by any of `pluginCapabilityCandidates`. */
  readonly capability: PluginCapability | null;
  /** A "product" plugin holds `capability` without declaring it. */
  readonly productImplicit?: boolean;
  /** Further capabilities, each to be declared under exactly this name. */
  readonly also?: readonly PluginCapability[];
  /** May be called from a detached invocation scope. */
  readonly detachable?: boolean;
  /** The kinds of ref that it takes or mints. "ActionContext" marks a method that needs a person's gesture. */
  readonly refs?: readonly PluginRefKind[];
  readonly maxInboundRefs?: PluginRefCounts;
  readonly maxOutboundRefMints?: PluginRefCounts;
}

type ArgumentsTest = (args: readonly unknown[]) => boolean;

export interface PluginMethodDeclaration<Arguments extends ArgumentsTest> extends Partial<PluginWorkerMethodPolicy> {
  /** Gets a list that is a worker value. Made with `argumentList`, it also types the handler's arguments. */
  readonly args: Arguments;
  readonly deadlineMs?: number;
  /** The member of the plugin API that needs this method; the method's own name unless given. Methods may share one. */
  readonly publicName?: string;
  /** The host facet without which the public name is not announced. */
  readonly facet?: string;
  /** The `PLUGIN_HOST_API_VERSION` that brought it. */
  readonly since?: number;
}

export interface PluginMethodRow<Arguments extends ArgumentsTest = ArgumentsTest> {
  readonly policy: PluginWorkerMethodPolicy;
  readonly args: Arguments;
  readonly deadlineMs: number;
  readonly publicName: string | undefined;
  readonly facet: string | undefined;
  readonly since: number;
}

/**
 * One row of the method table. A tier that is not served one of the row's capabilities is left out here, whatever the
 * row says: an optional capability counts as declared and no manifest rule refuses it, so nothing else would.
 */
export function method<Arguments extends ArgumentsTest>(
  declaration: PluginMethodDeclaration<Arguments>,
): PluginMethodRow<Arguments> {
  const { args, deadlineMs = DEFAULT_BROKER_DEADLINE_MS, publicName, facet, since = 1, ...declared } = declaration;
  const { capability = null, also = [], tiers = PLUGIN_TRUST_TIERS } = declared;
  const needed = capability === null ? also : [capability, ...also];
  const served = tiers.filter((tier) => needed.every((name) => pluginWorkerCapabilitiesFor(tier).includes(name)));
  const policy = Object.freeze({ ...declared, capability, tiers: Object.freeze(served) });
  return Object.freeze({ policy, args, deadlineMs, publicName, facet, since });
}
