/*
 * Serves a spooled snapshot as text, one piece for each call, and lets such a stream be derived
 * for a second plugin. A cursor keeps a byte offset and the bytes of a split character. A read
 * takes a range from that offset, decodes it and then moves both forward together. Opening and
 * deriving end in the same private step, which reserves room before a ref is minted, and dropping
 * gives the room back. A read looks its cursor up again after each wait, because the cursor may
 * have been dropped meanwhile.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import {
  PLUGIN_SERVICE_REF_RECEIVER_CAPACITY,
  PLUGIN_SERVICE_REF_REFUSALS as REFUSALS,
  type PluginServiceRefLifetime,
  type PluginServiceRefMode,
} from '#contracts/plugin-api/services/ref-delegation.ts';
import { checkControl } from '../../../filesystem/reads/read-control.ts';
import { underBudget, type PluginTransferBufferBudget } from '../buffer-budget.ts';
import type {
  CallControl,
  PluginDelegation,
  PluginDelegationParties,
  PluginResourceRecord,
  Release,
} from '../contract.ts';
import {
  PluginHolderRefusal,
  PluginResourceError,
  PluginServiceRefError,
  unknownResource,
  unreadableResource,
} from '../errors.ts';
import { MAX_PLUGIN_TEXT_STREAMS_PER_OWNER, PLUGIN_TEXT_STREAM_CHUNK_BYTES } from '../limits.ts';
import { mintRef, RefTable } from '../ref-table.ts';
import { readSpooledRange } from '../spool/read.ts';
import { PluginTextStreamMutationQueue } from '../streams/mutation-queue.ts';
import type { PluginTextStreamRoom } from '../streams/room.ts';
import { decodeResourceStreamChunk } from './cursor-decoding.ts';

export interface ResourceCursor extends PluginRef {
  /** The cursor is dropped when this is forgotten. */
  readonly resource: PluginResourceRecord;
  /** The installation id of the holder. */
  readonly pluginId: string;
  /**
   * Counts the pending bytes as read, so the next range starts behind them.
   */
  offset: number;
  /** The start of a character that was read but is not complete. */
  pending: Uint8Array;
  /**
   * Set only by `derive`. Its `parent` is the handle of the source, by which dropping finds the
   * children.
   */
  readonly delegation?: PluginDelegation;
  readonly release: Release;
  /** Two reads at once would both start at one offset. */
  readonly reads: PluginTextStreamMutationQueue;
}

/**
 * Used for the receiver's own count and for a full room alike, so a derivation is refused with one
 * code whichever limit was met.
 */
function receiverFull(): PluginServiceRefError {
  return new PluginServiceRefError(REFUSALS.capacity, 'the receiver holds as many streams as it may');
}

/** The cursors through which snapshots are read as text, piece by piece. The resource registry owns them. */
export class ResourceTextCursors {
  readonly #room: PluginTextStreamRoom;
  readonly #buffers: PluginTransferBufferBudget | undefined;
  readonly #cursors = new RefTable<ResourceCursor>();

  constructor(room: PluginTextStreamRoom, buffers: PluginTransferBufferBudget | undefined) {
    this.#room = room;
    this.#buffers = buffers;
  }

  /**
   * The limit counts the streams of the whole window, whichever plugin holds them, derived ones
   * included.
   */
  open(ownerId: string, resource: PluginResourceRecord): PluginRef {
    if (this.#isWindowFull(ownerId)) {
      throw new PluginResourceError('resource_quota', 'this window holds as many streams as it may');
    }
    const { pluginId } = resource;
    return this.#add(ownerId, { resource, pluginId, offset: 0, pending: new Uint8Array() });
  }

  /** The next text, or null at the end. A read that fails leaves the cursor where it was. */
  async read(ownerId: string, ref: unknown, installationId?: string, control?: CallControl): Promise<string | null> {
    checkControl(control);
    const cursor = this.streamOf(ownerId, ref, installationId, 'read');
    // Run when the queue lets the read begin, after the bytes arrive, and once more on failure:
    // the call may be cancelled or the cursor dropped during each wait.
    const check = (): void => {
      checkControl(control);
      this.streamOf(ownerId, ref, installationId, 'read');
    };
    const readPiece = async (): Promise<string | null> => {
      check();
      // Taken inside the queue, since a read that waited in front of this one has moved the
      // offset.
      const { resource, offset } = cursor;
      const wanted = Math.min(PLUGIN_TEXT_STREAM_CHUNK_BYTES, resource.bytes - offset);
      if (wanted <= 0) return null;
      // Charged to the plugin of the resource, even when the cursor belongs to a receiver.
      const acquired = this.#buffers?.acquire(resource.pluginId, wanted, control?.signal);
      const bytes = await underBudget(acquired, () => readSpooledRange(resource.spooled, offset, wanted));
      check();
      // The third argument marks the last range. There a broken character is decoded as it is,
      // because no later bytes could complete it.
      const { text, advance, pending } = decodeResourceStreamChunk(
        cursor.pending,
        bytes,
        offset + wanted >= resource.bytes,
      );
      // Nothing after this can fail, so the two never disagree. The advance may be smaller than
      // the range: with 2 bytes pending, 100 read and 50 delivered it is 48, and the other 52 are
      // read again.
      cursor.offset += advance;
      cursor.pending = pending;
      return text;
    };
    try {
      return await cursor.reads.run(readPiece, control?.signal);
    } catch (error) {
      // If the cursor is gone or the call was cancelled, that error is thrown here, and is not
      // wrapped as an unreadable resource.
      check();
      throw error instanceof PluginHolderRefusal ? error : unreadableResource(error);
    }
  }

  /** The child starts where its source stands; from then on each moves by itself. */
  derive(
    ownerId: string,
    { sourceInstallation, receiverInstallation, receiverGeneration: generation }: PluginDelegationParties,
    ref: unknown,
    mode: PluginServiceRefMode,
    lifetime: PluginServiceRefLifetime,
  ): PluginRef {
    const source = this.streamOf(ownerId, ref, sourceInstallation, 'derive');
    const { resource, offset, pending } = source;
    // Delegation goes one level deep. A derived stream is refused, and so is a stream over a
    // resource that was itself delegated.
    if (source.delegation || resource.delegation) {
      throw new PluginServiceRefError(REFUSALS.redelegation, 'a delegated stream is not passed on');
    }
    if (mode === 'write') throw new PluginServiceRefError(REFUSALS.writeNotPermitted, 'a stream cannot be written');
    // Only derived streams count against the receiver's capacity. Those it opened itself count for
    // the window alone.
    const held = this.#cursors.of(ownerId, (cursor) => cursor.pluginId === receiverInstallation && !!cursor.delegation);
    if (held.length >= PLUGIN_SERVICE_REF_RECEIVER_CAPACITY.TextStreamRef || this.#isWindowFull(ownerId))
      throw receiverFull();
    const delegation = { parent: source.handle, mode, lifetime, generation };
    // The child needs both values: if the source has read one byte of a two-byte character, the
    // offset alone would start the child at the second byte.
    return this.#add(ownerId, { resource, pluginId: receiverInstallation, offset, pending, delegation });
  }

  /**
   * Without an installation id, a cursor of any holder in the window is found. With one, another
   * holder's cursor looks the same as an unknown ref.
   */
  find(ownerId: string, ref: unknown, installationId?: string): ResourceCursor | undefined {
    const cursor = this.#cursors.find(ownerId, ref);
    return installationId === undefined || cursor?.pluginId === installationId ? cursor : undefined;
  }

  streamOf(ownerId: string, ref: unknown, installationId: string | undefined, use: 'read' | 'derive'): ResourceCursor {
    const cursor = this.find(ownerId, ref, installationId);
    if (!cursor) throw unknownResource('this stream is not held by this window');
    // Such a cursor is found by `find` but gives no text.
    if (use === 'read' && cursor.delegation?.mode === 'identity-only') {
      throw unknownResource('this stream may be compared here, not read');
    }
    return cursor;
  }

  /** With their children. */
  dropStreams(ownerId: string, wanted: (cursor: ResourceCursor) => boolean): void {
    for (const cursor of this.#cursors.of(ownerId, wanted)) {
      this.#cursors.remove(ownerId, cursor);
      cursor.release();
      // Children are matched by the parent's handle and not by `wanted`, so a stream held by
      // another plugin goes with its source.
      this.dropStreams(ownerId, (child) => child.delegation?.parent === cursor.handle);
    }
  }

  #isWindowFull(ownerId: string): boolean {
    return this.#cursors.of(ownerId).length >= MAX_PLUGIN_TEXT_STREAMS_PER_OWNER;
  }

  #add(ownerId: string, cursor: Omit<ResourceCursor, keyof PluginRef | 'release' | 'reads'>): PluginRef {
    // Comes before the cursor is added, so a refusal leaves no entry behind.
    const release = this.#room.reserve(ownerId, cursor.pluginId, ({ message }) =>
      cursor.delegation ? receiverFull() : new PluginResourceError('resource_quota', message),
    );
    // Each cursor has its own queue, so a source and its child don't wait for each other.
    return this.#cursors.add(ownerId, { ...mintRef(), ...cursor, release, reads: new PluginTextStreamMutationQueue() });
  }
}
