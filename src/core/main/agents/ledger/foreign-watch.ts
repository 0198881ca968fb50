import { type FSWatcher, watch } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { NEUTRAL_TASK_STORE_OWNER } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { FOREIGN_LEDGER_RECONCILE_MS, FOREIGN_LEDGER_SETTLE_MS } from './limits.ts';
import { isLedgerOwnerDirectory } from './places.ts';

export interface ForeignWatchPorts {
  readonly projects: () => readonly string[];
  /** False when the file could not be read; then it is looked at again. */
  readonly changed: (owner: string, project: string) => boolean;
}

/** Looks for ledgers of the open projects that changed on the disk. Whose change it was, the store knows. */
export class LedgerForeignWatch {
  readonly #directory: string;
  readonly #ports: ForeignWatchPorts;
  readonly #watchers = new Map<string, FSWatcher>();
  /** Owners whose ledgers this process has read. */
  readonly #followed = new Set<string>();
  /** The state of each ledger's file, null for none, by project and then by owner. */
  readonly #states = new Map<string, Map<string, string | null>>();
  readonly #reconciliation: NodeJS.Timeout;
  #soon: NodeJS.Timeout | null = null;
  #looking = false;
  #isDisposed = false;

  constructor(directory: string, ports: ForeignWatchPorts) {
    this.#directory = directory;
    this.#ports = ports;
    this.#reconciliation = setInterval(() => void this.#look(), FOREIGN_LEDGER_RECONCILE_MS).unref();
    void this.#look();
  }

  follow(owner: string): void {
    this.#followed.add(owner);
  }

  /** This process has just written a ledger, so its new state is no news. */
  wrote(owner: string, project: string, state: string | null): void {
    this.#states.get(project)?.set(owner, state);
  }

  dispose(): void {
    this.#isDisposed = true;
    clearInterval(this.#reconciliation);
    clearTimeout(this.#soon ?? undefined);
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  }

  #lookSoon(): void {
    if (this.#isDisposed) return;
    this.#soon ??= setTimeout(() => {
      this.#soon = null;
      void this.#look();
    }, FOREIGN_LEDGER_SETTLE_MS).unref();
  }

  async #look(): Promise<void> {
    if (this.#looking) return this.#lookSoon();
    this.#looking = true;
    try {
      const names = await readdir(this.#directory);
      const owners = names.filter((name) => name === NEUTRAL_TASK_STORE_OWNER || isLedgerOwnerDirectory(name));
      if (this.#isDisposed) return;
      for (const place of ['', ...owners]) this.#watch(path.join(this.#directory, place));
      const projects = this.#ports.projects();
      for (const project of this.#states.keys()) if (!projects.includes(project)) this.#states.delete(project);
      for (const project of projects) await this.#lookAt(project, owners);
    } catch {
      // The directory is gone, or can't be read now. The next look finds out.
    } finally {
      this.#looking = false;
    }
  }

  async #lookAt(project: string, owners: readonly string[]): Promise<void> {
    const known = this.#states.get(project);
    const states = known ?? new Map<string, string | null>();
    this.#states.set(project, states);
    for (const owner of owners) {
      const before = states.get(owner) ?? null;
      const state = await ledgerFileState(path.join(this.#directory, owner, `${project}.json`));
      // Meanwhile this process may have written it.
      if (this.#isDisposed || (states.get(owner) ?? null) !== before) continue;
      states.set(owner, state);
      // What lay there before the project was looked at is news only to those who have read it already.
      const isNews = state !== null && state !== before && (known !== undefined || this.#followed.has(owner));
      if (isNews && !this.#ports.changed(owner, project)) states.set(owner, before);
    }
  }

  #watch(directory: string): void {
    if (this.#watchers.has(directory)) return;
    try {
      const watcher = watch(directory, { persistent: false }, () => this.#lookSoon());
      this.#watchers.set(directory, watcher);
      // Something may have been written just before.
      this.#lookSoon();
      watcher.on('error', () => {
        watcher.close();
        this.#watchers.delete(directory);
      });
    } catch {
      // No directory, or no more watchers to be had: the regular look still sees the changes.
    }
  }
}

/** Changes whenever a ledger's file is replaced or written; null without one. */
async function ledgerFileState(file: string): Promise<string | null> {
  try {
    const { dev, ino, size, mtimeNs, ctimeNs } = await stat(file, { bigint: true });
    return [dev, ino, size, mtimeNs, ctimeNs].join();
  } catch {
    return null;
  }
}
