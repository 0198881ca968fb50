/*
 * Keeps the admissions given to one plugin, from the decision to the single attempt that it
 * allows. `open` fixes the action through a handle and mints the reference that the plugin holds;
 * `consume` later trades that reference for the handle. An admission that isn't used ends by its
 * timer, by `close`, or when it proves stale, and its handle is disposed of then. Spent ones are
 * kept for a while, so that a repeated request can still be told what was decided.
 */
import { PluginRefRefusedError, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { AgentActionAdmissionHandle } from '../contributions/admissions.ts';
import { refuseRequirement, type AgentAdmissionDecision, type AgentRequirementConsumer } from './contract.ts';
import { AGENT_ADMISSION_LIMITS as LIMITS } from './limits.ts';

interface Admission {
  readonly id: string;
  readonly requirementId: string;
  readonly canonicalId: string;
  readonly handle: AgentActionAdmissionHandle;
  readonly expiresAt: number;
  /** What the plugin holds. */
  readonly ref: PluginRef;
  /**
   * Leaves `open` once and never returns to it. A closed admission is dropped from the map at
   * once, while a consumed one stays to answer repeats.
   */
  state: 'open' | 'consumed' | 'closed';
  readonly stopTimer: CancelTimer;
}

/**
 * Null or undefined is read as an empty object and so matches no minted reference.
 */
const isSameRef = (ref: PluginRef, given: unknown): boolean => {
  const { handle, revision } = (given ?? {}) as Partial<PluginRef>;
  return ref.handle === handle && ref.revision === revision;
};

/** The decisions that one plugin has been given, each good for one attempt. */
export class AgentAdmissions {
  readonly #refs: AgentRequirementConsumer['refs'];
  readonly #clock: Clock;
  readonly #nextId: () => string;
  /**
   * Keeps the order in which admissions were opened, by which the oldest consumed one is dropped
   * first.
   */
  readonly #held = new Map<string, Admission>();

  constructor({ refs }: AgentRequirementConsumer, clock: Clock, nextId: () => string) {
    this.#refs = refs;
    this.#clock = clock;
    this.#nextId = nextId;
  }

  /** `admit` fixes the action's graph, once there is room for another admission. */
  open(requirementId: string, canonicalId: string, admit: () => AgentActionAdmissionHandle) {
    // Only open admissions take up room; spent ones have a limit of their own in `consume`.
    const open = this.#held.values().filter(({ state }) => state === 'open');
    if (open.toArray().length >= LIMITS.perConsumer) refuseRequirement('agent_admission_capacity_exceeded');
    let handle: AgentActionAdmissionHandle;
    try {
      handle = admit();
    } catch (error) {
      refuseRequirement('agent_action_dependency_unavailable', error);
    }
    const id = this.#nextId();
    let ref: PluginRef;
    try {
      ref = this.#refs.mint('AgentAdmissionRef', (minted, revision) => ({
        dto: { handle: minted, revision },
        payload: { admissionId: id },
      })).dto;
    } catch (error) {
      // Nothing else holds the handle yet, so it has to be disposed of here before the failure
      // goes on.
      handle.dispose();
      if (error instanceof PluginRefRefusedError) refuseRequirement('agent_admission_capacity_exceeded', error);
      throw error;
    }
    // The timer's callback names `admission` before it is assigned, which works because the
    // callback runs later.
    const admission: Admission = {
      id,
      requirementId,
      canonicalId,
      handle,
      expiresAt: this.#clock.now() + LIMITS.ttlMs,
      ref,
      state: 'open',
      stopTimer: this.#clock.after(LIMITS.ttlMs, () => this.#close(admission)),
    };
    this.#held.set(id, admission);
    return { admission: ref, handle };
  }

  /** Also of a spent one: a request that is repeated after its answer was lost names it again. */
  decision(given: unknown): AgentAdmissionDecision {
    // A spent reference has been released, so when resolving is refused, the consumed admissions
    // are searched before giving up.
    const found = this.#resolve(given);
    const admission = found instanceof PluginRefRefusedError ? this.#consumed(given) : found;
    if (!admission)
      refuseRequirement(found instanceof PluginRefRefusedError ? found.code : 'invalid_agent_admission_ref');
    const { requirementId, canonicalId, handle } = admission;
    // Copies and freezes each row, so the plugin can't change the handle's own through the
    // decision.
    const dependencies = handle.dependencyGenerations.map((dependency) => Object.freeze({ ...dependency }));
    return Object.freeze({
      requirementId,
      canonicalId,
      ownerGeneration: handle.ownerGeneration,
      dependencies: Object.freeze(dependencies),
    });
  }

  /** The one moment at which an admission becomes an attempt. The caller owns the answer. */
  consume(given: unknown): AgentActionAdmissionHandle {
    const admission = this.#resolve(given);
    if (admission instanceof PluginRefRefusedError) {
      // Separates a reference that was used from one that is refused for another reason.
      refuseRequirement(this.#consumed(given) ? 'agent_admission_consumed' : admission.code);
    }
    if (!admission) refuseRequirement('invalid_agent_admission_ref');
    if (admission.state === 'consumed') refuseRequirement('agent_admission_consumed');
    // An admission is over at exactly `expiresAt`, even if its timer hasn't fired yet. It is also
    // over when the handle is no longer current.
    if (this.#clock.now() >= admission.expiresAt || !admission.handle.isCurrent()) {
      this.#close(admission);
      refuseRequirement('agent_admission_stale');
    }
    // From here `#close` passes this admission over, so the handle that goes to the caller isn't
    // disposed of behind its back.
    admission.state = 'consumed';
    admission.stopTimer();
    this.#refs.release('AgentAdmissionRef', admission.ref);
    // Each call adds one spent admission, so dropping one is enough to keep the limit. A repeat
    // that names the dropped one is then refused.
    const consumed = [...this.#held.values()].filter(({ state }) => state === 'consumed');
    if (consumed.length > LIMITS.consumedPerConsumer) this.#held.delete(consumed[0]!.id);
    return admission.handle;
  }

  /** Those of one requirement, or all. */
  close(requirementId?: string): void {
    for (const admission of this.#held.values()) {
      // Without an id the admission's own is compared with itself, so all match. Removing entries
      // while walking a Map is allowed, and the rest are still visited.
      if ((requirementId ?? admission.requirementId) === admission.requirementId) this.#close(admission);
    }
  }

  #close(admission: Admission): void {
    // Makes closing repeatable and keeps spent admissions out of it, since their handles belong to
    // the caller.
    if (admission.state !== 'open') return;
    admission.state = 'closed';
    admission.stopTimer();
    this.#held.delete(admission.id);
    this.#refs.release('AgentAdmissionRef', admission.ref);
    admission.handle.dispose();
  }

  /**
   * Returns a refusal where others would throw, so that callers can look among the spent ones
   * first. Undefined means that the reference resolves but its admission is no longer held.
   */
  #resolve(given: unknown): Admission | undefined | PluginRefRefusedError {
    try {
      const { payload } = this.#refs.resolve<{ admissionId: string }>('AgentAdmissionRef', given);
      return this.#held.get(payload.admissionId);
    } catch (error) {
      if (error instanceof PluginRefRefusedError) return error;
      throw error;
    }
  }

  #consumed(given: unknown): Admission | undefined {
    return this.#held.values().find(({ state, ref }) => state === 'consumed' && isSameRef(ref, given));
  }
}
