/** A private key that the person has imported into the provider's package. Only its name and digest are kept. */
import { createHash } from 'node:crypto';
import { admittedPluginSecretSlotById, pluginSecretSlotStoreKey } from '#contracts/plugin-api/secrets/slots.ts';
import { oneOf, shape, text, type Tested } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { classifySshPrivateKey } from '../runtime/native/launch/ssh-key.ts';
import { TUNNEL_FAILED, TunnelError } from './errors.ts';
import { TUNNEL_FILE_LIMITS } from './limits.ts';

export const isIdentitySelection = shape({
  slotId: text(1, 64),
  recordId: text(1, 128),
  format: oneOf('native-private-key'),
});
export type IdentitySelection = Tested<typeof isIdentitySelection>;

export interface IdentityPin {
  readonly secretKey: string;
  readonly digest: string;
}

/** The text of a secret, by the id of its plugin, a colon and its key in the store. */
export type ReadTunnelSecret = (secretKey: string) => string | null | undefined;

const digestOf = (bytes: Uint8Array): string => `sha256:${createHash('sha256').update(bytes).digest('hex')}`;

export function pinTunnelSecret(
  packageId: string,
  manifest: unknown,
  selection: IdentitySelection,
  readSecret: ReadTunnelSecret | undefined,
): IdentityPin {
  const slot = admittedPluginSecretSlotById(manifest, selection.slotId);
  const isKeySlot = slot?.kind === 'utf8-text' && slot.cardinality === 'record';
  const storeKey = isKeySlot ? pluginSecretSlotStoreKey(slot, selection.recordId) : null;
  if (storeKey === null || !isIdentitySelection(selection) || !readSecret) throw new TunnelError(TUNNEL_FAILED);
  const secretKey = `${packageId}:${storeKey}`;
  const key = readSecret(secretKey);
  if (!key) throw new TunnelError('tunnel_identity_relink_required');
  const bytes = Buffer.from(key);
  try {
    if (bytes.length > TUNNEL_FILE_LIMITS.identityBytes) throw new TunnelError(TUNNEL_FAILED);
    const keyClass = classifySshPrivateKey(bytes);
    if (keyClass === 'invalid') throw new TunnelError('tunnel_identity_invalid');
    // Nobody is there to type the pass phrase.
    if (keyClass === 'encrypted') throw new TunnelError('tunnel_interaction_required');
    return Object.freeze({ secretKey, digest: digestOf(bytes) });
  } finally {
    bytes.fill(0);
  }
}

/** Null when the person has put another key in its place. The caller wipes the bytes. */
export function tunnelSecretBytes(
  { secretKey, digest }: IdentityPin,
  readSecret: ReadTunnelSecret | undefined,
): Buffer | null {
  let key: string | null | undefined;
  try {
    key = readSecret?.(secretKey);
  } catch {
    return null;
  }
  if (typeof key !== 'string') return null;
  const bytes = Buffer.from(key);
  if (digestOf(bytes) === digest) return bytes;
  bytes.fill(0);
  return null;
}
