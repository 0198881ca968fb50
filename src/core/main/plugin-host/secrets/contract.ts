import type { PluginSecretSlot } from '#contracts/plugin-api/secrets/slots.ts';
import type { SecretLocation } from '../../settings/secrets/secrets-store.ts';
import type { PluginStorageActor } from '../storage/transactions/contract.ts';

/** Where one value of a declared slot is stored. */
export interface PluginSecretCoordinate {
  readonly pluginId: string;
  readonly slot: PluginSecretSlot;
  readonly location: SecretLocation;
  /** The store's key, with the plugin's namespace. */
  readonly key: string;
  /** The same for any two selectors of one value. */
  readonly identity: string;
}

export type PluginSecretValue = string | Buffer;

/** "absent", or the generation that the caller last saw. */
export type ExpectedGeneration = 'absent' | { readonly revision: string };

export interface PluginSecretChange {
  readonly coordinate: PluginSecretCoordinate;
  /** Null clears it. */
  readonly value: PluginSecretValue | null;
  readonly expected: ExpectedGeneration;
}

/** A plugin in a window. */
export interface PluginSecretHolder {
  readonly ownerId: string;
  readonly pluginId: string;
}

/** Its check also proves that the plugin may still use secrets. */
export interface PluginSecretActor extends PluginStorageActor, PluginSecretHolder {}

export function wipe(value: PluginSecretValue | null | undefined): void {
  if (value instanceof Uint8Array) value.fill(0);
}
