/** Which plugin serves a consumer's requirement, for the plan of activation. */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginManifest, PluginRequiredService } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginServiceProviderCoordinate } from '#contracts/plugin-api/services/coordinate.ts';
import { pluginServiceRequirementId } from '#contracts/plugin-api/services/declarations.ts';
import { pluginServiceRequirementDigest } from '#contracts/plugin-api/services/selection-records.ts';

/**
 * Both ends belong to the range: from 2 to 4 serves consumers of version 2, 3 and 4, and equal
 * ends serve exactly one version.
 */
export interface PluginServiceRange {
  /** The lowest and the highest version of a consumer that it serves. */
  readonly from: number;
  readonly to: number;
  /**
   * The provider's own version, by which offers are ranked. It can lie above `to`, when a newer
   * provider still serves an older contract; without it, `versionOf` falls back to `to`.
   */
  readonly providerVersion?: number;
  /**
   * Compared only when the requirement carries a `contractDigest`; an offer without a digest then
   * does not match.
   */
  readonly digest?: string;
}

export interface PluginServiceOffer {
  readonly pluginId: string;
  /**
   * Ties the resolver's answer back to an offer: `resolveProvider` hands coordinates out as
   * candidates and looks up the returned ones by equality.
   */
  readonly coordinate: string;
  readonly range: PluginServiceRange;
}

/** By the service's canonical name. */
export type PluginServiceOffers = ReadonlyMap<string, readonly PluginServiceOffer[]>;

export interface PluginSelectionResolution {
  /**
   * Coordinates, not plugin ids. Their order counts, because the first one found among the
   * compatible offers becomes the `provider`.
   */
  readonly providers: readonly string[];
  /** Null when the selection can be used. */
  readonly reason: string | null;
  readonly selectionRevision: number;
}

/** What planning asks of the journal of selections. */
export interface PluginSelectionResolver {
  resolve(
    requirement: {
      readonly consumer: string;
      readonly id: string;
      readonly digest: string;
      readonly mode: 'single' | 'user' | 'all';
      readonly pinFamily?: string;
    },
    candidates: readonly { coordinate: string; available: boolean; family: string; rank: number }[],
    options: { readonly catalogue: true },
  ): PluginSelectionResolution;
}

export type PluginSelectionObserver = (
  consumerId: string,
  requirement: PluginRequiredService,
  providerIds: readonly string[],
  selectionRevision: number,
) => void;

/** Why a plugin may not start yet. With a `selection`, the person can end that by choosing. */
export interface PluginActivationHold {
  /**
   * The name as the requirement writes it, not its canonical form.
   */
  readonly service: string;
  readonly selection?: {
    readonly consumerId: string;
    readonly requirementId: string;
    readonly digest: string;
    readonly revision: number;
    readonly candidates: readonly { readonly pluginId: string; readonly coordinate: string }[];
  };
}

export interface PluginProviderChoice {
  readonly provider: PluginServiceOffer | undefined;
  readonly selected: readonly PluginServiceOffer[];
  readonly reason: string | null;
  readonly resolution: PluginSelectionResolution;
  readonly compatible: readonly PluginServiceOffer[];
  /** Present when the person's choice would settle it. */
  readonly hold: PluginActivationHold | undefined;
}

export function serves({ from, to }: PluginServiceRange, minVersion: number): boolean {
  return from <= minVersion && minVersion <= to;
}

/** What these plugins declare, then what they offer while they run. */
export function pluginServiceOffers(
  entries: readonly { readonly id: string; readonly manifest: PluginManifest | null }[],
  live: PluginServiceOffers,
): PluginServiceOffers {
  const offers = new Map<string, PluginServiceOffer[]>();
  // Keeps the order of adding, which decides between equal versions later: `resolveProvider` keeps
  // the first offer that it meets.
  const add = (name: string, offer: PluginServiceOffer) => offers.set(name, [...(offers.get(name) ?? []), offer]);
  for (const { id: pluginId, manifest } of entries) {
    for (const { name, version, compatibleFrom, contractDigest, contracts = [] } of manifest?.services?.provides ??
      []) {
      // One range for each exact contract, then one for the main contract. A provider at version 3
      // with `compatibleFrom` 2 and a contract for consumer version 1 gives 1 to 1 and 2 to 3,
      // both ranked as version 3. Without `compatibleFrom`, the main range covers `version` alone.
      const ranges: PluginServiceRange[] = [
        ...contracts.map(({ consumerVersion, digest }) => ({ from: consumerVersion, to: consumerVersion, digest })),
        { from: compatibleFrom ?? version, to: version, ...(contractDigest && { digest: contractDigest }) },
      ];
      for (const range of ranges) {
        const coordinate = pluginServiceProviderCoordinate(pluginId, name, version, range.to);
        add(canonicalPluginServiceName(name), { pluginId, coordinate, range: { ...range, providerVersion: version } });
      }
    }
  }
  // A live offer counts only if its plugin is among the entries. Live names are used as they
  // stand, so the keys of `live` must already be canonical, or the lookup by canonical name would
  // miss them.
  const planned = new Set(entries.map(({ id }) => id));
  for (const [name, running] of live) for (const offer of running) if (planned.has(offer.pluginId)) add(name, offer);
  return offers;
}

/**
 * Narrows the offers to the newest fitting one of each plugin, lets the resolver pick among those,
 * then turns its answer into offers and, where one applies, a hold. Apart from what the resolver
 * and the observer do, it changes nothing outside itself.
 */
export function resolveProvider(
  consumerId: string,
  requirement: PluginRequiredService,
  planning: {
    readonly offers: PluginServiceOffers;
    readonly blocked: ReadonlyMap<string, unknown>;
    readonly selections: PluginSelectionResolver;
    readonly observer?: PluginSelectionObserver | undefined;
  },
): PluginProviderChoice {
  // Without `minVersion` the requirement asks for its `version`, and without either for version 1.
  const {
    name,
    version,
    minVersion = version ?? 1,
    contractDigest,
    selection: mode = 'single',
    providerId,
  } = requirement;
  // Keyed by plugin, so that a plugin with several fitting ranges is a single candidate and does
  // not compete with itself.
  const newest = new Map<string, PluginServiceOffer>();
  for (const offer of planning.offers.get(canonicalPluginServiceName(name)) ?? []) {
    // Blocked plugins drop out before the resolver sees them, which is why each candidate below
    // can be given as available.
    if (!serves(offer.range, minVersion) || planning.blocked.has(offer.pluginId)) continue;
    if (contractDigest !== undefined && offer.range.digest !== contractDigest) continue;
    const kept = newest.get(offer.pluginId);
    // Only a strictly higher version replaces the kept offer. At a tie the earlier one stays: a
    // declared offer before a live one, an exact contract before the main range.
    if (!kept || versionOf(offer) > versionOf(kept)) newest.set(offer.pluginId, offer);
  }
  const compatible = [...newest.values()];
  const id = pluginServiceRequirementId(requirement);
  const digest = pluginServiceRequirementDigest(requirement);
  // A `providerId` does not shorten the candidates here; it goes along as `pinFamily`, to be
  // matched with the plugin id given as `family`.
  const resolution = planning.selections.resolve(
    { consumer: consumerId, id, digest, mode, ...(providerId !== undefined && { pinFamily: providerId }) },
    compatible.map((it) => ({ coordinate: it.coordinate, available: true, family: it.pluginId, rank: versionOf(it) })),
    { catalogue: true },
  );
  const { providers, reason, selectionRevision: revision } = resolution;
  // Keeps the resolver's order and drops a coordinate that no compatible offer has, so `selected`
  // can be shorter than `providers`, and `provider` undefined.
  const selected = providers.flatMap((chosen) => compatible.find(({ coordinate }) => coordinate === chosen) ?? []);
  // Told of every outcome, also of an empty selection.
  planning.observer?.(
    consumerId,
    requirement,
    selected.map(({ pluginId }) => pluginId),
    revision,
  );
  // With a `providerId`, the person may choose only that plugin, though `compatible` still lists
  // the others.
  const candidates = compatible
    .filter(({ pluginId }) => (providerId ?? pluginId) === pluginId)
    .map(({ pluginId, coordinate }) => ({ pluginId, coordinate }));
  // A choice helps only in mode 'user' and with something to choose from. Any other failure
  // returns its `reason`, with a hold only if that is 'provider_ambiguous'.
  const needsChoice = reason !== null && mode === 'user' && candidates.length > 0;
  const selection = { consumerId, requirementId: id, digest, revision, candidates };
  let hold: PluginActivationHold | undefined;
  if (needsChoice) hold = { service: name, selection };
  else if (reason === 'provider_ambiguous') hold = { service: name };
  return { provider: selected[0], selected, reason, resolution, compatible, hold };
}

function versionOf({ range }: PluginServiceOffer): number {
  return range.providerVersion ?? range.to;
}
