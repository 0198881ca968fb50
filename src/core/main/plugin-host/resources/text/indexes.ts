/*
 * Opens a snapshot as a table of line starts, then serves rows by number and reads only the bytes
 * they span. Opening scans the whole file once and keeps the table in a reader. A request for rows
 * becomes a byte range taken from that table, shortened where it is too long. The reader holds
 * reserved room from before the scan until it is forgotten. The snapshot is looked up again after
 * the scan and before each range, since it may have been closed by then.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_RESOURCE_TEXT_LIMITS, type PluginResourceTextOpened } from '#contracts/plugin-api/resources/records.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { underBudget, type PluginTransferBufferBudget } from '../buffer-budget.ts';
import type { Release } from '../contract.ts';
import { PluginResourceError, unknownResource, unreadableResource } from '../errors.ts';
import { mintRef, RefTable, refOf } from '../ref-table.ts';
import type { PluginResourceRegistry } from '../registry.ts';
import { readSpooledRange } from '../spool/read.ts';
import type { PluginTextStreamRoom } from '../streams/room.ts';
import { scanBufferBytes, scanLineStarts, type ResourceTextLimits } from './line-scan.ts';

export interface ResourceTextReader extends PluginRef {
  readonly installationId: string;
  readonly resource: PluginRef;
  readonly spooled: string;
  /**
   * Also marks the end of the last line, which has no following start.
   */
  readonly bytes: number;
  /** One for each line. A text of n newlines has n + 1 lines. */
  readonly starts: Uint32Array;
  readonly release: Release;
}

type Snapshots = Pick<PluginResourceRegistry, 'spooledPath' | 'stat'>;

/** Reads a large text snapshot as numbered lines, a window at a time. A text is indexed whole, or refused. */
export class PluginResourceTextIndexes {
  readonly #resources: Snapshots;
  readonly #room: PluginTextStreamRoom;
  readonly #limits: ResourceTextLimits;
  readonly #buffers: PluginTransferBufferBudget | undefined;
  readonly #readers = new RefTable<ResourceTextReader>();

  constructor(
    resources: Snapshots,
    room: PluginTextStreamRoom,
    limits: ResourceTextLimits = PLUGIN_RESOURCE_TEXT_LIMITS,
    buffers?: PluginTransferBufferBudget,
  ) {
    this.#resources = resources;
    this.#room = room;
    this.#limits = limits;
    this.#buffers = buffers;
  }

  async open(ownerId: string, installationId: string, resource: PluginRef): Promise<PluginResourceTextOpened> {
    const spooled = this.#resources.spooledPath(ownerId, resource, installationId);
    const { bytes } = this.#resources.stat(ownerId, resource, installationId);
    // Reserved before the scan, so that opens still under way count too.
    const release = this.#room.reserve(
      ownerId,
      installationId,
      ({ message }) => new PluginResourceError('resource_quota', message),
    );
    try {
      // Covers the scan buffer only, not the table. It stands inside the `try` so that a refusal
      // gives the room back.
      const acquired = this.#buffers?.acquire(installationId, scanBufferBytes(bytes, this.#limits));
      const starts = await underBudget(acquired, () => scanLineStarts(spooled, bytes, this.#limits));
      // Throws if the snapshot went away during the scan, so no reader is kept for it.
      this.#resources.stat(ownerId, resource, installationId);
      const reader = { ...mintRef(), installationId, resource: refOf(resource), spooled, bytes, starts, release };
      return Object.freeze({ stream: this.#readers.add(ownerId, reader), lines: starts.length, bytes });
    } catch (error) {
      // Until the reader is added, nothing else can give this room back.
      release();
      throw error;
    }
  }

  /** At least one row, and fewer than were asked where they are long. A carriage return stays in its row. */
  async lines(ownerId: string, installationId: string, ref: unknown, start: number, count: number): Promise<string[]> {
    const reader = this.find(ownerId, ref);
    if (reader?.installationId !== installationId)
      throw unknownResource('this text reader is not held by this package');
    const { starts, bytes, spooled } = reader;
    const { windowLines, windowBytes } = this.#limits;
    // With 100 lines, `start` may be 0 to 99. A count that runs past the end is allowed and is cut
    // below.
    if (!isWholeNumber(start, 0, starts.length - 1) || !isWholeNumber(count, 1, windowLines)) {
      throw unknownResource('that is not a window of this text');
    }
    try {
      this.#resources.stat(ownerId, reader.resource, installationId);
    } catch (error) {
      // A reader is of no use without its snapshot, so its room is freed at once.
      this.close(ownerId, installationId, ref);
      throw error;
    }
    const from = starts[start] ?? 0;
    // The bytes of the rows without the newline after the last one. "ab\ncd" has 5 bytes and
    // starts 0 and 3: one row from 0 has 3 - 1 - 0 = 2 bytes, two rows have 6 - 1 - 0 = 5.
    const sizeOf = (rows: number): number => (starts[start + rows] ?? bytes + 1) - 1 - from;
    let rows = Math.min(count, starts.length - start);
    // Halves until the rows fit, so 100 may become 50, then 25. A single row is served even when
    // it is longer than the window, or it could never be read.
    while (rows > 1 && sizeOf(rows) > windowBytes) rows = Math.floor(rows / 2);
    const size = sizeOf(rows);
    // Only a single empty row has no bytes, as two have a newline between them.
    if (size === 0) return [''];
    // Only a failed read becomes an unreadable resource. A refusal by the budget keeps its own
    // error.
    const window = await underBudget(this.#buffers?.acquire(installationId, size), () =>
      readSpooledRange(spooled, from, size).catch((error: unknown) => Promise.reject(unreadableResource(error))),
    );
    // The reader may have been closed while the bytes were read.
    if (!this.#readers.holds(ownerId, reader)) throw unknownResource('this text reader was closed');
    // The range leaves out the final newline, so the split gives exactly `rows` entries.
    return window.toString('utf8').split('\n');
  }

  /**
   * Does nothing for an unknown ref or for a reader of another installation.
   */
  close(ownerId: string, installationId: string, ref: unknown): void {
    const closed = this.find(ownerId, ref);
    if (closed?.installationId === installationId) this.#forget(ownerId, (reader) => reader === closed);
  }

  forget(ownerId: string): void {
    this.#forget(ownerId, () => true);
  }

  forgetPlugin(ownerId: string, installationId: string): void {
    this.#forget(ownerId, (reader) => reader.installationId === installationId);
  }

  usage(ownerId: string): number {
    return this.#readers.of(ownerId).length;
  }

  find(ownerId: string, ref: unknown): ResourceTextReader | undefined {
    return this.#readers.find(ownerId, ref);
  }

  /**
   * Removes the entry along with giving back its room, so no reader is released twice.
   */
  #forget(ownerId: string, wanted: (reader: ResourceTextReader) => boolean): void {
    for (const reader of this.#readers.of(ownerId, wanted)) {
      this.#readers.remove(ownerId, reader);
      reader.release();
    }
  }
}
