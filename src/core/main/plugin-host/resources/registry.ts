/*
 * Keeps, per window, a table of unchanging content records that plugins address by ref, together
 * with the spool space, text cursors and delegated children that depend on them. Content comes in
 * by a ticketed generation (begin, append, seal), by a verified copy of a file, by adopting task
 * content or by deriving a child, and room is asked for before the record is added. Uses of the
 * content pass through recordOf, which settles holder and mode, and reads and writes then carry a
 * check that the record is still in the table. Removal of a record runs through forgetRecord,
 * which takes its dependents along.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type {
  PluginResourceStat,
  PluginResourceWritePolicy,
  PluginResourceWritten,
} from '#contracts/plugin-api/resources/records.ts';
import { releasePluginSpoolEntry } from '#contracts/plugin-api/resources/spool-entries.ts';
import {
  PLUGIN_SERVICE_REF_RECEIVER_CAPACITY,
  PLUGIN_SERVICE_REF_REFUSALS as REFUSALS,
  type PluginServiceRefLifetime,
  type PluginServiceRefMode,
} from '#contracts/plugin-api/services/ref-delegation.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { closeQuietly, openAuthorizedReadFileExact } from '../../filesystem/reads/authorized-open.ts';
import { checkControl, type Authorize } from '../../filesystem/reads/read-control.ts';
import { PluginTransferBufferBudget } from './buffer-budget.ts';
import type { CallControl, PluginDelegationParties, PluginResourceLabel, PluginResourceRecord } from './contract.ts';
import { PluginResourceError, PluginServiceRefError, PluginTransferBufferError, unknownResource } from './errors.ts';
import { MAX_PLUGIN_RESOURCE_READ_TEXT_BYTES } from './limits.ts';
import { createOwnedResourceReads } from './owned-reads/owned-reads.ts';
import { mintRef, RefTable } from './ref-table.ts';
import { newSpoolPath, removeQuietly, windowSpoolDirectory } from './spool/directories.ts';
import { PluginGeneratedResources } from './spool/generations.ts';
import { readSpooledResource } from './spool/read.ts';
import { PluginResourceRoom, type SpoolReservation } from './spool/room.ts';
import { copyVerifiedResourceSnapshot } from './spool/verified-copy.ts';
import { writeSpooledResource } from './spool/write-out.ts';
import { digestOf, ownerClosed } from './spool/writer.ts';
import { PluginTextStreamRoom } from './streams/room.ts';
import { ResourceTextCursors } from './text/cursors.ts';

const DOCUMENT_LABEL: PluginResourceLabel = { mediaType: 'text/plain', name: 'document.txt' };

/**
 * The snapshots that plugins hold by ref in each window, each a private copy on disk that never changes. Where an
 * installation id may be left out, the holder is not tested: only the host's own code may do that.
 */
export class PluginResourceRegistry {
  readonly textStreams = new PluginTextStreamRoom();
  readonly buffers: PluginTransferBufferBudget;
  readonly #spoolRoot: () => string;
  readonly #clock: Clock;
  readonly #records = new RefTable<PluginResourceRecord>();
  readonly #room: PluginResourceRoom;
  readonly #generated: PluginGeneratedResources;
  readonly #cursors: ResourceTextCursors;
  /**
   * The callbacks lead back into recordOf and read here, so owned reads meet the same checks as
   * direct ones. They must stay lazy: this initialiser runs before the constructor body, when the
   * clock, room and cursors are not yet set. The record callback passes no installation id, so it
   * does not test the holder.
   */
  readonly #owned = createOwnedResourceReads({
    record: (ownerId, ref) => this.recordOf(ownerId, ref),
    read: (...request) => this.read(...request),
  });

  /** (window, installation, ref, most bytes, control) */
  readonly readOwned = this.#owned.read.bind(this.#owned);
  /** (window, installation, ref, most bytes) */
  readonly generatedPng = this.#owned.generatedPng.bind(this.#owned);

  constructor(spoolRoot: () => string, buffers = new PluginTransferBufferBudget(), clock: Clock = systemClock) {
    this.buffers = buffers;
    this.#spoolRoot = spoolRoot;
    this.#clock = clock;
    this.#room = new PluginResourceRoom(spoolRoot);
    this.#generated = new PluginGeneratedResources(spoolRoot, clock);
    // The cursors get the same stream room and buffer budget that this registry exposes, so both
    // draw on one allowance.
    this.#cursors = new ResourceTextCursors(this.textStreams, buffers);
  }

  /** Room for one record. A transfer that took it ahead releases it before it publishes, which reserves anew. */
  reserveSpoolRoom(ownerId: string, installationId: string, bytes: number): SpoolReservation {
    // Lists the records of all windows afresh at each reservation, so no running total can drift.
    // The pluginId of a record holds an installation id here. Children and borrowed records count
    // as entries of 0 bytes: a snapshot of 500 bytes with one child gives two entries, of 500 and
    // 0.
    const live = this.#records.all().map(([window, record]) => ({
      ownerId: window,
      installationId: record.pluginId,
      bytes: ownsCopy(record) ? record.bytes : 0,
    }));
    return this.#room.reserve({ ownerId, installationId, bytes }, live, this.#clock.now());
  }

  /** Answers a ticket. Append its chunks from 0 on, then seal it; abort it on any failure. */
  beginGenerated(ownerId: string, installationId: string, bytes: number): string {
    // The reservation is taken first and passed on to the generation. If there is no room, the
    // throw comes before any ticket exists.
    return this.#generated.begin(ownerId, installationId, this.reserveSpoolRoom(ownerId, installationId, bytes));
  }

  appendGenerated(ownerId: string, installationId: string, ticket: string, sequence: number, chunk: Uint8Array): void {
    this.#generated.append(ownerId, installationId, ticket, sequence, chunk);
  }

  sealGenerated(
    ownerId: string,
    installationId: string,
    ticket: string,
    digest: string,
    label = DOCUMENT_LABEL,
  ): PluginRef {
    // The media type goes into the seal and the name into the record; stat later puts the two
    // together again from the spool entry and the record.
    const sealed = this.#generated.seal(ownerId, installationId, ticket, digest, label.mediaType);
    return this.#add(ownerId, { pluginId: installationId, kind: 'generated', ...sealed, name: label.name });
  }

  abortGenerated(ownerId: string, installationId: string, ticket: string): void {
    this.#generated.abort(ownerId, installationId, ticket);
  }

  /** A whole generation within one turn: for bytes that are in memory, and a few megabytes at most. */
  sealBytes(ownerId: string, installationId: string, bytes: Uint8Array, label: PluginResourceLabel): PluginRef {
    const ticket = this.beginGenerated(ownerId, installationId, bytes.length);
    // Covers the append and the seal alike, so a failure in either aborts the ticket before the
    // error goes on to the caller.
    try {
      // Empty content has no chunk: its ticket is begun for 0 bytes and sealed at once with the
      // digest of nothing. Other content goes in whole as chunk 0.
      if (bytes.length > 0) this.appendGenerated(ownerId, installationId, ticket, 0, bytes);
      return this.sealGenerated(ownerId, installationId, ticket, digestOf(createHash('sha256').update(bytes)), label);
    } catch (error) {
      this.abortGenerated(ownerId, installationId, ticket);
      throw error;
    }
  }

  /**
   * The size reserved is that of the UTF-8 bytes, not of the string: "é" has length 1 but takes 2
   * bytes.
   */
  sealText(ownerId: string, installationId: string, text: string, name = 'stream.txt'): PluginRef {
    return this.sealBytes(ownerId, installationId, Buffer.from(text), { mediaType: 'text/plain', name });
  }

  /**
   * The file stays where it is and is not copied. Marking the record as borrowed keeps
   * forgetRecord from deleting that file, and keeps the content from being delegated or written
   * out.
   */
  adoptTaskContent(
    ownerId: string,
    installationId: string,
    { path: spooled, bytes, digest, name }: { path: string; bytes: number; digest: string; name: string },
  ): PluginRef {
    // Asks for room for one more record of 0 bytes and gives it straight back, so a refusal is
    // thrown before anything is added. Nothing is awaited before the add, so the answer still
    // holds then, and the new record counts itself from there on.
    this.reserveSpoolRoom(ownerId, installationId, 0).release();
    return this.#add(ownerId, {
      pluginId: installationId,
      kind: 'task-content',
      spooled,
      bytes,
      digest,
      name,
      borrowed: true,
    });
  }

  /** A verified copy of a file. */
  async snapshot(
    ownerId: string,
    file: string,
    authorize: Authorize,
    installationId: string,
    control?: CallControl,
  ): Promise<PluginRef> {
    // Tested before the file is opened, so a failure here leaves no handle to close.
    checkControl(control);
    const source = await openAuthorizedReadFileExact(file, authorize);
    let reservation: SpoolReservation | undefined;
    let spooled: string | undefined;
    // Run at each stage of the copy. Until the reservation exists, isHeld reads as undefined,
    // which is not false, so just the control is tested. Later, a reservation that is no longer
    // held ends the work.
    const assertCurrent = (): void => {
      checkControl(control);
      if (reservation?.isHeld === false) throw ownerClosed();
    };
    try {
      assertCurrent();
      // Reserves the size that the opened file reported, before its copy begins, so that other
      // work cannot be given the same room meanwhile.
      reservation = this.reserveSpoolRoom(ownerId, installationId, Number(source.stat.size));
      spooled = newSpoolPath(this.#spoolRoot(), ownerId);
      const budget = (bytes: number) => this.buffers.acquire(installationId, bytes, control?.signal);
      const copy = await copyVerifiedResourceSnapshot(source, spooled, authorize, budget, { assertCurrent });
      // The window or the package may have been forgotten during the copy. Without this second
      // test a record would be added for an owner that has already been cleared.
      assertCurrent();
      const name = path.basename(source.path);
      return this.#add(ownerId, { pluginId: installationId, kind: 'file-snapshot', spooled, ...copy, name });
    } catch (error) {
      // No record points at this path when the copy fails, so nothing else here would remove a
      // partial file.
      if (spooled !== undefined) removeQuietly(spooled);
      // Repeated so that an ended call or a closed owner is reported as such, rather than as
      // whatever file error it led to.
      assertCurrent();
      throw error;
    } finally {
      // Runs after the record was added, so its bytes pass from the reservation to the live list
      // with no moment in which they are not counted.
      reservation?.release();
      await closeQuietly(source.handle);
    }
  }

  /** A child for the receiver of a service call. It ends with its source. */
  deriveResource(
    ownerId: string,
    { sourceInstallation, receiverInstallation: pluginId, receiverGeneration: generation }: PluginDelegationParties,
    ref: unknown,
    mode: PluginServiceRefMode,
    lifetime: PluginServiceRefLifetime,
    admittedKinds: readonly string[],
  ): PluginRef {
    // recordOf comes first, so an identity-only child is refused as unknown before its delegation
    // is looked at. Borrowed task content is refused here as well.
    const source = retainable(this.recordOf(ownerId, ref, sourceInstallation));
    const { kind, spooled, bytes, digest, name } = source;
    if (source.delegation)
      throw new PluginServiceRefError(REFUSALS.redelegation, 'a delegated snapshot is not passed on');
    if (mode === 'write') throw new PluginServiceRefError(REFUSALS.writeNotPermitted, 'a snapshot cannot be written');
    if (!admittedKinds.includes(kind))
      throw new PluginServiceRefError(REFUSALS.resourceKind, 'this snapshot kind cannot travel here');
    // Counts the children that this receiver holds in this window, from any source and of any
    // generation. The receiver's own snapshots do not count towards this limit.
    const held = this.#records.of(ownerId, (record) => record.pluginId === pluginId && !!record.delegation);
    if (held.length >= PLUGIN_SERVICE_REF_RECEIVER_CAPACITY.ResourceRef) {
      throw new PluginServiceRefError(REFUSALS.capacity, 'the receiver holds as many snapshots as it may');
    }
    this.reserveSpoolRoom(ownerId, pluginId, 0).release();
    // The parent is kept as a handle; forgetRecord compares it to find the children that must end
    // with their source.
    const delegation = { parent: source.handle, mode, lifetime, generation };
    // The child shares the path of its source and carries no spool entry, so its end neither
    // deletes the file nor releases the entry.
    return this.#add(ownerId, { pluginId, kind, spooled, bytes, digest, name, delegation });
  }

  /** Of a snapshot or of a cursor. False for whatever is no child of exactly that receiver. */
  closeDelegated(ownerId: string, receiverInstallation: string, receiverGeneration: string, ref: unknown): boolean {
    // A ref may name a snapshot or a cursor, so both tables are asked, each with the receiver as
    // the required holder.
    const child =
      this.#find(ownerId, ref, receiverInstallation) ?? this.#cursors.find(ownerId, ref, receiverInstallation);
    // Also covers a ref that was not found and a record that is no child: their generation is
    // undefined, which differs from any string.
    if (child?.delegation?.generation !== receiverGeneration) return false;
    // Both closings run because the kind of the match was not kept. The one that does not apply
    // finds nothing and changes nothing.
    this.close(ownerId, ref);
    this.closeStream(ownerId, ref);
    return true;
  }

  /** For every use of the content. */
  recordOf(ownerId: string, ref: unknown, installationId?: string): PluginResourceRecord {
    // A ref held by another installation gets the same error as one that does not exist.
    const record = this.#find(ownerId, ref, installationId);
    if (!record) throw unknownResource('this snapshot is not held by this window');
    if (record.delegation?.mode === 'identity-only')
      throw unknownResource('this snapshot may be compared here, not read');
    return record;
  }

  /**
   * Goes through recordOf, so an identity-only child is refused here too, although no content is
   * read.
   */
  stat(ownerId: string, ref: unknown, installationId?: string): PluginResourceStat {
    const { kind, bytes, digest, name, spoolEntry } = this.recordOf(ownerId, ref, installationId);
    return { kind, bytes, digest, displayName: name, mediaType: spoolEntry?.mediaType ?? null };
  }

  /** For the host's own readers. */
  spooledPath(ownerId: string, ref: unknown, installationId?: string): string {
    return this.recordOf(ownerId, ref, installationId).spooled;
  }

  /** A copy that can't be read is lost: its record is forgotten. */
  async read(ownerId: string, ref: unknown, installationId?: string, control?: CallControl): Promise<Buffer> {
    checkControl(control);
    const record = this.recordOf(ownerId, ref, installationId);
    try {
      // The await keeps a rejected read inside this try; without it the catch below would not run.
      return await readSpooledResource(record, this.buffers, this.#whileHeld(ownerId, record, control));
    } catch (cause) {
      // The order matters. An ended call throws its own error, and a buffer refusal says nothing
      // about the copy, so in both cases the record stays. What remains counts as a lost copy. If
      // the record was forgotten in the meantime, forgetting it again does nothing.
      checkControl(control);
      if (cause instanceof PluginTransferBufferError) throw cause;
      this.forgetRecord(ownerId, record);
      throw new PluginResourceError('resource_unknown', 'this snapshot is no longer held', { cause });
    }
  }

  async readText(ownerId: string, ref: unknown, installationId?: string, control?: CallControl): Promise<string> {
    // Judged by the size in the record, so content that is too large is refused before any of it
    // is loaded. The limit is in bytes, not characters.
    if (this.recordOf(ownerId, ref, installationId).bytes > MAX_PLUGIN_RESOURCE_READ_TEXT_BYTES) {
      throw new PluginResourceError('resource_too_large', 'use a text stream for this snapshot');
    }
    return (await this.read(ownerId, ref, installationId, control)).toString('utf8');
  }

  async writeInto(
    ownerId: string,
    installationId: string,
    ref: unknown,
    destination: string,
    policy: PluginResourceWritePolicy,
    beforeMutation?: () => void,
    control?: CallControl,
  ): Promise<PluginResourceWritten> {
    checkControl(control);
    // Looked up without the installation id so that a ref held by another package gets its own
    // message in the next step.
    const record = this.recordOf(ownerId, ref);
    if (record.pluginId !== installationId) throw unknownResource('this snapshot is not held by this package');
    // Task content is refused before the write starts, since a file written from it would outlast
    // the borrowing.
    return writeSpooledResource(
      retainable(record),
      destination,
      policy,
      beforeMutation,
      this.#whileHeld(ownerId, record, control),
    );
  }

  openStream(ownerId: string, ref: unknown, installationId?: string): PluginRef {
    // Passes on the record object itself. forgetRecord later finds the cursors by comparing that
    // very object, so a copy of it here would leave them open.
    return this.#cursors.open(ownerId, this.recordOf(ownerId, ref, installationId));
  }

  readStream(...request: Parameters<ResourceTextCursors['read']>): Promise<string | null> {
    return this.#cursors.read(...request);
  }

  deriveStream(...request: Parameters<ResourceTextCursors['derive']>): PluginRef {
    return this.#cursors.derive(...request);
  }

  closeStream(ownerId: string, ref: unknown, installationId?: string): void {
    // An unknown ref, or one of another holder, gives undefined; no cursor equals that, so nothing
    // is dropped.
    const closed = this.#cursors.find(ownerId, ref, installationId);
    this.#cursors.dropStreams(ownerId, (cursor) => cursor === closed);
  }

  close(ownerId: string, ref: unknown, installationId?: string): void {
    const record = this.#find(ownerId, ref, installationId);
    if (record) this.forgetRecord(ownerId, record);
  }

  /** With its children, its cursors and its copy. */
  forgetRecord(ownerId: string, record: PluginResourceRecord): void {
    // Removing first makes this safe to repeat: a second call for the same record stops here, so
    // the entry is released once and the file removed once.
    if (!this.#records.remove(ownerId, record)) return;
    // Goes one level deep, since deriveResource refuses a source that is itself a child.
    this.#forgetAll(ownerId, (child) => child.delegation?.parent === record.handle);
    this.#cursors.dropStreams(ownerId, ({ resource }) => resource === record);
    if (record.spoolEntry) releasePluginSpoolEntry(record.spoolEntry);
    // A child names the file of its parent. Deleting it here would take the content from a parent
    // that is still held.
    if (ownsCopy(record)) removeQuietly(record.spooled);
  }

  forgetPlugin(ownerId: string, installationId: string): void {
    this.#generated.forgetInstallation(ownerId, installationId);
    // Comes before the records are cleared; a snapshot still being copied then finds its
    // reservation gone and adds no record afterwards.
    this.#room.forget(ownerId, installationId);
    this.#forgetAll(ownerId, ({ pluginId }) => pluginId === installationId);
    // The records forgotten above took the cursors that read them. This step goes by the holder of
    // the cursor instead, whatever record it reads.
    this.#cursors.dropStreams(ownerId, ({ pluginId }) => pluginId === installationId);
  }

  forget(ownerId: string): void {
    this.#generated.forgetOwner(ownerId);
    this.#room.forget(ownerId);
    this.#forgetAll(ownerId, () => true);
    // Last, once the records have released their entries and removed their own copies; it clears
    // what is left in the window's directory.
    removeQuietly(windowSpoolDirectory(this.#spoolRoot(), ownerId));
  }

  /**
   * The fresh ref is spread last, and the parameter type leaves its keys out, so a caller cannot
   * choose the ref of a record.
   */
  #add(ownerId: string, record: Omit<PluginResourceRecord, keyof PluginRef>): PluginRef {
    return this.#records.add(ownerId, { ...record, ...mintRef() });
  }

  #find(ownerId: string, ref: unknown, installationId: string | undefined): PluginResourceRecord | undefined {
    const record = this.#records.find(ownerId, ref);
    // With no installation id the holder is not tested. With one, a record of another installation
    // is treated as not found.
    return installationId === undefined || record?.pluginId === installationId ? record : undefined;
  }

  #forgetAll(ownerId: string, wanted: (record: PluginResourceRecord) => boolean): void {
    // Forgetting a parent also removes its children, which may come later in this same list. The
    // guard in forgetRecord makes those second visits harmless.
    for (const record of this.#records.of(ownerId, wanted)) this.forgetRecord(ownerId, record);
  }

  /**
   * Adds to the caller's control a test that the record is still in the table, because it can be
   * forgotten while a read or write is waiting.
   */
  #whileHeld(ownerId: string, record: PluginResourceRecord, control: CallControl | undefined): CallControl {
    return {
      signal: control?.signal,
      assertCurrent: () => {
        control?.assertCurrent();
        if (!this.#records.holds(ownerId, record)) throw unknownResource('this snapshot is no longer held');
      },
    };
  }
}

/**
 * The file of a child belongs to its parent, and a borrowed one to the task. Both the space count
 * and the deletion rely on this answer.
 */
function ownsCopy({ delegation, borrowed }: PluginResourceRecord): boolean {
  return !delegation && !borrowed;
}

/**
 * Stands before the uses that would outlast a read: delegation and writing out. Plain reads do not
 * pass through it.
 */
function retainable(record: PluginResourceRecord): PluginResourceRecord {
  if (record.borrowed) throw new PluginResourceError('resource_not_retainable', 'task content may be read, not kept');
  return record;
}
