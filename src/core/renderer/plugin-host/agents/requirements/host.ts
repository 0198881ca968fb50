/*
 * Matches the requirements that plugins declare with the contributions a source lists, and hands
 * out refs that stay good while nothing relevant moves. Two revisions carry this: one from the
 * journal counts the person's choices, one kept here counts changes of the candidates. A
 * projection mints refs bound to both, and an admission checks them again before the source is
 * asked. When either side changes, the affected refs are released and the admissions closed. A
 * plugin must be registered before its requirements can be projected, chosen or admitted.
 */
import {
  PLUGIN_AGENT_REQUIREMENT_LIMITS,
  type PluginAgentRequirement,
} from '#contracts/plugin-api/agents/declarations.ts';
import { PluginRefRefusedError, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginAgentRequirementDigest } from '#contracts/plugin-api/services/selection-records.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type {
  PluginAgentSelectionRequirement,
  PluginServiceSelectionJournal,
} from '#core/shared/plugin-api/services/selection-journal.ts';
import type { AgentActionAdmissionHandle } from '../contributions/admissions.ts';
import type { AgentContributionDescriptor } from '../contributions/contract.ts';
import { AgentAdmissions } from './admissions.ts';
import {
  refuseRequirement,
  type AgentAdmissionDecision,
  type AgentChooserState,
  type AgentRequirementChoice,
  type AgentRequirementConsumer,
  type AgentRequirementProjection,
  type AgentRequirementReason,
  type AgentRequirementSource,
} from './contract.ts';
import { AGENT_CHOOSER_PAGE_SIZE } from './limits.ts';

type Journal = Pick<PluginServiceSelectionJournal, 'agentSelection' | 'chooseAgent' | 'onAdopted' | 'settled'>;

/**
 * What a ref stands for, as of the moment it was minted. Admission compares both revisions with
 * the current ones, so an old ref can't reach an action under changed conditions.
 */
interface RefPayload {
  readonly requirementId: string;
  readonly canonicalId: string;
  readonly selectionRevision: number;
  readonly availabilityRevision: number;
}

/**
 * The candidates last seen for one requirement, as a comparable string, and how often that string
 * has changed.
 */
interface Availability {
  readonly key: string;
  readonly revision: number;
}

interface ConsumerState {
  readonly consumer: AgentRequirementConsumer;
  /** By the requirement, the contribution and both revisions: a ref serves as long as none of them moves. */
  readonly minted: Map<string, PluginRef>;
  readonly admissions: AgentAdmissions;
}

/**
 * Compares by code unit and not by locale, so that pages and availability keys come out alike in
 * whatever language the window runs.
 */
const inCodeUnitOrder = (first: AgentContributionDescriptor, second: AgentContributionDescriptor): number =>
  first.canonicalId < second.canonicalId ? -1 : 1;

/**
 * Decides which contributions serve what a window's plugins require of agents. A plugin gets refs to those alone, and
 * for each action a decision that is good for one attempt.
 */
export class AgentRequirementHost {
  readonly #source: AgentRequirementSource;
  readonly #selections: Journal;
  readonly #clock: Clock;
  readonly #consumers = new Map<string, ConsumerState>();
  /** It outlives the plugin's generation, so that a revision never comes back. */
  readonly #availability = new Map<string, Availability>();
  readonly #subscriptions: readonly Subscription[];
  /**
   * Counts for the whole host and is not reset by a new registration, so an admission name isn't
   * given out twice.
   */
  #sequence = 0;

  constructor(source: AgentRequirementSource, selections: Journal, clock: Clock = systemClock) {
    this.#source = source;
    this.#selections = selections;
    this.#clock = clock;
    this.#subscriptions = [
      source.subscribe(() => this.#reconcile()),
      selections.onAdopted((kind, consumer, requirementId) => {
        // The journal may report a choice for a plugin that isn't registered here; there is then
        // nothing to invalidate. Other kinds of selection share the journal and are passed over.
        const state = this.#consumers.get(consumer);
        if (kind === 'agent' && state) this.#invalidate(state, requirementId);
      }),
    ];
  }

  /** In the place of what the plugin has registered before. */
  register(consumer: AgentRequirementConsumer): Subscription {
    const { pluginId } = consumer;
    // Refs and admissions of the former registration end before the new one takes its place;
    // otherwise they would stay alive with no state left to release them.
    this.#evict(this.#consumers.get(pluginId));
    const admissions = new AgentAdmissions(consumer, this.#clock, () => `admission-${++this.#sequence}`);
    const state: ConsumerState = { consumer, minted: new Map(), admissions };
    this.#consumers.set(pluginId, state);
    // The result doesn't matter, as nothing is minted yet. The call matters for the revision:
    // candidates that changed while the plugin was away raise it now.
    for (const requirement of consumer.requirements) this.#observe(pluginId, requirement);
    return {
      dispose: () => {
        // A registration that has been replaced must not tear down its successor when it is
        // disposed late.
        if (this.#consumers.get(pluginId) !== state) return;
        this.#evict(state);
        this.#consumers.delete(pluginId);
      },
    };
  }

  /**
   * Selection and revisions are read together, without a pause between them, so the minted refs
   * match the entries. Asking again with nothing changed returns the same ref objects.
   */
  project(pluginId: string, requirementId: string): AgentRequirementProjection {
    const { state, requirement } = this.#find(pluginId, requirementId);
    const { selected, reason } = this.#select(pluginId, requirement);
    const revisions = this.#revisions(pluginId, requirement);
    const entries = selected.map(({ canonicalId, kind }) => {
      const ref = refFor(state, { requirementId, canonicalId, ...revisions });
      return Object.freeze({ ref, canonicalId, kind });
    });
    return Object.freeze({
      schemaVersion: 1,
      requirementId,
      selection: requirement.selection ?? 'single',
      available: entries.length > 0,
      reason,
      ...revisions,
      entries: Object.freeze(entries),
    });
  }

  /** Fixes the graph of one selected action. A refusal leaves nothing behind. */
  admit(
    pluginId: string,
    requirementId: string,
    given: unknown,
  ): { readonly admission: PluginRef; readonly handle: AgentActionAdmissionHandle } {
    const { state, requirement } = this.#find(pluginId, requirementId);
    const { refs } = state.consumer;
    const { payload, dto } = resolveRef(refs, given);
    // A ref minted for one requirement doesn't serve another of the same plugin, even if both
    // select the same action.
    if (payload.requirementId !== requirementId) refuseRequirement('invalid_agent_contribution_ref');
    const { selectionRevision, availabilityRevision } = this.#revisions(pluginId, requirement);
    if (payload.selectionRevision !== selectionRevision || payload.availabilityRevision !== availabilityRevision) {
      // The outdated ref is dropped from the registry and from the minted map before the refusal,
      // since nothing could use it again.
      refs.release('AgentContributionRef', dto);
      state.minted.delete(mintKey(payload));
      refuseRequirement('agent_contribution_stale');
    }
    const { canonicalId } = payload;
    const { selected } = this.#select(pluginId, requirement);
    // Matching revisions alone don't admit: the action must also be selected by the list as the
    // source gives it at this moment.
    if (!selected.some((row) => row.canonicalId === canonicalId)) refuseRequirement('agent_contribution_stale');
    // The source is passed as a callback, so the admissions decide when it is asked.
    return state.admissions.open(requirementId, canonicalId, () => this.#source.admit(canonicalId));
  }

  decision(pluginId: string, admissionRef: unknown): AgentAdmissionDecision {
    // Each plugin has its own admissions, so a ref is looked up among those of the plugin named
    // and no other.
    return this.#stateOf(pluginId).admissions.decision(admissionRef);
  }

  consume(pluginId: string, admissionRef: unknown): AgentActionAdmissionHandle {
    return this.#stateOf(pluginId).admissions.consume(admissionRef);
  }

  /** The person's choice, made with the revision that they were shown. No plugin may call this. */
  choose(
    pluginId: string,
    requirementId: string,
    canonicalIds: readonly string[],
    expectedRevision?: number,
  ): AgentRequirementChoice {
    const { state, requirement } = this.#find(pluginId, requirementId);
    const max = maxChoices(requirement);
    // Candidates are read now and not as they were shown, so a provider that vanished while the
    // dialog was open makes the choice invalid.
    const candidates = new Set(this.#candidates(requirement).map(({ canonicalId }) => canonicalId));
    // Duplicates and unknown ids refuse the whole choice instead of being dropped: `['a/do',
    // 'a/do']` has length 2 but a set of size 1. An empty list passes, and means that the person
    // chose none.
    const isSound =
      Array.isArray(canonicalIds) &&
      canonicalIds.length <= max &&
      new Set(canonicalIds).size === canonicalIds.length &&
      canonicalIds.every((id) => candidates.has(id));
    if (!isSound) refuseRequirement('agent_requirement_choice_invalid');
    const record = recordOf(pluginId, requirement);
    // Taken before the write, to tell afterwards whether the revision moved. It also stands in for
    // a missing expected revision, in which case the choice is made against whatever is current.
    const before = this.#selections.agentSelection(record).selectionRevision;
    let selectionRevision: number;
    try {
      ({ selectionRevision } = this.#selections.chooseAgent(record, canonicalIds, expectedRevision ?? before));
    } catch (error) {
      // The journal tells a lost race by its message. It becomes a refusal with a code, while
      // other errors go on unchanged.
      if (error instanceof Error && error.message === 'agent_selection_stale') {
        refuseRequirement('agent_selection_stale', error);
      }
      throw error;
    }
    const changed = selectionRevision !== before;
    // Choosing the same providers again keeps the revision, so refs and open admissions survive
    // it.
    if (changed) this.#invalidate(state, requirementId);
    return { selectionRevision, changed };
  }

  chooserState(pluginId: string, requirementId: string, page = 0): AgentChooserState {
    const { requirement } = this.#find(pluginId, requirementId);
    // Comes first so that a single requirement is refused before a page is built.
    const max = maxChoices(requirement);
    const candidates = this.#candidates(requirement).toSorted(inCodeUnitOrder);
    // No candidates still make one page, so that page 0 exists. 100 rows make one page and 101
    // make two.
    const pages = Math.max(1, Math.ceil(candidates.length / AGENT_CHOOSER_PAGE_SIZE));
    // A page that is not a whole number within range shows the first one instead of failing, which
    // also covers a list that shrank between two turns.
    const shown = Number.isInteger(page) && page >= 0 && page < pages ? page : 0;
    const start = shown * AGENT_CHOOSER_PAGE_SIZE;
    // `selected` is what serves now and not just what was recorded: a set without a choice arrives
    // with its product providers already marked. It covers all pages, while `candidates` covers
    // the shown one.
    return Object.freeze({
      requirementId,
      selection: requirement.selection ?? 'single',
      maxChoices: max,
      candidates: Object.freeze(
        candidates
          .slice(start, start + AGENT_CHOOSER_PAGE_SIZE)
          .map(({ canonicalId, pluginId: owner, title, tier }) =>
            Object.freeze({ canonicalId, pluginId: owner, title, tier }),
          ),
      ),
      page: shown,
      pages,
      selected: Object.freeze(this.#select(pluginId, requirement).selected.map(({ canonicalId }) => canonicalId)),
      selectionRevision: this.#revisions(pluginId, requirement).selectionRevision,
    });
  }

  /** The last choice is durable. */
  settled(pluginId: string, requirementId: string): Promise<void> {
    return this.#selections.settled('agent', pluginId, requirementId);
  }

  dispose(): void {
    // Subscriptions end first, so that no change can reach consumers that are being evicted.
    for (const subscription of this.#subscriptions) subscription.dispose();
    for (const state of this.#consumers.values()) this.#evict(state);
    this.#consumers.clear();
  }

  #stateOf(pluginId: string): ConsumerState {
    return this.#consumers.get(pluginId) ?? refuseRequirement('agent_requirement_consumer_unknown');
  }

  #find(pluginId: string, requirementId: string) {
    const state = this.#stateOf(pluginId);
    const requirement = state.consumer.requirements.find(({ id }) => id === requirementId);
    return { state, requirement: requirement ?? refuseRequirement('agent_requirement_undeclared') };
  }

  #candidates({ kind, providers }: PluginAgentRequirement): AgentContributionDescriptor[] {
    // `open` admits every contribution of the kind; otherwise the declaration lists the canonical
    // ids that may serve.
    return this.#source
      .list()
      .filter((row) => row.kind === kind && (providers === 'open' || providers.includes(row.canonicalId)));
  }

  #revisions(pluginId: string, requirement: PluginAgentRequirement) {
    // A single requirement has no choice to record, so its selection revision stays 0 and the
    // journal isn't asked.
    const isChosen = (requirement.selection ?? 'single') !== 'single';
    return {
      selectionRevision: isChosen
        ? this.#selections.agentSelection(recordOf(pluginId, requirement)).selectionRevision
        : 0,
      availabilityRevision: this.#availability.get(`${pluginId}\0${requirement.id}`)?.revision ?? 0,
    };
  }

  #select(
    pluginId: string,
    requirement: PluginAgentRequirement,
  ): { selected: AgentContributionDescriptor[]; reason: AgentRequirementReason | null } {
    const candidates = this.#candidates(requirement);
    const { selection = 'single' } = requirement;
    const answer = (selected: AgentContributionDescriptor[], otherwise: AgentRequirementReason) => ({
      selected,
      reason: selected.length > 0 ? null : otherwise,
    });
    if (selection === 'single') {
      // Two candidates select neither: picking one would decide for the person. None and one share
      // the next line, which gives a reason for none and null for one.
      if (candidates.length > 1) return answer([], 'agent_requirement_ambiguous');
      return answer(candidates, 'agent_requirement_unavailable');
    }
    const { providers } = this.#selections.agentSelection(recordOf(pluginId, requirement));
    // An empty list is a choice too and stops here, without falling back to the product's
    // providers. The result keeps the order in which the providers were recorded.
    if (providers) {
      // One that has gone is not replaced: the person chose no other.
      const chosen = providers.flatMap((id) => candidates.find(({ canonicalId }) => canonicalId === id) ?? []);
      return answer(chosen, 'agent_requirement_unavailable');
    }
    if (selection === 'user') return answer([], 'agent_requirement_unselected');
    // Without a choice, a set takes product providers alone, in a fixed order, so that the cut at
    // the limit falls on the same ones each time.
    const product = candidates.filter(({ tier }) => tier === 'product').toSorted(inCodeUnitOrder);
    return answer(product.slice(0, PLUGIN_AGENT_REQUIREMENT_LIMITS.maxProviders), 'agent_requirement_unselected');
  }

  /** True when the requirement has other candidates than before. */
  #observe(pluginId: string, requirement: PluginAgentRequirement): boolean {
    // The separator keeps pairs apart that would otherwise run together, such as `ab` with `c` and
    // `a` with `bc`.
    const id = `${pluginId}\0${requirement.id}`;
    const known = this.#availability.get(id);
    // Sorting makes the key independent of the order in which the source lists. The tier is part
    // of it because it decides what a set takes unasked; a new title changes nothing. One
    // candidate gives `[["a/do","standard"]]`.
    const key = JSON.stringify(
      this.#candidates(requirement)
        .toSorted(inCodeUnitOrder)
        .map(({ canonicalId, tier }) => [canonicalId, tier]),
    );
    if (known?.key === key) return false;
    // The first observation gives revision 1, even for an empty list, so 0 stands for a
    // requirement not yet observed.
    this.#availability.set(id, { key, revision: (known?.revision ?? 0) + 1 });
    return true;
  }

  #reconcile(): void {
    for (const state of this.#consumers.values()) {
      const { pluginId, requirements } = state.consumer;
      for (const requirement of requirements) {
        // A change at the source touches just the requirements whose own candidates differ; refs
        // of the others live on.
        if (this.#observe(pluginId, requirement)) this.#invalidate(state, requirement.id);
      }
    }
  }

  #invalidate({ consumer, minted, admissions }: ConsumerState, requirementId: string): void {
    for (const [key, ref] of minted) {
      // The separator at the end of the prefix keeps `one` from matching keys of `one2`. Deleting
      // from a Map while iterating over it is well defined.
      if (!key.startsWith(`${requirementId}\0`)) continue;
      consumer.refs.release('AgentContributionRef', ref);
      minted.delete(key);
    }
    // Open admissions rest on the same selection as the refs, so they end together.
    admissions.close(requirementId);
  }

  #evict(state: ConsumerState | undefined): void {
    // Every ref is released in the plugin's own registry before the map forgets it; cleared first,
    // they could no longer be found. Without a state, nothing happens.
    for (const ref of state?.minted.values() ?? []) state?.consumer.refs.release('AgentContributionRef', ref);
    state?.minted.clear();
    state?.admissions.close();
  }
}

function mintKey({ requirementId, canonicalId, selectionRevision, availabilityRevision }: RefPayload): string {
  // The requirement must come first, because invalidation finds its refs by that prefix.
  return [requirementId, canonicalId, selectionRevision, availabilityRevision].join('\0');
}

function refFor({ consumer, minted }: ConsumerState, payload: RefPayload): PluginRef {
  const key = mintKey(payload);
  const known = minted.get(key);
  if (known) return known;
  const ref = consumer.refs.mint('AgentContributionRef', (handle, revision) => ({
    dto: { handle, revision },
    payload,
  })).dto;
  minted.set(key, ref);
  return ref;
}

function resolveRef(refs: AgentRequirementConsumer['refs'], given: unknown) {
  try {
    return refs.resolve<RefPayload>('AgentContributionRef', given);
  } catch (error) {
    // The code of a refused ref reaches the plugin as a requirement refusal, with the original as
    // its cause.
    if (error instanceof PluginRefRefusedError) refuseRequirement(error.code, error);
    throw error;
  }
}

/** The record under which the journal keeps the choice. */
function recordOf(consumer: string, requirement: PluginAgentRequirement): PluginAgentSelectionRequirement {
  const { id, selection: mode = 'single' } = requirement;
  return { consumer, id, digest: pluginAgentRequirementDigest(requirement), mode };
}

/** Refuses a requirement for which there is nothing to choose. */
function maxChoices({ selection = 'single' }: PluginAgentRequirement): number {
  if (selection === 'single') refuseRequirement('agent_requirement_not_choosable');
  return selection === 'user' ? 1 : PLUGIN_AGENT_REQUIREMENT_LIMITS.maxProviders;
}
