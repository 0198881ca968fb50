/**
 * Who serves a requirement. One journal answers the planner, which sees what is declared, and the coordinators, which
 * see what runs in one window; `live` keeps the second from undoing the first.
 */

export interface PluginSelectionRequirement<Mode extends string = 'single' | 'user' | 'all'> {
  readonly consumer: string;
  readonly id: string;
  readonly digest: string;
  readonly mode: Mode;
  /** A provider's coordinate. */
  readonly pin?: string | null | undefined;
  /** A providing plugin. */
  readonly pinFamily?: string | null | undefined;
}

export interface PluginSelectionCandidate {
  readonly coordinate: string;
  readonly available: boolean;
  /** The providing plugin. */
  readonly family?: string | null | undefined;
  /** The provider's version. */
  readonly rank?: number | undefined;
  readonly generation?: number | string | undefined;
}

export type PluginSelectionReason = 'provider_unavailable' | 'provider_ambiguous' | 'provider_selection_required';

export interface StoredChoice {
  readonly coordinate: string;
  readonly family: string | null;
}

export function withinPin(
  { pin, pinFamily }: PluginSelectionRequirement,
  candidates: readonly PluginSelectionCandidate[],
): PluginSelectionCandidate[] {
  return candidates.filter(
    ({ coordinate, family }) => (!pin || coordinate === pin) && (!pinFamily || family === pinFamily),
  );
}

/** The serving candidates, never none; or why nobody serves. */
export function selectProviders(
  mode: PluginSelectionRequirement['mode'],
  offers: readonly PluginSelectionCandidate[],
  stored: StoredChoice | undefined,
  live: boolean,
): readonly PluginSelectionCandidate[] | PluginSelectionReason {
  const available = offers.filter((offer) => offer.available);
  if (available.length === 0) return 'provider_unavailable';
  if (mode === 'all') return available;
  if (stored) {
    const chosen = offerOf(stored, available) ?? offerOf(stored, offers);
    if (chosen?.available) return [chosen];
    if (chosen || live) return 'provider_unavailable';
  }
  if (mode === 'user') return 'provider_selection_required';
  return available.length === 1 ? available : 'provider_ambiguous';
}

/** A choice whose coordinate is gone follows its plugin to the newest version on offer. */
function offerOf(
  stored: StoredChoice,
  offers: readonly PluginSelectionCandidate[],
): PluginSelectionCandidate | undefined {
  const family = offers.filter((offer) => stored.family !== null && offer.family === stored.family);
  return (
    offers.find(({ coordinate }) => coordinate === stored.coordinate) ??
    family.toSorted((left, right) => (right.rank ?? 0) - (left.rank ?? 0))[0]
  );
}

/** Changes when a provider comes, goes or starts anew. */
export function availabilityText(offers: readonly PluginSelectionCandidate[]): string {
  return offers
    .filter((offer) => offer.available)
    .map(({ coordinate, generation = '' }) => `${coordinate}\0${generation}`)
    .sort()
    .join('\n');
}
