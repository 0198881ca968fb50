/** What packages offer to and need of each other, and who serves whom in one set of them. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { isName } from './basics.ts';

/**
 * The type below is derived from this list and `capabilityIssue` checks against it, so a new kind
 * is added here alone.
 */
export const PLUGIN_CAPABILITY_KINDS = Object.freeze(['service', 'agent', 'markdown', 'product'] as const);
export type PluginCapabilityKind = (typeof PLUGIN_CAPABILITY_KINDS)[number];

interface Capability {
  readonly kind: PluginCapabilityKind;
  readonly id: string;
}

/** Serves the versions from `compatibleFrom` to `version`; each is 1 when absent. */
export interface UpdateOffer extends Capability {
  readonly version?: number;
  readonly compatibleFrom?: number;
}

export interface UpdateNeed extends Capability {
  readonly minVersion?: number;
  readonly optional?: boolean;
  /** The provider that the consumer selected: no other one serves it. */
  readonly provider?: string | null;
}

/**
 * Both ends are included: from 2 to 4 serves needs for 2, 3 and 4.
 */
export interface ServingOffer {
  readonly providerId: string;
  readonly from: number;
  readonly to: number;
}

/**
 * Keyed by `updateCoordinate`. One coordinate may have several providers, in the order of their
 * rows.
 */
export type UpdateWorld = ReadonlyMap<string, readonly (Capability & ServingOffer)[]>;

export interface CapabilityRow {
  readonly pluginId: string;
  readonly offers?: readonly UpdateOffer[];
  readonly needs?: readonly UpdateNeed[];
}

export function updateCoordinate({ kind, id }: Capability): string {
  return `${kind}:${id}`;
}

/**
 * Neither `optional` nor `provider` is part of it: needs that differ just in these count as the
 * same.
 */
export function needIdentity(need: UpdateNeed): string {
  return `${need.minVersion ?? 1}:${updateCoordinate(need)}`;
}

/** One need for each identity, at its first place; a required one wins. */
export function uniqueNeeds(needs: readonly UpdateNeed[]): UpdateNeed[] {
  const kept = new Map<string, UpdateNeed>();
  for (const need of needs) {
    const earlier = kept.get(needIdentity(need));
    // Setting a key that a `Map` already has keeps its place. With optional A, then B, then
    // required A, the result is required A, then B.
    if (!earlier || (earlier.optional && !need.optional)) kept.set(needIdentity(need), need);
  }
  return [...kept.values()];
}

/**
 * One check for both roles: fields that belong to the other role are normally absent and pass by
 * their defaults. Answers the first issue, or null.
 */
export function capabilityIssue(entry: unknown, role: 'offer' | 'need'): string | null {
  if (!isPlainRecord(entry)) return `a ${role} must be an object`;
  const { kind, id, version = 1, compatibleFrom = 1, minVersion = 1, optional = false, provider = null } = entry;
  if (!PLUGIN_CAPABILITY_KINDS.some((known) => known === kind)) {
    return `a ${role} kind is one of ${PLUGIN_CAPABILITY_KINDS.join(',')}`;
  }
  if (!isName(id)) return `a ${role} needs an id`;
  if (!isVersion(version)) return `a ${role} version is a positive safe integer`;
  if (!isVersion(compatibleFrom)) return `a ${role} range starts at one`;
  // The defaults count here too: an offer with `compatibleFrom` 2 and no version is refused,
  // because its version is 1.
  if (compatibleFrom > version) return `a ${role} cannot serve from after its own version`;
  if (!isVersion(minVersion)) return `a ${role} asks for a whole version`;
  if (typeof optional !== 'boolean') return `a ${role} is optional or it is not`;
  return provider === null || isName(provider) ? null : `a ${role} names the provider it selected, or none`;
}

function isVersion(value: unknown): value is number {
  return isWholeNumber(value) && value > 0;
}

/** One broken package must not block every update: what is malformed in a row counts as not said. */
export function soundNeeds({ needs = [] }: CapabilityRow): UpdateNeed[] {
  return needs.filter((need) => capabilityIssue(need, 'need') === null);
}

export function soundOffers({ offers = [] }: CapabilityRow): UpdateOffer[] {
  return offers.filter((offer) => capabilityIssue(offer, 'offer') === null);
}

/**
 * Malformed offers are dropped before the grouping, so a coordinate has an entry only if at least
 * one sound offer exists. `lossReason` relies on that.
 */
export function worldOf(rows: readonly CapabilityRow[]): UpdateWorld {
  const placed = rows.flatMap((row) => soundOffers(row).map((offer) => offerOf(offer, row.pluginId)));
  return Map.groupBy(placed, updateCoordinate);
}

function offerOf({ kind, id, version = 1, compatibleFrom = 1 }: UpdateOffer, providerId: string) {
  return { kind, id, providerId, from: compatibleFrom, to: version };
}

/**
 * The first fitting offer wins, so the order of the rows decides between several providers. The
 * version asked for must lie within the range: an offer from 3 to 5 serves neither 2 nor 6.
 */
export function servedBy(world: UpdateWorld, need: UpdateNeed): ServingOffer | undefined {
  const { minVersion = 1, provider } = need;
  const offer = world
    .get(updateCoordinate(need))
    ?.find(
      ({ providerId, from, to }) => from <= minVersion && minVersion <= to && (!provider || provider === providerId),
    );
  return offer && Object.freeze({ providerId: offer.providerId, from: offer.from, to: offer.to });
}

/** Why nothing serves a need. */
export function lossReason(world: UpdateWorld, need: UpdateNeed): 'withdrawn' | 'provider_gone' | 'version_unserved' {
  const offers = world.get(updateCoordinate(need));
  if (!offers) return 'withdrawn';
  const isSelectedGone = need.provider && !offers.some(({ providerId }) => providerId === need.provider);
  return isSelectedGone ? 'provider_gone' : 'version_unserved';
}
