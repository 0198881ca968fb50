import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type HeldLease, leasePath, tryTakeLease } from '../filesystem/durable/lease-file.ts';

/** Journals name them, and files are named by them. */
const INSTANCE_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** A row of a shared journal that names the process which works on it. */
export interface InstanceRow {
  readonly instance: string;
}

/**
 * Tells whether a window of any application process still runs. Each process holds a lease in its own
 * name, which the system drops the moment the process ends.
 */
export class ApplicationInstances {
  readonly #directory: string;
  readonly #id: string;
  readonly #own: HeldLease | undefined;
  readonly #isWindowAlive: (windowId: string) => boolean;

  constructor(userDataDirectory: string, isWindowAlive: (windowId: string) => boolean) {
    this.#directory = path.join(userDataDirectory, 'instances');
    this.#id = crypto.randomUUID();
    const lease = leasePath(this.#fileOf(this.#id));
    this.#own = tryTakeLease(lease);
    try {
      mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
      writeFileSync(this.#fileOf(this.#id), lease, { mode: 0o600 });
    } catch {
      // Only a copy of the profile needs it.
    }
    this.#isWindowAlive = isWindowAlive;
  }

  /** Names this process among all of the profile, past and present. */
  get id(): string {
    return this.#id;
  }

  /** The row as this process's own. Claim an abandoned row before working on it outside the journal's lease. */
  claim<Row extends object>(row: Row): Row & InstanceRow {
    return { ...row, instance: this.#id };
  }

  /** The rows that a recovery may touch: those of dead processes, and older ones that name none. */
  abandoned<Row extends Partial<InstanceRow>>(rows: readonly Row[]): Row[] {
    const named = new Set(rows.map(({ instance }) => instance));
    const alive = new Set([...named].filter((instance) => instance !== undefined && this.isAlive(instance)));
    return rows.filter(({ instance }) => !alive.has(instance));
  }

  /** Names a window of this process among those of all processes, past and present. */
  ownerOf(windowId: string): string {
    return `${this.#id}/${windowId}`;
  }

  /** Of a window's owner id, or of a process's `id`. */
  isAlive(owner: string): boolean {
    const [instance = '', windowId] = owner.split('/');
    if (instance === this.#id) return windowId === undefined || this.#isWindowAlive(windowId);
    if (!INSTANCE_ID.test(instance)) return false;
    const lease = this.#leaseOf(instance);
    // In a copied profile it is the original's, which may be gone.
    if (!existsSync(lease)) return false;
    const taken = tryTakeLease(lease);
    taken?.release();
    if (taken) rmSync(this.#fileOf(instance), { force: true });
    return taken === undefined;
  }

  dispose(): void {
    this.#own?.release();
    rmSync(this.#fileOf(this.#id), { force: true });
  }

  #fileOf(instance: string): string {
    return path.join(this.#directory, instance);
  }

  /** As the process itself has written it down: a copy of the profile must not take the original's processes for dead. */
  #leaseOf(instance: string): string {
    const file = this.#fileOf(instance);
    try {
      const written = readFileSync(file, 'utf8');
      if (path.isAbsolute(written) && written.endsWith('.lease')) return written;
    } catch {
      // It has ended, or could not write.
    }
    return leasePath(file);
  }
}
