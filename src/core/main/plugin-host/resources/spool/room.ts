import { statfsSync } from 'node:fs';
import { reservePluginSpoolEntry, type PluginSpoolEntry } from '#contracts/plugin-api/resources/spool-entries.ts';
import { preparePrivateDirectory } from '../../../filesystem/private-directory.ts';
import type { Release } from '../contract.ts';
import { PluginResourceError } from '../errors.ts';
import { PLUGIN_RESOURCE_WINDOW_LIMITS } from '../limits.ts';
import { generatedSpoolError } from './writer.ts';

/** One record's share of the spool. */
export interface SpoolUse {
  readonly ownerId: string;
  readonly installationId: string;
  readonly bytes: number;
}

export interface SpoolReservation {
  readonly entry: PluginSpoolEntry;
  /** False once it was released, or its window or installation has gone. */
  readonly isHeld: boolean;
  readonly release: Release;
}

function bytesOf(uses: readonly SpoolUse[]): number {
  return uses.reduce((sum, { bytes }) => sum + bytes, 0);
}

/** Decides whether one more record fits its window, its installation, the application and the disk. */
export class PluginResourceRoom {
  readonly #spoolRoot: () => string;
  readonly #reserved = new Set<SpoolUse>();

  constructor(spoolRoot: () => string) {
    this.#spoolRoot = spoolRoot;
  }

  /** Counts until it is released: do that once the record is among the `live` ones. */
  reserve(wanted: SpoolUse, live: readonly SpoolUse[], now: number): SpoolReservation {
    const { ownerId, installationId, bytes } = wanted;
    const all = [...live, ...this.#reserved];
    const own = all.filter((use) => use.installationId === installationId);
    const usage = {
      installationEntries: own.length,
      installationBytes: bytesOf(own),
      applicationEntries: all.length,
      applicationBytes: bytesOf(all),
      volume: bytes > 0 ? this.#volume() : null,
    };
    const answer = reservePluginSpoolEntry({ owner: { installationId, windowId: ownerId }, bytes, usage, now });
    if (!answer.ok) throw new PluginResourceError(answer.code, answer.message);
    const inWindow = all.filter((use) => use.ownerId === ownerId);
    const ceiling = PLUGIN_RESOURCE_WINDOW_LIMITS;
    if (inWindow.length >= ceiling.records || bytesOf(inWindow) + bytes > ceiling.bytes) {
      throw new PluginResourceError('resource_quota', 'this window holds as many snapshots as it may');
    }
    const reserved = this.#reserved.add(wanted);
    return {
      entry: answer.reservation,
      get isHeld() {
        return reserved.has(wanted);
      },
      release: () => void reserved.delete(wanted),
    };
  }

  /** Ends the reservations of a window, or of one installation in it. */
  forget(ownerId: string, installationId?: string): void {
    for (const use of this.#reserved) {
      if (use.ownerId === ownerId && (installationId ?? use.installationId) === use.installationId)
        this.#reserved.delete(use);
    }
  }

  #volume(): { freeBytes: number; capacityBytes: number } {
    try {
      const { bavail, blocks, bsize } = statfsSync(preparePrivateDirectory(this.#spoolRoot()));
      return { freeBytes: bavail * bsize - bytesOf([...this.#reserved]), capacityBytes: blocks * bsize };
    } catch (error) {
      throw generatedSpoolError(error);
    }
  }
}
