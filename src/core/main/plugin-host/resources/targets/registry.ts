/*
 * Holds file handles as records whose kind changes as they are used, and checks against the disk
 * that a handle still means what was chosen. A save target is minted together with its future
 * location. Writing or adopting it locks it, completion removes it and brings the location to
 * life, and adoption of that location makes it permanent. Lookups first sweep out expired records,
 * then check owner, plugin and kind. Room is counted per pool over both records and open
 * reservations, so a save that was allowed to start needs no further place.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import type { Authorize } from '../../../filesystem/reads/read-control.ts';
import type { Release } from '../contract.ts';
import { PluginTargetError } from '../errors.ts';
import { PLUGIN_TARGET_LIMITS } from '../limits.ts';
import { mintRef, RefTable, refOf } from '../ref-table.ts';
import { destinationIdentity, fileIdentity, folderIdentity, isAbsentIdentity } from './identity.ts';
import { publishTargetBytes, type TargetContent } from './publication.ts';

/**
 * Which quota a record counts against. A change of kind during a save stays within one pool, so it
 * never needs a new check for room.
 */
const POOLS = {
  picked: 'picked',
  save: 'save',
  'save-adopted': 'save',
  'saved-pending': 'location',
  saved: 'location',
} as const;
type Kind = keyof typeof POOLS;
type Pool = (typeof POOLS)[Kind];

interface Target extends PluginRef {
  kind: Kind;
  readonly path: string;
  readonly pluginId: string;
  /**
   * What it identifies depends on the kind: the folder for a picked file, folder and file for a
   * save, the file alone for a saved location. Null in a location means there is nothing to
   * compare.
   */
  identity: string | null;
  /**
   * Null means no deadline. In a "saved-pending" record it also marks that the save has not
   * completed yet.
   */
  expiresAt: number | null;
  /** The "saved-pending" record that was minted with a save target, so that a finished save needs no more room. */
  readonly successor?: Target;
}

export interface SaveTargetReservation {
  commit(destination: string): PluginRef;
  readonly release: Release;
}

function unknownTarget(message = 'this file handle is not held here'): PluginTargetError {
  return new PluginTargetError('target_unknown', message);
}

function destinationChanged(): PluginTargetError {
  return new PluginTargetError('target_changed', 'that destination changed after it was chosen');
}

/** The files that a person picked for a package, the places where it may save once, and where its saves landed. */
export class PluginTargetRegistry {
  readonly #now: () => number;
  readonly #targets = new RefTable<Target>();
  /**
   * Each one counts as a save and as a location until it is committed, released or forgotten.
   */
  readonly #reservations = new Set<{ readonly ownerId: string; readonly pluginId: string }>();

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** It stands for the name in that folder, so an atomic save of the file keeps it working. */
  mintPicked(ownerId: string, pluginId: string, path: string): PluginRef {
    this.#assertRoom(ownerId, pluginId, ['picked']);
    const identity = folderIdentity(path);
    if (identity === null) throw new PluginTargetError('target_changed', 'that file is not in a folder');
    const expiresAt = this.#now() + PLUGIN_TARGET_LIMITS.picked.lifetimeMs;
    return this.#targets.add(ownerId, { ...mintRef(), kind: 'picked', path, pluginId, identity, expiresAt });
  }

  /** Taken before the dialog is shown, so that the person's answer never ends in a refusal for want of room. */
  reserveSaveTarget(ownerId: string, pluginId: string): SaveTargetReservation {
    this.#assertRoom(ownerId, pluginId, ['save', 'location']);
    const reservation = { ownerId, pluginId };
    this.#reservations.add(reservation);
    return {
      release: () => void this.#reservations.delete(reservation),
      commit: (destination) => {
        // Deleting is also the test: it fails after a release, an earlier commit or a forgotten
        // plugin, so a reservation yields one target at most.
        if (!this.#reservations.delete(reservation)) throw unknownTarget('that reservation has ended');
        return this.mintSaveTargetUnchecked(ownerId, pluginId, destination);
      },
    };
  }

  /**
   * Does not check for room; `commit` calls it in place of the reservation it has just removed,
   * which leaves both pool counts as they were.
   */
  mintSaveTargetUnchecked(ownerId: string, pluginId: string, path: string): PluginRef {
    const identity = destinationIdentity(path);
    if (identity === null) throw new PluginTargetError('target_changed', 'that destination is not a file in a folder');
    // Takes its place among the locations now, without a deadline, so that it can't expire before
    // the save it belongs to.
    const successor: Target = { ...mintRef(), kind: 'saved-pending', path, pluginId, identity: null, expiresAt: null };
    this.#targets.add(ownerId, successor);
    const expiresAt = this.#now() + PLUGIN_TARGET_LIMITS.save.lifetimeMs;
    return this.#targets.add(ownerId, { ...mintRef(), kind: 'save', path, pluginId, identity, expiresAt, successor });
  }

  pickedPath(ownerId: string, pluginId: string, ref: unknown): string {
    const target = this.#target(ownerId, pluginId, ref, 'picked');
    // Compares just the folder, so the file itself may be replaced or missing here.
    if (folderIdentity(target.path) === target.identity) return target.path;
    this.#drop(ownerId, target);
    throw new PluginTargetError('target_changed', 'the folder of that file changed after it was chosen');
  }

  /** Does not spend the target. */
  savePath(ownerId: string, pluginId: string, ref: unknown): string {
    return this.#unchangedSave(ownerId, pluginId, ref).path;
  }

  /** For the host to reveal or copy. */
  savedPath(ownerId: string, pluginId: string, ref: unknown): string {
    const target = this.#target(ownerId, pluginId, ref, 'saved');
    // A location whose file couldn't be identified after the save is answered without a
    // comparison.
    if (target.identity === null || fileIdentity(target.path) === target.identity) return target.path;
    this.#drop(ownerId, target);
    throw new PluginTargetError('target_stale', 'that file was replaced after it was saved');
  }

  /** Spends the target and answers the saved location. After a failure the target may be written again. */
  async write(
    ownerId: string,
    pluginId: string,
    ref: unknown,
    content: TargetContent,
    authorize: Authorize,
    current: () => void,
  ): Promise<PluginRef> {
    const target = this.#unchangedSave(ownerId, pluginId, ref);
    // Kept because adoption clears the deadline, and a failed write has to put it back.
    const { path, identity, expiresAt } = target;
    // Asked before the target is taken, so a refusal leaves the target as it was.
    const destination = authorize(path);
    // No second write may take it meanwhile.
    this.adoptSaveTarget(ownerId, pluginId, ref);
    try {
      // This check runs before staging and again before publication. A write takes time, and
      // meanwhile the plugin may be forgotten or the destination replaced; either one abandons the
      // write.
      await publishTargetBytes(destination, content, isAbsentIdentity(identity), () => {
        current();
        if (!this.#targets.holds(ownerId, target)) throw unknownTarget();
        if (destinationIdentity(path) !== identity) throw destinationChanged();
      });
    } catch (error) {
      // Unlocks the target for another try with its old deadline. If that passed during the write,
      // the next sweep removes it.
      target.kind = 'save';
      target.expiresAt = expiresAt;
      // EEXIST means that a file took the free name after the last identity check, so it is
      // reported like any other change of the destination.
      throw errorCode(error) === 'EEXIST' ? destinationChanged() : error;
    }
    const location = this.completeAdoptedSave(ownerId, pluginId, ref);
    // Adopted at once, because this call itself hands the location over and nothing has to wait
    // for a delivery.
    this.adoptSavedLocation(ownerId, pluginId, location);
    return location;
  }

  /** A transfer takes the target for itself: it neither expires nor closes until that completes or discards it. */
  adoptSaveTarget(ownerId: string, pluginId: string, ref: unknown): string {
    const target = this.#unchangedSave(ownerId, pluginId, ref);
    // From here lookups for a "save" refuse it, which is what keeps a second write or transfer
    // out.
    target.kind = 'save-adopted';
    target.expiresAt = null;
    return target.path;
  }

  /** After the destination was replaced. The answer waits ten minutes for `adoptSavedLocation`. */
  completeAdoptedSave(ownerId: string, pluginId: string, ref: unknown): PluginRef {
    const target = this.#target(ownerId, pluginId, ref, 'save-adopted');
    const { successor } = target;
    if (successor?.kind !== 'saved-pending' || !this.#targets.holds(ownerId, successor)) {
      throw unknownTarget('the reserved successor is missing');
    }
    // Removes this record alone; `#drop` would take the successor along, and that is about to be
    // answered.
    this.#targets.remove(ownerId, target);
    const identity = fileIdentity(successor.path);
    // Read after the save, so it describes the new file. If the file is already gone, "absent"
    // becomes null, or a later file of that name would count as a replacement.
    successor.identity = isAbsentIdentity(identity) ? null : identity;
    successor.expiresAt = this.#now() + PLUGIN_TARGET_LIMITS.location.unadoptedMs;
    return refOf(successor);
  }

  /** The package has got the transfer's result. */
  adoptSavedLocation(ownerId: string, pluginId: string, ref: unknown): void {
    const target = this.#target(ownerId, pluginId, ref, 'saved-pending');
    // Until the save completes there is no deadline, so the ref of an unfinished save can't be
    // adopted.
    if (target.expiresAt === null) throw unknownTarget('that location is not committed');
    target.kind = 'saved';
    target.expiresAt = null;
  }

  discardAdoptedSave(ownerId: string, pluginId: string, ref: unknown): void {
    // Takes a plain "save" too, so a transfer can discard its target before or after adopting it.
    this.#dropIf(ownerId, pluginId, ref, ['save-adopted', 'save']);
  }

  discardPendingLocation(ownerId: string, pluginId: string, ref: unknown): void {
    this.#dropIf(ownerId, pluginId, ref, ['saved-pending']);
  }

  /** Leaves alone what a transfer owns. */
  close(ownerId: string, ref: unknown, pluginId?: string): void {
    this.#dropIf(ownerId, pluginId, ref, ['picked', 'save', 'saved']);
  }

  poolUsage(pool: Pool, ownerId?: string, pluginId?: string): number {
    // Expired records go first, so they never take up room.
    this.sweep();
    const live = this.#targets
      .all()
      .flatMap(([window, target]) =>
        POOLS[target.kind] === pool ? [{ ownerId: window, pluginId: target.pluginId }] : [],
      );
    // Reservations have no kind. One open reservation adds one to "save" and one to "location" but
    // nothing to "picked". An id that is left out matches every record.
    return [...live, ...(pool === 'picked' ? [] : this.#reservations)].filter(
      (use) => (ownerId ?? use.ownerId) === use.ownerId && (pluginId ?? use.pluginId) === use.pluginId,
    ).length;
  }

  sweep(): void {
    const now = this.#now();
    for (const [ownerId, target] of this.#targets.all()) {
      // A record is gone at its deadline, not just after it.
      if (target.expiresAt !== null && target.expiresAt <= now) this.#drop(ownerId, target);
    }
  }

  forget(ownerId: string): void {
    this.#forget(ownerId, () => true);
  }

  forgetPlugin(ownerId: string, pluginId: string): void {
    this.#forget(ownerId, (held) => held.pluginId === pluginId);
  }

  #forget(ownerId: string, wanted: (held: { readonly pluginId: string }) => boolean): void {
    for (const target of this.#targets.of(ownerId, wanted)) this.#drop(ownerId, target);
    // Deleting from a set while iterating over it is well defined, so no copy is needed.
    for (const reservation of this.#reservations) {
      if (reservation.ownerId === ownerId && wanted(reservation)) this.#reservations.delete(reservation);
    }
  }

  #assertRoom(ownerId: string, pluginId: string, pools: readonly Pool[]): void {
    // Full is either the share of this plugin in this window or the whole application's; both give
    // the same refusal.
    const isFull = (pool: Pool): boolean =>
      this.poolUsage(pool, ownerId, pluginId) >= PLUGIN_TARGET_LIMITS[pool].perInstallationWindow ||
      this.poolUsage(pool) >= PLUGIN_TARGET_LIMITS[pool].application;
    if (pools.some(isFull))
      throw new PluginTargetError('target_quota', 'this window holds as many file handles as it may');
  }

  #target(ownerId: string, pluginId: string, ref: unknown, kind: Kind): Target {
    this.sweep();
    const target = this.#targets.find(ownerId, ref);
    // A handle of another plugin gets the same answer as one that doesn't exist.
    if (target?.pluginId !== pluginId) throw unknownTarget();
    if (target.kind !== kind) throw unknownTarget('this file handle is of another kind');
    return target;
  }

  #unchangedSave(ownerId: string, pluginId: string, ref: unknown): Target {
    const target = this.#target(ownerId, pluginId, ref, 'save');
    if (destinationIdentity(target.path) === target.identity) return target;
    // A changed destination ends the target for good: putting the old file back doesn't revive it,
    // and the next use answers "target_unknown".
    this.#drop(ownerId, target);
    throw destinationChanged();
  }

  #dropIf(ownerId: string, pluginId: string | undefined, ref: unknown, kinds: readonly Kind[]): void {
    const target = this.#targets.find(ownerId, ref);
    // A handle that is unknown, foreign or of another kind is passed over in silence, so closing
    // twice does no harm. Without a plugin id, any plugin's handle in that window matches.
    if (target && (pluginId ?? target.pluginId) === target.pluginId && kinds.includes(target.kind))
      this.#drop(ownerId, target);
  }

  #drop(ownerId: string, target: Target): void {
    this.#targets.remove(ownerId, target);
    // The successor has no deadline yet, so a sweep would not remove it, and left behind it would
    // hold a place among the locations.
    if (target.successor) this.#targets.remove(ownerId, target.successor);
  }
}
