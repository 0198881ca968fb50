import { type PluginDocumentAddress, pluginDocumentBufferKey } from '#contracts/plugin-api/views/documents/address.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS } from '#contracts/plugin-api/views/documents/limits.ts';
import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import type { PluginDocumentReservation } from '#contracts/shared/channels/plugins/plugins.ts';
import type { RecoveryRoom, StoredPluginRecovery } from './recovery-budget.ts';

interface Reservation extends RecoveryRoom {
  readonly windowId: string;
  /** Its text is stored with the session. */
  readonly recovers: boolean;
  /** "kept": the tab is closed, and the text waits for the save that stores it. */
  readonly state: 'live' | 'kept';
  /** As of the window's last save. */
  dirty: boolean;
}

type Records = readonly PluginDocumentRecoveryRecord[];

/** The room that the windows of this process hold for plugins' documents, so that no save finds a budget spent. */
export class PluginDocumentReservations {
  #held = new Map<string, Reservation>();

  /** All or none. A buffer belongs to one window at a time. */
  reserve(windowId: string, requests: readonly PluginDocumentReservation[], stored: StoredPluginRecovery): void {
    const next = new Map(this.#held);
    for (const { address, slot } of requests) {
      const key = pluginDocumentBufferKey(address);
      const held = next.get(key);
      if (held && held.windowId !== windowId) throw new Error('document_slot_held: another window holds the buffer');
      const recovers = slot.recovery === 'host-session';
      const dirty = held?.state === 'live' && held.dirty;
      next.set(key, { windowId, address, bytes: slot.maxBytes, recovers, state: 'live', dirty });
    }
    assertLiveRoom(requests, [...next.values()]);
    assertRecoveryRoom(requests, recoveryRooms(stored, this.#held), recoveryRooms(stored, next));
    this.#held = next;
  }

  /** For a save that was just accepted. Call the answer with the records that were written, if any were. */
  captureRecoveryCommit(windowId: string, records: Records): (written: Records) => void {
    const kept = new Map<string, Reservation>();
    const dirty = new Set(records.filter((record) => record.dirty).map(pluginDocumentBufferKey));
    for (const key of records.map(pluginDocumentBufferKey)) {
      const held = this.#held.get(key);
      if (held?.windowId !== windowId) continue;
      held.dirty = dirty.has(key);
      if (held.state === 'kept') kept.set(key, held);
    }
    return (written) => {
      // From now on the stored record holds the room. A buffer that was opened again meanwhile stays reserved.
      for (const key of written.map(pluginDocumentBufferKey)) {
        if (kept.has(key) && kept.get(key) === this.#held.get(key)) this.#held.delete(key);
      }
    };
  }

  release(windowId: string, addresses: readonly PluginDocumentAddress[], disposition?: 'keep-in-session'): void {
    for (const key of addresses.map(pluginDocumentBufferKey)) {
      const held = this.#held.get(key);
      if (held?.windowId !== windowId) continue;
      if (disposition === 'keep-in-session' && held.recovers) this.#held.set(key, { ...held, state: 'kept' });
      else this.#held.delete(key);
    }
  }

  releaseWindow(windowId: string): void {
    for (const [key, held] of this.#held) if (held.windowId === windowId) this.#held.delete(key);
  }

  /** The open buffers with unsaved text that are filed under this id. */
  dirtyBuffers(installationId: string): number {
    return [...this.#held.values()].filter(
      ({ address, state, dirty }) => dirty && state === 'live' && address.installationId === installationId,
    ).length;
  }
}

function total(rooms: readonly RecoveryRoom[]): number {
  return rooms.reduce((sum, { bytes }) => sum + bytes, 0);
}

function assertLiveRoom(requests: readonly PluginDocumentReservation[], all: readonly Reservation[]): void {
  const exceeded = (budget: string): Error => new Error(`document_quota_exceeded: ${budget}`);
  const live = all.filter(({ state }) => state === 'live');
  if (total(live) > LIMITS.liveBytesPerApplication) throw exceeded('application live reservation');
  for (const installationId of new Set(requests.map(({ address }) => address.installationId))) {
    const own = live.filter(({ address }) => address.installationId === installationId);
    if (own.length > LIMITS.buffersPerInstallation) throw exceeded('installation buffer count');
    if (total(own) > LIMITS.liveBytesPerInstallation) throw exceeded('installation live reservation');
  }
}

/** A reservation stands for the stored record of its buffer, which its next save replaces or moves. */
function recoveryRooms(stored: StoredPluginRecovery, held: ReadonlyMap<string, Reservation>): RecoveryRoom[] {
  const reserved = new Map([...held].filter(([, { recovers }]) => recovers));
  const unreserved = [...stored.active, ...stored.retained].filter(([key]) => !reserved.has(key));
  return [...reserved, ...unreserved].map(([, room]) => room);
}

/** What adds nothing is never refused: a stored text can always be opened again. */
function assertRecoveryRoom(
  requests: readonly PluginDocumentReservation[],
  before: readonly RecoveryRoom[],
  after: readonly RecoveryRoom[],
): void {
  const exceeded = (budget: string): Error => new Error(`document_recovery_quota_exceeded: ${budget}`);
  const outgrows = (limit: number, counts: (room: RecoveryRoom) => boolean): boolean =>
    total(after.filter(counts)) > Math.max(limit, total(before.filter(counts)));
  for (const project of new Set(requests.map(({ address }) => address.projectSessionId))) {
    if (outgrows(LIMITS.recoveryBytesPerSession, ({ address }) => address.projectSessionId === project)) {
      throw exceeded('project recovery reservation');
    }
  }
  if (outgrows(LIMITS.recoveryBytesPerApplication, () => true)) throw exceeded('application recovery reservation');
}
