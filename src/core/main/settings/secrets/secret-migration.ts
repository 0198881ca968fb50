import { isSecretKey } from '#contracts/shared/settings/secret-keys.ts';
import type { SecretsMap } from './secrets-file.ts';

/** Moves a plugin's secrets to new names while its data moves to a new version. */
export interface SecretMigrationPort {
  exists(key: string): boolean;
  /** A secret that is at the new name already stays, and the old one goes. */
  move(from: string, to: string): Promise<void>;
  drop(key: string): Promise<void>;
}

export function createSecretMigrationPort(
  read: () => ReadonlyMap<string, string>,
  transact: (mutate: (data: SecretsMap) => boolean) => Promise<void>,
): SecretMigrationPort {
  return {
    exists: (key) => read().has(key),
    async move(from, to) {
      if (!isSecretKey(from) || !isSecretKey(to)) throw new Error('plugin_secret_key_invalid');
      if (from === to) return;
      await transact((data) => {
        const blob = data.get(from);
        if (blob === undefined) return false;
        if (!data.has(to)) data.set(to, blob);
        return data.delete(from);
      });
    },
    async drop(key) {
      await transact((data) => data.delete(key));
    },
  };
}
