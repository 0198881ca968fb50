/*
 * Opens the recovery store of a host and shares it among its callers. The first `getStore` starts
 * the opening: the user data directory is checked, the key is loaded or created, and the store is
 * built from both. The promise is kept, so later calls get the same store or the same failure.
 */
import path from 'node:path';
import type { Vault } from '#contracts/shared/shell/index.ts';
import type { transactMachineSecrets } from '../../../settings/secrets/secrets-file.ts';
import {
  KEY_BYTES,
  PluginConfigRecoveryKeyProvider,
  RECOVERY_KEY_FILE,
  type RecoveryKeyCode,
  type RecoveryKeyResult,
} from './recovery-key.ts';
import { PluginConfigRecoveryStore, RECOVERY_STORE_DIRECTORY } from './recovery-store.ts';

export type RecoveryStoreResult =
  | { readonly ok: true; readonly store: PluginConfigRecoveryStore }
  | { readonly ok: false; readonly code: RecoveryKeyCode };

export interface RecoveryCompositionOptions {
  readonly userDataDirectory: () => string;
  readonly transact: typeof transactMachineSecrets;
  readonly vault: Vault;
  /**
   * Both factories are optional; without them the real key provider and store are used.
   */
  readonly createKeyProvider?: (file: string) => { loadOrCreate(): Promise<RecoveryKeyResult> };
  readonly createStore?: (options: { directory: string; encryptionKey: Uint8Array }) => PluginConfigRecoveryStore;
}

/** The one recovery store of a host, opened at its first use. A failure stays until the next start. */
export class PluginConfigRecoveryComposition {
  readonly #options: RecoveryCompositionOptions;
  #opening: Promise<RecoveryStoreResult> | undefined;

  constructor(options: RecoveryCompositionOptions) {
    this.#options = options;
  }

  /** Never rejects. */
  getStore(): Promise<RecoveryStoreResult> {
    // The promise is assigned before anything is awaited, so calls that arrive together share one
    // opening. The catch sits inside the kept promise, which makes a thrown error a lasting
    // `unavailable`.
    this.#opening ??= this.#open().catch(() => ({ ok: false, code: 'unavailable' }));
    return this.#opening;
  }

  async #open(): Promise<RecoveryStoreResult> {
    const { userDataDirectory, transact, vault } = this.#options;
    const directory = userDataDirectory();
    if (!path.isAbsolute(directory)) return { ok: false, code: 'unavailable' };
    const { createKeyProvider = (file) => new PluginConfigRecoveryKeyProvider({ file, transact, vault }) } =
      this.#options;
    const loaded = await createKeyProvider(path.join(directory, RECOVERY_KEY_FILE)).loadOrCreate();
    if (!loaded.ok) return loaded;
    const { key } = loaded;
    try {
      if (key.length !== KEY_BYTES) return { ok: false, code: 'unavailable' };
      const { createStore = (options) => new PluginConfigRecoveryStore(options) } = this.#options;
      const options = { directory: path.join(directory, RECOVERY_STORE_DIRECTORY), encryptionKey: key };
      return { ok: true, store: createStore(options) };
    } finally {
      // The key bytes are wiped on every way out of the block, also after a wrong length or an
      // error. A `createStore` must therefore take what it needs from the key before it returns.
      key.fill(0);
    }
  }
}
