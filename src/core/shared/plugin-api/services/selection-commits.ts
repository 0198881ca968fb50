/** Makes selections durable: one chain of compare-and-swap commits for each key. */
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import type { PluginSelectionRecord } from '#contracts/plugin-api/services/selection-records.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';

export interface PluginSelectionStore {
  /** A refusal carries the record that stands; none when the key has none or the store is full. */
  commit(
    key: string,
    baseRevision: number | null,
    record: PluginSelectionRecord,
  ): Promise<{ readonly ok: boolean; readonly record?: PluginSelectionRecord | null | undefined }>;
}

export function selectionStale(kind: PluginSelectionRecord['kind']): Error {
  return kind === 'service' ? pluginMainServiceRefused('service_selection_stale') : new Error('agent_selection_stale');
}

interface KeyState {
  /** The revision that the store last confirmed; null when it holds no record. */
  persisted: number | null;
  /** The record last queued or adopted, so that one state is committed once. */
  queued: string | null;
  /** Only while commits run: a failure is for those who wait for it, not for every later question. */
  writes: Promise<void> | null;
}

export class SelectionCommits {
  store: PluginSelectionStore | undefined;
  readonly #keys = new Map<string, KeyState>();
  readonly #stands: (key: string, record: PluginSelectionRecord, accepted: boolean) => void;

  /** `stands` hears of the record that the store holds after a commit: ours when `accepted`, else the winner. */
  constructor(stands: (key: string, record: PluginSelectionRecord, accepted: boolean) => void) {
    this.#stands = stands;
  }

  confirm(key: string, record: PluginSelectionRecord): void {
    Object.assign(this.#stateOf(key), { persisted: record.selectionRevision, queued: canonicalJson(record) });
  }

  /** The next record is tried even if it was tried before. */
  forgetQueued(key: string): void {
    this.#stateOf(key).queued = null;
  }

  persist(key: string, record: PluginSelectionRecord): void {
    const { store } = this;
    if (!store) return;
    const state = this.#stateOf(key);
    const text = canonicalJson(record);
    if (state.queued === text) return;
    state.queued = text;
    const step = (): Promise<void> => this.#commit(store, key, state, record);
    const writes = (state.writes ?? Promise.resolve()).then(step, step);
    const drop = (): void => {
      if (state.writes === writes) state.writes = null;
    };
    state.writes = writes;
    void writes.then(drop, drop);
  }

  async settled(key: string): Promise<void> {
    await this.#keys.get(key)?.writes;
  }

  clear(): void {
    this.#keys.clear();
  }

  #stateOf(key: string): KeyState {
    const state = this.#keys.get(key) ?? { persisted: null, queued: null, writes: null };
    this.#keys.set(key, state);
    return state;
  }

  async #commit(
    store: PluginSelectionStore,
    key: string,
    state: KeyState,
    record: PluginSelectionRecord,
  ): Promise<void> {
    const base = state.persisted;
    if (base !== null && record.selectionRevision <= base) return;
    const text = canonicalJson(record);
    let answer;
    try {
      answer = await store.commit(key, base, record);
    } catch (error) {
      if (state.queued === text) state.queued = null;
      throw error;
    }
    const accepted = answer.ok || canonicalJson(answer.record) === text;
    if (!accepted && !answer.record && base !== null) {
      // An update of the consumer removes its record without announcing it.
      state.persisted = null;
      return this.#commit(store, key, state, record);
    }
    const standing = accepted ? record : answer.record;
    if (standing) {
      state.persisted = standing.selectionRevision;
      if (this.#keys.get(key) === state) this.#stands(key, standing, accepted);
    }
    if (!accepted) throw selectionStale(record.kind);
  }
}
