import { MAX_COMPOUND_CONFIGURATIONS } from '#contracts/shared/developer/run-limits.ts';

/** Names a group by its identity. */
export type CompoundGroup = object;

interface GroupState {
  readonly stopAll: boolean;
  readonly members: Set<string>;
  stopping: boolean;
  sealed: boolean;
}

/** Which debug sessions were started together, and which must therefore stop. It stops none itself. */
export class CompoundSessions {
  readonly #groups = new Map<CompoundGroup, GroupState>();
  readonly #memberships = new Map<string, CompoundGroup>();

  /** Throws "compound_capacity" when too many groups are open. */
  begin(stopAll: boolean): CompoundGroup {
    if (this.#groups.size >= MAX_COMPOUND_CONFIGURATIONS) throw new Error('compound_capacity');
    const group = Object.freeze({});
    this.#groups.set(group, { stopAll, members: new Set(), stopping: false, sealed: false });
    return group;
  }

  /** Answers whether the session joined. */
  add(group: CompoundGroup, sessionId: string): boolean {
    const state = this.#groups.get(group);
    if (!state || state.stopping || state.members.size >= MAX_COMPOUND_CONFIGURATIONS) return false;
    state.members.add(sessionId);
    this.#memberships.set(sessionId, group);
    return true;
  }

  /** Answers the sessions that must stop with it. */
  ended(sessionId: string): string[] {
    const group = this.#memberships.get(sessionId);
    const state = group && this.#groups.get(group);
    this.#memberships.delete(sessionId);
    if (!group || !state) return [];
    state.members.delete(sessionId);
    const siblings = state.stopAll && !state.stopping ? [...state.members] : [];
    if (siblings.length > 0) state.stopping = true;
    if (state.sealed && state.members.size === 0) this.#groups.delete(group);
    return siblings;
  }

  canStart(group: CompoundGroup): boolean {
    return this.#groups.get(group)?.stopping === false;
  }

  /** No further members will come. */
  seal(group: CompoundGroup): void {
    const state = this.#groups.get(group);
    if (state) state.sealed = true;
    if (state?.members.size === 0) this.#groups.delete(group);
  }

  /** Answers the sessions to stop. */
  fail(group: CompoundGroup): string[] {
    const state = this.#groups.get(group);
    if (!state) return [];
    state.stopping = true;
    // It admits nobody any more, so it goes with its last member.
    this.seal(group);
    return [...state.members];
  }

  clear(): void {
    this.#groups.clear();
    this.#memberships.clear();
  }
}
