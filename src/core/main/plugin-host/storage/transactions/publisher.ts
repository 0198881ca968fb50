import { mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { PluginStorageTxError, pluginStorageTxError } from '#contracts/plugin-api/storage/transactions.ts';
import { atomicWriteTextFileSync } from '../../../filesystem/durable/atomic-write.ts';
import { nowCalls } from '../../../filesystem/durable/file-calls.ts';
import { holdCrossProcessFilesSync } from '../../../filesystem/durable/file-lease.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { errorCode, isNotFound } from '../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import { locationKey, type SecretLocation, type SecretsHold } from '../../../settings/secrets/secrets-store.ts';
import type { PluginStoragePorts, Publication } from './contract.ts';
import { MAX_JOURNAL_BYTES, parseJournal } from './journal-record.ts';
import { assertInside, statusOf, within } from './namespace.ts';

interface Journal {
  readonly file: string;
  readonly pluginId: string;
  readonly projectKey: string | undefined;
}

const JOURNAL_NAME = /^([^@]+)(?:@(.*))?\.json$/s;

/** Groups of one secrets file each, in the order first seen. */
export function byLocation<Row extends { readonly location: SecretLocation }>(rows: readonly Row[]) {
  const groups = Map.groupBy(rows, ({ location }) => locationKey(location));
  return [...groups.values()].map((entries) => ({ location: entries[0]!.location, entries }));
}

function holding<Held extends { release(): void }, Answer>(
  take: () => Held,
  busyText: string,
  work: (held: Held) => Answer,
): Answer {
  let held: Held;
  try {
    held = take();
  } catch (error) {
    throw errorCode(error) === 'EBUSY' ? pluginStorageTxError('storage_transaction_busy', busyText) : error;
  }
  try {
    return work(held);
  } finally {
    held.release();
  }
}

function removeDurably(file: string): void {
  rmSync(file, { force: true });
  try {
    void nowCalls.flushDirectory(path.dirname(file));
  } catch {
    // Some file systems offer no flush of a directory.
  }
}

/**
 * Writes a commit's journal, publishes it and deletes it, and rolls forward what a crash left. All instances share the
 * profile: journals and data change only under the namespace's lease.
 */
export class PluginStoragePublisher {
  readonly #ports: PluginStoragePorts;

  constructor(ports: PluginStoragePorts) {
    this.#ports = ports;
  }

  /** The work finds the namespace with all that is owed to it published. */
  withNamespace<Answer>(pluginId: string, folder: string | null, work: () => Answer): Answer {
    return this.#leased(pluginId, folder, () => {
      for (const journal of this.#journalsOf(pluginId, folder)) this.#replay(journal);
      return work();
    });
  }

  holdSecrets<Answer>(changes: readonly { location: SecretLocation }[], work: (hold: SecretsHold) => Answer): Answer {
    const take = () => this.#ports.secrets.hold(byLocation(changes).map(({ location }) => location));
    return holding(take, 'another writer holds the secret store right now; nothing was published, try again', work);
  }

  /** Inside `withNamespace`. A failure after the commit point leaves the journal for a replay. */
  publish(publication: Publication, text: string, hold: SecretsHold, onCommitPoint: () => void): void {
    const { journalDir, projectKey } = this.#ports;
    const file = path.join(journalDir, `${publication.pluginId}@${projectKey(publication.folder)}.json`);
    mkdirSync(journalDir, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    atomicWriteTextFileSync(file, text, { mode: 0o600 });
    onCommitPoint();
    this.#apply(publication, hold);
    removeDurably(file);
  }

  recoverPlugin(pluginId: string, folder: string | null): void {
    if (this.#journalsOf(pluginId, folder).length > 0) this.withNamespace(pluginId, folder, () => {});
  }

  /** Of all plugins, or of one. Answers how many it replayed; one that another instance is busy with is left to it. */
  recoverAll(onlyPluginId?: string): number {
    return this.#journals()
      .filter(({ pluginId }) => pluginId === (onlyPluginId ?? pluginId) && this.#ports.isInstalled(pluginId))
      .filter((journal) => this.#recoverJournal(journal)).length;
  }

  #recoverJournal(journal: Journal): boolean {
    const owed = this.#read(journal);
    try {
      // It is read again under the lease: its writer may have finished meanwhile.
      return owed !== null && this.#leased(owed.pluginId, owed.folder, () => this.#replay(journal));
    } catch (error) {
      if (error instanceof PluginStorageTxError && error.code === 'storage_transaction_busy') return false;
      throw error;
    }
  }

  #leased<Answer>(pluginId: string, folder: string | null, work: () => Answer): Answer {
    const take = () => holdCrossProcessFilesSync([this.#ports.namespaceDir(pluginId, folder)], { maxWaitMs: 0 });
    return holding(take, 'another instance is changing this private data right now; try again', work);
  }

  #journals(): Journal[] {
    const { journalDir } = this.#ports;
    return (statusOf(journalDir) ? readdirSync(journalDir) : []).flatMap((name) => {
      const [, pluginId, projectKey] = JOURNAL_NAME.exec(name) ?? [];
      return isPluginId(pluginId) ? [{ file: path.join(journalDir, name), pluginId, projectKey }] : [];
    });
  }

  /** A package whose data belongs to the machine has one namespace for all projects. */
  #journalsOf(pluginId: string, folder: string | null): Journal[] {
    const { namespaceDir } = this.#ports;
    return this.#journals().filter((journal) => {
      const owed = journal.pluginId === pluginId ? this.#read(journal) : null;
      return owed !== null && namespaceDir(pluginId, owed.folder) === namespaceDir(pluginId, folder);
    });
  }

  /** Null for one that is gone, and for one that it sets aside. */
  #read({ file, pluginId, projectKey }: Journal): Publication | null {
    const setAside = (reason: string): null => {
      renameSync(file, `${file}.rejected`);
      this.#ports.report(`plugin storage journal for ${pluginId} ${reason}; it was set aside`);
      return null;
    };
    try {
      if (projectKey === undefined) return setAside('predates per-project data');
      const owed = parseJournal(readRegularFileBoundedSync(file, MAX_JOURNAL_BYTES).toString('utf8'), pluginId);
      return owed && this.#ports.projectKey(owed.folder) === projectKey ? owed : setAside('is not one this host wrote');
    } catch (error) {
      if (isNotFound(error)) return null;
      throw error;
    }
  }

  #replay(journal: Journal): boolean {
    const owed = this.#read(journal);
    if (!owed) return false;
    this.holdSecrets(owed.secrets, (hold) => {
      this.#apply(owed, hold);
      removeDurably(journal.file);
    });
    return true;
  }

  /** A second run writes the same again. */
  #apply({ pluginId, folder, ops, settings, secrets }: Publication, hold: SecretsHold): void {
    const root = this.#ports.namespaceDir(pluginId, folder);
    mkdirSync(root, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    const authorize = (candidate: string): string => assertInside(root, candidate);
    for (const operation of ops) {
      const target = within(root, operation.path);
      if (operation.text !== null) {
        mkdirSync(path.dirname(target), { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
        atomicWriteTextFileSync(target, operation.text, { authorize });
      } else if (statusOf(target)?.isFile()) removeDurably(target);
    }
    for (const { key, value, scope } of settings) this.#ports.settings.apply(pluginId, key, value, scope, folder);
    for (const { location, entries } of byLocation(secrets)) hold.write(location, entries);
  }
}
