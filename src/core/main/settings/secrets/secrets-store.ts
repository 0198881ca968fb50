import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { type FileLeaseOptions, holdCrossProcessFilesSync } from '../../filesystem/durable/file-lease.ts';
import type { HeldLease } from '../../filesystem/durable/lease-file.ts';
import { WorkspaceBoundStore } from '../../workspace/bound-store.ts';
import { foldedSecretKey } from '../plugin-folds.ts';
import { MAX_SECRET_ENTRIES } from './limits.ts';
import { assertSecretKey, assertSecretValue, secretRefusal, storeFull } from './secret-errors.ts';
import {
  readSecretsFile,
  secretsFileText,
  writeSecretsFileSync,
  type SecretsChange,
  type SecretsMap,
  transactMachineSecrets,
  UnreadableSecretsError,
} from './secrets-file.ts';

export type SecretScope = 'machine' | 'project';

/** Whose secrets: those of this person everywhere, or those of one project. */
export type SecretLocation =
  | { readonly scope: 'machine' }
  | { readonly scope: 'project'; readonly folder: string | null };

/** Tells the machine and every project folder apart. */
export function locationKey(location: SecretLocation): string {
  return location.scope === 'machine' ? 'machine' : `project:${location.folder ?? ''}`;
}

/** Stored forms by key; null removes the key. */
export type SecretBlobs = readonly { readonly key: string; readonly blob: string | null }[];

/** The held files, within one turn. Each member throws for a file that can't be read. */
export interface SecretsHold extends HeldLease {
  storedBlob(location: SecretLocation, key: string): string | undefined;
  /** Throws when the store has no room for these. */
  assertWritable(location: SecretLocation, entries: SecretBlobs): void;
  write(location: SecretLocation, entries: SecretBlobs): void;
}

export interface SecretsStoreOptions {
  readonly vault: Vault;
  /** The secrets file of a project, or of the time without one. */
  readonly file: (folder: string | null) => string;
  readonly machineFile: string;
  readonly initialFolder?: string | null;
  readonly packageFolds?: readonly PluginPackageFold[];
  readonly lease?: FileLeaseOptions;
}

/** What becomes of a secret: a text replaces it, null removes it, absent leaves it. */
export interface SecretDecision<Result> {
  readonly next?: string | null;
  readonly result: Result;
}

/** Older builds stored values in the clear where the system had no encryption. */
const PLAIN = 'plain:';

/**
 * Tokens, passwords and other values that never belong into a settings file. They are stored encrypted,
 * and changed under a lease, so that several processes never lose each other's. A file that can't be
 * read is never written over.
 */
export class SecretsStore extends WorkspaceBoundStore {
  readonly #options: SecretsStoreOptions;
  readonly #folds: readonly PluginPackageFold[];
  /** The content of each file as last read, for the time when it can't be. */
  readonly #known = new Map<string, SecretsMap>();
  readonly #unreadable = new Set<string>();

  constructor(options: SecretsStoreOptions) {
    super(options.initialFolder ?? null);
    this.#options = options;
    this.#folds = options.packageFolds ?? [];
    this.#encryptPlainValues(options.machineFile);
    this.#encryptPlainValues(options.file(this.activeFolder));
  }

  get machineFile(): string {
    return this.#options.machineFile;
  }

  get packageFolds(): readonly PluginPackageFold[] {
    return this.#folds;
  }

  setActiveWorkspace(folder: string | null): void {
    this.activeFolder = folder;
    this.#encryptPlainValues(this.#options.file(folder));
  }

  encryptionAvailable(): boolean {
    return this.#options.vault.available();
  }

  /** The value, or null when there is none or it can't be opened. */
  get(key: string, scope: SecretScope = 'project'): string | null {
    return this.openBlob(this.storedBlob(this.#location(scope), key));
  }

  async set(key: string, value: string, scope: SecretScope = 'project', beforeCommit?: () => void): Promise<void> {
    const blob = this.#sealed(key, value);
    const folded = foldedSecretKey(key, scope, this.#folds);
    const store = (data: SecretsMap): SecretsChange<void> => {
      const replaces = data.has(key) || (folded !== null && data.has(folded));
      if (!replaces && data.size >= MAX_SECRET_ENTRIES) throw storeFull();
      if (folded !== null) data.delete(folded);
      data.set(key, blob);
      return { changed: true, result: undefined };
    };
    try {
      await this.#transact(this.#fileOf(this.#location(scope)), store, beforeCommit);
    } catch (error) {
      console.error('[secrets] failed to persist secrets:', error);
      throw error;
    }
  }

  /** The stored value if there is one, else the given one after storing it: all processes get the same. */
  async getOrSet(
    key: string,
    value: string,
    scope: SecretScope = 'project',
    beforeCommit?: () => void,
  ): Promise<string> {
    const blob = this.#sealed(key, value);
    const decide = (data: SecretsMap): SecretsChange<string> => {
      const stored = this.#openedOrRefused(data.get(key));
      if (stored !== null) return { changed: false, result: stored };
      if (data.size >= MAX_SECRET_ENTRIES) throw storeFull();
      data.set(key, blob);
      return { changed: true, result: value };
    };
    return this.#transact(this.#fileOf(this.#location(scope)), decide, beforeCommit);
  }

  /** Lets `update` decide over a machine secret while nobody else can change it. */
  async updateMachine<Result>(
    key: string,
    update: (current: string | null) => SecretDecision<Result>,
  ): Promise<Result> {
    assertSecretKey(key);
    return this.#transact(this.#options.machineFile, (data) => {
      const { next, result } = update(this.#openedOrRefused(data.get(key)));
      if (next === undefined) return { changed: false, result };
      if (next === null) return { changed: data.delete(key), result };
      if (!data.has(key) && data.size >= MAX_SECRET_ENTRIES) throw storeFull();
      data.set(key, this.#sealed(key, next));
      return { changed: true, result };
    });
  }

  async delete(key: string, scope: SecretScope = 'project', beforeCommit?: () => void): Promise<void> {
    const folded = foldedSecretKey(key, scope, this.#folds);
    const remove = (data: SecretsMap): SecretsChange<void> => {
      const removed = [key, folded].filter((name) => name !== null && data.delete(name));
      return { changed: removed.length > 0, result: undefined };
    };
    await this.#transact(this.#fileOf(this.#location(scope)), remove, beforeCommit);
  }

  /** The stored form of a secret, unopened. */
  storedBlob(location: SecretLocation, key: string): string | undefined {
    return this.#blobIn(this.#read(this.#fileOf(location)), location, key);
  }

  storedEntries(location: SecretLocation, prefix: string): readonly { readonly key: string; readonly blob: string }[] {
    return [...this.#read(this.#fileOf(location))]
      .filter(([key]) => key.startsWith(prefix))
      .map(([key, blob]) => ({ key, blob }));
  }

  storedKeys(location: SecretLocation, prefix: string): readonly string[] {
    return this.storedEntries(location, prefix).map(({ key }) => key);
  }

  /** Changes the stored forms of several secrets at once. `mutate` answers whether it changed any. */
  async transactAt(
    location: SecretLocation,
    mutate: (data: SecretsMap) => boolean,
    beforeCommit?: () => void,
  ): Promise<void> {
    const change = (data: SecretsMap): SecretsChange<void> => {
      const changed = mutate(data);
      if (changed && data.size > MAX_SECRET_ENTRIES) throw storeFull();
      return { changed, result: undefined };
    };
    await this.#transact(this.#fileOf(location), change, beforeCommit);
  }

  /** Keeps every other writer away from the files of these locations until the hold is released. */
  holdSync(locations: readonly SecretLocation[]): SecretsHold {
    const files = locations.map((location) => this.#fileOf(location));
    const lease = holdCrossProcessFilesSync(files, this.#options.lease);
    const changed = (location: SecretLocation, entries: SecretBlobs): SecretsMap => {
      const data = readSecretsFile(this.#fileOf(location));
      this.putBlobs(data, location, entries);
      return data;
    };
    return {
      release: () => lease.release(),
      storedBlob: (location, key) => this.#blobIn(readSecretsFile(this.#fileOf(location)), location, key),
      assertWritable(location, entries) {
        const data = changed(location, entries);
        if (data.size > MAX_SECRET_ENTRIES) throw storeFull();
        secretsFileText(data);
      },
      write: (location, entries) => writeSecretsFileSync(this.#fileOf(location), changed(location, entries)),
    };
  }

  /** For `transactAt`. A key's name from before a move between packages goes with it. Answers whether there were any. */
  putBlobs(data: SecretsMap, location: SecretLocation, entries: SecretBlobs): boolean {
    for (const { key, blob } of entries) {
      const folded = foldedSecretKey(key, location.scope, this.#folds);
      if (folded !== null) data.delete(folded);
      if (blob === null) data.delete(key);
      else data.set(key, blob);
    }
    return entries.length > 0;
  }

  /** The value of a stored form; null when it can't be opened. */
  openBlob(blob: string | undefined): string | null {
    if (blob === undefined) return null;
    if (blob.startsWith(PLAIN)) return blob.slice(PLAIN.length);
    try {
      return this.#options.vault.decrypt(Buffer.from(blob, 'base64'));
    } catch {
      return null;
    }
  }

  /** A new stored form of a value. */
  sealSlotValue(text: string): string {
    const { vault } = this.#options;
    if (!vault.available()) throw secretRefusal('ipcErrors.encryptionUnavailable');
    return Buffer.from(vault.encrypt(text)).toString('base64');
  }

  #blobIn(data: SecretsMap, location: SecretLocation, key: string): string | undefined {
    const folded = foldedSecretKey(key, location.scope, this.#folds);
    return data.get(key) ?? (folded === null ? undefined : data.get(folded));
  }

  #sealed(key: string, value: string): string {
    assertSecretKey(key);
    assertSecretValue(value);
    return this.sealSlotValue(value);
  }

  /** A secret that is there but locked must not be taken for absent, or its owner would replace it. */
  #openedOrRefused(blob: string | undefined): string | null {
    const value = this.openBlob(blob);
    if (blob !== undefined && value === null) throw secretRefusal('ipcErrors.secretLocked');
    return value;
  }

  #location(scope: SecretScope): SecretLocation {
    return scope === 'machine' ? { scope } : { scope, folder: this.activeFolder };
  }

  #fileOf(location: SecretLocation): string {
    return location.scope === 'machine' ? this.#options.machineFile : this.#options.file(location.folder);
  }

  #read(file: string): SecretsMap {
    try {
      const data = readSecretsFile(file);
      this.#unreadable.delete(file);
      this.#known.set(file, data);
      return data;
    } catch (error) {
      if (!this.#unreadable.has(file)) {
        console.error('[secrets] the secrets file cannot be read and will not be overwritten:', error);
      }
      this.#unreadable.add(file);
      return this.#known.get(file) ?? new Map();
    }
  }

  async #transact<Result>(
    file: string,
    mutate: (data: SecretsMap) => SecretsChange<Result>,
    beforeCommit?: () => void,
  ): Promise<Result> {
    const checkCurrent = (): void => {
      this.assertWorkspaceCurrent();
      beforeCommit?.();
    };
    try {
      const { data, result } = await transactMachineSecrets(file, mutate, this.#options.lease, checkCurrent);
      this.#known.set(file, data);
      return result;
    } catch (error) {
      if (!(error instanceof UnreadableSecretsError)) throw error;
      throw secretRefusal('ipcErrors.secretsFileUnreadable', { file }, error);
    }
  }

  #encryptPlainValues(file: string): void {
    const isPlain = ([, blob]: readonly [string, string]): boolean => blob.startsWith(PLAIN);
    if (!this.#options.vault.available() || ![...this.#read(file)].some(isPlain)) return;
    const encrypt = (data: SecretsMap): SecretsChange<void> => {
      const plain = [...data].filter(isPlain);
      for (const [key, blob] of plain) data.set(key, this.sealSlotValue(blob.slice(PLAIN.length)));
      return { changed: plain.length > 0, result: undefined };
    };
    transactMachineSecrets(file, encrypt, this.#options.lease).then(
      ({ data }) => this.#known.set(file, data),
      (error: unknown) => console.error('[secrets] could not re-encrypt the values stored in the open:', error),
    );
  }
}
