import type { PluginConsentDocument, PluginConsentRow } from './contract.ts';
import { PLUGIN_CONSENT_SCHEMA_VERSION } from './limits.ts';
import { holdsRowsOnly, storedRows } from './rows.ts';
import { entryKey } from './scopes.ts';

export interface InstallationConsent {
  generation: number;
  readonly rows: Map<string, PluginConsentRow>;
}

/** What another process changed of one installation. */
export interface AdoptedChange {
  readonly installationId: string;
  /** It was uninstalled. */
  readonly ended: boolean;
  readonly denials: readonly PluginConsentRow[];
}

/** The journal in memory. It follows the file, except in what this process could not write there yet. */
export class ConsentState {
  readonly installations = new Map<string, InstallationConsent>();
  /** Installation ids by plugin id. */
  readonly identities = new Map<string, string>();
  /** The identities, rows and removals that the file does not have yet. */
  readonly #unsavedIdentities = new Set<string>();
  #unsavedRows = new WeakSet<PluginConsentRow>();
  decisionsLost = false;
  readonly #forgotten = new Set<string>();

  /** The state is made when missing. */
  open(installationId: string): InstallationConsent {
    const state = this.installations.get(installationId) ?? { generation: 0, rows: new Map() };
    this.installations.set(installationId, state);
    return state;
  }

  put(row: PluginConsentRow): void {
    this.open(row.installationId).rows.set(entryKey(row), row);
    this.#unsavedRows.add(row);
  }

  /** Takes a row back that could not be written. */
  undo(row: PluginConsentRow, before: PluginConsentRow | undefined): void {
    const { rows } = this.open(row.installationId);
    if (before) rows.set(entryKey(row), before);
    else rows.delete(entryKey(row));
  }

  identify(pluginId: string, installationId: string): void {
    this.identities.set(pluginId, installationId);
    this.#unsavedIdentities.add(installationId);
  }

  forget(pluginId: string, installationId: string): void {
    this.identities.delete(pluginId);
    this.installations.delete(installationId);
    this.#forgotten.add(installationId);
  }

  saved(): void {
    this.#unsavedIdentities.clear();
    this.#forgotten.clear();
    this.#unsavedRows = new WeakSet();
  }

  document(): PluginConsentDocument {
    const installations = [...this.installations].map(
      ([id, { generation, rows }]) => [id, { generation, entries: [...rows.values()] }] as const,
    );
    return {
      schemaVersion: PLUGIN_CONSENT_SCHEMA_VERSION,
      installations: Object.fromEntries(installations),
      installationIds: Object.fromEntries(this.identities),
      ...(this.decisionsLost && { decisionsLost: true }),
    };
  }

  /** Takes the file's identities and rows, and never lowers a generation. */
  adopt(document: PluginConsentDocument): AdoptedChange[] {
    const { installations, installationIds } = document;
    // A part that can't be read may have been a denial.
    this.decisionsLost =
      document.decisionsLost === true ||
      Object.values(installationIds).some((id) => typeof id !== 'string') ||
      Object.values(installations).some(({ entries }) => !holdsRowsOnly(entries));
    const changes = this.#adoptIdentities(document);
    for (const [installationId, stored] of Object.entries(installations)) {
      if (this.#forgotten.has(installationId)) continue;
      const state = this.open(installationId);
      const generation = Number.isSafeInteger(stored.generation) ? (stored.generation as number) : 0;
      const news = storedRows(stored.entries).filter((row) => {
        const known = state.rows.get(entryKey(row));
        if (known === undefined) return true;
        // Of two answers that could not see each other, a denial wins.
        const isKept = this.#unsavedRows.has(known) && !(row.decision === 'deny' && row.grantedAt > known.grantedAt);
        return known.revision !== row.revision && !isKept;
      });
      const denials = news.filter(
        (row) => row.decision === 'deny' && state.rows.get(entryKey(row))?.decision !== 'deny',
      );
      for (const row of news) state.rows.set(entryKey(row), row);
      if (news.length > 0 || generation > state.generation) changes.push({ installationId, ended: false, denials });
      state.generation = Math.max(state.generation, generation);
    }
    return changes;
  }

  #adoptIdentities({ installationIds }: PluginConsentDocument): AdoptedChange[] {
    const stored = new Map<string, string>();
    for (const [pluginId, id] of Object.entries(installationIds)) {
      if (typeof id === 'string' && !this.#forgotten.has(id)) stored.set(pluginId, id);
    }
    const ended: AdoptedChange[] = [];
    for (const [pluginId, installationId] of this.identities) {
      const now = stored.get(pluginId);
      if (now === installationId || (now === undefined && this.#unsavedIdentities.has(installationId))) continue;
      this.identities.delete(pluginId);
      this.installations.delete(installationId);
      ended.push({ installationId, ended: true, denials: [] });
    }
    for (const [pluginId, installationId] of stored) this.identities.set(pluginId, installationId);
    return ended;
  }
}
