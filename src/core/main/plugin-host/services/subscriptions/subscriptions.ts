/*
 * Follows workbench events for one worker: per kind it keeps the newest set of subscriptions and
 * turns source events into messages. A control passes through accept to #adopt, which admits the
 * locations and then opens a source or keeps the one already running. Events of that source go to
 * #publish, which checks the demand again, matches paths and posts. The map of demands is the
 * shared state: a demand counts only while it is the very object stored there, which is how work
 * resuming after an await learns that it was replaced.
 */
import {
  MAX_FS_CHANGED_PATHS,
  PLUGIN_WORKER_PROTOCOL_VERSION as protocol,
} from '#contracts/plugin-api/workers/limits.ts';
import {
  clonePluginWorkerSubscriptionFilter,
  isPluginWorkerSubscriptionControl,
  isPluginWorkerSubscriptionEvent,
  pluginWorkerSubscriptionMatcher,
  type PluginWorkerSubscriptionControl,
  type PluginWorkerSubscriptionEvent,
  type PluginWorkerSubscriptionFilter,
} from '#contracts/plugin-api/workers/subscriptions.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginSubscriptionLocation } from './location.ts';

/**
 * Without `editorDoc`, since accept answers false for that kind and stores no demand under it.
 */
export type PluginHostSubscriptionKind = Exclude<PluginWorkerSubscriptionControl['kind'], 'editorDoc'>;

/** What a source says of an event beside its payload. */
export interface SubscriptionEventSequence {
  readonly epoch?: number | undefined;
  readonly seq?: number | undefined;
  readonly initial?: boolean | undefined;
}

/**
 * The payload is the theme, the list of folders, the saved path, or for "fs" a record of `paths` and `bulk`.
 */
export type OnSubscriptionEvent = (payload: unknown, sequence?: SubscriptionEventSequence) => void;

export interface PluginSubscriptionSource {
  dispose(): void;
  /** The same source serves a newer demand. */
  update?(revision: number): void;
}

export interface PluginMainSubscriptionPorts {
  /** Of the worker's session. */
  readonly signal: AbortSignal;
  readonly assertCurrent: () => void;
  readonly projectIdentity: () => string;
  readonly admitLocation: (filter: PluginWorkerSubscriptionFilter | undefined) => Promise<PluginSubscriptionLocation>;
  /** The real path of a file that the plugin may read, else null; for the length of one event. */
  readonly reader: () => (target: string) => string | null;
  readonly subscribe: (
    kind: PluginHostSubscriptionKind,
    onEvent: OnSubscriptionEvent,
    revision: number,
  ) => PluginSubscriptionSource;
  readonly post: (message: PluginWorkerSubscriptionEvent) => void;
  readonly reportFailure: (error: unknown) => void;
}

interface Entry {
  readonly id: string;
  readonly matches: (relative: string) => boolean;
  /**
   * Set for "fs" and "fileSave"; entries of other kinds have none and count as current in that
   * respect.
   */
  readonly location: PluginSubscriptionLocation | undefined;
}

/** The whole of what the worker wants of one kind. */
interface Demand {
  readonly revision: number;
  readonly project: string;
  readonly entries: readonly Entry[];
  /**
   * Undefined until #open has stored it, after #retire, and once a newer demand has taken the
   * source over. The token marks one opening, so a late event of a closed source finds no match
   * and is dropped.
   */
  source: { readonly opened: PluginSubscriptionSource; readonly token: object } | undefined;
}

const EVENT_INVALID = 'plugin_subscription_event_invalid';

/** Which events of the workbench one worker follows, and which of them it gets. */
export class PluginMainSubscriptions {
  readonly #ports: PluginMainSubscriptionPorts;
  readonly #demands = new Map<PluginHostSubscriptionKind, Demand>();
  readonly #onAbort = (): void => this.dispose();
  #closed = false;
  #projected = 0;
  /**
   * Counts entries and not events: a saved file that none of three entries matches adds 3.
   */
  #filtered = 0;

  constructor(ports: PluginMainSubscriptionPorts) {
    this.#ports = ports;
    if (ports.signal.aborted) this.dispose();
    else ports.signal.addEventListener('abort', this.#onAbort, { once: true });
  }

  /** The entries of all kinds. */
  get active(): number {
    return this.#demands.values().reduce((sum, { entries }) => sum + entries.length, 0);
  }

  inspection() {
    const sources = this.#demands.values().reduce((sum, { source }) => sum + (source ? 1 : 0), 0);
    return Object.freeze({
      subscribers: this.active,
      sources,
      projected: this.#projected,
      filtered: this.#filtered,
    });
  }

  /** False for whatever is the window's. */
  async accept(message: unknown): Promise<boolean> {
    if (!isPluginWorkerSubscriptionControl(message) || message.kind === 'editorDoc') return false;
    if (this.#closed || this.#ports.signal.aborted) return true;
    this.#ports.assertCurrent();
    const { kind, revision } = message;
    const before = this.#demands.get(kind);
    // An equal revision is dropped too, so a repeated control has no effect. With 5 stored, 4 and
    // 5 are ignored and 6 is adopted.
    if (before && before.revision >= revision) return true;
    try {
      await this.#adopt(kind, message, before);
    } catch (error) {
      // Looked up anew, because #adopt replaces the stored object. Another revision here means
      // that a newer control took over during the wait, and its source must stay open.
      const demand = this.#demands.get(kind);
      if (demand?.revision === revision) {
        this.#retire(kind, demand);
        this.#ports.reportFailure(error);
      }
      throw error;
    }
    return true;
  }

  /** Ends what a moved project, a closed root or a withdrawn right has left behind. */
  reconcile(): void {
    // #retire sets the same key again during the loop; a Map keeps that key in its place, so it is
    // not visited twice.
    for (const [kind, demand] of this.#demands) if (!this.#isCurrent(kind, demand)) this.#retire(kind, demand);
  }

  dispose(): void {
    if (this.#closed) return;
    // Set before anything is closed: #isCurrent is false from here on, so an #adopt that is still
    // waiting ends itself when it resumes.
    this.#closed = true;
    this.#ports.signal.removeEventListener('abort', this.#onAbort);
    for (const [kind, demand] of this.#demands) this.#retire(kind, demand);
    this.#demands.clear();
  }

  async #adopt(
    kind: PluginHostSubscriptionKind,
    { revision, entries: wanted }: PluginWorkerSubscriptionControl,
    before: Demand | undefined,
  ): Promise<void> {
    const project = this.#ports.projectIdentity();
    const source = before?.source;
    // The source moves to the new demand. Left on the old one, it would be closed by an older
    // #adopt that resumes and retires its own demand.
    if (before) before.source = undefined;
    let demand: Demand = { revision, project, entries: [], source };
    // Stored before the first await, so that accept already compares later controls with this
    // revision. Until the entries are complete the list is empty and #publish sends nothing.
    this.#demands.set(kind, demand);
    source?.opened.update?.(revision);

    const entries: Entry[] = [];
    for (const { id, filter } of wanted) {
      if (!this.#isCurrent(kind, demand)) return this.#retire(kind, demand);
      const own = filter && clonePluginWorkerSubscriptionFilter(filter);
      const location = kind === 'fs' || kind === 'fileSave' ? await this.#ports.admitLocation(own) : undefined;
      // The new location is not among the demand's entries yet, so #isCurrent does not cover it
      // and it is asked separately.
      if (!this.#isCurrent(kind, demand) || location?.isCurrent() === false) return this.#retire(kind, demand);
      entries.push({ id, matches: pluginWorkerSubscriptionMatcher(own), location });
    }
    if (!this.#isCurrent(kind, demand)) return this.#retire(kind, demand);
    demand = { ...demand, entries: Object.freeze(entries) };
    this.#demands.set(kind, demand);
    // An empty list withdraws the kind: its source is closed and the revision stays behind.
    if (entries.length === 0) return this.#retire(kind, demand);
    if (!demand.source) this.#open(kind, demand);
  }

  #open(kind: PluginHostSubscriptionKind, demand: Demand): void {
    const token = {};
    const onEvent: OnSubscriptionEvent = (payload, sequence = {}) => {
      // The demand is looked up per event, because a source can outlive the demand it was opened
      // for. The token is stored only after subscribe has returned, so an event raised within
      // subscribe itself is dropped.
      const current = this.#demands.get(kind);
      if (current?.source?.token === token) this.#publish(kind, current, payload, sequence);
    };
    const opened = this.#ports.subscribe(kind, onEvent, demand.revision);
    // Subscribing may itself have led to the demand being replaced or closed. No demand would then
    // own the new source, so it is closed at once.
    if (this.#isCurrent(kind, demand)) demand.source = { opened, token };
    else this.#close(opened);
  }

  #publish(
    kind: PluginHostSubscriptionKind,
    demand: Demand,
    payload: unknown,
    { epoch, seq, initial }: SubscriptionEventSequence,
  ): void {
    if (!this.#isCurrent(kind, demand)) return this.#retire(kind, demand);
    if (demand.entries.length === 0) return;
    const stamp = { protocol, subscriptionRevision: demand.revision };
    // Spreading `false` adds no key, so an absent number is left out of the message while an epoch
    // or seq of 0 is kept.
    const numbers = { ...(epoch !== undefined && { epoch }), ...(seq !== undefined && { seq }) };
    const isInitial = initial === true && { initial };
    if (kind === 'theme')
      return this.#post({ ...stamp, type: 'theme-changed', ...numbers, ...isInitial, theme: payload });
    if (kind === 'folders') return this.#post({ ...stamp, type: 'workspace-changed', ...isInitial, folders: payload });

    const changes = membersOf(payload);
    const paths = kind === 'fs' ? (changes['paths'] ?? []) : typeof payload === 'string' ? [payload] : [];
    if (!Array.isArray(paths)) return this.#ports.reportFailure(new Error(EVENT_INVALID));
    const candidates = paths.slice(0, MAX_FS_CHANGED_PATHS).filter((path) => typeof path === 'string');
    // One path over the limit cuts the list and sets `bulk`. Each entry is then told even if none
    // of the remaining paths matches, since the part cut off may have concerned it.
    const bulk = kind === 'fs' && (changes['bulk'] === true || paths.length > MAX_FS_CHANGED_PATHS);
    // A path is resolved once, however many entries look at it: each entry by itself would ask the disk again.
    const read = this.#ports.reader();
    const readable = candidates.flatMap((path) => {
      const realPath = read(path);
      return realPath === null ? [] : [{ path, realPath }];
    });
    for (const { id, matches, location } of demand.entries) {
      // Posting may have ended it.
      if (this.#demands.get(kind) !== demand) return;
      const relativeOf = location!.locator();
      const matching = readable.flatMap(({ path, realPath }) => {
        const relative = relativeOf(realPath);
        // The match is made on the real path, yet the worker is sent the path as the source wrote
        // it.
        return relative !== null && matches(relative) ? [path] : [];
      });
      if (matching.length === 0 && !bulk) this.#filtered += 1;
      else if (kind === 'fs') {
        this.#post({ ...stamp, type: 'fs-changed', ...numbers, subscriptionId: id, paths: matching, bulk });
      } else this.#post({ ...stamp, type: 'file-saved', subscriptionId: id, path: matching[0] });
    }
  }

  #post(event: Readonly<Record<string, unknown>>): void {
    if (!isPluginWorkerSubscriptionEvent(event)) throw new Error(EVENT_INVALID);
    this.#ports.post(event);
    this.#projected += 1;
  }

  /**
   * A throw from the ports or from a location counts as not current. Identity is compared first,
   * so a replaced demand is turned down without asking the ports.
   */
  #isCurrent(kind: PluginHostSubscriptionKind, demand: Demand): boolean {
    const { signal, assertCurrent, projectIdentity } = this.#ports;
    if (this.#closed || signal.aborted || this.#demands.get(kind) !== demand) return false;
    try {
      assertCurrent();
      return (
        projectIdentity() === demand.project && demand.entries.every(({ location }) => location?.isCurrent() ?? true)
      );
    } catch {
      return false;
    }
  }

  /** It stays, empty, so that an older control is still ignored. */
  #retire(kind: PluginHostSubscriptionKind, demand: Demand): void {
    const { source } = demand;
    // Taken off before closing, so that retiring the same demand again does not dispose of the
    // source twice.
    demand.source = undefined;
    if (this.#demands.get(kind) === demand) this.#demands.set(kind, { ...demand, entries: [], source: undefined });
    if (source) this.#close(source.opened);
  }

  /**
   * A failing dispose is reported and not thrown, so that the loops in dispose and reconcile still
   * reach the remaining kinds.
   */
  #close(source: PluginSubscriptionSource): void {
    try {
      source.dispose();
    } catch (error) {
      this.#ports.reportFailure(error);
    }
  }
}
