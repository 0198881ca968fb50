/*
 * Keeps in memory the file texts, settings and secret changes that one transaction has staged, and
 * lays the files over the namespace on disk when a path is read or a directory is listed. It
 * writes nothing to disk itself: a commit takes the staged maps as lists through `publication` and
 * `secretChanges`. File reads, listings and stagings draw on one budget of steps, and the limits
 * on counts and bytes are checked before a map changes.
 */
import {
  isPluginStorageTxDirectory,
  isPluginStorageTxPath,
  PLUGIN_STORAGE_TX_LIMITS as LIMITS,
  PLUGIN_STORAGE_TX_MAX_CONFIG_KEYS,
  PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES,
  pluginStorageTxError,
  pluginStorageTxTextBytes,
  type PluginStorageEntry,
} from '#contracts/plugin-api/storage/transactions.ts';
import {
  PluginStorageArgumentError,
  type PluginStorageOwner,
  type Publication,
  type SettingOperation,
  type StagedSecretChange,
} from './contract.ts';
import { isJournalSecretOp, isJournalSettingOp } from './journal-record.ts';
import { listNamespace, readNamespaceFile } from './namespace.ts';

/**
 * The form of a digest in `expected`: 64 lowercase hex digits.
 */
const DIGEST = /^[0-9a-f]{64}$/;

function overQuota(text: string): Error {
  return pluginStorageTxError('storage_quota_exceeded', text);
}

export interface TransactionBase extends PluginStorageOwner {
  /** Fixed at the begin, like the namespace that follows from it. */
  readonly folder: string | null;
  readonly root: string;
  readonly baseFingerprint: string;
}

/** What one open transaction has staged, over the files that it began with. A refusal leaves it as it was. */
export class PluginStorageTransaction {
  readonly base: TransactionBase;
  /**
   * Path to text, where null is a staged removal. A path without an entry is untouched and is read
   * from disk.
   */
  readonly #staged = new Map<string, string | null>();
  readonly #settings = new Map<string, SettingOperation>();
  readonly #secrets = new Map<string, StagedSecretChange>();
  /**
   * Bytes of all staged texts together; a removal counts as zero.
   */
  #stagedBytes = 0;
  #steps = 0;

  constructor(base: TransactionBase) {
    this.base = base;
  }

  /**
   * Unlike the secrets in `publication`, these keep `identity` and `expected`, which the commit
   * needs for its comparison.
   */
  get secretChanges(): readonly StagedSecretChange[] {
    return [...this.#secrets.values()];
  }

  /**
   * A secret change with an undefined blob is left out here, though the commit still compares it.
   * A null blob is passed on.
   */
  get publication(): Publication {
    return {
      pluginId: this.base.pluginId,
      folder: this.base.folder,
      ops: [...this.#staged].map(([path, text]) => ({ path, text })),
      settings: [...this.#settings.values()],
      secrets: this.secretChanges.flatMap(({ location, key, blob }) =>
        blob === undefined ? [] : { location, key, blob },
      ),
    };
  }

  read(path: string): string | null {
    this.#stepAt(path);
    const staged = this.#staged.get(path);
    // Only undefined falls through to the disk. A staged null is answered as it is, so a removed
    // file reads as absent although it is still stored.
    return staged === undefined ? readNamespaceFile(this.base.root, path) : staged;
  }

  list(path: string): PluginStorageEntry[] {
    if (!isPluginStorageTxDirectory(path)) throw new PluginStorageArgumentError('not a storage directory path');
    this.#step();
    // The root is written as '.', and becomes an empty prefix that matches every staged path.
    const directory = path === '.' ? '' : path;
    const prefix = directory === '' ? '' : `${directory}/`;
    const kinds = listNamespace(this.base.root, directory);
    for (const [staged, text] of this.#staged) {
      if (!staged.startsWith(prefix)) continue;
      // Listing `days` with `days/a/b` staged leaves `a/b`: name `a` with something deeper, so a
      // directory. `days/note` leaves `note` alone, so a file.
      const [name = '', deeper] = staged.slice(prefix.length).split('/');
      if (text !== null) kinds.set(name, deeper === undefined ? 'file' : 'directory');
      else if (deeper === undefined && kinds.get(name) === 'file') kinds.delete(name);
    }
    if (kinds.size > LIMITS.maxListEntries)
      throw overQuota('the directory holds more entries than one listing answers');
    // The names are map keys and so never equal, which is why the comparison has no case for a
    // tie.
    return [...kinds].map(([name, kind]) => ({ name, kind })).sort((one, other) => (one.name < other.name ? -1 : 1));
  }

  write(path: string, text: string): void {
    if (typeof text !== 'string') throw new PluginStorageArgumentError('a storage file is written as text');
    this.#stepAt(path);
    if (pluginStorageTxTextBytes(text) > LIMITS.maxFileBytes) {
      throw overQuota('one file is larger than a transaction may write');
    }
    this.#stage(path, text);
  }

  /** Whether it saw a file there. */
  remove(path: string): boolean {
    // The read also checks the path and spends the step, so a removal costs one step, not two. An
    // absent file is staged as removed all the same, and counts as a touched path.
    const wasThere = this.read(path) !== null;
    this.#stage(path, null);
    return wasThere;
  }

  setSetting(setting: SettingOperation): void {
    if (!isJournalSettingOp(setting)) throw new PluginStorageArgumentError('not a plugin setting');
    this.#step();
    // Changing a key that is already staged stays possible at the limit, since it adds no entry.
    if (!this.#settings.has(setting.key) && this.#settings.size >= PLUGIN_STORAGE_TX_MAX_CONFIG_KEYS) {
      throw overQuota('the transaction stages more settings than a config holds');
    }
    // Cloned, so that later changes to the caller's object do not reach what is staged.
    this.#settings.set(setting.key, structuredClone(setting));
  }

  stageSecret(change: StagedSecretChange): void {
    // The null default serves the check below alone. The change is stored as given, so an
    // undefined blob stays undefined.
    const { location, key, blob = null, identity, expected } = change;
    const isExpectation = expected === null || DIGEST.test(expected);
    if (!isJournalSecretOp({ location, key, blob }, this.base.pluginId) || !identity || !isExpectation) {
      throw new PluginStorageArgumentError('not a staged secret change of this package');
    }
    this.#step();
    const earlier = this.#secrets.get(identity);
    if (!earlier && this.#secrets.size >= PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES) {
      throw overQuota('the transaction stages more secrets than it may');
    }
    // The last value wins, but the commit compares with what the first plan saw.
    this.#secrets.set(identity, Object.freeze({ ...change, expected: earlier ? earlier.expected : expected }));
  }

  #stage(path: string, text: string | null): void {
    if (!this.#staged.has(path) && this.#staged.size >= LIMITS.maxTouchedPaths) {
      throw overQuota('the transaction touches more paths than it may');
    }
    // Counts the difference from what is staged for this path, not from the file on disk.
    // Replacing a staged text of 10 bytes by one of 4 gives -6, and removing it gives -10.
    const growth = pluginStorageTxTextBytes(text ?? '') - pluginStorageTxTextBytes(this.#staged.get(path) ?? '');
    if (this.#stagedBytes + growth > LIMITS.maxTxBytes)
      throw overQuota('the transaction changes more bytes than it may');
    this.#staged.set(path, text);
    this.#stagedBytes += growth;
  }

  #stepAt(path: string): void {
    if (!isPluginStorageTxPath(path)) throw new PluginStorageArgumentError('not a storage path');
    this.#step();
  }

  #step(): void {
    // The count goes up even when it refuses, so once the budget is spent every later step fails
    // as well.
    if (++this.#steps > LIMITS.maxSteps) throw overQuota('the transaction takes more steps than it may');
  }
}
