import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import path from 'node:path';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { SQLITE_LIMITS, type SqliteRequest } from '#contracts/plugin-api/resources/host-requests.ts';
import type { PluginFileActor } from '../contract.ts';
import type { PluginRootFiles } from '../roots/root-files.ts';
import { removeQuietly } from '../spool/directories.ts';
import { writeSpooledResource } from '../spool/write-out.ts';
import { HeldDatabase, mayCommit, SqliteEffectError, type SqliteProcessPorts } from './database.ts';

type Holder = Pick<PluginFileActor, 'ownerId' | 'installationId' | 'generation'>;

interface Entry extends Holder {
  readonly connId: string;
  readonly database: HeldDatabase;
}

/** Plugins' databases, by window, installation and id. A request opens the one it names, if that is not open. */
export class PluginSqliteFiles {
  readonly #files: Pick<PluginRootFiles, 'resourceLocation'>;
  readonly #ports: SqliteProcessPorts;
  /** Also those that are stopped, until their process is gone. */
  readonly #entries = new Set<Entry>();

  constructor(files: Pick<PluginRootFiles, 'resourceLocation'>, ports: SqliteProcessPorts) {
    this.#files = files;
    this.#ports = ports;
  }

  async call(actor: PluginFileActor, root: PluginRef, location: string, request: SqliteRequest): Promise<unknown> {
    const { operation, readOnly, connId } = request;
    const own = [...this.#entries].filter(
      (each) => each.installationId === actor.installationId && !each.database.stopped,
    );
    const open = own.find((each) => each.ownerId === actor.ownerId && each.connId === connId)?.database;
    if (operation === 'close' || operation === 'cancel') return open ? this.#close(open, request, actor.signal) : null;

    // Anew for each request: a right may have been taken back, or a link laid, since the file was opened.
    const place = this.#files.resourceLocation(actor, root, location, readOnly ? 'read' : 'write');
    if (open && open.file !== place.path) throw new SqliteEffectError('sqlite_connection_mismatch');
    if (!open && own.length >= SQLITE_LIMITS.databases) throw new SqliteEffectError('sqlite_capacity_exceeded');
    if (operation === 'create' && (readOnly || request.forceReadOnly)) throw new SqliteEffectError('sqlite_read_only');
    if (operation === 'create' || (mayCommit(request) && !readOnly)) place.beforeMutation();
    const database = open ?? this.#open(actor, place.path, request);
    if (operation === 'backup' || operation === 'export') return this.#writeOut(actor, root, database, request);
    try {
      return await database.request(request, actor.signal);
    } catch (error) {
      // What is no database holds no process.
      if (!open && (operation === 'open' || operation === 'create')) database.stop('sqlite_closed');
      throw error;
    }
  }

  /** Ends the databases of every holder that matches, with whatever transaction they have open. */
  async forget(isMeant: (holder: Holder) => boolean): Promise<void> {
    await Promise.all([...this.#entries].filter(isMeant).map(({ database }) => database.close()));
  }

  #open({ ownerId, installationId, generation = '' }: Holder, file: string, request: SqliteRequest): HeldDatabase {
    const [{ connId, readOnly }, create] = [request, request.operation === 'create'];
    const status = statSync(file, { throwIfNoEntry: false });
    // To the process's permissions "*" is a wildcard, and a folder is all that lies in it.
    if (file.includes('*') || status?.isFile() === false) throw new SqliteEffectError('sqlite_path_refused');
    if (!status && !create) throw new SqliteEffectError('sqlite_not_found');
    const entry = {
      ownerId,
      installationId,
      generation,
      connId,
      database: new HeldDatabase(this.#ports, { file, readOnly, create }),
    };
    this.#entries.add(entry);
    void entry.database.ended.then(() => this.#entries.delete(entry));
    return entry.database;
  }

  async #close(database: HeldDatabase, request: SqliteRequest, signal: AbortSignal): Promise<null> {
    try {
      if (request.operation === 'close') await database.request(request, signal);
    } finally {
      database.stop(request.operation === 'close' ? 'sqlite_closed' : 'sqlite_cancelled');
    }
    await database.ended;
    return null;
  }

  /** The process writes into its staging folder; only a whole file is published, and never over another. */
  async #writeOut(
    actor: PluginFileActor,
    root: PluginRef,
    database: HeldDatabase,
    request: SqliteRequest,
  ): Promise<unknown> {
    if (request.backupPath === undefined) throw new SqliteEffectError('sqlite_request_incomplete');
    const target = this.#files.resourceLocation(actor, root, request.backupPath, 'write');
    const destination = path.join(database.staging, randomUUID());
    try {
      const result = await database.request({ ...request, destination }, actor.signal);
      const written = { spooled: destination, bytes: statSync(destination).size, digest: '' };
      await writeSpooledResource(written, target.path, 'create', target.beforeMutation, target.control);
      return result;
    } finally {
      removeQuietly(destination);
    }
  }
}
