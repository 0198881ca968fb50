/*
 * Reads a plugin's machine-wide token for one HTTPS origin, after checking the slot, the scope and
 * the origin against the manifest and the grants. The checks come before the value is read, so a
 * refused request never loads the secret.
 */
import { pluginHttpUrlOrigin } from '#contracts/plugin-api/http/origins.ts';
import { admittedPluginHttpOriginScopeById } from '#contracts/plugin-api/http/scopes.ts';
import { pluginSecretSlotForKey } from '#contracts/plugin-api/secrets/slots.ts';
import type { PluginSecretCoordinates } from './coordinates.ts';

export interface ProductCredentialPorts {
  manifestFor(pluginId: string): unknown;
  readonly originGrants: { has(pluginId: string, partition: string, scopeId: string, origin: string): boolean };
  originGrantPartition(pluginId: string): string;
}

/** The one token that the product sends to a plugin's own HTTPS service. Null unless all fits; the caller wipes it. */
export function readProductRemoteCredential(
  coordinates: PluginSecretCoordinates,
  ports: ProductCredentialPorts,
  pluginId: string,
  key: string,
  scopeId: string,
  origin: string,
): Buffer | null {
  const manifest = ports.manifestFor(pluginId);
  const slot = pluginSecretSlotForKey(manifest, key);
  const scope = admittedPluginHttpOriginScopeById(manifest, scopeId);
  if (slot?.scope !== 'machine' || slot.kind !== 'utf8-text' || slot.cardinality !== 'single' || !scope) return null;
  if (!origin.startsWith('https://') || pluginHttpUrlOrigin(origin) !== origin) return null;
  // A function, so the grants are asked only when the manifest does not fix the origin and the
  // scope allows origins chosen by the user.
  const isGranted = (): boolean =>
    ports.originGrants.has(pluginId, ports.originGrantPartition(pluginId), scopeId, origin);
  if (!scope.fixed?.includes(origin) && !(scope.allowUserOrigins && isGranted())) return null;
  const coordinate = coordinates.resolve(pluginId, manifest, slot.id);
  // Null means that the slot is empty. Otherwise the bytes are asked for at exactly this
  // generation.
  const generation = coordinates.generation(coordinate);
  return generation === null ? null : coordinates.bytesAt(coordinate, generation);
}
