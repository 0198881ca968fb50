/** Reads of the builtin inventory and its signature file, fenced by the identities of both. */
import { createHash } from 'node:crypto';
import { type BigIntStats, lstatSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PackageInventory } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../../filesystem/reads/authorized-read.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import { READ_CHUNK_BYTES } from '../../../../filesystem/reads/limits.ts';
import type { Authorize } from '../../../../filesystem/reads/read-control.ts';
import { isSameFsPath } from '../../../../platform/paths/comparable-path.ts';
import { watchedObservation } from '../../../../platform/paths/observations.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import { PACKAGE_INVENTORY_MAX_BYTES } from '../cache/limits.ts';
import { packageArtifactFingerprint } from '../cache/reads/entries.ts';
import { INVENTORY_REFUSAL_CODES, type InventoryRefusalCode, type PackageRefusal } from '../records.ts';
import { PACKAGE_INVENTORY_FILE, PACKAGE_INVENTORY_SIGNATURE_FILE } from './deployment.ts';
import { SIGNATURE_UNREADABLE, type VerifiedInventory } from './inventory-signature.ts';
import { PACKAGE_INVENTORY_SIGNATURE_MAX_BYTES } from './limits.ts';

/**
 * The order matters: an identity lists the inventory first and the signature second.
 */
const FILES = [PACKAGE_INVENTORY_FILE, PACKAGE_INVENTORY_SIGNATURE_FILE];
export const INVENTORY_CHANGED_DURING_CAPTURE = 'builtin inventory changed during capture';

/** The status of a path without following a link, or nothing when it does not exist. */
export async function statusIfPresentAsync(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    // Only a missing file counts as absent. Any other failure, such as a denied access, is passed
    // on.
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/**
 * A missing file is written as null, so the identity also changes when either file appears or
 * disappears. With an inventory and no signature it is a list of one fingerprint and null.
 */
function identityOf(statuses: readonly (BigIntStats | undefined)[]): string {
  return JSON.stringify(statuses.map((status) => (status ? packageArtifactFingerprint(status) : null)));
}

/**
 * Must give the same string as the asynchronous version for unchanged files, because
 * `assertCurrent` compares a result of one with a result of the other.
 */
export function builtinInventoryFileIdentity(directory: string): string {
  return identityOf(FILES.map((name) => lstatSync(join(directory, name), { bigint: true, throwIfNoEntry: false })));
}

export async function builtinInventoryFileIdentityAsync(directory: string): Promise<string> {
  return identityOf(await Promise.all(FILES.map((name) => statusIfPresentAsync(join(directory, name)))));
}

export function readBuiltinInventorySignatureSync(directory: string, required: boolean): string | null {
  try {
    const file = join(directory, PACKAGE_INVENTORY_SIGNATURE_FILE);
    return readRegularFileBoundedSync(file, PACKAGE_INVENTORY_SIGNATURE_MAX_BYTES).toString();
  } catch (error) {
    // Failures are answered, not thrown: null for a signature that is missing and not required,
    // and the marker `SIGNATURE_UNREADABLE` for everything else. The asynchronous version throws
    // in those other cases and leaves the marker to its caller.
    return !required && errorCode(error) === 'ENOENT' ? null : SIGNATURE_UNREADABLE;
  }
}

export async function readBuiltinInventorySignatureAsync(
  directory: string,
  required: boolean,
  authorize: Authorize,
  assertCurrent?: () => void,
): Promise<string | null> {
  try {
    const file = join(directory, PACKAGE_INVENTORY_SIGNATURE_FILE);
    const control = assertCurrent && { assertCurrent };
    const read = await readAuthorizedFileBounded(file, authorize, PACKAGE_INVENTORY_SIGNATURE_MAX_BYTES, control);
    return read.bytes.toString();
  } catch (error) {
    if (!required && errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

/** The SHA-256 of bytes in memory, in slices between which the event loop runs. */
export async function openedArtifactDigest(
  bytes: Uint8Array,
  signal?: AbortSignal,
  current?: () => void,
): Promise<string> {
  const digest = createHash('sha256');
  // The checks run before every slice and once more before the result. With two and a half chunks
  // of bytes, slices start at 0, 1 and 2 chunks, and the fourth round returns the digest. Empty
  // input returns in the first round.
  for (let at = 0; ; at += READ_CHUNK_BYTES) {
    signal?.throwIfAborted();
    current?.();
    if (at >= bytes.length) return digest.digest('hex');
    digest.update(bytes.subarray(at, at + READ_CHUNK_BYTES));
    // There is no pause after the last slice, so input of one chunk or less is hashed without
    // giving way.
    if (at + READ_CHUNK_BYTES < bytes.length) await nextTurn();
  }
}

export function hashInventoryText(text: string, current: () => void): Promise<string> {
  return openedArtifactDigest(Buffer.from(text), undefined, current);
}

export interface InventoryBytes {
  readonly raw: string;
  readonly signature: string | null;
  /** Names the content of both files. */
  readonly key: string;
  readonly identity: string;
  /**
   * Synchronous, so a caller can check and act without another task running in between. It throws
   * when the read was abandoned or either file has moved.
   */
  assertCurrent(): void;
}

/** Null when there is no inventory and none is required. `current` throws to abandon the read. */
export async function readBuiltinInventoryByteKey(
  directory: string,
  required: boolean,
  current: () => void,
): Promise<InventoryBytes | null> {
  current();
  // Taken before the first read and compared after the last one. Without that, the text of one
  // build could be paired with the signature of another.
  const identity = await builtinInventoryFileIdentityAsync(directory);
  const assertIdentity = (now: string): void => {
    current();
    if (now !== identity) throw new PluginPackageCacheError(INVENTORY_CHANGED_DURING_CAPTURE);
  };
  // Builds the permission for a single read: only the named file inside `directory` is let
  // through, so a read that would end up at another path fails.
  const only =
    (name: string): Authorize =>
    (candidate) => {
      current();
      if (isSameFsPath(candidate, join(directory, name))) return candidate;
      throw new PluginPackageCacheError('builtin inventory path is unsafe');
    };

  let raw: string;
  try {
    const file = join(directory, PACKAGE_INVENTORY_FILE);
    const control = { assertCurrent: current };
    const read = await readAuthorizedFileBounded(
      file,
      only(PACKAGE_INVENTORY_FILE),
      PACKAGE_INVENTORY_MAX_BYTES,
      control,
    );
    raw = read.bytes.toString();
  } catch (error) {
    // An abandoned read must end with the error of `current`, not be mistaken for a refused
    // inventory.
    current();
    if (required || errorCode(error) !== 'ENOENT') throw inventoryRefused('package_unlisted');
    // The absence has to hold as well: if either file changed since the start, this throws and
    // null isn't answered.
    assertIdentity(await builtinInventoryFileIdentityAsync(directory));
    return null;
  }
  const authorize = only(PACKAGE_INVENTORY_SIGNATURE_FILE);
  // Any failure here becomes the same refusal, a missing signature too when one is required.
  // `current` goes first for the same reason as above.
  const signature = await readBuiltinInventorySignatureAsync(directory, required, authorize, current).catch(() => {
    current();
    throw inventoryRefused(SIGNATURE_UNREADABLE);
  });
  // A SHA-256 in hex has 64 digits, so the word `null` can't be confused with the digest of a
  // signature.
  const signatureKey = signature === null ? 'null' : await hashInventoryText(signature, current);
  const key = `${await hashInventoryText(raw, current)}:${signatureKey}`;
  assertIdentity(await builtinInventoryFileIdentityAsync(directory));
  return {
    raw,
    signature,
    key,
    identity,
    // Uses the synchronous reading of the identity and compares it with the one taken at the
    // start.
    assertCurrent: () => assertIdentity(builtinInventoryFileIdentity(directory)),
  };
}

const REFUSED = 'builtin inventory refused: ';

/**
 * The code travels in the message, and `inventoryRefusalOf` finds it there again, so the prefix
 * and the codes must stay exactly as they are joined here.
 */
export function inventoryRefused(code: InventoryRefusalCode): Error {
  return new PluginPackageCacheError(REFUSED + code);
}

export const PACKAGE_ABSENT_FROM_INVENTORY = 'builtin package is absent from inventory';

/** The refusal that a failed capture stands for; nothing for any other failure. */
export function inventoryRefusalOf(error: unknown): PackageRefusal | undefined {
  if (!(error instanceof PluginPackageCacheError)) return undefined;
  // Absence from the inventory has a message of its own and is translated to `package_unlisted`
  // first. Any other message must match a known refusal in full, so a capture that merely went
  // stale yields undefined.
  const message = error.message === PACKAGE_ABSENT_FROM_INVENTORY ? `${REFUSED}package_unlisted` : error.message;
  const code = INVENTORY_REFUSAL_CODES.find((one) => message === REFUSED + one);
  return code && { path: PACKAGE_INVENTORY_FILE, code };
}

/** What is known of the two files, for as long as their watch reports no change. */
export class ObservedBuiltinInventory {
  readonly #directory: () => string;
  /**
   * Each of the three records carries the token it was made under and is ignored once the token
   * differs.
   */
  #value: { token: string; memo: object; value: PackageInventory } | null = null;
  #physical: { token: string; identity: string } | null = null;
  #proved: { token: string; key: string } | null = null;

  constructor(directory: () => string) {
    this.#directory = directory;
  }

  token(): string {
    return watchedObservation([{ directory: this.#directory(), names: FILES }], 'exact');
  }

  /**
   * Keeps only an inventory that was accepted; a refusal or a missing inventory is read again on
   * each call. `memo` is asked a second time after `read`, since reading may have replaced the
   * object it returns.
   */
  inventory(memo: () => object | null, read: () => VerifiedInventory | null): VerifiedInventory | null {
    // The token is taken before reading. A change reported during the read then leaves the stored
    // token out of date, and the next call reads again.
    const token = this.token();
    if (this.#value?.token === token && this.#value.memo === memo()) return this.#value.value;
    this.#value = null;
    const value = read();
    const source = memo();
    if (value && !('code' in value) && source) this.#value = { token, memo: source, value };
    return value;
  }

  identity(read: () => string): string {
    const token = this.token();
    if (this.#physical?.token !== token) {
      // Cleared first, so that nothing is left stored when `read` throws.
      this.#physical = null;
      this.#physical = { token, identity: read() };
    }
    return this.#physical.identity;
  }

  async keyProof(key: string, current: () => void, prove: () => Promise<boolean>): Promise<boolean> {
    const token = this.token();
    if (this.#proved?.token === token && this.#proved.key === key) {
      // A remembered proof skips the work but not this check, so an abandoned caller is still
      // stopped.
      current();
      return true;
    }
    const holds = await prove();
    // A failed proof isn't kept, so the next call tries again. The token dates from before the
    // proof, so a change reported meanwhile makes this record useless.
    if (holds) this.#proved = { token, key };
    return holds;
  }
}
