/*
 * Keeps a table of plugin-generated files in progress, so a plugin can write one in several calls
 * by quoting a ticket. A ticket is issued by begin, takes chunks through append, and leaves the
 * table by seal or abort. Chunks and seals go through one guarded step that checks the ticket's
 * owner and installation and ends the generation when anything throws. Ending closes and removes
 * the file and gives back the reserved room, while sealing keeps the file and hands it to the
 * caller. An expiry timer ends a generation that is neither sealed nor aborted in time.
 */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  PLUGIN_SPOOL_LIMITS,
  releasePluginSpoolEntry,
  sealPluginSpoolEntry,
  type PluginSpoolEntry,
} from '#contracts/plugin-api/resources/spool-entries.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { PluginResourceError } from '../errors.ts';
import { newSpoolPath, removeQuietly } from './directories.ts';
import type { SpoolReservation } from './room.ts';
import {
  generatedSpoolError,
  openPluginGeneratedResourceWriter,
  ownerClosed,
  type PluginGeneratedResourceWriter,
} from './writer.ts';

interface Generation {
  readonly ticket: string;
  readonly ownerId: string;
  readonly installationId: string;
  readonly spooled: string;
  readonly reservation: SpoolReservation;
  readonly writer: PluginGeneratedResourceWriter;
  readonly cancelExpiry: CancelTimer;
  /** Why it takes nothing more. Its file and its room are gone by then; the ticket stays until it is aborted. */
  ended?: 'spool_reservation_spent' | 'spool_reservation_expired';
}

/**
 * What a successful seal hands over. The file at `spooled` is no longer tracked here, so from then
 * on its removal is up to the receiver.
 */
export interface SealedResource {
  readonly spooled: string;
  readonly bytes: number;
  readonly digest: string;
  readonly spoolEntry: PluginSpoolEntry;
}

/** The generated resources that are being written, each under its ticket. */
export class PluginGeneratedResources {
  readonly #spoolRoot: () => string;
  readonly #clock: Clock;
  readonly #generations = new Map<string, Generation>();

  constructor(spoolRoot: () => string, clock: Clock) {
    this.#spoolRoot = spoolRoot;
    this.#clock = clock;
  }

  /** Takes over the reservation. */
  begin(ownerId: string, installationId: string, reservation: SpoolReservation): string {
    // The reservation belongs to this method from the call on, so a failure anywhere in the block
    // must release it, or its bytes would go on counting against the quota.
    try {
      const spooled = newSpoolPath(this.#spoolRoot(), ownerId);
      const writer = openPluginGeneratedResourceWriter(spooled, reservation.entry.bytes);
      const ticket = mintPluginRefHandle();
      // `generation` is declared two lines further down. That works because the callback reads it
      // when the timer fires, not when it is created.
      const expire = (): void => this.#end(generation, 'spool_reservation_expired');
      const cancelExpiry = this.#clock.after(PLUGIN_SPOOL_LIMITS.reservationMs, expire, { background: true });
      const generation: Generation = { ticket, ownerId, installationId, spooled, reservation, writer, cancelExpiry };
      this.#generations.set(ticket, generation);
      return ticket;
    } catch (error) {
      reservation.release();
      throw generatedSpoolError(error);
    }
  }

  append(ownerId: string, installationId: string, ticket: string, sequence: number, chunk: Uint8Array): void {
    this.#step(ownerId, installationId, ticket, ({ writer }) => writer.append(sequence, chunk));
  }

  /** The room is free again: publish the record within this turn. */
  seal(ownerId: string, installationId: string, ticket: string, digest: string, mediaType: string): SealedResource {
    return this.#step(ownerId, installationId, ticket, ({ writer, reservation, spooled, cancelExpiry }) => {
      writer.seal(digest);
      writer.close();
      // Equals the reserved size exactly: append refuses more bytes than that, and the writer's
      // seal refuses fewer.
      const bytes = writer.written;
      const sealed = sealPluginSpoolEntry(reservation.entry, { digest, bytes, mediaType, now: this.#clock.now() });
      if (!sealed.ok) throw new PluginResourceError(sealed.code, sealed.message);
      // Only now can nothing be refused any more. Until here a throw still finds the ticket in the
      // table, and the step's failure path removes the file and releases the room.
      cancelExpiry();
      reservation.release();
      this.#generations.delete(ticket);
      return { spooled, bytes, digest, spoolEntry: sealed.entry };
    });
  }

  abort(ownerId: string, installationId: string, ticket: string): void {
    // An unknown ticket, or one of another owner or installation, is ignored here, whereas append
    // and seal throw for it. Aborting twice is therefore harmless.
    const generation = this.#find(ownerId, installationId, ticket);
    if (!generation) return;
    this.#end(generation, 'spool_reservation_spent');
    this.#generations.delete(ticket);
  }

  forgetOwner(ownerId: string): void {
    // Abort deletes from the map while it is being walked, which a JavaScript Map allows. Tickets
    // of other owners pass through abort untouched, because the lookup compares the owner.
    for (const { installationId, ticket } of this.#generations.values()) this.abort(ownerId, installationId, ticket);
  }

  forgetInstallation(ownerId: string, installationId: string): void {
    for (const ticket of this.#generations.keys()) this.abort(ownerId, installationId, ticket);
  }

  #find(ownerId: string, installationId: string, ticket: string): Generation | undefined {
    const generation = this.#generations.get(ticket);
    return generation?.ownerId === ownerId && generation.installationId === installationId ? generation : undefined;
  }

  /** A step that fails spends the ticket. */
  #step<Value>(
    ownerId: string,
    installationId: string,
    ticket: string,
    step: (generation: Generation) => Value,
  ): Value {
    const generation = this.#find(ownerId, installationId, ticket);
    if (!generation) throw ownerClosed();
    try {
      // An ended generation reports why it ended: after an expiry the caller gets
      // `spool_reservation_expired`, and the catch below doesn't overwrite that, since ending
      // happens only once.
      if (generation.ended) throw new Error(generation.ended);
      return step(generation);
    } catch (error) {
      this.#end(generation, 'spool_reservation_spent');
      throw generatedSpoolError(error);
    }
  }

  #end(generation: Generation, why: NonNullable<Generation['ended']>): void {
    if (generation.ended) return;
    // Set before the cleanup, so that a second call returns at once and the room is released a
    // single time.
    generation.ended = why;
    generation.cancelExpiry();
    generation.reservation.release();
    releasePluginSpoolEntry(generation.reservation.entry);
    try {
      // The descriptor is closed before the file is removed, as some platforms refuse to delete a
      // file that is open.
      generation.writer.close();
    } catch {
      // Nobody wants these bytes any more.
    }
    removeQuietly(generation.spooled);
  }
}
