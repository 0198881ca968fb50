import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { canExecutePlugin, isPluginCodePending } from '#core/shared/plugin-api/activation/code-preparation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import {
  isLatePluginStart,
  isPluginActivationFactsMoved,
  type PluginActivationPriority,
  type PluginEntry,
  type PluginFailures,
  type PluginLifecycleTurn,
} from '../contract.ts';
import {
  declarationCapture,
  declarationKey,
  PluginCodeAdmissions,
  PREPARATION_FENCED,
  PREPARATION_TIMEOUT,
  type Admission,
  type PluginCodeAdmissionPorts,
  type PrincipalRelease,
} from './code-admissions.ts';

export interface PluginActivationTerms {
  /** The plugin's code, read ahead. */
  readonly source?: Promise<string | null> | undefined;
  readonly budgetMs?: number | undefined;
  readonly deadlineAt?: number | undefined;
  readonly turn?: PluginLifecycleTurn | undefined;
}

export interface PluginRuntimeActivationPorts extends PluginCodeAdmissionPorts {
  readonly failures: PluginFailures;
  hasActive(id: string): boolean;
  /** Whether a start that came too late may be tried again. Whoever does that calls `tellFailure` in the end. */
  mayTryAgain(id: string): boolean;
  /** Starts the worker, which takes over `release`, and settles when its activation has ended. */
  activate(
    entry: PluginEntry,
    generation: number,
    release: PrincipalRelease,
    terms: PluginActivationTerms,
  ): Promise<void>;
  report(id: string, error: unknown): void;
  notify(id: string, message: string): void;
}

function principalKey(principal: string | undefined): string {
  return `principal:${principal}`;
}

/**
 * Every start of a worker goes through here: one flight for each declaration and principal, no unchecked code, no
 * principal left without an owner, and a failure told once.
 */
export class PluginRuntimeActivations {
  readonly #ports: PluginRuntimeActivationPorts;
  readonly #admissions: PluginCodeAdmissions;
  /** A flight stands under its declaration's key and, once that is known, under its principal's. */
  readonly #pending = new Map<string, Promise<void>>();
  readonly #activating = new Map<Promise<void>, string>();
  /** Entries whose principal came from an admission here, and not with the listing. */
  readonly #admitted = new WeakSet<PluginEntry>();
  /** The failures that no notice has told yet, by plugin. */
  readonly #untold = new Map<string, string>();

  constructor(ports: PluginRuntimeActivationPorts) {
    this.#ports = ports;
    this.#admissions = new PluginCodeAdmissions(ports);
  }

  /** Never fails: a failure becomes the plugin's failure text, a report and a notice. */
  activate(entry: PluginEntry, generation: number, terms: PluginActivationTerms = {}): Promise<void> {
    const ports = this.#ports;
    if (!ports.isLive(generation)) return Promise.resolve();
    const codePending = isPluginCodePending(entry);
    if (!codePending && !(canExecutePlugin(entry) && entry.principal)) {
      ports.failures.set(entry.id, t(canExecutePlugin(entry) ? 'plugins.policyDenied' : 'plugins.executionBlocked'));
      return Promise.resolve();
    }
    const key = codePending ? declarationKey(entry, generation) : principalKey(entry.principal);
    const running = this.#pending.get(key);
    if (running) return running;
    if (ports.hasActive(entry.id)) return Promise.resolve();
    const deadlineAt = codePending ? this.deadline(terms.budgetMs, terms.deadlineAt, terms.turn) : terms.deadlineAt;
    const { promise: flight, resolve } = Promise.withResolvers<void>();
    this.#pending.set(key, flight);
    this.#activating.set(flight, entry.id);
    resolve(
      this.#run(entry, generation, { ...terms, deadlineAt }, flight).finally(() => {
        for (const [known, other] of this.#pending) if (other === flight) this.#pending.delete(known);
        this.#activating.delete(flight);
      }),
    );
    return flight;
  }

  /**
   * Has the plugin's code admitted without starting it. Answers the entry, ready to activate, or null. Nobody is told
   * of a "speculative" failure; an unattended caller gets moved facts thrown, to plan again.
   */
  async prepareForProbe(
    entry: PluginEntry,
    generation: number,
    deadlineAt: number,
    unattended: boolean | 'speculative' = false,
    priority: PluginActivationPriority = unattended ? 'background' : 'foreground',
  ): Promise<PluginEntry | null> {
    const ports = this.#ports;
    if (!ports.isLive(generation) || (unattended === 'speculative' && ports.hasActive(entry.id))) return null;
    let row = this.#admissions.find(entry, generation);
    if (!isPluginCodePending(entry)) {
      const isGone = row ? row.retired : this.#admitted.has(entry);
      if (unattended && isGone && !ports.hasActive(entry.id)) throw new Error(PREPARATION_FENCED);
      return !row?.retired && canExecutePlugin(entry) && entry.principal ? entry : null;
    }
    try {
      row = this.#admissions.admission(entry, generation, this.deadline(undefined, deadlineAt), priority);
      await this.#admissions.admit(entry, row);
      this.#admitted.add(entry);
      return entry;
    } catch (error) {
      if (unattended === 'speculative') return null;
      if (unattended && isPluginActivationFactsMoved(error)) throw error;
      // Nobody wants it any longer, such as the consumer of a provider that failed meanwhile.
      if (row?.retired) return null;
      this.#failed(entry, generation, error, row);
      return null;
    }
  }

  tellFailure(id: string): void {
    const text = this.#untold.get(id);
    this.#untold.delete(id);
    if (text !== undefined) this.#ports.notify(id, text);
  }

  promotePreparation(entry: PluginEntry, generation: number): void {
    const row = this.#admissions.find(entry, generation);
    if (row?.capture === declarationCapture(entry)) this.#admissions.promoteAdmission(row);
  }

  /** No preparation gets more than `activateMs` from now. */
  deadline(budgetMs = Infinity, deadlineAt = Infinity, turn?: PluginLifecycleTurn): number {
    const own = this.#ports.clock.now() + Math.min(budgetMs, PLUGIN_ACTIVATION_DEADLINES.activateMs);
    return Math.min(own, deadlineAt, turn?.deadlineAt ?? Infinity);
  }

  /** These, and every plugin that is being activated. */
  retaining(retained: ReadonlySet<string>): ReadonlySet<string> {
    return this.#activating.size === 0 ? retained : new Set([...retained, ...this.#activating.values()]);
  }

  /** Releases nothing: the reconciliation that follows does. */
  cancel(): void {
    for (const row of this.#admissions.rows) row.retired = true;
  }

  /** Releases the admissions that no worker will take: all of them without `retained`. */
  releaseUnowned(retained?: ReadonlySet<string>, entries?: readonly PluginEntry[]): Promise<void> {
    const kept = retained ? this.retaining(retained) : new Set<string>();
    const declared = entries && new Set(entries.map(declarationCapture));
    const unowned = this.#admissions.rows.filter((row) => {
      const isWanted =
        kept.has(row.entry.id) && this.#ports.isLive(row.generation) && declared?.has(row.capture) !== false;
      return !row.adopted && (row.retired ||= !isWanted);
    });
    const releases = unowned.map((row) => async () => {
      await row.promise.catch(() => undefined);
      if (row.adopted) return;
      await this.#admissions.releaseAdmission(row);
      this.#admissions.remove(row);
    });
    return runConcurrentCleanup('', releases).catch(({ errors }: AggregateError) => {
      throw new AggregateError(errors, 'plugin_code_preparation_cleanup_failed');
    });
  }

  async #run(
    entry: PluginEntry,
    generation: number,
    given: PluginActivationTerms,
    flight: Promise<void>,
  ): Promise<void> {
    const ports = this.#ports;
    const admissions = this.#admissions;
    let terms = given;
    let row: Admission | undefined;
    let release: PrincipalRelease | undefined;
    try {
      if (isPluginCodePending(entry)) {
        let { deadlineAt = NaN } = terms;
        if (!Number.isFinite(deadlineAt)) throw new Error(PREPARATION_TIMEOUT);
        row = admissions.admission(entry, generation, deadlineAt);
        if (row.preparationPending) deadlineAt = Math.min(deadlineAt, row.deadlineAt);
        await admissions.admit(entry, row);
        const { budgetMs = PLUGIN_ACTIVATION_DEADLINES.activateMs, turn } = terms;
        terms = { budgetMs: Math.max(0, Math.min(budgetMs, deadlineAt - ports.clock.now())), deadlineAt, turn };
      } else {
        const earlier = admissions.find(entry, generation);
        const isOwn = earlier?.principal === entry.principal && earlier?.capture === declarationCapture(entry);
        if (earlier && (earlier.retired || !isOwn)) throw new Error(PREPARATION_FENCED);
        row = earlier;
      }
      release = row?.release ?? ports.release(entry.principal ?? '');
      if (row) row.adopted = true;
      const bearer = this.#pending.get(principalKey(entry.principal)) ?? flight;
      if (bearer !== flight) return await bearer;
      this.#pending.set(principalKey(entry.principal), flight);
      await ports.activate(entry, generation, release, terms);
      if (ports.hasActive(entry.id)) {
        this.#untold.delete(entry.id);
        if (ports.isLive(generation)) ports.failures.delete(entry.id);
      } else if (row) {
        row.adopted = false;
        await admissions.releaseAdmission(row);
      }
    } catch (error) {
      let failure = error;
      try {
        if (row) row.adopted = false;
        await (row ? admissions.releaseAdmission(row) : release?.());
      } catch (cleanup) {
        failure = new AggregateError([error, cleanup], 'plugin_activation_cleanup_failed', { cause: error });
      }
      this.#failed(entry, generation, failure, row);
    } finally {
      if (row?.adopted || row?.released) admissions.remove(row);
    }
  }

  #failed({ id }: PluginEntry, generation: number, error: unknown, row: Admission | undefined): void {
    const ports = this.#ports;
    if (!ports.isLive(generation) || ports.hasActive(id) || row?.reported) return;
    if (row) row.reported = true;
    const text = pluginErrorText(error);
    ports.report(id, error);
    ports.failures.set(id, text);
    // A change of the project, say, meets an open view's plugin: the plan that follows starts it.
    if (isPluginActivationFactsMoved(text)) return;
    this.#untold.set(id, text);
    if (!isLatePluginStart(text) || !ports.mayTryAgain(id)) this.tellFailure(id);
  }
}
