import path from 'node:path';
import { type HeldLease, leasePath, tryTakeLease } from '../filesystem/durable/lease-file.ts';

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
    this.#own = tryTakeLease(this.#leaseOf(this.#id));
    this.#isWindowAlive = isWindowAlive;
  }

  /** Names a window of this process among those of all processes, past and present. */
  ownerOf(windowId: string): string {
    return `${this.#id}/${windowId}`;
  }

  isAlive(owner: string): boolean {
    const [instance = '', windowId = ''] = owner.split('/');
    if (instance === this.#id) return this.#isWindowAlive(windowId);
    const lease = tryTakeLease(this.#leaseOf(instance));
    lease?.release();
    return lease === undefined;
  }

  dispose(): void {
    this.#own?.release();
  }

  #leaseOf(instance: string): string {
    return leasePath(path.join(this.#directory, instance));
  }
}
