import { randomUUID } from 'node:crypto';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { type AdoptedChange, ConsentState } from './consent-state.ts';
import type {
  PluginConsentOutcome,
  PluginConsentRequest,
  PluginConsentRevocation,
  PluginConsentRow,
  PluginConsentScope,
  PluginConsentSelector,
  PluginConsentStore,
  PluginConsentSubject,
  PluginDerivedResource,
  PluginExpiringRow,
} from './contract.ts';
import { PluginConsentExpiryClock } from './expiry-clock.ts';
import { isSelected, requestIssue, revokedRow, rowFor, rowKeyFor, sourceRank, survives } from './rows.ts';
import { consentScopeKey } from './scopes.ts';

/** What is answered about one credential says nothing of the others. */
const ASKED_FOR_EACH_SCOPE = 'external-credential';

export interface PluginConsentJournalOptions {
  /** Without one the journal lives in memory. */
  readonly store?: PluginConsentStore;
  readonly reportFailure?: (failure: FailureInput) => void;
  /** `elsewhere`: another process of the profile made the change. */
  readonly notify?: (installationId: string, elsewhere: boolean) => void;
}

/**
 * What was decided about each installation's capabilities, and the installations' identities. Several processes share
 * the file, so every change reads it anew under its lease. When a write throws, what takes a right away stays in force
 * and a grant is undone; the error then reaches the caller.
 */
export class PluginConsentJournal {
  readonly #options: PluginConsentJournalOptions;
  readonly #state = new ConsentState();
  readonly #derived = new Set<PluginDerivedResource>();
  readonly #open = new Map<string, Promise<PluginConsentOutcome>>();
  readonly #clock: PluginConsentExpiryClock;
  readonly #watch: { dispose(): void } | undefined;
  #readOnlyReported = false;

  constructor(options: PluginConsentJournalOptions = {}) {
    this.#options = options;
    this.#clock = new PluginConsentExpiryClock(
      () => this.expiringRows(),
      ({ installationId, capability, scopeKey }, now) =>
        this.#attempt(() => this.revoke(installationId, { capability, scopeKey, revokedBy: 'expiry' }, now)),
    );
    this.#watch = options.store?.watch(() => this.#attempt(() => this.load()));
    this.#read();
    // Damage that comes later takes nothing: the next write is made from memory.
    if (options.store?.unreadable) {
      this.#state.decisionsLost = true;
      const code = 'plugin_consent_journal_lost';
      this.#report(
        code,
        'The consent journal can’t be read: plugins are refused what is not decided anew',
        new Error(code),
      );
    }
    this.#clock.refresh();
  }

  /** False while decisions hold only until the application ends. */
  get durable(): boolean {
    return this.#options.store?.writable ?? true;
  }

  /** The file could not be read once. Since nobody knows what it denied, only what is granted anew may be used. */
  get decisionsLost(): boolean {
    return this.#state.decisionsLost;
  }

  /** Whether one of these was not decided again since. */
  awaitsDecision(pluginId: string, capabilities: readonly string[]): boolean {
    if (!this.decisionsLost) return false;
    const decided = new Set(this.snapshot(this.knownInstallation(pluginId) ?? '').map(({ capability }) => capability));
    return capabilities.some((capability) => !decided.has(capability));
  }

  /** Made at first use, kept across updates, and ended by `forget`. */
  installationFor(pluginId: string): string {
    const { identities } = this.#state;
    if (identities.has(pluginId)) return identities.get(pluginId)!;
    const identify = (): boolean => {
      if (identities.has(pluginId)) return false;
      // All that was stored for the plugin goes by its old identity: its data would be migrated a second time.
      const lost = this.decisionsLost ? this.#options.store?.installationOf(pluginId) : null;
      this.#state.identify(pluginId, lost ?? randomUUID());
      return true;
    };
    // A full disk keeps no plugin from running: the next write that succeeds stores the identity.
    this.#attempt(() => this.#change(identify));
    return identities.get(pluginId)!;
  }

  knownInstallation(pluginId: string): string | null {
    return this.#state.identities.get(pluginId) ?? null;
  }

  pluginForInstallation(installationId: string): string | null {
    return [...this.#state.identities].find(([, id]) => id === installationId)?.[0] ?? null;
  }

  /** Ends the installation, with its rows and all that was derived from them. */
  forget(pluginId: string): void {
    let installationId: string | null = null;
    try {
      this.#change(() => {
        installationId = this.knownInstallation(pluginId);
        if (installationId !== null) this.#state.forget(pluginId, installationId);
        return installationId !== null;
      });
    } finally {
      if (installationId !== null) {
        this.#closeDerived(installationId, {});
        this.#announce(installationId);
      }
    }
  }

  tracks(installationId: string): boolean {
    return this.#state.installations.has(installationId);
  }

  generation(installationId: string): number {
    return this.#state.installations.get(installationId)?.generation ?? 0;
  }

  snapshot(installationId: string): PluginConsentRow[] {
    return [...(this.#state.installations.get(installationId)?.rows.values() ?? [])];
  }

  /** The live row for exactly this form of the package. */
  current(
    subject: PluginConsentSubject,
    capability: string,
    scope: PluginConsentScope = {},
    now = Date.now(),
  ): PluginConsentRow | null {
    const row = this.#stored(subject, capability, scope);
    return row && (row.expiresAt === null || row.expiresAt > now) ? row : null;
  }

  /** True also when nothing was ever decided. An answer given to another package, scope or time refuses. */
  permits(
    subject: PluginConsentSubject,
    capability: string,
    scope: PluginConsentScope = {},
    now = Date.now(),
  ): boolean {
    const row = this.current(subject, capability, scope, now);
    if (row) return row.decision === 'grant';
    const scopeKey = consentScopeKey(scope);
    return !this.snapshot(subject.installationId).some(
      (other) =>
        other.capability === capability && (other.scopeKey === scopeKey || capability !== ASKED_FOR_EACH_SCOPE),
    );
  }

  record(request: PluginConsentRequest, now = Date.now()): PluginConsentOutcome {
    return this.#record(request, now, () => true);
  }

  /** Asks once, however many callers want the same answer, and records it unless a revocation came in between. */
  decide(
    subject: PluginConsentSubject,
    capability: string,
    scope: PluginConsentScope,
    ask: () => PluginConsentRequest | Promise<PluginConsentRequest>,
  ): Promise<PluginConsentOutcome> {
    const { installationId, pluginId } = subject;
    const key = `${installationId}\0${rowKeyFor(subject, capability, scope)}`;
    const open = this.#open.get(key);
    if (open) return open;
    const generation = this.generation(installationId);
    const identity = this.knownInstallation(pluginId);
    const stands = (): boolean =>
      this.generation(installationId) === generation && this.knownInstallation(pluginId) === identity;
    const decision = Promise.try(ask)
      .then((request) => this.#record(request, Date.now(), stands))
      .finally(() => this.#open.delete(key));
    this.#open.set(key, decision);
    return decision;
  }

  revoke(installationId: string, selector: PluginConsentSelector = {}, now = Date.now()): PluginConsentRevocation {
    const { retainEntries, revokedBy = 'user' } = selector;
    let entries = 0;
    let closed: string[];
    try {
      this.#change(() => {
        const state = this.#state.open(installationId);
        state.generation += 1;
        const rows = [...state.rows.values()].filter((row) => isSelected(selector, row) && !survives(selector, row));
        entries = rows.length;
        if (!retainEntries) for (const row of rows) this.#state.put(revokedRow(row, revokedBy, state.generation, now));
        return true;
      });
    } finally {
      closed = this.#closeDerived(installationId, selector);
      this.#announce(installationId);
    }
    return { generation: this.generation(installationId), closed, entries };
  }

  /** The answer removes the registration without closing it. */
  registerDerived(resource: PluginDerivedResource): () => void {
    const registration = { ...resource };
    this.#derived.add(registration);
    return () => void this.#derived.delete(registration);
  }

  expiringRows(): PluginExpiringRow[] {
    return [...this.#state.installations.values()].flatMap(({ rows }) => [...rows.values()]);
  }

  /** Follows what other processes have written. */
  load(): void {
    this.#follow(this.#read());
  }

  /** Writes what could not be written before. */
  persist(): void {
    this.#change(() => true);
  }

  dispose(): void {
    this.#clock.dispose();
    this.#watch?.dispose();
  }

  #stored(subject: PluginConsentSubject, capability: string, scope: PluginConsentScope): PluginConsentRow | undefined {
    return this.#state.installations.get(subject.installationId)?.rows.get(rowKeyFor(subject, capability, scope));
  }

  #record(request: PluginConsentRequest, now: number, stands: () => boolean): PluginConsentOutcome {
    const issue = requestIssue(request);
    if (issue !== null) return { outcome: 'refused', reason: issue };
    const { subject, capability, scope } = request;
    let refusal: PluginConsentOutcome | null = null;
    let before: PluginConsentRow | undefined;
    let entry: PluginConsentRow | undefined;
    try {
      const saved = this.#change(() => {
        before = this.#stored(subject, capability, scope);
        refusal = stands() ? refusalOver(before, request) : REVOKED_MEANWHILE;
        if (refusal) return false;
        entry = rowFor(request, this.generation(subject.installationId), now);
        this.#state.put(entry);
        return true;
      });
      return refusal ?? { outcome: 'written', entry: entry!, saved };
    } catch (error) {
      if (entry?.decision === 'grant') this.#state.undo(entry, before);
      throw error;
    } finally {
      if (entry) this.#announce(subject.installationId);
    }
  }

  /**
   * Runs `change` on the newest state, and writes that when it answers true. It runs even when the lease is not to be
   * had, so that a denial takes effect. Answers whether the file has the result.
   */
  #change(change: () => boolean): boolean {
    const { store } = this.#options;
    let lease: { release(): void } | undefined;
    try {
      lease = store?.writable ? store.hold() : undefined;
    } catch (error) {
      if (change()) throw error;
      return true;
    }
    let adopted: AdoptedChange[] = [];
    try {
      adopted = this.#read();
      if (!change() || !store) return true;
      const saved = store.write(this.#state.document());
      if (saved) this.#state.saved();
      else this.#reportReadOnly();
      return saved;
    } finally {
      lease?.release();
      // Only now: whoever is told may come back to the journal.
      this.#follow(adopted);
    }
  }

  #read(): AdoptedChange[] {
    const document = this.#options.store?.read();
    if (!this.durable) this.#reportReadOnly();
    return document ? this.#state.adopt(document) : [];
  }

  #follow(changes: readonly AdoptedChange[]): void {
    for (const { installationId, ended, denials } of changes) {
      for (const selector of ended ? [{}] : denials) this.#closeDerived(installationId, selector);
      this.#options.notify?.(installationId, true);
    }
    if (changes.length > 0) this.#clock.refresh();
  }

  #announce(installationId: string): void {
    this.#clock.refresh();
    this.#options.notify?.(installationId, false);
  }

  #closeDerived(installationId: string, selector: PluginConsentSelector): string[] {
    const matching = [...this.#derived].filter(
      (resource) => resource.installationId === installationId && isSelected(selector, resource),
    );
    for (const resource of matching) {
      if (!this.#derived.delete(resource)) continue;
      Promise.try(resource.close).catch((error: unknown) =>
        this.#report('plugin_consent_close_failed', `A ${resource.resourceClass} did not close with its grant`, error),
      );
    }
    return [...new Set(matching.map(({ resourceClass }) => resourceClass))];
  }

  #attempt(work: () => unknown): void {
    try {
      work();
    } catch (error) {
      this.#report('plugin_consent_journal_failed', 'The consent journal could not be read or written', error);
    }
  }

  #reportReadOnly(): void {
    if (this.#readOnlyReported) return;
    this.#readOnlyReported = true;
    const code = 'plugin_consent_journal_read_only';
    this.#report(code, 'The consent journal is full or newer; decisions are not saved', new Error(code));
  }

  #report(code: string, message: string, error: unknown): void {
    this.#options.reportFailure?.({ ownerId: 'main:plugins', operationId: 'plugin.consent', code, message, error });
  }
}

const REVOKED_MEANWHILE: PluginConsentOutcome = Object.freeze({
  outcome: 'refused',
  reason: 'consent was revoked while this decision was open',
});

function refusalOver(stored: PluginConsentRow | undefined, request: PluginConsentRequest): PluginConsentOutcome | null {
  if (request.ifRevision !== undefined && request.ifRevision !== (stored?.revision ?? null)) {
    return { outcome: 'conflict', current: stored ?? null };
  }
  const isWeaker = stored?.decision === 'deny' && sourceRank(request.grantSource) < sourceRank(stored.grantSource);
  return isWeaker ? { outcome: 'refused', reason: 'a weaker source cannot widen a stronger refusal' } : null;
}
