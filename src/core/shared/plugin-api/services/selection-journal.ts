/**
 * Which provider serves each requirement of each plugin. A choice outlasts restarts, is the same in every window, and
 * is dropped when the requirement that it answered changes. The host holds one journal, and each window a copy.
 */
import {
  isPluginSelectionEntry,
  pluginSelectionKey,
  type PluginSelectionRecord,
} from '#contracts/plugin-api/services/selection-records.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { SelectionCommits, selectionStale, type PluginSelectionStore } from './selection-commits.ts';
import {
  availabilityText,
  selectProviders,
  withinPin,
  type PluginSelectionCandidate,
  type PluginSelectionReason,
  type PluginSelectionRequirement,
} from './selection-rules.ts';

type Kind = PluginSelectionRecord['kind'];
type AgentEntry = Extract<PluginSelectionRecord, { kind: 'agent' }>;
type Named = Pick<PluginSelectionRequirement, 'consumer' | 'id'>;
export type PluginAgentSelectionRequirement = PluginSelectionRequirement<AgentEntry['mode']>;
export type AdoptionListener = (kind: Kind, consumer: string, id: string) => void;

export interface PluginServiceSelection {
  /** Empty unless `reason` is null. */
  readonly providers: readonly string[];
  readonly reason: PluginSelectionReason | null;
  readonly selectionRevision: number;
  readonly availabilityRevision: number;
}

export interface PluginAgentSelection {
  /** Null until somebody has chosen. */
  readonly providers: readonly string[] | null;
  readonly selectionRevision: number;
}

export interface ResolveOptions {
  /** The candidates become those that the person may choose from. */
  readonly catalogue?: boolean;
  /** The candidates are what runs now. No choice changes, and a chosen provider that doesn't run is not replaced. */
  readonly live?: boolean;
}

interface ServiceEntry {
  digest: string;
  mode: PluginSelectionRequirement['mode'];
  providers: readonly string[];
  families: readonly (string | null)[];
  selectionRevision: number;
  availabilityRevision: number;
  available: string;
  catalogue: readonly PluginSelectionCandidate[];
}

const UNRESOLVED = { availabilityRevision: 0, available: '', catalogue: Object.freeze([]) };
const NO_CHOICE = { providers: [], families: [] };

function keyOf(kind: Kind, { consumer, id }: Named): string {
  return pluginSelectionKey(kind, consumer, id);
}

function sameList(left: readonly string[] | null, right: readonly string[] | null): boolean {
  return left && right
    ? left.length === right.length && left.every((id, index) => id === right[index])
    : left === right;
}

function answers(entry: ServiceEntry | AgentEntry, { digest, mode }: { digest: string; mode: string }): boolean {
  return entry.digest === digest && entry.mode === mode;
}

export class PluginServiceSelectionJournal {
  readonly #services = new Map<string, ServiceEntry>();
  readonly #agents = new Map<string, AgentEntry>();
  readonly #listeners = new Set<AdoptionListener>();
  readonly #commits = new SelectionCommits((key, record, accepted) => {
    // While a commit was on its way, an older record may have been adopted over it.
    const held = this.#services.get(key) ?? this.#agents.get(key);
    if (!accepted || !held || held.selectionRevision < record.selectionRevision) this.#apply(key, record, true);
  });

  /** Once, before the first resolution. Until then changes stay in memory. */
  attachStore(
    store: PluginSelectionStore,
    stored: Readonly<Record<string, unknown>> | ReadonlyMap<string, unknown> = {},
  ): void {
    this.#commits.store = store;
    for (const [key, record] of stored instanceof Map ? stored : Object.entries(stored))
      this.#apply(key, record, false);
  }

  /** Takes over what another window or process has committed. */
  adopt(key: string, record: unknown): void {
    this.#apply(key, record, true);
  }

  onAdopted(listener: AdoptionListener): { dispose(): void } {
    this.#listeners.add(listener);
    return { dispose: () => void this.#listeners.delete(listener) };
  }

  /** Waits for the commits that are under way, and fails when another commit won. Ask right after the change. */
  settled(kind: Kind, consumer: string, id: string): Promise<void> {
    return this.#commits.settled(pluginSelectionKey(kind, consumer, id));
  }

  resolve(
    requirement: PluginSelectionRequirement,
    candidates: readonly PluginSelectionCandidate[],
    { catalogue = false, live = false }: ResolveOptions = {},
  ): PluginServiceSelection {
    const { digest, mode } = requirement;
    const entry = this.#entryOf(requirement);
    if (!live && !answers(entry, requirement)) {
      Object.assign(entry, NO_CHOICE, { digest, mode, selectionRevision: entry.selectionRevision + 1 });
    }
    const offers = withinPin(requirement, candidates);
    if (catalogue) entry.catalogue = Object.freeze(candidates.map((row) => Object.freeze({ ...row })));
    // What is declared says nothing about what runs.
    const available = catalogue && !live ? entry.available : availabilityText(offers);
    if (available !== entry.available) {
      Object.assign(entry, { available, availabilityRevision: entry.availabilityRevision + 1 });
    }

    const [coordinate] = answers(entry, requirement) ? entry.providers : [];
    const stored = coordinate === undefined ? undefined : { coordinate, family: entry.families[0] ?? null };
    const selected = selectProviders(mode, offers, stored, live);
    const serving = typeof selected === 'string' ? [] : selected;
    if (!live && mode !== 'all') {
      if (serving[0]) setChoice(entry, serving[0]);
      if (entry.selectionRevision > 0) this.persistService(requirement);
    }
    return Object.freeze({
      providers: Object.freeze(serving.map((offer) => offer.coordinate)),
      reason: typeof selected === 'string' ? selected : null,
      selectionRevision: entry.selectionRevision,
      availabilityRevision: entry.availabilityRevision,
    });
  }

  /** The person's choice, among the given candidates or else the requirement's catalogue. */
  choose(
    requirement: PluginSelectionRequirement,
    provider: string,
    candidates: readonly PluginSelectionCandidate[] | null | undefined,
    expectedSelectionRevision: number,
  ): PluginServiceSelection {
    if (requirement.mode !== 'user') throw pluginMainServiceRefused('service_selection_not_user');
    const rows = candidates ?? this.candidates(requirement);
    if (this.resolve(requirement, rows).selectionRevision !== expectedSelectionRevision)
      throw selectionStale('service');
    const chosen = withinPin(requirement, rows).find((row) => row.coordinate === provider && row.available);
    if (!chosen) throw pluginMainServiceRefused('service_provider_unavailable');
    setChoice(this.#entryOf(requirement), chosen);
    this.#commits.forgetQueued(keyOf('service', requirement));
    return this.resolve(requirement, rows);
  }

  candidates(requirement: Named): readonly PluginSelectionCandidate[] {
    return this.#services.get(keyOf('service', requirement))?.catalogue ?? UNRESOLVED.catalogue;
  }

  agentSelection(requirement: PluginAgentSelectionRequirement): PluginAgentSelection {
    const key = keyOf('agent', requirement);
    let entry = this.#agents.get(key);
    if (!entry || !answers(entry, requirement)) {
      const selectionRevision = entry ? entry.selectionRevision + 1 : 0;
      entry = { kind: 'agent', digest: requirement.digest, mode: requirement.mode, providers: null, selectionRevision };
      this.#agents.set(key, entry);
      if (selectionRevision > 0) this.persistAgent(requirement);
    }
    const { providers, selectionRevision } = entry;
    return Object.freeze({ providers: providers && Object.freeze([...providers]), selectionRevision });
  }

  /** It records the ids as they are given: how many, and which, is for the caller to check. */
  chooseAgent(
    requirement: PluginAgentSelectionRequirement,
    providers: readonly string[],
    expectedSelectionRevision: number,
  ): PluginAgentSelection {
    const { digest, mode } = requirement;
    if (mode === 'single') throw new Error('agent_requirement_not_choosable');
    const standing = this.agentSelection(requirement);
    if (standing.selectionRevision !== expectedSelectionRevision) throw selectionStale('agent');
    const key = keyOf('agent', requirement);
    if (!sameList(standing.providers, providers)) {
      const selectionRevision = standing.selectionRevision + 1;
      this.#agents.set(key, { kind: 'agent', digest, mode, providers: [...providers], selectionRevision });
    }
    // Also a choice that is made again: its first commit may have failed.
    this.#commits.forgetQueued(key);
    this.persistAgent(requirement);
    return this.agentSelection(requirement);
  }

  persistService(requirement: PluginSelectionRequirement): void {
    const key = keyOf('service', requirement);
    const entry = this.#services.get(key);
    const { mode } = requirement;
    if (!entry || mode === 'all') return;
    const { digest, providers, families, selectionRevision } = entry;
    this.#commits.persist(key, { kind: 'service', digest, mode, providers, families, selectionRevision });
  }

  persistAgent(requirement: Named): void {
    const key = keyOf('agent', requirement);
    const entry = this.#agents.get(key);
    if (entry) this.#commits.persist(key, entry);
  }

  /** The store and the listeners stay. */
  clear(): void {
    this.#services.clear();
    this.#agents.clear();
    this.#commits.clear();
  }

  #entryOf(requirement: PluginSelectionRequirement): ServiceEntry {
    const key = keyOf('service', requirement);
    const { digest, mode } = requirement;
    const entry = this.#services.get(key) ?? { ...UNRESOLVED, ...NO_CHOICE, digest, mode, selectionRevision: 0 };
    this.#services.set(key, entry);
    return entry;
  }

  #apply(key: string, record: unknown, notify: boolean): void {
    if (!isPluginSelectionEntry(key, record)) return;
    this.#commits.confirm(key, record);
    const held = this.#services.get(key) ?? this.#agents.get(key);
    const { selectionRevision } = record;
    const isHeld = held && answers(held, record) && sameList(held.providers, record.providers);
    if (isHeld && held.selectionRevision === selectionRevision) return;
    if (record.kind === 'agent') this.#agents.set(key, record);
    else {
      const { digest, mode, providers, families } = record;
      const choice = { digest, mode, providers, families, selectionRevision };
      this.#services.set(key, { ...UNRESOLVED, ...this.#services.get(key), ...choice });
    }
    const [, consumer = '', id = ''] = key.split('\0');
    for (const listener of notify ? [...this.#listeners] : []) {
      try {
        listener(record.kind, consumer, id);
      } catch {
        // The record is adopted whatever a listener makes of it, and the others must still hear.
      }
    }
  }
}

function setChoice(entry: ServiceEntry, { coordinate, family = null }: PluginSelectionCandidate): void {
  entry.families = [family];
  if (sameList(entry.providers, [coordinate])) return;
  entry.providers = [coordinate];
  entry.selectionRevision += 1;
}
