/** Turns the texts of the builtin inventory and its signature into a verified inventory, or says why not. */
import { createPublicKey, hash, verify } from 'node:crypto';
import {
  canonicalPackageInventoryText,
  isPackageArtifactDigest,
  type PackageInventory,
  parsePackageInventory,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  oneOf,
  optional,
  shape,
  type Tested,
  textLike,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { InventoryRefusalCode } from '../records.ts';
import { MAX_PUBLIC_KEY_LENGTH } from './limits.ts';

/**
 * Goes in front of the inventory text before the signature is checked, so a signature made over
 * the bare text does not hold.
 */
export const PACKAGE_INVENTORY_SIGNATURE_DOMAIN = 'vorn-package-inventory-v1\n';

/** Stands for the text of a signature file that could not be read. */
export const SIGNATURE_UNREADABLE = 'inventory_signature_missing';

const keyIdPattern = /^[a-z0-9][a-z0-9._-]{0,63}$/;
/**
 * An Ed25519 signature has 64 bytes, which is 512 bits. At 6 bits a character, that takes 86
 * characters without padding. The alphabet is that of base64url, with `-` and `_`.
 */
const base64Pattern = /^[A-Za-z0-9_-]{86}$/;
/**
 * The prefix has 7 characters and the hex digits 64, hence the length of 71 where this pattern is
 * used.
 */
const packageDigestPattern = /^sha256:[0-9a-f]{64}$/;
// A private key's text would load as a public key too.
const PUBLIC_KEY = /^-----BEGIN PUBLIC KEY-----\r?\n[A-Za-z0-9+/=\r\n]+-----END PUBLIC KEY-----\s*$/;
const MAX_POLICY_LIST = 4096;

const isKeyId = textLike(keyIdPattern, 64);
const isKeyIdList = distinct(listOf(isKeyId, 0, MAX_POLICY_LIST));
const isPublicKey = textLike(PUBLIC_KEY, MAX_PUBLIC_KEY_LENGTH);

const isSignatureRecord = shape({
  schemaVersion: oneOf(1),
  algorithm: oneOf('ed25519'),
  keyId: isKeyId,
  inventorySha256: isPackageArtifactDigest,
  signature: textLike(base64Pattern, 86),
});
export type PackageInventorySignature = Tested<typeof isSignatureRecord>;

const isPolicyRecord = shape({
  schemaVersion: oneOf(1),
  // The ids are data, so each entry is tested instead of a fixed set of members. An empty record
  // passes here; `isSigningPolicy` then demands a key for every accepted id.
  keys: (value: unknown): value is Readonly<Record<string, string>> =>
    isRecord(value) && Object.entries(value).every(([id, key]) => isKeyId(id) && isPublicKey(key)),
  currentKeyIds: isKeyIdList,
  nextKeyIds: isKeyIdList,
  revokedKeyIds: isKeyIdList,
  revokedInventoryDigests: distinct(listOf(isPackageArtifactDigest, 0, MAX_POLICY_LIST)),
  revokedPackageDigests: optional(distinct(listOf(textLike(packageDigestPattern, 71), 0, MAX_POLICY_LIST))),
});
export type PackageSigningPolicy = Tested<typeof isPolicyRecord>;

export type VerifiedInventory = PackageInventory | { readonly code: InventoryRefusalCode };

/**
 * Text that isn't JSON and JSON of another shape both give null, so callers have one failure to
 * handle.
 */
export function parsePackageInventorySignature(text: string): PackageInventorySignature | null {
  try {
    const record: unknown = JSON.parse(text);
    return isSignatureRecord(record) ? record : null;
  } catch {
    return null;
  }
}

/**
 * Each list is already free of duplicates, so the sizes differ only when an id is both current and
 * next: ['a'] and ['a'] give a set of 1 against a list of 2. Every accepted id also needs its key,
 * while a revoked id may come without one.
 */
export function isSigningPolicy(value: unknown): value is PackageSigningPolicy {
  if (!isPolicyRecord(value)) return false;
  const accepted = [...value.currentKeyIds, ...value.nextKeyIds];
  return new Set(accepted).size === accepted.length && accepted.every((id) => Object.hasOwn(value.keys, id));
}

export function parsePackageInventorySigningPolicy(value: unknown): PackageSigningPolicy | null {
  return isSigningPolicy(value) ? value : null;
}

/** Without a signature text there is no issue: whoever reads the files decides whether one is required. */
export function inventorySignatureIssue(
  inventory: string,
  signatureText: string | null,
  givenPolicy: unknown,
): InventoryRefusalCode | null {
  if (signatureText === null) return null;
  // The marker is itself a refusal code, so it is answered as it stands and never reaches the JSON
  // parser.
  if (signatureText === SIGNATURE_UNREADABLE) return SIGNATURE_UNREADABLE;
  const record = parsePackageInventorySignature(signatureText);
  const policy = parsePackageInventorySigningPolicy(givenPolicy);
  if (!record || !policy) return 'inventory_signature_invalid';
  // Plain hex without the `sha256:` prefix, the form that the signature record and the revocation
  // list are compared with below.
  const digest = hash('sha256', inventory);
  // Revocations come before the lookup of accepted keys, so a key that is both revoked and current
  // is still refused, and with the more telling code.
  if (policy.revokedInventoryDigests.includes(digest)) return 'inventory_digest_revoked';
  if (policy.revokedKeyIds.includes(record.keyId)) return 'inventory_signing_key_revoked';
  if (![...policy.currentKeyIds, ...policy.nextKeyIds].includes(record.keyId)) return 'inventory_signing_key_unknown';
  // The `!` holds because the id was just found among the accepted ones, and `isSigningPolicy` has
  // shown that each of those has a key.
  const holds =
    record.inventorySha256 === digest && isSignedBy(policy.keys[record.keyId]!, inventory, record.signature);
  return holds ? null : 'inventory_signature_invalid';
}

/**
 * A key text that Node can't load makes `createPublicKey` throw, and that counts as an unsigned
 * inventory.
 */
function isSignedBy(keyText: string, inventory: string, signature: string): boolean {
  try {
    const key = createPublicKey(keyText);
    const bytes = Buffer.from(signature, 'base64url');
    // The 86 characters carry 516 bits for 512, so the last one has 4 that decoding drops.
    // Encoding the bytes again and comparing leaves a single accepted spelling for each signature.
    if (key.asymmetricKeyType !== 'ed25519' || bytes.toString('base64url') !== signature) return false;
    // The algorithm is null because Ed25519 brings its own hash.
    return verify(null, Buffer.from(PACKAGE_INVENTORY_SIGNATURE_DOMAIN + inventory), key, bytes);
  } catch {
    return false;
  }
}

/** Never throws. One package whose rows don't give its digest refuses the whole inventory. */
export function verifyBuiltinPackageInventory(
  text: string,
  signatureText: string | null,
  policy: unknown,
): VerifiedInventory {
  // The signature is judged over the text as given, before any of it is parsed as an inventory.
  const code = inventorySignatureIssue(text, signatureText, policy);
  if (code) return { code };
  const inventory = parsePackageInventory(text);
  // A text that doesn't parse leaves this undefined, which the last line turns into a refusal. An
  // inventory without packages passes, as `every` holds for no entries.
  const isConsistent = inventory?.packages
    .values()
    .every((entry) => hash('sha256', canonicalPackageInventoryText(entry.artifacts)) === entry.inventoryDigest);
  return inventory && isConsistent ? inventory : { code: 'package_unlisted' };
}
