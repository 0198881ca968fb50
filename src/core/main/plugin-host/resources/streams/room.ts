/*
 * Keeps two counts of reservations, one for each pair of owner and installation and one for the
 * whole application, and refuses a new one when either is at its ceiling. A reservation raises
 * both counts together and hands back the function that lowers them again. The caller owns that
 * function: nothing here gives a reservation back by itself.
 */
import { PLUGIN_TEXT_STREAM_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { Release } from '../contract.ts';
import { PluginTextStreamRoomError } from '../errors.ts';

/** The one count of text streams, cursors and line readers. */
export class PluginTextStreamRoom {
  readonly perInstallation: number;
  readonly perApplication: number;
  readonly #held = new Map<string, number>();
  #total = 0;

  constructor(
    perInstallation: number = PLUGIN_TEXT_STREAM_LIMITS.perInstallation,
    perApplication: number = PLUGIN_TEXT_STREAM_LIMITS.perApplication,
  ) {
    this.perInstallation = perInstallation;
    this.perApplication = perApplication;
  }

  /** `refuse` turns a refusal into the caller's own error. */
  reserve(
    ownerId: string,
    installationId: string,
    refuse: (refusal: PluginTextStreamRoomError) => Error = (refusal) => refusal,
  ): Release {
    // Both ceilings are checked before a count changes, so a refusal leaves nothing to undo. With
    // both full, the caller gets the installation's refusal.
    if (this.usage(ownerId, installationId) >= this.perInstallation) {
      const message = 'this package holds as many text streams in this window as it may';
      throw refuse(new PluginTextStreamRoomError('text_stream_installation_quota', message));
    }
    if (this.#total >= this.perApplication) {
      const message = 'the application holds as many text streams as it may';
      throw refuse(new PluginTextStreamRoomError('text_stream_application_quota', message));
    }
    const key = keyOf(ownerId, installationId);
    this.#count(key, 1);
    // A second call must do nothing, or it would take away a count that another holder still owns.
    let isHeld = true;
    return () => {
      if (isHeld) this.#count(key, -1);
      isHeld = false;
    };
  }

  /** Of one installation in one window, or of all. */
  usage(ownerId?: string, installationId?: string): number {
    // With just one of the two ids the answer is the total, not a partial sum.
    if (ownerId === undefined || installationId === undefined) return this.#total;
    return this.#held.get(keyOf(ownerId, installationId)) ?? 0;
  }

  #count(key: string, change: number): void {
    const held = (this.#held.get(key) ?? 0) + change;
    // A pair that falls to zero leaves the map, so the map doesn't grow with windows that are
    // gone.
    if (held > 0) this.#held.set(key, held);
    else this.#held.delete(key);
    this.#total += change;
  }
}

function keyOf(ownerId: string, installationId: string): string {
  // The NUL keeps the pairs "a", "bc" and "ab", "c" apart, which plain joining would make one key.
  return `${ownerId}\0${installationId}`;
}
