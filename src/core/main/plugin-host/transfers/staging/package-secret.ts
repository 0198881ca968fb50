/*
 * Finds and opens one secret that a plugin stores under its own key. The key is first turned into
 * its stored form and checked against those of the host, then the scope decides where to look. A
 * failure at any step gives null.
 */
import { pluginSecretSlotForKey } from '#contracts/plugin-api/secrets/slots.ts';
import type { SecretLocation, SecretsStore } from '../../../settings/secrets/secrets-store.ts';
import { namespacedSecretKey } from '../../secrets/coordinates.ts';
import { createPluginScopePolicy } from '../../storage/scope-policy.ts';

export interface PackageSecretPorts {
  readonly secrets: Pick<SecretsStore, 'storedBlob' | 'openBlob'>;
  readonly manifestFor: (pluginId: string) => unknown;
  readonly isHostOwned: (key: string) => boolean;
}

/** A secret of the package itself, never one that the host keeps in its name, from where the package keeps it. */
export function packageSecret(
  { secrets, manifestFor, isHostOwned }: PackageSecretPorts,
  pluginId: string,
  key: string,
  folder: string | null,
): string | null {
  try {
    const physical = namespacedSecretKey(pluginId, key);
    if (isHostOwned(physical)) return null;
    // A declared slot's scope wins; a key without one falls back to the plugin's free scope.
    const scope =
      pluginSecretSlotForKey(manifestFor(pluginId), key)?.scope ??
      createPluginScopePolicy(manifestFor).freeSecretScope(pluginId);
    const location: SecretLocation = scope === 'machine' ? { scope } : { scope: 'project', folder };
    return secrets.openBlob(secrets.storedBlob(location, physical));
  } catch {
    return null;
  }
}
