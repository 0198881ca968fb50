import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type HeldLease, isLeaseHeld, isOlderThan, tryTakeLease } from '../filesystem/durable/lease-file.ts';
import { UNUSED_LEASE_MS } from '../filesystem/durable/limits.ts';
import { preparePrivateDirectory } from '../filesystem/private-directory.ts';

const INSTANCE_ID = /^[0-9a-f-]+$/;
const MAX_PLACES = 8;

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
  /** Where the profiles that this one was copied from keep their leases: their processes are in its journals too. */
  readonly #elsewhere: readonly string[];

  constructor(userDataDirectory: string, isWindowAlive: (windowId: string) => boolean) {
    this.#directory = preparePrivateDirectory(path.join(userDataDirectory, 'instances'));
    this.#id = crypto.randomUUID();
    this.#own = tryTakeLease(this.#leaseOf(this.#id));
    this.#isWindowAlive = isWindowAlive;
    this.#elsewhere = elsewhere(path.join(userDataDirectory, 'instance-places'), this.#directory);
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
    return isLeaseHeld(this.#leaseOf(instance)) || this.#elsewhere.some((place) => isHeldAt(place, instance));
  }

  /** Processes that were killed leave their leases behind. An id never comes again. */
  async forgetDead(unusedForMs = UNUSED_LEASE_MS): Promise<void> {
    for (const instance of readdirSync(this.#directory)) {
      const lease = this.#leaseOf(instance);
      if ((await isOlderThan(lease, unusedForMs)) && !this.isAlive(instance)) rmSync(lease, { force: true });
    }
  }

  dispose(): void {
    this.#own?.release();
    rmSync(this.#leaseOf(this.#id), { force: true });
  }

  #leaseOf(instance: string): string {
    return path.join(this.#directory, instance);
  }
}

function isHeldAt(place: string, instance: string): boolean {
  try {
    return isLeaseHeld(path.join(place, instance));
  } catch {
    return false;
  }
}

/** The places that the file names beside `own`, which joins them at the first start in a copied or moved profile. */
function elsewhere(file: string, own: string): readonly string[] {
  let places: readonly string[] = [];
  try {
    places = readFileSync(file, 'utf8').split('\n').filter(path.isAbsolute);
  } catch {
    // The first start of all.
  }
  try {
    if (!places.includes(own)) writeFileSync(file, [...places, own].slice(-MAX_PLACES).join('\n'), { mode: 0o600 });
  } catch {
    // A full disk: the next start tries again.
  }
  return places.filter((place) => place !== own);
}
