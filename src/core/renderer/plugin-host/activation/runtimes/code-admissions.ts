/*
 * Shares one host preparation among the callers that want the same plugin declaration in the same
 * generation. `admission` finds or creates a row and starts `#prepare`, which asks the host,
 * checks the answer and settles the row's promise. `admit` awaits that promise and copies the
 * result into the caller's entry. Rows are mutable and shared with the activation code, which sets
 * `retired`, `adopted` and `reported`; the fence reads `retired` and `released` again after each
 * wait. A principal is recorded on its row before the answer is judged, so a refused answer can
 * still be released.
 */
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import { PLUGIN_PACKAGE_ATTESTATIONS } from '#contracts/plugin-api/packages/admission.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { canExecutePlugin } from '#core/shared/plugin-api/activation/code-preparation.ts';
import type { PluginActivationPriority, PluginEntry } from '../contract.ts';

export const PREPARATION_FENCED = 'plugin_code_preparation_fenced';
export const PREPARATION_TIMEOUT = 'plugin_code_preparation_timeout';

export type PrincipalRelease = () => Promise<unknown>;

export interface PluginCodeAdmissionPorts {
  readonly clock: Clock;
  isLive(generation: number): boolean;
  /** Every call of what it answers shares one release. */
  release(principal: string): PrincipalRelease;
  prepare?(
    entry: PluginEntry & { readonly declarationTag: string },
    deadlineAt: number,
    priority: PluginActivationPriority | undefined,
    requestId?: string,
  ): Promise<PluginEntry | null | undefined>;
  promote?(entry: PluginEntry & { readonly declarationTag: string }, requestId: string): Promise<boolean>;
}

export interface Admission {
  readonly key: string;
  readonly entry: PluginEntry;
  readonly generation: number;
  /**
   * Set by whoever created the row; later callers that join don't extend it.
   */
  readonly deadlineAt: number;
  readonly capture: string;
  /**
   * Ties a later `promote` call to the `prepare` call it should raise; undefined when the host
   * offers no `promote`.
   */
  readonly requestId: string | undefined;
  priority: PluginActivationPriority | undefined;
  preparationPending: boolean;
  promise: Promise<PluginEntry>;
  released: boolean;
  /** Its principal belongs to an activation and its worker now. */
  adopted: boolean;
  retired: boolean;
  /**
   * Callers sharing the row see the same failure, so the first one to report it sets this and the
   * others stay silent.
   */
  reported: boolean;
  principal?: string;
  release?: PrincipalRelease;
  promotion?: Promise<unknown>;
}

/** Equal for two entries of one declaration. */
export function declarationCapture({ id, builtin, declarationTag, manifest }: PluginEntry): string {
  // Leaves out `runtime`, `principal` and `attestation`, so admitting or withdrawing an entry
  // doesn't change its capture. A missing manifest version becomes null in the text.
  return JSON.stringify([id, builtin, declarationTag, manifest?.version]);
}

export function declarationKey({ id, declarationTag }: PluginEntry, generation: number): string {
  // Id `a` with tag `t1` in generation 3 gives `declaration:3:a:t1`. Version and `builtin` aren't
  // part of it, so entries that differ there meet in one row and are told apart by their captures.
  return `declaration:${generation}:${id}:${declarationTag}`;
}

/** Makes an entry whose principal was released wait for a new admission. False when it has no declaration to show. */
export function withdrawAdmission(entry: PluginEntry): boolean {
  if (entry.declarationTag === undefined) return false;
  entry.runtime = 'code-pending';
  delete entry.principal;
  delete entry.attestation;
  return true;
}

function tagged(entry: PluginEntry) {
  return entry as PluginEntry & { readonly declarationTag: string };
}

/** The code that the host has admitted, or is admitting, and that no worker has yet. */
export class PluginCodeAdmissions {
  readonly #ports: PluginCodeAdmissionPorts;
  readonly #rows = new Map<string, Admission>();

  constructor(ports: PluginCodeAdmissionPorts) {
    this.#ports = ports;
  }

  get rows(): readonly Admission[] {
    return [...this.#rows.values()];
  }

  find(entry: PluginEntry, generation: number): Admission | undefined {
    return entry.declarationTag === undefined ? undefined : this.#rows.get(declarationKey(entry, generation));
  }

  /** Starts the declaration's preparation, or joins it. Whoever doesn't ask for the background raises it. */
  admission(
    entry: PluginEntry,
    generation: number,
    deadlineAt: number,
    priority?: PluginActivationPriority,
  ): Admission {
    const known = this.find(entry, generation);
    if (known) {
      if (priority !== 'background') this.promoteAdmission(known);
      return known;
    }
    // Checked after the lookup, so joining a known row works even when the map is full.
    if (this.#rows.size >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests)
      throw new Error('plugin_code_preparation_capacity');
    // The row needs its promise before `#prepare` can receive the row, hence the separate
    // resolver.
    const { promise, resolve } = Promise.withResolvers<PluginEntry>();
    const row: Admission = {
      key: declarationKey(entry, generation),
      entry,
      generation,
      deadlineAt,
      capture: declarationCapture(entry),
      requestId: this.#ports.promote ? crypto.randomUUID() : undefined,
      priority,
      preparationPending: true,
      promise,
      released: false,
      adopted: false,
      retired: false,
      reported: false,
    };
    this.#rows.set(row.key, row);
    // A row whose release failed stays, for the next reconciliation.
    promise.catch(() => (!row.release || row.released) && this.remove(row));
    // `#prepare` runs synchronously up to its first await, so the row is already stored and its
    // failure handler attached.
    resolve(this.#prepare(row));
    return row;
  }

  /** Waits for the host, and writes what it admitted into the entry. */
  async admit(entry: PluginEntry, row: Admission): Promise<void> {
    const { runtime, principal, attestation } = await row.promise;
    // Preparation is over by now, so the deadline no longer counts, but the row may have been
    // retired or its generation ended during the wait.
    this.#assertCurrent(row);
    if (declarationCapture(entry) !== row.capture) throw new Error(PREPARATION_FENCED);
    // The caller's entry may be a different object from the one that started the row; both must
    // show the same principal.
    for (const target of [row.entry, entry]) Object.assign(target, { runtime, principal, attestation });
  }

  promoteAdmission(row: Admission): void {
    const { requestId } = row;
    // Evaluated twice, now and again just before the host call, because the preparation can finish
    // in between.
    const isOpen = (): boolean => row.preparationPending && row.principal === undefined && this.#fence(row) === null;
    if (row.priority !== 'background' || requestId === undefined || !isOpen()) return;
    // Changed before the call, so a second promotion of this row returns early.
    row.priority = 'foreground';
    row.promotion = Promise.resolve()
      .then(() => isOpen() && this.#ports.promote?.(tagged(row.entry), requestId))
      // The preparation then merely stays in the background.
      .catch(() => undefined);
  }

  async releaseAdmission(row: Admission): Promise<void> {
    if (row.released || !row.release) return;
    await row.release();
    // Set after the release succeeds: a failed one leaves the row releasable again.
    row.released = true;
  }

  remove(row: Admission): void {
    // A newer row may stand under the same key and must survive the removal of an old one.
    if (this.#rows.get(row.key) === row) this.#rows.delete(row.key);
  }

  async #prepare(row: Admission): Promise<PluginEntry> {
    const ports = this.#ports;
    try {
      this.#assertCurrent(row);
      if (!ports.prepare) throw new Error('plugin_code_preparation_unavailable');
      const answer = await ports.prepare(tagged(row.entry), row.deadlineAt, row.priority, row.requestId);
      if (answer?.principal) {
        row.principal = answer.principal;
        row.release = ports.release(answer.principal);
      }
      // A row that was retired or ran out of time while the host worked is refused here, and the
      // catch below gives its principal back.
      this.#assertCurrent(row);
      if (!answer || !isAdmitted(answer, row.capture)) throw new Error('plugin_code_preparation_invalid');
      return answer;
    } catch (error) {
      await this.releaseAdmission(row).catch((failure: unknown) => {
        throw new AggregateError([error, failure], 'plugin_code_preparation_failed', { cause: error });
      });
      throw error;
    } finally {
      row.preparationPending = false;
      // Holds back the row's result until the promotion has settled; its errors are already
      // swallowed, so it can't replace the outcome.
      await row.promotion;
    }
  }

  #assertCurrent(row: Admission): void {
    const refusal = this.#fence(row);
    if (refusal !== null) throw new Error(refusal);
  }

  #fence(row: Admission): string | null {
    const isOwn = this.#ports.isLive(row.generation) && declarationCapture(row.entry) === row.capture;
    if (row.retired || row.released || !isOwn) return PREPARATION_FENCED;
    // With a deadline of 5000, 4999 is in time and 5000 is late. Infinity and NaN count as late
    // too, so a pending row needs a finite deadline.
    const inTime = Number.isFinite(row.deadlineAt) && this.#ports.clock.now() < row.deadlineAt;
    return row.preparationPending && !inTime ? PREPARATION_TIMEOUT : null;
  }
}

function isAdmitted(answer: PluginEntry, capture: string): boolean {
  const { principal, attestation, error } = answer;
  const attested = attestation !== 'untrusted' && PLUGIN_PACKAGE_ATTESTATIONS.some((known) => known === attestation);
  // The answer must carry the row's own capture, so a reply for another version of the plugin is
  // refused.
  return canExecutePlugin(answer) && Boolean(principal) && attested && !error && declarationCapture(answer) === capture;
}
