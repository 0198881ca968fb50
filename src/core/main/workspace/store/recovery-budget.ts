/*
 * Adds up the room that plugins' texts reserve in the `session.json` of each directory directly
 * below the root. No running total is kept: the directories are listed and their files checked
 * anew for each sum, and only an unchanged file is answered from the cache. Before a write, the
 * incoming session is counted in place of the stored one and the total held against the
 * application's limit.
 */
import { readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import {
  type PluginDocumentAddress,
  pluginDocumentAddressOf,
  pluginDocumentBufferKey,
} from '#contracts/plugin-api/views/documents/address.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS } from '#contracts/plugin-api/views/documents/limits.ts';
import type { OwnedSessionLists } from '#contracts/shared/workspace/session.ts';
import { noneIfMissing } from '../../filesystem/file-errors.ts';
import { recoveryListsOf, recoveryRecordsOf } from './plugin-recovery.ts';

/** The room that a stored record holds, whatever the length of its text. */
export interface RecoveryRoom {
  readonly address: PluginDocumentAddress;
  readonly bytes: number;
}

/** By buffer key. */
export interface StoredPluginRecovery {
  readonly active: ReadonlyMap<string, RecoveryRoom>;
  readonly retained: ReadonlyMap<string, RecoveryRoom>;
}

interface SessionRooms {
  /** Empty when there is no file. */
  readonly identity: string;
  readonly active: readonly RecoveryRoom[];
  readonly retained: readonly RecoveryRoom[];
}

/** What the sessions of all projects hold of the application's one budget for plugins' unsaved texts. */
export class PluginRecoveryBudget {
  readonly #root: string;
  readonly #readSession: (file: string) => OwnedSessionLists | null;
  /** By session file. It holds no texts, and any replacement of the file changes its identity. */
  readonly #recoveryRecords = new Map<string, SessionRooms>();

  constructor(workspacesRoot: string, readSession: (file: string) => OwnedSessionLists | null) {
    this.#root = workspacesRoot;
    this.#readSession = readSession;
  }

  pluginRecoveryRecords(directory: string): SessionRooms {
    const file = path.join(directory, 'session.json');
    // Taken before the file is read: if it is replaced in between, the rooms are cached under the
    // old identity, and the next call reads again. `bigint` gives the times in nanoseconds, which
    // tells quick replacements apart.
    const status = statSync(file, { bigint: true, throwIfNoEntry: false });
    if (!status?.isFile()) {
      this.#recoveryRecords.delete(file);
      return { identity: '', active: [], retained: [] };
    }
    const identity = [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs].join(':');
    const cached = this.#recoveryRecords.get(file);
    if (cached?.identity === identity) return cached;
    // If reading throws, nothing is cached and the error goes to the caller.
    const { active, retained } = recoveryListsOf(this.#readSession(file));
    const rooms = { identity, active: active.map(roomOf), retained: retained.map(roomOf) };
    this.#recoveryRecords.set(file, rooms);
    return rooms;
  }

  /**
   * Makes the next call read the session again, even if the file's identity is the same.
   */
  forget(directory: string): void {
    this.#recoveryRecords.delete(path.join(directory, 'session.json'));
  }

  storedPluginRecovery(): StoredPluginRecovery {
    const sessions = this.#directories().map((directory) => this.pluginRecoveryRecords(directory));
    // If two directories hold the same buffer key, the one listed later wins.
    const mapOf = (list: 'active' | 'retained') =>
      new Map(sessions.flatMap((rooms) => rooms[list]).map((room) => [pluginDocumentBufferKey(room.address), room]));
    return { active: mapOf('active'), retained: mapOf('retained') };
  }

  /** Throws when this session, in place of the one stored in `directory`, would pass the budget. */
  reservePluginRecoveryForWrite(directory: string, incoming: OwnedSessionLists): void {
    const own = recoveryRecordsOf(incoming).map(roomOf);
    // A session without records passes even when the others already exceed the limit, so giving up
    // texts is never refused here.
    if (own.length === 0) return;
    // With a limit of 100, others at 70 and 20 stored here, an incoming 30 makes 100 and passes;
    // counting the stored 20 too would refuse it. Directories are compared as strings, so
    // `directory` must be spelled as the root joined with its name.
    const others = this.#directories()
      .filter((other) => other !== directory)
      .map((other) => this.pluginRecoveryRecords(other))
      .flatMap(({ active, retained }) => [...active, ...retained]);
    const reserved = [...own, ...others].reduce((sum, { bytes }) => sum + bytes, 0);
    if (reserved > PLUGIN_DOCUMENT_BUFFER_LIMITS.recoveryBytesPerApplication) {
      throw new Error('document_recovery_quota_exceeded: application recovery reservation');
    }
  }

  #directories(): string[] {
    try {
      const entries = readdirSync(this.#root, { withFileTypes: true });
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(this.#root, name));
    } catch (error) {
      return noneIfMissing(error);
    }
  }
}

/**
 * Counts what the record may grow to: an empty text with a `maxBytes` of 4096 takes 4096 bytes.
 */
function roomOf(record: PluginDocumentAddress & { readonly maxBytes: number }): RecoveryRoom {
  return { address: pluginDocumentAddressOf(record), bytes: record.maxBytes };
}
