import type { SecretsStore } from '../../../settings/secrets/secrets-store.ts';
import { namespacedSecretKey } from '../../secrets/coordinates.ts';

/** A secret of the package itself, never one that the host keeps in its name. */
export function packageSecret(
  secrets: Pick<SecretsStore, 'get'>,
  pluginId: string,
  key: string,
  isHostOwned: (key: string) => boolean,
): string | null {
  try {
    const physical = namespacedSecretKey(pluginId, key);
    return isHostOwned(physical) ? null : secrets.get(physical, 'machine');
  } catch {
    return null;
  }
}
